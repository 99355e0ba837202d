// The kernels' edges. judge.py holds their arithmetic against double precision.

#include "alwayson/audio/dsp/dsp.h"

#include <gmock/gmock.h>

#include <bit>
#include <cmath>
#include <limits>
#include <numbers>
#include <vector>

namespace {

float of(void (*kernel)(float*, const float*, const int*), float x) {
    const int one = 1;
    kernel(&x, &x, &one);
    return x;
}

TEST(DspKernels, AToneLandsDoubledInItsBin) {
    for (const unsigned points : {256, 512})
        for (const unsigned bin : {1u, 37u, points / 4, points / 2 - 1}) {
            std::vector<float> x(points), expected(points);
            for (unsigned n = 0; n < points; ++n)
                x[n] = 0.25 + (n % 2 ? -0.5 : 0.5) +
                       std::cos(2 * std::numbers::pi * bin * n / points + 1);
            expected[0] = points * 0.5;
            expected[1] = points;
            expected[2 * bin] = points * std::cos(1);
            expected[2 * bin + 1] = points * std::sin(1);
            (points == 256 ? dsp_fft256_real : dsp_fft512_real)(x.data(), x.data());
            EXPECT_THAT(x, testing::Pointwise(testing::FloatNear(2e-4), expected)) << bin;
        }
}

TEST(DspKernels, ExponentialAndLogarithmAtTheirEnds) {
    using limits = std::numeric_limits<float>;
    EXPECT_EQ(of(dsp_exp, -200), limits::denorm_min());
    EXPECT_EQ(of(dsp_exp, 100), limits::max());
    EXPECT_EQ(of(dsp_exp, 0), 1);
    EXPECT_TRUE(std::isnan(of(dsp_exp, NAN)));
    EXPECT_EQ(of(dsp_log, 1), 0);
    EXPECT_EQ(of(dsp_log, 1e-40f), -limits::infinity());
    EXPECT_EQ(of(dsp_log, limits::infinity()), limits::infinity());
    EXPECT_FLOAT_EQ(of(dsp_log, limits::max()), std::log(limits::max()));
    EXPECT_EQ(std::bit_cast<std::uint32_t>(of(dsp_log, -1)), 0x7fc00000u);
    EXPECT_TRUE(std::isnan(of(dsp_log, NAN)));
}

TEST(DspKernels, EveryLengthAndStrideGivesThePlainResult) {
    std::vector<float> values(200);
    for (unsigned i = 0; i < values.size(); ++i)
        values[i] = static_cast<float>(i * 7 % 23) - 11;
    const float* const a = &values[100];
    const float two = 2, three = 3;
    for (const int stride : {1, -1, 2})
        for (int n = 0; n < 40; ++n) {
            std::vector<float> mixed(n), expected(n);
            float dot = -1, sum = -1, expected_dot = 0, expected_sum = 0;
            for (int i = 0; i < n; ++i) {
                expected[i] = a[i * stride] * 2 + values[i] * 3;
                expected_dot += a[i * stride] * values[i];
                expected_sum += a[i * stride];
            }
            dsp_scaled_sum(a, stride, &two, values.data(), 1, &three, mixed.data(), 1, n);
            dsp_dot(a, stride, values.data(), 1, &dot, n);
            dsp_sum(a, stride, &sum, n);
            EXPECT_EQ(mixed, expected);
            EXPECT_EQ(dot, expected_dot);
            EXPECT_EQ(sum, expected_sum);
        }
}

} // namespace
