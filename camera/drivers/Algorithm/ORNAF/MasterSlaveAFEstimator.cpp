/*
 * Filters one master and slave pair per update, in a fixed order: predict() widens the variances
 * for the time passed, inRange() drops pairs outside the configured limits, and the gate sends the
 * rest to accept() or reject(). Outliers collect in a window until refit() can take a new offset
 * from them. chooseMode() then settles which number the next pair refines, so updateMode is state
 * as well as output. Once learning has begun, state_ and stateTime_ move only with an accepted or
 * refitted pair. setConfigParams() must come before update().
 */
#include "camera/drivers/Algorithm/ORNAF/MasterSlaveAFEstimator.h"

#include <algorithm>

namespace {

float gain(float numerator, float denominator) { return float(1.0 / denominator * numerator); }

} // namespace

void MasterSlaveAFEstimator::setDefaultConfigParams() {
    const MasterSlaveAFEstimatorConfigParams defaults;
    setConfigParams(&defaults);
}

void MasterSlaveAFEstimator::setConfigParams(const MasterSlaveAFEstimatorConfigParams* params) {
    config_ = *params;
    configured_ = true;
    const std::uint32_t length = config_.refitWindowLength;
    refitLength_ = std::clamp(length, minWindow, maxWindow);
    // A length of 7 becomes 5 and sets tooLong. The early return leaves refitEnabled_ and
    // refitSlope_ as they were.
    if (length != refitLength_) {
        window_.flags |= length > maxWindow ? tooLong : tooShort;
        return;
    }
    refitSlope_ = config_.defaultSlope;
    refitEnabled_ = true;
}

void MasterSlaveAFEstimator::reset() {
    // Only the outputs change here; state_, stateTime_ and maxMasterSeen_ survive for the next
    // predict().
    publish(configured_ ? initial() : Line{});
    outputs_.updateMode = Outputs::refinesOffset;
    clearWindow();
}

void MasterSlaveAFEstimator::update(const MasterSlaveAFEstimatorInputs* in) {
    if (!configured_) {
        errorFlags_ |= unconfigured;
        return;
    }
    const Line line = predict(in->time);
    if (!inRange(*in)) return;

    const float master = in->master - config_.masterOrigin, slave = in->slave - config_.slaveOrigin;
    // An error in the master reaches the slave multiplied by the slope, so its variance counts
    // with the slope squared: four times for a slope of 2.
    const float noise = config_.slaveNoise + line.slope * line.slope * config_.masterNoise;
    Outputs& out = outputs_;
    out.slopeGain = out.offsetGain = 0;
    if (out.updateMode == Outputs::refinesOffset)
        out.offsetGain = gain(line.offsetVariance, line.offsetVariance + noise);
    else
        out.slopeGain =
            gain(line.slopeVariance * master, line.slopeVariance * master * master + noise);
    out.innovation = slave - (line.offset + line.slope * master);
    out.innovationVariance = line.offsetVariance + noise;
    out.normalizedInnovationSquared = out.innovation * out.innovation / out.innovationVariance;

    // The gate weighs the squared miss against its variance: a miss of 0.05 with a variance of
    // 0.0005 gives 5.
    if (out.normalizedInnovationSquared <= config_.outlierGate) {
        maxMasterSeen_ = std::max(maxMasterSeen_, in->master);
        accept(line, master);
        out.measurementStatus = Outputs::accepted;
    } else {
        out.measurementStatus = reject(*in);
    }
    // A rejected pair leaves stateTime_ behind, so the next prediction widens over the whole gap.
    if (out.measurementStatus != Outputs::rejected) {
        clearWindow();
        stateTime_ = in->time;
    }
    chooseMode();
    publish(state_);
    out.lastUpdateTime = stateTime_;
}

MasterSlaveAFEstimator::Line MasterSlaveAFEstimator::initial() const {
    return {config_.defaultSlope, config_.defaultOffset, config_.maxSlopeVariance,
            config_.maxOffsetVariance};
}

/// What is known gets less certain with time.
MasterSlaveAFEstimator::Line MasterSlaveAFEstimator::predict(float time) {
    if (stateTime_ <= 0) return state_ = initial();
    // If the clock has started over, the time passed is negative and would shrink the variance,
    // even below zero; the lower limit stops that.
    const auto grown = [&](float variance, float noise, float least, float most) {
        return std::max(std::min(variance + (time - stateTime_) * noise, most), least);
    };
    return {state_.slope, state_.offset,
            grown(state_.slopeVariance, config_.slopeProcessNoise, config_.minSlopeVariance,
                  config_.maxSlopeVariance),
            grown(state_.offsetVariance, config_.offsetProcessNoise, config_.minOffsetVariance,
                  config_.maxOffsetVariance)};
}

