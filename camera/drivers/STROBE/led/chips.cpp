/*
 * Builds the colour and luminance tables of two LED drivers at compile time and ties them to their
 * current scales in the two Chip objects. Short columns of codes are spread over rows of equal
 * steps by colour_table(), and luma_table() adds the currents to columns of luminances. Mixer
 * takes these tables through the same checks as any other, so their row counts, the constant
 * colour step and the final current of 1000 must hold.
 */
#include "camera/drivers/STROBE/led/chip.h"

#include <array>

namespace led {

namespace {

using Column = std::span<const std::uint16_t>;

/// A placeholder: straight lines through five values that are known of the LM3566's flash.
constexpr std::uint16_t second_colour(int cct) {
    constexpr int known[][2] = {{2500, 15139}, {3000, 15849}, {3500, 14697},
                                {4000, 12804}, {4600, 10413}, {5500, 10413}};
    // Starts at the second point, so that upper[-1] exists. A cct above 5500 would run past the
    // end.
    auto* upper = known + 1;
    while ((*upper)[0] < cct)
        ++upper;
    // 2750 K lies halfway between the first two points: 15139 + 710 * 250 / 500 = 15494.
    const int *from = upper[-1], *to = *upper;
    return static_cast<std::uint16_t>(from[1] +
                                      (to[1] - from[1]) * (cct - from[0]) / (to[0] - from[0]));
}

/// From 2500 K to 5500 K. A column's last pair holds for the rest.
constexpr auto colour_table(Column flash, Column torch) {
    // 61 rows stay below MAX_LED_COLOR_POINTS, and 2500 + 50 * 60 is 5500.
    std::array<ColourRow, 61> rows = {};
    for (std::size_t i = 0; i < rows.size(); ++i) {
        const auto cct = static_cast<std::uint16_t>(2500 + 50 * i);
        // The first colour value stays 0; Mixer::findRange() goes by the second. Neither column
        // may be empty, or size() - 1 would wrap around.
        rows[i] = {cct,
                   {{{0, second_colour(cct)}, flash[std::min(i, flash.size() - 1)]},
                    {{0, second_colour(cct)}, torch[std::min(i, torch.size() - 1)]}}};
    }
    return rows;
}

/// In steps of 25 that end at 1000.
template <std::size_t size>
constexpr auto luma_table(const std::uint16_t (&cool)[size], const std::uint16_t (&warm)[size]) {
    // Both columns must have the same length, or size can't be deduced. With 41 values the
    // currents start at 0, with 40 at 25; more than 41 would need currents below 0.
    std::array<LumaRow, size> rows = {};
    for (std::size_t i = 0; i < size; ++i)
        rows[i] = {static_cast<std::uint16_t>(1000 - 25 * (size - 1 - i)), cool[i], warm[i]};
    return rows;
}

// The two codes of each pair add up to 80, so that the total current hardly depends on the colour.
// The last of these 42 pairs belongs to 4550 K and holds for all rows above.
constexpr std::uint16_t lm3566_flash[] = {
    0x1040, 0x153B, 0x1739, 0x1838, 0x1A36, 0x1C34, 0x1E32, 0x2030, 0x222E, 0x242C, 0x262A,
    0x2828, 0x2A26, 0x2C24, 0x2E22, 0x3020, 0x311F, 0x331D, 0x351B, 0x3719, 0x3818, 0x3A16,
    0x3C14, 0x3D13, 0x3F11, 0x4010, 0x420E, 0x430D, 0x440C, 0x450B, 0x460A, 0x4709, 0x4808,
    0x4907, 0x4A06, 0x4B05, 0x4C04, 0x4D03, 0x4E02, 0x4E02, 0x4F01, 0x5000};
// 37 pairs, so that 0x2200 holds from 4300 K on.
constexpr std::uint16_t lm3566_torch[] = {
    0x0C16, 0x0D16, 0x0D15, 0x0E14, 0x0F14, 0x0F13, 0x1012, 0x1012, 0x1111, 0x1210,
    0x1310, 0x130F, 0x140E, 0x150E, 0x150D, 0x160C, 0x160C, 0x170B, 0x180B, 0x180A,
    0x1909, 0x1909, 0x1A08, 0x1B08, 0x1B07, 0x1C07, 0x1C06, 0x1D05, 0x1D05, 0x1E04,
    0x1F04, 0x1F03, 0x2003, 0x2002, 0x2102, 0x2101, 0x2200};
// Luminances must rise from value to value, because Mixer::lookUp() also searches these columns to
// get back to a current.
constexpr std::uint16_t lm3566_cool[] = {0,   49,  95,  138, 177, 213, 245, 276, 307, 338, 370,
                                         401, 432, 462, 492, 521, 549, 576, 602, 628, 652, 677,
                                         700, 722, 744, 764, 785, 804, 823, 841, 858, 875, 891,
                                         907, 922, 936, 950, 963, 976, 988, 1000};
constexpr std::uint16_t lm3566_warm[] = {0,   55,  108, 158, 204, 248, 289, 328, 364, 400, 434,
                                         467, 499, 530, 560, 589, 616, 643, 668, 693, 717, 740,
                                         762, 782, 802, 820, 838, 855, 872, 887, 902, 915, 928,
                                         939, 950, 960, 969, 978, 987, 994, 1000};

// 61 pairs, one for each row, so none has to be repeated. Up to 2650 K the cool code is 0, which
// by the chip's Scale still means 7 mA.
constexpr std::uint16_t lm3567_flash[] = {
    0x009F, 0x009F, 0x009F, 0x009F, 0x029E, 0x049B, 0x0798, 0x0A95, 0x0D92, 0x118E, 0x148B,
    0x1887, 0x1B84, 0x1F80, 0x237C, 0x2778, 0x2B74, 0x2F70, 0x336C, 0x3768, 0x3B64, 0x3F60,
    0x435C, 0x4758, 0x4B54, 0x4F50, 0x524D, 0x5649, 0x5A45, 0x5D42, 0x613E, 0x643B, 0x6738,
    0x6A35, 0x6E31, 0x702F, 0x732C, 0x7629, 0x7926, 0x7B24, 0x7E21, 0x801F, 0x831C, 0x851A,
    0x8718, 0x8916, 0x8B14, 0x8D12, 0x8E11, 0x900F, 0x910E, 0x920D, 0x940B, 0x950A, 0x9708,
    0x9807, 0x9A05, 0x9B04, 0x9D02, 0x9E01, 0x9F00};
// 58 pairs, the last of them for 5350 K and above.
constexpr std::uint16_t lm3567_torch[] = {
    0x0022, 0x0022, 0x0122, 0x0121, 0x0221, 0x0320, 0x031F, 0x041F, 0x051E, 0x061D, 0x061C, 0x071C,
    0x081B, 0x091A, 0x0919, 0x0A19, 0x0B18, 0x0B17, 0x0C16, 0x0D16, 0x0E15, 0x0F14, 0x0F13, 0x1013,
    0x1112, 0x1211, 0x1210, 0x1310, 0x140F, 0x140E, 0x150E, 0x150D, 0x160D, 0x170C, 0x170B, 0x180B,
    0x180A, 0x190A, 0x1A09, 0x1A08, 0x1B08, 0x1B07, 0x1C07, 0x1C06, 0x1D06, 0x1D05, 0x1E05, 0x1E04,
    0x1F04, 0x1F04, 0x2003, 0x2003, 0x2002, 0x2102, 0x2101, 0x2201, 0x2201, 0x2200};
// 40 values, so the first stands for a current of 25. Below it Mixer::lookUp() draws a line from
// 0.
constexpr std::uint16_t lm3567_cool[] = {35,  69,  103, 136, 168, 200, 230, 260, 290, 319,
                                         347, 374, 401, 427, 452, 477, 502, 527, 552, 577,
                                         601, 625, 648, 671, 693, 715, 736, 758, 779, 799,
                                         820, 840, 860, 880, 900, 920, 940, 960, 980, 1000};
constexpr std::uint16_t lm3567_warm[] = {37,  73,  108, 142, 176, 208, 239, 270, 299, 328,
                                         356, 384, 411, 437, 462, 487, 512, 537, 562, 586,
                                         611, 634, 658, 680, 702, 724, 745, 766, 787, 807,
                                         826, 845, 864, 884, 903, 922, 942, 961, 981, 1000};

// These need names and static storage, since a Chip's spans only point to the rows.
constexpr auto lm3566_colours = colour_table(lm3566_flash, lm3566_torch);
constexpr auto lm3567_colours = colour_table(lm3567_flash, lm3567_torch);
constexpr auto lm3566_luminances = luma_table(lm3566_cool, lm3566_warm);
constexpr auto lm3567_luminances = luma_table(lm3567_cool, lm3567_warm);

} // namespace

// Scales stand in the order of Mode, flash before torch. A flash code adds 11.725 mA to an offset
// of 10.9 mA, so that code 80 gives 949 mA. At the nominal current the warm LED has 0.523 of the
// cool one's luminance.
constinit const Chip lm3566 = {
    {{11'725, 10'900, 0x7F}, {1400, 977, 0x7F}}, lm3566_colours, lm3566_luminances, 523};
// Codes may use all eight bits here: the flash's 0x9F gives 1248 mA.
constinit const Chip lm3567 = {
    {{7800, 7325, 0xFF}, {1410, 525, 0xFF}}, lm3567_colours, lm3567_luminances, 832};

} // namespace led
