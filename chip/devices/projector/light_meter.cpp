/*
 * Judges pulses of light after they have ended. Each constructor hooks into its projector's
 * `on_light` and gives `take()` the pulse, the temperature before it and a fault, if there is one.
 * `take()` sums up the charge and ends the run once too many forbidden pulses have come in a row.
 */
#include "chip/devices/projector/light_meter.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>

namespace chip {

namespace {

/// What an overheated dot projector may still give: weak dots, or the flood. In mA.
constexpr double weak_dots = 400, flood = 230;

bool is_reduced(const PulsedLaser::Light& light) {
    return light.charges[Fenwa::A0] == 0 && light.milliamperes(Fenwa::B0) <= weak_dots &&
           light.milliamperes(Fenwa::B1) <= flood;
}

/// Its temperature without what this pulse has added.
double before(const PulsedLaser::Light& light, const auto& projector) {
    // `ring()` has added the pulse's warmth before it calls `on_light`, so it comes off again: 2.4
    // mA s at 0.022 are 0.053 degrees.
    return projector.celsius() - projector.laser.degrees_a_charge * light.charge;
}

} // namespace

LightMeter::LightMeter(Fenwa& projector) {
    // It keeps `this` and the projector by reference, so the meter must not move while pulses
    // come.
    projector.laser.on_light = [this, &projector](const PulsedLaser::Light& light) {
        take(light, before(light, projector), projector.has_fault() ? "it has a fault" : nullptr,
             is_reduced(light));
    };
}

LightMeter::LightMeter(Dunmor& projector) {
    projector.laser.on_light = [this, &projector](const PulsedLaser::Light& light) {
        const char* const fault = projector.trace_ohms == 0 ? "its lens may be broken"
                                  : projector.has_fault()   ? "it has a fault"
                                                            : nullptr;
        take(light, before(light, projector), fault, false);
    };
}

void LightMeter::take(const PulsedLaser::Light& light, double celsius, const char* fault,
                      bool may_pulse_when_hot) {
    latest = light;
    charge += light.charge;
    // Hot from 70 degrees on, and then until below 60: at 65 it depends on what came before.
    is_hot_ = celsius >= too_hot || (is_hot_ && celsius >= cool_again);
    const bool is_too_hot = is_hot_ && !may_pulse_when_hot;
    const char* const reason = !is_allowed  ? "the host forbids it"
                               : is_too_hot ? "it is too hot"
                                            : fault;
    if (reason == nullptr) {
        late_in_a_row_ = 0;
        return;
    }
    ++late_pulses;
    // With `on_their_way` at 1, one forbidden pulse passes, and a second in a row doesn't. A
    // permitted one starts the count anew.
    if (++late_in_a_row_ > on_their_way) refuse("projector", late_pulses, reason);
}

} // namespace chip
