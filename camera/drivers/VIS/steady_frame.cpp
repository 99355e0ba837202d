// A frame's smoothing. The steady camera is a low pass of the real one; how low adapts to whether
// the device rests, shakes or pans.

#include "arch/saturate.h"
#include "camera/drivers/VIS/CGVSCore.h"
#include "camera/drivers/VIS/stabiliser.h"

#include <algorithm>
#include <cmath>

namespace {

/// The half of a rotation's angle, the shorter way.
double half_angle(double cosine) { return std::acos(std::min(cosine, 1.0)); }

/// With a zoom only the middle rows are used.
void rows_of_zoom_find(const _sGVSStorageCore& it, _sGVSPicInData& picIn) {
    float& zoom = picIn.digitalZoomFactor;
    // A zoom of 0 or less, or one that isn't a number, leaves the whole readout in use.
    if (!(zoom > 0)) return;
    if (zoom < 1) {
        // The least zoom that makes sense is the output's share of the input: 1620 rows with 270
        // cut at each edge give 1079 / 1617.5, about 0.67.
        const auto part = [](int size, int overscan) {
            return static_cast<float>(size - 1 - 2 * overscan) / (static_cast<float>(size) - 2.5f);
        };
        zoom = std::max(
            {zoom, part(it.inWidth, it.overscanWidth), part(it.inHeight, it.overscanHeight)});
    }
    // Uses the full readout, so it must come before the division. With a zoom of 1.5 and a readout
    // of 12 ms the start moves by 2 ms and 8 ms remain; the middle stays at 6 ms.
    picIn.frameTime += picIn.readoutTime * (1 - 1 / double{zoom}) * 0.5;
    picIn.readoutTime /= zoom;
}

// Overwrites the oldest entries. The samples must come in order of time, because the lookup takes
// neighbouring slots for neighbouring times.
void motion_add(_sGVSStorageCore& it, const _sGVSPicInData& picIn) {
    for (const sGyroSample& sample :
         std::span(picIn.gyroSample).first(static_cast<std::size_t>(picIn.gyroSampleCount))) {
        it.motionTime[it.motionWriteIndex] = sample.time;
        it.motionAttitude[it.motionWriteIndex] = sample.attitude();
        it.motionWriteIndex = (it.motionWriteIndex + 1) % GVS_HISTORY;
    }
}

// With both cameras on the real one the correction starts from no rotation, so the picture doesn't
// leap.
void seed(_sGVSStorageCore& it, const _sGVSPicInData& picIn) {
    std::copy_n(picIn.captureAttitude, it.posesPerFrame, it.virtualAttitude);
    std::copy_n(picIn.captureAttitude, it.posesPerFrame, it.trackingAttitude);
}

struct Motion {
    double tracking, deviation; ///< the half angles to the fast follower and to the steady camera
};

/// Notes how the picture has moved, too.
Motion motion_measure(_sGVSStorageCore& it, const _sGVSPicInData& picIn) {
    double least_virtual = 1, least_tracking = 1;
    // `shift` lives outside the loop because the call below leaves it alone when the centre has
    // gone behind the camera; that pose then counts with the shift of the one before.
    _sPosition shift = {}, sum = {};
    for (int i = 0; i < it.posesPerFrame; ++i) {
        const _sQuaternion& now = picIn.captureAttitude[i];
        const _sQuaternion lag = GVSMultiplyByInverseOfQuaternion(&now, &it.virtualAttitude[i]);
        const _sQuaternion turn = GVSMultiplyByInverseOfQuaternion(&now, &it.trackingAttitude[i]);
        // A quaternion and its negative are the same rotation, hence the absolute value. The least
        // cosine belongs to the pose that turned furthest.
        least_virtual = std::min(least_virtual, std::fabs(lag.w));
        least_tracking = std::min(least_tracking, std::fabs(turn.w));
        GVSComputeTranslationFromCameraMotion(turn, it, picIn, shift);
        sum.x += shift.x, sum.y += shift.y;
    }
    const auto poses = static_cast<float>(it.posesPerFrame);
    _sPanningRingBuffer& pan = it.pan;
    // Written at the current index, which target_update advances only after it has taken the pan
    // level.
    pan.entries[pan.index] = {sum.x / poses, sum.y / poses};
    pan.count = std::min(pan.count + 1, pan.length);
    return {half_angle(least_tracking) * it.rateScale,
            half_angle(least_virtual) * std::sqrt(it.rateScale)};
}

/// How much of its old attitude the steady camera may keep. It grows while the device only shakes.
void target_update(_sGVSStorageCore& it, const Motion& motion, float least) {
    constexpr float pan_threshold = 0.75f; ///< pixels
    const float spread = it.alphaMax - least;
    const auto rate = static_cast<float>(it.rateScale);
    // Counted in frames at 30 a second: the whole spread is climbed in one second and lost in a
    // third of one. At 60 frames a second `rate` is 2 and the steps are halved.
    const float up = spread / (rate * 30), down = spread / (rate * 10);

    it.smallMotion = motion.tracking <= 0.00447213968;
    it.stableRotation = motion.deviation <= 0.01095450592;
    constexpr std::int32_t history = sizeof(it.stableHistory);
    it.stableHistory[it.stableIndex] = it.smallMotion && it.stableRotation;
    it.stableCount = std::min(it.stableCount + 1, history);
    it.allStable =
        std::ranges::all_of(std::span(it.stableHistory, static_cast<std::size_t>(it.stableCount)),
                            [](std::uint8_t stable) { return stable != 0; });
    const auto level = GVSPanLevel(it.pan, pan_threshold);
    it.panning = level.has_value();

    float step = up;
    // A single unstable frame keeps the target falling until it has left the history.
    if (!it.allStable) {
        step = -down;
    } else if (level) {
        // The cube makes a slow pan count for little: half of `panNormalizer` gives an eighth of
        // the full step. A normaliser of 0 gives the full step.
        const float part = *level < it.panNormalizer ? *level / it.panNormalizer : 1;
        step = -down * part * part * part;
    }
    it.alphaTarget = step > 0 ? std::min(it.alphaMax, it.alphaTarget + step)
                              : std::max(least, it.alphaTarget + step);
    it.pan.index = (it.pan.index + 1) % it.pan.length;
    it.stableIndex = (it.stableIndex + 1) % history;
}

/// A device at rest lets the steady camera come back to the middle.
void alpha_update(_sGVSStorageCore& it, double motion) {
    constexpr double rest = 0.0002;
    const auto rate = static_cast<float>(it.rateScale);
    if (motion >= it.motionThreshold) {
        it.stillCount = 0;
        it.decayStep = 0.005f / rate;
        // Climbs gradually, but drops at once when the target has fallen below it.
        it.alpha = std::min(it.alphaTarget, it.alpha + 0.08f / rate);
        return;
    }
    // Stillness must last about a thirtieth of a second before it counts, which is two frames at
    // 60 a second.
    if (it.stillCount < std::max(1, arch::saturate<std::int32_t>(std::round(it.rateScale)))) {
        it.alpha = std::min(it.alphaTarget, it.alpha);
    } else if (motion < rest) {
        // The decay starts slowly and speeds up by 30 % a frame: 0.0065, then 0.00845. Motion
        // between `rest` and the threshold leaves `alpha` where it is.
        it.decayStep = std::min(1.0f, it.decayStep * 1.3f);
        it.alpha = std::max(it.alphaFloor, it.alpha - it.decayStep / rate);
    }
    // Stops at the largest value, since a signed overflow is undefined.
    if (it.stillCount < INT32_MAX) ++it.stillCount;
}

/// The steady camera's lag has a limit.
float blend_find(const _sGVSStorageCore& it, const _sGVSPicInData& picIn) {
    float blend = 1;
    for (int i = 0; i < it.posesPerFrame; ++i) {
        const double cosine = std::fabs(
            GVSMultiplyByInverseOfQuaternion(&it.virtualAttitude[i], &picIn.captureAttitude[i]).w);
        blend = std::min(blend, it.alpha);
        // A lag of 20 degrees is 0.349 rad, so at most 0.1415 / 0.349 = 0.41 of it may stay. The
        // condition also keeps the divisor away from 0.
        if (cosine < it.maxDeviationCos)
            blend = std::min(blend, static_cast<float>(std::acos(it.maxDeviationCos) /
                                                       (2 * half_angle(cosine))));
    }
    return blend;
}

void pose_correct(_sGVSStorageCore& it, _sGVSPicInData& picIn, int i) {
    constexpr float follow = 0.05f;
    _sQuaternion& now = picIn.captureAttitude[i];
    // Both followers need the measured attitude, so they are moved before `now` is overwritten
    // with the correction.
    it.virtualAttitude[i] =
        GVSInterpolateQuaternionsByAngle(&now, &it.virtualAttitude[i], it.blend, 0);
    it.trackingAttitude[i] =
        GVSInterpolateQuaternionsByAngle(&now, &it.trackingAttitude[i], follow, 0);
    now = it.correction[i] = GVSMultiplyByInverseOfQuaternion(&it.virtualAttitude[i], &now);
    it.poseTransform[i] =
        GVSComputeTransformFromCameraMotion(now, it, picIn, &picIn.poseLensShift[i]);
    if (!it.limitToValidRect) return;
    float left = 1;
    // The tightest pose sets `minBlend` for the frame, and one pose without a valid transform
    // bypasses the whole frame.
    if (GVSFindBestPerspectiveTransform(it.poseTransform[i], static_cast<int>(picIn.inWidth),
                                        static_cast<int>(picIn.inHeight),
                                        static_cast<int>(picIn.marginX) + it.overscanWidth,
                                        static_cast<int>(picIn.marginY) + it.overscanHeight,
                                        it.validRect, false, picIn.digitalZoomFactor, &left))
        it.minBlend = std::min(it.minBlend, left);
    else
        it.bypass = 1;
}

} // namespace

