#pragma once
// Threads: fixed priorities, and no time slices unless the image asks for them (time_slice.h). A
// thread runs until it waits, is suspended, or a more urgent one becomes runnable. terminator.h
// tells how threads end.

#include "kernel/containers/list.h"
#include "kernel/status.h"
#include "kernel/threads/thread_key.h"

#include <cstddef>
#include <cstdint>

struct kor_frame;
struct kor_time_capsule;

enum kor_thread_state : std::uint8_t {
    KOR_THRSTATE_RUNNABLE,
    KOR_THRSTATE_SUSPENDED,
    KOR_THRSTATE_WAITING, ///< for a wait object
    KOR_THRSTATE_SEM_BLOCKED,
    KOR_THRSTATE_LOCK_BLOCKED,
};

struct kor_thread {
    /// In the runnable list of its priority, the blocked list or the waiting list. A thread that is
    /// suspended or blocked on a semaphore is in none.
    kor_link<kor_thread> rt_link;
    std::uint32_t rt_id; ///< its place in the thread list
    /// The lock or semaphore record that it is blocked on, or any object it said it waits for.
    const void* rt_wait_obj;
    const char* rt_name;
    std::uint8_t rt_priority; ///< its own, or that of a more urgent thread that it holds up
    std::uint8_t rt_base_priority;
    kor_thread_state rt_state;
    std::uint8_t rt_mode;
    std::uint32_t rt_flags;
    std::byte* rt_stack_base;
    std::size_t rt_stack_size;
    kor_frame* rt_context;
    kor_thread_specific rt_specific;
    alignas(8) std::byte rt_user_value[16];
    kor_time_capsule* rt_time_capsule;
    bool rt_wait_cancelled; ///< a lock wait that resumes with this set ends with KOR_ST_CANCELLED
    bool* rt_joiner;        ///< set and woken when the thread is gone
};

inline constexpr std::uint32_t KOR_THRFLAG_FLOATING_POINT = 1u << 0;
inline constexpr std::uint32_t KOR_THRFLAG_OWNS_STACK = 1u << 1; ///< the kernel allocated it

inline kor_thread* const KOR_THREAD_NONE = nullptr;
/// Stands for the running context until that becomes a thread.
inline kor_thread* const KOR_THREAD_INIT_THREAD = reinterpret_cast<kor_thread*>(4);

inline constexpr std::uint32_t KOR_THREAD_PRIORITY_MIN = 1;
inline constexpr std::uint32_t KOR_THREAD_PRIORITY_MAX = 62;

using kor_thread_entry = void (*)(void* argument);

/// Creates a thread that runs entrypoint(argument). Larger priorities are more urgent. Without a
/// stack base the kernel allocates the stack. With stack size 0 the boot context itself becomes the
/// thread and goes on. Null when priority or stack are not usable or memory is short.
kor_thread* KOR_thread_create(const char* name, kor_thread_entry entrypoint, void* argument,
                              void* stack_base, std::size_t stack_size, std::uint32_t priority);

/// No thread means the calling one. All ones for the boot context.
std::uint32_t KOR_thread_get_id_from_thread_pointer(const kor_thread* thread);

/// Makes room in the list of threads for so many, ahead of time.
kor_status KOR_thread_preallocate_thread_lists(std::uint32_t count);

/// What can be read of a thread, and for some what can be set.
enum kor_thread_attribute : std::uint32_t {
    KOR_THREAD_SELF = 0, ///< the thread pointer
    KOR_THREAD_STACK_SIZE = 2,
    KOR_THREAD_STACK_USED = 3,
    KOR_THREAD_BASE_PRIORITY = 4, ///< set: 1 to 62
    KOR_THREAD_PRIORITY = 5,
    KOR_THREAD_STATE = 6,    ///< set: runnable, suspended, or waiting (calling thread only)
    KOR_THREAD_WAIT_OBJ = 7, ///< set: what the thread is about to wait for
    KOR_THREAD_NAME = 8,
    KOR_THREAD_MODE = 9,            ///< set: 1 or 2, without a meaning here
    KOR_THREAD_USER_VALUE = 10,     ///< 16 bytes, copied out; set: copied from the pointer given
    KOR_THREAD_FLOATING_POINT = 11, ///< set: 0 or 1, calling thread only
    KOR_THREAD_ON_SEMAPHORE = 12,   ///< 1 while blocked on a semaphore
};

/// Stores the attribute's value at `value`: 64 bits, or 16 bytes for the user value. No thread
/// means the calling one.
kor_status KOR_thread_get_attribute(kor_thread* thread, std::uint32_t type, void* value);
kor_status KOR_thread_set_attribute(kor_thread* thread, std::uint32_t type, std::uintptr_t value);
template <typename T>
kor_status KOR_thread_set_attribute(kor_thread* thread, std::uint32_t type, T* value) {
    return KOR_thread_set_attribute(thread, type, reinterpret_cast<std::uintptr_t>(value));
}

/// Wakes every thread that waits for the object. Who said so but doesn't wait yet won't. To wait
/// for a condition: set KOR_THREAD_WAIT_OBJ, test the condition, set KOR_THREAD_STATE to waiting.
/// To wake: change the condition, then call this. Safe in interrupt handlers.
kor_status _kor_thread_wakeup(const void* wait_obj);

/// Sets a priority that only the kernel itself may use, 0 and 63 included.
void _kor_thread_set_base_priority(kor_thread* thread, std::uint32_t priority);

/// Frees what the kernel has of a suspended thread, which is gone then. Nobody may know it any
/// more.
void _kor_thread_reap(kor_thread* thread);

/// Lets the other threads of the caller's priority run first.
void _kor_thread_yield();
