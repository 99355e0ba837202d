/*
 * Five threads use the heap, a lock, semaphores and their own priorities at random while a timer
 * callback that rearms itself signals the same gates. A finished thread frees its blocks, signals
 * done and suspends itself. The main function waits for that, cancels the timer and prints whether
 * the count, the blocks, the heap and the semaphore nubs came out whole.
 */
#include "kernel/test/image/load.h"

#include "kernel/devices/wrapper.h"
#include "kernel/memory/malloc.h"
#include "kernel/sync/lock.h"
#include "kernel/sync/semaphore.h"
#include "kernel/sync/wait_nub.h"
#include "kernel/test/image/console.h"
#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"

#include <algorithm>
#include <iterator>

namespace {

constexpr unsigned workers = 5;
constexpr unsigned rounds = 2000;

class Random {
  public:
    // A xorshift state of zero would stay zero. The 1 keeps seed 0 usable, which is the first
    // worker's id.
    explicit Random(std::uint32_t seed) : state_(seed * 2654435761u + 1) {}
    std::uint32_t below(std::uint32_t limit) {
        state_ ^= state_ << 13;
        state_ ^= state_ >> 17;
        state_ ^= state_ << 5;
        return state_ % limit;
    }

  private:
    std::uint32_t state_;
};

kor_lock lock;
volatile unsigned guarded = 0; ///< not atomic: only the lock protects it
unsigned spoilt = 0;           ///< bytes of blocks that changed
_kor_semaphore gates[3], done;

void change_guarded() {
    KOR_lock_lock(&lock);
    guarded = guarded + 1;
    KOR_lock_unlock(&lock);
}

/// Each worker fills its blocks with a byte of its own.
void exchange(std::byte*& block, std::size_t& size, Random& random, std::byte own) {
    // The old content has to be checked before the block is freed. At first the block is null and
    // its size 0, so nothing is counted.
    spoilt += static_cast<unsigned>(
        std::count_if(block, block + size, [own](std::byte b) { return b != own; }));
    _kor_free(block);
    size = random.below(700);
    block = static_cast<std::byte*>(_kor_malloc(size));
    // After a failed allocation, size 0 keeps the fill below and the next check away from the null
    // pointer.
    if (!block) size = 0;
    std::fill_n(block, size, own);
}

void work(void* argument) {
    const auto id = static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(argument));
    Random random(id);
    std::byte* blocks[4] = {};
    std::size_t sizes[4] = {};
    for (unsigned round = 0; round < rounds; ++round) {
        const std::uint32_t i = random.below(4);
        exchange(blocks[i], sizes[i], random, static_cast<std::byte>(id));
        change_guarded();
        _kor_semaphore& gate = gates[random.below(std::size(gates))];
        // Waits have a limit of at most 59, so a worker goes on even when nobody signals its gate.
        if (random.below(2))
            KOR_semaphore_signal(&gate);
        else
            KOR_semaphore_wait_timeout(&gate, random.below(60));
        if (random.below(20) == 0)
            KOR_thread_set_attribute(nullptr, KOR_THREAD_BASE_PRIORITY, 20 + random.below(4));
    }
    for (std::byte* block : blocks)
        _kor_free(block);
    KOR_semaphore_signal(&done);
    KOR_thread_set_attribute(nullptr, KOR_THREAD_STATE, KOR_THRSTATE_SUSPENDED);
}

} // namespace

void everything_holds_under_load() {
    KOR_DEV_CALL("test", kor_dispatch, KOR_DEV_WISPWRAP, KOR_DEV_START, 0, nullptr);
    static kor_timer timer{};
    // Seed 5 differs from those of the workers, whose ids are 0 to 4.
    static Random random(workers);
    timer.callback = [](void*) {
        KOR_semaphore_signal(&gates[random.below(std::size(gates))]);
        KOR_timer_call_after(&timer, 1 + random.below(30));
    };
    KOR_timer_call_after(&timer, 1);

    kor_thread* threads[workers];
    for (unsigned id = 0; id < workers; ++id)
        threads[id] = KOR_thread_create("worker", work, reinterpret_cast<void*>(std::uintptr_t{id}),
                                        nullptr, 2048, 21);
    const std::size_t heap = KOR_heap_free();
    // A worker signals before it suspends itself, so the signal alone proves too little. The state
    // decides, and the limit has it read again.
    for (const kor_thread* thread : threads)
        while (thread->rt_state != KOR_THRSTATE_SUSPENDED)
            KOR_semaphore_wait_timeout(&done, 1000);
    KOR_timer_cancel(&timer);

    // Nubs stay out of the heap for good.
    const std::size_t nubs = _kor_semaphore_free_nubs.total / 8 * 264;
    say("counted %u of %u, %u bytes spoilt, heap %s, nubs %s\n", guarded, workers * rounds, spoilt,
        KOR_heap_free() + nubs == heap ? "whole" : "lost",
        _kor_semaphore_free_nubs.num_free_nubs == _kor_semaphore_free_nubs.total ? "back" : "lost");
}
