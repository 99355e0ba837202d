// neighbours-bench CAMERA-IMAGE NEURAL-IMAGE [WORD]: the camera sends buffer messages, and the
// neural side sends each back. Fails when a message takes more instructions than it may. With a
// word, only rows whose name has it.
//
// A message is one way, with its acknowledgement. Its instructions are all that the two firmwares
// run meanwhile: interrupts, kernels, managers and the stations that use them. The machine's time
// has the monitor in it as well, and the processors take turns in it.
//
// Messages that wait in a ring share an interrupt, and how many do hangs on chance. So a row has
// enough of them to even that out: with fewer, any change to a firmware would move its result.

#include "camera/neighbour/bench/meter.h"
#include "camera/neighbour/host/cores.h"
#include "camera/neighbour/host/pair.h"

#include <cstdio>
#include <cstring>
#include <utility>

using namespace neighbour;

namespace {

constexpr std::uint32_t trips = 8000, messages = 2 * trips;
constexpr std::uint64_t second = 24'000'000;

struct Row {
    const char* name;
    Load load;
    std::uint32_t window;
    unsigned limit;
};
constexpr Row rows[] = {
    {"1 buffer, 48 bytes, one at a time", {1, 48}, 1, 6700},
    {"1 buffer, 48 bytes, 16 on their way", {1, 48}, 16, 5200},
    {"8 buffers, 812 bytes, one at a time", {8, 812}, 1, 8700},
    {"8 buffers, 812 bytes, 16 on their way", {8, 812}, 16, 7500},
};

} // namespace

int main(int argc, char** argv) {
    Meter camera, neural;
    Cores<Pair> cores;
    if (!cores.load(argc, argv)) return 2;
    Pair& pair = cores.pair;
    pair.camera.doorbells.connect_host(camera);
    pair.neural.doorbells.connect_host(neural);
    if (!pair.start() || !pair.bind() || pair.ask(pair.camera, {Verb::lend}).result != 0) return 1;
    const auto read_meters = [&] {
        pair.ask(pair.camera, {Verb::report});
        pair.ask(pair.neural, {Verb::report});
        return std::pair(camera.instructions, neural.instructions);
    };

    bool good = true;
    std::printf("%-38s %21s   %s\n", "", "a second", "instructions a message");
    std::printf("%-38s %10s %10s %8s %7s %6s %8s\n", "", "messages", "buffers", "camera", "neural",
                "both", "at most");
    for (const Row& row : rows) {
        if (argc > 3 && std::strstr(row.name, argv[3]) == nullptr) continue;
        const auto before = read_meters();
        const std::uint64_t start = cores.camera.now();
        const Pair::Answer& answer =
            pair.send(pair.camera, {Verb::exchange, row.load, trips, row.window});
        for (const std::uint64_t end = start + second; !camera.rung && cores.camera.now() < end;)
            chip::monitor::world::keep_still(end);
        const double rate =
            double{messages * second} / static_cast<double>(cores.camera.now() - start);
        pair.camera.host.poll();
        if (!answer || answer->result != 0) return 1;
        const auto after = read_meters();
        const unsigned of_camera = (after.first - before.first) / messages;
        const unsigned of_neural = (after.second - before.second) / messages;
        std::printf("%-38s %10.0f %10.0f %8u %7u %6u %8u\n", row.name, rate,
                    rate * row.load.buffers, of_camera, of_neural, of_camera + of_neural,
                    row.limit);
        good = good && of_camera + of_neural <= row.limit;
    }
    return good ? 0 : 1;
}
