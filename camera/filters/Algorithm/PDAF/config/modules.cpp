// What each kind of module has in its memory about its focus pixels.

#include "camera/filters/Algorithm/PDAF/config/bits.h"
#include "camera/filters/Algorithm/PDAF/config/resample.h"
#include "camera/filters/Algorithm/PDAF/config/vd56g0.h"
#include "camera/records/focus_pixels/SensorDescr.h"
#include "pellum/check.h"

namespace PDAF {
namespace {

/// Packed values of one lattice. Without columns there are none.
struct PackedMap {
    // Value i starts at bit firstBit + i * step of the gain data. With 13 and 26, value 2 starts
    // at bit 65; the 13 bits between two values belong to the other type of the pair.
    unsigned firstBit, step; ///< to the first value, and from one to the next
    Grid lattice;
};

struct ModuleLayout {
    // The least sizes that Decode() accepts. In both_ways(), 4 types x 96 points x 12 bits are 576
    // bytes, and 16 maps x 12 points x 5 bits are 120.
    std::uint32_t gainBytes, xtalkBytes;
    int gainBits, xtalkBits;
    std::int32_t gainStepX, gainStepY; ///< between the points of a SensorUnit's map
    PackedMap gain[PIXEL_TYPES];
    Grid xtalkLattice[PIXEL_TYPES];
    // Gives the place of a map for ABOVE, LEFT, RIGHT and BELOW in turn: {2, 1, 0, 3} means that
    // RIGHT is stored first.
    int xtalkMap[PIXEL_TYPES][XTALK_DIRECTIONS]; ///< the maps follow each other in this order
};

/// Horizontal pairs only.
constexpr ModuleLayout horizontal(std::int32_t gainStepY) {
    constexpr Grid gains = {130, 251, 16, 6, 264, 504}, xtalk = {264, 252, 8, 6, 528, 504};
    // V0 and V1 are left out of the lists, so their countX is 0 and decode() passes over them.
    return {312,
            384,
            13,
            8,
            264,
            gainStepY,
            {{13, 26, gains}, {0, 26, gains}},
            {xtalk, xtalk},
            {{2, 1, 0, 3}, {6, 4, 5, 7}}};
}

/// Horizontal and vertical pairs.
constexpr ModuleLayout both_ways(std::int32_t gainStepY, const Grid (&gains)[PIXEL_TYPES]) {
    // Both lattices have 12 points. This has to stay so, as decode() finds a map by multiplying
    // its place by the point count of its own lattice.
    constexpr Grid h = {278, 267, 4, 3, 1048, 996}, v = {367, 203, 3, 4, 1396, 748};
    // The vertical gains start after 2 x 96 x 12 bits of horizontal ones, which are 288 bytes.
    constexpr unsigned half = 8 * 288;
    return {576,
            120,
            12,
            5,
            264,
            gainStepY,
            {{0, 24, gains[H0]},
             {12, 24, gains[H1]},
             {half, 24, gains[V0]},
             {half + 12, 24, gains[V1]}},
            {h, h, v, v},
            {{6, 5, 4, 7}, {2, 1, 0, 3}, {14, 12, 13, 15}, {10, 8, 9, 11}}};
}

constexpr ModuleLayout module_343 = both_ways(189, {{66, 271, 16, 6, 272, 496},
                                                    {74, 271, 16, 6, 272, 496},
                                                    {374, 79, 6, 16, 696, 192},
                                                    {374, 87, 6, 16, 696, 192}});
constexpr ModuleLayout module_403 = both_ways(199, {{66, 279, 16, 6, 272, 524},
                                                    {74, 279, 16, 6, 272, 524},
                                                    {354, 89, 6, 16, 704, 200},
                                                    {354, 85, 6, 16, 704, 200}});
constexpr ModuleLayout module_353 = horizontal(189), module_405 = horizontal(199);

/// By SensorID. Null: the module has a form of its own.
constexpr const ModuleLayout* layouts[SENSOR_IDS] = {
    &module_343, &module_353, nullptr, &module_403, &module_405, &module_353, &module_403};

void decode(const ModuleLayout& layout, const SensorDescr& descr, const std::uint8_t* gains,
            const std::uint8_t* xtalk, SensorUnit& unit) {
    // The 17 points span the sensor, as 16 * 264 = 4224 columns. The outer ones lie beyond the
    // lattice and take the value at its edge.
    const Grid gainPoints = {0, 0, 17, 17, layout.gainStepX, layout.gainStepY};
    const Grid xtalkPoints = {0, 0, 9, 9, (descr.sizeX + 7) / 8, (descr.sizeY + 7) / 8};
    std::int16_t* const values = unit.scratch[0];
    for (int type = H0; type < PIXEL_TYPES; ++type) {
        const auto& [firstBit, step, lattice] = layout.gain[type];
        // Leaves this type's gains and crosstalk at the zeros that Decode() has set.
        if (lattice.countX == 0) continue;
        for (int i = 0; i < lattice.countX * lattice.countY; ++i)
            values[i] = unsigned_bits(gains, firstBit + i * step, layout.gainBits);
        Grid::Interp2D(lattice, gainPoints, values, unit.nvm.gain[type][0]);

        const Grid& leaks = layout.xtalkLattice[type];
        const int count = leaks.countX * leaks.countY;
        for (int direction = ABOVE; direction < XTALK_DIRECTIONS; ++direction) {
            // For H1 and LEFT in module_353 this is 48 * 4 = 192, so the map starts at bit 1536.
            const int first = count * layout.xtalkMap[type][direction];
            for (int i = 0; i < count; ++i)
                values[i] = signed_bits(xtalk, (first + i) * layout.xtalkBits, layout.xtalkBits);
            Grid::Interp2D(leaks, xtalkPoints, values, unit.nvm.xtalk[type][direction][0]);
        }
    }
}

} // namespace

bool SensorUnit::Decode(const SensorDescr& descr, const std::uint8_t* gainData,
                        std::uint32_t gainSize, const std::uint8_t* xtalkData,
                        std::uint32_t xtalkSize, SensorUnit& unit) {
    // Cleared before the sizes are checked, so a false result doesn't come with the maps of an
    // earlier module.
    unit = {};
    PELLUM_CHECK_TEXT(ASSERT, "pDecoder != nullptr", descr.id < SENSOR_IDS);
    const ModuleLayout* const layout = layouts[descr.id];
    const std::uint32_t gainBytes = layout != nullptr ? layout->gainBytes : vd56g0::gain_bytes,
                        xtalkBytes = layout != nullptr ? layout->xtalkBytes : vd56g0::xtalk_bytes;
    if (gainData == nullptr || gainSize < gainBytes || xtalkData == nullptr ||
        xtalkSize < xtalkBytes)
        return false;
    if (layout != nullptr)
        decode(*layout, descr, gainData, xtalkData, unit);
    else
        vd56g0::decode(gainData, xtalkData, unit);
    // The shared decode() leaves the unpacked values of its last map here; they are no part of the
    // result.
    std::ranges::fill(unit.scratch[0], std::int16_t{0});
    return true;
}

} // namespace PDAF
