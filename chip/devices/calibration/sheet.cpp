/*
 * Turns numbers into the bit patterns of a calibration block and back. Code::encode takes `base`
 * and `scale` off a value and rounds the rest into the chosen form, with a helper struct for each
 * form that C++ has no type for; Sheet::store and Sheet::load lay the bits out in either byte
 * order. As `put` stores a number and at once loads it into the caller's field, both directions
 * have to agree about each form's layout.
 */
#include "chip/devices/calibration/sheet.h"

#include <bit>
#include <cmath>

namespace chip::calibration {

namespace {

/// The two short floats have a sign, an exponent and a mantissa, and no subnormal numbers.
struct ShortFloat {
    int exponent_bits, mantissa_bits;

    explicit ShortFloat(unsigned bytes)
        : exponent_bits(bytes == 2 ? 5 : 7), mantissa_bits(bytes == 2 ? 10 : 16) {}
    int bias() const { return (1 << (exponent_bits - 1)) - 1; }
    std::uint64_t sign_bit() const { return std::uint64_t{1} << (exponent_bits + mantissa_bits); }

    std::uint64_t encode(double value) const {
        int exponent;
        // frexp gives a fraction from 0.5 up to 1, so doubling it and taking 1 off leaves the
        // mantissa without its leading one. In two bytes, 1.5 has mantissa 0.5 and stored exponent
        // 15, and 15.5 * 1024 is 0x3E00. Zero needs its own test below, because frexp reports
        // exponent 0 for it, which would pass as a normal number.
        const double mantissa = 2 * std::frexp(std::fabs(value), &exponent) - 1;
        const int stored = exponent - 1 + bias();
        // A mantissa that rounds up to 1 carries into the exponent.
        const auto magnitude = value == 0 || stored <= 0
                                   ? 0
                                   : std::llround(std::ldexp(stored + mantissa, mantissa_bits));
        return (value < 0 ? sign_bit() : 0) | static_cast<std::uint64_t>(magnitude);
    }
    double decode(std::uint64_t bits) const {
        const double both = std::ldexp(static_cast<double>(bits % sign_bit()), -mantissa_bits);
        // The whole part is the stored exponent, the rest the mantissa: 0x3E00 gives 15.5, hence
        // 1.5 * 2^0. Stored exponent 0 reads as zero whatever the mantissa, the highest one as
        // infinity.
        const int stored = static_cast<int>(both);
        const double magnitude = stored == 0 ? 0
                                 : stored > 2 * bias()
                                     ? HUGE_VAL
                                     : std::ldexp(1 + both - stored, stored - bias());
        return bits & sign_bit() ? -magnitude : magnitude;
    }
};

/// The sign, 1 for plus, acts on the whole part alone, and the fraction is stored one too large.
struct SignAndMagnitude {
    int whole_bits, fraction_bits;

    explicit SignAndMagnitude(const Code& code)
        : whole_bits(static_cast<int>(code.whole_bits)),
          fraction_bits(8 * static_cast<int>(code.bytes) - 1 - whole_bits) {}

    std::uint64_t encode(double value) const {
        const std::int64_t steps = std::llround(std::ldexp(value, fraction_bits)) + 1;
        // The shift rounds down, so the fraction is never negative. With 3 whole and 12 fraction
        // bits, -1.25 is -5119 steps: whole part -2 and fraction 3073, stored as 0x2C01. Decoding
        // gives -2 + 3072 / 4096.
        const std::int64_t whole = steps >> fraction_bits;
        return std::uint64_t{whole >= 0} << (whole_bits + fraction_bits) |
               static_cast<std::uint64_t>(std::abs(whole) << fraction_bits |
                                          (steps - (whole << fraction_bits)));
    }
    template <typename Real>
    Real decode(std::uint64_t bits) const {
        const auto fraction = static_cast<std::int64_t>(bits % (std::uint64_t{1} << fraction_bits));
        const auto whole = static_cast<Real>((bits >> fraction_bits) % (1u << whole_bits));
        return std::ldexp(static_cast<Real>(fraction - 1), -fraction_bits) +
               (bits >> (whole_bits + fraction_bits) ? whole : -whole);
    }
};

} // namespace

std::uint64_t Code::encode(double value) const {
    const double number = (value - base) / scale;
    if (form == sign_and_magnitude) return SignAndMagnitude(*this).encode(number);
    if (form != real) return static_cast<std::uint64_t>(std::llround(number));
    if (bytes == 8) return std::bit_cast<std::uint64_t>(number);
    if (bytes == 4) return std::bit_cast<std::uint32_t>(static_cast<float>(number));
    return ShortFloat(bytes).encode(number);
}

double Code::decode(std::uint64_t bits) const {
    const unsigned spare = 64 - 8 * bytes;
    switch (form) {
    case natural:
        return base + scale * static_cast<double>(bits);
    // Shifting the top bit to bit 63 and back copies the sign downwards: 0xFFFD in two bytes
    // becomes -3.
    case integer:
        return base +
               scale * static_cast<double>(static_cast<std::int64_t>(bits << spare) >> spare);
    case sign_and_magnitude:
        if (bytes > 4) return base + SignAndMagnitude(*this).decode<double>(bits);
        return static_cast<float>(base) + SignAndMagnitude(*this).decode<float>(bits);
    case real:
        break;
    }
    if (bytes == 8) return std::bit_cast<double>(bits);
    return scale * (bytes == 4 ? std::bit_cast<float>(static_cast<std::uint32_t>(bits))
                               : ShortFloat(bytes).decode(bits));
}

void Sheet::store(std::size_t at, const Code& code, double value) const {
    const std::uint64_t bits = code.encode(value);
    // `i` counts from the lowest byte: 0x1234 as u16be puts 0x34 at `at + 1` and 0x12 at `at`.
    // Bits above `code.bytes` are dropped, which is what shortens a negative two's complement
    // number.
    for (unsigned i = 0; i < code.bytes; ++i)
        bytes_[at + (code.high_first ? code.bytes - 1 - i : i)] =
            static_cast<std::uint8_t>(bits >> 8 * i);
}

double Sheet::load(std::size_t at, const Code& code) const {
    std::uint64_t bits = 0;
    for (unsigned i = 0; i < code.bytes; ++i)
        bits = bits << 8 | bytes_[at + (code.high_first ? i : code.bytes - 1 - i)];
    return code.decode(bits);
}

} // namespace chip::calibration
