#pragma once
// One of the two position sensors, West and East, of the oldest modules. Its polynomials go into
// tables, since each reading goes through them three times.

#include "camera/records/lens/focus_calibration.h"

#include <array>
#include <cmath>
#include <cstddef>

namespace focus {

/// A curve by its places at equal distances. Outside it goes on straight.
template <std::size_t count>
class Table {
  public:
    Table(float first, float distance) : first_(first), distance_(distance) {}

    void Fill(auto curve) {
        for (std::size_t i = 0; i < count; ++i)
            y_[i] = static_cast<float>(curve(double{first_} + double{distance_} * i));
    }
    float at(float x) const {
        const float place = (x - first_) / distance_;
        constexpr float last = count - 2;
        const float segment = place > 0 ? std::floor(std::fmin(place, last)) : 0;
        const auto i = static_cast<std::size_t>(segment);
        return y_[i] + (y_[i + 1] - y_[i]) * (place - segment);
    }

  private:
    float first_, distance_;
    std::array<float, count> y_ = {};
};

class SensorTable {
  public:
    struct Reading {
        float height = 0; ///< µm
        float counts = 0; ///< at the calibration's temperature, but for what the height changes
        float countsAtCalibration = 0;
    };

    void Calibrate(const sApsSensorModel& data);
    /// Counts a degree, with 8 fraction bits.
    void SetDrift(std::int16_t drift) { drift_[0] = drift * 0x1p-8f; }
    /// For counts without what disturbs.
    Reading HeightOf(float counts, float temperature) const;

  private:
    Table<411> heights_{-2048, 10}; ///< by counts
    Table<28> gains_{-100, 20};     ///< by height
    // Both models have a part that a reference voltage adds, and one of the temperature.
    float reference_ = 0, referenceGain_ = 0;
    float calibratedAt_ = 0, drift_[2] = {}, driftGain_ = 0;
};

} // namespace focus
