/*
 * Derives the orientation from where gravity points in the mean of the last five accelerometer
 * samples. For each sample addAccel first lets checkRotation cancel a doubtful turn, then isStable
 * says whether the window can be used, decide names a candidate, and settle may end the turn. This
 * order matters, since isStable sets the fUnsteady and fDynamic that decide reads. The turn's
 * state comes from the gyroscope's side and makes the tests looser or stricter. Only a changed
 * orientation is reported.
 */
#include "alwayson/motion/orientation/VQOrientationDetector.h"

#include "alwayson/motion/core/log.h"

#include <cfloat>
#include <utility>

float VQOrientationDetector::accelVariance() const {
    // Until the window is full the variance counts as huge, so the tests for stillness fail and
    // isInMotion is true.
    return fAccelWindow.full() ? largest_magnitude(fAccelWindow.variance()) : FLT_MAX;
}

bool VQOrientationDetector::addAccel(VQVector sample, std::uint64_t time) {
    ++fAccelCount;
    // The difference is unsigned, so a sample older than the last one gives a huge gap and is
    // caught too. A last time of 0 marks a fresh start, after which the window has to fill again.
    if (const std::uint64_t before = std::exchange(fLastAccelTime, time);
        before != 0 && time - before > 80'000) {
        VQ_log("[Orientation] Accelerometer gap or out of order! seq %u, deltaInterval=%llu",
               fAccelCount, time - before);
        fAccelWindow.clear();
        fLastAccelTime = 0;
        return false;
    }
    fAccelWindow.push(sample);
    const VQVector mean = fAccelWindow.mean();
    const Felt felt{mean, accelVariance(), std::fabs(dot(mean, mean) - 1)};
    if (fFollowing) checkRotation(felt);

    Orientation candidate = Orientation::none;
    if (isStable(felt)) {
        candidate = decide(felt, time);
        if (!fUnsteady) settle(felt, candidate);
    }
    // Without a candidate the old orientation stands. Only the very first decision may be `none`,
    // which replaces `undetermined`.
    if (candidate != Orientation::none)
        fSidewaysCount = 0;
    else if (fOrientation != Orientation::undetermined)
        return false;
    if (candidate == fOrientation) return false;

    VQ_log("[Orientation] Notify from, %u -> %u ", fOrientation, candidate);
    fOrientation = candidate;
    fThreshold = base_threshold;
    // Leans on the order of the enumerators: what comes before face_up, except none, is on edge.
    fWasOnEdge = candidate != Orientation::none && candidate < Orientation::face_up;
    fDynamic = false;
    endRotation();
    return true;
}

/// Ends a turn about z that the accelerometer doesn't bear out.
void VQOrientationDetector::checkRotation(const Felt& felt) {
    const float flatness = std::fabs(felt.mean.z);
    if (!rotationAroundZ) {
        // Two limits keep the flag from flickering: at a flatness of 0.87 it stays as it was.
        // Strong motion leaves it alone.
        if (felt.variance < fMotionVariance) fWasOnEdge = flatness < (fWasOnEdge ? 0.9f : 0.85f);
        return;
    }
    const bool is_shaken = felt.variance > 3.5f * fMotionVariance ||
                           felt.excess > (std::fabs(fRotationAngle) > 80 ? 0.4f : 0.3f);
    const bool is_clear = !fRotationWindow.empty() && fRotationWindow.newest().lead >= 90;
    // A clear lead of z in the newest gyroscope window excuses shaking, but not a device lying
    // almost flat. After a cancelled turn, fFastRotation keeps isStable from taking the window as
    // steady.
    if (flatness > 0.925f || (is_shaken && !is_clear)) {
        VQ_log("[Orientation] Nixed rotationAroundZ state.");
        rotationAroundZ = false;
        fFastRotation = true;
        --fRotationCount;
        fRotationAngle *= 0.8f;
    }
    if (std::fabs(newestRateZ()) > 30 && flatness < 0.9f) {
        fDynamic = false;
        fThreshold = base_threshold;
    }
}

/// A device that is never calm still gets a decision after a few samples of mild motion.
bool VQOrientationDetector::isStable(const Felt& felt) {
    // Without the gyroscope the limits are wider: 0.225 for a calm excess and 0.018 for the
    // variance, in place of 0.15 and 0.008.
    const float scale = fFollowing ? 1 : 1.5f, variance_scale = scale * scale;
    const bool is_calm = rotationAroundZ || (felt.excess < 0.15f * scale &&
                                             felt.variance < fStillVariance * variance_scale);
    const bool is_upright = std::fabs(felt.mean.z) < 0.95f &&
                            std::max(std::fabs(felt.mean.x), std::fabs(felt.mean.y)) > 0.45f;
    const bool is_wild =
        !is_calm && (felt.excess >= 0.3f * scale ||
                     felt.variance >= (is_upright ? 4 : 1) * fMotionVariance * variance_scale);

    fUnsteady = !fAccelWindow.full() || !is_calm || fFastRotation;
    if (!fUnsteady) {
        fUnstableCount = 0;
        return true;
    }
    // Mild motion adds 1 and the bonus 2, so a decision comes with the fourth mild sample, or with
    // the second if the first earned the bonus. Wild motion without the bonus starts the count
    // again.
    if (fAccelWindow.full() && !is_calm && !is_wild && !fFastRotation) ++fUnstableCount;
    if (earnsRotationBonus(felt))
        fUnstableCount += 2;
    else if (is_wild)
        fUnstableCount = 0;
    fDynamic = true;
    return fUnstableCount >= 4;
}

