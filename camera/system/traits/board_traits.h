#pragma once
// What each board has and wants, by the number that the host gives at the start. How it is wired
// stands in camera/system/boards.cpp.

#include "pellum/link/CEnvironment.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <string_view>

namespace camera {

/// Which driver switches the cameras' supplies.
enum class BoardSupply : std::uint8_t { pirol, pirol_q57, pirol_w59, lines_only };
/// Where a flash's LEDs are found: where the sensor says, where the wiring says, or on bus 3.
enum class FlashBus : std::uint8_t { of_sensor, as_wired, bus_3 };
/// What the factory may have measured of a colour, R/G or B/G, in 16384ths.
struct LedColourRange {
    std::uint16_t low, high;
};
/// The measured ways of the currents to the actuators' coils; `constant`: their voltage is fixed.
enum class LensSupply : std::uint8_t { unknown, constant, q36, q33, q37, q5x, w59 };
/// Which lenses the firmware knows itself, where the host doesn't bring their calibration.
enum class KnownLenses : std::uint8_t { none, imx229, imx237, later_imx237 };
/// How large the frames are that the rear pair's depth is measured in.
enum class DepthWindows : std::uint8_t { unknown, usual, small, large_for_projected };
/// At which zoom a picture changes from a camera to the next narrower one.
enum class SwitchOver : std::uint8_t { none, field_of_wide, field_of_tele, both_fields };
/// When a long frame of the wide camera's has a gain of its own.
enum class LongFrameGain : std::uint8_t { never, in_pairs, always };

/// A row starts as the traits of a board that isn't known.
struct BoardTraits {
    struct Range {
        std::uint32_t first = 0, last = ~0u;
    };
    /// What a zoom's crop keeps around an output with this sensor, in 4096ths.
    struct ZoomMargin {
        std::uint32_t sensor = 0, part = 0;
    };

    Range ids = {};

    // --- how the firmware is set up ---
    std::string_view device = {};       ///< the firmware that is made for it; empty: any
    std::uint32_t default_channels = 0; ///< a bit each
    std::uint32_t register_images = 42; ///< of the ISP engine
    bool dithers = false;               ///< the pipeline's clock, between two levels

    // --- its cameras together ---
    std::uint32_t rear_cameras = 0b1; ///< by channel; all others face the user
    std::uint32_t rear_group = 0b11; ///< the channels that run in step unless the host names others
    /// How much more the rear and the front cameras see than their partners; 10 fraction bits.
    std::array<std::uint16_t, 2> field_of_view = {1024, 1024};
    std::array<SwitchOver, 2> switch_overs = {}; ///< from the widest camera on
    ZoomMargin zoom_margin = {};

    // --- supplies and buses ---
    BoardSupply supply = BoardSupply::pirol;
    bool feeds_infrared_alone = false;   ///< the infrared camera has a supply sequence of its own
    bool shares_load_switches = false;   ///< several cameras hang on each
    bool starts_with_front_on = false;   ///< both front cameras get power with the power chip
    bool bridges_have_one_queue = false; ///< those to the I2C buses, without the one for haste

    // --- its modules ---
    bool modules_have_sections = false; ///< in their storage, those with an IMX353, 356 or 372, too
    bool modules_are_narrow = false;    ///< smaller windows for depth, and nearer stops
    bool wide_supply_ripples = false;   ///< some of its IMX353 are trimmed against that
    bool tele_has_one_lane = false;
    bool sensor_clock_is_fast = false;  ///< twice the usual 12 MHz
    bool sensor_start_is_known = false; ///< the time when the front camera's supplies came on
    bool infrared_ends_slowly = false;  ///< large capacitors have to empty
    bool more_focus_pixels = false;     ///< the buffers for their statistics are larger
    bool imx229_changes_rate = false;   ///< of its link
    bool imx229_has_companion = false;  ///< a chip on the board's bus 1
    bool imx229_is_flagged = true;      ///< in what the host learns of the module
    bool ov7736_has_other_clock = false;
    bool ov7739_colours_moved = false; ///< in the storage of some modules

