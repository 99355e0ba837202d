/*
 * Decodes the firmware's words into the gains, scales and matrices of two control loops, and finds
 * the currents in which those loops come to rest. The constructor keeps only the decoded numbers,
 * so registers written later don't count until a new object is built. balance() asks a Trial for
 * the readings at test currents, turns them into places and heights, and solves for the currents
 * that remove the error. Readings and currents must always belong together, because the coils' own
 * fields are subtracted from what the sensors saw.
 */
#include "chip/devices/actuator/position_loops.h"

#include <algorithm>

namespace chip {

namespace {

/// Both loops settle in some ten milliseconds at the usual gain.
constexpr double hertz_a_gain = 20, quality = 0.6;
constexpr double strongest = 150; ///< mA

// Addresses of 16-bit words. The twelve from hall_words on end just before sideways_gain, and
// focus_mode and switches follow sideways_mode as 0x55 and 0x56.
enum : std::uint8_t {
    hall_words = 0x1C,
    sideways_gain = 0x28,
    focus_scale = 0x42,
    focus_fields = 0x44,
    focus_gain = 0x47,
    sideways_mode = 0x54,
    focus_mode,
    switches
};
enum : std::uint16_t {
    is_enabled = 1 << 0,
    is_switched = 1 << 3,
    sideways_is_open = 1 << 0,
    focus_is_open = 1 << 1,
    halls_are_exchanged = 1 << 15
};

// Moves the sign bit up to bit 31, and the arithmetic shift back copies it downwards: 0xFFFF with
// a width of 16 gives -1. The width must be 1 to 32.
double signed_number(std::uint32_t bits, unsigned width) {
    const auto value = static_cast<std::int32_t>(bits << (32 - width));
    return value >> (32 - width);
}

} // namespace

// Being enabled isn't enough to close a loop: mode 9 closes it if its bit in the switches is
// clear, mode 1 never does. The floor of 1 hertz keeps a gain of 0 from making a spring without
// stiffness, whose period would be infinite.
PositionLoops::Loop PositionLoops::loop(std::uint16_t mode, bool is_open, double gain) {
    return {(mode & is_enabled) != 0,
            (mode & is_enabled) != 0 && (mode & is_switched) != 0 && !is_open,
            gain,
            {.hertz = std::max(1.0, hertz_a_gain * std::abs(gain)), .quality = quality}};
}

PositionLoops::PositionLoops(const Registers& word, bool is_difference, double codes_a_milliampere)
    : codes_a_milliampere_(codes_a_milliampere), is_difference_(is_difference) {
    const auto fixed = [&](unsigned address, int fraction_bits) {
        return std::ldexp(signed_number(word(static_cast<std::uint8_t>(address)), 16),
                          -fraction_bits);
    };
    const auto pair = [&](unsigned address, int fraction_bits) {
        return Pair{fixed(address, fraction_bits), fixed(address + 1, fraction_bits)};
    };
    // Joins 19 bits: the word at the address, then the top three bits of the word two further on.
    // With 14 bits of fraction, 0x0800 and 0 make 2048 * 8 / 16384 = 1.
    const auto gain = [&](std::uint8_t at) {
        const std::uint32_t low = word(static_cast<std::uint8_t>(at + 2)) >> 13;
        return std::ldexp(signed_number(std::uint32_t{word(at)} << 3 | low, 19), -14);
    };
    const std::uint16_t open = word(switches);
    focus_ = loop(word(focus_mode), (open & focus_is_open) != 0, gain(focus_gain));
    sideways_ = loop(word(sideways_mode), (open & sideways_is_open) != 0, gain(sideways_gain));

    first_coil_ = (open & halls_are_exchanged) != 0;
    hall_scale_ = pair(hall_words, 11);
    hall_field_ = pair(hall_words + 2, 14);
    to_place_ = {pair(hall_words + 4, 14), pair(hall_words + 6, 14)};
    to_coils_ = {pair(hall_words + 8, 12), pair(hall_words + 10, 12)};
    // Twenty bits from two neighbouring words, so 0x0400 and 0 give a scale of 1.
    const std::uint32_t scale = std::uint32_t{word(focus_scale)} << 4 | word(focus_scale + 1) >> 12;
    scale_ = std::ldexp(signed_number(scale, 20), -14);
    own_field_ = fixed(focus_fields, 11);
    place_field_ = pair(focus_fields + 1, 11);
}

// Takes the coil's share out of each count. If first_coil_ is 1, the XOR pairs hall 0 with coil 1
// and hall 1 with coil 0.
PositionLoops::Pair PositionLoops::halls(const LensReadings& readings,
                                         const CoilCurrents& currents) const {
    Pair codes;
    for (unsigned hall = 0; hall < codes.size(); ++hall)
        codes[hall] =
            hall_scale_[hall] * readings.halls[hall] -
            hall_field_[hall] * codes_a_milliampere_ * currents.sideways[hall ^ first_coil_];
    return codes;
}

PositionLoops::Pair PositionLoops::place(const LensReadings& readings,
                                         const CoilCurrents& currents) const {
    const Pair codes = halls(readings, currents);
    return {to_place_[0][0] * codes[0] + to_place_[1][0] * codes[1],
            to_place_[0][1] * codes[0] + to_place_[1][1] * codes[1]};
}

// Removes the focus coil's field and the sideways place's influence before scaling, so those
// corrections are in the sensor's units and not in the result's.
double PositionLoops::height(const LensReadings& readings, const CoilCurrents& currents) const {
    const Pair sideways = place(readings, currents);
    const double cells =
        readings.focus[0] + (is_difference_ ? -readings.focus[1] : readings.focus[1]);
    return scale_ * (cells - own_field_ * codes_a_milliampere_ * currents.focus -
                     place_field_[0] * sideways[0] - place_field_[1] * sideways[1]);
}

CoilCurrents PositionLoops::balance(const CoilCurrents& asked, double height, const Pair& place,
                                    const Trial& trial) const {
    CoilCurrents currents = asked;
    // Each loop moves what the other one's sensors see, but little.
    for (unsigned pass = 0; pass < 2; ++pass) {
        // Focus comes last, so its answer fits the final sideways currents; the second pass lets
        // the sideways loop see the focus current found in the first.
        if (sideways_.is_closed) balance_sideways(currents, place, trial);
        if (focus_.is_closed) balance_focus(currents, height, trial);
    }
    return currents;
}

void PositionLoops::balance_sideways(CoilCurrents& currents, const Pair& target,
                                     const Trial& trial) const {
    // Three trials are enough if the sensors answer linearly: one without sideways current, and
    // one with 1 mA in each coil. If they add (2, 0) and (0, 4), an error of (10, 20) needs 5 mA
    // in both.
    const auto seen = [&](double first, double second) {
        currents.sideways = {first, second};
        return place(trial(currents), currents);
    };
    const Pair origin = seen(0, 0), first = seen(1, 0), second = seen(0, 1);
    const Pair error = {target[0] - origin[0], target[1] - origin[1]};
    const double a = first[0] - origin[0], b = second[0] - origin[0];
    const double c = first[1] - origin[1], d = second[1] - origin[1];
    const double determinant = a * d - b * c;

    // It drives the coils by its own idea of them. Where that is wrong, the lens runs away.
    const Pair &x = to_coils_[0], &y = to_coils_[1];
    // Trace and determinant of the true response times the firmware's matrix. Both are positive
    // just when both eigenvalues have positive real parts, so that an integrating loop settles.
    // This also keeps the determinant below from being zero.
    const double trace = a * x[0] + b * x[1] + c * y[0] + d * y[1];
    const double response = determinant * (x[0] * y[1] - x[1] * y[0]);
    if (trace > 0 && response > 0 && sideways_.gain > 0)
        currents.sideways = {(d * error[0] - b * error[1]) / determinant,
                             (a * error[1] - c * error[0]) / determinant};
    else
        currents.sideways = {std::copysign(strongest, x[0] * error[0] + y[0] * error[1]),
                             std::copysign(strongest, x[1] * error[0] + y[1] * error[1])};
    for (double& current : currents.sideways)
        current = std::clamp(current, -strongest, strongest);
}

// Newton's method, with a slope taken from 1 mA more: errors of 50 at 0 mA and 48 at 1 mA lead to
// 25 mA.
void PositionLoops::balance_focus(CoilCurrents& currents, double target, const Trial& trial) const {
    const auto error = [&](double current) {
        currents.focus = current;
        return target - height(trial(currents), currents);
    };
    double current = 0;
    for (unsigned pass = 0; pass < 5; ++pass) {
        const double here = error(current), slope = here - error(current + 1);
        // A slope against the gain's sign drives the lens away until the current is at its limit.
        // Zero ends here too, before the division.
        if (slope * focus_.gain <= 0) {
            current = std::copysign(strongest, here * focus_.gain);
            break;
        }
        current = std::clamp(current + here / slope, -strongest, strongest);
    }
    // The trials left their own current in there, so the result has to be written last.
    currents.focus = current;
}

} // namespace chip
