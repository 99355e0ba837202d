// The gyroscope's side of the orientation: recognising a deliberate turn about the screen's axis.
// Rates are degrees a second.

#include "alwayson/motion/core/log.h"
#include "alwayson/motion/orientation/VQOrientationDetector.h"

#include <utility>

void VQOrientationDetector::stopFollowing() {
    if (!std::exchange(fFollowing, false)) return;
    endRotation();
    fGyroWindow.clear();
    fGyroMeanHistory.clear();
    rotationAroundZ = fFastRotation = false;
}

// Drops the evidence gathered so far but leaves fRotating set, so the next sample goes on with the
// same turn.
void VQOrientationDetector::restartRotation() {
    fRotationWindow.clear();
    fRotationHits = fRotationCount = 0;
    fRotationAngle = 0;
}

void VQOrientationDetector::addGyro(VQVector rate, std::uint64_t time) {
    ++fGyroCount;
    if (!fFollowing) return;
    // The subtraction is unsigned, so a sample older than the last one wraps to a huge difference
    // and is treated like a gap. The 0 stored below lets the next sample in whatever its time.
    if (const std::uint64_t before = std::exchange(fLastGyroTime, time);
        before != 0 && time - before > 125'000) {
        VQ_trace(1024);
        VQ_log("[Orientation] Gyro gap or out of order! seq %u, deltaInterval=%llu", fGyroCount,
               time - before);
        fGyroWindow.clear();
        fGyroMeanHistory.clear();
        fLastGyroTime = 0;
        return;
    }
    fGyroWindow.push(rate);
    const VQVector mean = fGyroWindow.mean();
    fGyroMeanHistory.push(mean);

    const float other = std::max(std::fabs(mean.x), std::fabs(mean.y));
    // A turn begins from the edge when z clearly leads. With other at 10 the bound is 1.25 * 40 =
    // 50, so a mean of 40 and a rate of 80 start it: they average 60, and 80 is above 75.
    if (!fRotating && fWasOnEdge && other < 90 &&
        std::fabs(mean.z + rate.z) / 2 > 1.25f * (other + 30) &&
        (std::fabs(mean.z) > 45 || std::fabs(rate.z) > 75)) {
        fRotating = true;
        ++fRotationCount;
        fRotationAngle = 0;
        fRotationHits = 0;
    }
    rotationAroundZ = fFastRotation = false;
    if (fRotating) {
        fRotationWindow.push({mean.z, std::fabs(mean.z) - other, other});
        followRotation(rate.z);
    }
    // Returning here keeps the flag that followRotation() has set from being overwritten below.
    if (fFastRotation) return; // it has swung back

    const float fastest = largest_magnitude(rate);
    fFastRotation = fastest > 60;
    if (fastest <= 195) return;
    fUnstableCount = std::max(fUnstableCount - 1, 0);
    VQ_log_detail("SENSOR,[Orientation],Rotating! Current max gyro rate %.3f", fastest);
}

void VQOrientationDetector::followRotation(float rate) {
    // Adds degrees at 20 samples a second: a rate of 90 adds 4.5.
    fRotationAngle += rate / 20;
    const VQVector felt = fAccelWindow.mean();
    const float excess = dot(felt, felt) - 1, angle = std::fabs(fRotationAngle);
    if (std::fabs(excess) < 0.3f && std::fabs(felt.z) > 0.9f) return endRotation(); // it lies flat

    // Positive when the rate opposes the usual direction. With usual at 50 and a rate of -5 it is
    // 5, which ends the turn at angles up to 75 degrees; beyond that it takes 15.
    const float usual = fRotationWindow.mean().z, backwards = usual < 0 ? rate : -rate;
    if (std::fabs(usual) > 30 && backwards >= (angle > 75 ? 15 : 2)) {
        endRotation();
        fFastRotation = true;
        return VQ_log("[Orientation] Transient!");
    }
    // isTransient() changes the rotation's state and reads the sample before this one, hence the
    // tests in front of it.
    if (angle <= 65 && fGyroWindow.size() >= 2 && isTransient(rate)) return;
    rotationAroundZ = isRotationAroundZ(rate, excess);
}

/// Early in a turn, reversing or braking hard speaks against it.
bool VQOrientationDetector::isTransient(float rate) {
    const float before = fGyroWindow.newest(1).z;
    if (before * rate < 0) {
        endRotation();
        VQ_log("[Orientation] Likely transient.");
        return true;
    }
    const float braking = std::fabs(before) - std::fabs(rate) - (fRotationAngle > 45 ? 5 : 0);
    if (braking <= 15) return false;
    // With a count of 3 and braking of 35, the count drops to 1 and the angle loses a fifth.
    if (fRotationCount > 0 && --fRotationCount >= 1 && braking > 30) {
        --fRotationCount;
        fRotationAngle *= 0.8f;
    }
    // The fourth such sample restarts the evidence, as does a single one above 50.
    if (fRotationHits++ >= 3 || braking > 50) restartRotation();
    return true;
}

bool VQOrientationDetector::isRotationAroundZ(float rate, float excess) {
    const Turning mean = fRotationWindow.mean(), newest = fRotationWindow.newest();
    if (mean.other >= 90) return false;
    const float lead = 0.6f * mean.lead + 0.4f * newest.lead;
    const bool is_clear = lead - mean.other > 60 || newest.lead > 135 ||
                          (fRotationWindow.variance().other < 400 && lead > 1.05f * mean.other);
    const bool is_brisk = std::fabs(rate + newest.z) / 2 > 150 ||
                          (fRotationWindow.size() > 1 && std::fabs(mean.z) > 45);
    if (excess <= -0.85f || excess >= 0.25f || !is_clear || !is_brisk) return false;

    ++fRotationCount;
    const float angle = std::fabs(fRotationAngle), pull = std::fabs(excess);
    if (angle > 65) return std::fabs(rate) <= (angle > 100 ? 225 : 255);
    // The further the felt acceleration is from 1, the more angle is needed: an excess of -0.2
    // asks for more than 40 degrees.
    const float needed = pull > 0.3f ? 50 : pull > 0.1f ? 40 : 35;
    return angle > needed && fRotationCount > 3 && fRotationWindow.size() > 3;
}
