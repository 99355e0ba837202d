/*
 * Decides which tiles' defocus can be believed, and improves it from larger windows and from the
 * correlation. The order matters: the gain errors of all tiles give the flare intensity, which
 * picks the threshold by which single tiles are flagged. Only when every tile has its flags may
 * the windows of the second level replace results, and the fusion comes last so that it works on
 * what they left. The flags in a tile's first measure carry the decisions from step to step.
 */
#include "camera/filters/Algorithm/PDAF/pixelengine/steps.h"
#include "camera/records/focus_pixels/curve.h"
#include "pellum/check.h"

#include <algorithm>
#include <cmath>

namespace PDAF::PixelEngine {
namespace {

/// How far the pairs' pixels differ in brightness, which stray light causes. -1: unknown.
float TileGainError(std::uint32_t layout, const PhaseSums& sums) {
    // The largest deviation from 1 of any phase's ratio counts: sums of 1050 and 1000 give 0.05.
    // Phases with an empty sum or too few cells are passed over, and -1 remains if none is left.
    constexpr std::uint32_t least_cells = 65; // fewer tell more of their noise
    const int phases = layout == PAIRS_TOUCH ? 1 : layout == PAIRS_TURN ? 2 : 4;
    float error = -1;
    for (int i = 0; i < phases; ++i)
        if (sums.sumMean[i] != 0 && sums.sumPhase[i] != 0 && sums.count[i] >= least_cells)
            error = std::max(error, std::abs(static_cast<float>(sums.sumMean[i]) /
                                                 static_cast<float>(sums.sumPhase[i]) -
                                             1));
    return error;
}

// Counts up flare.count and flare.intensity from what they hold, so both must be zero on entry.
void estimate_flare(const Params::Flare& params, int tiles, const float* gainErrors,
                    Output::Flare& flare) {
    std::ranges::copy(params.percentiles, flare.percentiles);
    if (params.enabled == 0) return;
    for (int t = 0; t < tiles; ++t)
        if (gainErrors[t] >= 0 && flare.count < NTILES) flare.values[flare.count++] = gainErrors[t];
    // Sorted, because the percentiles are picked by position.
    std::sort(flare.values, flare.values + flare.count);
    const int n = flare.count;
    // The nearest rank, rounded: of 10 values the 50th percentile is at (500 + 50) / 100 = 5, and
    // the 100th is held at the last, 9. Without values the percentiles stay as they were.
    for (int k = 0; n > 0 && k < Params::Flare::NPERCENTILES; ++k)
        flare.percentileValues[k] =
            flare.values[std::min((params.percentiles[k] * n + 50) / 100, n - 1)];
    // The intensity is the number of leading rows whose thresholds are all reached. The first row
    // that fails ends the count, and so does a negative threshold.
    for (const auto& row : params.thresholds) {
        for (int k = 0; k < Params::Flare::NPERCENTILES; ++k)
            if (row[k] < 0 || row[k] > flare.percentileValues[k]) return;
        ++flare.intensity;
    }
}

/// The weight that a defocus needs to be believed. A large one has fewer pixels to be seen by.
std::uint32_t needed_weight(float defocus, std::uint32_t count) {
    const auto between = [&](float from, float to, float start, float length) {
        const float t = (defocus - start) / length;
        return from * (1 - t) + to * t;
    };
    // Falls in straight pieces that meet at 8, 16 and 32. A defocus of 12 gives 30, so with a
    // count of 100 the needed weight is 30 * 10 = 300.
    const float factor = defocus <= 8    ? 40
                         : defocus <= 16 ? between(40, 20, 8, 8)
                         : defocus <= 32 ? between(20, 10, 16, 16)
                                         : 10;
    return static_cast<std::uint32_t>(factor * std::sqrt(static_cast<float>(count)) + 0.5f);
}

// Returns 0 if nothing speaks against the result. Each check can be switched off on its own.
std::uint8_t flags_of(const Context& context, int level, const LevelResult& result) {
    const Params& params = context.params;
    const Params::LevelCheck& check = params.levelChecks[level];
    std::uint8_t flags = 0;
    if (params.checkValid != 0 && result.valid == 0) flags |= NOT_MEASURED;
    // defocus16 counts sixteenths, and the division cuts towards zero: -24 at lens position 100
    // gives 99. The lower limit is not tested for a defocus below -64, which is -1024 / 16.
    const int target = result.defocus16 / 16 + context.lensPosition;
    if (params.checkRange != 0 && (target >= params.maxPosition ||
                                   (result.defocus16 >= -1024 && target <= params.minPosition)))
        flags |= OUT_OF_RANGE;
    if (check.enabled != 0) {
        const std::uint32_t count = result.count / std::max(check.countDivisor, 1u);
        const float defocus =
            std::abs(static_cast<float>(result.defocus16) / 16 +
                     context.shiftOffset * context.shiftGain * context.defocusScale / 2);
        // weightFactor is in 256ths, so 256 leaves the needed weight as it is. The product is
        // taken in 64 bits before the shift.
        const std::uint64_t needed =
            std::uint64_t{check.weightFactor} * needed_weight(defocus, count) >> 8;
        // A weight below minWeight is still accepted when the count reaches minCount.
        if (result.weight < needed || (result.weight < check.minWeight && count < check.minCount))
            flags |= LOW_CONFIDENCE;
    }
    return flags;
}

/// A window stands in for tiles that have no good result of their own.
void offer(const Context& context, const LevelResult& window, int size, int x, int y,
           TileResult* tiles) {
    const Params& params = context.params;
    PELLUM_CHECK_TEXT(ASSERT, "false", params.mergeMode <= 1);
    // More than half of the window's tiles must be valid: 3 of 4, or 5 of 9. Otherwise tiles that
    // were not measured themselves get nothing from it.
    const bool majority = window.valid > static_cast<std::uint32_t>(size * size) / 2;
    const std::uint8_t barred = majority ? FLARED : FLARED | NOT_MEASURED;
    const float defocus = static_cast<float>(window.defocus16) / 16;
    for (int row = y; row < y + size; ++row)
        for (int column = x; column < x + size; ++column) {
            Measure& tile = tiles[row * context.geometry.tile.countX + column].measures[0];
            if ((tile.flags & barred) != 0 && params.overrideFlagged == 0) continue;
            // A valid tile gives way too, if the window's defocus is larger in mode 0 or smaller
            // in mode 1. As windows overlap, a tile ends up with the extreme of those offered.
            if ((tile.flags & VALID) != 0 &&
                (params.mergeMode == 0 ? tile.defocus >= defocus : tile.defocus <= defocus))
                continue;
            tile.count = window.count;
            tile.confidence = window.weight;
            tile.defocus = defocus;
            // The kept flags let the next window be tested against barred in the same way. Doubts
            // about range and confidence go, since they belonged to the replaced result.
            tile.flags =
                (tile.flags & (NOT_MEASURED | NO_CORRELATION | FLARED)) | VALID | FROM_WINDOW;
        }
}

/// Moves a tile's defocus towards that of its correlation, where the two agree.
void fuse(const Fusion& fusion, TileResult& result) {
    auto& [tile, correlation] = result.measures;
    if (fusion.requireCorrelation != 0 && (correlation.flags & VALID) == 0)
        tile.flags = (tile.flags & ~VALID) | NO_CORRELATION;
    if ((tile.flags & VALID) == 0) return;
    const float a = tile.defocus, c = correlation.defocus;
    const float own = std::abs(a), other = std::abs(c);
    // Opposite signs do not agree. Passing this line also means own is above 1, so it can divide
    // below.
    if (a * c < 0 || own <= 1) return;
    const bool larger = other > own;
    const float exponent =
        EstimateCurve(larger ? fusion.ratioCurveCorr : fusion.ratioCurveAfe, own);
    // The larger over the smaller, so never below 1. A correlation of zero is divided by as 1.
    const float ratio = larger ? other / own : own / (other == 0 ? 1 : other);
    const float w = std::pow(ratio, exponent) *
                    EstimateCurve(fusion.confidenceCurve, static_cast<float>(correlation.count));
    tile.blend = w;
    // With a = 8, c = 4 and w = 0.25 the tile moves to 7.
    tile.defocus = a * (1 - w) + c * w;
}

} // namespace

void grade(Context& context) {
    const Geometry& geometry = context.geometry;
    const Params& params = context.params;
    Output& output = context.output;
    float gainErrors[NTILES];
    for (int t = 0; t < geometry.tiles(); ++t)
        gainErrors[t] = TileGainError(geometry.type, output.phases[t]);
    estimate_flare(params.flare, geometry.tiles(), gainErrors, output.flare);

    const float flareThreshold = output.flare.intensity > 0
                                     ? std::min(params.flareThreshold, params.flareThresholdFlared)
                                     : params.flareThreshold;
    for (int t = 0; t < geometry.tiles(); ++t) {
        const LevelResult& result = output.levels[0][t];
        Measure& tile = output.tiles[t].measures[0];
        tile.count = result.count;
        tile.confidence = result.weight;
        tile.defocus = static_cast<float>(result.defocus16) / 16;
        tile.gainError = gainErrors[t];
        tile.blend = 0;
        tile.flags = flags_of(context, 0, result);
        if (params.flareCheck != 0 && gainErrors[t] >= flareThreshold) tile.flags |= FLARED;
        // VALID stands alone at first: a single doubt keeps it away until a window brings it.
        if (tile.flags == 0) tile.flags = VALID;
    }

    const int size = static_cast<int>(params.flow.levels[1]);
    PELLUM_CHECK_TEXT(ASSERT, "level == 0", size != 1);
    // Windows move by one tile and overlap, and each is stored at its upper left tile. With 5
    // tiles and size 2 they start at 0 to 3. A size of 0 means no second level.
    for (int y = 0; size > 1 && y <= geometry.tile.countY - size; ++y)
        for (int x = 0; x <= geometry.tile.countX - size; ++x) {
            const LevelResult& window = output.levels[1][y * geometry.tile.countX + x];
            if (flags_of(context, 1, window) == 0) offer(context, window, size, x, y, output.tiles);
        }

    if (params.fusion.enabled != 0 && params.correlationEnabled != 0)
        for (int t = 0; t < geometry.tiles(); ++t)
            fuse(params.fusion, output.tiles[t]);
}

} // namespace PDAF::PixelEngine
