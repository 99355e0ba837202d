/*
 * Simulates a light sensor with one alarm for each integration: writing the enable register starts
 * it, and when the alarm comes, the light over that time turns into four counts, a status and a
 * raised interrupt line, and the next integration begins.
 */
#include "chip/devices/hub/light_sensor.h"

#include <algorithm>

namespace chip::hub {

LightSensor::LightSensor(Clock& clock, const Surroundings& world, Line& interrupt,
                         std::uint32_t identifier)
    : SmbusRegisters(1), clock_(clock), world_(world), interrupt_(interrupt) {
    (*this)[ct720::identity] = ct720::identity_value | 1;
    set_number(ct720::identifier, 4, __builtin_bswap32(identifier));
}

void LightSensor::store(std::uint16_t address, std::uint8_t value) {
    SmbusRegisters::store(address, value);
    if (address == ct720::enable) begin();
    if (address != ct720::clear_interrupt) return;
    (*this)[ct720::status] = 0;
    interrupt_.set(false);
}

void LightSensor::begin() {
    began_at_ = clock_.now();
    clock_.set_alarm(*this,
                     is_measuring() ? began_at_ + 24 * ct720::cycle_time * cycles() : Clock::never);
}

void LightSensor::ring() {
    double exposure = 0; // in lux and cycles
    for (std::uint32_t cycle = 0; cycle < cycles(); ++cycle)
        exposure +=
            world_.light.at(seconds_of(began_at_) + (cycle + 0.5) * ct720::cycle_time / 1e6);
    // The gain doubles with each code, from 1/512 at 0 to 1 at 9, and higher codes count as 9.
    const double gain = (1 << std::min(number(ct720::gain), 9u)) / 512.;
    const double most = ct720::full_scale(cycles());

    std::uint8_t status = ct720::valid;
    for (std::uint16_t channel = 0; channel < sensitivity.size(); ++channel) {
        // For example, a steady 100 lux through 179 cycles at full gain gives the last channel 100
        // * 3.1 = 310 counts.
        const double count =
            std::min(std::round(exposure * gain * sensitivity[channel] / usual_cycles), most);
        if (count == most) status |= ct720::saturated;
        set_number(ct720::status + 1 + 2 * channel, 2,
                   __builtin_bswap16(static_cast<std::uint16_t>(count)));
    }
    (*this)[ct720::status] = status;
    // Measuring goes on without waiting for the host, while the line stays up until
    // clear_interrupt is written.
    begin();
    interrupt_.set(true);
}

} // namespace chip::hub
