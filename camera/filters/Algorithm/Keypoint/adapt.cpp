/*
 * Works out the next setting from what one frame's search found, and keeps no state of its own.
 * The response's step comes first, since the thresholds and the output shift depend on it. Later
 * assignments win: a reset replaces both shifts, and a forced shift replaces even that.
 */
#include "camera/filters/Algorithm/Keypoint/adapt.h"

#include <algorithm>

namespace keypoint {

namespace {

constexpr int usual_threshold = 400, threshold_step = 100, highest_threshold = 0xFFFF; // as tuned
constexpr int fewest = 200, most = 500; // that a tile should have
constexpr std::uint8_t largest_response_shift = 15, largest_output_shift = 7;

/// Responses are halved when some were too large for their word, and doubled when all are weak.
int response_step(const sVisionKeypointOutput& found, std::uint32_t maxMag) {
    constexpr std::uint32_t weak = 100; // of 511: it can be doubled
    // The comparison gives 1, or 0 at shift 15, where the thresholds aren't doubled either.
    if (found.clipCount != 0) return found.responseShift < largest_response_shift;
    return maxMag < weak && found.keyOutShift != 0 && found.responseShift != 0 ? -1 : 0;
}

// The step goes first, then the count: 500 with step 1 and 600 points gives 1000 + 100 = 1100.
// From 80 with 150 points, -20 is clamped to 0.
std::uint16_t next_threshold(std::uint16_t last, int step, std::uint16_t count) {
    const int threshold = step > 0 ? last << 1 & 0xFFFF : step < 0 ? last >> 1 : last;
    const int change = count < fewest ? -threshold_step : count > most ? threshold_step : 0;
    return static_cast<std::uint16_t>(std::clamp(threshold + change, 0, highest_threshold));
}

// Moves by one at most: with the default limits, a magnitude of 100 takes 2 to 1, and 460 takes 6
// to 7.
std::uint8_t next_output_shift(const sKeypointState& state, std::uint8_t last,
                               std::uint32_t maxMag) {
    if (maxMag < state.magLow) return static_cast<std::uint8_t>(std::max(last - 1, 0));
    const bool rises = maxMag > state.magHigh && last < largest_output_shift;
    return static_cast<std::uint8_t>(last + rises);
}

} // namespace

sKeypointSetting adapt(const sKeypointState& state, const sVisionKeypointOutput& found,
                       std::uint32_t maxMag) {
    sKeypointSetting setting = {};
    std::ranges::copy(found.thresh, setting.frameThreshold);
    setting.frameResponseShift = found.responseShift;
    setting.frameKeyOutShift = found.keyOutShift;

    const int step = state.adaptiveOn ? response_step(found, maxMag) : 0;
    // A fixed threshold goes before an adaptive one and is cut to 16 bits: 70000 becomes 4464.
    for (std::size_t i = 0; i < KEYPOINT_TILES; ++i)
        setting.threshold[i] =
            state.fixedThresholdOn ? static_cast<std::uint16_t>(state.fixedThreshold)
            : state.adaptiveOn     ? next_threshold(found.thresh[i], step, found.tileCount[i])
                                   : usual_threshold;
    // A step of -1 needs a shift other than 0, so this can't fall below 0.
    setting.responseShift = static_cast<std::uint8_t>(found.responseShift + step);
    // Left alone while the response's shift moves, so that the two don't change in one setting.
    setting.keyOutShift = state.keyOutShiftAdapt && step == 0
                              ? next_output_shift(state, found.keyOutShift, maxMag)
                              : found.keyOutShift;

    if (state.resetThresh) {
        constexpr sKeypointSetting first = {};
        setting.responseShift = first.responseShift;
        setting.keyOutShift = first.keyOutShift;
    }
    if (state.forcedResponseShift != -1)
        setting.responseShift = static_cast<std::uint8_t>(state.forcedResponseShift);
    if (state.forcedKeyOutShift != -1)
        setting.keyOutShift = static_cast<std::uint8_t>(state.forcedKeyOutShift);
    return setting;
}

} // namespace keypoint
