/*
 * Signals, waits on and polls binary semaphores whose whole state is one word. The common cases
 * are a single compare-and-swap on that word: a signal stored in an empty one, or a stored signal
 * taken. The other paths of signal and wait mask IRQ and read the word again, because an interrupt
 * handler may have changed it in between. A waiter either puts its own thread pointer into an
 * empty word or links nubs into the chains of its semaphores, then blocks. It learns from the
 * kor_semaphore_wait on its own stack which semaphore woke it.
 */
#include "kernel/sync/semaphore.h"

#include "kernel/abort.h"
#include "kernel/containers/atomic.h"
#include "kernel/sync/semaphore_waiters.h"
#include "kernel/threads/scheduler.h"

#include <algorithm>

namespace {

/// In place of the semaphore that woke the thread: nobody did, the wait was cancelled.
const auto wait_cancelled = reinterpret_cast<_kor_semaphore*>(3);

/// Until one of the semaphores that the wait names is signalled: the wait then names that one. IRQ
/// is masked.
kor_status _kor_semaphore_block(kor_semaphore_wait& wait_obj, bool irq_was_enabled) {
    kor_thread* const self = _kor_current_thread;
    KOR_ASSERT("semaphore", self != KOR_THREAD_INIT_THREAD);
    _kor_thread_dequeue(self);
    self->rt_state = KOR_THRSTATE_SEM_BLOCKED;
    // Set before blocking, since whoever takes the thread out of a chain finds its nubs through
    // this pointer.
    self->rt_wait_obj = &wait_obj;
    _kor_thread_block(irq_was_enabled);

    self->rt_wait_obj = nullptr;
    // Whoever takes the thread from a chain overwrites this field with the semaphore that fired.
    // For a lone waiter it has held that semaphore from the start.
    KOR_ASSERT("semaphore", NULL != wait_obj.sem_list);
    return wait_obj.sem_list == wait_cancelled ? KOR_ST_CANCELLED : KOR_ST_OK;
}

/// The semaphore's word alone remembers the only waiter.
kor_status wait_alone(_kor_semaphore* semaphore, bool irq_was_enabled) {
    // Relies on thread pointers having their two low bits clear: bit 0 would read as a signal, bit
    // 1 as a nub.
    semaphore->value = reinterpret_cast<std::uintptr_t>(_kor_current_thread);
    kor_semaphore_wait wait_obj{{semaphore}, nullptr};
    return _kor_semaphore_block(wait_obj, irq_was_enabled);
}

// Picks the thread to wake and leaves the word right for those who remain: a chain moves on to its
// next nub, a lone thread leaves the word empty. The signal is used up by the waking and not
// stored.
kor_thread* take_waiter(_kor_semaphore* semaphore) {
    const std::uint64_t value = semaphore->value;
    KOR_ASSERT("semaphore", KOR_SEMAPHORE_STATE_EMPTY == _kor_semaphore_value_get_state(value));
    if (_kor_semaphore_value_get_waiter_type(value) == KOR_SEMAPHORE_WAITER_TYPE_NUB)
        return _kor_semaphore_take_first(semaphore);
    semaphore->value = KOR_SEMAPHORE_STATE_EMPTY;
    return reinterpret_cast<kor_thread*>(value);
}

[[gnu::noinline]] kor_status signal_waiter(_kor_semaphore* semaphore) {
    const bool was_enabled = arch::irq_disable();
    // The waiter that the caller saw may be gone by now. The signal is then kept for the next wait
    // instead of being lost.
    const std::uint64_t value = semaphore->value;
    kor_status status = KOR_ST_OK;
    if (_kor_semaphore_value_get_waiter(value)) {
        _kor_thread_unblock(take_waiter(semaphore), was_enabled);
    } else {
        // An interrupt handler was faster. 2 and 3 are no states.
        KOR_ASSERT("semaphore",
                   _kor_semaphore_value_get_waiter_type(value) == KOR_SEMAPHORE_WAITER_TYPE_THREAD);
        semaphore->value = KOR_SEMAPHORE_STATE_SIGNALLED;
        status = KOR_ST_NOT_WOKEN;
    }
    arch::irq_restore(was_enabled);
    return status;
}

/// Waits in the chains of all the semaphores. The nubs for it are there.
kor_status wait_in_chains(_kor_semaphore* const* semaphores, std::size_t count,
                          _kor_semaphore** fired, bool irq_was_enabled) {
    kor_semaphore_wait wait_obj{{nullptr}, nullptr};
    kor_wait_nub** link = &wait_obj.nub_list;
    // A word that names a lone thread is converted first, so that the caller's nub has a chain to
    // join. No word holds 1 here, as wait_list_masked looked for signals with IRQ masked and it
    // has stayed masked since.
    for (std::size_t i = 0; i < count; i++) {
        const std::uint64_t value = semaphores[i]->value;
        if (value &&
            _kor_semaphore_value_get_waiter_type(value) == KOR_SEMAPHORE_WAITER_TYPE_THREAD)
            _kor_semaphore_waiter_to_nub(semaphores[i]);
        kor_wait_nub* const nub = _kor_wait_nub_take(_kor_current_thread);
        _kor_semaphore_nub_link(semaphores[i], nub);
        *link = nub;
        // Appends at the tail: the nubs must stand in the order of the semaphores, because both
        // lists are later walked in step.
        link = &nub->next_nub;
    }
    // With one nub the union is read as the semaphore itself, with several as the caller's array,
    // which therefore has to stay in place while the thread is blocked.
    if (count == 1)
        wait_obj.sem_list = semaphores[0];
    else
        wait_obj.semaphores = semaphores;
    const kor_status status = _kor_semaphore_block(wait_obj, irq_was_enabled);
    if (status == KOR_ST_OK) *fired = wait_obj.sem_list;
    return status;
}

kor_status wait_list_masked(_kor_semaphore** fired, _kor_semaphore* const* semaphores,
                            std::size_t count, bool irq_was_enabled) {
    // One for the caller on each, and one for each thread that a word names so far.
    if (const kor_status status = _kor_wait_nubs_reserve(2 * count, irq_was_enabled)) return status;

    // Has to come after the reserve, which may let interrupts in. The first signalled entry wins:
    // when entries 0 and 1 both hold a signal, 0 is emptied and 1 keeps its own for a later wait.
    for (std::size_t i = 0; i < count; i++) {
        const std::uint64_t value = semaphores[i]->value;
        if (_kor_semaphore_value_get_state(value) != KOR_SEMAPHORE_STATE_SIGNALLED) continue;
        KOR_ASSERT("semaphore", 0 == _kor_semaphore_value_get_waiter(value));
        semaphores[i]->value = KOR_SEMAPHORE_STATE_EMPTY;
        *fired = semaphores[i];
        return KOR_ST_OK;
    }
    if (count == 1 && semaphores[0]->value == KOR_SEMAPHORE_STATE_EMPTY) {
        *fired = semaphores[0];
        return wait_alone(semaphores[0], irq_was_enabled);
    }
    return wait_in_chains(semaphores, count, fired, irq_was_enabled);
}

[[gnu::noinline]] kor_status wait_beside_others(_kor_semaphore* semaphore, bool irq_was_enabled) {
    KOR_ASSERT("semaphore", _kor_semaphore_value_get_waiter(semaphore->value));
    _kor_semaphore* const semaphores[] = {semaphore, nullptr};
    _kor_semaphore* fired = nullptr;
    // Takes the general path because the reserve in it can open IRQ. The word may be signalled or
    // empty by then, and both cases are looked at again there.
    return wait_list_masked(&fired, semaphores, 1, irq_was_enabled);
}

[[gnu::noinline]] kor_status wait_for_signal(_kor_semaphore* semaphore) {
    const bool was_enabled = arch::irq_disable();
    kor_status status = KOR_ST_OK;
    if (semaphore->value == KOR_SEMAPHORE_STATE_EMPTY)
        status = wait_alone(semaphore, was_enabled);
    else if (semaphore->value == KOR_SEMAPHORE_STATE_SIGNALLED)
        semaphore->value = KOR_SEMAPHORE_STATE_EMPTY; // an interrupt handler was faster
    else
        status = wait_beside_others(semaphore, was_enabled);
    arch::irq_restore(was_enabled);
    return status;
}

} // namespace

