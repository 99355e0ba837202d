#pragma once
// The OTP of the dot projector's module, Bexil: its two layouts, and what is read from them. Any
// bytes may come.

#include <array>
#include <cstdint>
#include <span>

namespace bexil {

using Otp = std::array<std::uint8_t, 216>;
using Serial = std::array<char, 18>;
using Thermistor = std::array<float, 3>; ///< the Steinhart-Hart coefficients

/// Where things lie.
struct Layout {
    std::size_t size;
    std::array<std::uint8_t, 7> parts; ///< in the report's order
    std::uint8_t configuration;        ///< its first byte is the build
    std::uint8_t serial, thermistor, emitters, deadEmitters;
    std::span<const char* const> emitterNames;
};
const Layout& layout_of(const Otp& otp);

/// Makes it of 11 bytes. A wrong check character gives the warning, which takes the bytes as text.
Serial base34(const std::uint8_t* code, const char* warning, int debugLevel);
Serial serial_of(const Otp& otp);
Thermistor thermistor_of(const Otp& otp, int debugLevel);
void print_report(const Otp& otp, const Serial& serial, const Thermistor& ntc, int debugLevel);

} // namespace bexil
