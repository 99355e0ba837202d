/*
 * Turns two-byte words from the bus into a coil current for the floating lens. receive() sorts
 * writes by length: one byte sets whether reads identify the chip, two bytes go to take(), which
 * ignores moves until the wake-up word has come. Changes of code or gravity and a restart end in
 * drive().
 */
#include "chip/devices/actuator/word_actuator.h"

namespace chip {

namespace {

/// Commands are in the five highest bits.
constexpr unsigned command_bits = 0xF800, move_command = 0xD000, rest_command = 0x5000;
constexpr unsigned wake_up_word = 0xF821;
constexpr std::uint8_t identify_byte = 0xC0, word_actuator_identity = 0x0C;

} // namespace

void WordActuator::set_gravity(const Vector3& gravity) {
    lens_.set_gravity(gravity);
    drive();
}

void WordActuator::restart() {
    code_ = zero_code;
    is_awake_ = is_identifying_ = false;
    drive();
}

void WordActuator::receive(std::span<const std::uint8_t> bytes) {
    next_ = 0;
    if (bytes.size() == 1) is_identifying_ = bytes[0] == identify_byte;
    if (bytes.size() == 2) take(bytes[0] << 8 | bytes[1]);
}

std::uint8_t WordActuator::send() {
    // Only the second byte read after a write carries the identity.
    return is_identifying_ && next_++ == 1 ? word_actuator_identity : std::uint8_t{0};
}

void WordActuator::take(unsigned word) {
    if (word == wake_up_word) is_awake_ = true;
    const unsigned command = word & command_bits;
    if (!is_awake_ || (command != move_command && command != rest_command)) return;
    code_ = static_cast<int>(word & 0x3FF);
    drive();
}

void WordActuator::drive() {
    // Code 512 means no current; 1023 gives 511 / 8.525, about 59.9 mA.
    const double current = (code_ - zero_code) / codes_a_milliampere;
    lens_.drive({.currents = {.focus = has_power() ? current : 0}});
}

} // namespace chip
