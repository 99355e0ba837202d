#pragma once

/// A complex number in double precision. The functions take their sines and cosines in single
/// precision, which is what the controllers that use them were tuned with.
class CComplex {
  public:
    constexpr CComplex(double re = 0, double im = 0) : re_(re), im_(im) {}

    constexpr void SetReal(double x) { re_ = x; }
    constexpr void SetImaginary(double x) { im_ = x; }
    constexpr double GetReal() const { return re_; }
    constexpr double GetImaginary() const { return im_; }
    double GetAbs() const;

    constexpr CComplex operator+(CComplex z) const { return {re_ + z.re_, im_ + z.im_}; }
    constexpr CComplex operator-(CComplex z) const { return {re_ - z.re_, im_ - z.im_}; }
    constexpr CComplex operator*(CComplex z) const {
        return {re_ * z.re_ - im_ * z.im_, re_ * z.im_ + im_ * z.re_};
    }
    constexpr CComplex operator/(CComplex z) const {
        return *this * CComplex(z.re_, -z.im_) / (z.re_ * z.re_ + z.im_ * z.im_);
    }

    constexpr CComplex operator+(double x) const { return {re_ + x, im_}; }
    constexpr CComplex operator-(double x) const { return {re_ - x, im_}; }
    constexpr CComplex operator*(double x) const { return {re_ * x, im_ * x}; }
    constexpr CComplex operator/(double x) const { return {re_ / x, im_ / x}; }

    /// Takes a real number, which may be negative.
    static CComplex DoSqrt(double x);
    static CComplex DoExp(CComplex z);
    /// The principal value.
    static CComplex DoPow(CComplex z, double p);
    static CComplex DoSine(CComplex z);
    static CComplex DoCosine(CComplex z);

  private:
    double re_, im_;
};
