/*
 * Names the barometer's registers and computes pascal and celsius from its raw counts. The driver
 * reads a block of coefficients straight into one of two packed structs, then calls that struct's
 * compensate() for each measurement. Temperature is worked out first because the pressure formula
 * depends on it.
 */
#pragma once
// The barometer, for its driver and its model: registers, and what its counts mean by the maker's
// two published formulas.

#include <cstdint>

namespace bmp284_registers {

// The addresses below all include this bit.
inline constexpr std::uint8_t read_bit = 0x80;
inline constexpr std::uint8_t device = 0x80, version = 0x81;
inline constexpr std::uint8_t legacy_coefficients = 0x8b, floating_coefficients = 0x8c;
inline constexpr std::uint8_t revision = 0xa3, trim = 0xa4; ///< bits 0 and 1 tell the layout
inline constexpr std::uint8_t pin_mode = 0xef, interrupts = 0xf0, output = 0xf1, latch = 0xf2;
inline constexpr std::uint8_t control = 0xf4, configuration = 0xf5, data = 0xff;

inline constexpr std::uint8_t device_id = 0xe4, version_id = 0x28;
inline constexpr std::uint8_t active_low = 1, active_high = 7;  ///< of `pin_mode`
inline constexpr std::uint8_t data_ready = 6;                   ///< of `interrupts`
inline constexpr std::uint8_t mode = 3, forced = 1, normal = 3; ///< of `control`
inline constexpr std::uint8_t standby_time = 0xe0;              ///< of `configuration`

struct Counts {
    std::uint32_t pressure, temperature;
};
struct Reading {
    double pascal, celsius;
};

/// Goes with counts of 20 bits, high byte first.
struct [[gnu::packed]] LegacyCoefficients {
    // Order and width of the fields are those of the chip's bytes, so they can't be rearranged.
    std::uint16_t t1;
    std::int16_t t2, t3;
    std::uint16_t p1;
    std::int16_t p2, p3, p4, p5, p6, p7, p8, p9;
    std::int8_t p10, unused;

    constexpr Reading compensate(Counts counts) const {
        const double offset = counts.temperature / 131072. - t1 / 8192.;
        const double fine = (counts.temperature / 16384. - t1 / 1024.) * t2 + offset * offset * t3;
        // u is 0 at 25 degrees. With t1 = 16384, t2 = 16000, t3 = 0 and a count of 393216, fine is
        // 8 * 16000 = 128000, which gives 25 and u = 0.
        const double celsius = fine / 5120, u = fine / 2 - 64000;
        const double zero = (u * u * p6 / 32768 + u * p5 * 2) / 4 + p4 * 65536.;
        const double span = (1 + (p3 * u * u / 524288 + p2 * u) / 524288 / 32768) * p1;
        // Happens when p1 is 0, for example; the temperature is still good.
        if (span == 0) return {0, celsius};
        const double p = (1048576. - counts.pressure - zero / 4096) * 6250 / span, q = p / 256;
        return {p + (p9 * p * p / 0x1p31 + p8 * p / 32768 + p10 * q * q * q / 131072 + p7) / 16,
                celsius};
    }
};
static_assert(sizeof(LegacyCoefficients) == 26);

/// Goes with counts of 24 bits, low byte first.
struct [[gnu::packed]] FloatingCoefficients {
    std::uint16_t t1, t2;
    std::int8_t t3;
    std::int16_t p1, p2;
    std::int8_t p3, p4;
    std::uint16_t p5, p6;
    std::int8_t p7, p8;
    std::int16_t p9;
    std::int8_t p10, p11, unused;

    constexpr Reading compensate(Counts counts) const {
        // The product is a double, so a count below the reference goes negative instead of
        // wrapping.
        const double d = counts.temperature - t1 * 256., p = counts.pressure;
        // Already in degrees: d = 1048576 with t2 = 25600 and t3 = 0 gives 25.
        const double t = d * t2 * 0x1p-30 + d * d * t3 * 0x1p-48;
        const double zero = p5 * 8. + t * (p6 / 64. + t * (p7 / 256. + t * p8 / 32768));
        const double slope = (p1 - 16384) * 0x1p-20 +
                             t * ((p2 - 16384) * 0x1p-29 + t * (p3 * 0x1p-32 + t * p4 * 0x1p-37));
        return {zero + p * (slope + p * ((p9 + p10 * t) * 0x1p-48 + p * p11 * 0x1p-65)), t};
    }
};
// The driver reads as many bytes as the struct has, so a changed size would change the transfer.
static_assert(sizeof(FloatingCoefficients) == 22);

} // namespace bmp284_registers
