/*
 * Keeps a running mean and variance of each axis's rate and turns them into a correction of the
 * targets in modes 1 and 8. Every update filters the input and, from the second sample on, feeds
 * the delayed windows in Measure, which passes the kept means to Judge. On the change from mode 7
 * BiasSelect fixes the bias; the updates after it build the correction from that bias or from the
 * residual. setParams has to succeed before update does any of this, and a reset forgets what was
 * learnt but not the configuration.
 */
#include "camera/drivers/OIS/DegradedOISMode.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

bool DegradedOISModeBuffer::setParams(std::uint32_t window, std::uint32_t delay) {
    // The ring holds 300 samples and window plus delay must stay below that: 200 + 60 fits. The
    // sum is taken in 64 bits so that it can't wrap. A refusal keeps the old sizes.
    if (window <= delay || std::uint64_t{window} + delay >= samples_.size()) return false;
    window_ = window, delay_ = delay;
    reset();
    return true;
}

// The ring holds window plus delay samples, of which sum_ covers the older ones. With a window of
// 3 and a delay of 1, sample 4 drops sample 0 from the sum, takes its place and lets sample 3 in,
// leaving 1 to 3. The old value must be subtracted before it is overwritten.
void DegradedOISModeBuffer::exchange(float sample) {
    const std::uint32_t total = window_ + delay_;
    float& oldest = samples_[seen_ % total];
    if (seen_ >= total) sum_ -= oldest;
    oldest = sample;
    if (seen_ >= delay_) sum_ += samples_[(seen_ - delay_) % total];
    ++seen_;
}

// With a window of 200 and a delay of 60, 50 samples seen give 0, 100 give 40, and 260 or more
// give 200.
std::uint32_t DegradedOISModeBuffer::count() const {
    return static_cast<std::uint32_t>(std::clamp<std::uint64_t>(seen_, delay_, window_ + delay_)) -
           delay_;
}

bool DegradedOISModeIIRFilter::setParams(const DegradedOISModeIIRFilterConfigParams& params) {
    if (params.order < 1 || params.order > 2 || !(std::abs(params.a[0]) >= 1e-12f)) return false;
    // Clearing first leaves the third coefficients at 0 for a filter of order 1.
    b_ = a_ = {};
    for (std::size_t i = 0; i <= params.order; ++i)
        b_[i] = params.b[i] / params.a[0], a_[i] = params.a[i] / params.a[0];
    return true;
}

float DegradedOISModeIIRFilter::update(float x) {
    const float y = b_[0] * x + b_[1] * x_[0] + b_[2] * x_[1] - a_[1] * y_[0] - a_[2] * y_[1];
    x_ = {x, x_[0]};
    y_ = {y, y_[0]};
    return y;
}

// Lower is stiller: a variance of 100 and a range of 5 score 10 + 10 = 20.
float DegradedOISMode::Window::Score() const { return std::sqrt(variance) + 2 * range; }

DegradedOISMode::DegradedOISMode(const char* name, CObject* parent) : CObject(name, parent) {
    setParams(&params_);
}

void DegradedOISMode::setParams(const DegradedOISModeConfigParams* params) {
    const DegradedOISModeConfigParams& p = params_ = *params;
    // Comes after the copy, because it takes the still limits from params_, and before the checks,
    // because it clears errors_.
    reset();
    for (Axis& axis : axes_) {
        if (!axis.samples.setParams(p.window, p.delay) ||
            !axis.squares.setParams(p.window, p.delay))
            errors_ |= badWindow;
        // meansKept is a divisor and the length of the ring of means, so it has to be 1 to 15.
        if (p.meansKept == 0 || p.meansKept > axis.means.size()) errors_ |= badHistory;
        if (!axis.correctionFilter.setParams(p.correctionFilter) ||
            (!axis.inputFilter.setParams(p.inputFilter) && p.driftMode & 2 && p.filterInputs))
            errors_ |= badFilter;
    }
    if (!(p.sampleRate > 0 && p.stillVariance > 0 && p.stillRange > 0 && p.fallbackVariance > 0) ||
        p.meanPeriod == 0)
        errors_ |= badLimits;
    ready_ = errors_ == 0;
    if (ready_) dt_ = 1 / p.sampleRate;
}

void DegradedOISMode::reset() {
    for (Axis& axis : axes_) {
        // Only the Running part is replaced; the buffers and filters keep their settings and are
        // emptied below.
        static_cast<Running&>(axis) = {};
        // Twice the still limits can't pass as still in BiasSelect, so a window that was never
        // judged yields no bias.
        axis.best = {0, 2 * params_.stillVariance, 2 * params_.stillRange};
        axis.now.range = axis.best.range;
        axis.samples.reset(), axis.squares.reset();
        axis.correctionFilter.reset(), axis.inputFilter.reset();
    }
    sampleCount_ = evaluations_ = meanCount_ = errors_ = previousMode_ = 0;
    active_ = biasValid_ = fallback_ = false;
    elapsed_ = 0;
}

