// What the stabiliser starts from, and what it knows of a frame: when its rows were exposed, and
// how the camera and its lens stood then.

#include "arch/saturate.h"
#include "camera/drivers/VIS/CGVSCore.h"
#include "camera/drivers/VIS/focal_length.h"
#include "camera/drivers/VIS/stabiliser.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

namespace {

constexpr double sample_delay = 0.003; ///< seconds, from the motion to its record

struct Bracket {
    std::size_t earlier, later;
    float part; ///< of the way between them
};

/// Nothing without a sample within a second. Two samples bracket the time only if both lie within
/// `window` seconds of it.
std::optional<Bracket> find(const double (&times)[GVS_HISTORY], double time, double window) {
    // A time of 0 marks a slot that was never written. Starting from 1 second means that older
    // samples can't win, and a time that isn't a number finds nothing.
    std::size_t nearest = 0;
    float least = 1;
    for (std::size_t i = 0; i < GVS_HISTORY; ++i)
        if (const float away = std::fabs(static_cast<float>(times[i] - time));
            away < least && times[i] != 0)
            nearest = i, least = away;
    if (!(least < 1)) return {};

    // Slots are in order of time, so the neighbour in the ring is the neighbour in time. If slot 0
    // is nearest and not before the time, the earlier one is the last slot.
    const std::size_t earlier =
                          (nearest + (times[nearest] < time ? 0 : GVS_HISTORY - 1)) % GVS_HISTORY,
                      later = (earlier + 1) % GVS_HISTORY;
    const double before = time - times[earlier], after = times[later] - time;
    // Where the ring's newest sample meets its oldest or an empty slot, `after` is negative. Then,
    // and across a gap wider than the window, the nearest sample stands alone instead of being
    // blended with an unrelated one.
    if (!(before >= 0 && after >= 0 && before <= window && after <= window))
        return Bracket{nearest, nearest, 0};
    // Two samples with the same time would otherwise make the division below 0 / 0.
    if (before + after <= 1e-6) return Bracket{earlier, earlier, 0};
    // Samples at 10 and 14 ms and a time of 11 ms give 1 / (1 + 3) = 0.25.
    return Bracket{earlier, later, static_cast<float>(before / (before + after))};
}

_sPosition operator-(_sPosition a, _sPosition b) { return {a.x - b.x, a.y - b.y}; }

} // namespace

bool GVSProessInitCore(_sGVSStorageCore& it, const _sGVSOptionIn& option) {
    it = {};
    constexpr _sQuaternion none = {1, 0, 0, 0};
    std::ranges::fill(it.virtualAttitude, none);
    std::ranges::fill(it.trackingAttitude, none);
    std::ranges::fill(it.correction, none);
    it.firstFrame = it.found = it.previousFound = 1;
    it.marginRatio = option.marginRatio != 0 ? option.marginRatio : 0.05f;
    // Compared with the cosine of half the angle, so 0.99 stands for a lag of about 16 degrees.
    it.maxDeviationCos = 0.99;
    it.mode = 5;
    it.minBlend = 1;
    it.decayStep = 0.005f;
    it.alpha = 0.7808f;
    it.alphaFloor = 0.4f;
    it.motionThreshold = 0.00034641016;
    it.rateScale = 1;

    it.binning = option.binning;
    it.lensScale = option.lensPositionScalingFactor;
    it.camera.lensPositionScalingFactor = it.binning ? it.lensScale / 2 : it.lensScale;
    it.directMargins = option.directMargins;
    it.noCaptureHistory = option.noCaptureHistory != 0;
    it.captureTimeOffset = option.captureTimeOffsetMs / 1000.0;
    it.posesPerFrame = option.posesPerFrame;
    it.derivedTransformStep = option.derivedTransformStep;
    it.limitToValidRect = option.limitToValidRect;
    it.marginMode = std::max(option.marginMode, 0);
    it.stabilisationDisabled = it.forceBypass = option.stabilisationDisabled;
    it.resetBaseline = it.absolutePosition = 1;
    constexpr int highest_slice = 1200;
    // The pose count indexes fixed arrays, and rows can't be walked with a step of 0 or less. On
    // this return the state is already cleared and partly set, but `parametersReady` is still 0.
    if (it.posesPerFrame < 1 || it.posesPerFrame > int{GVS_MAX_POSES} ||
        it.derivedTransformStep <= 0 || it.derivedTransformStep > highest_slice)
        return false;
    it.galdrinControl = option.galdrinControl;
    GVSSetupParameters(it, static_cast<int>(option.inWidth), static_cast<int>(option.inHeight),
                       static_cast<int>(option.outWidth), static_cast<int>(option.outHeight));
    it.parametersReady = 1;
    return true;
}

