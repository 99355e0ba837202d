/*
 * Computes the drive that moves the lens along a smoothed target. Design turns the module's
 * measurements into the shares of speed and acceleration, the gel's terms and the smoothing
 * filters. After that, each sample calls Smooth, which leaves place, speed and acceleration
 * behind, and then Drive, which weighs them. TemperatureChanged recomputes lens and gel between
 * samples, if the set asks for it.
 */
#include "camera/drivers/OIS/TargetFeedForward.h"

#include "camera/drivers/OIS/axis_matrices.h"
#include "camera/drivers/OIS/lens_resonance.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

constexpr float sample_rate = 1000;

// Lowest power first, by Horner's scheme: {0, 2, 3} at 10 gives (3 * 10 + 2) * 10 + 0 = 320.
template <std::size_t N>
double polynomial(const float (&c)[N], double x) {
    double sum = 0;
    for (std::size_t i = N; i > 0; --i)
        sum = sum * x + c[i - 1];
    return sum;
}

} // namespace

void TargetFeedForward::Design(const sNVMUpdateParams& module, const OisParameterSet& set,
                               const OisBand& band) {
    // Only the address is kept, so the set must outlive this object; from here on IsReady() is
    // true.
    config_ = &set.feedForward;
    ois::LensResonance lens = ois::resonance(module, band);
    if (ois::uses_gel_resonance(module)) lens = {module.viscoResFreqHz, module.viscoResFreqQ};
    const double omega = 2 * std::numbers::pi * lens.hertz, zeta = 0.5 / lens.quality;

    loop_ = {};
    if (set.innerLoop.used != 0 && config_->innerLoop)
        GetInvILLeadFilterCoeffs(set.innerLoop.gain, -set.innerLoop.highPass, 0.0002f, ois::period,
                                 &loop_);
    // Has to come before Rebase, which reads the designed terms as the measured ones.
    gel_.Design(ois::gel_terms(config_->gels, module), {module.viscoRho1, module.viscoRho2},
                {module.viscoTau1, module.viscoTau2}, ois::period);
    followsTemperature_ = config_->followsTemperature;
    if (followsTemperature_)
        Rebase(module, omega, zeta);
    else
        Resonance(omega, zeta);
    for (unsigned i = 0; i < 2; ++i)
        CopyBiquadCoeffsFromTFNumDen(config_->smoothing[i].numerator,
                                     config_->smoothing[i].denominator, &smoothing_[i]);
}

// A lens with resonance omega and damping zeta needs x + 2 zeta / omega * x' + x'' / omega² as its
// drive. For omega 411.227 and zeta 0.151073 the shares are about 0.000735 and 0.00000591.
void TargetFeedForward::Resonance(double omega, double zeta) {
    speedShare_ = static_cast<float>(2 * zeta / omega);
    accelerationShare_ = static_cast<float>(1 / (omega * omega));
}

// --- temperature ---------------------------------------------------------------------------------

/// The model then has the module's own values at the temperature of their measurement.
void TargetFeedForward::Rebase(const sNVMUpdateParams& module, double omega, double zeta) {
    temperature_ = config_->temperature;
    OisTemperatureModel& it = temperature_;
    // Without a usable temperature the measurement counts as taken at the reference, so rise is 0.
    const bool isMeasured =
        module.viscoOrder != 0 && module.viscoTemp > 0 && std::isfinite(module.viscoTemp);
    lastTemperature_ = isMeasured ? module.viscoTemp : it.reference;
    const double rise = lastTemperature_ - it.reference;
    // Puts the gap between measurement and model into the constant term, which must come in as 0.
    // With omega 411.227 at 30 °C, the model gives 402.022 at 40 °C; if 410 was measured there,
    // slope[0] becomes 7.978.
    const auto rebase = [&](auto& slope, float at, double measured) {
        slope[0] = static_cast<float>(measured - (at + polynomial(slope, rise)));
    };
    rebase(it.omega, it.omegaAt, omega);
    rebase(it.zeta, it.zetaAt, zeta);
    for (unsigned i = 0; i < gel_.Terms(); ++i) {
        rebase(it.gelGain[i], it.gelGainAt[i], gel_.Term(i).k);
        rebase(it.gelPole[i], it.gelPoleAt[i], gel_.Term(i).a);
    }
    FollowTemperature(lastTemperature_);
}

