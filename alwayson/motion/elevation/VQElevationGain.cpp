/*
 * Tells climbing on foot from drifting pressure by combining two small state machines, one for the
 * rise and one for the steps. Each pass moves the baseline, updates both and then lets addGain()
 * judge the height above the baseline. The order matters, as each step uses what the ones before
 * it have set.
 */
#include "alwayson/motion/elevation/VQElevationGain.h"

#include "arch/saturate.h"

#include <utility>

std::uint32_t VQElevationGain::gain() const { return arch::saturate<std::uint32_t>(fGain * 100); }

void VQElevationGain::update(float elevation, std::uint32_t steps) {
    if (!fPrevious) {
        fPrevious = fBaseline = fPeak = fStepElevation = fStepBaseline = elevation;
        fSteps = steps;
    }
    // Closes about 0.7 % of the gap in each pass: 2 m above the baseline, it moves up by 1.4 cm.
    fBaseline += (elevation - fBaseline) * 0.006871376f;
    followClimb(elevation);
    followWalk(elevation, steps);
    addGain(elevation);
    fPrevious = elevation;
}

void VQElevationGain::followClimb(float elevation) {
    const bool rises = elevation > *fPrevious;
    // Two rising passes lead from idle to ascending; the third in a row without a rise leads from
    // candidate back to idle.
    fWithoutRise = rises ? 0 : fWithoutRise + 1;
    switch (fClimb) {
    case Climb::idle:
        if (rises) fClimb = Climb::candidate;
        if (!rises || elevation < fPeak - 1) rebase(elevation);
        return;
    case Climb::candidate:
        if (rises) {
            fClimb = Climb::ascending;
            fPeak = elevation;
        } else if (fWithoutRise > 2) {
            fClimb = Climb::idle;
            if (elevation < fPeak - 1) rebase(elevation);
        }
        return;
    case Climb::ascending:
        if (elevation < *fPrevious)
            fClimb = Climb::candidate;
        else // a landing is part of the stairs
            fPeak = elevation, fWithoutRise = 0;
        return;
    }
}

void VQElevationGain::followWalk(float elevation, std::uint32_t steps) {
    if (std::exchange(fSteps, steps) == steps) {
        // One pass without new steps is forgiven, the second ends the walk.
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

void VQElevationGain::addGain(float elevation) {
    const float rise = elevation - fBaseline;
    if (fClimb == Climb::ascending) {
        if (fWalking && rise > sure_rise) {
            fGain += rise + std::exchange(fPending, 0);
            fBaseline = elevation;
            fArmed = true;
        }
    } else if (fArmed && rise > 1) {
        if (fWalking || std::fabs(elevation - fStepElevation) <= sure_rise)
            fPending += rise, fBaseline = elevation;
        else
            rebase(elevation);
    }
    fPendingAge = fPending > 0 ? fPendingAge + 1 : 0;
    // A remainder of 1.4 m waits until it grows past 2 m, a sure rise takes it along, or its
    // eleventh pass comes.
    if (fPending > sure_rise || fPendingAge > 10) fGain += std::exchange(fPending, 0);
}
