#include "camera/numerics/CComplex.h"

#include <cmath>

namespace {

/// Cosine and sine in single precision. Rounded from double precision, because C libraries differ
/// in the last bit of their own single-precision ones.
CComplex direction(double angle) {
    const double rounded = static_cast<float>(angle);
    return {static_cast<float>(std::cos(rounded)), static_cast<float>(std::sin(rounded))};
}

double cosh_of(double x) { return 0.5 * (std::exp(x) + std::exp(-x)); }
double sinh_of(double x) { return 0.5 * (std::exp(x) - std::exp(-x)); }

} // namespace

double CComplex::GetAbs() const { return std::sqrt(re_ * re_ + im_ * im_); }

CComplex CComplex::DoSqrt(double x) {
    return x > 0 ? CComplex(std::sqrt(x), 0) : CComplex(0, std::sqrt(-x));
}

CComplex CComplex::DoExp(CComplex z) { return direction(z.im_) * std::exp(z.re_); }

CComplex CComplex::DoPow(CComplex z, double p) {
    return direction(p * std::atan2(z.im_, z.re_)) * std::pow(z.GetAbs(), p);
}

CComplex CComplex::DoSine(CComplex z) {
    const auto [cos, sin] = direction(z.re_);
    return {sin * cosh_of(z.im_), cos * sinh_of(z.im_)};
}

CComplex CComplex::DoCosine(CComplex z) {
    const auto [cos, sin] = direction(z.re_);
    return {cos * cosh_of(z.im_), -sin * sinh_of(z.im_)};
}
