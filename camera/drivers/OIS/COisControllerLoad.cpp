#include "camera/drivers/OIS/COisControllerLoad.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>

namespace {

/// The band of the lens's resonance; exactly between two of them, the lower.
const OisBand* band_for(const OisParameterSet& set, const sNVMUpdateParams* module) {
    if (set.bands.empty()) return nullptr;
    if (module == nullptr) return set.bands.data();
    const auto it = std::ranges::find_if(
        set.bands, [&](const OisBand& band) { return module->resFreq <= band.limits.freqMax; });
    return it != set.bands.end() ? &*it : &set.bands.back();
}

} // namespace

void COisControllerLoad::reset() {
    memory_ = {};
    integral_ = 0;
    std::ranges::fill(estimate_, 0.0f);
    ResetBiquadFilter(&notch_);
    ResetBiquadFilter(&positionFilter_);
    safeParamsValid_ = false;
    lastOutput_ = 0;
    observer_.Reset();
    feedForward_.Reset();
    useFeedForward_ = true;
    statusFlags_ = 0;
    if (state_ != empty) state_ = loaded;
}

void COisControllerLoad::setDefaultControlParams(unsigned slot, const sNVMUpdateParams* module) {
    if (state_ > loaded) return Refuse(loadWhileRunning);
    if (slot >= oisParameterSets) {
        errorFlags_ |= slotOutOfRange;
        return;
    }
    set_ = &ois_parameter_set(slot);
    band_ = band_for(*set_, module);
    modal_ = band_ != nullptr ? band_->observer : sGaldrinObserverModalParams{};
    // The next set may do without what this one has designed.
    observer_ = {};
    const bool fast = feedForward_.IsFast();
    feedForward_ = {};
    feedForward_.SetMotionRate(fast);
    isFitted_ = false;
    computeControllerMatrices();
    state_ = loaded;
    reset();
}

void COisControllerLoad::computeControllerMatrices() {
    matrices_ = {band_ != nullptr ? band_->gains : sGaldrinLQIGainParams{}, modal_,
                 set_->hasNotch ? &set_->notch : nullptr};
    whole_ = matrices_.Whole();
    static_cast<sBiquadCoeff&>(notch_) = matrices_.notch;
}

void COisControllerLoad::getInnerLoopParam(sInnerLoopParams* params) const {
    if (params != nullptr) *params = set_ != nullptr ? set_->innerLoop : sInnerLoopParams{};
}

// --- a sample ------------------------------------------------------------------------------------

void COisControllerLoad::setEsdRecoveryModeParmas(int start, int goal) {
    rampValue_ = start;
    rampGoal_ = goal;
    state_ = ramp;
}

float COisControllerLoad::Target(float target) {
    if (state_ != ramp) return target;
    const float from = static_cast<float>(rampValue_);
    rampValue_ = arch::saturate<int>(from + rampFactor * (static_cast<float>(rampGoal_) - from));
    return static_cast<float>(rampValue_);
}

float COisControllerLoad::Answer(float measured, float drive) {
    CalculateBiquadFilter(measured, &positionFilter_);
    return lastOutput_ = drive;
}

float COisControllerLoad::run(float target, float measured) {
    if (state_ == empty || state_ == runningBlocks) {
        errorFlags_ |= state_ == empty ? runBeforeLoad : otherStepRunning;
        return 0;
    }
    if (state_ == safe) return safeState();
    const float inputs[] = {Target(target), measured};
    if (state_ != ramp) state_ = running;
    return Answer(measured, memory_.Step(whole_, inputs));
}

float COisControllerLoad::runBlocks(float target, float measured) {
    if (state_ == empty || state_ == running) {
        errorFlags_ |= state_ == empty ? runBlocksBeforeLoad : otherStepRunning;
        return 0;
    }
    if (state_ == safe) return safeState();
    target = Target(target);
    if (state_ != ramp) state_ = runningBlocks;

    const bool feeds = feedForward_.IsReady() && useFeedForward_;
    if (feeds) target = feedForward_.Smooth(target);
    const float error = target - measured, moved = feeds ? -error : measured;
    float drive = Feedback(error, moved);
    if (observer_.IsReady()) drive = observer_.Step(moved, drive);
    if (feeds) drive += feedForward_.Drive();
    return Answer(measured, drive);
}

float COisControllerLoad::Feedback(float error, float observed) {
    const sGaldrinLQIGainParams& gains = matrices_.gains;
    float drive = -gains.Ki * integral_, expected = 0;
    for (unsigned i = 0; i < 2 * matrices_.modes; ++i) {
        drive -= gains.K[i] * estimate_[i];
        expected += matrices_.mode[i / 2].output[i % 2] * estimate_[i];
    }
    integral_ += error * ois::period;
    for (unsigned m = 0; m < matrices_.modes; ++m) {
        const ois::TurningStates& it = matrices_.mode[m];
        float* const x = estimate_ + 2 * m;
        const float* const correction = gains.L + 2 * m;
        const float first = x[0], second = x[1];
        x[0] = it.keep * first + it.turn * second + it.input[0] * drive +
               correction[0] * (observed - expected);
        x[1] = it.keep * second - it.turn * first + it.input[1] * drive +
               correction[1] * (observed - expected);
    }
    return matrices_.hasNotch ? CalculateBiquadFilter(drive, &notch_) : drive;
}

// --- without sensors -----------------------------------------------------------------------------

void COisControllerLoad::setSafeStateParams(sControllerSafeModeParams params) {
    if (!(params.decay >= 0 && params.decay <= 1)) {
        Refuse(decayOutOfRange);
        params.decay = safe_.decay;
    }
    safe_ = params;
    safeStep_ = lastOutput_;
    safeParamsValid_ = true;
}

float COisControllerLoad::safeState() {
    constexpr float nothing = 0.001f;
    enum : std::int32_t { exponential, linear };
    if (!safeParamsValid_) {
        Refuse(safeStateWithoutParams);
        return 0;
    }
    const bool isFirst = state_ != safe;
    if (isFirst) Refuse(safeStateEntered);
    state_ = safe;

    const auto start = static_cast<float>(safe_.start), end = static_cast<float>(safe_.end);
    float &drive = lastOutput_, &place = positionFilter_.y1;
    if (!(std::abs(drive) > nothing)) {
        drive = 0;
        place = end;
    } else if (safe_.mode == linear) {
        drive -= safeStep_ * (1 - safe_.decay);
        place = isFirst ? start : place - (1 - safe_.decay) * (start - end);
        if (!isFirst && drive * (start - end) < 0) {
            drive = 0;
            place = end;
        }
    } else {
        drive *= safe_.decay;
        if (safe_.mode == exponential) place = isFirst ? start : end + safe_.decay * (place - end);
    }
    return drive;
}
