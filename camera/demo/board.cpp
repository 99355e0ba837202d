/*
 * Switches the camera on through test commands, reports what the firmware and the board model say
 * about it, and switches it off again. The firmware's side comes from the answers, the board's
 * side from its bus, its tunable writes and its regulators, so the two can be compared. Any
 * command without an answer ends it with false.
 */
#include "camera/demo/board.h"

#include "camera/test_controller/test_commands.h"

#include <cstdio>

using camera::TestCommand;
using camera::TestOpcode;

bool show_board(chip::CameraBoard& board, chip::PellumHost& host, chip::CommandSender& io) {
    chip::Clock& clock = host.coprocessor();
    // After an answer the host runs on for 24,000 ticks of the coprocessor's clock, so log text
    // has time to arrive before the next line is printed.
    const auto ask = [&](TestOpcode opcode) {
        const auto answer = io.ask(TestCommand{opcode, 0});
        const std::uint64_t log_is_read = clock.now() + 24'000;
        host.wait([&] { return clock.now() > log_is_read; });
        return answer;
    };
    const auto print_supplies = [&] {
        std::printf("board:    the power chip's regulators are");
        for (std::uint16_t regulator = 0x302; regulator <= 0x30c; ++regulator)
            std::printf(" %s", board.power_chip()[regulator] != 0 ? "on" : "off");
        std::printf("\n");
    };

    std::printf("\nThe host powers the camera on.\n");
    unsigned transfers = 0;
    board.bus(0).listen([&](const chip::Smbus::Transfer&) { ++transfers; });
    const auto cameras = ask(TestOpcode::power_on);
    // The listener holds a reference to the local count, so it goes before any return.
    board.bus(0).listen(nullptr);
    if (!cameras) return false;
    std::printf("firmware: this board has %u cameras\n", cameras->value);
    std::printf("board:    %u transfers on bus 0, %zu tunables written to each bank of the ISP\n",
                transfers, board.writes(chip::CameraBoard::isp_bank[0]));
    print_supplies();
    if (!ask(TestOpcode::show_board)) return false;

    std::printf("\nAnd off again.\n");
    if (!ask(TestOpcode::power_off)) return false;
    print_supplies();
    return true;
}
