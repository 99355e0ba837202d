#include "chip/devices/projector/fenwa.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>
#include <cmath>

namespace chip {

namespace {

enum : std::uint16_t {
    state = 0x07,
    pulse_count = 0x08,
    otp_access = 0x24,
    arm = 0x2E,
    wake = 0x31,
    follower_enables = 0x48, ///< of S0 and S1
    selection = 0x49,
    group_codes = 0x4B,
    repeats = 0x54,
    otp_window = 0xB0,
    follower_codes = 0xE0
};
constexpr std::array<std::uint16_t, 5> faults = {0x7C, 0x7E, 0x80, 0x82, 0x84};
/// The thermometers' results: three numbers of ten bits each, back to back.
constexpr std::uint16_t chip_thermometer = 0x03, module_thermometer = 0x0E;

constexpr unsigned asleep = 0, idle = 1, ready = 14;
constexpr std::uint8_t selection_c_holds = 0x80; ///< of the register after the selection

/// By the chip's own silicon, and by a resistor of 10 kΩ at 25 °C in the module.
double chip_code(double celsius) { return 709 - 2.4213 * (celsius - 27); }
double module_code(double celsius) {
    const double resistance = 10'000 * std::exp(3400 * (1 / (celsius + 273) - 1.0 / 298));
    constexpr double supply = 1.8, bias = 0.01494140625; // V, and V a code and kΩ
    return supply * resistance / (1000 * bias + supply * resistance / 1024);
}

// These numbers guard eyes, and are the module's own: they are written here once more, apart from
// the firmware, so that a mistake there is seen. Never raise one to let a run pass.

/// For how long the flood's emitter may shine at a stretch, in µs. A sensor counts its exposure in
/// lines, and the last may be begun.
constexpr double longest_flood = 9000 + 5, one_line = 45;
/// What either of the emitters that follow the dots may get, in mA.
constexpr double most_follower = 163;
/// What dots may get, in mA, if nobody has written a limit into the module's memory.
constexpr double most_unmeasured = 395;

[[noreturn]] void endanger(std::size_t channel, double value, const char* unit) {
    char text[64];
    std::snprintf(text, sizeof(text), "%.0f %s are too much for an eye", value, unit);
    refuse("projector's laser", channel, text);
}

} // namespace

Fenwa::Fenwa(Clock& clock)
    : PoweredChip(1), laser(clock, [this](const PulsedLaser::Light& light) { judge(light); }) {
    fill_otp();
}

void Fenwa::fill_otp() {
    // Limits of 8 bits each: 200 codes for either group of dots, 60 for the flood.
    constexpr std::uint8_t dots = 200, flood = 60;
    otp[0x35] = static_cast<std::uint8_t>(dots << 4);
    otp[0x36] = static_cast<std::uint8_t>(dots >> 4 | dots << 4);
    otp[0x37] = static_cast<std::uint8_t>(dots >> 4 | flood << 4);
    otp[0x38] = flood >> 4;
    otp[0x3F] = 4;
}

void Fenwa::judge(const PulsedLaser::Light& light) const {
    const auto limit = [this](std::size_t at) {
        return static_cast<double>(otp[at] >> 4 | (otp[at + 1] & 0x0F) << 4);
    };
    const auto dots = [](double code) { return code > 40 ? 9.86 * code : most_unmeasured; };
    const PulsedLaser::Currents most = {dots(limit(0x35)), dots(limit(0x36)),
                                        std::max(0.0, 8.297 * limit(0x37) - 82.108), most_follower,
                                        most_follower};
    constexpr double rounding = 0.5; // mA
    for (std::size_t i = 0; i < PulsedLaser::channels; ++i)
        if (light.peaks[i] > most[i] + rounding) endanger(i, light.peaks[i], "mA");
    if (light.widths[B1] > longest_flood + one_line) endanger(B1, light.widths[B1], "us of flood");
}

void Fenwa::restart() {
    is_armed_ = is_awake_ = false;
    follow_registers();
}

void Fenwa::raise_fault(unsigned register_number, std::uint8_t bits) {
    (*this)[faults.at(register_number)] |= bits;
    is_armed_ = false;
    follow_registers();
}

bool Fenwa::has_fault() const {
    return std::ranges::any_of(faults, [&](std::uint16_t address) { return number(address) != 0; });
}

void Fenwa::store(std::uint16_t address, std::uint8_t value) {
    PoweredChip::store(address, value);
    if (address == arm) is_armed_ = value == arm_key && !has_fault();
    if (address == arm || address == wake) is_awake_ = true;
    follow_registers();
}

std::uint8_t Fenwa::fetch(std::uint16_t address) {
    if (address < std::size(identity)) return identity[address];
    if (address == state)
        return static_cast<std::uint8_t>((is_armed_ ? ready : is_awake_ ? idle : asleep) << 2);
    if (address == pulse_count) return static_cast<std::uint8_t>(laser.pulses << 2);
    if (address >= chip_thermometer && address < chip_thermometer + 4)
        return temperature_byte(address - chip_thermometer, false);
    if (address >= module_thermometer && address < module_thermometer + 4)
        return temperature_byte(address - module_thermometer, true);
    if (address >= otp_window && address < otp_window + otp.size() && number(otp_access) != 0)
        return otp[address - otp_window];
    std::uint8_t value = PoweredChip::fetch(address);
    if (address == selection + 1) value |= selection_c_holds;
    if (std::ranges::count(faults, address) != 0) (*this)[address] = 0;
    return value;
}

std::uint8_t Fenwa::temperature_byte(unsigned place, bool of_module) const {
    const auto ten_bits = [](double code) {
        return static_cast<std::uint32_t>(std::clamp(std::lround(code), 1l, 1023l));
    };
    const double code = of_module ? module_code(celsius()) : chip_code(celsius());
    const std::uint32_t now = are_thermometers_silent() ? 0 : ten_bits(code);
    const bool has_worked = !of_module || !measures_work_by_pulses || laser.pulses != 0;
    const std::uint32_t at_work = has_worked ? now : 0;
    // Then it was as warm as its surroundings.
    const std::uint32_t in_standby = of_module ? ten_bits(module_code(surroundings)) : now;
    return static_cast<std::uint8_t>((in_standby | now << 10 | at_work << 20) >> 8 * place);
}

void Fenwa::follow_registers() {
    PulsedLaser::Currents currents = {};
    if (is_armed_ && number(repeats) != 0) {
        const unsigned selected = number(selection);
        const unsigned codes[] = {number(group_codes), number(group_codes + 1),
                                  number(group_codes + 2)};
        if (selected & 1) currents[A0] = 9.86 * codes[A0];
        if (selected & 2) currents[B0] = 9.86 * codes[B0];
        if (selected & 4) currents[B1] = std::max(0.0, 8.297 * codes[B1] - 82.108);
        const bool has_dots = (selected & 3) != 0;
        if (has_dots && (number(follower_enables) & 0x20))
            currents[S0] = 5.254 * number(follower_codes);
        if (has_dots && (number(follower_enables) & 0x10))
            currents[S1] = 5.254 * number(follower_codes + 1);
    }
    laser.drive(currents);
}

// Stand-ins for infrared light.
constexpr double infrared_kelvin = 2300, lux_a_milliampere = 3;

Lamp::Dose Fenwa::dose(std::uint64_t from, std::uint64_t until) const {
    return {lux_a_milliampere * laser.charge(from, until)[B1], infrared_kelvin, true};
}

Lamp::Dose Fenwa::Group::dose(std::uint64_t from, std::uint64_t until) const {
    return {lux_a_milliampere * laser.charge(from, until)[channel], infrared_kelvin, true};
}

} // namespace chip
