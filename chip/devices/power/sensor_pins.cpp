/*
 * Keeps the clock gates and the general pins as two banks of registers, and tells one listener
 * after a write to either or a reset of both. Readers use offsets in the whole block, which word()
 * turns into a place in one bank.
 */
#include "chip/devices/power/sensor_pins.h"

namespace chip {

namespace {

constexpr std::uint64_t sensor_control = 0x22baa4000;
constexpr std::uint32_t first_gate = 0x200, first_general_pin = 0x4000;

/// Each gate has eight words. The first stops the clock; early boards have it in the sixth, and
/// their reset in the second.
constexpr auto gate_words = [] {
    auto all = words<32>("clock gate");
    // A set lowest bit stops a clock, so each gate starts stopped in both layouts: gate 1 has
    // words 8 and 13 set.
    for (std::size_t gate = 0; gate < all.size(); gate += 8)
        all[gate].reset = all[gate + 5].reset = 1;
    return all;
}();
constexpr auto general_words = words<10>("general pin");

} // namespace

SensorPins::SensorPins(Coprocessor& coprocessor)
    : gates_(*this, "clock gates", gate_words), general_(*this, "general pins", general_words) {
    coprocessor.attach(sensor_control + first_gate, 4 * gate_words.size(), gates_);
    coprocessor.attach(sensor_control + first_general_pin, 4 * general_words.size(), general_);
}

std::uint32_t SensorPins::word(std::uint32_t offset) {
    return static_cast<std::uint32_t>(offset < first_general_pin
                                          ? gates_[offset - first_gate]
                                          : general_[offset - first_general_pin]);
}

void SensorPins::reset() {
    gates_.reset();
    general_.reset();
    // Comes last, so that the listener finds both banks at their reset values.
    changed();
}

void SensorPins::changed() {
    if (listener_) listener_();
}

void SensorPins::Words::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    Registers::write(offset, bytes, value);
    pins_.changed();
}

} // namespace chip
