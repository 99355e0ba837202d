// The image starts without a host, then with one, and again after each POWER_DOWN: also one that
// comes while frames are in the hardware.

#include "chip/host/encoder/encoder_system.h"
#include "chip/monitor/core.h"
#include "encoder/board.h"

#include <cstdio>

namespace {

// Loads the image named on the command line into a core, waits for its console to show that it
// runs without a host, then boots it three times with one. Each life returns the stream of its
// first three pictures and ends in a POWER_DOWN and a reset; the three streams must be equal and
// not empty.
bool startsWithoutHost(chip::monitor::Core& core, chip::EncoderSystem& system) {
    const std::string& console = system.board.wrapper().console().output();
    core.start();
    return core.run_until(24'000'000, [&] { return console.find("mode = HOST") != console.npos; });
}

/// Empty when anything fails.
std::vector<std::uint8_t> oneLife(chip::EncoderSystem& system) {
    chip::EncoderSession session(system.host, {.width = 64, .height = 64, .b_frames = 1});
    if (!system.boot() || !session.open()) return {};
    for (unsigned number = 0; number < 3; ++number)
        session.encode(chip::numbered_picture(64, 64, number));
    if (!session.finish()) return {};
    const std::vector<std::uint8_t> stream = session.stream();
    // No finish follows these two pictures, so the POWER_DOWN meets them unfinished. The stream
    // was copied before and doesn't contain them.
    for (unsigned number = 3; number < 5; ++number)
        session.encode(chip::numbered_picture(64, 64, number));
    if (!system.host.power_down()) return {};
    system.board.reset();
    return stream;
}

} // namespace

int main(int argc, char** argv) {
    chip::monitor::Core core(
        {.name = "encoder-fw",
         .memory_size = encoder_board::ram_size + encoder_board::memory_without_host,
         .lent_memory = 0x10000000});
    // 2 means that there was no image to try, 1 that a check failed.
    if (argc < 2 || !core.load(argv[1])) return 2;
    chip::EncoderSystem system(core);
    bool good = startsWithoutHost(core, system);
    std::printf("without a host: %d\n", good);

    const std::vector<std::uint8_t> first = oneLife(system);
    // Lives run from left to right and stop at the first that differs.
    good &= !first.empty() && oneLife(system) == first && oneLife(system) == first;
    std::printf("three lives, the same %zu bytes: %d\n", first.size(), good);
    core.switch_off();
    return good ? 0 : 1;
}