kor_status KOR_semaphore_signal(_kor_semaphore* semaphore) {
    std::uint64_t value = KOR_SEMAPHORE_STATE_EMPTY;
    // A failed swap leaves in value what it found: 1 is a signal already kept, to which this one
    // adds nothing, and anything else names a waiter.
    if (_kor_swap(&semaphore->value, value, KOR_SEMAPHORE_STATE_SIGNALLED) ||
        value == KOR_SEMAPHORE_STATE_SIGNALLED)
        return KOR_ST_NOT_WOKEN;
    return signal_waiter(semaphore);
}

kor_status KOR_semaphore_wait(_kor_semaphore* semaphore) {
    if (_kor_swap_if(&semaphore->value, KOR_SEMAPHORE_STATE_SIGNALLED, KOR_SEMAPHORE_STATE_EMPTY))
        return KOR_ST_OK;
    return wait_for_signal(semaphore);
}

kor_status _kor_semaphore_wait_list(_kor_semaphore** fired, _kor_semaphore* const* semaphores,
                                    std::size_t count, bool irq_was_enabled) {
    const kor_status status = wait_list_masked(fired, semaphores, count, irq_was_enabled);
    arch::irq_restore(irq_was_enabled);
    return status;
}

kor_status KOR_semaphore_wait_multiple(_kor_semaphore** which, _kor_semaphore* const* list) {
    std::size_t count = 0;
    while (list[count])
        ++count;
    // A list that begins with its null pointer would block with nothing to wake it, so it is
    // refused before IRQ is masked.
    if (count == 0) return KOR_ST_INVALID_ARGUMENT;
    _kor_semaphore* fired = nullptr;
    const kor_status status = _kor_semaphore_wait_list(&fired, list, count, arch::irq_disable());
    if (status == KOR_ST_OK && which) *which = fired;
    return status;
}

kor_status KOR_semaphore_try(_kor_semaphore* semaphore) {
    return _kor_swap_if(&semaphore->value, KOR_SEMAPHORE_STATE_SIGNALLED, KOR_SEMAPHORE_STATE_EMPTY)
               ? KOR_ST_OK
               : KOR_ST_LOCK_BUSY;
}

kor_status KOR_semaphore_status(const _kor_semaphore* semaphore) {
    // One read with IRQ left as it is, so the answer can be out of date as soon as it is returned.
    const std::uint64_t value = __atomic_load_n(&semaphore->value, __ATOMIC_RELAXED);
    if (_kor_semaphore_value_get_state(value) == KOR_SEMAPHORE_STATE_SIGNALLED)
        return KOR_ST_SIGNALLED;
    return _kor_semaphore_value_get_waiter(value) ? KOR_ST_HAS_WAITERS : KOR_ST_NOT_WOKEN;
}
