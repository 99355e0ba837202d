// The benchmark's firmware. It runs where one instruction takes a nanosecond, and so counts
// instructions by the clock. The loops around the operations are part of the count.

#include "arch/mmio.h"
#include "arch/processor.h"
#include "kernel/bench/results.h"
#include "kernel/containers/queue.h"
#include "kernel/image.h"
#include "kernel/interrupts/masking.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/vm.h"
#include "kernel/sync/semaphore.h"
#include "kernel/threads/thread.h"

namespace {

constexpr kor_image image{.client_version = "benchmark"};
constexpr unsigned rounds = 100'000;
constexpr std::size_t stack_size = 2048;
constexpr unsigned main_priority = 15;

/// `count` says how many operations the rounds were.
template <typename Round>
void measure(Operation operation, Round round, const unsigned& count = rounds) {
    const std::uint64_t start = arch::counter();
    for (unsigned i = 0; i < rounds; ++i)
        round();
    const std::uint64_t ticks = arch::counter() - start;
    const std::uint64_t tenths = ticks * 1'000'000 / (arch::counter_frequency() / 10'000) / count;
    static const std::uintptr_t results = KOR_vm_map_device(results_address, 4096);
    arch::write32(results + static_cast<std::uint32_t>(operation),
                  static_cast<std::uint32_t>(tenths));
}

void semaphores() {
    static _kor_semaphore free, awaited;
    KOR_semaphore_signal(&free);
    measure(Operation::take_and_give, [] {
        KOR_semaphore_wait(&free);
        KOR_semaphore_signal(&free);
    });

    const auto wait = [](void*) {
        for (;;)
            KOR_semaphore_wait(&awaited);
    };
    KOR_thread_create("waiter", wait, nullptr, nullptr, stack_size, main_priority + 1);
    measure(Operation::give_to_waiter, [] { KOR_semaphore_signal(&awaited); });
}

void heap() {
    measure(Operation::allocate_and_free, [] { _kor_free(_kor_malloc(128)); });
}

void queues() {
    static kor_queue queue;
    static std::uint64_t message[2];
    KOR_queue_init(&queue, 8, sizeof message);
    measure(Operation::send_and_receive, [] {
        KOR_queue_try_add(&queue, message);
        KOR_queue_try_remove(&queue, message);
    });
}

void yields() {
    static unsigned switches;
    const auto yield = [](void*) {
        for (;;) {
            ++switches;
            _kor_thread_yield();
        }
    };
    for (int others = 0; others < 4; ++others)
        KOR_thread_create("yielding", yield, nullptr, nullptr, stack_size, main_priority);
    _kor_thread_yield(); // all have begun
    switches = 0;
    measure(
        Operation::yield,
        [] {
            ++switches;
            _kor_thread_yield();
        },
        switches);
}

} // namespace

KOR_IMAGE(image)

int main() {
    KOR_enable_all_interrupts();
    KOR_thread_create(
        "main", [](void*) {}, nullptr, nullptr, 0, main_priority);
    semaphores();
    heap();
    queues();
    yields();
    return 0;
}
