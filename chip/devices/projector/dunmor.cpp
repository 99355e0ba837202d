/*
 * Simulates a laser driver. Each write is stored, may reset the chip or start a conversion, and
 * ends in follow_registers(), which derives the laser's current from the enable and intensity
 * registers and the faults. Reads mix stored bytes with values computed on the spot.
 */
#include "chip/devices/projector/dunmor.h"

#include <algorithm>
#include <cmath>

namespace chip {

namespace {

enum : std::uint16_t {
    arming = 0x3D,
    armed = 0x40,
    fuses = 0x43,
    first_fault = 0x44,
    converter = 0x50,
    headroom = 0x52,
    intensity = 0x54,
    enable = 0x55,
    stage = 0x57,
    reset = 0x60
};
constexpr std::uint8_t gate_address = 0x10, second_port_address = 0x34;
constexpr std::uint8_t identity[] = {0x0E, 0x75};
constexpr std::uint64_t conversion_ticks = 24 * 50; ///< a stand-in
constexpr double full_scale = 1.6, supply = 1.8;    ///< V

// The trace is the upper part of a divider: 12,000 ohms leave 1.216 V, which convert() turns into
// 778.
double volts_of_trace(double ohms) { return supply * 25'000 / (25'000 + ohms); }
/// 10 kΩ at 25 °C, under 15 kΩ.
double volts_of_module(double celsius) {
    // At 25 °C the exponent is 0, which leaves 10,000 ohms and 0.72 V. Warmth lowers both.
    const double ohms = 10'000 * std::exp(3350.5 * (1 / (celsius + 273.15) - 1 / 298.15));
    return supply * ohms / (15'000 + ohms);
}

} // namespace

void Dunmor::connect(SmbusWire& wire) {
    wire.connect(address(), this);
    wire.connect(gate_address, &gate_);
    if (revision_ == Revision::b0) wire.connect(second_port_address, &second_port_);
}

void Dunmor::disconnect(SmbusWire& wire) {
    wire.connect(address(), nullptr);
    wire.connect(gate_address, nullptr);
    if (revision_ == Revision::b0) wire.connect(second_port_address, nullptr);
}

void Dunmor::store(std::uint16_t address, std::uint8_t value) {
    PoweredChip::store(address, value);
    if (address == reset && (value & 0x80) != 0) forget();
    // The channel is in bits 2 to 5: 0x90 starts a conversion of channel 4, the module's
    // thermometer.
    if (address == converter && (value & 0x80) != 0) convert(value >> 2 & 0x0F);
    follow_registers();
}

void Dunmor::convert(unsigned channel) {
    double volts = 0.8;
    if (channel == 0) volts = 0.7849 + 0.00504 * celsius();
    // Zero ohms stand for a cut trace, which must read 0 V; the divider's formula would give the
    // full supply.
    if (channel == 1) volts = trace_ohms == 0 ? 0 : volts_of_trace(trace_ohms);
    if (channel == 4) volts = volts_of_module(celsius());
    if (is_thermometer_silent && (channel == 0 || channel == 4)) volts = 0;
    result_ = static_cast<unsigned>(std::clamp(std::lround(volts / full_scale * 1023), 0l, 1023l));
    converted_ = clock_.now() + conversion_ticks;
}

std::uint8_t Dunmor::fetch(std::uint16_t address) {
    if (address < std::size(identity)) return identity[address];
    switch (address) {
    case armed:
        return is_fused ? 0x80 : 0;
    case arming:
        // A fused chip reports its fixed type, whatever was written; otherwise the stored byte
        // comes back.
        return is_fused ? arming_type : PoweredChip::fetch(address);
    case fuses:
        return hard_faults;
    case first_fault:
    case first_fault + 1:
    case first_fault + 2:
        return faults[address - first_fault];
    case converter:
        // Only this high byte tells that a conversion is running, so it has to be polled before
        // the low one is used. A finished result puts at most 3 here, which cannot be mistaken for
        // 0x40.
        if (never_converts || clock_.now() < converted_) return 0x40;
        return static_cast<std::uint8_t>(result_ >> 8);
    case converter + 1:
        return static_cast<std::uint8_t>(result_);
    case headroom:
    case headroom + 1:
        return 0x60;
    case stage:
        return laser.currents()[0] > 0 ? 7 : 1;
    default:
        return PoweredChip::fetch(address);
    }
}

void Dunmor::follow_registers() {
    // Faults darken the laser only on a fused chip. They are public fields, so whoever changes
    // them has to call this for the laser to follow.
    const bool shines = number(enable) == 1 && !(is_fused && has_fault());
    laser.drive({shines ? milliamperes_a_code * number(intensity) : 0});
}

} // namespace chip
