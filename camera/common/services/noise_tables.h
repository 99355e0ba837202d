#pragma once
// A sensor's noise at 33 signal levels, as standard deviations with 22 fraction bits. Gains have 8
// fraction bits. Pure functions.

#include "camera/records/capture/messages.h"

#include <array>
#include <span>

namespace noise {

inline constexpr std::size_t level_count = 33;
inline constexpr std::uint16_t unit_gain = 256;

/// 0 to 1024, closer together in the dark.
inline constexpr auto standard_levels = [] {
    std::array<std::uint16_t, level_count> levels = {};
    for (std::size_t i = 1; i < level_count; ++i)
        levels[i] = static_cast<std::uint16_t>(levels[i - 1] + (i <= 16 ? 16 : i <= 24 ? 32 : 64));
    return levels;
}();

using Table = std::array<std::uint64_t, level_count>;
using GainTables = std::array<Table, 5>; ///< at the gains 1, 2, 4, 8 and 16
using Result = std::array<std::uint32_t, level_count>;

struct Request {
    bool combinedGain; ///< the digital gain counts as analog gain
    bool useSecondModel;
    bool quarterDigitalGain; ///< where the table is computed from the model
    bool useGainTables;      ///< interpolate between the gain tables, unless levels are scaled
    bool keyFlag;            ///< like the key values it only tells requests apart
    std::uint16_t keyValue0, analogGain, digitalGain, keyValue1, levelScale;

    bool operator==(const Request&) const = default;
};

void fill_gain_tables(GainTables& tables, const sSensorNoiseModel& model);
/// `nonMonotonic`: the bright end of a curve with scaled levels is that of twice the gain.
Result deviations(const Request& request, const sSensorNoiseModel& model, const GainTables& tables,
                  bool nonMonotonic);
/// One deviation for each of the caller's own levels.
void resample(const Result& result, std::span<const std::uint16_t> levels, std::uint32_t* out);

} // namespace noise
