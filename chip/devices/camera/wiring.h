#pragma once
// How each board is wired: on which bus a chip sits, what powers it, and where a camera's pixels
// go.

#include "chip/devices/power/supplies.h"

namespace chip {

struct CameraWiring {
    static constexpr int none = -1;

    int bus = none; ///< none: the board has no such camera
    Needs needs = {};
    /// Its pixels go to a CSI-2 receiver, or else over these PHY lanes of the low-power link.
    int csi_receiver = none;
    std::array<int, 4> lanes = {none, none, none, none};
    int auxiliary_lane = none;
};

struct BoardWiring {
    std::uint32_t first_id;
    std::uint32_t last_id;
    bool has_power_chip;
    std::array<CameraWiring, 4> cameras; ///< wide, tele, front, infrared
    Needs focus = {};                    ///< the rear cameras' actuators
    Needs flash = {};
    Needs projector = {};
};

/// An unknown identifier gets the default board.
const BoardWiring& wiring_of(std::uint32_t board_id);

} // namespace chip
