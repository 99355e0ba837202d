#include "chip/devices/power/power_chip.h"

namespace chip {

namespace {

namespace pirol {

enum : std::uint16_t {
    first_regulator = 0x0302,
    identity = 0x0360,
    last_switch = 0x091c,
    channel_select = 0x4000,
    result = 0x4001,
    conversion_status = 0x415a,
    test_mode = 0x7000,
    first_unlock_byte = 0x7001,
};
constexpr std::uint8_t result_invalid = 0x80, result_overflow = 0x40;

/// A channel of the converter that watches a regulator.
struct Probe {
    std::uint8_t channel;
    std::uint16_t regulator;
    std::uint16_t reading; ///< while the regulator is on
};
/// A count of the converter is `step` / 10,000 mV, or `step` / 10 µA.
constexpr std::uint16_t counts(std::uint32_t millivolts_or_milliamperes, std::uint32_t step) {
    return static_cast<std::uint16_t>((millivolts_or_milliamperes * 10'000 + step / 2) / step);
}
// clang-format off
constexpr Probe probes[] = {
    // voltage                          current
    {153, 0x302, counts(3300, 12210)}, {185, 0x302, counts(200, 25600)},
    { 18, 0x303, counts(2800, 17300)}, { 19, 0x303, counts( 20,  1775)},
    { 20, 0x304, counts(2800, 12210)}, { 21, 0x304, counts( 40,  2477)},
    { 22, 0x305, counts(1100,  3663)}, { 23, 0x305, counts(150,  7490)},
    { 24, 0x306, counts(1100,  3663)}, { 25, 0x306, counts( 80,  2093)},
    { 26, 0x307, counts(2800, 17300)}, { 27, 0x307, counts( 20,  1775)},
    { 28, 0x308, counts(1100,  3663)}, { 29, 0x308, counts( 80,  2093)},
    { 30, 0x309, counts(2800, 17300)}, { 31, 0x309, counts( 20,  1775)},
    { 32, 0x30a, counts(3300, 17300)}, { 33, 0x30a, counts( 20,  1775)},
    { 34, 0x30b, counts(3300, 17300)}, { 35, 0x30b, counts( 20,  1775)},
    { 36, 0x30c, counts(2800, 12210)}, { 37, 0x30c, counts( 40,  2477)},
    { 10, 0x30d, counts(1200,  3663)},
    {240, 0x30e, counts(3300, 12210)},
};
// clang-format on
constexpr std::uint8_t battery_channel = 0;
constexpr std::uint16_t battery_at_3750_mv = 2048, die_at_30_degrees = 3434;

constexpr bool is_thermometer(std::uint8_t channel) {
    return channel == 88 || (channel >= 112 && channel <= 121);
}

} // namespace pirol

} // namespace

PowerChip::PowerChip() { set_number(pirol::identity, 1, 0x42); }

void PowerChip::store(std::uint16_t address, std::uint8_t value) {
    SmbusRegisters::store(address, value);
    if (address == pirol::channel_select) convert(value);
    if (address >= pirol::first_regulator && address <= pirol::last_switch && listener_)
        listener_();
}

std::uint8_t PowerChip::fetch(std::uint16_t address) {
    return address == pirol::test_mode ? is_unlocked() : SmbusRegisters::fetch(address);
}

bool PowerChip::is_unlocked() const {
    std::uint16_t address = pirol::first_unlock_byte;
    for (const std::uint8_t byte : unlock_code)
        if (number(address++) != byte) return false;
    return true;
}

std::uint16_t PowerChip::measure(std::uint8_t channel) const {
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
    set_number(pirol::result, 1, flags | (reading & 0xf));
    set_number(pirol::result + 1, 1, reading >> 4);
    set_number(pirol::conversion_status, 1, converter != Converter::never_ready);
}

} // namespace chip
