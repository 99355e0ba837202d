// graphics-crowd-host IMAGE [SEED]: a crowd of programs in every weather, on the real image.

#include "chip/monitor/core.h"
#include "graphics/test/crowd.h"

#include <cstdio>
#include <cstdlib>

namespace {

/// Null when nothing is.
const char* what_is_wrong(chip::GpuBoard& board, graphics_test::Crowd& crowd) {
    // The checks stand in this order because each needs the one before: a sum is final only when
    // work() has seen every ticket signal.
    if (!board.host.boot()) return "the firmware doesn't start";
    if (!crowd.work(200)) return board.driver.failure() ? "the GPU has failed" : "work is stuck";
    if (!crowd.are_sums_right()) return "a sum is wrong";
    if (!board.wait_for_gpu_to_go_off()) return "the GPU stays on";
    // Asked only after the GPU has gone off, so that accesses on the way down count too.
    if (board.gpu.accesses_while_off()) return "the GPU was used without power";
    for (const chip::GpuLogLine& line : board.host.read_log())
        if (line.text.starts_with("ERROR")) {
            std::printf("%s\n", line.text.c_str());
            return "the firmware has complained";
        }
    return nullptr;
}

bool survives(const graphics_test::Weather& weather, const char* image, unsigned seed) {
    chip::monitor::Core core({.name = "graphics-fw", .memory = chip::GpuBoard::image_address});
    chip::GpuBoard board(core);
    // The weather and the crowd's channels have to be in shared memory before core.start(). A new
    // core and board for each weather keep one from marking the next.
    weather.make(board.host.shared);
    graphics_test::Crowd crowd(board, seed);
    if (!core.load(image)) return false;
    core.start();
    const char* const trouble = what_is_wrong(board, crowd);
    std::printf("%s: %s\n", weather.name, trouble ? trouble : "all is right");
    if (const auto log = board.services.crash_logs.latest()) log->print();
    return !trouble;
}

} // namespace

int main(int argc, char** argv) {
    if (argc < 2) return 2;
    // Text that isn't a number reads as 0, which std::minstd_rand takes as 1, so both give the
    // same crowd.
    const auto seed = static_cast<unsigned>(argc > 2 ? std::atoi(argv[2]) : 1);
    bool is_right = true;
    // With &= the other weathers still run after one has failed.
    for (const graphics_test::Weather& weather : graphics_test::weathers)
        is_right &= survives(weather, argv[1], seed);
    return is_right ? 0 : 1;
}
