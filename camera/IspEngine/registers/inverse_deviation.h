#pragma once
// The noise filters' tables hold 1 / deviation as a small floating-point number.

#include "camera/IspEngine/registers/field.h"
#include "arch/saturate.h"

#include <algorithm>
#include <cmath>

namespace isp::inverse_deviation {

inline constexpr Field<> fraction = {0, 0, 16};
inline constexpr Field<std::int32_t> exponent = {0, 16, 6};
inline constexpr std::int32_t smallest_exponent = -32, largest_exponent = 31;

/// (1 + fraction / 65536) x 2^exponent, as near to the value as that gets.
inline std::uint32_t encoded(float value) {
    if (!(value > 0)) return exponent(smallest_exponent).bits;
    const std::int32_t power = std::clamp(std::ilogb(value), smallest_exponent, largest_exponent);
    const float rest = (std::ldexp(value, -power) - 1) * 65536;
    return (fraction(arch::saturate<std::uint16_t>(rest)) | exponent(power)).bits;
}

} // namespace isp::inverse_deviation
