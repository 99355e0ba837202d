// framework-bench-host RTXC-IMAGE KORVO-IMAGE: prints what the benchmark's firmware has counted on
// each kernel. Fails when something takes more than it may, or more among many objects than among
// few.

#include "chip/monitor/bench/machine.h"
#include "pellum/bench/results.h"

#include <cstdio>

namespace {

constexpr const char* kernels[] = {"instructions on the camera's kernel", "instructions on Korvo"};

struct Row {
    Operation operation;
    const char* name;
    unsigned limits[std::size(kernels)];
};
constexpr Row rows[] = {
    {message, "post a message to a waiting task: it takes it, waits again", {1000, 950}},
    {command, "have an object's task run a command, and get its answer", {1750, 1950}},
    {buffer, "take a buffer from its pool and release it", {300, 380}},
};

/// Whether all is as it should be.
bool run(const char* image, std::size_t kernel) {
    bench::Machine machine;
    if (!machine.run(image)) return false;
    bool good = true;
    std::printf("%-60s %11s %15s %9s\n", kernels[kernel], "10 objects", "10,000 objects",
                "at most");
    for (const Row& row : rows) {
        const double few = machine.instructions(result_of(row.operation, false));
        const double many = machine.instructions(result_of(row.operation, true));
        const unsigned limit = row.limits[kernel];
        std::printf("%-60s %11.1f %15.1f %9u\n", row.name, few, many, limit);
        good = good && few > 0 && few <= limit && many <= few * 1.02;
    }
    return good;
}

} // namespace

int main(int argc, char** argv) {
    if (argc != 1 + std::size(kernels)) return 2;
    bool good = true;
    for (std::size_t kernel = 0; kernel < std::size(kernels); ++kernel)
        good = run(argv[1 + kernel], kernel) && good;
    return good ? 0 : 1;
}
