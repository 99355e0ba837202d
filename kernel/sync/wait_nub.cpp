/*
 * Runs a pool of nubs as a free list through next_nub, last in, first out. Callers reserve first,
 * the one step that can fail for want of memory, and take afterwards.
 */
#include "kernel/sync/wait_nub.h"

#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/memory/malloc.h"

constinit kor_free_nubs _kor_semaphore_free_nubs{};

namespace {
constexpr std::size_t nubs_per_block = 8;
}

kor_status _kor_wait_nubs_reserve(std::size_t count, bool irq_was_enabled) {
    // Counted anew after each block, because others may take nubs while IRQ is open. From an empty
    // pool a count of 10 needs two blocks and leaves 16.
    while (_kor_semaphore_free_nubs.num_free_nubs < count) {
        arch::irq_restore(irq_was_enabled);
        auto* const block =
            static_cast<kor_wait_nub*>(_kor_malloc(nubs_per_block * sizeof(kor_wait_nub)));
        // Masked again before the null check, so that the caller gets IRQ back masked on failure
        // too.
        arch::irq_disable();
        if (!block) return KOR_ST_NO_MEMORY;
        for (std::size_t i = 0; i < nubs_per_block; i++)
            _kor_wait_nub_give(&block[i]);
        _kor_semaphore_free_nubs.total += nubs_per_block;
    }
    return KOR_ST_OK;
}

kor_wait_nub* _kor_wait_nub_take(kor_thread* thread) {
    KOR_ASSERT("nub_manager", _kor_semaphore_free_nubs.num_free_nubs);
    kor_wait_nub* const nub = _kor_semaphore_free_nubs.head;
    _kor_semaphore_free_nubs.head = nub->next_nub;
    _kor_semaphore_free_nubs.num_free_nubs--;
    *nub = {thread, nullptr, nullptr, nullptr};
    return nub;
}

void _kor_wait_nub_give(kor_wait_nub* nub) {
    *nub = {nullptr, _kor_semaphore_free_nubs.head, nullptr, nullptr};
    _kor_semaphore_free_nubs.head = nub;
    _kor_semaphore_free_nubs.num_free_nubs++;
}
