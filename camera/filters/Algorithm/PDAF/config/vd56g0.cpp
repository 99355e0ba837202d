/*
 * Unpacks bit-packed gain and crosstalk calibration, either into the maps of a SensorUnit or into
 * an ISP::PDP for one of two presets. Both take the same path: gain_values or xtalk_values read a
 * coarse lattice as fixed-point numbers, resample spreads it over a finer grid, and a store
 * function rounds each result and moves on to the next place. decode fills 16-bit maps. The preset
 * ORs two ten-bit values into each table entry, so its table has to start at zero and its steps
 * have to keep their order.
 */
#include "camera/filters/Algorithm/PDAF/config/vd56g0.h"

#include "camera/filters/Algorithm/PDAF/config/bits.h"
#include "camera/filters/Algorithm/PDAF/config/resample.h"
#include "pellum/check.h"

#include <array>

namespace PDAF {
namespace vd56g0 {
namespace {

constexpr std::int16_t gain_columns[] = {64, 192, 336, 480, 624, 768, 912, 1040};
constexpr LatticeAxis gain_axes[] = {{0, 0, 8, gain_columns}, {96, 160, 8}};
constexpr LatticeAxis xtalk_axes[] = {{144, 272, 4}, {176, 320, 4}};
// Both grids span 1104 by 1312: 16 steps of 69 and 82, or 8 steps twice as long.
constexpr Grid gain_points = {0, 0, 17, 17, 69, 82}, xtalk_points = {0, 0, 9, 9, 138, 164};

/// With three fraction bits more than a map has.
std::array<int, 64> gain_values(const std::uint8_t* gains, const std::uint8_t* xtalk, int type) {
    std::array<int, 64> values;
    for (int i = 0; i < 64; ++i) {
        // A type has 64 values of 12 bits, so 96 bytes. Its base is a single byte behind the 64
        // bytes of crosstalk maps. A stored 0 with a base of 64 sums to 6400, which becomes 8192
        // here and 1024 in a map.
        const int gain = signed_bits(gains + 96 * type, 12 * i, 12) + 100 * xtalk[64 + type];
        values[i] = (gain * 8192 + 3200) / 6400;
    }
    return values;
}

std::array<int, 16> xtalk_values(const std::uint8_t* xtalk, int map) {
    // Eight maps of 8 bytes come first; their four-bit offsets start at byte 68. A value of 3 with
    // an offset of 5 makes 13, which becomes 266 here and 33 in a map.
    const int offset = unsigned_bits(xtalk + 68, 4 * map, 4);
    std::array<int, 16> values;
    for (int i = 0; i < 16; ++i)
        values[i] = ((signed_bits(xtalk + 8 * map, 4 * i, 4) + 2 * offset) * 8192 + 200) / 400;
    return values;
}

auto store_rounded(std::int16_t* to) {
    return [to](int value) mutable { *to++ = static_cast<std::int16_t>((value + 4) >> 3); };
}

/// The halves of an entry of the gain table.
enum Half { LOW = 0, HIGH = 10 };

/// What is measured (a pixel type's gains or a crosstalk map), and where it goes.
struct PresetMap {
    int from, bank;
    Half half;
};

struct Preset {
    std::array<PresetMap, 5> xtalk; ///< the last may repeat the one before it
    std::array<PresetMap, 4> gain;
    int patterns;
    struct {
        std::uint8_t startY, startX, countY, countX, spacing, slot;
    } pattern[16];
};

constexpr Preset presets[] = {
    {{{{2, 1, HIGH}, {2, 0, HIGH}, {3, 2, HIGH}, {0, 3, LOW}, {1, 3, HIGH}}},
     {{{0, 0, LOW}, {1, 1, LOW}, {2, 2, LOW}, {3, 3, LOW}}},
     14,
     {{4, 10, 164, 137, 8, 0},
      {7, 9, 164, 137, 8, 1},
      {2, 6, 82, 69, 16, 2},
      {9, 5, 82, 69, 16, 3},
      {3, 10, 164, 137, 8, 3},
      {1, 6, 82, 69, 16, 3},
      {8, 9, 163, 137, 8, 3},
      {10, 5, 82, 69, 16, 3},
      {4, 11, 164, 137, 8, 1},
      {7, 8, 164, 137, 8, 0},
      {5, 10, 164, 137, 8, 2},
      {6, 9, 164, 137, 8, 2},
      {3, 6, 82, 69, 16, 2},
      {8, 5, 82, 69, 16, 2}}},
    {{{{1, 0, LOW}, {2, 1, LOW}, {3, 2, LOW}, {0, 3, LOW}, {0, 3, LOW}}},
     {{{0, 1, HIGH}, {1, 0, HIGH}, {2, 2, HIGH}, {3, 3, HIGH}}},
     16,
     {{4, 9, 164, 137, 8, 0},
      {7, 8, 164, 137, 8, 1},
      {2, 5, 82, 69, 16, 2},
      {9, 4, 82, 69, 16, 3},
      {3, 9, 164, 137, 8, 3},
      {1, 5, 82, 69, 16, 3},
      {8, 8, 163, 137, 8, 0},
      {10, 4, 82, 69, 16, 0},
      {4, 10, 164, 137, 8, 1},
      {7, 7, 164, 137, 8, 1},
      {5, 9, 164, 137, 8, 2},
      {6, 8, 164, 137, 8, 2},
      {3, 5, 82, 69, 16, 2},
      {8, 4, 82, 69, 16, 2},
      {2, 6, 82, 69, 16, 1},
      {9, 3, 82, 69, 16, 1}}}};

/// A value beyond its ten bits would change its neighbour.
auto store_in_table(ISP::PDP& pdp, const PresetMap& to, int bias) {
    // Five fraction bits go: a gain of 8192 becomes 256, and a crosstalk of 266 with the bias of
    // 8192 becomes 264. The OR spares the other half, but can't replace a value that is already
    // there.
    return [entry = pdp.gainTable + 289 * to.bank, half = to.half, bias](int value) mutable {
        *entry++ |= static_cast<std::uint32_t>(std::clamp((bias + 16 + value) >> 5, 0, 1023))
                    << half;
    };
}

} // namespace

void decode(const std::uint8_t* gains, const std::uint8_t* xtalk, SensorUnit& unit) {
    for (int type = H0; type < PIXEL_TYPES; ++type)
        resample(gain_axes[0], gain_axes[1], gain_values(gains, xtalk, type).data(), gain_points,
                 store_rounded(unit.nvm.gain[type][0]));

    // Seven maps for sixteen: what lies alike leaks alike.
    auto& maps = unit.nvm.xtalk;
    constexpr struct {
        PixelType type;
        XtalkDirection direction;
        int map;
    } measured[] = {{H0, ABOVE, 4}, {H0, RIGHT, 6}, {H0, BELOW, 3}, {H1, LEFT, 7},
                    {H1, BELOW, 5}, {V0, ABOVE, 0}, {V1, BELOW, 1}};
    for (const auto& [type, direction, map] : measured)
        resample(xtalk_axes[0], xtalk_axes[1], xtalk_values(xtalk, map).data(), xtalk_points,
                 store_rounded(maps[type][direction][0]));
    const auto copy = [&](PixelType to, XtalkDirection direction, const std::int16_t(&from)[9][9]) {
        std::copy_n(from[0], 9 * 9, maps[to][direction][0]);
    };
    // The copies read maps that the loop above has filled, so they have to follow it.
    copy(H1, ABOVE, maps[H0][BELOW]);
    copy(V0, RIGHT, maps[H0][RIGHT]);
    copy(V0, BELOW, maps[H0][BELOW]);
    copy(V1, ABOVE, maps[H0][BELOW]);
    copy(V1, LEFT, maps[H1][LEFT]);
}

} // namespace vd56g0

bool GetPDPPreset_ModD_VD56G0_1x1HV(const std::uint8_t* gainData, std::uint32_t gainSize,
                                    const std::uint8_t* xtalkData, std::uint32_t xtalkSize,
                                    std::uint32_t preset, ISP::PDP* pPDP) {
    using namespace vd56g0;
    PELLUM_CHECK(PRE, preset <= 1);
    PELLUM_CHECK(PRE, pPDP != nullptr);
    // Cleared before the data is checked, so a caller who gets false is left with an empty PDP.
    // The OR in store_in_table relies on these zeros too.
    ISP::PDP& pdp = *pPDP = {};
    if (gainData == nullptr || gainSize < gain_bytes || xtalkData == nullptr ||
        xtalkSize < xtalk_bytes)
        return false;
    pdp.control = 4;
    pdp.auxMax = 0xFFFF;
    pdp.auxLimit = 0xFFFFFFFE;
    pdp.gridStepX = 0x1DAE60;
    pdp.gridStepY = 0x18F9C1;

    const Preset& it = presets[preset];
    // Preset 1 names its last map twice, and writing the same bits again changes nothing. Preset 0
    // puts two different maps into the halves of the last bank.
    for (const PresetMap& map : it.xtalk)
        resample(xtalk_axes[0], xtalk_axes[1], xtalk_values(xtalkData, map.from).data(),
                 gain_points, store_in_table(pdp, map, 8192));
    // Those two become one: 260 and 271 average to 265 in the upper half. The lower half ends at
    // zero, free for the gain, so this has to come before the gain loop.
    if (preset == 0)
        for (std::uint32_t& entry : std::span(pdp.gainTable).subspan(3 * 289))
            entry = ((entry & 1023) + (entry >> HIGH)) / 2 << HIGH;
    for (const PresetMap& map : it.gain)
        resample(gain_axes[0], gain_axes[1], gain_values(gainData, xtalkData, map.from).data(),
                 gain_points, store_in_table(pdp, map, 0));

    for (int k = 0; k < it.patterns; ++k) {
        const auto& [startY, startX, countY, countX, spacing, slot] = it.pattern[k];
        // Bit 0 is set for each pattern in use; entries past the preset's count stay zero. The
        // first pattern, with slot 0 and spacing 8, gives 0x80081.
        pdp.patternConfig[k] = 1u | slot << 1 | spacing << 4 | spacing << 16;
        pdp.patternStart[k] = startX | startY << 16;
        pdp.patternCount[k] = countX | countY << 16;
    }
    return true;
}

} // namespace PDAF
