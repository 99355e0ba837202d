#pragma once
// From a chroma histogram to a white point: the centroid of what may be grey, and then a row of
// corrections for the scenes in which that is wrong.

#include "camera/drivers/Algorithm/3A/white_balance/estimator/polygon.h"
#include "camera/drivers/Algorithm/3A/white_balance/tuning.h"

#include <optional>

/// What the estimator has found in a frame, and what it averages over frames.
struct sAWBInternalParams {
    awb::u16 lux = 0;
    bool valid = false;  ///< some frame has had enough grey
    bool lockWP = false; ///< this one hasn't
    float daylightScore = 0;
    float mixScore = 0; ///< how surely two kinds of light mix
    float tint = 0;
    float skinWeight = 0;
    awb::Point priorWP;        ///< the centroid of the estimate's neighbourhood
    awb::Point wpRaw, wpFinal; ///< before and after the corrections
};

namespace awb {

/// What the estimator has to know of a frame beside its histogram.
struct EstimatorInput {
    const Tuning& tuning;
    const Mask& weightMask;
    const AWBProjectionPoints& polygons;
    bool steady; ///< the frame before may be averaged in
    u32 need;    ///< the least count of grey that is trusted
    u32 lowLightMetric;
    Point wpApplied;
    bool refinesHeldPoint; ///< also in dim light
    bool tints;
    /// The white that skin suggests, if it may pull; it does so once faces have lasted.
    std::optional<Point> skinWhite;
    bool facesHaveLasted;
};

/// Updates `estimate`, and leaves the trimmed histogram in `trimmed`.
void estimate_white_point(const EstimatorInput& input, const Histogram& histogram,
                          Histogram& trimmed, sAWBInternalParams& params, Point& estimate);

// --- its steps ---

/// Strong colours outside the grey region spill into it from above. This takes the spill away.
void TrimHistogram(const Tuning& tuning, u16 lux, const Mask& trimMask,
                   const AWBProjectionPoints& polygons, const Histogram& histogram,
                   Histogram& trimmed);

/// Where too little is grey, but most of the picture lies beside the polygon: a step from the
/// applied point towards that edge.
std::optional<Point> calculateWPNoEnoughStats(const Tuning& tuning, u16 lux,
                                              const Histogram& trimmed, u64 count, u32 need,
                                              Point applied);

/// The column between daylight and lamps. It and its neighbours have to lie on the plane.
constexpr u32 valley_column(const std::array<u16, 3>& xLoc) { return (xLoc[0] + xLoc[2]) >> 9; }
/// 0 to 1: there is a valley with daylight to its left and warm light to its right.
float calcMixLightingScore(const Histogram& trimmed, const Mask& mask,
                           const std::array<u16, 3>& xLoc);
/// In mixed light the estimate moves to all that may be grey, if that is warmer.
Point blendGrayWorldforMixLighting(const Histogram& trimmed, const Mask& mask, Point estimate,
                                   float share);

/// Moves the estimate to the centroid of its neighbourhood, as far as that holds grey.
void ComputePriorCCMResidualTileGains(const Histogram& histogram, std::array<u16, 2> halfWidths,
                                      u64 greyCount, bool steady, Point& estimate, Point& prior);

/// By how many bins the estimate moves left, so that some of a lamp's warmth stays in the picture.
float postWPCalcTinting(const Tuning& tuning, u16 lux, const Histogram& histogram, float x,
                        float mixScore);

} // namespace awb
