// neural-link-bench TEST-IMAGE NEURAL-IMAGE: all instructions that the two firmwares run for a call
// and its answer, from the filter's CallProcedure() to its callback. A call by itself powers the
// engine up and down; one behind another has the driver poll the engine's queue. Fails above the
// limit.

#include "camera/neighbour/bench/meter.h"
#include "camera/neighbour/host/cores.h"
#include "camera/neighbour/host/network_pair.h"

#include <algorithm>
#include <cstdio>

using namespace neighbour;

namespace {

constexpr unsigned limit = 83'000; ///< four calls in 1 % of a frame at 30 fps, one a nanosecond

struct Row {
    eNexoNet slot;
    std::uint32_t window;
};
constexpr Row rows[] = {
    {NEXO_NET_Z415_FD2D, 1},
    {NEXO_NET_Z415_AD, 1},
    {NEXO_NET_KESTO_TRK_XCORR, 1},
    {NEXO_NET_Z415_AD, 8},
};

} // namespace

int main(int argc, char** argv) {
    constexpr std::uint32_t calls = 10, tries = 3;
    Meter camera, neural;
    Cores<NetworkPair> cores;
    if (!cores.load(argc, argv)) return 2;
    NetworkPair& pair = cores.pair;
    pair.camera_wrapper.doorbells().connect_host(camera);
    pair.neural.wrapper().doorbells().connect_host(neural);
    if (!pair.start() || !pair.bind()) return 1;

    bool good = true;
    std::printf("%-28s %8s %8s %8s %8s\n", "instructions of a call", "camera", "neural", "both",
                "at most");
    for (const Row& row : rows) {
        NetworkPair::Job job = pair.jobs(0, row.slot, 1).at(0);
        job.value = calls;
        job.window = row.window;
        // A processor whose turn the host cuts short counts too many, so the least is the truest.
        unsigned of_camera = ~0u, of_neural = ~0u;
        for (std::uint32_t n = 0; n < tries; ++n) {
            pair.neural.tell(CQEL_CMD_PING);
            const unsigned camera_before = camera.instructions, neural_before = neural.instructions;
            if (pair.ask(job).arrival_count != calls) return 1;
            pair.neural.tell(CQEL_CMD_PING);
            of_camera = std::min(of_camera, (camera.instructions - camera_before) / calls);
            of_neural = std::min(of_neural, (neural.instructions - neural_before) / calls);
        }
        std::printf("%-15s %u at a time  %8u %8u %8u %8u\n", neural::link::slots[row.slot].name,
                    row.window, of_camera, of_neural, of_camera + of_neural, limit);
        good = good && of_camera + of_neural < limit;
    }
    return good ? 0 : 1;
}