    // --- exposure ---
    LongFrameGain long_frame_gain = LongFrameGain::never;
    bool first_tele_tables = false;       ///< for brackets, those of the first tele cameras
    bool wide_stills_as_front = false;    ///< exposed by the front camera's table
    bool frame_length_needs_time = false; ///< the rear sensors take them only together
    bool ignores_steady_light = false;    ///< when it looks for the mains' frequency

    // --- colour and focus ---
    bool static_colour_table = false, static_colour_table_of_tele = false;
    bool lower_focus_offset = false, lower_focus_offset_of_imx403 = false; ///< of a slave's lens
    bool focus_by_tiles = false, focus_by_blur = false, focus_maps = false;
    KnownLenses known_lenses = KnownLenses::none;
    LensSupply lens_supply = LensSupply::unknown;

    // --- flash ---
    FlashBus flash_bus = FlashBus::of_sensor;
    /// R/G and B/G of a module's cool LED, then of its warm one.
    std::array<LedColourRange, 4> led_colours = {
        {{0x1000, 0x6000}, {0x0400, 0x2000}, {0x0800, 0x4000}, {0x0800, 0x4000}}};
    bool gosk_flash = false;        ///< with a pin for the pre-flash
    std::uint16_t p1_revisions = 0; ///< of such a board's first series; a bit each
    bool flash_chip_per_colour = false;
    bool flash_boost_is_set = false;
    bool flash_cover_is_other = false; ///< how its light falls off to the picture's edges
    bool display_has_pin = false;      ///< which says when it lights a face
    /// How much brighter the front light flashes than before a photograph, with 8 fraction bits.
    std::uint16_t bosk_gain = 0; ///< 0: there is no such light

    // --- infrared, faces and depth ---
    bool has_infrared = false;     ///< and buffers for copies of its frames
    bool sees_obstruction = false; ///< looks what covers the camera when there is no face
    std::array<std::uint8_t, 4> detector_devices = {}; ///< what detectors call its boards, in order
    DepthWindows depth_windows = DepthWindows::unknown;
    bool wide_depth_input = false;
    bool cameras_are_turned = false; ///< by a quarter from their pictures

