// The benchmark's firmware.

#include "chip/monitor/bench/firmware.h"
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

void semaphores() {
    static _kor_semaphore free, awaited;
    KOR_semaphore_signal(&free);
    bench::measure(take_and_give, rounds, [] {
        KOR_semaphore_wait(&free);
        KOR_semaphore_signal(&free);
    });

    const auto wait = [](void*) {
        for (;;)
            KOR_semaphore_wait(&awaited);
    };
    KOR_thread_create("waiter", wait, nullptr, nullptr, stack_size, main_priority + 1);
    bench::measure(give_to_waiter, rounds, [] { KOR_semaphore_signal(&awaited); });
}

void heap() {
    bench::measure(allocate_and_free, rounds, [] { _kor_free(_kor_malloc(128)); });
}

void queues() {
    static kor_queue queue;
    static std::uint64_t message[2];
    KOR_queue_init(&queue, 8, sizeof message);
    bench::measure(send_and_receive, rounds, [] {
        KOR_queue_try_add(&queue, message);
        KOR_queue_try_remove(&queue, message);
    });
}

void yields() {
    static unsigned switches;
    const auto switch_for_ever = [](void*) {
        for (;;) {
            ++switches;
            _kor_thread_yield();
        }
    };
    for (int others = 0; others < 4; ++others)
        KOR_thread_create("yielding", switch_for_ever, nullptr, nullptr, stack_size, main_priority);
    _kor_thread_yield(); // all have begun
    switches = 0;
    const std::uint64_t tenths = bench::tenths_of(rounds, [] {
        ++switches;
        _kor_thread_yield();
    });
    bench::report(yield, tenths / switches);
}

} // namespace

KOR_IMAGE(image)

int main() {
    KOR_enable_all_interrupts();
    bench::results = KOR_vm_map_device(bench::results_address, 4096);
    KOR_thread_create(
        "main", [](void*) {}, nullptr, nullptr, 0, main_priority);
    semaphores();
    heap();
    queues();
    yields();
    return 0;
}
