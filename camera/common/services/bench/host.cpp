// services-bench-host IMAGE: prints what the benchmark's firmware has counted. Fails when the
// services take more than their share of a frame.

#include "camera/common/services/bench/results.h"
#include "camera/drivers/FE/config_registers.h"
#include "chip/devices/core/register_memory.h"
#include "chip/monitor/core.h"

namespace {

constexpr const char* names[heap_bytes] = {
    "ask 22 slots whether they run",       "compute a new noise table, with scaled levels",
    "store a frame's whole geometry",      "map 16 rectangles",
    "look up gravity among 1,003 records",
};
constexpr unsigned share = 41'000; ///< 1 % of a frame at 240 a second, one instruction a nanosecond

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core({.name = "benchmark"});
    chip::RegisterMemory results("results", 4 * result_count), identity("ISP configuration", 4);
    identity.write(isp_config::identification, 4, 0x0009'01d5);
    core.attach(results_address, 4 * result_count, results);
    core.attach(isp_config::base, 4, identity);
    if (argc != 2 || !core.load(argv[1])) return 2;
    core.start();
    while (!core.stopped())
        core.pause();

    const auto result = [&](unsigned which) {
        return static_cast<unsigned>(results.read(4 * which, 4));
    };
    unsigned sum = 0;
    std::printf("%-60s %11s %9s\n", "instructions", "", "at most");
    for (unsigned i = 0; i < heap_bytes; ++i) {
        std::printf("%-60s %11u\n", names[i], result(i));
        sum += result(i);
    }
    std::printf("%-60s %11u %9u\n", "all of it, for one frame", sum, share);
    std::printf("the services hold %u bytes of the heap\n", result(heap_bytes));
    return result(heap_bytes) != 0 && sum <= share ? 0 : 1;
}
