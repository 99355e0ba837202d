// The real transforms: a complex one of half the length, whose bins are then pulled apart. A vector
// holds two complex values.

#include "alwayson/audio/dsp/dsp.h"
#include "alwayson/audio/dsp/lanes.h"

#include <array>
#include <bit>
#include <numbers>

namespace dsp {
namespace {

constexpr unsigned reversed(unsigned index, unsigned count) {
    unsigned result = 0;
    for (unsigned bit = 1; bit < count; bit *= 2)
        result = result * 2 + ((index & bit) != 0);
    return result;
}

/// The conjugates of two twiddles, laid out for turn(): each cosine twice, each sine with both
/// signs.
struct Twiddles {
    Lanes cosines, sines;
};
constexpr Twiddles twiddles(double first, double second) {
    const float c0 = __builtin_cos(first), s0 = __builtin_sin(first);
    const float c1 = __builtin_cos(second), s1 = __builtin_sin(second);
    return {Lanes{c0, c0, c1, c1}, Lanes{s0, -s0, s1, -s1}};
}
inline Lanes exchange_parts(Lanes z) { return __builtin_shufflevector(z, z, 1, 0, 3, 2); }
inline Lanes exchange_values(Lanes z) { return __builtin_shufflevector(z, z, 2, 3, 0, 1); }
inline Lanes turn(Lanes z, const Twiddles& w) {
    return fused(exchange_parts(z), w.sines, z * w.cosines);
}

/// In bit-reversed order the shorter transform's twiddles are the first of the longer one's.
constexpr double stage_angle(unsigned block) {
    return std::numbers::pi * reversed(block, 128) / 128;
}
constexpr auto stage_twiddles = [] {
    std::array<Twiddles, 64> table{};
    for (unsigned i = 0; i < table.size(); ++i)
        table[i] = twiddles(stage_angle(i), stage_angle(i));
    return table;
}();
constexpr auto last_stage_twiddles = [] {
    std::array<Twiddles, 64> table{};
    for (unsigned i = 0; i < table.size(); ++i)
        table[i] = twiddles(stage_angle(2 * i), stage_angle(2 * i + 1));
    return table;
}();

/// For bins 2i + 1 and 2i + 2, with the quarter turn that the odd samples' half needs.
template <unsigned Points>
constexpr auto post_twiddles = [] {
    const auto angle = [](unsigned k) { return 2 * std::numbers::pi * (k + Points / 4) / Points; };
    std::array<Twiddles, Points / 8> table{};
    for (unsigned i = 0; i < table.size(); ++i)
        table[i] = twiddles(angle(2 * i + 1), angle(2 * i + 2));
    return table;
}();

template <unsigned Count>
constexpr auto reversal = [] {
    constexpr unsigned palindromes = 1u << std::bit_width(Count) / 2;
    std::array<std::array<std::uint8_t, 2>, (Count - palindromes) / 2> pairs{};
    unsigned found = 0;
    for (unsigned i = 0; i < Count; ++i)
        if (i < reversed(i, Count))
            pairs[found++] = {std::uint8_t(i), std::uint8_t(reversed(i, Count))};
    return pairs;
}();

template <unsigned Points>
void first_stage(const float* x, float* z) {
#pragma GCC unroll 8
    for (unsigned i = 0; i < Points / 2; i += 4) {
        const Lanes p = load(x + i), q = load(x + i + Points / 2);
        store(z + i, p + q);
        store(z + i + Points / 2, p - q);
    }
}

/// The stage whose half blocks have so many floats, and those after it but the last.
template <unsigned Points, unsigned Half>
void middle_stages(float* z) {
    float* block = z;
    for (unsigned index = 0; index < Points / Half / 2; ++index, block += 2 * Half) {
        const Twiddles w = stage_twiddles[index];
#pragma GCC unroll 8
        for (unsigned i = 0; i < Half; i += 4) {
            const Lanes p = load(block + i), q = turn(load(block + i + Half), w);
            store(block + i, p + q);
            store(block + i + Half, p - q);
        }
    }
    if constexpr (Half > 4) middle_stages<Points, Half / 2>(z);
}

template <unsigned Points>
void last_stage(float* z) {
    for (unsigned i = 0; i < Points / 8; ++i, z += 8) {
        const Lanes a = load(z), b = load(z + 4);
        const Lanes p = __builtin_shufflevector(a, b, 0, 1, 4, 5);
        const Lanes q = turn(__builtin_shufflevector(a, b, 2, 3, 6, 7), last_stage_twiddles[i]);
        store(z, __builtin_shufflevector(p + q, p - q, 0, 1, 4, 5));
        store(z + 4, __builtin_shufflevector(p + q, p - q, 2, 3, 6, 7));
    }
}

template <unsigned Points>
void put_in_order(float* z) {
#pragma GCC unroll 128
    for (const auto& [i, j] : reversal<Points / 2>) {
        const auto first = load<std::uint64_t>(z + 2 * i), second = load<std::uint64_t>(z + 2 * j);
        store(z + 2 * i, second);
        store(z + 2 * j, first);
    }
}

template <unsigned Points>
void split_real(float* z) {
    const float even = 2 * z[0], odd = 2 * z[1];
    z[0] = even + odd;
    z[1] = even - odd;
    constexpr Lanes conjugate{1, -1, 1, -1};
    float* low = z + 2;
    float* high = z + Points - 4;
    for (const Twiddles& w : post_twiddles<Points>) {
        const Lanes a = load(low), b = exchange_values(load(high)) * conjugate;
        const Lanes sum = a + b, turned = turn(a - b, w);
        store(high, exchange_values((sum - turned) * conjugate));
        store(low, sum + turned);
        low += 4;
        high -= 4;
    }
}

template <unsigned Points>
void real_transform(const float* x, float* out) {
    first_stage<Points>(x, out);
    middle_stages<Points, Points / 4>(out);
    last_stage<Points>(out);
    put_in_order<Points>(out);
    split_real<Points>(out);
}

} // namespace
} // namespace dsp

void dsp_fft512_real(const float* x, float* out) { dsp::real_transform<512>(x, out); }
void dsp_fft256_real(const float* x, float* out) { dsp::real_transform<256>(x, out); }
