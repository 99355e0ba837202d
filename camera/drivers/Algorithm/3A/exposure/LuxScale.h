#pragma once
// Brightness is light times EIT. This is that one law, solved for each of the three.

#include "camera/drivers/Algorithm/3A/exposure/basics.h"

namespace aaa::exposure {

struct LuxScale {
    static constexpr float most = 65535;

    sLuxCalcParams calibration;
    u32 pixelClock;
    u16 gainFactor;

    float lux(float brightness, u64 eit) const {
        return std::min(quotient(rate() * std::trunc(brightness * factor()), float(eit) * unit),
                        most);
    }
    /// No light counts as a millionth of a lux. Given lux times ticks, it answers a gain.
    float eit(float brightness, float light) const {
        return rate() * brightness * factor() / (light != 0 ? light * unit : 0.1f);
    }
    float brightness(float luxTicks) const { return quotient(luxTicks * unit, rate() * factor()); }

  private:
    static constexpr float unit = 100'000;
    float factor() const { return float(u64{calibration.scale} << calibration.shift); }
    float rate() const { return float(gainFactor) / unity * float(pixelClock); }
};

} // namespace aaa::exposure
