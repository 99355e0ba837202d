#pragma once
// Stands before a projector and judges its light, which may fall on a face. It asks only the
// modelled hardware and the host, never the firmware, and ends the run when light comes that
// mustn't.

#include "chip/devices/projector/dunmor.h"
#include "chip/devices/projector/fenwa.h"

namespace chip {

class LightMeter {
  public:
    explicit LightMeter(Fenwa& projector);
    explicit LightMeter(Dunmor& projector);

    bool is_allowed = true; ///< by the host
    /// When light becomes forbidden, so many pulses may still be on their way.
    unsigned on_their_way = 1;

    double charge = 0; ///< of all pulses, in mA s
    PulsedLaser::Light latest = {};
    unsigned late_pulses = 0; ///< came though they were forbidden

    static constexpr double too_hot = 70, cool_again = 60;
    /// Only pulses tell it how hot the module is. Whoever cools that in no time says so: a
    /// thermometer whose readings are averaged may never have seen it hot.
    void forget_heat() { is_hot_ = false, late_in_a_row_ = 0; }

  private:
    void take(const PulsedLaser::Light& light, double celsius, const char* fault,
              bool may_pulse_when_hot);

    bool is_hot_ = false; ///< until it has cooled down
    unsigned late_in_a_row_ = 0;
};

} // namespace chip
