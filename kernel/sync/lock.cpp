#include "kernel/sync/lock.h"

#include "kernel/abort.h"
#include "kernel/interrupts/masking.h"
#include "kernel/sync/lock_fast.h"
#include "kernel/threads/priority.h"
#include "kernel/threads/scheduler.h"

namespace {

/// Until somebody makes the caller runnable again. IRQ is masked.
kor_status wait_for(kor_lock* lock, bool irq_was_enabled) {
    kor_thread* const self = _kor_current_thread;
    if (self == KOR_THREAD_INIT_THREAD) KOR_abort("ThLock:%p", static_cast<void*>(lock));

    lock->word |= kor_lock::contended;
    _kor_thread_dequeue(self);
    self->rt_state = KOR_THRSTATE_LOCK_BLOCKED;
    self->rt_wait_obj = lock;
    _kor_scheduler.blocked_list.push_back(self);
    _kor_thread_update_priority(lock->owner());
    _kor_thread_block(irq_was_enabled);

    if (!self->rt_wait_cancelled) return KOR_ST_OK;
    self->rt_wait_cancelled = false;
    return KOR_ST_CANCELLED;
}

[[gnu::noinline]] kor_status lock_slowly(kor_lock* lock) {
    if (lock->owner() == _kor_current_thread) return KOR_ST_ALREADY_OWNED;

    const bool was_enabled = arch::irq_disable();
    kor_status status = KOR_ST_OK;
    while (lock->owner() && lock->owner() != _kor_current_thread && status == KOR_ST_OK)
        status = wait_for(lock, was_enabled);
    if (status == KOR_ST_OK) lock->word = _kor_lock_own_word() | (lock->word & kor_lock::flags);
    arch::irq_restore(was_enabled);
    return status;
}

struct Waiters {
    kor_thread* first = nullptr; ///< the most urgent, of equals the one that came first
    unsigned count = 0;
};

Waiters waiters_of(const kor_lock* lock) {
    Waiters found;
    for (kor_thread* thread = _kor_scheduler.blocked_list.first(); thread;
         thread = kor_thread_queue::next(thread)) {
        if (thread->rt_wait_obj != lock) continue;
        found.count++;
        if (!found.first || thread->rt_priority > found.first->rt_priority) found.first = thread;
    }
    return found;
}

[[gnu::noinline]] void unlock_slowly(kor_lock* lock) {
    const bool was_enabled = arch::irq_disable();
    if (lock->owner() == _kor_current_thread) {
        const auto [next, count] = waiters_of(lock);
        const bool hand_off = (lock->word & kor_lock::no_hand_off) == 0;
        lock->word = (hand_off ? reinterpret_cast<std::uintptr_t>(next) : kor_lock::no_hand_off) |
                     (count > 1 ? kor_lock::contended : 0);
        if (next) {
            _kor_scheduler.blocked_list.remove(next);
            next->rt_wait_obj = nullptr;
            next->rt_state = KOR_THRSTATE_RUNNABLE;
            _kor_thread_enqueue(next);
            const std::uint8_t lent = _kor_current_thread->rt_priority;
            _kor_thread_update_priority(_kor_current_thread);
            if (_kor_current_thread->rt_priority != lent)
                _kor_thread_reschedule_masked(was_enabled);
        }
    }
    arch::irq_restore(was_enabled);
}

} // namespace

kor_status KOR_lock_lock(kor_lock* lock) {
    KOR_ASSERT("thread", KOR_arch_in_thread_context());
    return _kor_lock_take_free(lock, _kor_lock_own_word()) ? KOR_ST_OK : lock_slowly(lock);
}

kor_status KOR_lock_try(kor_lock* lock) {
    const std::uintptr_t flags = lock->word & kor_lock::flags;
    if (_kor_swap_if(&lock->word, flags, _kor_lock_own_word() | flags)) return KOR_ST_OK;
    return lock->owner() == _kor_current_thread ? KOR_ST_ALREADY_OWNED : KOR_ST_LOCK_BUSY;
}

void KOR_lock_unlock(kor_lock* lock) {
    if (!_kor_lock_give_free(lock, _kor_lock_own_word())) unlock_slowly(lock);
}
