/*
 * Turns poles and zeros, time constants, corner frequencies or polynomial quotients into the
 * coefficients that the Calculate functions of filters.cpp read. Only coefficients are written, so
 * a filter passed as the result keeps its history. Because those functions add feedback,
 * denominator terms after the leading one are stored negated.
 */
#include "camera/numerics/filter_design.h"

#include <array>
#include <cmath>
#include <numbers>

namespace {

/// The coefficients of (z - root)..., highest power first, divided. Complex roots come in pairs.
template <std::size_t N>
std::array<float, N + 1> expand(const CComplex (&roots)[N], double divisor) {
    std::array<CComplex, N + 1> product{1};
    // Each pass multiplies the polynomial by (z - root). The index runs downwards so that
    // product[i - 1] still has its value from before this root.
    for (const CComplex root : roots)
        for (std::size_t i = N; i > 0; --i)
            product[i] = product[i] - product[i - 1] * root;
    std::array<float, N + 1> result;
    for (std::size_t i = 0; i <= N; ++i)
        result[i] = static_cast<float>(product[i].GetReal() / divisor);
    return result;
}

/// Where the bilinear transform puts the pole of 1 / (tau s + 1).
float bilinear_pole(float tau, float period) { return (2 * tau - period) / (2 * tau + period); }

} // namespace

void GetInvQuadFilterCoeffs(sBiquadPoles plant, sBiquadCoeff* inverse) {
    const auto b = expand({plant.pole1, plant.pole2}, plant.gain);
    // The plant's zeros become the poles of the inverse. Dividing by -1 gives the sign for added
    // feedback: zeros -1 and 0 make z^2 + z, hence a1 = -1 and a2 = 0.
    const auto a = expand({plant.zero1, plant.zero2}, -1);
    *inverse = {b[0], b[1], b[2], a[1], a[2]};
}

void GetInvCubicFilterCoeffs(sBicubePoles plant, sBicubeCoeff* inverse) {
    const auto b = expand({plant.pole1, plant.pole2, plant.pole3}, plant.gain);
    const auto a = expand({plant.zero1, plant.zero2, plant.zero3}, -1);
    *inverse = {b[0], b[1], b[2], b[3], a[1], a[2], a[3]};
}

void GetInvILLeadFilterCoeffs(float k0, float a0, float givenPeriod, float period,
                              sLeadCoeff* lead) {
    const double gain = 2.0 * k0 / (a0 + 1.0);
    // Undoes the bilinear transform of the given period, so a0 must not be -1. For a0 = 0.5 and
    // 0.001 s the pole is 2000 * -0.5 / 1.5 = -667; a period of 0.0005 s then gives a =
    // exp(-0.333) = 0.717.
    const double pole = static_cast<float>(2.0 / givenPeriod * (a0 - 1.0) / (a0 + 1.0));
    const double a = std::exp(pole * period);

    const CComplex s(0, 2 * std::numbers::pi_v<float>); // 1 Hz
    const CComplex z = CComplex::DoExp(s * period);
    const double continuous = (s * gain / (s - pole)).GetAbs();
    const double discrete = ((z - 1) / (z - a)).GetAbs();
    *lead = {static_cast<float>(continuous / discrete), static_cast<float>(a)};
}

void GetAntidampingLeadFilterCoeffs(float gain, float tau, float period, sLeadCoeff* lead) {
    *lead = {2 * gain * tau / (2 * tau + period), bilinear_pole(tau, period)};
}

void GetFirstOrderLPFTustinFilterCoeffs(float corner, float gain, float period,
                                        sLpf1TustinCoeff* lowPass) {
    const float tau = static_cast<float>(0.5 / (std::numbers::pi * corner));
    *lowPass = {gain * period / (2 * tau + period), bilinear_pole(tau, period)};
}

void CopyBiquadCoeffsFromTFNumDen(const float* num, const float* den, sBiquadCoeff* biquad) {
    // Dividing by the first nonzero denominator term makes it 1, as the filter assumes. Numerator
    // {0, 1, 1} over {0, 2, -1} gives b0 = b1 = 0.5 and a1 = 0.5.
    if (std::abs(den[0]) > 0)
        *biquad = {num[0] / den[0], num[1] / den[0], num[2] / den[0], -den[1] / den[0],
                   -den[2] / den[0]};
    else if (std::abs(den[1]) > 0)
        *biquad = {num[1] / den[1], num[2] / den[1], 0, -den[2] / den[1], 0};
}
