/*
 * Weighs the tiles of the statistics in two independent ways. One is a fixed hump around the
 * centre, which narrows with the window and gives way to the host's weights while
 * tileWeightsChanged is set. The other compares the mean of eight outer regions with that of the
 * centre at each call, and shifts weight between them. Both write only within their grid, so
 * entries beyond it keep their old values.
 */
#include "camera/drivers/Algorithm/3A/exposure/TileWeights.h"

namespace aaa::exposure {

namespace {

constexpr int half_side = grid_side / 2;

/// From the centre outwards.
constexpr u8 centre_quadrant[half_side][half_side] = {
    {103, 100, 95, 88, 80, 71, 61, 51}, {100, 98, 93, 86, 78, 69, 59, 50},
    {95, 93, 88, 82, 74, 65, 56, 47},   {88, 86, 82, 76, 69, 61, 52, 44},
    {80, 78, 74, 69, 62, 55, 47, 40},   {71, 69, 65, 61, 55, 48, 42, 35},
    {61, 59, 56, 52, 47, 42, 36, 30},   {51, 50, 47, 44, 40, 35, 30, 25}};

/// Half a Gaussian, so many times narrower than the default one, and with its sum.
std::array<float, half_side> bell(float narrowing) {
    // The values add up to `sum` whatever the narrowing, so a narrower bell is also a higher one.
    // The innermost value squared is about 103 at a narrowing of 1, as in centre_quadrant, and
    // about 922 at 4.
    constexpr float width = 8.9f, sum = 63.94788f;
    const auto upTo = [&](int tile) { return float(std::erf(double(tile / (width / narrowing)))); };
    std::array<float, half_side> values;
    for (int i = 0; i < half_side; ++i)
        values[i] = (upTo(i + 1) - upTo(i)) * sum / upTo(half_side);
    return values;
}

constexpr int ring_region = 9, centre_region = 10;

/// A figure for each 2 x 2 tiles. 0 is no region; 1 to 8 go round the ring.
constexpr u8 scene_regions[half_side][half_side] = {
    {0, 0, 0, 3, 3, 0, 0, 0},   {0, 2, 2, 3, 3, 4, 4, 0},   {0, 2, 2, 9, 9, 4, 4, 0},
    {1, 1, 9, 10, 10, 9, 5, 5}, {1, 1, 9, 10, 10, 9, 5, 5}, {0, 8, 8, 9, 9, 6, 6, 0},
    {0, 8, 8, 7, 7, 6, 6, 0},   {0, 0, 0, 7, 7, 0, 0, 0}};

} // namespace

void TileWeights::AdjustTileWeightingMatrix(u16 regionH, u16 regionW, u16 windowH, u16 windowW) {
    const auto narrowing = [](float region, float window) {
        return bounded(quotient(region, window), 1, 4);
    };
    const float down = narrowing(regionH, windowH), across = narrowing(regionW, windowW);
    const bool whole = down == 1 && across == 1;
    const auto rows = bell(down), columns = bell(across);
    const auto fromCentre = [](u32 at, u32 tiles) {
        // With 16 tiles, 7 and 8 both give 0, while 0 and 15 give 7, the last index of the
        // quadrant.
        return std::abs(int(2 * at + 1) - int(tiles)) * half_side / int(tiles);
    };
    grid.each([&](u32 y, u32 x) {
        const int i = fromCentre(y, grid.numTilesY), j = fromCentre(x, grid.numTilesX);
        const u32 usual = centre_quadrant[i][j];
        // Half of the usual weight stays in, so the edges still count under a narrow window: at 4
        // both ways the centre gets 513 and a corner 13.
        centerWeightFDAE[y][x] = whole ? usual : u32((rows[i] * columns[j] + usual) * 0.5f + 0.5f);
    });
    if (!tileWeightsChanged) tileWeights = centerWeightFDAE;
}

void TileWeights::Set(u32 countX, u32 countY, const u8* weights) {
    // The host's rows stay countX apart even where fewer columns are taken, so the rest of a wide
    // row is skipped.
    Grid{std::min<u32>(countX, grid_side), countY}.each(
        [&](u32 y, u32 x) { tileWeights[y][x] = weights[y * countX + x]; });
    tileWeightsChanged = true;
}

u32 SceneWeights::SceneAE(const TileMap& luma, Grid grid) {
    const sCAESceneDynamicMeteringParams& params = sceneDynamicMeteringParams;
    const auto regionOf = [&](u32 y, u32 x) {
        return scene_regions[y * half_side / grid.numTilesY][x * half_side / grid.numTilesX];
    };
    s64 sums[centre_region + 1] = {}, counts[centre_region + 1] = {}, total = 0;
    grid.each([&](u32 y, u32 x) {
        sums[regionOf(y, x)] += luma[y][x];
        ++counts[regionOf(y, x)];
        total += luma[y][x];
    });
    const s64 centre = quotient(sums[ring_region] + sums[centre_region],
                                counts[ring_region] + counts[centre_region]);
    // With a centre of 100 and both divisors 4, a region is bright above 125 and dark below 75.
    const s64 bright = std::min<s64>(centre + quotient(centre, params.brightDivisor), 255);
    const s64 dark = centre - quotient(centre, params.darkDivisor);
    const float headroom = float(std::max<s64>(256 - 2 * bright, 1));

    s64 weights[centre_region + 1] = {}, centreWeight = params.centerWeight;
    u32 mask = 0;
    for (int region = 1; region < ring_region; ++region) {
        const s64 mean = quotient(sums[region], counts[region]);
        if (mean > bright) {
            mask |= 1 << (region - 1);
            const float share = std::max(float(std::min<s64>(256 - mean, 1)) / headroom, 0.5f);
            weights[region] = s64(share * float(params.brightWeight));
        } else if (mean < dark) {
            // The darker the region, the more it counts, and each dark one also takes centerLoss
            // from the centre.
            weights[region] = params.darkWeight - mean / 2;
            centreWeight -= params.centerLoss;
        } else {
            weights[region] = params.normalWeight;
        }
    }
    // However many regions are dark, the middle counts no less than a normal region. The ring
    // around it may fall below 0, which is cut off as the weights are written.
    weights[centre_region] = std::max<s64>(centreWeight, params.normalWeight);
    weights[ring_region] = weights[centre_region] - params.ringLoss;
    grid.each(
        [&](u32 y, u32 x) { sceneWeights[y][x] = u32(std::max<s64>(weights[regionOf(y, x)], 0)); });
    results = {u32(centre), mask, u32(quotient(total, grid.count())), params.brightWeight};
    return mask;
}

} // namespace aaa::exposure
