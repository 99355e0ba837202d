#pragma once
// All that differs between the boards that this firmware runs on. The host names the board at the
// start.

#include "camera/devices/connectivity.h"
#include "camera/drivers/I2C/smb_setup.h"
#include "camera/records/channels.h"

#include <span>
#include <string_view>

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
    Gpios gpios = Gpios::q5x;
    bool interrupts_on_input_5 = false;
    bool has_spmi = false;
    std::uint32_t buses_not_probed = 0; ///< for the power chip; a bit each
};

/// What the controller does differently from board to board. The boards fall into other groups
/// here than by their wiring.
struct BoardSettings {
    /// What a zoom's crop keeps around an output with this sensor, in 4096ths.
    struct ZoomMargin {
        std::uint32_t sensor = 0, part = 0;
    };

    std::uint32_t first_id, last_id;
    std::string_view device = {};       ///< the firmware that is made for it; empty: any
    std::uint32_t default_channels = 0; ///< a bit each
    std::uint32_t register_images = 42; ///< of the ISP engine
    /// How much more the rear and the front cameras see than their partners; 10 fraction bits.
    std::array<std::uint16_t, 2> field_of_view = {1024, 1024};
    bool dithers = false;            ///< the pipeline's clock, between two levels
    std::uint32_t rear_group = 0b11; ///< the channels that run in step unless the host names others
    ZoomMargin zoom_margin = {};

    /// What a start without a mask sets up; 0 in a firmware for another device.
    std::uint32_t channels_for(std::string_view firmware) const {
        return device.empty() || device == firmware ? default_channels : 0;
    }
};

/// An unknown identifier gets the default board's wiring.
const Board& board_of(std::uint32_t id);
const Board& this_board();
const BoardSettings& these_settings();

} // namespace camera