// Takes an even number of rows away, so that both edges lose the same. From 1621 to 1080 the
// difference 541 becomes 540, which leaves 1081 rows; GVSSetupParameters cuts 270 at each edge to
// match.
int GVSEffectiveHeight(int inHeight, int outHeight) {
    return inHeight - ((inHeight - outHeight) & ~1);
}

void GVSSetupParameters(_sGVSStorageCore& it, int inWidth, int inHeight, int outWidth,
                        int outHeight) {
    it.inWidth = inWidth;
    it.inHeight = inHeight;
    it.camera.centerX = (inWidth - 1) / 2.0;
    it.camera.centerY = (inHeight - 1) / 2.0;
    it.overscanWidth = it.overscan[0] = (inWidth - outWidth) >> 1;
    it.overscanHeight = it.overscan[1] = (inHeight - outHeight) >> 1;
    it.effectiveWidth = inWidth - 2 * it.overscanWidth;
    it.effectiveHeight = GVSEffectiveHeight(inHeight, outHeight);
    const int step = it.derivedTransformStep;
    // Rounds up, so a last slice that is only partly filled counts: 1080 rows in steps of 32 make
    // 34. The lower bound of 0 keeps a negative height from becoming a huge unsigned count.
    it.derivedTransformCount = static_cast<std::uint32_t>(
        step > 0 ? (std::max(it.effectiveHeight, 0) + step - 1) / step : 0);
    it.panNormalizer =
        static_cast<float>(std::max(it.overscanWidth, it.overscanHeight)) * 0.5f / 10;
}

void GVSGetPicIn(const _sGVSMetaIn& from, _sGVSPicInData& to) {
    to.inWidth = from.inWidth, to.inHeight = from.inHeight;
    to.marginX = from.marginX, to.marginY = from.marginY;
    to.digitalZoomFactor = from.digitalZoomFactor;
    to.exposureTime = from.exposureTime;
    to.readoutTime = from.readoutTime / 1e6;
    // Needs `readoutTime` in seconds, so it comes after the line above. Rows cropped off the top
    // delay the first row that is used: 270 of 1620 rows at a readout of 12 ms add 2 ms.
    to.frameTime = from.frameTime + from.extraOffset / 1e9 +
                   to.readoutTime * from.yCropOffset / from.cropHeightScaler;
    to.acclerationZ = from.acclerationZ;

    to.focusPosition = to.focusPositionRaw = static_cast<std::int32_t>(from.focusPosition);
    // Gravity pulls on the lens along the optical axis, so the focal length is looked up for a
    // corrected position. With a position of 100, a Z of -1 and a factor of 4 that is 104.
    const auto level =
        arch::saturate<std::uint8_t>(static_cast<float>(from.focusPosition) -
                                     from.acclerationZ * from.lens.gravityFactor + 0.5f);
    // `cropHeight` must not be 0. If 1620 of 3240 raw rows are used, the ratio is 2 and the focal
    // length in pixels doubles.
    to.cropRatio = static_cast<float>(from.rawHeight) / static_cast<float>(from.cropHeight);
    to.focalLength = focal_length(from.lens, level) * to.cropRatio;

    // The counts aren't checked here; the caller keeps them within the arrays.
    to.gyroSampleCount = static_cast<std::int32_t>(from.gyroSampleCount);
    std::copy_n(from.gyroSample, from.gyroSampleCount, to.gyroSample);
    to.hallSampleCount = from.hallSampleCount;
    std::copy_n(from.hallSample, from.hallSampleCount, to.hallSample);
}

// --- the lens ------------------------------------------------------------------------------------

void GVSAddRawHallDataIntoRing(_sGVSStorageCore& it, const _sGVSPicInData& picIn) {
    // Each sample moves the baseline by 0.6 % of the way, so it follows slow drift and hardly
    // notices a shake.
    constexpr double kept = 0.994;
    constexpr double forgotten = 1; ///< seconds, as far as a place is looked for
    for (const sHallSample& sample : std::span(picIn.hallSample).first(picIn.hallSampleCount)) {
        const std::uint32_t slot = it.hallWriteIndex;
        it.hallWriteIndex = (slot + 1) % GVS_HISTORY;
        // GVSUpdateCaptureTimes adds the same delay to the frame's times, so both can be compared.
        it.hallTime[slot] = sample.time + sample_delay;
        const double last = it.hallTime[(slot + GVS_HISTORY - 1) % GVS_HISTORY];
        // The exchange stands first so that the flag is cleared whenever a sample comes. After a
        // gap of over a second the old baseline says nothing about the lens, and the sample
        // becomes the new one.
        if (std::exchange(it.resetBaseline, 0) || it.hallTime[slot] - last > forgotten) {
            it.baselineX = sample.position.x, it.baselineY = sample.position.y;
            it.restingX = it.restingY = 0;
        }
        // Only what the lens drifts by from now on may be left out, or the picture would hop.
        if (it.absolutePosition) it.restingX = it.baselineX, it.restingY = it.baselineY;
        // While `absolutePosition` is set both terms are equal and the raw place is stored. Once
        // it is cleared, the resting place stays where it was, and only what the baseline has
        // moved since is taken off.
        const _sPosition drift = {it.baselineX - it.restingX, it.baselineY - it.restingY};
        it.hallPosition[slot] = sample.position - drift;
        const auto follow = [](float& baseline, float value) {
            baseline = static_cast<float>((1 - kept) * value + kept * baseline);
        };
        follow(it.baselineX, sample.position.x);
        follow(it.baselineY, sample.position.y);
    }
}

