#pragma once
// Where one thread waits for one semaphore, once the semaphore's word can't tell it alone. Nubs are
// never freed, so waking needs no heap. Call with IRQ masked, except to grow the pool.

#include "kernel/status.h"

#include <cstddef>

struct kor_thread;

struct kor_wait_nub {
    kor_thread* thread;
    kor_wait_nub* next_nub;    ///< of the same thread, in the order of its semaphores
    kor_wait_nub* next_waiter; ///< for the same semaphore, the most urgent first
    kor_wait_nub* prev_waiter;
};
static_assert(sizeof(kor_wait_nub) == 32);

struct kor_free_nubs {
    std::size_t num_free_nubs;
    kor_wait_nub* head;
    std::size_t total;
};
extern kor_free_nubs _kor_semaphore_free_nubs;

/// Makes sure of so many free nubs. Interrupts get their chance while it allocates.
kor_status _kor_wait_nubs_reserve(std::size_t count, bool irq_was_enabled);
kor_wait_nub* _kor_wait_nub_take(kor_thread* thread);
void _kor_wait_nub_give(kor_wait_nub* nub);
