#include "camera/drivers/Algorithm/3A/exposure/Meter.h"

#include <numeric>

namespace aaa::exposure {

u32 LumaWeights::luma(const _TILE_Stat_Elem& sums) const {
    const u64 count = sums.count[0];
    const auto scaled = [&](u64 sum) {
        return statsScale != 0 ? std::min(sum * statsScale >> 13, count << 8) : sum;
    };
    const u64 total =
        scaled(sums.red[0]) * red + scaled(sums.green[0]) * green + scaled(sums.blue[0]) * blue;
    return limit16(quotient(total >> 10, count));
}

LumaWeights Meter::WeightsFor(const sMetaData& frame) const {
    constexpr u64 one = 1 << 14;
    const auto weight = [&](u64 colourGain, u64 pseudoY) {
        // A frame that the host sends back may bring none.
        const u64 gain = frame.ae.intermediateGain * (colourGain != 0 ? colourGain : one) >> 8;
        return (gain * frame.ae.ev0Ratio >> 8) * pseudoY >> 14;
    };
    return {weight(frame.awb.colorCalGain[0], pseudoYWeightR), weight(one, pseudoYWeightG),
            weight(frame.awb.colorCalGain[1], pseudoYWeightB), frame.statGain};
}

void Meter::ReadTiles(const StatsView& stats, const LumaWeights& weights) {
    const _TILE_Stat_Elem* tile = stats.tiles().data();
    u32 least = ~0u, most = 0, change = 0;
    grid.each([&](u32 y, u32 x) {
        const u32 luma = weights.luma(*tile++), before = std::exchange(tileLuma[y][x], luma);
        change = std::max(change, luma > before ? luma - before : before - luma);
        least = std::min(least, luma);
        most = std::max(most, luma);
    });
    minTileLuma = least;
    maxTileLuma = most;
    maxTileLumaChange = change;
}

std::optional<u32> Meter::MeanOfWindows(const StatsView& stats, const LumaWeights& weights) {
    constexpr std::size_t firstMeteringWindow = 4;
    u32 sum = 0, count = 0;
    for (std::size_t i = firstMeteringWindow; i < stats.windows().size(); ++i) {
        if (!stats.header().aeWindowSize[i]) continue;
        sum += weights.luma(stats.windows()[i]);
        ++count;
    }
    return count != 0 ? std::optional(sum / count) : std::nullopt;
}

/// The mean leaves out a row's worth of the brightest tiles.
Meter::Levels Meter::CalculateAverageBrightness() const {
    u32 values[grid_side * grid_side];
    grid.pack(tileLuma, values);
    const u32 count = grid.count();
    const u32 kept = std::max(count - std::min(grid.numTilesX, grid.numTilesY), 1u);
    u32* const p25 = values + (count - 1) / 4;
    u32* const p75 = values + 3 * (count - 1) / 4;

    // Three selections, each within what the one before has put first, cost less than a sort.
    u32* ranks[] = {values + kept - 1, p75, p25};
    std::ranges::sort(ranks, std::greater());
    u32* end = values + count;
    for (u32* const rank : ranks)
        if (rank != end) std::nth_element(values, rank, std::exchange(end, rank));
    return {float(std::accumulate(values, values + kept, 0u)) / float(kept), float(*p25),
            float(*p75)};
}

void Meter::FollowLevels(bool direct, bool inWholeNumbers) {
    const auto follow = [&](float& level, float fresh) {
        const u8 speed = brightnessConvSpeed;
        if (inWholeNumbers)
            level =
                float(IIRFilterBrightness(u32(fresh), saturate<u32>(level), direct ? 255 : speed));
        else
            level = direct ? fresh : (fresh * speed + level * float(255 - speed)) / 255;
    };
    const Levels fresh = CalculateAverageBrightness();
    follow(lumaTrimmedMean, fresh.trimmedMean);
    follow(lumaP25, fresh.p25);
    follow(lumaP75, fresh.p75);
}

void Meter::EstimateLuxLevel(const LuxScale& scale, u64 eit) {
    luxLevel = saturate<u32>(scale.lux(lumaTrimmedMean, eit));
    luxLevelLow = saturate<u32>(scale.lux(lumaP25, eit));
    luxLevelHigh = saturate<u32>(scale.lux(lumaP75, eit));
}

void Meter::Pretend(u32 lux, float brightness) {
    luxLevel = luxLevelLow = luxLevelHigh = lux;
    lumaTrimmedMean = lumaP25 = lumaP75 = brightness;
    prevSceneBrightnessEstimate = curSceneBrightnessEstimate = meteredBrightness =
        saturate<u32>(brightness);
}

u32 Meter::ComputedWeightedSum(const TileMap& luma, const TileMap& weights) const {
    // Tiles rank by their luma, and among equals by their place.
    const auto rank = [&](u32 y, u32 x) { return u64{luma[y][x]} << 8 | (y * grid_side + x); };
    const u32 kept = grid.count() - std::min(outlierClipCnt, grid.count());
    u64 firstOutlier = ~u64{0};
    if (kept < grid.count()) {
        u64 ranks[grid_side * grid_side], *end = ranks;
        grid.each([&](u32 y, u32 x) { *end++ = rank(y, x); });
        std::nth_element(ranks, ranks + kept, end);
        firstOutlier = ranks[kept];
    }

    u64 weighted = 0, weight = 0, plain = 0;
    grid.each([&](u32 y, u32 x) {
        if (rank(y, x) >= firstOutlier) return;
        weighted += u64{luma[y][x]} * weights[y][x];
        weight += weights[y][x];
        plain += luma[y][x];
    });
    if (weight != 0) return u32(weighted / weight);
    if (kept == 0) AE_ERROR("%s: The sum of weights is 0.", NameGet());
    return u32(quotient(plain, kept));
}

} // namespace aaa::exposure
