/*
 * Turns bus writes into a coil code and the code into lens motion. receive() sorts a write into a
 * command word for take(), a pulse train for pulse(), or a setting, and the first two can end in
 * drive(). drive() puts a move at the front of the history, and height() evaluates that history
 * for a given time, so the lens needs no periodic update.
 */
#include "chip/devices/actuator/actuator.h"

#include <algorithm>

namespace chip {

namespace {

// Placeholders.
constexpr double bottom_stop = -30, top_stop = 500, sag_a_g = 20; // µm
// In ticks of the 24 MHz counter, time constants of 2 ms and 4 ms.
constexpr double tuned_ticks = 2 * 24'000, untuned_ticks = 4 * 24'000;
/// The time of charge, in µs, that brings a lens to its infinity code and to its macro code.
constexpr double infinity_charge = 24'000, macro_charge = 700'000;

constexpr std::size_t moves_kept = 256;
constexpr unsigned code_mask = 0x3FF;
enum : std::uint8_t { pulse_start = 0x0A, pulse_count = 0x11, period_low, period_high };

} // namespace

Actuator::Actuator(Clock& clock, const ActuatorChip& chip, double focal_millimetres)
    : PoweredChip(1), clock_(clock), chip_(chip),
      focal_millimetres_(focal_millimetres), moves_{{0, bottom_stop, bottom_stop, untuned_ticks}} {}

void Actuator::restart() {
    // Cleared first, since drive() picks the time constant by it.
    tuned_ = false;
    drive(0);
}

std::uint8_t Actuator::fetch(std::uint16_t address) {
    if (address > 1) return PoweredChip::fetch(address);
    return static_cast<std::uint8_t>(address == 0 ? chip_.identity >> 8 : chip_.identity);
}

void Actuator::receive(std::span<const std::uint8_t> bytes) {
    PoweredChip::receive(bytes);
    if (bytes.size() < 2) return; // a read follows
    const bool plain = chip_.code_register == ActuatorChip::no_register;
    if (chip_.by_charge && bytes[0] == pulse_start)
        pulse();
    else if (!chip_.by_charge &&
             (plain ? bytes.size() == 2 : bytes.size() == 3 && bytes[0] == chip_.code_register))
        take(bytes.end()[-2] << 8 | bytes.back());
    else
        tuned_ = true;
}

void Actuator::take(unsigned word) {
    // With codes from 0xC000 to 0xC7FF and no shift, 0xC1F4 is in range and its low ten bits give
    // code 500.
    if (chip_.codes.has(word))
        drive(word >> chip_.shift & code_mask);
    else if (chip_.off.has(word))
        drive(0);
    else
        tuned_ = true;
}

void Actuator::pulse() {
    const unsigned count = number(pulse_count);
    if ((count & 0x80) == 0) return drive(0);
    // Count 0x85 makes 60 pulses and a period word of 59 makes 6000, together 360,000 µs. With
    // codes 320 and 620 the share is 0.497 and the code 469.
    const double pulses = ((count & 0x7F) + 1) * 10.0;
    const double period = ((number(period_high) << 8 | number(period_low)) + 1) * 100.0;
    const double share = (pulses * period - infinity_charge) / (macro_charge - infinity_charge);
    const double code = std::lerp(chip_.infinity_code, chip_.macro_code, share);
    drive(static_cast<unsigned>(std::clamp<double>(code, 0, code_mask)));
}

void Actuator::set_gravity(double z) {
    gravity_ = z;
    drive(code_);
}

void Actuator::drive(unsigned code) {
    code_ = code;
    const double lift = (static_cast<double>(code) - chip_.infinity_code) *
                        ActuatorChip::milliamperes_a_code * chip_.micrometres_a_milliampere;
    const std::uint64_t now = clock_.now();
    // height() runs before the push, so the new move starts where the old one has got to and the
    // lens does not jump.
    moves_.push_front({now, height(now),
                       std::clamp(lift - sag_a_g * gravity_, bottom_stop, top_stop),
                       (tuned_ ? tuned_ticks : untuned_ticks) * settling_factor});
    if (moves_.size() > moves_kept) moves_.pop_back();
}

double Actuator::height(std::uint64_t time) const {
    for (const Move& move : moves_)
        if (time >= move.start)
            return std::lerp(move.to, move.from,
                             std::exp(-static_cast<double>(time - move.start) / move.ticks));
    return moves_.back().from;
}

} // namespace chip
