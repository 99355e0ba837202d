// kernel-bench-host IMAGE: prints what the benchmark's firmware has counted, beside the figures to
// reach and those of two well-known kernels, which were measured in the same way.

#include "chip/monitor/bench/machine.h"
#include "kernel/bench/results.h"

#include <cstdio>

namespace {

struct Row {
    Operation operation;
    const char* name;
    unsigned to_reach;
    unsigned threadx;
    unsigned freertos;
};
constexpr Row rows[] = {
    {take_and_give, "take and give a free semaphore", 30, 36, 168},
    {give_to_waiter, "give to a waiting higher-priority thread: it runs, waits again", 280, 309,
     953},
    {yield, "yield among 5 threads of one priority, per switch", 82, 82, 108},
    {allocate_and_free, "allocate and free 128 bytes from the heap", 128, 129, 255},
    {send_and_receive, "send and receive 16 bytes through a queue", 90, 112, 219},
};

} // namespace

int main(int argc, char** argv) {
    bench::Machine machine;
    if (argc != 2 || !machine.run(argv[1])) return 2;
    std::printf("%-62s %7s %9s %8s %9s\n", "instructions", "Korvo", "to reach", "ThreadX",
                "FreeRTOS");
    bool good = true;
    for (const Row& row : rows) {
        const double counted = machine.instructions(row.operation);
        std::printf("%-62s %7.1f %9u %8u %9u\n", row.name, counted, row.to_reach, row.threadx,
                    row.freertos);
        good = good && counted > 0 && counted <= row.to_reach;
    }
    return good ? 0 : 1;
}
