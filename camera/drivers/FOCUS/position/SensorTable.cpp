/*
 * Gives the height for one sensor's counts by table lookups in place of polynomials. Calibrate
 * fills both tables and the correction terms, so it must precede HeightOf; SetDrift may replace
 * the linear drift afterwards.
 */
#include "camera/drivers/FOCUS/position/SensorTable.h"

namespace focus {

void SensorTable::Calibrate(const sApsSensorModel& data) {
    const auto& c = data.C;
    const auto& a = data.A;
    heights_.Fill([&c](double x) {
        return 0x1p-6 * c[0] +
               x * (0x1p-14 * c[1] +
                    x * (0x1p-24 * c[2] + x * (0x1p-32 * c[3] + x * (c[4] + x * c[5]))));
    });
    gains_.Fill([&a](double x) {
        return x * (0x1p-10 * a[0] +
                    x * (0x1p-22 * a[1] + x * (0x1p-30 * a[2] + x * (a[3] + x * a[4]))));
    });
    // The stored voltage is negated and has 8 fraction bits: 512 becomes -2.
    const float voltage = data.spare38 / -256.0f;
    reference_ = data.chi * voltage;
    referenceGain_ = data.lambda * voltage;
    calibratedAt_ = data.ApsInitialTemp / 256.0f;
    SetDrift(data.beta);
    drift_[1] = data.d2 * 0x1p-12f;
    driftGain_ = data.rho * 0x1p-20f;
}

SensorTable::Reading SensorTable::HeightOf(float counts, float temperature) const {
    const float warmer = temperature - calibratedAt_;
    Reading it;
    it.counts = counts - reference_ - warmer * (drift_[0] + warmer * drift_[1]);
    // The gain depends on the height, so a first height from counts without the gain's correction
    // picks it.
    const float gain = gains_.at(heights_.at(it.counts));
    it.countsAtCalibration = it.counts - gain * (referenceGain_ + warmer * driftGain_);
    it.height = heights_.at(it.countsAtCalibration);
    return it;
}

} // namespace focus
