/*
 * Turns one frame's histogram into a white point. The histogram is trimmed first, then an
 * Estimation object takes a first guess from the grey bins and passes it through the corrections
 * in a fixed order, each working on the point that the one before left. The point and the
 * parameters belong to the caller and are changed in place; averages such as the mix score, the
 * tint and the skin weight carry over from frame to frame. The caller has to set the lux in the
 * parameters beforehand, because it selects the masks, the polygon and the steps that run.
 */
#include "camera/drivers/Algorithm/3A/white_balance/estimator/estimator.h"

#include "camera/drivers/Algorithm/3A/white_balance/colour/curve.h"

namespace awb {

namespace {

constexpr Point planeCentre = {15.5f, 15.5f};
constexpr std::size_t skinPullNode = 2; ///< from which light on skin is trusted
constexpr std::size_t trimNode = 3;     ///< whose mask trims in all brighter light

/// What of a histogram may be grey.
struct Grey {
    u64 count = 0;
    Centroid centroid;
};

/// No bin weighs more than 64 times the average: one large surface mustn't decide alone.
Grey grey_in(const Histogram& trimmed, const Mask& mask) {
    Grey grey;
    u64 weight = 0, filled = 0;
    for (u32 bin = 0; bin < bins; ++bin) {
        if (trimmed[bin] == 0 || mask[bin] == 0) continue;
        grey.count += trimmed[bin];
        weight += u64{trimmed[bin]} * mask[bin];
        ++filled;
    }
    // The cap needs the average, hence the second pass: a weight of 5000 over 100 bins averages
    // 50, so no bin counts for more than 3200. The grey count itself stays uncapped.
    const u64 cap = quotient(weight, filled) << 6;
    grey.centroid =
        centroid_of(trimmed, [&](u64 count, u32 bin) { return std::min(count * mask[bin], cap); });
    return grey;
}

/// One frame's way through the steps.
class Estimation {
  public:
    Estimation(const EstimatorInput& input, const Histogram& histogram, const Histogram& trimmed,
               sAWBInternalParams& params, Point& estimate)
        : in(input), tuning(input.tuning), histogram(histogram), trimmed(trimmed), params(params),
          estimate(estimate), lux(params.lux), grey(grey_in(trimmed, input.weightMask)),
          polygon(polygon_at(input.polygons, tuning.luxNodes.blend(lux))) {}

    void Run() {
        params.lockWP = false;
        estimate = params.wpRaw = FirstGuess();
        // A held point skips these corrections unless the light has reached the last node but one
        // or the input asks for them. The pull towards skin below still applies to it.
        if (!params.lockWP || lux >= tuning.luxNodes.last_but_one() || in.refinesHeldPoint) {
            AllowForMixedLight();
            // The grey count becomes a divisor in this step, so it mustn't be 0.
            if (lux <= tuning.luxNodes.last() && grey.count != 0 && !params.lockWP)
                ComputePriorCCMResidualTileGains(histogram, tuning.ratioSpace2ndGainThreshold,
                                                 grey.count, in.steady, estimate, params.priorWP);
            ProjectAndTint();
        }
        PullTowardsSkin();
        params.wpFinal = estimate;
    }

  private:
    Point FirstGuess() {
        if (grey.count >= in.need) {
            params.valid = true;
            return grey.centroid.point_or(estimate);
        }
        // Until some frame has had enough grey there is no point worth holding, so everything in
        // view is averaged, whatever the mask says.
        if (!params.valid) // no white has ever been seen
            return centroid_of(trimmed, [](u64 count, u32) { return count; }).point_or(planeCentre);

        const float hold =
            calculateWeightFromTuningTable(tuning.lowLightWPBlending, in.lowLightMetric);
        // Some grey, but less than needed: a hold of 0.25 takes three quarters from the projected
        // centroid and a quarter from the applied point.
        if (grey.centroid && hold < 1)
            return mix(ComputeProjection(polygon, grey.centroid.point()).point, in.wpApplied, hold);

        params.lockWP = true;
        if (!tuning.unlockWPEnable) return in.wpApplied;
        return calculateWPNoEnoughStats(tuning, lux, trimmed, grey.count, in.need, in.wpApplied)
            .value_or(in.wpApplied);
    }

    float Averaged(float now, float before) const { return in.steady ? (now + before) / 2 : now; }

    void AllowForMixedLight() {
        params.mixScore = Averaged(
            calcMixLightingScore(trimmed, in.weightMask, tuning.mixLightingXLoc), params.mixScore);
        if (params.mixScore > 0)
            estimate =
                blendGrayWorldforMixLighting(trimmed, in.weightMask, estimate, params.mixScore);
    }

    void ProjectAndTint() {
        const auto [projected, leftBound] = ComputeProjection(polygon, estimate);
        float x = projected.x;
        if (!params.lockWP && in.tints) {
            params.tint =
                Averaged(postWPCalcTinting(tuning, lux, histogram, estimate.x, params.mixScore),
                         params.tint);
            // The tint counts from the point before projection, so a shift to the left by
            // projection isn't added to it. From 18, projected to 17, a tint of 1.5 gives 16.5 and
            // not 15.5. The left bound then limits the result.
            x = x <= estimate.x ? std::min(x, estimate.x - params.tint) : x - params.tint;
        }
        estimate = {std::max(x, leftBound), projected.y};
    }

    void PullTowardsSkin() {
        static constexpr sTuningCurvePoint byDistance = {3, {0, 2, 10}, {0, 64, 128}};
        static constexpr sTuningCurvePoint byLux = {
            5, {400, 1500, 6400, 15000, 20000}, {0, 64, 96, 96, 64}};
        if (!in.skinWhite || !tuning.luxNodes.reached(skinPullNode, lux)) return;
        if (!in.facesHaveLasted) {
            params.skinWeight = 0;
            return;
        }
        const Point skin = *in.skinWhite;
        const float pull =
            calculateWeightFromTuningTable(byDistance, rounded<u32>(skin.x - estimate.x)) *
            calculateWeightFromTuningTable(byLux, lux);
        // Half of the old weight stays, so the pull builds up over several frames. Losing the
        // faces sets it back to 0 at once.
        params.skinWeight = (params.skinWeight + pull) / 2;
        estimate = mix(estimate, {skin.x, std::max(skin.y, estimate.y)}, params.skinWeight);
    }

    const EstimatorInput& in;
    const Tuning& tuning;
    const Histogram &histogram, &trimmed;
    sAWBInternalParams& params;
    Point& estimate;
    // Declared before `polygon`, whose initialiser reads it; members are initialised in the order
    // of declaration.
    const u16 lux;
    const Grey grey;
    const Polygon polygon;
};

} // namespace

void estimate_white_point(const EstimatorInput& input, const Histogram& histogram,
                          Histogram& trimmed, sAWBInternalParams& params, Point& estimate) {
    const Tuning& tuning = input.tuning;
    const Mask& trimMask = tuning.luxNodes.reached(trimNode, params.lux)
                               ? tuning.histWeightMask[trimNode]
                               : input.weightMask;
    // Has to come before the Estimation is built, as its constructor already counts the grey in
    // the trimmed histogram.
    TrimHistogram(tuning, params.lux, trimMask, input.polygons, histogram, trimmed);
    Estimation(input, histogram, trimmed, params, estimate).Run();
}

} // namespace awb
