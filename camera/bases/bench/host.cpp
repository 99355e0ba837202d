// commands-bench-host IMAGE: prints what the benchmark's firmware has counted. Fails when a
// filter's commands cost much more than plain ones.

#include "camera/bases/bench/results.h"
#include "chip/monitor/bench/machine.h"

#include <cstdio>

namespace {

constexpr const char* names[operations] = {
    "have an object's task run a plain command",
    "change a filter's setting: typed arguments, a typed handler",
    "ask a filter for a value, and get it",
};

} // namespace

int main(int argc, char** argv) {
    bench::Machine machine;
    if (argc != 2 || !machine.run(argv[1])) return 2;
    const double limit = machine.instructions(plain_command) + 150;
    bool good = true;
    std::printf("%-60s %11s %9s\n", "instructions", "", "at most");
    for (std::uint32_t i = 0; i < operations; ++i) {
        const double counted = machine.instructions(i);
        std::printf("%-60s %11.1f %9.1f\n", names[i], counted, limit);
        good = good && counted > 0 && counted <= limit;
    }
    return good ? 0 : 1;
}
