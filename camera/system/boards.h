#pragma once
// How the boards that this firmware runs on are wired. What else they have stands in
// camera/system/traits/board_traits.h.

#include "camera/devices/connectivity.h"
#include "camera/drivers/I2C/smb_setup.h"
#include "camera/records/channels.h"

#include <span>

namespace camera {

struct Board {
    enum class Gpios : std::uint8_t { none, isp_only, q5x };
    /// Who lights the scene for a front camera.
    enum class FrontStrobe : std::uint8_t { unknown, display, bosk };
    template <typename T>
    using ByChannel = std::array<T, ISP_CAMERA_CHANNEL_TOT>;

    std::uint32_t first_id, last_id;
    std::span<const sVirtualChannel> cameras;
    std::span<const sMultiChannel> groups;
    ByChannel<sSMBSetupRegs> buses;
    // Places in the sensor control block.
    ByChannel<std::uint32_t> reset_lines;
    ByChannel<std::uint32_t> clock_lines;
    FrontStrobe front_strobe;
    std::uint32_t strobe_ntc_mV;
    Gpios gpios = Gpios::isp_only;
    bool interrupts_on_input_5 = false;
    bool has_spmi = false;
    std::uint32_t buses_not_probed = 0; ///< for the power chip; a bit each
};

/// An unknown identifier gets the default board's wiring.
const Board& board_of(std::uint32_t id);
const Board& this_board();

} // namespace camera
