/*
 * Estimates the disturbance on the lens and takes it off the drive. The measured position goes
 * through inverse models to the drive it would have needed, the drive really given is subtracted,
 * and the low-passed difference is the disturbance. Design has to set the filters up before Step
 * is used; Reset clears their memories and the past drives.
 */
#include "camera/drivers/OIS/DisturbanceObserver.h"

#include "camera/drivers/OIS/axis_matrices.h"
#include "camera/drivers/OIS/lens_resonance.h"

#include <algorithm>
#include <utility>

sBicubePoles DisturbanceObserver::Design(const sNVMUpdateParams& module, const OisParameterSet& set,
                                         const OisBand& band) {
    using ois::period;
    const OisObserverConfig& config = set.observer;
    ois::LensResonance lens = ois::resonance(module, band);
    if (module.viscoOrder != 0 && ois::uses_gel_resonance(module))
        lens = {module.viscoResFreqHz, module.viscoResFreqQ};

    // driven_ keeps two past drives, so a longer delay is cut to 2.
    delay_ = std::min(config.delay, 2u);
    gel_.Design(ois::gel_terms(config.gels, module), {module.viscoRho1, module.viscoRho2},
                {module.viscoTau1, module.viscoTau2}, period);
    // Has to be designed before the looped inverse, which takes in its k and a.
    GetFirstOrderLPFTustinFilterCoeffs(config.cutOff, config.gain, period, &lowPass_);

    sBiquadPoles plant;
    GetPlantRootsZOH(lens.hertz, lens.quality, period, &plant);
    GetInvQuadFilterCoeffs(plant, &inverse_);
    const auto& [used, gain, highPass, _] = set.innerLoop;
    loop_ = {};
    if (used != 0) GetInvILLeadFilterCoeffs(gain, -highPass, 0.0002f, period, &loop_);
    sBicubePoles looped;
    GetPlantRootsWithInnerLoop(lens.hertz, lens.quality, highPass, gain, period, &looped);
    // Alone the inverse would swing for ever at half the sample rate, where the lens doesn't
    // answer. The low pass shuts that out, so both are one filter.
    GetInvCubicFilterCoeffs({looped.gain / lowPass_.k, looped.zero1, 0, lowPass_.a, looped.pole1,
                             looped.pole2, looped.pole3},
                            &loopedInverse_);
    isLooped_ = used != 0 && !config.separatesLoop;
    isReady_ = true;
    return looped;
}

float DisturbanceObserver::Step(float moved, float drive) {
    // With a delay of 2 this is driven_[1], the drive of two steps ago. It has to be read before
    // the shift at the end.
    const float given = delay_ == 0 ? drive : driven_[delay_ - 1];
    float needed = gel_.Step(moved), disturbance = 0;
    // loopedInverse_ already contains the low pass, so its output is added past the filter below.
    if (isLooped_)
        disturbance = CalculateBicubeFilter(moved, &loopedInverse_);
    else
        needed += CalculateLeadFilter(moved, &loop_) + CalculateBiquadFilter(moved, &inverse_);
    disturbance += CalculateLpf1Tustin(needed - given, &lowPass_);
    driven_[1] = std::exchange(driven_[0], drive);
    return drive - disturbance;
}

void DisturbanceObserver::Reset() {
    ResetBiquadFilter(&inverse_);
    ResetBicubeFilter(&loopedInverse_);
    ResetLeadFilter(&loop_);
    gel_.Reset();
    ResetDOBLPFFilter(&lowPass_);
    std::ranges::fill(driven_, 0.0f);
}
