/*
 * Predicts a slave camera's gains from the master's with a linear model, and finds the calibration
 * that closes the gap between that prediction and what a slave module needs. Calibration is worked
 * out separately at the warm and the cool temperature: the master's ideal ratios go through the
 * model, and the needed gains are divided by the outcome. The model can also be run backwards, to
 * restate the slave's LED colours as the master's. Ratios and calibrations have 14 fraction bits,
 * gains 12 and the model's factors 16.
 */
#include "camera/drivers/Algorithm/3A/white_balance/colour/slave_matching.h"

namespace awb {

namespace {

/// 0.8 to 1.2
constexpr u16 lowestSlaveCalibration = 13108, highestSlaveCalibration = 19660;

// The shift makes 16384 stand for 1: 4506 needed over 4096 predicted gives 18024, or 1.1.
// Predictions come from the model at no less than lowestGain, so the division is by at least 2048.
CalibrationPair needed_over_predicted(u64 red, u64 blue, const FixedGains& predicted) {
    return {capped<u16>((red << 14) / predicted[0]), capped<u16>((blue << 14) / predicted[2])};
}

} // namespace

// Keeps a reference to the model, which has to outlive this object. If a set file is listed twice,
// the later camera wins.
SlaveModel::SlaveModel(const Entry& model, u32 setFile) : model_(model) {
    for (std::size_t i = 0; i < model.numSlaveCamera; ++i)
        if (model.cameras[i].setFile == (setFile & setFileMask)) index_ = i;
}

Gains SlaveModel::correction() const {
    const auto& camera = model_.cameras[index_];
    return {float(camera.redCorrection) / 65536, float(camera.blueCorrection) / 65536};
}

FixedGains SlaveModel::calculateSlaveCameraWBGain(const FixedGains& master) const {
    const auto gain = [&](const s32(&factor)[3], float corrected) {
        // 12 and 16 fraction bits multiply to 28, and the shift leaves 16: a master gain of 8192
        // times a factor of 32768 gives 65536, or 1. The products need 64 bits.
        const auto term = [](s64 a, s64 b) { return (a * b + 2048) >> 12; };
        const s64 linear = factor[0] + term(master[0], factor[1]) + term(master[2], factor[2]);
        const u64 fine = saturate<u32>(corrected * float(linear));
        // Rounds from 16 to 12 fraction bits. The value is held in 64 bits, so adding 8 can't wrap
        // even at the largest u32.
        return std::clamp(u32((fine + 8) >> 4), lowestGain, highestGain);
    };
    return {gain(model_.red, correction().red), std::clamp(master[1], lowestGain, highestGain),
            gain(model_.blue, correction().blue)};
}

FixedGains SlaveModel::slave_gains_for(CalibrationPair masterRatios) const {
    return calculateSlaveCameraWBGain(gains_of_ratios(masterRatios));
}

sPerModuleLEDCalibData
SlaveModel::calculateSTRBkeyForTeleCamera(sPerModuleLEDCalibData leds) const {
    const auto a = [this](std::size_t i) { return float(model_.red[i]) / 65536; };
    const auto b = [this](std::size_t i) { return float(model_.blue[i]) / 65536; };
    const float determinant = a(1) * b(2) - a(2) * b(1);
    const auto to_master = [&](float& red, float& blue) {
        // Undoes the correction and the constant term, which leaves two linear equations in the
        // master's gains. Both are computed before red and blue are overwritten through their
        // references. The ratios must not be 0.
        const float u = 1 / red / correction().red - a(0), v = 1 / blue / correction().blue - b(0);
        // Cramer's rule turned upside down, because a ratio is the reciprocal of a gain.
        red = determinant / (b(2) * u - a(2) * v);
        blue = determinant / (a(1) * v - b(1) * u);
    };
    to_master(leds.WW_RG, leds.WW_BG);
    to_master(leds.CW_RG, leds.CW_BG);
    return leds;
}

sCSensorCalGain slave_calibration_by_ideals(const SlaveModel& model,
                                            const sCIspColorCalRatios& masterIdeal,
                                            const sCIspColorCalRatios& slaveIdeal,
                                            const sCSensorCalGain& slaveGains) {
    // Also keeps zeros out of the divisions below.
    if (!is_measured(masterIdeal) || !is_measured(slaveIdeal)) return slaveGains;
    const auto at = [&](auto pair) {
        const CalibrationPair gains = pair(slaveGains), ideal = pair(slaveIdeal);
        // The module's gain over its kind's ideal ratio is the gain it needs: 16384 over 8192
        // gives 8192, which is 2.
        return needed_over_predicted((u64{gains.red} << 12) / ideal.red,
                                     (u64{gains.blue} << 12) / ideal.blue,
                                     model.slave_gains_for(pair(masterIdeal)));
    };
    return both_pairs(at(warm_pair), at(cool_pair));
}

sCSensorCalGain slave_calibration_by_module(const SlaveModel& model,
                                            const sCIspColorCalRatios& masterIdeal,
                                            const SensorConfigAWBParams& slave) {
    const sCSensorCalGain byBias =
        gains_against(slave.bias, lowestSlaveCalibration, highestSlaveCalibration);
    if (!is_measured(masterIdeal) || !is_measured(slave.absolute)) return byBias;
    const auto at = [&](auto pair) {
        const FixedGains needed = gains_of_ratios(pair(slave.absolute));
        const CalibrationPair matched =
            needed_over_predicted(needed[0], needed[2], model.slave_gains_for(pair(masterIdeal)));
        // Red and blue are accepted or dropped together, but warm and cool separately, so one end
        // may come from the module's own ratios and the other from its bias.
        return matched.within(lowestSlaveCalibration, highestSlaveCalibration) ? matched
                                                                               : pair(byBias);
    };
    return both_pairs(at(warm_pair), at(cool_pair));
}

} // namespace awb
