/*
 * Turns raw bits from a module's memory into floating-point numbers. Encoding::read gathers the
 * bytes into one word in the encoding's byte order, unscaled picks the conversion by form and
 * width, and the factor comes last. The Float and Convert functions serve both outside callers and
 * unscaled, so a change to one of them or to its helpers also changes what layouts decode. Nothing
 * here keeps state.
 */
#include "camera/drivers/NVMParser/layout/encoding.h"

#include <bit>
#include <cmath>

namespace nvm {

namespace {

// The count must be below 64, or the shift is undefined; a count of 0 gives 0.
constexpr std::uint64_t low_bits(std::uint64_t word, unsigned count) {
    return word & ((std::uint64_t{1} << count) - 1);
}

// Moves the field's top bit to bit 63, so that the shift back copies it downward and whatever lay
// above the field is lost. A width of 0 would mean a shift by 64, which is undefined.
constexpr std::int64_t sign_extended(std::uint64_t word, unsigned bits) {
    return bits == 0 ? 0 : static_cast<std::int64_t>(word << (64 - bits)) >> (64 - bits);
}

float widened(std::uint32_t value, unsigned exponent_bits, unsigned mantissa_bits) {
    constexpr std::uint32_t single_bias = 127, infinity = 0x7F800000;
    const std::uint32_t highest = (1u << exponent_bits) - 1, bias = highest / 2;
    const std::uint32_t exponent = value >> mantissa_bits & highest;
    const auto mantissa = static_cast<std::uint32_t>(low_bits(value, mantissa_bits));
    std::uint32_t bits = (value >> (exponent_bits + mantissa_bits) & 1) << 31;
    // As a half, 0x3C00 has exponent 15 and bias 15, so the new exponent is 15 + 127 - 15 = 127
    // and the result 1.0.
    if (exponent == highest)
        bits |= infinity;
    else if (exponent != 0)
        bits |= (exponent + single_bias - bias) << 23 | mantissa << (23 - mantissa_bits);
    return std::bit_cast<float>(bits);
}

template <typename Real>
Real sign_and_magnitude(std::uint64_t word, unsigned intBits, unsigned fracBits, Real scale,
                        Real offset) {
    const Real sign = (word >> (intBits + fracBits) & 1) != 0 ? 1 : -1;
    // Made signed before the subtraction, so that a stored 0 becomes -1 and doesn't wrap.
    const auto stored = static_cast<Real>(static_cast<std::int64_t>(low_bits(word, fracBits)) - 1);
    const Real fraction = std::ldexp(stored, -static_cast<int>(fracBits)) * scale;
    const auto whole = static_cast<Real>(low_bits(word >> fracBits, intBits));
    // With 2 integer and 4 fraction bits, 0011001 has a minus, whole 1 and fraction (9 - 1) / 16 =
    // 0.5, which makes 0.5 - 1 = -0.5.
    return offset + (intBits == 0 ? sign * fraction : fraction + sign * whole);
}

double real_number(std::uint64_t word, unsigned bytes) {
    const auto low = static_cast<std::uint32_t>(word);
    switch (bytes) {
    case 2:
        return Float16ToFloat32(static_cast<tagRCAM_FLOAT_16>(low));
    case 3:
        return Float24ToFloat32(low);
    case 4:
        return std::bit_cast<float>(low);
    default:
        return std::bit_cast<double>(word);
    }
}

double unscaled(const Encoding& encoding, std::uint64_t word) {
    const auto low = static_cast<std::uint32_t>(word);
    switch (encoding.form) {
    case Encoding::unsigned_:
        return static_cast<double>(word);
    case Encoding::signed_:
        return static_cast<double>(sign_extended(word, 8 * encoding.bytes));
    case Encoding::real:
        return real_number(word, encoding.bytes);
    case Encoding::twos_complement:
        return ConvertQS(low, encoding.int_bits, encoding.frac_bits, encoding.shift);
    case Encoding::sign_magnitude:
        break;
    }
    if (encoding.bytes <= 4 && !encoding.in_double)
        return ConvertAS(low, encoding.int_bits, encoding.frac_bits, 1, encoding.offset);
    return sign_and_magnitude<double>(word, encoding.int_bits, encoding.frac_bits, 1,
                                      encoding.offset);
}

} // namespace

float Float16ToFloat32(tagRCAM_FLOAT_16 half) { return widened(half, 5, 10); }
float Float24ToFloat32(tagRCAM_FLOAT_24 value) { return widened(value, 7, 16); }

float ConvertQS(std::uint32_t word, unsigned intBits, unsigned fracBits, unsigned shift) {
    // The sign is in the whole part, and the fraction is added to it as a positive number: with 2
    // bits each, 1101 is -1 + 1/4 = -0.75.
    const auto whole = static_cast<float>(sign_extended(std::uint64_t{word} >> fracBits, intBits));
    const auto fraction = static_cast<float>(low_bits(word, fracBits));
    return std::ldexp(whole + std::ldexp(fraction, -static_cast<int>(fracBits)),
                      -static_cast<int>(shift));
}

float ConvertAS(std::uint32_t word, unsigned intBits, unsigned fracBits, float scale,
                float offset) {
    return sign_and_magnitude(word, intBits, fracBits, scale, offset);
}

double Encoding::read(Bytes block, std::size_t at) const {
    const double value =
        unscaled(*this, big_endian ? block.big(at, bytes) : block.little(at, bytes));
    return factor == 1 ? value : value * factor;
}

} // namespace nvm