_sPosition GVSComputeLensMovementForTimeStamp(const _sGVSStorageCore& it, double time) {
    const auto found = find(it.hallTime, time, 0.002);
    if (!found) return {};
    const _sPosition a = it.hallPosition[found->earlier], b = it.hallPosition[found->later];
    const float part = found->part;
    return {(1 - part) * a.x + part * b.x, (1 - part) * a.y + part * b.y};
}

// --- the frame -----------------------------------------------------------------------------------

_sQuaternion GVSComputeQuaternionForTimeStamp(_sGVSStorageCore& it, double time) {
    const auto found = find(it.motionTime, time, 0.011);
    it.found = found.has_value();
    if (!found) return {1, 0, 0, 0};
    const _sQuaternion &a = it.motionAttitude[found->earlier], &b = it.motionAttitude[found->later];
    return found->part == 0 ? a : GVSInterpolateQuaternionsByAngle(&a, &b, found->part, 0);
}

namespace {

/// The shift of each slice's first row. Answers how many there are.
std::size_t lens_shifts_find(_sGVSStorageCore& it, const _sGVSPicInData& picIn) {
    if (it.posesPerFrame == 1) {
        it.lensShift[0] = GVSComputeLensMovementForTimeStamp(it, picIn.captureCenterTime);
        return 1;
    }
    std::size_t count = 0;
    // Walks the same rows as the slices, each at its own time in the readout. The cap on the count
    // protects `lensShift`.
    for (int row = it.overscanHeight;
         row < it.inHeight - it.overscanHeight && count < GVS_MAX_SLICES;
         row += it.derivedTransformStep)
        it.lensShift[count++] = GVSComputeLensMovementForTimeStamp(
            it, picIn.captureStartTime + picIn.readoutTime * row / (it.inHeight - 1));
    return count;
}

} // namespace

void GVSUpdateCaptureTimes(_sGVSStorageCore& it, _sGVSPicInData& picIn) {
    // This is the middle of the first row's exposure, on the clock of the delayed samples. With an
    // exposure of 10 ms and no offset it lies 3 - 5 = -2 ms from `frameTime`.
    const double start =
        picIn.frameTime + sample_delay - picIn.exposureTime / 2 + it.captureTimeOffset;
    const double centre = start + picIn.readoutTime / 2;
    picIn.captureStartTime = start;
    picIn.captureCenterTime = centre;
    const int poses = it.posesPerFrame;
    // The poses spread from the first row to the last: three of them lie at 0, 1/2 and 1 of the
    // readout. A single pose would divide by 0, so it takes the centre's attitude below.
    for (int i = 0; poses > 1 && i < poses; ++i)
        picIn.captureAttitude[i] =
            GVSComputeQuaternionForTimeStamp(it, start + i * picIn.readoutTime / (poses - 1));
    // Looked up last on purpose: each lookup overwrites `found`, and GVSProcessOneFrame decides by
    // the value for the frame's centre. The centre's attitude goes in the slot after the poses.
    picIn.captureAttitude[poses] = GVSComputeQuaternionForTimeStamp(it, centre);
    if (poses == 1) picIn.captureAttitude[0] = picIn.captureAttitude[1];
    if (!it.galdrinControl) return;

    const std::size_t count = lens_shifts_find(it, picIn);
    const std::span shifts = std::span(it.lensShift).first(count);
    // The first frame's mean stays the reference for the whole stream. GVSProcessOneFrame clears
    // `firstFrame` only after this call.
    if (it.firstFrame && count != 0) {
        _sPosition sum = {};
        for (const _sPosition& shift : shifts)
            sum.x += shift.x, sum.y += shift.y;
        it.meanShiftX = sum.x / static_cast<float>(count);
        it.meanShiftY = sum.y / static_cast<float>(count);
    }
    for (_sPosition& shift : shifts)
        shift = shift - _sPosition{it.meanShiftX, it.meanShiftY};
    // Picks the slice shift nearest below each pose's place. With 34 slices and three poses these
    // are 0, 16 and 33.
    const auto last = static_cast<std::size_t>(poses - 1);
    for (std::size_t i = 0; i <= last && count != 0; ++i)
        picIn.poseLensShift[i] = shifts[last != 0 ? (count - 1) * i / last : 0];
}
