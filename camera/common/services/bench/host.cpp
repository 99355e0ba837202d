// services-bench-host IMAGE: prints what the benchmark's firmware has counted. Fails when the
// services take more than their share of a frame.

#include "camera/common/services/bench/results.h"
#include "camera/drivers/FE/config_registers.h"
#include "chip/devices/core/register_memory.h"
#include "chip/monitor/bench/machine.h"

#include <cstdio>

namespace {

constexpr const char* names[heap_bytes] = {
    "ask 22 slots whether they run",       "compute a new noise table, with scaled levels",
    "store a frame's whole geometry",      "map 16 rectangles",
    "look up gravity among 1,003 records",
};
constexpr unsigned share = 41'000; ///< 1 % of a frame at 240 a second, one instruction a nanosecond

} // namespace

int main(int argc, char** argv) {
    chip::RegisterMemory identity("ISP configuration", 4);
    identity.write(isp_config::identification, 4, 0x0009'01d5);
    bench::Machine machine;
    machine.core.attach(isp_config::base, 4, identity);
    if (argc != 2 || !machine.run(argv[1])) return 2;

    double sum = 0;
    std::printf("%-60s %11s %9s\n", "instructions", "", "at most");
    for (std::uint32_t i = 0; i < heap_bytes; ++i) {
        std::printf("%-60s %11.0f\n", names[i], machine.instructions(i));
        sum += machine.instructions(i);
    }
    std::printf("%-60s %11.0f %9u\n", "all of it, for one frame", sum, share);
    const std::uint32_t held = machine.words[heap_bytes];
    std::printf("the services hold %u bytes of the heap\n", held);
    return held != 0 && sum <= share ? 0 : 1;
}
