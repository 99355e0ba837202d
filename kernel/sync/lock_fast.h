#pragma once
// The one compare-and-swap that an uncontended lock costs, for callers to whom a call is too much.

#include "kernel/containers/atomic.h"
#include "kernel/sync/lock.h"
#include "kernel/threads/scheduler.h"

/// What the word of a lock in its usual mode holds while the caller owns it and nobody waits.
inline std::uintptr_t _kor_lock_own_word() {
    return reinterpret_cast<std::uintptr_t>(_kor_current_thread);
}
inline bool _kor_lock_take_free(kor_lock* lock, std::uintptr_t own_word) {
    return _kor_swap_if(&lock->word, std::uintptr_t{0}, own_word);
}
inline bool _kor_lock_give_free(kor_lock* lock, std::uintptr_t own_word) {
    return _kor_swap_if(&lock->word, own_word, std::uintptr_t{0});
}
