/*
 * Converts resonances between a continuous description and a sampled one. Frequency and quality
 * become poles in s, which exp(s * period) takes to z; the gain is then chosen so that a constant
 * input comes through unchanged. The resulting records are what the inverse filters of
 * filter_design.cpp take. The last two functions go the other way, from a pole in z to s and from
 * there to frequency and quality.
 */
#include "camera/numerics/plant.h"

#include <array>
#include <cmath>
#include <numbers>

namespace {

constexpr double two_pi = 2 * std::numbers::pi;

/// A resonance over one period of held input.
struct HeldStep {
    // The first state is the position and the second its rate of change; a11 to a22 carry them
    // over one period and b1, b2 add the input. Since b1 = 1 - a11 and b2 = -a21, position 1 at
    // rest stays there under input 1.
    double a11, a12, a21, a22, b1, b2;
};

HeldStep held_step(double omega, double zeta, double period) {
    // Above a damping of 1 this is imaginary, and the cosine and sine below turn into their
    // hyperbolic forms without a separate case.
    const CComplex root = CComplex::DoSqrt(1 - zeta * zeta);
    const CComplex angle = root * omega * period;
    // The root is real or imaginary, so these two are real. At critical damping it is 0, and the
    // quotient has its limit.
    const double cosine = CComplex::DoCosine(angle).GetReal();
    const double sine_by_root =
        root.GetAbs() == 0 ? omega * period : (CComplex::DoSine(angle) / root).GetReal();
    const double decay = std::exp(-zeta * omega * period);
    const double a11 = decay * (cosine + zeta * sine_by_root);
    return {.a11 = a11,
            .a12 = decay * sine_by_root / omega,
            .a21 = -omega * decay * sine_by_root,
            .a22 = decay * (cosine - zeta * sine_by_root),
            .b1 = 1 - a11,
            .b2 = omega * decay * sine_by_root};
}

sBiquadPoles second_order(double omega, double zeta, double period, double zero) {
    // Imaginary below a damping of 1, which gives a conjugate pair of poles, and real above it,
    // which gives two real ones. At exactly 1 both poles coincide.
    const CComplex spread = CComplex::DoSqrt(zeta * zeta - 1) * omega;
    const CComplex centre = -zeta * omega;
    const CComplex pole1 = CComplex::DoExp((centre + spread) * period);
    const CComplex pole2 = CComplex::DoExp((centre - spread) * period);
    // (1 - pole1)(1 - pole2) / (1 - zero) makes the response at z = 1 equal to 1; `zero` itself
    // must not be 1.
    return {((pole1 - 1) * (pole2 - 1)).GetReal() / (1 - zero), zero, 0, pole1, pole2};
}

/// Solves s^3 + a s^2 + b s + d = 0 by the general formula.
std::array<CComplex, 3> cubic_roots(double a, double b, double d) {
    const double delta0 = a * a - 3 * b;
    const double delta1 = 2 * a * a * a - 9 * a * b + 27 * d;
    const double discriminant =
        18 * a * b * d - 4 * a * a * a * d + a * a * b * b - 4 * b * b * b - 27 * d * d;
    constexpr double scale = 100;
    // The scale cancels out, leaving sqrt(-27 * discriminant) from a smaller argument.
    const CComplex w = CComplex::DoSqrt(-27 * (discriminant / (scale * scale))) * scale;
    const CComplex k = CComplex::DoPow((w + delta1) / 2, 1.0 / 3);
    const CComplex third_turn(-0.5, std::numbers::sqrt3 / 2);
    const auto root = [&](CComplex turned) {
        // Divides by `turned`, so k must not be 0. For roots 1, 2 and 3 (a = -6, b = 11, d = -6),
        // delta0 is 3, delta1 is 0 and the discriminant 4; k = 1.5 + 0.866i, delta0 / k is its
        // conjugate, and (3 - 6) / -3 = 1.
        return (turned + a + CComplex(delta0) / turned) / -3;
    };
    return {root(k), root(third_turn * k), root(CComplex::DoPow(third_turn, 2) * k)};
}

} // namespace

void GetPlantRoots(float frequency, float quality, float period, sBiquadPoles* roots) {
    *roots = second_order(static_cast<float>(two_pi * frequency), 0.5f / quality, period, -1);
}

void GetPlantRootsZOH(float frequency, float quality, float period, sBiquadPoles* roots) {
    const double omega = two_pi * frequency;
    const float zeta = 0.5f / quality;
    // The zero follows from the transfer function from input to position, whose numerator is b1 (z
    // - a22) + a12 b2. It needs b1 other than 0, hence a nonzero period.
    const HeldStep step = held_step(omega, zeta, period);
    *roots = second_order(omega, zeta, period, step.a22 - step.a12 * step.b2 / step.b1);
}

void GetPlantRootsWithInnerLoop(float frequency, float quality, float loopPole, float loopGain,
                                float period, sBicubePoles* roots) {
    const float omega = static_cast<float>(two_pi * frequency);
    const float omega2 = omega * omega;
    const float friction = omega / quality;
    // loopPole must be neither 1, which divides by 0 here, nor -1, which makes the corner 0 and
    // the zero below 1, so that the final gain divides by 0.
    const float corner = 10000 * (1 + loopPole) / (1 - loopPole);
    const float gain = 1.325f * loopGain;
    // These are the coefficients of (s^2 + friction s + omega2)(s + corner) + gain omega2 s.
    const auto s =
        cubic_roots(friction + corner, omega2 + friction * corner + gain * omega2, omega2 * corner);

    const double zero = std::exp(-static_cast<double>(corner) * period);
    const CComplex pole1 = CComplex::DoExp(s[0] * period);
    const CComplex pole2 = CComplex::DoExp(s[1] * period);
    const CComplex pole3 = CComplex::DoExp(s[2] * period);
    // The minus sign turns three factors (pole - 1) into (1 - pole). The 2 in the gain comes from
    // the zero at -1.
    const double at_one = -((pole1 - 1) * (pole2 - 1) * (pole3 - 1)).GetReal();
    *roots = {at_one / (2 * (1 - zero)), zero, -1, 0, pole1, pole2, pole3};
}

void C2dReso2ndOrderModel(float frequency, float damping, float period, sStateSpace2nd* model) {
    const auto [a11, a12, a21, a22, b1, b2] = held_step(two_pi * frequency, damping, period);
    *model = {float(a11), float(a12), float(a21), float(a22), float(b1), float(b2)};
}

void GetAnalogFromDiscreteComplex(CComplex z, float period, CComplex* s) {
    // Half the logarithm of the squared magnitude is the logarithm of |z|, so z must not be 0.
    const double re = z.GetReal(), im = z.GetImaginary();
    *s = {static_cast<float>(0.5 * std::log(re * re + im * im) / period),
          static_cast<float>(std::atan(im / re) / period)};
}

void GetFandQFromContinuousPole(CComplex s, float* frequency, float* quality) {
    // The sine equals |re| / |s|, so the quality is |s| / (2 |re|): -3 + 4i gives 5 / 6 = 0.83.
    // The absolute values drop the sign of the damping, and a real pole gives 0.5.
    const double re = static_cast<float>(s.GetReal()), im = static_cast<float>(s.GetImaginary());
    *frequency = static_cast<float>(CComplex(re, im).GetAbs() / two_pi);
    *quality = static_cast<float>(0.5 / std::sin(std::atan2(std::abs(re), std::abs(im))));
}
