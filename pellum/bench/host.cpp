// framework-bench-host IMAGE: prints what the benchmark's firmware has counted. Fails when
// something takes more than it may, or more among many objects than among few.

#include "chip/monitor/core.h"
#include "pellum/bench/results.h"

#include <cstdio>

namespace {

struct Row {
    Operation operation;
    const char* name;
    unsigned limit;
};
constexpr Row rows[] = {
    {Operation::message, "post a message to a waiting task: it takes it, waits again", 1000},
    {Operation::command, "have an object's task run a command, and get its answer", 1750},
    {Operation::buffer, "take a buffer from its pool and release it", 300},
};

class Results final : public chip::Device {
  public:
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
        tenths_[offset / 4] = static_cast<double>(value) / 10;
    }
    /// Whether all is as it should be.
    bool print() const {
        bool good = true;
        std::printf("%-60s %11s %15s %9s\n", "instructions", "10 objects", "10,000 objects",
                    "at most");
        for (const Row& row : rows) {
            const double few = tenths_[result_offset(row.operation, false) / 4];
            const double many = tenths_[result_offset(row.operation, true) / 4];
            std::printf("%-60s %11.1f %15.1f %9u\n", row.name, few, many, row.limit);
            good = good && few > 0 && few <= row.limit && many <= few * 1.02;
        }
        return good;
    }

  private:
    double tenths_[2 * std::size(rows)] = {};
};

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "benchmark"});
    Results results;
    core.attach(results_address, 0x1000, results);
    if (argc != 2 || !core.load(argv[1])) return 2;
    core.start();
    while (!core.stopped())
        core.pause();
    return results.print() ? 0 : 1;
}
