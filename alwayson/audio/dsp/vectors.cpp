// Element-wise kernels and sums.

#include "alwayson/audio/dsp/dsp.h"
#include "alwayson/audio/dsp/lanes.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

using dsp::fused;
using dsp::Lanes;
using dsp::splat;

namespace {

template <typename Element>
struct Strided {
    const Element* first;
    dsp_stride stride;

    Lanes one(std::size_t i) const { return splat(first[static_cast<dsp_stride>(i) * stride]); }
    Lanes four(std::size_t i) const {
        if constexpr (std::is_same_v<Element, float>) return dsp::load(first + i);
        return dsp::load_shorts(first + i);
    }
};
using Floats = Strided<float>;

/// Fills the output with an operation on the inputs' lanes.
template <typename Operation, typename... Inputs>
inline void map(float* out, dsp_stride stride, std::size_t n, Operation operation, Inputs... in) {
    std::size_t i = 0;
    if (stride == 1 && ((in.stride == 1) && ...)) {
        for (; i + 16 <= n; i += 16) {
            const Lanes results[] = {operation(in.four(i)...), operation(in.four(i + 4)...),
                                     operation(in.four(i + 8)...), operation(in.four(i + 12)...)};
#pragma GCC unroll 4
            for (unsigned k = 0; k < 4; ++k)
                dsp::store(out + i + 4 * k, results[k]);
        }
        for (; i + 4 <= n; i += 4)
            dsp::store(out + i, operation(in.four(i)...));
    }
    for (; i < n; ++i)
        out[static_cast<dsp_stride>(i) * stride] = operation(in.one(i)...)[0];
}

/// Folds the inputs into a sum, with a step that takes the sum so far first.
template <typename Step, typename... Inputs>
inline float fold(std::size_t n, Step step, Inputs... in) {
    std::size_t i = 0;
    Lanes sums{};
    if (((in.stride == 1) && ...)) {
        for (const std::size_t whole = n & ~std::size_t{15}; i != whole; i += 16) {
#pragma GCC unroll 4
            for (unsigned k = 0; k < 16; k += 4)
                sums = step(sums, in.four(i + k)...);
        }
        if (n & 8) sums = step(step(sums, in.four(i)...), in.four(i + 4)...), i += 8;
        if (n & 4) sums = step(sums, in.four(i)...), i += 4;
        if (i == n) return dsp::total(sums);
    }
    sums = splat(dsp::total(sums));
    for (; i < n; ++i)
        sums = step(sums, in.one(i)...);
    return sums[0];
}

inline Lanes add_product(Lanes sum, Lanes a, Lanes b) { return fused(a, b, sum); }

inline Lanes exponential(Lanes x) {
    using dsp::IntLanes;
    constexpr float lowest = -103.27893f, highest = 88.72284f;
    x = x < lowest ? splat(lowest) : x > highest ? splat(highest) : x;

    // Adding 1.5 × 2^23 rounds to an integer, which then stands in the low bits.
    constexpr float rounder = 12582912;
    const Lanes shifted = x * 1.442695f + rounder, n = shifted - rounder;
    const Lanes r = fused(n, splat(0.00021219444f), fused(n, splat(-0.693359375f), x));
    Lanes series = splat(1.0f / 5040);
#pragma GCC unroll 5
    for (const float coefficient : {1.0f / 720, 1.0f / 120, 1.0f / 24, 1.0f / 6, 0.5f})
        series = fused(series, r, splat(coefficient));

    // 2^n in two factors, since neither the largest n nor the smallest has a normal power.
    const IntLanes whole = std::bit_cast<IntLanes>(shifted) << 23 >> 23;
    const auto power = [](IntLanes exponent) {
        return std::bit_cast<Lanes>((exponent + 127) << 23);
    };
    const Lanes result =
        (fused(series, r * r, r) + 1) * power(whole >> 1) * power(whole - (whole >> 1));
    constexpr float largest = std::numeric_limits<float>::max();
    return result > largest ? splat(largest) : result;
}

struct LogPoint {
    double reciprocal, logarithm;
};
constexpr auto log_points = [] {
    std::array<LogPoint, 8> table{};
    for (unsigned i = 0; i < table.size(); ++i)
        table[i] = {1 / (1 + i / 8.0), __builtin_log(1 + i / 8.0)};
    return table;
}();

inline float logarithm(float x) {
    constexpr std::uint32_t smallest = 0x00800000, infinity = 0x7f800000;
    const auto bits = std::bit_cast<std::uint32_t>(x);
    if (bits - smallest >= infinity - smallest) {
        if ((bits & infinity) == 0) return -std::numeric_limits<float>::infinity();
        return x < 0 ? std::numeric_limits<float>::quiet_NaN() : x;
    }
    // The nearest eighth is the reference, so that arguments on both sides of 1 have 1.
    const std::uint32_t rounded = bits + (1u << 19);
    const int exponent = static_cast<int>(rounded >> 23) - 127;
    const LogPoint& point = log_points[rounded >> 20 & 7];
    const float mantissa =
        std::bit_cast<float>(bits - (static_cast<std::uint32_t>(exponent) << 23));
    const double r = mantissa * point.reciprocal - 1;
    double series = -1.0 / 6;
#pragma GCC unroll 5
    for (const double coefficient : {1.0 / 5, -1.0 / 4, 1.0 / 3, -1.0 / 2, 1.0})
        series = std::fma(series, r, coefficient);
    return static_cast<float>(
        std::fma(series, r, std::fma(exponent, std::numbers::ln2, point.logarithm)));
}

} // namespace

