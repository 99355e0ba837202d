#pragma once
// Arithmetic that gives the same on both processors, whatever the operands.

#include "arch/saturate.h"

#include <cmath>
#include <cstdint>
#include <type_traits>

namespace aaa {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using s16 = std::int16_t;
using s32 = std::int32_t;
using s64 = std::int64_t;

using arch::saturate;

/// A divisor of 0 gives 0.
template <typename A, typename B>
constexpr auto quotient(A dividend, B divisor) -> decltype(dividend / divisor) {
    return divisor != 0 ? dividend / divisor : 0;
}
constexpr u64 rounded_quotient(u64 dividend, u64 divisor) {
    return quotient(dividend + divisor / 2, divisor);
}

// The C libraries' single-precision functions differ in their last bit. Computed in double
// precision and rounded, they agree.
inline float power(float base, float exponent) { return float(std::pow(double(base), exponent)); }
inline float exponential(float x) { return float(std::exp(double(x))); }
inline float exponential2(float x) { return float(std::exp2(double(x))); }
inline float logarithm(float x) { return float(std::log(double(x))); }
inline float logarithm2(float x) { return float(std::log2(double(x))); }
inline float logarithm10(float x) { return float(std::log10(double(x))); }

/// The C library's generator is shared by all tasks, and differs between libraries.
class Random {
  public:
    explicit constexpr Random(u64 seed) : state_(seed) {}

    constexpr u32 next() {
        u64 bits = state_ += 0x9e3779b97f4a7c15;
        bits = (bits ^ bits >> 30) * 0xbf58476d1ce4e5b9;
        return u32((bits ^ bits >> 27) * 0x94d049bb133111eb >> 32);
    }
    /// From 0 up to, but without, the limit.
    constexpr u32 below(u32 limit) { return u32(u64{next()} * limit >> 32); }
    constexpr float between(float low, float high) {
        return low + (high - low) * float(next() >> 8) / (1 << 24);
    }

  private:
    u64 state_;
};

} // namespace aaa
