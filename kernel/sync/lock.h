#pragma once
// Locks with an owner. A more urgent thread that waits for one lends its priority to the owner.

#include "kernel/abort.h"
#include "kernel/status.h"

#include <cstdint>

struct kor_thread;

/// Zero is a free lock. The owner's address, and in the low bits:
struct kor_lock {
    static constexpr std::uintptr_t contended = 1; ///< threads may be waiting
    /// The most urgent waiter isn't given the lock but competes for it again.
    static constexpr std::uintptr_t no_hand_off = 2;
    static constexpr std::uintptr_t flags = contended | no_hand_off;

    std::uintptr_t word = 0;

    kor_thread* owner() const { return reinterpret_cast<kor_thread*>(word & ~flags); }
};
static_assert(sizeof(kor_lock) == 8);

inline kor_status KOR_lock_init(kor_lock* lock) {
    lock->word = 0;
    return KOR_ST_OK;
}
/// Null while it is free.
inline kor_thread* KOR_lock_owner(const kor_lock* lock) { return lock->owner(); }

/// Waits until the lock is free. Thread context only. A thread that holds the lock already gets
/// KOR_ST_ALREADY_OWNED, which is no error and doesn't nest: it must not unlock once more.
kor_status KOR_lock_lock(kor_lock* lock);
/// Never waits: KOR_ST_LOCK_BUSY when another thread holds it.
kor_status KOR_lock_try(kor_lock* lock);
/// Does nothing when the caller isn't the owner.
void KOR_lock_unlock(kor_lock* lock);

/// Holds a lock while it lives, unless the caller held it before: then it stays held.
class kor_lock_guard {
  public:
    explicit kor_lock_guard(kor_lock& lock) : lock_(lock) {
        const kor_status lock_status = KOR_lock_lock(&lock);
        KOR_ASSERT("lock", !KOR_ST_IS_ERROR(lock_status));
        taken_ = lock_status == KOR_ST_OK;
    }
    ~kor_lock_guard() {
        if (taken_) KOR_lock_unlock(&lock_);
    }
    kor_lock_guard(const kor_lock_guard&) = delete;
    kor_lock_guard& operator=(const kor_lock_guard&) = delete;

  private:
    kor_lock& lock_;
    bool taken_;
};
