#pragma once
// The ways in which factories store numbers in a module's memory.

#include "camera/drivers/NVMParser/layout/bytes.h"

using tagRCAM_FLOAT_16 = std::uint16_t; ///< IEEE half precision
using tagRCAM_FLOAT_24 = std::uint32_t; ///< sign, 7 bits of exponent with bias 63, 16 of mantissa

namespace nvm {

// Exact. There are neither subnormal numbers (they are 0) nor not-a-number (it is infinite).
float Float16ToFloat32(tagRCAM_FLOAT_16 half);
float Float24ToFloat32(tagRCAM_FLOAT_24 value);
constexpr float Fixed8_8ToFloat32(std::int16_t value) { return value / 256.0f; }

/// The low intBits + fracBits bits of `word` in two's complement, divided by 2 to the `shift`.
float ConvertQS(std::uint32_t word, unsigned intBits, unsigned fracBits, unsigned shift);
/// Sign and magnitude, with 1 for plus in the bit above the fields. The stored fraction is one too
/// large, and the sign acts on it only where there is no integer part.
float ConvertAS(std::uint32_t word, unsigned intBits, unsigned fracBits, float scale, float offset);

struct Encoding {
    enum Form : std::uint8_t { unsigned_, signed_, real, twos_complement, sign_magnitude };

    Form form;
    std::uint8_t bytes;
    bool big_endian = false;
    std::uint8_t int_bits = 0, frac_bits = 0, shift = 0;
    float offset = 0; ///< of sign_magnitude
    float factor = 1;
    bool in_double = false; ///< sign_magnitude of up to four bytes, too

    constexpr Encoding times(float more) const {
        Encoding scaled = *this;
        scaled.factor *= more;
        return scaled;
    }
    constexpr bool is_integer() const { return form <= signed_ && factor == 1; }
    /// Every stored value has an exact double.
    double read(Bytes block, std::size_t at) const;
};

// Little-endian, but for those with "be".
inline constexpr Encoding u8{Encoding::unsigned_, 1}, s8{Encoding::signed_, 1};
inline constexpr Encoding u16{Encoding::unsigned_, 2}, s16{Encoding::signed_, 2};
inline constexpr Encoding u16be{Encoding::unsigned_, 2, true}, s16be{Encoding::signed_, 2, true};
inline constexpr Encoding u24be{Encoding::unsigned_, 3, true}, u32be{Encoding::unsigned_, 4, true};
inline constexpr Encoding f16{Encoding::real, 2}, f24{Encoding::real, 3};
inline constexpr Encoding f32{Encoding::real, 4}, f64{Encoding::real, 8};
inline constexpr Encoding s8_8 = s16.times(1.0f / 256);

/// As ConvertQS, of big-endian bytes.
constexpr Encoding qs(std::uint8_t int_bits, std::uint8_t frac_bits, std::uint8_t shift = 0) {
    const auto bytes = static_cast<std::uint8_t>((int_bits + frac_bits + 7) / 8);
    return {Encoding::twos_complement, bytes, true, int_bits, frac_bits, shift};
}
/// As ConvertAS with scale 1, of big-endian bytes. More than four bytes get double precision.
constexpr Encoding as(std::uint8_t int_bits, std::uint8_t frac_bits, float offset = 0) {
    const auto bytes = static_cast<std::uint8_t>((int_bits + frac_bits + 8) / 8);
    return {Encoding::sign_magnitude, bytes, true, int_bits, frac_bits, 0, offset};
}

/// For formulas, which are in single precision: single(f16, block, 6).
inline float single(const Encoding& encoding, Bytes block, std::size_t at) {
    return static_cast<float>(encoding.read(block, at));
}

} // namespace nvm
