#pragma once
// What tells one image sensor from another: its identity, its array, and where its registers lie.

#include "chip/devices/sensor/frame.h"

#include <memory>

namespace chip {

/// A number in a sensor's registers, high byte first. With no bytes the chip hasn't got it.
struct Place {
    std::uint16_t address = 0;
    std::uint8_t bytes = 0;
    constexpr explicit operator bool() const { return bytes != 0; }
};

class BootRom;
struct BootFuses;

struct ExposurePlaces {
    Place lines, analog_gain, digital_gain;
};

/// Some bits of a register that mean something when they have this value.
struct Switch {
    std::uint16_t address = 0;
    std::uint8_t bits = 0, value = 0;
    constexpr bool is_on(std::uint8_t content) const { return (content & bits) == value; }
};

/// The usual gain of a code, by steps of 1/256.
constexpr double falling_divisor(std::uint32_t code) { return 256.0 / (256 - code); }

struct SensorLayout {
    // --- who it is, and how it is started ---
    Place model = {0x0000, 2};
    Switch reset = {0x0103, 1, 1}, start = {0x0100, 1, 1};
    Switch halt = {0, 1, 1}; ///< holds the output back although it is started
    /// It heeds the start only after the access sequence.
    bool is_locked = true;
    /// Without it nothing has to boot. It knows whether the chip may stream.
    std::unique_ptr<BootRom> (*rom)(BootFuses&) = nullptr;
    /// Memory of a few bytes, which a command of 1 copies to the registers from there on.
    struct Fuses {
        std::uint16_t command = 0, first = 0;
        std::uint8_t bytes = 0;
    } fuses = {};

    // --- timing ---
    ExposurePlaces exposure;
    std::uint32_t exposure_parts = 1; ///< of a line, in which exposures are counted
    double (*analog_gain)(std::uint32_t code) = falling_divisor;
    std::uint32_t unit_digital_gain;
    Place pixel_clock = {};              ///< Hz; most have a PLL instead
    std::uint32_t fixed_pixel_clock = 0; ///< Hz, where the boot's own lists set the PLL
    Place frame_length, line_length;
    /// The line's register holds twice its pixel clocks.
    bool doubled_line = false;
    /// A binned mode reads two rows at a time, and its line and frame lengths count such pairs.
    bool bins_in_pairs = false;
    bool has_global_shutter = false; ///< in any module
    std::uint32_t margin; ///< lines by which a frame is longer than its exposure, at least
    ExposurePlaces second = {};
    Place second_lag = {}, second_interval = {};
    Switch has_second = {0, 0, 0}; ///< where no interval tells that

    // --- geometry ---
    Place x_start = {}, y_start = {}, crop_x = {}, crop_y = {}, width = {}, height = {};
    /// Binning is on when the register has one of the bits.
    struct Binning {
        Place place = {};
        std::uint8_t bits = 0;
    } bin_x = {}, bin_y = {};
    /// A chip without sizes sends its whole array. Its first rows and its last protect the picture,
    /// and stay away while the switch is on.
    struct Protection {
        Switch off = {};
        std::uint32_t rows_above = 0, rows_below = 0;
    } protection = {};

    // --- the lanes ---
    Place lanes = {};
    unsigned lanes_added = 0; ///< to the low three bits of `lanes`
    /// Multiples of the rate below, with 8 fraction bits.
    Place lane_clock = {};
    std::uint32_t usual_lane_clock = 0;
    /// All zeros on a chip with CSI-2 lanes.
    struct Link {
        std::array<Place, 2> enables = {};
        Place rate = {};
        std::uint16_t auxiliary = 0; ///< address, command, status and ready flag
        std::uint16_t auxiliary_data = 0;
        Place result = {};        ///< of the training
        std::uint32_t passed = 0; ///< the result of a good one
    } link = {};

    // --- the rest ---
    Place sync_mode = {};
    std::uint32_t sync_follower = 3;
    Place early_start = {}; ///< starts the stream on the first silicon
    Place ready = {};       ///< for an update of the chip's own firmware
    struct Flash {
        Place trigger = {}, enable = {}, delay = {}, width = {};
        Place mode = {};
        /// In this mode the delay has a sign, in so many bits, and counts from an exposure's start.
        unsigned from_exposure = 2, bits = 18;
    } flash = {};
    struct Thermometer {
        Place place = {};
        int span = 0;  ///< counts for 105 degrees
        int steps = 0; ///< or counts a degree from 0, with a sign, in so many bits
        unsigned bits = 16;
    } thermometer = {};
    /// The mean of the dark pixels, and those of the four colours.
    struct Black {
        std::uint16_t total = 0, colours = 0, stride = 0;
    } black = {}, first_silicon_black = {};
    Place frame_count = {};
    std::uint16_t mapped_nvm = 0; ///< where the whole memory shows, once the chip has booted
    /// Where the memory's command register is. Status, page and data follow it.
    std::uint16_t nvm = 0x3200;
    /// A page is fetched by the read command. Else the command only turns reading on.
    bool fetches_pages = true;
};

struct SensorChip {
    const char* name;
    std::uint8_t bus_address;
    std::uint16_t model;        ///< in its layout's place
    std::uint16_t hidden_model; ///< in register 0xD400, after the access sequence
    std::uint32_t array_width, array_height;
    std::uint16_t pedestal;
    int coldest; ///< degrees Celsius at which the thermometer reads 0
    const SensorLayout& layout;
    /// Pixel clocks that every exposure is longer than its lines, at these line lengths.
    struct Fine {
        std::uint32_t line_length = 0, clocks = 0;
    };
    std::array<Fine, 2> fine = {};
    const FocusPixels* focus_pixels = nullptr;
    /// A register that always reads the same, where that tells the chip from its relatives.
    struct Mark {
        std::uint16_t address = 0;
        std::uint8_t value = 0;
    } mark = {};

    bool has_link() const { return layout.link.auxiliary != 0; }
};

extern const SensorChip imx229, imx257, imx303, imx313, imx314, imx343, imx353, imx354, imx356,
    imx403, imx405, imx505, imx414, imx514, ov7736, ov7739, vd56g0, vd56g2;

} // namespace chip
