#pragma once
// The gains that make one module see colours like the ideal one of its kind; 14 fraction bits.

#include "camera/drivers/Algorithm/3A/white_balance/colour/numbers.h"
#include "camera/records/white_balance/tables.h"

namespace awb {

/// Red and blue at one temperature.
struct CalibrationPair {
    u16 red = unityCalibration, blue = unityCalibration;

    constexpr bool within(u16 low, u16 high) const {
        return std::min(red, blue) >= low && std::max(red, blue) <= high;
    }
    /// From a bias to the gain that undoes it, and back.
    constexpr CalibrationPair inverted() const {
        return {u16(quotient(1u << 28, red)), u16(quotient(1u << 28, blue))};
    }
};

constexpr CalibrationPair warm_pair(const sCIspColorCalRatios& it) {
    return {it.lowCCTrg, it.lowCCTbg};
}
constexpr CalibrationPair cool_pair(const sCIspColorCalRatios& it) {
    return {it.hiCCTrg, it.hiCCTbg};
}
constexpr sCIspColorCalRatios both_pairs(CalibrationPair warm, CalibrationPair cool) {
    return {warm.red, warm.blue, cool.red, cool.blue};
}
constexpr bool is_measured(const sCIspColorCalRatios& it) {
    return it.lowCCTrg != 0 && it.lowCCTbg != 0 && it.hiCCTrg != 0 && it.hiCCTbg != 0;
}

/// A pair with a value outside the limits is taken for a wrong measurement, and corrects nothing.
constexpr sCSensorCalGain gains_against(const sCIspColorCalRatios& bias, u16 low, u16 high) {
    const auto gains = [=](CalibrationPair pair) {
        return pair.within(low, high) ? pair.inverted() : CalibrationPair{};
    };
    return both_pairs(gains(warm_pair(bias)), gains(cool_pair(bias)));
}

/// Linear between the two temperatures at which modules are measured.
constexpr CalibrationPair GetNewCSensorCalGains(u32 cct, const sCSensorCalGain& table) {
    constexpr u32 warm = 2800, cool = 5000;
    const u32 kelvin = std::clamp(cct, warm, cool);
    const auto between = [=](u32 low, u32 high) {
        return u16(((cool - kelvin) * low + (kelvin - warm) * high) / (cool - warm));
    };
    return {between(table.lowCCTrg, table.hiCCTrg), between(table.lowCCTbg, table.hiCCTbg)};
}

constexpr FixedGains calibrated(const FixedGains& gains, CalibrationPair calibration) {
    const auto times = [](u64 gain, u16 factor) { return u32{capped<u16>(gain * factor >> 14)}; };
    return {times(gains[0], calibration.red), gains[1], times(gains[2], calibration.blue)};
}

} // namespace awb
