// neural-link-bench TEST-IMAGE NEURAL-IMAGE: all instructions that the two firmwares run for a call
// and its answer, from the filter's CallProcedure() to its callback. Calls follow one another, so
// each powers the engine up and down. Fails above the limit.

#include "camera/neighbour/bench/meter.h"
#include "camera/neighbour/host/cores.h"
#include "camera/neighbour/host/network_pair.h"

#include <cstdio>

using namespace neighbour;

int main(int argc, char** argv) {
    constexpr unsigned limit = 83'000; // four calls in 1 % of a frame at 30 fps, one a nanosecond
    constexpr std::uint32_t calls = 10;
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
    for (const eNexoNet slot : {NEXO_NET_Z415_FD2D, NEXO_NET_Z415_AD, NEXO_NET_KESTO_TRK_XCORR}) {
        NetworkPair::Job job = pair.jobs(0, slot, 1).at(0);
        job.value = calls;
        pair.neural.tell(CQEL_CMD_PING);
        const unsigned camera_before = camera.instructions, neural_before = neural.instructions;
        if (pair.ask(job).arrival_count != calls) return 1;
        pair.neural.tell(CQEL_CMD_PING);
        const unsigned of_camera = (camera.instructions - camera_before) / calls;
        const unsigned of_neural = (neural.instructions - neural_before) / calls;
        std::printf("%-28s %8u %8u %8u %8u\n", neural::link::slots[slot].name, of_camera, of_neural,
                    of_camera + of_neural, limit);
        good = good && of_camera + of_neural < limit;
    }
    return good ? 0 : 1;
}
