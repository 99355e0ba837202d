#include "alwayson/motion/elevation/VQElevationGain.h"

#include "arch/saturate.h"

#include <utility>

std::uint32_t VQElevationGain::gain() const { return arch::saturate<std::uint32_t>(fGain * 100); }

void VQElevationGain::update(float elevation, std::uint32_t steps, std::uint64_t time) {
    if (!fPrevious) {
        fPrevious = fBaseline = fPeak = fStepElevation = fStepBaseline = elevation;
        fSteps = steps;
    }
    fBaseline += (elevation - fBaseline) * 0.006871376f;
    followClimb(elevation, time);
    followWalk(elevation, steps);
    const bool has_rate = fClimb == Climb::ascending && time > fClimbStartTime;
    fClimbRate = has_rate ? arch::saturate<std::uint32_t>((elevation - fClimbStart) * 100 /
                                                          vq::seconds_in(time - fClimbStartTime))
                          : 0;
    addGain(elevation, time);
    fPrevious = elevation;
}

void VQElevationGain::followClimb(float elevation, std::uint64_t time) {
    constexpr float least_rise = 0.02f; // less is the barometer's noise
    const bool rises = elevation > *fPrevious + least_rise;
    fWithoutRise = rises ? 0 : fWithoutRise + 1;
    switch (fClimb) {
    case Climb::idle:
        if (rises)
            fClimb = Climb::candidate;
        else
            rebase(elevation);
        return;
    case Climb::candidate:
        if (rises) {
            fClimb = Climb::ascending;
            fPeak = fClimbStart = elevation;
            fClimbStartTime = time;
        } else if (fWithoutRise > 2) {
            fClimb = Climb::idle;
            if (elevation < fPeak - 1) rebase(elevation);
        }
        return;
    case Climb::ascending:
        if (rises)
            fPeak = elevation;
        else
            fClimb = Climb::candidate;
        return;
    }
}

void VQElevationGain::followWalk(float elevation, std::uint32_t steps) {
    if (std::exchange(fSteps, steps) == steps) {
        if (++fIdle > 1) fWalking = false;
        return;
    }
    // What has risen between two walks wasn't climbed.
    if (!std::exchange(fWalking, true) &&
        (elevation < fStepElevation || elevation > fStepElevation + sure_rise ||
         std::fabs(fBaseline - fStepBaseline) > sure_rise))
        rebase(elevation);
    fIdle = 0;
    fStepElevation = elevation;
    fStepBaseline = fBaseline;
}

void VQElevationGain::addGain(float elevation, std::uint64_t time) {
    const float rise = elevation - fBaseline;
    if (fClimb == Climb::ascending) {
        if (fWalking && rise > sure_rise) {
            fGain += rise + std::exchange(fPending, 0);
            fClimbStart = fBaseline = elevation;
            fClimbStartTime = time;
            fArmed = true;
        }
    } else if (fArmed && rise > 1) {
        if (fWalking || std::fabs(elevation - fStepElevation) <= sure_rise)
            fPending += rise, fBaseline = elevation;
        else
            rebase(elevation);
    }
    fPendingAge = fPending > 0 ? fPendingAge + 1 : 0;
    if (fPending > sure_rise || fPendingAge > 10) fGain += std::exchange(fPending, 0);
}
