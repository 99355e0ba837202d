/*
 * Walks the board's wiring table, asks the pins and the power chip about what each entry names,
 * and prints the answers with the buses' counts.
 */
#pragma once

#include "chip/devices/camera/camera_board.h"

#include <cstdio>

/// Each camera's rails, clock and reset, and the traffic of each bus, as the board sees them.
inline void show_rails(chip::CameraBoard& board, chip::SensorPins& pins) {
    for (unsigned camera = 0; camera < std::size(board.wiring().cameras); ++camera) {
        const chip::Needs& needs = board.wiring().cameras[camera].needs;
        // An entry without a reset pin is skipped. The printed number remains the index in the
        // table, so numbers may be missing.
        if (needs.reset == 0) continue;
        std::printf("board:    camera %u: clock %s, reset %s, rails", camera,
                    pins.clock_runs(needs.clock) ? "runs" : "off",
                    pins.is_high(needs.reset) ? "released" : "held");
        // Zeros fill the unused places of the list.
        for (const std::uint16_t output : needs.outputs)
            if (output != 0)
                std::printf(" %#x %s", output, board.power_chip().is_on(output) ? "on" : "off");
        std::printf("\n");
    }
    std::printf("board:    the four buses have carried %zu, %zu, %zu and %zu transfers\n",
                board.bus(0).transfers(), board.bus(1).transfers(), board.bus(2).transfers(),
                board.bus(3).transfers());
}
