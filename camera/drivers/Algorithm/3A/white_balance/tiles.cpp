/*
 * Turns the front end's statistics into what white balance works with: grey-world gains, a
 * weighted colour histogram, lux levels and the means of the raw histograms. In pixel filters 1
 * and 2 the green slot holds luma, so grey world over filter 1 solves for green first, while the
 * gains from the middle tiles and the lux take filter 0 as it is. For the histogram, a blending
 * factor worked out beforehand tells add_tiles how far to mix filter 2 into filter 1. No state is
 * kept between calls.
 */
#include "camera/drivers/Algorithm/3A/white_balance/tiles.h"

#include "camera/records/metadata.h"

#include <numeric>

namespace awb {

namespace {

/// The level at which a grey is put on the plane, where the table of logarithms is fine.
constexpr float greyLevel = 200;

void accumulate(Rgb& sum, Rgb it) { sum = {sum.r + it.r, sum.g + it.g, sum.b + it.b}; }

/// At least two tiles around the middle.
struct MiddleTiles {
    u32 begin, end;

    // The fraction is in 256ths: 128 of 16 tiles takes 8, from 4 up to but not including 12. If
    // the rest is odd, as with 3 of 16, both halves round down alike and give 6 to 9, still three
    // tiles.
    MiddleTiles(u32 tiles, u32 fraction) {
        const u32 count = std::min(std::max(tiles * fraction >> 8, 2u), tiles);
        begin = (tiles - count) / 2;
        end = (tiles + count) / 2;
    }
};

struct TileColour {
    Rgb ryb;
    float count;
};

/// In the dark pixel filter 1 drops the pixels whose blue is lowest, or nearly all.
TileColour blended_colour(const _TILE_Stat_Elem& tile, float share, float bias) {
    TileColour first = {means(tile, PF1), float(tile.count[PF1])};
    if (first.count != 0) accumulate(first.ryb, {bias, bias, bias});
    if (share >= 1) return first;

    const TileColour second = {means(tile, PF2), float(tile.count[PF2])};
    // Filter 1 is enough by itself if it kept at least a tenth as many pixels as filter 2 and its
    // blue isn't the higher one, which would show that low blues were dropped.
    if (first.ryb.b <= second.ryb.b && first.count >= 0.1f * second.count) return first;
    const Rgb a = first.ryb, b = second.ryb;
    // The count is weighted apart from the colour: at share 0 it is half of each filter's. With
    // counts of 100 and 300 and a share of 0.5 it is 75 + 75 = 150.
    return {{mix(b.r, a.r, share), mix(b.g, a.g, share), mix(b.b, a.b, share)},
            std::trunc((share + 1) * first.count * 0.5f + (1 - share) * second.count * 0.5f)};
}

} // namespace

GreyWorld ComputeAWBGainsGrayworld(const StatsView& stats, const ChromaPlane& plane) {
    Rgb sum;
    float count = 0;
    for (const _TILE_Stat_Elem& tile : stats.tiles()) {
        Rgb colour = means(tile, PF1);
        colour.g = plane.green(colour);
        // The negated form also skips a NaN, which would otherwise spoil the whole sum.
        if (!(colour.g > 0 && colour.g <= 255)) continue;
        accumulate(sum, colour);
        ++count;
    }
    if (count == 0) {
        // The white of the default gains.
        sum = {107.63369f, greyLevel, 89.20832f};
        count = 1;
    }
    const auto mean = [=](float of) { return std::min(of / count, 255.f); };
    return {{sum.g / std::max(sum.r, 1.f), sum.g / std::max(sum.b, 1.f)},
            inside_plane(plane.bin_of_rounded({mean(sum.r), mean(sum.g), mean(sum.b)}))};
}

FixedGains ComputeAWBGainsGrayworld(const StatsView& stats, const Tuning& tuning, u32 cct,
                                    u32 wFrac, u32 hFrac) {
    const MiddleTiles across(stats.tiles_x(), wFrac), down(stats.tiles_y(), hFrac);
    Rgb sum;
    for (u32 row = down.begin; row < down.end; ++row)
        for (u32 column = across.begin; column < across.end; ++column)
            if (const Rgb it = means(stats.tiles()[row * stats.tiles_x() + column], PF0);
                it.g <= 255)
                accumulate(sum, it);
    sum = {std::max(sum.r, 1.f), std::max(sum.g, 1.f), std::max(sum.b, 1.f)};

    const auto gains_at = [&](u32 kelvin) {
        const CalibrationPair module = GetNewCSensorCalGains(kelvin, tuning.sensorCalBias);
        const float red = sum.g / sum.r / module.red * unityCalibration;
        const float blue = sum.g / sum.b / module.blue * unityCalibration;
        // Dividing by the least gain brings it to 1 if it was lower: red 0.8 and blue 2 become 1
        // and 2.5, with green at 1.25. The 1 in the list is green's own gain, so green can't fall
        // below it.
        const float least = std::min({red, blue, 1.f});
        return Rgb{red / least, 1 / least, blue / least};
    };
    // The bias depends on the temperature, which depends on the bias.
    const Point white = inside_plane(tuning.plane.GetBinIndices(gains_at(cct), AWB_STAT_GAINS));
    const Rgb gains = gains_at(tuning.locus().GetCCTFromColorRatio(white.x));
    return {fixed_gain(gains.r, unityGain), fixed_gain(gains.g, unityGain),
            fixed_gain(gains.b, unityGain)};
}

float ComputePixelFilterBlendingFactor(const StatsView& stats, const Tuning& tuning,
                                       u32 sensorGainQ8) {
    if (sensorGainQ8 < tuning.pfMixThreshold[0]) return 1;
    const u32 dark = tuning.pfMixThreshold[1] >> 8;
    u32 red = 0, blue = 0;
    for (const _TILE_Stat_Elem& tile : stats.tiles()) {
        red += quotient(tile.red[PF2], tile.count[PF2]) < dark;
        blue += quotient(tile.blue[PF2], tile.count[PF2]) < dark;
    }
    // Up to a tenth of dark tiles changes nothing, a half gives 1 - 0.4 * 1.25 = 0.5, and at nine
    // tenths the factor reaches 0. The worse of red and blue decides.
    return 1 - unit((float(std::max(red, blue)) / float(stats.tiles().size()) - 0.1f) * 1.25f);
}

// Answers the index of the first tile whose mean is impossible, or nothing. The tiles before it
// are already in the histogram by then, so after an index the histogram is only partly filled.
std::optional<std::size_t> add_tiles(Histogram& histogram, const StatsView& stats,
                                     const Tuning& tuning, float pixelFilterBlend, float bias) {
    constexpr float fullWeightLuma = 138;
    const auto [least, most] = tuning.tileStatsYThreshold;
    // An upper threshold above 256 marks both as 16-bit values, so 61440 becomes 240. They are
    // compared with the logarithm of luma, not with luma itself.
    const int shift = most > 256 ? 8 : 0;
    const float darkest = float(least >> shift), brightest = float(most >> shift);

    for (std::size_t i = 0; i < stats.tiles().size(); ++i) {
        const auto [ryb, count] = blended_colour(stats.tiles()[i], pixelFilterBlend, bias);
        // The bias was added to filter 1 after its mean was taken, so the limit has to move up
        // with it.
        if (std::max({ryb.r, ryb.g, ryb.b}) > 255 + bias) return i;
        const float luma = interpolated_log2(ryb.g), weight = ryb.g * count / fullWeightLuma;
        if (luma < darkest || luma > brightest || weight <= 0) continue;
        const Rgb logarithms = {interpolated_log2(ryb.r), luma, interpolated_log2(ryb.b)};
        splat(histogram, tuning.plane.GetBinIndices(logarithms, AWB_STAT_LOGARITHMS), weight);
    }
    return std::nullopt;
}

LuxLevels EstimateCurrentSceneLuxLevel(const StatsView& stats, const sMetaData& meta,
                                       u32 sensorClockFreq) {
    const sAEMetaData& ae = meta.ae;
    // The channel's weight in luma, times all gains that the statistics lack; 1,024 is 1.
    const auto factor = [&](u32 calibration, u32 weight) {
        const u64 gain = capped<u32>(u64{meta.statGain} * calibration >> 13);
        return u64{
            capped<u32>(((gain * ae.intermediateGain >> 8) * ae.ev0Ratio >> 8) * weight >> 14)};
    };
    const u64 red = factor(meta.awb.colorCalGain[0], ae.pseudoYWeightR);
    const u64 green = factor(unityCalibration, ae.pseudoYWeightG);
    const u64 blue = factor(meta.awb.colorCalGain[1], ae.pseudoYWeightB);

    // At most 512 tiles are looked at. The array starts unset, so only the span, which the
    // transform fills completely, may be read.
    std::array<u32, 512> room;
    const std::span lumas(room.data(), std::min(room.size(), stats.tiles().size()));
    if (lumas.empty()) return {};
    std::ranges::transform(stats.tiles().first(lumas.size()), lumas.begin(), [=](const auto& tile) {
        const u64 sum = tile.red[PF0] * red + tile.green[PF0] * green + tile.blue[PF0] * blue;
        return capped<u32>(quotient(sum >> 10, tile.count[PF0]));
    });
    std::ranges::sort(lumas);

    // The brightest row's worth of tiles doesn't count for the mean.
    const std::size_t brightest =
        std::min<std::size_t>({stats.tiles_x(), stats.tiles_y(), lumas.size() - 1});
    // Sorting has put the brightest at the end. Of 16 by 16 tiles 16 are dropped and 240 remain;
    // the limit of size - 1 leaves at least one, so the division below never meets a zero.
    const std::span darker = lumas.first(lumas.size() - brightest);
    const u64 mean = std::accumulate(darker.begin(), darker.end(), u64{0}) / darker.size();

    const auto lux = [&](u64 luma) {
        const double scaled =
            std::ldexp(double(luma), int(std::min(ae.luxCalibShift, 31u))) * ae.luxCalibScale;
        const double level = quotient(scaled * sensorClockFreq, double(ae.currentEIT) * 100'000);
        // The level is floored before the gain is applied, and the result stops at 65535.
        return saturate<u16>(std::floor(level) * ae.gainFactor / 256);
    };
    const std::size_t last = lumas.size() - 1;
    // The quartiles are taken from all sorted tiles, the brightest included: of 256 they are those
    // at 63 and 191.
    return {lux(mean), lux(lumas[last / 4]), lux(lumas[last * 3 / 4])};
}

std::array<u32, 4> ProcessRawHistogram(const StatsView& stats) {
    std::array<u32, 4> result = {};
    const std::span counts = stats.raw_histograms();
    for (std::size_t colour = 0; colour < counts.size() / FE_HISTOGRAM_BINS; ++colour) {
        u64 total = 0, moment = 0;
        for (u64 bin = 0; bin < FE_HISTOGRAM_BINS; ++bin) {
            const u64 count = counts[colour * FE_HISTOGRAM_BINS + bin];
            total += count;
            moment += bin * count;
        }
        // The mean bin is given in 256ths, so 10.5 is 2688. The sums are 64 bits wide because a
        // single count can already fill 32.
        result[colour] = u32(quotient(moment << 8, total));
    }
    return result;
}

} // namespace awb
