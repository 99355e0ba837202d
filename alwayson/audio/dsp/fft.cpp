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
inline Lanes low_values(Lanes a, Lanes b) { return __builtin_shufflevector(a, b, 0, 1, 4, 5); }
inline Lanes high_values(Lanes a, Lanes b) { return __builtin_shufflevector(a, b, 2, 3, 6, 7); }
constexpr Lanes conjugate{1, -1, 1, -1};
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

/// Each pass over the memory does two stages. So many floats lie in each quarter of this block,
/// whose halves are the next stage's blocks 2 index and 2 index + 1.
template <unsigned Quarter>
inline void two_stages(float* block, unsigned index) {
    const Twiddles whole = stage_twiddles[index];
    const Twiddles low = stage_twiddles[2 * index], high = stage_twiddles[2 * index + 1];
#pragma GCC unroll 8
    for (float* z = block; z != block + Quarter; z += 4) {
        const Lanes a = load(z), c = turn(load(z + 2 * Quarter), whole);
        const Lanes b = load(z + Quarter), d = turn(load(z + 3 * Quarter), whole);
        const Lanes upper = turn(b + d, low), lower = turn(b - d, high);
        store(z, (a + c) + upper);
        store(z + Quarter, (a + c) - upper);
        store(z + 2 * Quarter, (a - c) + lower);
        store(z + 3 * Quarter, (a - c) - lower);
    }
}

/// The first stage needs no twiddles, and the second only a quarter turn. The shorter transform has
/// an odd number of stages, and does only the first here.
template <unsigned Points>
void first_stages(const float* x, float* z) {
    constexpr unsigned quarter = Points / 4;
#pragma GCC unroll 8
    for (unsigned i = 0; i < quarter; i += 4) {
        const Lanes a = load(x + i), c = load(x + i + 2 * quarter);
        const Lanes b = load(x + i + quarter), d = load(x + i + 3 * quarter);
        constexpr bool both = Points == 512;
        const Lanes turned = exchange_parts(b - d) * conjugate;
        store(z + i, both ? (a + c) + (b + d) : a + c);
        store(z + i + quarter, both ? (a + c) - (b + d) : b + d);
        store(z + i + 2 * quarter, both ? (a - c) + turned : a - c);
        store(z + i + 3 * quarter, both ? (a - c) - turned : b - d);
    }
}

template <unsigned Points, unsigned Quarter>
void middle_stages(float* z) {
    for (unsigned index = 0; index < Points / Quarter / 4; ++index)
        two_stages<Quarter>(z + 4 * Quarter * index, index);
}

/// The last stage's pairs lie within a vector.
template <unsigned Points>
void last_stages(float* z) {
#pragma GCC unroll 8
    for (unsigned i = 0; i < Points / 8; ++i, z += 8) {
        const Lanes first = load(z), second = turn(load(z + 4), stage_twiddles[i]);
        const Lanes a = first + second, b = first - second;
        const Lanes p = low_values(a, b), q = turn(high_values(a, b), last_stage_twiddles[i]);
        store(z, low_values(p + q, p - q));
        store(z + 4, high_values(p + q, p - q));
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
    float* low = z + 2;
    float* high = z + Points - 4;
#pragma GCC unroll 8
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
    first_stages<Points>(x, out);
    middle_stages<Points, 32>(out);
    middle_stages<Points, 8>(out);
    last_stages<Points>(out);
    put_in_order<Points>(out);
    split_real<Points>(out);
}

} // namespace
} // namespace dsp

void dsp_fft512_real(const float* x, float* out) { dsp::real_transform<512>(x, out); }
void dsp_fft256_real(const float* x, float* out) { dsp::real_transform<256>(x, out); }
