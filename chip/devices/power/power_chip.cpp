/*
 * Simulates the registers of a power-management chip. Each write is stored first; a write to the
 * converter's selector then runs a conversion, and one in the range of the outputs calls the
 * listener. A conversion takes its reading from a forced value, a fixed one or the table of
 * probes, where the regulator's own enable bit decides whether there is anything to read. The
 * outcome goes into plain registers, which later reads fetch.
 */
#include "chip/devices/power/power_chip.h"

#include "camera/drivers/POWER/Pirol/pirol_registers.h"

namespace chip {

namespace {

namespace pirol {

using namespace pirol_registers;

constexpr std::uint8_t result_invalid = 0x80, result_overflow = 0x40;

/// A channel of the converter that watches a regulator.
struct Probe {
    std::uint8_t channel;
    std::uint16_t regulator;
    std::uint16_t reading; ///< while the regulator is on
};
/// A count of the converter is `step` / 10,000 mV, or `step` / 10 µA.
constexpr std::uint16_t counts(std::uint32_t millivolts_or_milliamperes, std::uint32_t step) {
    // Half a step is added so that the division rounds to the nearest count: 3300 mV at a step of
    // 12210 is 2702.7 and gives 2703. Results must stay below 4096, as convert() passes on only 12
    // bits.
    return static_cast<std::uint16_t>((millivolts_or_milliamperes * 10'000 + step / 2) / step);
}
// clang-format off
constexpr Probe probes[] = {
    // voltage                                  current
    {153, lens_supply,   counts(3300, 12210)}, {185, lens_supply,   counts( 200, 25600)},
    { 18, ldo_4,         counts(2800, 17300)}, { 19, ldo_4,         counts(  20,  1775)},
    { 20, ldo_9,         counts(2800, 12210)}, { 21, ldo_9,         counts(  40,  2477)},
    { 22, ldo_10,        counts(1100,  3663)}, { 23, ldo_10,        counts( 150,  7490)},
    { 24, ldo_15,        counts(1100,  3663)}, { 25, ldo_15,        counts(  80,  2093)},
    { 26, ldo_17,        counts(2800, 17300)}, { 27, ldo_17,        counts(  20,  1775)},
    { 28, ldo_18,        counts(1100,  3663)}, { 29, ldo_18,        counts(  80,  2093)},
    { 30, ldo_19,        counts(2800, 17300)}, { 31, ldo_19,        counts(  20,  1775)},
    { 32, ldo_20,        counts(3300, 17300)}, { 33, ldo_20,        counts(  20,  1775)},
    { 34, ldo_21,        counts(3300, 17300)}, { 35, ldo_21,        counts(  20,  1775)},
    { 36, ldo_22,        counts(2800, 12210)}, { 37, ldo_22,        counts(  40,  2477)},
    { 10, regulator_30d, counts(1200,  3663)},
    {240, regulator_30e, counts(3300, 12210)},
};
// clang-format on
constexpr std::uint8_t battery_channel = 0;
constexpr std::uint16_t battery_at_3750_mv = 2048, die_at_30_degrees = 3434;

constexpr bool is_thermometer(std::uint8_t channel) {
    return channel == 88 || (channel >= 112 && channel <= 121);
}

} // namespace pirol

} // namespace

PowerChip::PowerChip() { set_number(pirol::identification, 1, 0x42); }

void PowerChip::store(std::uint16_t address, std::uint8_t value) {
    // The byte must be in place before the listener runs, since the listener asks is_on(), which
    // reads it. Writing an unchanged value calls the listener too.
    SmbusRegisters::store(address, value);
    if (address == pirol::adc_select) convert(value);
    if (address >= pirol::lens_supply && address <= pirol::tuskin_status && listener_) listener_();
}

std::uint8_t PowerChip::fetch(std::uint16_t address) {
    // The test mode is worked out at each read, so it closes again as soon as one byte of the code
    // is overwritten.
    return address == pirol::test_mode ? is_unlocked() : SmbusRegisters::fetch(address);
}

bool PowerChip::is_unlocked() const {
    std::uint16_t address = pirol::unlock;
    // The code lies in consecutive registers, its first byte at the lowest address.
    for (const std::uint8_t byte : unlock_code)
        if (number(address++) != byte) return false;
    return true;
}

std::uint16_t PowerChip::measure(std::uint8_t channel) const {
    // A forced reading comes first, so it holds even for a channel whose regulator is off, and a
    // forced 0 counts as well.
    if (const auto found = forced_.find(channel); found != forced_.end()) return found->second;
    if (channel == pirol::battery_channel) return pirol::battery_at_3750_mv;
    if (pirol::is_thermometer(channel)) return pirol::die_at_30_degrees;
    for (const pirol::Probe& probe : pirol::probes)
        if (probe.channel == channel && is_on(probe.regulator)) return probe.reading;
    return 0;
}

/// A conversion is over before the next transfer can ask for it.
void PowerChip::convert(std::uint8_t channel) {
    const std::uint32_t reading = measure(channel);
    const std::uint32_t flags = converter == Converter::invalid    ? pirol::result_invalid
                                : converter == Converter::overflow ? pirol::result_overflow
                                                                   : 0;
    // The low four bits share their register with the flags, and the upper eight follow in the
    // next: 0x123 with an overflow becomes 0x43, 0x12.
    set_number(pirol::adc_result, 1, flags | (reading & 0xf));
    set_number(pirol::adc_result + 1, 1, reading >> 4);
    set_number(pirol::adc_status, 1, converter != Converter::never_ready);
}

} // namespace chip
