// kernel-bench-host IMAGE: prints what the benchmark's firmware has counted, beside the figures to
// reach and those of two well-known kernels, which were measured in the same way.

#include "chip/monitor/core.h"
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
    {Operation::take_and_give, "take and give a free semaphore", 30, 36, 168},
    {Operation::give_to_waiter, "give to a waiting higher-priority thread: it runs, waits again",
     280, 309, 953},
    {Operation::yield, "yield among 5 threads of one priority, per switch", 80, 82, 108},
    {Operation::allocate_and_free, "allocate and free 128 bytes from the heap", 120, 129, 255},
    {Operation::send_and_receive, "send and receive 16 bytes through a queue", 84, 112, 219},
};

class Results final : public chip::Device {
  public:
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
        for (const Row& row : rows)
            if (offset == static_cast<std::uint64_t>(row.operation)) print(row, value);
    }
    bool all_reached() const { return reached_ == std::size(rows); }

  private:
    void print(const Row& row, std::uint64_t tenths) {
        std::printf("%-62s %5llu.%llu %9u %8u %9u\n", row.name,
                    static_cast<unsigned long long>(tenths / 10),
                    static_cast<unsigned long long>(tenths % 10), row.to_reach, row.threadx,
                    row.freertos);
        if (tenths <= row.to_reach * 10) ++reached_;
    }
    std::size_t reached_ = 0;
};

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "benchmark"});
    Results results;
    core.attach(results_address, 0x1000, results);
    if (argc != 2 || !core.load(argv[1])) return 2;
    std::printf("%-62s %7s %9s %8s %9s\n", "instructions", "Korvo", "to reach", "ThreadX",
                "FreeRTOS");
    core.start();
    while (!core.stopped())
        core.pause();
    return results.all_reached() ? 0 : 1;
}
