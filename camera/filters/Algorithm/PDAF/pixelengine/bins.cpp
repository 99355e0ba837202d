// From measures by size and sign to a defocus.

#include "arch/saturate.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/steps.h"
#include "pellum/check.h"

#include <algorithm>
#include <cmath>

namespace PDAF::PixelEngine {
namespace {

constexpr int half = NBINS / 2;
/// How much a bin counts, and how far it speaks for a negative defocus.
constexpr float bin_weight[NBINS] = {4, 4, 3, 2, 1, 1, 1, 1, 1, 1, 2, 3, 4, 4};
// The index is the place after normalise: 0 to 6 come from measures whose two signs differ, 7 to
// 13 from those whose signs agree. Bins 6 to 9 hold small measures and speak for both sides: bin 8
// gives a quarter of its pixels to the negative side and three quarters to the positive.
constexpr float negative_share[NBINS] = {1, 1, 1, 1, 1, 1, 0.75f, 0.5f, 0.25f, 0.125f, 0, 0, 0, 0};

/// Gives all bins one scale, and orders them from the most negative measure to the most positive.
void normalise(TileStats& tile, float shiftOffset) {
    // s1 is shifted by the first number and s0 by both together, so that s0 / s1 has the same unit
    // in every bin. For the smallest measures that is s1 * 64 and s0 * 256.
    constexpr struct {
        int common, difference;
    } scales[half] = {{6, 2}, {6, 2}, {6, 2}, {4, 3}, {2, 4}, {0, 5}, {0, 5}};
    // The offset gets 12 fraction bits; the 2048 added below is one half of its last whole step,
    // so the product is rounded and not cut off.
    const auto q = std::int64_t{arch::saturate<std::int32_t>(shiftOffset * 4096)};
    TileStats::Bin ordered[NBINS];
    for (int e = 0; e < half; ++e) {
        const auto [common, difference] = scales[e];
        const auto scaled = [&](const TileStats::Bin& bin, int sign) {
            const std::int64_t offset = (bin.s1 * q + 2048) >> 12;
            // The sign is applied twice, here and to the result, which leaves sign * s0 - offset:
            // the offset moves measures of both signs in the same direction.
            const std::int64_t s0 = (bin.s0 << difference) - sign * offset;
            return TileStats::Bin{bin.n, bin.s1 << common, (sign * s0) * (1 << common)};
        };
        ordered[half + e] = scaled(tile.bins[half + e], 1);
        // The lower half is mirrored, as its largest measures are the most negative: bin 6 goes to
        // place 0, bin 0 to place 6. Hence the separate array, since sources and places overlap. A
        // second call for the same tile would mirror and scale it again.
        ordered[half - 1 - e] = scaled(tile.bins[e], -1);
    }
    std::ranges::copy(ordered, tile.bins);
}

/// Something to see in it: its variance against the square of its mean, times 10,000.
bool has_contrast(const TileStats& tile, const Params& params, std::uint64_t weight,
                  std::uint64_t count) {
    if (tile.cells == 0 || tile.sumMean <= 0) return false;
    // The mean weight of a pixel, in sixteenths, picks the threshold. Each breakpoint it reaches
    // leads one step on, and a breakpoint of -1 ends the list early; after three of them the
    // fourth threshold holds.
    const std::uint64_t needed = weight * 16 / std::max<std::uint64_t>(count, 1);
    int step = 0;
    while (step < 3 && params.contrastSteps[step].breakpoint != -1 &&
           needed >= static_cast<std::uint64_t>(params.contrastSteps[step].breakpoint))
        ++step;
    // Two cells with means of 90 and 110 have the sums 200 and 20,200, which gives (40,400 -
    // 40,000) * 10,000 / 40,000 = 100. The products may outgrow 64 bits. The first test of this
    // function keeps the divisor above 0.
    const __int128 square = __int128{tile.sumMean} * tile.sumMean;
    return (__int128{tile.sumMean2} * tile.cells - square) * 10000 / square >
           params.contrastSteps[step].threshold;
}

BinResults results_of(const TileStats& tile, const Context& context) {
    BinResults it = {};
    std::uint64_t weights = 0, counts = 0;
    for (int j = 0; j < NBINS; ++j) {
        const std::int64_t n = tile.bins[j].n, s1 = tile.bins[j].s1, s0 = tile.bins[j].s0;
        it.weight[j] =
            arch::saturate<std::uint32_t>(static_cast<float>(s1) / context.weightNormalizer);
        // A bin whose weight comes to 0 keeps zeros everywhere, its count included. An s1 of 0 is
        // sorted out here, too, before it is a divisor.
        if (it.weight[j] == 0) continue;
        // The integer quotient keeps 8 fraction bits: s0 = 3 and s1 = 2 give 384, which is 1.5.
        it.defocus[j] = arch::saturate<std::int32_t>(std::round(
            static_cast<float>(s0 * 256 / s1) / 256 * context.shiftGain * context.defocusScale));
        it.count[j] = static_cast<std::uint32_t>(n);
        counts += it.count[j];
        weights += std::uint64_t{it.weight[j]} * static_cast<std::uint32_t>(bin_weight[j]);
    }
    it.valid = has_contrast(tile, context.params, weights, counts);
    return it;
}

/// One defocus of all. Where the signs disagree, the one with more pixels behind it decides.
LevelResult CombineBins(const BinResults& bins, float signMixGain) {
    float negative = 0, positive = 0;
    for (int j = 0; j < NBINS; ++j) {
        const auto count = static_cast<float>(bins.count[j]);
        negative += count * negative_share[j];
        positive += count * (1 - negative_share[j]);
    }
    const auto quotient = [](float a, float b) { return a / (b == 0 ? 1 : b); };
    // Runs from -1, all pixels negative, to 1, all positive. With 30 against 10 it is 10 / 30 - 1
    // = -0.67.
    const float ratio =
        negative > positive ? quotient(positive, negative) - 1 : 1 - quotient(negative, positive);
    // Up to 0.2 the signs count as balanced and mix is 0.5. From 0.6 on, with a gain of 1, mix is
    // 0 or 1 and just the shares of one sign are left.
    const float sure = std::clamp((std::abs(ratio) - 0.2f) / 0.4f, 0.0f, 1.0f) * signMixGain;
    const float mix = ((ratio < 0 ? -sure : sure) + 1) * 0.5f;

    std::uint32_t count = 0;
    std::int64_t all = 0, allTimes = 0, mixed = 0, mixedTimes = 0;
    // The outermost bins stay out of the defocus, although their pixels have had a say in the
    // ratio.
    for (int j = 1; j < NBINS - 1; ++j) {
        // Few pixels lower the trust: 256 of them give sqrt(0.25), so half of it, and 1024 or more
        // give all.
        const float trust = std::min(std::sqrt(static_cast<float>(bins.count[j]) / 1024), 1.0f) *
                            static_cast<float>(bins.weight[j]) * bin_weight[j];
        const float share = (1 - mix) * negative_share[j] + mix * (1 - negative_share[j]);
        const std::int64_t g = arch::saturate<std::uint32_t>(trust),
                           h = arch::saturate<std::uint32_t>(trust * share);
        count += bins.count[j];
        all += g;
        allTimes += g * bins.defocus[j];
        mixed += h;
        mixedTimes += h * bins.defocus[j];
    }
    if (all == 0) return {0, 0, 0, bins.valid};
    // From here on a defocus has 4 fraction bits: 160 stands for 10 positions.
    std::int64_t defocus16 = allTimes * 16 / all;
    if (mixed > 0) {
        // Far from focus only the likelier sign counts; between 10 and 20 positions it takes over.
        const std::int64_t far = mixedTimes * 16 / mixed, size = std::abs(far);
        // A size of 240 gives (245,760 - 163,840) / 160 = 512, half of each. At 160 it is 0, so
        // that the result doesn't jump where the mixing sets in.
        const std::int64_t t = std::clamp<std::int64_t>((size * 1024 - 163840) / 160, 0, 1024);
        if (size > 160) defocus16 = (t * far + (1024 - t) * defocus16) >> 10;
    }
    return {(count + 8) >> 4, static_cast<std::uint32_t>(std::min<std::int64_t>(all, 0xFFFFFFFF)),
            static_cast<std::int32_t>(defocus16), bins.valid};
}

/// The valid tiles of a window, bin by bin.
BinResults pool(const Context& context, int left, int top, int width, int height) {
    // Here valid becomes the number of valid tiles, so one of them is enough for the window. The
    // defocus of a bin is the mean over these tiles, by weight.
    BinResults it = {};
    std::int64_t weights[NBINS] = {}, times[NBINS] = {};
    for (int y = top; y < top + height; ++y)
        for (int x = left; x < left + width; ++x) {
            const BinResults& tile = context.binResults[y * context.geometry.tile.countX + x];
            if (tile.valid == 0) continue;
            ++it.valid;
            for (int j = 0; j < NBINS; ++j) {
                it.count[j] += tile.count[j];
                weights[j] += tile.weight[j];
                times[j] += std::int64_t{tile.weight[j]} * tile.defocus[j];
            }
        }
    for (int j = 0; j < NBINS; ++j) {
        if (weights[j] == 0) continue;
        // Half the divisor, with the sign of the sum, rounds to the nearest: 7 / 2 becomes 4 and
        // -7 / 2 becomes -4.
        const std::int64_t rounding = times[j] < 0 ? -(weights[j] >> 1) : weights[j] >> 1;
        it.weight[j] = static_cast<std::uint32_t>(std::min<std::int64_t>(weights[j], 0xFFFFFFFF));
        it.defocus[j] = static_cast<std::int32_t>((times[j] + rounding) / weights[j]);
    }
    return it;
}

} // namespace

// All tiles are finished before the first window is looked at, because pool reads the results of
// neighbours to the right and below.
void evaluate_bins(Context& context) {
    const auto& tile = context.geometry.tile;
    const Params& params = context.params;
    // How many of the four phases a layout puts out. The context's own sums keep all four.
    constexpr int phases[LAYOUTS] = {2, 4, 2, 4};
    for (int t = 0; t < context.geometry.tiles(); ++t) {
        TileStats& stats = context.tileStats[t];
        normalise(stats, context.shiftOffset);
        context.binResults[t] = results_of(stats, context);
        PhaseSums& sums = context.phaseSums[t];
        for (int i = 0; i < 4; ++i) {
            sums.count[i] = stats.phase[i].count;
            sums.sumMean[i] = stats.phase[i].sumMean;
            sums.sumPhase[i] = stats.phase[i].sumPhase;
        }
        PhaseSums& out = context.output.phases[t];
        const int used = phases[context.geometry.type];
        std::copy_n(sums.count, used, out.count);
        std::copy_n(sums.sumMean, used, out.sumMean);
        std::copy_n(sums.sumPhase, used, out.sumPhase);
    }

    PELLUM_CHECK_TEXT(ASSERT, "pContext->params.flow.levels[0] == 1", params.flow.levels[0] == 1);
    for (int level = 0; level < 2; ++level) {
        const int size = static_cast<int>(params.flow.levels[level]);
        if (size < 1) continue;
        const int width = std::min<int>(size, tile.countX),
                  height = std::min<int>(size, tile.countY);
        // The window moves on by one tile, and its result stands at its top left tile. With 12
        // columns and a size of 3, columns 0 to 9 are filled and the last two are not written
        // here.
        for (int y = 0; y <= tile.countY - height; ++y)
            for (int x = 0; x <= tile.countX - width; ++x) {
                const int at = x + tile.countX * y;
                context.output.levels[level][at] = CombineBins(
                    size == 1 ? context.binResults[at] : pool(context, x, y, width, height),
                    params.signMixGain);
            }
    }
}

} // namespace PDAF::PixelEngine
