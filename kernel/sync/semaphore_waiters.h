#pragma once
// The threads that wait for a semaphore. Call with IRQ masked.

#include "kernel/sync/semaphore.h"
#include "kernel/sync/wait_nub.h"

inline constexpr std::uint64_t KOR_SEMAPHORE_WAITER_TYPE_THREAD = 0;
inline constexpr std::uint64_t KOR_SEMAPHORE_WAITER_TYPE_NUB = 2;

constexpr std::uint64_t _kor_semaphore_value_get_state(std::uint64_t value) { return value & 1; }
constexpr std::uint64_t _kor_semaphore_value_get_waiter_type(std::uint64_t value) {
    return value & 2;
}
constexpr std::uint64_t _kor_semaphore_value_get_waiter(std::uint64_t value) {
    return value & ~std::uint64_t{3};
}

/// What a thread waits for. Lies on its stack while it is blocked.
struct kor_semaphore_wait {
    union {
        _kor_semaphore* sem_list;          ///< the only semaphore; once awake, the one that woke it
        _kor_semaphore* const* semaphores; ///< with several nubs: one for each, in this order
    };
    kor_wait_nub* nub_list; ///< none when the semaphore's word names the thread itself
};

/// Lets the thread wait for the semaphore, behind all that are as urgent.
void _kor_semaphore_nub_link(_kor_semaphore* semaphore, kor_wait_nub* nub);
void _kor_semaphore_nub_unlink(_kor_semaphore* semaphore, kor_wait_nub* nub);

/// A thread that the word names itself gets a nub, so that others can wait beside it.
void _kor_semaphore_waiter_to_nub(_kor_semaphore* semaphore);

/// Takes the first thread out of the semaphore's chain, and with that out of all the chains that it
/// waits in.
kor_thread* _kor_semaphore_take_first(_kor_semaphore* semaphore);