bool MasterSlaveAFEstimator::inRange(const MasterSlaveAFEstimatorInputs& in) {
    // The negated tests also catch NaN. A pair wrong on both sides sets only masterRange.
    if (!(in.master >= config_.masterMin && in.master <= config_.masterMax))
        errorFlags_ |= masterRange;
    else if (!(in.slave >= config_.slaveMin && in.slave <= config_.slaveMax))
        errorFlags_ |= slaveRange;
    else
        return true;
    return false;
}

// Relies on the gain and innovation that update() has just put in outputs_. An offset variance of
// 3 with a noise of 1 gives a gain of 0.75 and falls to 0.75, unless the configured minimum is
// higher.
void MasterSlaveAFEstimator::accept(const Line& predicted, float master) {
    const Outputs& out = outputs_;
    state_ = predicted;
    if (out.updateMode == Outputs::refinesOffset) {
        state_.offset += out.offsetGain * out.innovation;
        state_.offsetVariance =
            std::max(state_.offsetVariance * (1 - out.offsetGain), config_.minOffsetVariance);
    } else {
        state_.slope += out.slopeGain * out.innovation;
        state_.slopeVariance =
            std::max(state_.slopeVariance * (1 - master * out.slopeGain), config_.minSlopeVariance);
    }
}

MasterSlaveAFEstimatorOutputs::Status
MasterSlaveAFEstimator::reject(const MasterSlaveAFEstimatorInputs& in) {
    // Beyond what has been seen so far, the slope may be to blame.
    if (in.master > maxMasterSeen_) return Outputs::rejected;
    if (!refitEnabled_) {
        window_.flags |= refitDisabled;
        return Outputs::rejected;
    }
    // The window is a ring: at a length of 3, the fourth outlier replaces the first. A failed
    // refit keeps the window, so the next outlier gives another try with the newest three.
    const std::uint32_t slot = window_.count++ % refitLength_;
    window_.master[slot] = in.master;
    window_.slave[slot] = in.slave;
    return window_.count >= refitLength_ && refit() ? Outputs::refitted : Outputs::rejected;
}

bool MasterSlaveAFEstimator::refit() {
    float sum = 0, squares = 0;
    for (std::uint32_t i = 0; i < refitLength_; ++i) {
        const float offset = window_.slave[i] - refitSlope_ * window_.master[i];
        sum += offset;
        squares += offset * offset;
    }
    const auto count = float(refitLength_);
    const float mean = sum * (1 / count);
    // The sample variance from the sums: offsets 1, 2 and 3 have the sum 6, the squares 14 and the
    // mean 2, so (14 - 24 + 12) / 2 = 1.
    const float variance = 1 / (count - 1) * (squares - 2 * mean * sum + count * mean * mean);
    if (!(variance < config_.refitVarianceThreshold)) return false;
    state_.offset = mean;
    // Rounding can make the variance of equal samples negative, and the caller takes its root.
    state_.offsetVariance =
        std::max(std::min(variance * config_.refitVarianceFactor, config_.refitVarianceCap),
                 config_.minOffsetVariance);
    return true;
}

/// The flags of an empty window stay: they tell of the configuration.
void MasterSlaveAFEstimator::clearWindow() {
    if (window_.count != 0) window_ = {};
}

// Automatic mode refines one number until its variance falls below its threshold, then turns to
// the other. A modeControl other than 0 and 1 keeps the present mode.
void MasterSlaveAFEstimator::chooseMode() {
    constexpr std::uint32_t automatic = 0, offsetOnly = 1;
    Outputs::Mode& mode = outputs_.updateMode;
    if (config_.modeControl == offsetOnly) mode = Outputs::refinesOffset;
    if (config_.modeControl != automatic) return;
    if (mode == Outputs::refinesOffset) {
        if (state_.offsetVariance < config_.offsetToSlopeModeThreshold)
            mode = Outputs::refinesSlope;
    } else if (state_.slopeVariance < config_.slopeToOffsetModeThreshold) {
        mode = Outputs::refinesOffset;
    }
}

void MasterSlaveAFEstimator::publish(const Line& line) {
    outputs_.slope = line.slope;
    outputs_.offset = line.offset;
    outputs_.slopeVariance = line.slopeVariance;
    outputs_.offsetVariance = line.offsetVariance;
}
