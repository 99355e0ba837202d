/*
 * Describes image sensors as constant data: which registers hold exposure, gain, geometry, link
 * and temperature, how many bytes they take, and where focus pixels sit on the array. A
 * SensorLayout can serve several chips; the SensorChip entries at the end join a layout to an ID,
 * a bus address and an array size. Related layouts are built at compile time by copying a base and
 * overwriting fields, so an edit to imx343_layout also reaches the layouts of imx303, imx403 and
 * imx414, and through them those of imx405 and imx514.
 */
#include "chip/devices/sensor/sensor_chip.h"

#include "camera/drivers/SENSOR/OV7739/clock_registers.h"
#include "chip/devices/sensor/boot_rom.h"

#include <algorithm>

namespace chip {

namespace {

// clang-format off
constexpr SensorLayout imx343_layout = {
    .exposure = {{0x014d, 3}, {0x0149, 1}, {0x014b, 1}}, .unit_digital_gain = 32,
    .frame_length = {0x0155, 3}, .line_length = {0x015a, 2}, .doubled_line = true, .margin = 14,
    .second = {{0x0195, 3}, {0x0191, 1}, {0x0193, 1}},
    .second_lag = {0x018d, 3}, .second_interval = {0x0111, 1},
    .x_start = {0x015c, 2}, .y_start = {0x0164, 2}, .crop_x = {0x0174, 2}, .crop_y = {0x0176, 2},
    .width = {0x0178, 2}, .height = {0x017a, 2},
    .bin_x = {{0x0901, 1}, 0x20}, .bin_y = {{0x0901, 1}, 0x02},
    .lanes = {0x0511, 1},
    .link = {.enables = {{{0x0500, 1}, {0x0510, 1}}}, .rate = {0x0528, 2},
             .auxiliary = 0x05e0, .auxiliary_data = 0x05f0,
             .result = {0x05c4, 4}, .passed = 0x4d000000},
    .sync_mode = {0x0108, 1}, .early_start = {0x71c3, 1},
    .flash = {.trigger = {0x0340, 1}, .enable = {0x0348, 1}, .delay = {0x0365, 3}, .width = {0x0359, 3},
              .mode = {0x034c, 1}},
    .thermometer = {{0x0129, 1}, 254},
    .black = {0x0400, 0x0404, 2}, .first_silicon_black = {0x0400, 0x0404, 2},
};

// The lambda runs at compile time on a copy of imx343_layout, so just the differences stand here.
// imx303 and imx313 share the result.
constexpr SensorLayout imx303_layout = [] {
    SensorLayout it = imx343_layout;
    it.link.auxiliary = 0xb180;
    it.link.auxiliary_data = 0xb190;
    it.link.passed = 0x4d000200;
    // Without this the copy would keep register 0x71c3 from imx343_layout.
    it.early_start = {};
    it.ready = {0xaa33, 1};
    // The copied .black stays at 0x0400, so first silicon and later silicon differ here, while in
    // imx343_layout the two agree.
    it.first_silicon_black = {0x0418, 0x041c, 2};
    return it;
}();

/// Their thermometers have two bytes.
constexpr SensorLayout imx403_layout = [] {
    SensorLayout it = imx343_layout;
    // A frame lasts at least the exposure plus this many lines. With the margin of 14 in
    // imx343_layout, an exposure of 6380 lines stretches the frame to 6394.
    it.margin = 64;
    it.early_start = {};
    // Set member by member, so that the trigger, enable, delay and width registers from
    // imx343_layout stay; assigning a whole new flash would clear them.
    it.flash.mode = {0x5211, 1};
    it.flash.from_exposure = 1;
    it.flash.bits = 21;
    it.thermometer = {{0x012a, 2}, 2047};
    return it;
}();

constexpr SensorLayout imx405_layout = [] {
    // Copied from imx403_layout, which brings along its flash changes and the cleared early_start.
    // imx505 uses this layout too, so an edit here reaches both chips.
    SensorLayout it = imx403_layout;
    it.margin = 32;
    it.thermometer = {{0x012a, 2}, 2032};
    it.first_silicon_black = {0x0418, 0x041c, 2};
    return it;
}();

constexpr SensorLayout imx414_layout = [] {
    SensorLayout it = imx343_layout;
    it.model = {0xffc7, 2};
    it.is_locked = false;
    // A function that builds the boot ROM, of the same kind as vd56g0_rom, and not an image of
    // one.
    it.rom = imx414_rom;
    it.exposure.digital_gain = {0x014a, 2};
    it.second.digital_gain = {0x0192, 2};
    // Goes with the two-byte gain registers above: a gain of 2.0 is code 512 here, but 64 with the
    // unit of 32 in imx343_layout.
    it.unit_digital_gain = 256;
    // 0x015a now holds the line length itself. With doubled_line it holds twice that: the tests
    // write 2 * 2216 for a line of 2216 clocks.
    it.doubled_line = false;
    it.margin = 16;
    it.has_second = {0x018a, 0xff, 4};
    it.bin_x = {{0x0170, 1}, 1};
    it.bin_y = {{0x0171, 1}, 1};
    it.early_start = {};
    it.thermometer = {{0x012e, 2}, 2047};
    it.frame_count = {0x0018, 1};
    it.nvm = 0xe000;
    it.fetches_pages = false;
    return it;
}();

// Differs from imx414_layout in boot ROM and margin alone, so a change made there for imx414
// applies here as well.
constexpr SensorLayout imx514_layout = [] {
    SensorLayout it = imx414_layout;
    it.rom = imx514_rom;
    it.margin = 32;
    return it;
}();

// Written out in full because hardly an address agrees with imx343_layout. imx314 and imx354 share
// it.
constexpr SensorLayout imx314_layout = {
    .exposure = {{0x015e, 2}, {0x0157, 1}, {0x0158, 2}}, .unit_digital_gain = 256,
    .frame_length = {0x0166, 2}, .line_length = {0x016a, 2}, .margin = 8,
    .x_start = {0x016c, 2}, .y_start = {0x0170, 2}, .crop_x = {0x018a, 2}, .crop_y = {0x018c, 2},
    .width = {0x0174, 2}, .height = {0x0176, 2},
    .bin_y = {{0x017d, 1}, 1},
    .lanes = {0x0114, 1}, .lanes_added = 1,
    .sync_mode = {0x012c, 1},
    .flash = {.trigger = {0x0320, 1}, .enable = {0x0328, 1}, .width = {0x0332, 3}},
    .thermometer = {{0x0141, 1}, 254},
    .black = {0x041a, 0x0422, 4}, .first_silicon_black = {0x041a, 0x0422, 4},
    .fetches_pages = false,
};

/// Its modules bring out two lanes, whatever register 0x0114 says.
constexpr SensorLayout imx229_layout = {
    .exposure = {{0x015a, 2}, {0x0157, 1}, {0x0158, 2}}, .unit_digital_gain = 256,
    .frame_length = {0x0160, 2}, .line_length = {0x0162, 2}, .bins_in_pairs = true, .margin = 0,
    .x_start = {0x0164, 2}, .y_start = {0x0168, 2}, .width = {0x016c, 2}, .height = {0x016e, 2},
    .bin_x = {{0x0174, 1}, 3}, .bin_y = {{0x0175, 1}, 3},
    .lanes_added = 2,
    .flash = {.trigger = {0x0320, 1}, .enable = {0x0324, 1}, .width = {0x0334, 2}},
    .thermometer = {{0x0140, 1}, 127},
    .fetches_pages = false,
};

// Names no lane register, so its lane count rests on lanes_added, as in imx229_layout.
constexpr SensorLayout imx257_layout = {
    .exposure = {{0x015e, 2}, {0x0157, 1}, {0x0158, 2}}, .unit_digital_gain = 256,
    .frame_length = {0x0165, 3}, .line_length = {0x016a, 2}, .margin = 8,
    .x_start = {0x016c, 2}, .y_start = {0x0170, 2}, .width = {0x5432, 2}, .height = {0x5430, 2},
    .lanes_added = 2,
    .link = {.enables = {{{0x6000, 1}, {0x6010, 1}}}, .auxiliary = 0x6180, .auxiliary_data = 0x6190},
    .ready = {0x5a33, 1},
};

/// Codes have four fraction bits, and a bit more for each doubling.
double doubling_gain(std::uint32_t code) {
    // The high part counts its set bits and ignores their place, so 0x10 and 0x20 both give 2.
    // Code 0x35 gives 1 + 5/16 = 1.3125, doubled twice for the two bits in 3, which makes 5.25.
    return (1 + (code & 0xf) / 16.0) * (1u << __builtin_popcount(code >> 4));
}

/// It has one lane, which carries ten bits with each pixel clock.
constexpr SensorLayout ov7739_layout = {
    .model = {0x300a, 2}, .reset = {0x3008, 0x80, 0x80}, .start = {0x3008, 0xc2, 0x02},
    .halt = {0x3000, 0x03, 0x03}, .is_locked = false, .fuses = {0x3d10, 0x3d00, 16},
    .exposure = {{0x3500, 3}, {0x350b, 1}, {}}, .exposure_parts = 16, .analog_gain = doubling_gain,
    .unit_digital_gain = 1,
    .pixel_clock = {ov_pixel_clock, 4}, .frame_length = {0x380e, 2}, .line_length = {0x380c, 2}, .margin = 4,
    .x_start = {0x3800, 2}, .y_start = {0x3802, 2}, .width = {0x3804, 2}, .height = {0x3806, 2},
    .lanes_added = 1,
};

// Code 16 gives 32 / 16 = 2. The clamp keeps the divisor at 1 or more, so codes above 31 stay at a
// gain of 32 instead of dividing by zero or wrapping the unsigned difference.
double falling_half(std::uint32_t code) { return 32.0 / (32 - std::min(code, 31u)); }

/// Its modules bring out two lanes: a row takes up to 1.51 Gbit/s.
constexpr SensorLayout vd56g0_layout = {
    .reset = {0, 0, 1}, .start = {0x0102, 0x11, 0}, .is_locked = false, .rom = vd56g0_rom,
    .exposure = {{0x0146, 2}, {0x014a, 1}, {0x014b, 2}}, .analog_gain = falling_half, .unit_digital_gain = 256,
    .fixed_pixel_clock = 162'000'000, .frame_length = {0x015e, 2}, .line_length = {0x0120, 2}, .has_global_shutter = true, .margin = 200,
    .protection = {{0x0131, 0xff, 10}, 2, 1},
    .lanes_added = 2, .lane_clock = {0x0304, 2}, .usual_lane_clock = 0x847b,
    .sync_mode = {0x0124, 1}, .sync_follower = 1,
    .thermometer = {{0x00b0, 2}, 0, 2, 10}, .frame_count = {0x00c1, 2}, .mapped_nvm = 0x0310,
};

constexpr SensorLayout vd56g2_layout = [] {
    SensorLayout it = vd56g0_layout;
    // Must name the same register as the stream entry of g2 in vd56_rom.cpp, where writes to it
    // are handled; g0 and vd56g0_layout agree on 0x0102 in the same way.
    it.start = {0x0202, 0x11, 0};
    it.rom = vd56g2_rom;
    it.exposure = {{0x03c2, 2}, {0x03c6, 1}, {0x03c7, 2}};
    it.fixed_pixel_clock = 168'000'000;
    it.frame_length = {0x03c0, 2};
    it.line_length = {0x0300, 2};
    it.margin = 1397;
    // Just the address moves; the other numbers of protection stay as in vd56g0_layout.
    it.protection.off.address = 0x0307;
    it.lane_clock = {};
    it.sync_mode = {};
    it.thermometer = {{0x005a, 2}, 0, 4, 16};
    it.frame_count = {0x0180, 2};
    it.mapped_nvm = 0x0400;
    return it;
}();

using enum HalfPixel;

// A row gives the kind, the first column and row, the counts across and down, and the steps. For
// h0 the last column is 18 + 261 * 16 = 4194 and the last row 19 + 373 * 8 = 3003, inside the 4224
// by 3024 array; new numbers must pass the same check. Partners share counts and steps, so pixel n
// of h1 lies eight columns to the right of pixel n of h0.
constexpr FocusPixels::Pattern imx343_patterns[] = {
    {h0, 18, 19, 262, 374, 16,  8},
    {h1, 26, 19, 262, 374, 16,  8},
    {v0, 22, 23, 524, 187,  8, 16},
    {v1, 22, 31, 524, 187,  8, 16},
};
constexpr FocusPixels imx343_focus_pixels = {imx343_patterns};

// Partners are neighbours here, in columns 2 and 3 of the same row.
constexpr FocusPixels::Pattern imx353_patterns[] = {
    {h0, 2, 3, 528, 378, 8, 8},
    {h1, 3, 3, 528, 378, 8, 8},
};
constexpr FocusPixels imx353_focus_pixels = {imx353_patterns, 0.55f, 0.22f, true};

// The h kinds lie 4 rows but 16 columns apart, the v kinds 8 both ways. The last h row is 15 + 787
// * 4 = 3163, below the array's 3176.
constexpr FocusPixels::Pattern imx403_patterns[] = {
    {v1, 22, 13, 524, 394,  8, 8},
    {h0, 18, 15, 262, 788, 16, 4},
    {h1, 26, 15, 262, 788, 16, 4},
    {v0, 22, 17, 524, 394,  8, 8},
};
constexpr FocusPixels imx403_focus_pixels = {imx403_patterns, 0.3f, 0.29f};

// The last row is 15 + 393 * 8 = 3159 of 3176. imx505 shares the layout of imx405 but is not given
// these patterns.
constexpr FocusPixels::Pattern imx405_patterns[] = {
    {h0, 18, 15, 524, 394, 8, 8},
    {h1, 19, 15, 524, 394, 8, 8},
};
constexpr FocusPixels imx405_focus_pixels = {imx405_patterns, 0.428f, 0.29f, true};

} // namespace

//                           name     bus   model   hidden  array       black coldest
const SensorChip imx229 = {"IMX229", 0x10, 0x0229, 0,      3280, 2464, 64, -10, imx229_layout};
const SensorChip imx257 = {"IMX257", 0x10, 0x0257, 0,      1920, 1080, 16,   0, imx257_layout};
const SensorChip imx303 = {"IMX303", 0x10, 0x0303, 0,      4096, 3072, 64,  -9, imx303_layout};
const SensorChip imx313 = {"IMX313", 0x20, 0x0313, 0,      4096, 3072, 64,  -9, imx303_layout};
const SensorChip imx314 = {"IMX314", 0x10, 0x0314, 0x0314, 3856, 2340, 64,  -9, imx314_layout};
// Shows the same model number as imx314, so the hidden one is what tells them apart.
const SensorChip imx354 = {"IMX354", 0x10, 0x0314, 0x0354, 3856, 2340, 64,  -9, imx314_layout};
// The empty braces hold the place of the number pairs that imx356 fills in, so that the focus
// pixels reach the member behind them.
const SensorChip imx343 = {"IMX343", 0x10, 0x0343, 0,      4224, 3024, 16,  -9, imx343_layout, {},
                           &imx343_focus_pixels};
const SensorChip imx353 = {"IMX353", 0x20, 0x0353, 0,      4224, 3024, 16,  -9, imx343_layout, {},
                           &imx353_focus_pixels};
const SensorChip imx356 = {"IMX356", 0x20, 0x0356, 0,      4224, 3024, 16, -10, imx343_layout,
                           {{{4128, 724}, {2216, 366}}}};
const SensorChip imx403 = {"IMX403", 0x10, 0x0403, 0,      4224, 3176, 16, -10, imx403_layout,
                           {{{2532, 6496}, {2476, 6456}}}, &imx403_focus_pixels};
const SensorChip imx405 = {"IMX405", 0x10, 0x0405, 0,      4224, 3176, 16,  -9, imx405_layout,
                           {{{4712, 6128}, {2556, 6632}}}, &imx405_focus_pixels};
const SensorChip imx414 = {"IMX414", 0x10, 0x0414, 0,      3552, 2440, 64, -10, imx414_layout,
                           {{{3856, 1384}}}};
const SensorChip imx514 = {"IMX514", 0x10, 0x0514, 0,      4032, 3024, 16, -10, imx514_layout,
                           {{{4712, 3052}, {4944, 3176}}}};
const SensorChip imx505 = {"IMX505", 0x20, 0x0505, 0,      4160, 2808, 16,  -9, imx405_layout,
                           {{{4712, 6128}, {2556, 6128}}}};
// The initialiser goes by position: without the empty braces and the nullptr, 0x501f would land in
// an earlier member.
const SensorChip ov7736 = {"OV7736", 0x3c, 0x7736, 0,       656,  488,  0,   0, ov7739_layout,
                           {}, nullptr, {0x501f, 1}};
const SensorChip ov7739 = {"OV7739", 0x3c, 0x7739, 0,       656,  488,  0,   0, ov7739_layout};
const SensorChip vd56g0 = {"VD56G0", 0x18, 0x5060, 0,      1104, 1315, 64,   0, vd56g0_layout};
const SensorChip vd56g2 = {"VD56G2", 0x18, 0x5062, 0,      1104, 1315, 64,   0, vd56g2_layout};
// clang-format on

} // namespace chip