void GVSProcessOneFrame(_sGVSStorageCore& it, _sGVSPicInData& picIn,
                        std::span<sHomography> slices) {
    constexpr _sQuaternion none = {1, 0, 0, 0};
    ++it.frameCounter;
    // The order matters: the zoom changes the times that are looked up, and the new samples must
    // be in both rings before the lookup.
    rows_of_zoom_find(it, picIn);
    motion_add(it, picIn);
    GVSAddRawHallDataIntoRing(it, picIn);
    GVSUpdateCaptureTimes(it, picIn);
    it.bypass = !it.found || it.forceBypass;

    const double passed = picIn.frameTime - it.previousFrameTime;
    it.previousFrameTime = picIn.frameTime;
    // 1 at 30 frames a second and 2 at 60; a time that stands still or runs back counts as 30.
    it.rateScale = passed > 0 ? 1 / (30 * passed) : 1;

    const bool first = it.firstFrame != 0;
    if (first) {
        it.firstFrame = 0;
        std::ranges::fill(it.poseTransform, sHomography{{1, 0, 0, 0, 1, 0, 0, 0, 1}});
        std::ranges::fill(it.correction, none);
        it.bypass = 1;
        it.poseTransform[0] = GVSComputeTransformFromCameraMotion(none, it, picIn, nullptr);
    }
    // While its camera rested or followed another one, the device may have turned anywhere.
    constexpr double forgotten = 1; ///< seconds, as long as an attitude counts without newer ones
    if (first || (it.found && (!it.previousFound || passed > forgotten))) seed(it, picIn);
    it.previousFound = it.found;
    if (first || !it.found) return GVSComputeTransforms(it, picIn, slices);

    const auto rate = static_cast<float>(it.rateScale);
    // At 30 frames a second the range is 0.8 to 0.95, at 60 it is 0.8192 to 0.955. A higher rate
    // needs more kept per frame for the same smoothing in time.
    const float least = std::min(0.999f, rate * 0.0192f + 0.7808f);
    it.alphaMax = std::min(0.999f, rate * 0.005f + 0.945f);
    // True only until target_update has counted its first frame, so the smoothing starts at its
    // weakest.
    if (it.stableCount == 0) it.alphaTarget = it.alpha = least;
    // Measured against the cameras as the last frame left them. The target comes before `alpha`,
    // which it caps, and the blend has to be known before a pose is corrected.
    const Motion motion = motion_measure(it, picIn);
    target_update(it, motion, least);
    alpha_update(it, motion.tracking);
    it.blend = blend_find(it, picIn);
    it.minBlend = 1;
    for (int i = 0; i < it.posesPerFrame; ++i)
        pose_correct(it, picIn, i);
    GVSComputeTransforms(it, picIn, slices);
}