/// The device is shaken, but hardly turned.
bool VQOrientationDetector::earnsRotationBonus(const Felt& felt) const {
    if (!fFollowing || !fGyroWindow.full() || !fGyroMeanHistory.full() || fUnstableCount > 3 ||
        felt.excess >= 0.45f || felt.variance >= 4 * fMotionVariance)
        return false;
    const float variance = largest_magnitude(fGyroMeanHistory.variance());
    // The steadier the turning rate, the more of it is allowed: a mean of up to 60 when the
    // variance is below 800, otherwise 30.
    return variance < 2000 &&
           largest_magnitude(fGyroMeanHistory.mean()) < (variance < 800 ? 60 : 30) &&
           !(fFastRotation && largest_magnitude(fGyroWindow.newest()) >= 175);
}

vq::Orientation VQOrientationDetector::decide(const Felt& felt, std::uint64_t time) {
    const auto [x, y, z] = felt.mean;
    const bool is_tablet = fFormFactor > 1;
    float threshold = 0.5f, margin = 0.4f;
    if (is_tablet) {
        const float wanted = fDynamic ? 0.5f : base_threshold;
        // Rises at once but falls by halves: from 0.5 towards 0.45 it goes to 0.475, then 0.4625.
        threshold = fThreshold = std::max(wanted, (fThreshold + wanted) / 2);
        margin = 0.35f;
    }
    // A small share on the other axis doesn't count against the larger one.
    const bool along_y = std::fabs(y) > std::fabs(x);
    const float larger = std::fabs(along_y ? y : x);
    float smaller = std::fabs(along_y ? x : y);
    const bool is_turning = rotationAroundZ && !fUnsteady;
    // During a turn more may be ignored: y = -0.7 and x = 0.45 differ by only 0.25, short of the
    // margin of 0.4, but with x taken as 0 the result is minus_y.
    const bool is_suppressed =
        is_turning ? smaller < 0.5f && -z < 0.85f : smaller <= 0.15f && -z <= 0.8f;
    if (is_suppressed) smaller = 0;
    if (is_suppressed && is_turning) threshold = 0.5f, margin = 0.4f;

    if (along_y) {
        fMagicAngleSince.reset();
        const float reluctance = !is_suppressed && is_tablet && y >= 0 ? 0.15f : 0; // upside down
        if (larger > threshold + reluctance && larger - smaller > margin + reluctance)
            return y < 0 ? Orientation::minus_y : Orientation::plus_y;
    } else if (isMagicAngle(felt, smaller, time)) {
        return Orientation::plus_x;
    } else if (larger > threshold && larger - smaller > margin &&
               (is_tablet || (larger - threshold > 0.15f && fSidewaysCount++ >= 6))) {
        // Other devices than tablets need a share above 0.65 on seven samples. These needn't be
        // consecutive, as the count only goes back to 0 when some candidate is found.
        return x < 0 ? Orientation::minus_x : Orientation::plus_x;
    }
    if (fFollowing && rotationAroundZ && std::fabs(newestRateZ()) > 60) return Orientation::none;
    // z has to exceed the larger edge axis by more than 0.4: 0.9 against 0.43 is flat, 0.85
    // against 0.5 is undecided.
    if (std::fabs(z) <= 0.5f || std::fabs(z) - larger <= 0.4f) return Orientation::none;
    return z < 0 ? Orientation::face_up : Orientation::face_down;
}

/// The slight slope at which a folded cover props the device up for typing.
bool VQOrientationDetector::isMagicAngle(const Felt& felt, float ay, std::uint64_t time) {
    struct Slope {
        std::uint8_t formFactor;
        bool keyboard;
        float x, tolerance;
    };
    static constexpr Slope slopes[] = {{11, false, 0.199f, 0.057f},
                                       {7, false, 0.2075f, 0.0535f},
                                       {14, false, 0.232f, 0.045f},
                                       {15, false, 0.22f, 0.055f}};
    const auto fits = [&](const Slope& slope) {
        return slope.formFactor == fFormFactor && slope.keyboard == fKeyboard &&
               std::fabs(felt.mean.x - slope.x) <= slope.tolerance;
    };
    // The device has to lie nearly flat, face up, with a variance below 0.0002. Any miss restarts
    // the wait of 0.4 s, which is needed to enter plus_x but not to stay in it.
    if (!fSeenCover || ay >= 0.05f || std::fabs(felt.mean.z + 1) >= 0.1f || fDynamic ||
        felt.variance >= 0.025f * fStillVariance || std::ranges::none_of(slopes, fits)) {
        fMagicAngleSince.reset();
        return false;
    }
    if (!fMagicAngleSince) fMagicAngleSince = time;
    if (fOrientation == Orientation::plus_x) return true;
    if (time - *fMagicAngleSince <= 400'000) return false;
    VQ_log("[Orientation] detectedMagicAngle.");
    return true;
}

void VQOrientationDetector::settle(const Felt& felt, Orientation candidate) {
    fDynamic = false;
    // After two or more counted rotations, calm alone doesn't end the turn while the candidate
    // differs from the current orientation; addAccel ends it when it takes over the new one.
    if (fFollowing && felt.variance < fStillVariance &&
        (fRotationCount < 2 || candidate == fOrientation) &&
        (std::fabs(felt.mean.z) > 0.85f || largest_magnitude(fGyroMeanHistory.mean()) < 30))
        endRotation();
}