void DegradedOISMode::update(const DegradedOISModeInputs* inputs, float* x, float* y) {
    constexpr std::uint32_t normal_mode = 7;
    const std::uint32_t mode = inputs->mode;
    if (!ready_) {
        status_ = notConfigured;
        errors_ |= notReady;
        return;
    }
    if (mode != normal_mode && mode != 1 && mode != 8) {
        // Leaving the handled modes drops the learnt bias once; the caller's targets aren't
        // written.
        if (active_) reset();
        status_ = inactive;
        return;
    }
    active_ = true;
    for (std::size_t i = 0; Axis & axis : axes_) {
        const float given = i == 0 ? inputs->rateX : inputs->rateY;
        axis.previous = std::exchange(axis.input, given);
        if (params_.driftMode & 2) {
            // The drift is added before it grows, so the first sample has none. By default it then
            // gains 107.97 / 200, about 0.54, a sample.
            axis.input =
                (params_.filterInputs ? axis.inputFilter.update(given) : given) + axis.drift;
            axis.drift += dt_ * params_.driftRate[i];
        }
        ++i;
    }
    // Until there is something to go by, the targets stay as they are.
    const bool measured = sampleCount_++ != 0 && Measure();
    const bool corrects = measured && mode != normal_mode;
    // Only a change from mode 7 is an entry. After a reset previousMode_ is 0, so a start straight
    // in mode 1 or 8 selects no bias.
    if (corrects) Degraded(previousMode_ == normal_mode);
    if (measured && !corrects) status_ = normal;
    *x = inputs->targetX + (corrects ? axes_[0].correction : 0);
    *y = inputs->targetY + (corrects ? axes_[1].correction : 0);
    previousMode_ = mode;
}

bool DegradedOISMode::Measure() {
    for (Axis& axis : axes_) {
        axis.sample =
            params_.ratesGiven ? axis.input : (axis.input - axis.previous) * params_.sampleRate;
        axis.samples.exchange(axis.sample);
        axis.squares.exchange(axis.sample * axis.sample);
    }
    // Both axes are fed together, so one count serves for both.
    const double count = axes_[0].samples.count();
    if (count == 0) return false;
    const bool keeps = ++evaluations_ % params_.meanPeriod == 0;
    for (Axis& axis : axes_) {
        // For samples 1, 2 and 3 the sum is 6 and the squares add up to 14, so the spread is 14 -
        // 36 / 3 = 2 and the variance 1. Rounding can push the spread just below 0, which would
        // make the root in Score a NaN.
        const double sum = axis.samples.sum(), spread = axis.squares.sum() - sum * sum / count;
        axis.now.mean = static_cast<float>(sum / count);
        axis.now.variance = count > 1 ? static_cast<float>(std::max(spread, 0.0) / (count - 1)) : 0;
        if (keeps) axis.means[meanCount_ % params_.meansKept] = axis.now.mean;
    }
    // The range needs a full ring of means. By default that takes 10 means of 15 evaluations each,
    // 0.75 s at 200 Hz.
    if (keeps && ++meanCount_ >= params_.meansKept)
        for (Axis& axis : axes_)
            Judge(axis);
    return true;
}

void DegradedOISMode::Judge(Axis& axis) const {
    const auto [least, most] = std::ranges::minmax(std::span(axis.means).first(params_.meansKept));
    axis.now.range = most - least;
    if (params_.bestWindow && axis.now.Score() < axis.best.Score()) axis.best = axis.now;
}

void DegradedOISMode::Degraded(bool entry) {
    const bool integrates = params_.driftMode & 1;
    elapsed_ = entry ? 0 : elapsed_ + dt_;
    for (Axis& axis : axes_) {
        axis.residual = entry ? 0 : axis.residual + (axis.sample - axis.now.mean) * dt_;
        // On entry the integrals and the correction are zeroed, so the first degraded sample
        // leaves the targets unchanged.
        if (!entry) continue;
        axis.base = params_.ratesGiven ? 0 : axis.input;
        axis.integral = axis.correction = 0;
        axis.correctionFilter.reset();
    }
    if (entry) {
        status_ = entered;
        return BiasSelect();
    }

    const bool unaided = !biasValid_ && params_.integrateFallback;
    if (integrates || unaided) {
        // Without a valid bias the residual is used only if both axes were quiet enough for
        // fallback_; otherwise the correction is 0.
        status_ = integrates || fallback_ ? residual : withoutBias;
        for (Axis& axis : axes_)
            axis.correction = status_ == residual ? axis.residual : 0;
        return;
    }
    const bool filters = params_.filterCorrection;
    status_ = biasValid_ ? (filters ? filteredBiasCorrection : biasCorrection)
                         : (filters ? filteredWithoutBias : withoutBias);
    for (Axis& axis : axes_) {
        const float correction = Correction(axis);
        axis.correction = filters ? axis.correctionFilter.update(correction) : correction;
    }
}

/// It holds for the whole stay in the degraded mode.
void DegradedOISMode::BiasSelect() {
    biasValid_ = meanCount_ >= params_.meansKept && axes_[0].samples.full();
    fallback_ = params_.integrateFallback;
    for (Axis& axis : axes_) {
        const bool current = !params_.bestWindow || (axis.now.range < axis.best.range &&
                                                     axis.now.variance < params_.stillVariance);
        const Window& chosen = current ? axis.now : axis.best;
        axis.bias = chosen.mean;
        // One restless axis makes the bias invalid for both.
        biasValid_ &= chosen.variance < params_.stillVariance && chosen.range < params_.stillRange;
        fallback_ &= axis.now.variance < params_.fallbackVariance;
    }
}

float DegradedOISMode::Correction(Axis& axis) const {
    const float moved = axis.input - axis.base;
    if (!biasValid_) return moved;
    if (!params_.useBiasSlope) return params_.ratesGiven ? axis.input * elapsed_ : moved;
    // A position that moved by 30 in 2 s with a bias of 5 a second gives 30 - 10 = 20.
    if (!params_.ratesGiven) return moved - elapsed_ * axis.bias;
    // Adds to the integral at each call, so it must run once a sample. A rate of 12 with a bias of
    // 2 adds 0.05 at 200 Hz.
    return axis.integral += (axis.input - axis.bias) * dt_;
}
