/*
 * Keeps the waiters of a semaphore in a chain sorted by priority, highest number first, and ties
 * the nubs of one thread together. A nub sits in two lists: next_waiter and prev_waiter run along
 * one semaphore, next_nub along one thread. The thread's wait object gives its semaphores in the
 * order of its nubs, so the two are walked in step, and waking a thread can take it out of all its
 * chains. The semaphore's word names the first nub, so a change at the front rewrites the word.
 */
#include "kernel/sync/semaphore_waiters.h"

#include "kernel/abort.h"
#include "kernel/threads/scheduler.h"

namespace {

kor_wait_nub* first_nub(const _kor_semaphore* semaphore) {
    return reinterpret_cast<kor_wait_nub*>(_kor_semaphore_value_get_waiter(semaphore->value));
}

// An empty chain turns back into 0 with bit 1 clear, so that the single-swap paths work again.
void set_first_nub(_kor_semaphore* semaphore, const kor_wait_nub* nub) {
    semaphore->value = nub ? reinterpret_cast<std::uintptr_t>(nub) | KOR_SEMAPHORE_WAITER_TYPE_NUB
                           : KOR_SEMAPHORE_STATE_EMPTY;
}

kor_semaphore_wait* wait_of(const kor_thread* thread) {
    return static_cast<kor_semaphore_wait*>(const_cast<void*>(thread->rt_wait_obj));
}

/// The semaphores that belong to the nubs of a wait.
_kor_semaphore* const* semaphores_of(const kor_semaphore_wait* wait) {
    // The number of nubs decides which union member is valid. With one it is sem_list, whose own
    // address then serves as a list of length one. There must be at least one nub.
    return wait->nub_list->next_nub ? wait->semaphores : &wait->sem_list;
}

bool in_place(const kor_wait_nub* nub) {
    // Equal neighbours count as in place, so a thread doesn't lose its turn among equals without
    // need.
    const std::uint8_t priority = nub->thread->rt_priority;
    return (!nub->prev_waiter || nub->prev_waiter->thread->rt_priority >= priority) &&
           (!nub->next_waiter || nub->next_waiter->thread->rt_priority <= priority);
}

void return_nubs(const kor_semaphore_wait* wait) {
    _kor_semaphore* const* semaphore = semaphores_of(wait);
    for (kor_wait_nub* nub = wait->nub_list; nub;) {
        // Read first, since giving the nub back reuses next_nub for the free list.
        kor_wait_nub* const next = nub->next_nub;
        _kor_semaphore_nub_unlink(*semaphore++, nub);
        _kor_wait_nub_give(nub);
        nub = next;
    }
}

} // namespace

void _kor_semaphore_nub_link(_kor_semaphore* semaphore, kor_wait_nub* nub) {
    kor_wait_nub* before = nullptr;
    kor_wait_nub* after = first_nub(semaphore);
    // Passing equals keeps first come, first served: in a chain of 9, 5, 5, 2 a new 5 goes just
    // before the 2.
    while (after && after->thread->rt_priority >= nub->thread->rt_priority) {
        before = after;
        after = after->next_waiter;
    }
    nub->prev_waiter = before;
    nub->next_waiter = after;
    if (after) after->prev_waiter = nub;
    if (before)
        before->next_waiter = nub;
    else
        set_first_nub(semaphore, nub);
}

// Goes by the neighbours and not by priority, so it also works for a thread whose priority has
// just changed.
void _kor_semaphore_nub_unlink(_kor_semaphore* semaphore, kor_wait_nub* nub) {
    if (nub->next_waiter) nub->next_waiter->prev_waiter = nub->prev_waiter;
    if (nub->prev_waiter) {
        nub->prev_waiter->next_waiter = nub->next_waiter;
        return;
    }
    KOR_ASSERT("semaphore", nub == first_nub(semaphore));
    set_first_nub(semaphore, nub->next_waiter);
}

void _kor_semaphore_waiter_to_nub(_kor_semaphore* semaphore) {
    auto* const thread =
        reinterpret_cast<kor_thread*>(_kor_semaphore_value_get_waiter(semaphore->value));
    kor_wait_nub* const nub = _kor_wait_nub_take(thread);
    // Emptied before linking, which would otherwise take the thread pointer in the word for a nub.
    semaphore->value = KOR_SEMAPHORE_STATE_EMPTY;
    _kor_semaphore_nub_link(semaphore, nub);
    wait_of(thread)->nub_list = nub;
}

kor_thread* _kor_semaphore_take_first(_kor_semaphore* semaphore) {
    const kor_wait_nub* const top_waiter_nub = first_nub(semaphore);
    KOR_ASSERT("semaphore", NULL == top_waiter_nub->prev_waiter);
    kor_thread* const top_waiter_thread = top_waiter_nub->thread;
    KOR_ASSERT("semaphore", top_waiter_thread);
    kor_semaphore_wait* const wait_obj = wait_of(top_waiter_thread);
    KOR_ASSERT("semaphore", wait_obj);
    KOR_ASSERT("semaphore", wait_obj->sem_list);
    KOR_ASSERT("semaphore", top_waiter_thread == wait_obj->nub_list->thread);
    // Must come before sem_list is set: it shares its storage with the list of semaphores that is
    // walked here.
    return_nubs(wait_obj);
    wait_obj->sem_list = semaphore;
    return top_waiter_thread;
}

void _kor_semaphore_requeue_thread(kor_thread* thread) {
    KOR_ASSERT("thread", 0 != thread->rt_wait_obj);
    const kor_semaphore_wait* const wait = wait_of(thread);
    // Without nubs the thread is the only waiter, and there is no order to mend.
    if (!wait->nub_list) return;
    _kor_semaphore* const* semaphore = semaphores_of(wait);
    for (kor_wait_nub* nub = wait->nub_list; nub; nub = nub->next_nub, semaphore++) {
        const std::uint64_t sem = (*semaphore)->value;
        KOR_ASSERT("semaphore",
                   _kor_semaphore_value_get_waiter_type(sem) == KOR_SEMAPHORE_WAITER_TYPE_NUB);
        if (in_place(nub)) continue;
        _kor_semaphore_nub_unlink(*semaphore, nub);
        _kor_semaphore_nub_link(*semaphore, nub);
    }
}
