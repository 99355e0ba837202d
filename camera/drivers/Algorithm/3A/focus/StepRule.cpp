/*
 * Chooses the distance to the next lens position from the last three samples of a contrast or blur
 * curve. New scores are pushed into the trail, Fit turns them into slopes and curvatures, and
 * Adapt shrinks, grows or resets the step by their signs. For blur, Steer may then pull the step
 * towards the point where the extent less the confidence would reach 0. The limits have to be set
 * by InitAdaptiveStepSizeParams first, and positions must be added once each, in the order of the
 * visits, because a turn is found by comparison with the previous fit.
 */
#include "camera/drivers/Algorithm/3A/focus/StepRule.h"

#include "camera/records/channels.h"
#include "camera/records/metadata.h"

namespace aaa::focus {

namespace {

template <typename T>
void push(std::array<T, 3>& samples, T newest) {
    // The oldest sample drops out; index 2 is the newest.
    samples = {samples[1], samples[2], newest};
}

/// The step with which a sweep of the range takes less than the budget; but no fewer steps than
/// `fewest`.
s16 sweep_step(u16 frameRate, float budget_ms, int fewest) {
    constexpr int range = last_code + 1;
    constexpr float lens_ms = 16;
    // The rate counts in 1/256 frames a second: 7680 is 30 frames, or 33.3 ms each. A step then
    // costs 82.7 ms, so 10 steps fit into 900 ms and 5 into 500 ms.
    const float frame_ms = 1000 / (frameRate / 256.0f);
    int steps = range;
    while (steps > 0 && !(frame_ms + (2 * frame_ms + lens_ms) * steps < budget_ms))
        --steps;
    // `fewest` caps the step: if only 5 steps fit but 6 are asked for, it is range / 6. If not
    // even one fits the result is 1, and the caller's maximum falls back on the coarse step.
    return s16(std::min(steps != 0 ? range / steps : 1, range / fewest));
}

} // namespace

Optics::Optics(const sMetaData& meta)
    : lensPosition(limited_position(meta.af.lensPosition)), frameRate(meta.frameRate),
      lux(meta.ae.luxLevel), channel(meta.channel), fine(limited_step(meta.af.afStepSizeFine)),
      medium(limited_step(meta.af.afStepSizeMedium)),
      coarse(limited_step(meta.af.afStepSizeCoarse)), reference(meta.af.apsLogicalPosition),
      scale(meta.af.apsSensitivity > 0 ? meta.af.apsSensitivity : 1) {}

Bend Bend::through(double y0, double y1, double y2, double before, double last) {
    // Dividing by the newest sample makes curves of different scale comparable. For 50, 80, 100 at
    // distances of 10 the slope is 0.025 and the curvature -0.01: still rising, but less and less.
    const double oldest = y0 / y2, middle = y1 / y2;
    return {((1 - middle) / last + (middle - oldest) / before) * 0.5,
            1 / last + oldest / before - middle * (last + before) / (last * before)};
}

void StepRule::InitAdaptiveStepSizeParams(const Optics& optics, bool video, bool blur,
                                          bool referenceScan) {
    const bool hurried = blur && !video;
    const s16 fit = hurried
                        ? sweep_step(optics.frameRate, 500, optics.channel == TELE_CAM_CH ? 7 : 6)
                        : sweep_step(optics.frameRate, 900, 10);
    if (referenceScan && !video) {
        // With all three equal, Adapt can neither shrink nor grow the step.
        minStepSize = resetStepSize = maxStepSize = reference_step;
    } else {
        minStepSize = video ? optics.fine : optics.medium;
        resetStepSize = video ? optics.medium : optics.coarse;
        maxStepSize = std::max(optics.coarse, fit);
    }
    // A third of the way from the reset step to the smallest: 50 and 20 give 10. The floor of 2
    // keeps the step moving when they are close or equal.
    stepSizeDelta = s16(std::max((resetStepSize - minStepSize) / 3, 2));
    stepSize = resetStepSize;
    blurRefB = 10;
    peakPassedTwice = false;
}

void StepRule::AddPosition(u16 position) {
    push(trail.positions, s16(position));
    // Signed, so negative on a scan towards lower codes. Fit takes the absolute values, which
    // makes its slopes follow the direction of travel.
    trail.stepDist0 = s16(trail.positions[1] - trail.positions[0]);
    trail.stepDist1 = s16(trail.positions[2] - trail.positions[1]);
}

template <typename T, std::size_t count>
StepRule::Shape StepRule::Fit(const std::array<std::array<T, 3>, count>& samples) {
    Shape shape;
    for (std::size_t series = 0; series < count; ++series) {
        const auto [y0, y1, y2] = samples[series];
        // Has to be read before the new bend overwrites it, as a turn is a change of sign between
        // two calls.
        const double before = trail.bend[series].slope;
        trail.bend[series] = Bend::through(double(y0), double(y1), double(y2),
                                           std::abs(trail.stepDist0), std::abs(trail.stepDist1));
        const double now = trail.bend[series].slope;
        // The extent less the confidence is least where the scene is sharp.
        shape.turned |= series == EC ? before < 0 && now > 0 : before > 0 && now < 0;
    }
    const Bend a = trail.bend[A], b = trail.bend[B];
    // Written as a negation, so a NaN counts as a bend.
    shape.bends = !(a.curvature >= 0 && b.curvature >= 0 && b.slope <= a.slope);
    return shape;
}

StepRule::Shape StepRule::AddContrast(u16 position, const Scores& scores) {
    AddPosition(position);
    for (const Series series : {A, B})
        push(trail.contrast[series], scores.filter[band_pass[series]]);
    return Fit(trail.contrast);
}

StepRule::Shape StepRule::AddBlur(u16 position, const PerMeasure<double>& blur) {
    AddPosition(position);
    trail.blurLast = blur;
    push(trail.blur[A], blur[sharpness_L2]);
    push(trail.blur[B], blur[sharpness_L1]);
    push(trail.blur[EC], blur[blurExtent] - blur[blurConf]);
    return Fit(trail.blur);
}

/// Follows the line with this slope through the mean of the three samples.
void StepRule::SetCrossing(double slope) {
    double sum = 0;
    for (std::size_t i = 0; i < trail.positions.size(); ++i)
        sum += trail.blur[EC][i] - slope * trail.positions[i];
    trail.blurECLineSlope = slope;
    // With 0.6, 0.5, 0.4 at 100, 120, 140 the slope is -0.005 and the offset 1.1, so the line
    // reaches 0 at 220.
    trail.blurECLineOffset = sum / 3;
    const double crossing = -trail.blurECLineOffset / slope;
    trail.blurECCrossPos = crossing > 0 ? std::min<double>(crossing, last_code) : 0;
}

// Works on the contrast or the blur step, but both share the falling count and the shrinking flag.
// From a step of 25 with a delta of 10 and a minimum of 20, `shrunk` is 20.
void StepRule::Adapt(s16& step, bool usable, Shape shape) {
    const auto shrunk = std::max(minStepSize, s16(step - stepSizeDelta));
    const auto grown = std::min(maxStepSize, s16(step + stepSizeDelta));
    const double slope = trail.bend[B].slope;
    if (usable && shape.turned) {
        step = grown;
        stepShrinking = false;
        // The count isn't cleared here, so a falling sample before the turn helps to reach 2. Once
        // set, the flag stays until the parameters are initialised again.
        peakPassedTwice |= ++fallingSlopeCount >= 2;
    } else if (usable && !shape.bends && slope < 0) {
        if (stepShrinking) step = shrunk;
        // Below the limit the step stays as it is, or shrunk. From the limit on, each further
        // falling sample sets the reset step, until another case clears the count.
        if (++fallingSlopeCount < fallingSlopeLimit) return;
        step = resetStepSize;
        stepShrinking = false;
    } else {
        stepShrinking = usable && (shape.bends || (stepShrinking && slope > 0));
        step = !usable ? maxStepSize : stepShrinking ? shrunk : grown;
        fallingSlopeCount = 0;
    }
}

void StepRule::AdaptContrast(Shape shape) {
    const u64 newest = trail.contrast[B].back();
    const bool usable = newest != 0 && trail.stepPrevB != 0;
    if (usable && !shape.turned) trail.stepDiffB = newest - trail.stepPrevB;
    Adapt(stepSize, usable, shape);
}

void StepRule::AdaptBlur(Shape shape) {
    const auto is_usable = [](const PerMeasure<double>& blur) {
        constexpr double hopeless_extent = 0.75;
        return blur[sharpness_L1] > 0 && blur[blurConf] > 0 && blur[blurExtent] < hopeless_extent;
    };
    const bool usable = is_usable(trail.blurLast) && is_usable(trail.blurPrev);
    if (usable && !shape.turned)
        trail.blurDiffL1 = trail.blurLast[sharpness_L1] - trail.blurPrev[sharpness_L1];
    Adapt(blurStepSize, usable, shape);
    // Steer may have left the step under the minimum after the last sample; this lifts it again.
    blurStepSize = std::min(std::max(blurStepSize, minStepSize), maxStepSize);
}

/// Half way between the step and the distance to the crossing.
void StepRule::Steer(int distance, int longest) {
    // From a step of 40, a distance of 100 limited to 60 gives 50, and a distance of 10 gives 25.
    blurStepSize =
        distance != 0 ? s16((blurStepSize + std::min(distance, longest)) / 2) : minStepSize;
}

void StepRule::GetStepSizeFromFocusCurve(int index, u16 position, const Scores& scores) {
    const Shape shape = AddContrast(position, scores);
    const u64 newest = trail.contrast[B].back();
    if (index == 0) trail.stepPrevB = trail.stepMaxB = newest;
    trail.curvatureNotConcave = shape.bends;
    trail.peakPassed = shape.turned && index != 0;
    // A bend needs three real samples, and a turn needs a fit of three before that as well.
    // Earlier ones would rest on what the trail held before the scan.
    AdaptContrast({.bends = shape.bends && index >= 2, .turned = shape.turned && index >= 3});
    // Only after AdaptContrast, which compares the newest score with the previous one.
    trail.stepPrevB = newest;
    trail.stepMaxB = std::max(trail.stepMaxB, newest);
}

void StepRule::GetStepSizeFromBlurMSharpnessCurve(int index, u16 position,
                                                  const PerMeasure<double>& blur) {
    const Shape shape = AddBlur(position, blur);
    if (index == 0) {
        trail.blurPrev = blur;
        trail.blurMaxL1 = blur[sharpness_L1];
    }
    trail.blurCurvNotConcave = shape.bends;
    trail.blurPeakPassed = shape.turned && index != 0;
    const auto [y0, y1, y2] = trail.blur[EC];
    // The signed distances give a slope per lens code, whichever way the scan goes, as SetCrossing
    // needs.
    SetCrossing(((y2 - y1) / trail.stepDist1 + (y1 - y0) / trail.stepDist0) / 2);
    AdaptBlur({.bends = shape.bends && index >= 2, .turned = shape.turned && index >= 3});

    const bool ahead = (int(trail.blurECCrossPos) - position) * scanDirection > 0;
    // Overrides what Adapt has chosen, but only if the crossing still lies ahead in the direction
    // of the scan.
    if (index >= 4 && blur[blurConf] >= 0 && ahead)
        Steer(int(std::abs(trail.blurECCrossPos - position)), 2 * maxStepSize);
    trail.blurPrev = blur;
    trail.blurMaxL1 = std::max(trail.blurMaxL1, blur[sharpness_L1]);
}

void StepRule::GetPeakTrackingStepSizeFromFocusCurve(const Climb& climb) {
    if (climb.count == 0) Forget();
    const Shape shape = AddContrast(climb.position, climb.now);
    // The first fit has just one real sample, so its slope must not serve as the previous one for
    // the next turn.
    if (climb.count == 0) trail.bend = {};
    trail.curvatureNotConcave = shape.bends && climb.count > 1;
    trail.peakPassed = shape.turned && climb.count > 1;
    trail.stepPrevB = climb.previous.filter[band_pass[B]];
    trail.stepMaxB = climb.peak.filter[band_pass[B]];
    AdaptContrast({trail.curvatureNotConcave, trail.peakPassed});
}

void StepRule::GetPeakTrackingStepSizeFromBlurMSharpnessCurve(const Climb& climb) {
    if (climb.count == 0) Forget();
    const Shape shape = AddBlur(climb.position, climb.now.blur);
    if (climb.count == 0) trail.bend = {};
    trail.blurCurvNotConcave = shape.bends && climb.count > 1;
    trail.blurPeakPassed = shape.turned && climb.count > 2;
    trail.blurPrev = climb.previous.blur;
    trail.blurMaxL1 = climb.peak.blur[sharpness_L1];
    AdaptBlur({trail.blurCurvNotConcave, trail.blurPeakPassed});

    // By least squares.
    const auto [x0, x1, x2] = trail.positions;
    double covariance = 0, variance = 0;
    for (std::size_t i = 0; i < trail.positions.size(); ++i) {
        const double x = trail.positions[i] - (x0 + x1 + x2) / 3.0;
        // The blur values needn't be centred, since the centred positions add up to 0.
        covariance += x * trail.blur[EC][i];
        variance += x * x;
    }
    SetCrossing(covariance / variance);
    const double ahead = (trail.blurECCrossPos - climb.position) * int(climb.direction);
    // The distance loses its fraction: a crossing 0.6 ahead becomes 0, and Steer then takes the
    // smallest step.
    if (climb.count >= 3 && climb.now.blur[blurConf] >= 0 && ahead > 0)
        Steer(int(ahead), maxStepSize);
}

} // namespace aaa::focus