void dsp_sgemv(dsp_order order, dsp_transpose trans, int M, int N, const float* A, int lda,
               const float* x, int incX, float alpha, float beta, float* y, int incY) {
    const bool valid = M >= 0 && N >= 0 && lda >= std::max(N, 1);
    if (!valid || order != dsp_row_major || trans != dsp_no_transpose || incX != 1 || incY != 1 ||
        alpha != 1 || beta != 1)
        __builtin_trap();
    // Four rows at a time share the loads of x.
    dsp_stride row = 0;
    for (; row + 4 <= M; row += 4) {
        Lanes sums[4] = {};
        int j = 0;
        for (; j + 4 <= N; j += 4) {
#pragma GCC unroll 4
            for (int r = 0; r < 4; ++r)
                sums[r] = fused(dsp::load(A + (row + r) * lda + j), dsp::load(x + j), sums[r]);
        }
#pragma GCC unroll 4
        for (int r = 0; r < 4; ++r)
            y[row + r] +=
                std::inner_product(x + j, x + N, A + (row + r) * lda + j, dsp::total(sums[r]));
    }
    for (; row < M; ++row)
        y[row] += fold(N, add_product, Floats{A + row * lda, 1}, Floats{x, 1});
}

void dsp_complex_mag_squared(const float* in, dsp_stride, float* out, dsp_stride, std::size_t n) {
    std::size_t i = 0;
#pragma GCC unroll 4
    for (; i + 4 <= n; i += 4) {
        Lanes a = dsp::load(in + 2 * i), b = dsp::load(in + 2 * i + 4);
        a *= a;
        b *= b;
        dsp::store(out + i, __builtin_shufflevector(a, b, 0, 2, 4, 6) +
                                __builtin_shufflevector(a, b, 1, 3, 5, 7));
    }
    for (; i < n; ++i)
        out[i] = in[2 * i] * in[2 * i] + in[2 * i + 1] * in[2 * i + 1];
}

void dsp_dot(const float* a, dsp_stride strideA, const float* b, dsp_stride strideB, float* result,
             std::size_t n) {
    *result = fold(n, add_product, Floats{a, strideA}, Floats{b, strideB});
}

void dsp_sum(const float* in, dsp_stride stride, float* result, std::size_t n) {
    *result = fold(
        n, [](Lanes sum, Lanes x) { return sum + x; }, Floats{in, stride});
}

void dsp_mean(const float* in, dsp_stride stride, float* result, std::size_t n) {
    dsp_sum(in, stride, result, n);
    *result /= static_cast<float>(n);
}

void dsp_int16_to_float(const std::int16_t* in, dsp_stride strideIn, float* out,
                        dsp_stride strideOut, std::size_t n) {
    map(
        out, strideOut, n, [](Lanes x) { return x; }, Strided<std::int16_t>{in, strideIn});
}

void dsp_mul(const float* a, dsp_stride strideA, const float* b, dsp_stride strideB, float* out,
             dsp_stride strideOut, std::size_t n) {
    const auto product = [](Lanes x, Lanes y) { return x * y; };
    map(out, strideOut, n, product, Floats{a, strideA}, Floats{b, strideB});
}

void dsp_neg(const float* in, dsp_stride strideIn, float* out, dsp_stride strideOut,
             std::size_t n) {
    map(
        out, strideOut, n, [](Lanes x) { return -x; }, Floats{in, strideIn});
}

void dsp_add_scalar(const float* in, dsp_stride strideIn, const float* s, float* out,
                    dsp_stride strideOut, std::size_t n) {
    map(
        out, strideOut, n, [term = *s](Lanes x) { return x + term; }, Floats{in, strideIn});
}

void dsp_scale_offset(const float* in, dsp_stride strideIn, const float* a, const float* b,
                      float* out, dsp_stride strideOut, std::size_t n) {
    const auto line = [scale = splat(*a), offset = splat(*b)](Lanes x) {
        return fused(x, scale, offset);
    };
    map(out, strideOut, n, line, Floats{in, strideIn});
}

void dsp_scaled_sum(const float* a, dsp_stride strideA, const float* s, const float* b,
                    dsp_stride strideB, const float* t, float* out, dsp_stride strideOut,
                    std::size_t n) {
    const auto mix = [first = *s, second = splat(*t)](Lanes x, Lanes y) {
        return fused(y, second, x * first);
    };
    map(out, strideOut, n, mix, Floats{a, strideA}, Floats{b, strideB});
}

void dsp_reciprocal(float* out, const float* in, const int* count) {
    map(
        out, 1, std::max(*count, 0), [](Lanes x) { return 1 / x; }, Floats{in, 1});
}

void dsp_sqrt(float* out, const float* in, const int* count) {
    for (int i = 0; i < *count; ++i)
        out[i] = __builtin_sqrtf(in[i]);
}

void dsp_exp(float* out, const float* in, const int* count) {
    map(out, 1, std::max(*count, 0), exponential, Floats{in, 1});
}

void dsp_log(float* out, const float* in, const int* count) {
    for (int i = 0; i < *count; ++i)
        out[i] = logarithm(in[i]);
}