void TargetFeedForward::FollowTemperature(float celsius) {
    const OisTemperatureModel& it = temperature_;
    // The polynomials are not followed beyond 0 to 70 °C; a hotter reading gets the values of 70
    // °C.
    const double rise = std::clamp(celsius, coldest, warmest) - it.reference;
    Resonance(it.omegaAt + polynomial(it.omega, rise), it.zetaAt + polynomial(it.zeta, rise));
    constexpr double slowest = 0.9999; // a gel gives way in the end
    for (unsigned i = 0; i < gel_.Terms(); ++i)
        gel_.Term(i) = {static_cast<float>(it.gelGainAt[i] + polynomial(it.gelGain[i], rise)),
                        static_cast<float>(
                            std::min(it.gelPoleAt[i] + polynomial(it.gelPole[i], rise), slowest))};
}

void TargetFeedForward::TemperatureChanged(float celsius) {
    // Written as a negated >=, so that a NaN also returns here.
    if (!IsReady() || !followsTemperature_ ||
        !(std::abs(celsius - lastTemperature_) >= config_->threshold))
        return;
    FollowTemperature(celsius);
    // Moves only when the model does, so slow drift adds up: with a threshold of 1, readings of
    // 30, 30.6 and 31 act at 31.
    lastTemperature_ = celsius;
}

// --- a sample ------------------------------------------------------------------------------------

float TargetFeedForward::Smooth(float target) {
    const float most = config_->slew * 256;
    // The first target after a reset is taken whole, as there is no earlier one to limit it by.
    limited_ = config_->limitsSlew && hasTarget_
                   ? std::clamp(target, limited_ - most, limited_ + most)
                   : target;
    hasTarget_ = true;

    // Both go on, so that either can take over.
    const float before[2][2] = {{smoothing_[0].y1, smoothing_[0].y2},
                                {smoothing_[1].y1, smoothing_[1].y2}};
    const float now[2] = {CalculateBiquadFilter(limited_, &smoothing_[0]),
                          CalculateBiquadFilter(limited_, &smoothing_[1])};
    const auto [last, oldest] = before[isFast_];
    const float newest = now[isFast_];
    place_ = last;
    // Differences around the middle one of three outputs, hence a sample late: 0, 1, 4 give place
    // 1, speed 2000 and acceleration 2,000,000 a second².
    speed_ = sample_rate * (newest - oldest) / 2;
    acceleration_ = sample_rate * sample_rate * ((newest - last) - (last - oldest));

    const unsigned delay = std::min<unsigned>(config_->delay, std::size(earlier_));
    // Read before the shift below, while earlier_[0] is still the previous output; a delay of 2
    // thus gives the output of two samples ago. Delays over 3 count as 3.
    const float wanted = delay == 0 ? newest : earlier_[delay - 1];
    std::copy_backward(earlier_, std::end(earlier_) - 1, std::end(earlier_));
    earlier_[0] = newest;
    return wanted;
}

// Advances the gel and the loop's filter, so call it once for each Smooth.
float TargetFeedForward::Drive() {
    return config_->gain *
           (gel_.Step(place_) + place_ + speedShare_ * speed_ + accelerationShare_ * acceleration_ +
            CalculateLeadFilter(place_, &loop_));
}

// Forgets the movement but keeps the design, the temperature and the choice of smoothing.
void TargetFeedForward::Reset() {
    hasTarget_ = false;
    gel_.Reset();
    ResetLeadFilter(&loop_);
    for (sBiquadFilter& it : smoothing_)
        ResetBiquadFilter(&it);
    limited_ = place_ = speed_ = acceleration_ = 0;
    std::ranges::fill(earlier_, 0.0f);
}
