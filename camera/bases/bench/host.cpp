// commands-bench-host IMAGE: prints what the benchmark's firmware has counted. Fails when a
// filter's commands cost much more than plain ones.

#include "camera/bases/bench/results.h"
#include "chip/monitor/core.h"

#include <cstdio>

namespace {

constexpr const char* names[operations] = {
    "have an object's task run a plain command",
    "change a filter's setting: typed arguments, a typed handler",
    "ask a filter for a value, and get it",
};

class Results final : public chip::Device {
  public:
    std::uint64_t read(std::uint64_t, unsigned) override { return 0; }
    void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
        counted_[offset / 4] = static_cast<double>(value) / 10;
    }
    /// Whether all is as it should be.
    bool print() const {
        const double limit = counted_[plain_command] + 150;
        bool good = counted_[plain_command] > 0;
        std::printf("%-60s %11s %9s\n", "instructions", "", "at most");
        for (unsigned i = 0; i < operations; ++i) {
            std::printf("%-60s %11.1f %9.1f\n", names[i], counted_[i], limit);
            good = good && counted_[i] > 0 && counted_[i] <= limit;
        }
        return good;
    }

  private:
    double counted_[operations] = {};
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
