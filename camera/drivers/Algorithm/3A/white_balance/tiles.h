#pragma once
// What white balance reads from the tiles and windows of the statistics.

#include "camera/drivers/Algorithm/3A/common/StatsView.h"
#include "camera/drivers/Algorithm/3A/white_balance/tuning.h"

#include <optional>

struct sMetaData;

namespace awb {

using aaa::StatsView;

enum PixelFilter : std::size_t {
    PF0, ///< all pixels, as red, green and blue
    PF1, ///< those that may be grey, with luma in the place of green
    PF2, ///< the same with wider limits, for the dark
};

/// Black where the filter has let nothing through.
inline Rgb means(const _TILE_Stat_Elem& sums, PixelFilter filter) {
    const float count = float(sums.count[filter]);
    if (count == 0) return {};
    return {float(sums.red[filter]) / count, float(sums.green[filter]) / count,
            float(sums.blue[filter]) / count};
}

struct GreyWorld {
    Gains gains;
    Point white;
};
/// Takes the mean of all tiles for grey.
GreyWorld ComputeAWBGainsGrayworld(const StatsView& stats, const ChromaPlane& plane);

/// The same for the centre of the frame, without the module's bias, as gains of 1 or more. The
/// centre's width and height are 256ths; `cct` is a first guess.
FixedGains ComputeAWBGainsGrayworld(const StatsView& stats, const Tuning& tuning, u32 cct,
                                    u32 wFrac, u32 hFrac);

/// The weight of pixel filter 1 against 2: it falls when the gain is high and many tiles are dark.
float ComputePixelFilterBlendingFactor(const StatsView& stats, const Tuning& tuning,
                                       u32 sensorGainQ8);

/// Adds each tile's colour, weighted by its brightness; `bias` is added to the means of pixel
/// filter 1. Stops at a tile whose mean no 8-bit pixels can have, and answers which it is.
std::optional<std::size_t> add_tiles(Histogram& histogram, const StatsView& stats,
                                     const Tuning& tuning, float pixelFilterBlend, float bias);

/// For the frame in which a flash comes or goes: exposure's own figures are those of the one
/// before.
LuxLevels EstimateCurrentSceneLuxLevel(const StatsView& stats, const sMetaData& meta,
                                       u32 sensorClockFreq);

/// The mean of each of the four raw histograms, with 8 fraction bits.
std::array<u32, 4> ProcessRawHistogram(const StatsView& stats);

} // namespace awb