    constexpr std::uint32_t detector_device(std::uint32_t board) const {
        return detector_devices[std::min<std::uint32_t>(board - ids.first, 3)];
    }
    /// What a start without a mask sets up; 0 in a firmware for another device.
    constexpr std::uint32_t channels_for(std::string_view firmware) const {
        return device.empty() || device == firmware ? default_channels : 0;
    }
};

inline constexpr std::array<std::uint16_t, 2> tele_2x = {2048, 1024}, both_1_8x = {1843, 1843};

inline constexpr BoardTraits board_172 = {
    .ids = {172, 172},
    .default_channels = 0x3F,
    .rear_cameras = 0b10011,
    .field_of_view = tele_2x,
    .switch_overs = {SwitchOver::none, SwitchOver::both_fields},
    .bridges_have_one_queue = true,
    .modules_have_sections = true,
    .infrared_ends_slowly = true,
    .focus_by_blur = true,
    .flash_bus = FlashBus::as_wired,
    .gosk_flash = true,
    .p1_revisions = 1 << 6 | 1 << 10,
    .flash_chip_per_colour = true,
    .detector_devices = {2},
    .depth_windows = DepthWindows::large_for_projected,
    .wide_depth_input = true};
inline constexpr BoardTraits board_173 = [] {
    BoardTraits it = board_172;
    it.ids = {173, 173};
    it.wide_depth_input = false;
    return it;
}();

/// The first row with a board's number is its row; the last one is for the unknown.
inline constexpr BoardTraits all_boards[] = {
    {.ids = {7, 7}, .ov7736_has_other_clock = true},
    {.ids = {8, 8}, .ov7739_colours_moved = true},
    {.ids = {26, 26}, .zoom_margin = {567, 287}, .known_lenses = KnownLenses::imx237},
    {.ids = {35, 36}, .imx229_is_flagged = false},
    {.ids = {37, 37}, .known_lenses = KnownLenses::imx229},
    {.ids = {42, 42}, .zoom_margin = {567, 287}, .known_lenses = KnownLenses::later_imx237},
    {.ids = {56, 57}, .imx229_is_flagged = false, .known_lenses = KnownLenses::imx229},
    {.ids = {59, 60}, .imx229_is_flagged = false, .known_lenses = KnownLenses::imx229},
    {.ids = {61, 62},
     .zoom_margin = {553, 256},
     .imx229_is_flagged = false,
     .known_lenses = KnownLenses::imx229},
    {.ids = {80, 83},
     .device = "v7x",
     .default_channels = 0x3D,
     .register_images = 48,
     .rear_cameras = 0b11,
     .wide_stills_as_front = true,
     .focus_by_tiles = true,
     .flash_bus = FlashBus::as_wired,
     .has_infrared = true,
     .sees_obstruction = true,
     .detector_devices = {9, 10, 11, 12},
     .depth_windows = DepthWindows::usual},
    {.ids = {130, 130}, .zoom_margin = {583, 287}},
    {.ids = {136, 136}, .zoom_margin = {583, 287}},
    {.ids = {144, 144},
     .rear_cameras = 0b11,
     .static_colour_table = true,
     .static_colour_table_of_tele = true},
    {.ids = {145, 145},
     .rear_cameras = 0b11,
     .field_of_view = tele_2x,
     .static_colour_table = true,
     .static_colour_table_of_tele = true},
    {.ids = {146, 146}, .rear_cameras = 0b11},
    {.ids = {149, 150}, .static_colour_table = true},
    {.ids = {156, 157}, .static_colour_table = true},
    {.ids = {160, 160},
     .device = "q36",
     .default_channels = 0x5,
     .rear_cameras = 0b11,
     .sensor_start_is_known = true,
     .ignores_steady_light = true,
     .lens_supply = LensSupply::q36,
     .flash_bus = FlashBus::bus_3,
     .flash_cover_is_other = true,
     .bosk_gain = 852,
     .depth_windows = DepthWindows::small},
    {.ids = {161, 161},
     .device = "q33",
     .default_channels = 0x7,
     .rear_cameras = 0b11,
     .field_of_view = tele_2x,
     .wide_supply_ripples = true,
     .sensor_start_is_known = true,
     .first_tele_tables = true,
     .ignores_steady_light = true,
     .lens_supply = LensSupply::q33,
     .flash_bus = FlashBus::bus_3,
     .flash_cover_is_other = true,
     .bosk_gain = 852,
     .depth_windows = DepthWindows::small,
     .cameras_are_turned = true},
    {.ids = {162, 162},
     .device = "q37",
     .default_channels = 0xF,
     .rear_cameras = 0b11,
     .field_of_view = both_1_8x,
     .feeds_infrared_alone = true,
     .starts_with_front_on = true,
     .sensor_start_is_known = true,
     .ignores_steady_light = true,
     .lower_focus_offset = true,
     .lower_focus_offset_of_imx403 = true,
     .lens_supply = LensSupply::q37,
     .flash_bus = FlashBus::bus_3,
     .led_colours = {{{0x4619, 0x51AD}, {0x0503, 0x0C2F}, {0x1A99, 0x1EAD}, {0x1515, 0x1F95}}},
     .display_has_pin = true,
     .detector_devices = {1},
     .depth_windows = DepthWindows::usual,
     .wide_depth_input = true},
    {.ids = {164, 164},
     .rear_cameras = 0b11,
     .field_of_view = both_1_8x,
     .feeds_infrared_alone = true,
     .shares_load_switches = true,
     .modules_have_sections = true,
     .tele_has_one_lane = true,
     .lower_focus_offset_of_imx403 = true,
     .lens_supply = LensSupply::q37,
     .flash_bus = FlashBus::bus_3,
     .flash_boost_is_set = true,
     .depth_windows = DepthWindows::usual,
     .wide_depth_input = true},
    {.ids = {167, 170},
     .device = "v9x",
     .default_channels = 0xD,
     .rear_cameras = 0b11,
     .supply = BoardSupply::lines_only,
     .imx229_has_companion = true,
     .wide_stills_as_front = true,
     .focus_by_tiles = true,
     .flash_bus = FlashBus::as_wired,
     .has_infrared = true,
     .sees_obstruction = true,
     .detector_devices = {5, 6, 7, 8},
     .depth_windows = DepthWindows::usual},
    board_172,
    board_173,
    {.ids = {174, 174},
     .device = "q22",
     .default_channels = 0x5,
     .bosk_gain = 852,
     .detector_devices = {20},
     .depth_windows = DepthWindows::small,
     .wide_depth_input = true},
    {.ids = {175, 175},
     .default_channels = 0x3F,
     .rear_cameras = 0b10011,
     .rear_group = 0x11,
     .switch_overs = {SwitchOver::field_of_wide, SwitchOver::field_of_tele},
     .bridges_have_one_queue = true,
     .modules_have_sections = true,
     .focus_by_blur = true,
     .flash_bus = FlashBus::as_wired,
     .gosk_flash = true,
     .p1_revisions = 1 << 8,
     .bosk_gain = 678,
     .detector_devices = {2},
     .depth_windows = DepthWindows::large_for_projected,
     .wide_depth_input = true},
    {.ids = {180, 183},
     .device = "v6x",
     .default_channels = 0x5,
     .register_images = 30,
     .supply = BoardSupply::lines_only,
     .imx229_changes_rate = true,
     .imx229_has_companion = true,
     .focus_by_tiles = true,
     .lens_supply = LensSupply::constant,
     .depth_windows = DepthWindows::small},
    {.ids = {192, 192}, .depth_windows = DepthWindows::small},
    {.ids = {194, 195},
     .device = "q5x",
     .default_channels = 0xF,
     .dithers = true,
     .rear_cameras = 0b11,
     .field_of_view = tele_2x,
     .supply = BoardSupply::pirol_q57,
     .modules_have_sections = true,
     .sensor_clock_is_fast = true,
     .long_frame_gain = LongFrameGain::in_pairs,
     .frame_length_needs_time = true,
     .focus_by_tiles = true,
     .lens_supply = LensSupply::q5x,
     .flash_bus = FlashBus::bus_3,
     .led_colours = {{{0x2000, 0x4000}, {0x0666, 0x2000}, {0x1333, 0x2CCD}, {0x1333, 0x2CCD}}},
     .has_infrared = true,
     .detector_devices = {2, 3},
     .depth_windows = DepthWindows::usual,
     .wide_depth_input = true},
    {.ids = {196, 196},
     .device = "w59",
     .default_channels = 0xD,
     .register_images = 36,
     .dithers = true,
     .supply = BoardSupply::pirol_w59,
     .modules_are_narrow = true,
     .more_focus_pixels = true,
     .long_frame_gain = LongFrameGain::always,
     .focus_by_tiles = true,
     .focus_maps = true,
     .lens_supply = LensSupply::w59,
     .flash_bus = FlashBus::bus_3,
     .bosk_gain = 852,
     .has_infrared = true,
     .detector_devices = {4},
     .depth_windows = DepthWindows::small},
    {.ids = {224, 224}, .depth_windows = DepthWindows::small},
    {},
};

constexpr const BoardTraits& traits_of(std::uint32_t board) {
    return *std::ranges::find_if(all_boards, [board](const BoardTraits& it) {
        return board >= it.ids.first && board <= it.ids.last;
    });
}

/// Before the host has named the board, it counts as unknown.
inline const BoardTraits& board_traits() {
    const CEnvironment* const environment = CEnvironment::instance;
    return traits_of(environment != nullptr ? environment->PlatformIdGet() : 0);
}

} // namespace camera
