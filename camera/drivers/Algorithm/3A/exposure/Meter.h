#pragma once
// From the statistics to a luma for each tile, and from those to the scene's brightness and lux.

#include "camera/drivers/Algorithm/3A/exposure/LuxScale.h"

namespace aaa::exposure {

/// Turns the sums of a tile or a window into its luma.
struct LumaWeights {
    u64 red, green, blue; ///< 10 fraction bits
    u64 statsScale = 0;   ///< 13 fraction bits; 0: the sums count as they are, and don't clip

    u32 luma(const _TILE_Stat_Elem& sums) const;
};

constexpr u32 IIRFilterBrightness(u32 fresh, u32 old, u8 speed) {
    return u32((u64{speed} * fresh + u64{255u - speed} * old) / 255);
}

class Meter : public Part {
  public:
    using Part::Part;

    /// With the gains that the frame's statistics haven't had.
    LumaWeights WeightsFor(const sMetaData& frame) const;
    LumaWeights PlainWeights() const { return {pseudoYWeightR, pseudoYWeightG, pseudoYWeightB}; }

    void ReadTiles(const StatsView& stats, const LumaWeights& weights);
    /// The mean of those of the four metering windows that are on; nothing without any.
    static std::optional<u32> MeanOfWindows(const StatsView& stats, const LumaWeights& weights);
    /// The three levels, each through the temporal filter unless `direct`.
    void FollowLevels(bool direct, bool inWholeNumbers);
    void EstimateLuxLevel(const LuxScale& scale, u64 eit);
    /// In place of all metering.
    void Pretend(u32 lux, float brightness);
    /// Without the `outlierClipCnt` brightest tiles.
    u32 ComputedWeightedSum(const TileMap& luma, const TileMap& weights) const;

    // --- settings ---
    u32 meteringMode = METERING_MODE_MATRIX;
    u32 outlierClipCnt = 0;
    u8 brightnessConvSpeed = 255;
    u16 pseudoYWeightR = 1024, pseudoYWeightG = 2048, pseudoYWeightB = 512;
    u32 fixedLux = 0; ///< 0: it is measured

    // --- the last frame ---
    Grid grid;
    u32 numTilePixels = 0; ///< over 16
    bool floatingWindowEnabled = false;
    TileMap tileLuma = {};
    u32 minTileLuma = 0, maxTileLuma = 0, maxTileLumaChange = 0;
    float lumaTrimmedMean = 0, lumaP25 = 0, lumaP75 = 0;
    u32 luxLevel = 1000, luxLevelLow = 1000, luxLevelHigh = 1000;
    u32 meteredBrightness = 0; ///< before the temporal filter
    u32 curSceneBrightnessEstimate = 0, prevSceneBrightnessEstimate = 0;

  private:
    struct Levels {
        float trimmedMean, p25, p75;
    };
    Levels CalculateAverageBrightness() const;
};

} // namespace aaa::exposure
