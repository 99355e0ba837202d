// Compares the numerics with closed forms and plain loops, on either processor. A line for each
// subject tells how many values were compared, and a digest of their bits.

#include "camera/numerics/blaslite.h"
#include "camera/numerics/exponential.h"
#include "camera/numerics/filter_design.h"
#include "camera/numerics/matrix.h"
#include "camera/numerics/noise_curve.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdio>
#include <numbers>
#include <utility>

// No kernel runs here, and no matrix has the wrong size.
int CLogger::Print(const char* format, ...) { return std::puts(format); }

namespace {

// What std::complex is made of: its header needs streams, which the images lack.
using Complex = __complex__ double;
constexpr double two_pi = 2 * std::numbers::pi;
constexpr float period = 1.0f / 8000;

// Subject::near raises this at each mismatch, and main turns a count other than 0 into exit status
// 1.
int failures = 0;

// Lives as long as the test function that declares it: the destructor prints the summary, which
// therefore follows the mismatches near has already printed.
class Subject {
  public:
    explicit Subject(const char* name) : name_(name) {}
    ~Subject() { std::printf("%-16s %5u values, digest %08x\n", name_, count_, digest_); }

    /// Digests in single precision, in which controllers use the results.
    void near(double value, double expected, double tolerance) {
        // Adding 0.0f turns -0 into +0, so the sign of a zero can't change the digest. The product
        // wraps modulo 2^32, and the order of the values matters.
        digest_ = (digest_ ^ std::bit_cast<std::uint32_t>(float(value) + 0.0f)) * 16777619u;
        ++count_;
        // Written so that a NaN fails: its comparison is false, and the value gets reported.
        if (std::abs(value - expected) <= tolerance) return;
        std::printf("%s, value %u: %.9g, not %.9g\n", name_, count_, value, expected);
        ++failures;
    }
    void near(CComplex value, Complex expected, double tolerance) {
        near(value.GetReal(), __real__ expected, tolerance);
        near(value.GetImaginary(), __imag__ expected, tolerance);
    }

  private:
    const char* name_;
    unsigned count_ = 0, digest_ = 2166136261u;
};

/// Between -2 and 2.
float any() {
    // The subjects that draw numbers share this sequence. One more draw, or another order of
    // subjects, changes the inputs and digests of what comes later.
    static std::uint32_t state = 1;
    state = state * 1664525 + 1013904223;
    // The upper 24 bits fit a float exactly. The first state, 1015568748, gives 3967065 / 2^22 -
    // 2, about -1.054.
    return static_cast<float>(state >> 8) / (1 << 22) - 2;
}

Complex standard(CComplex z) { return Complex{z.GetReal(), z.GetImaginary()}; }

struct Resonance {
    float frequency, quality;
    double omega() const { return two_pi * frequency; }
    // A quality of 0.5 gives a zeta of 1, where the two poles meet. Above it they are a complex
    // pair, below it two real ones; 0.501 lies just beside the border.
    double zeta() const { return 0.5f / quality; }
};
/// Ringing, critically damped and creeping.
constexpr Resonance resonances[] = {{45, 12},   {80, 30},     {130, 3},  {400, 0.7f},
                                    {90, 0.5f}, {90, 0.501f}, {70, 0.3f}};

void noise() {
    Subject subject("noise");
    const sSensorNoiseModel models[] = {{0, 65536, 65536, 524288}, {0, 9000, 150000, 280000}};
    const std::uint16_t levels[] = {0, 1, 100, 1023, 65535};
    for (const sSensorNoiseModel& model : models) {
        // The words are fractions of 65536. For the first model c = 1, a2 = 1 and b2 = 64; at gain
        // 256, a factor of 1, dark is about 64.065, so level 0 gives 256 * 8.004, about 2049.
        const double c = model.words[1] / 65536.0;
        const double a2 = std::pow(model.words[2] / 65536.0, 2);
        const double b2 = std::pow(model.words[3] / 65536.0, 2);
        for (const std::uint16_t gain : {256, 300, 2048, 4096}) {
            const double g = gain / 256.0;
            // The part that isn't divided by g * g is positive for both models. The formula sets
            // no lower limit, so a model that makes it negative can't be compared this way.
            const double dark = 1.0332 * (a2 + b2) - 1.0481 * (b2 + a2 / 64) +
                                (2.064 * (b2 + a2 / 64) - 1.0481 * (a2 + b2)) / (g * g);
            std::uint32_t out[5];
            computeNoiseModelCurve(&model, gain, 8, levels, 5, out);
            // The factor 256 belongs to the shift of 8 in the call. The results are whole numbers,
            // hence a tolerance of 1.
            for (int i = 0; i < 5; ++i)
                subject.near(out[i], 256 * std::sqrt(c * g * levels[i] + c * c * g * g * dark), 1);
        }
    }
}

void complex_numbers() {
    Subject subject("complex numbers");
    for (int round = 0; round < 200; ++round) {
        // Braces fix the order of the draws from left to right; as arguments in parentheses they
        // could be drawn in any order, and the digest would depend on the compiler.
        const CComplex z{any(), any()}, w{any(), any()};
        const double x = any();
        const Complex sz = standard(z), sw = standard(w);
        subject.near(z + w - x, sz + sw - x, 1e-12);
        subject.near(z - w + x, sz - sw + x, 1e-12);
        // Divisors can lie close to 0, which makes quotients large and their rounding errors with
        // them, so the tolerance is wider than for sums.
        subject.near(z * w / x, sz * sw / x, 1e-9);
        subject.near(z / w * x, sz / sw * x, 1e-9);
        subject.near(CComplex::DoSqrt(x), __builtin_csqrt(x), 1e-12);
        subject.near(CComplex::DoExp(z), __builtin_cexp(sz), 1e-6);
        subject.near(CComplex::DoSine(z), __builtin_csin(sz), 1e-6);
        subject.near(CComplex::DoCosine(z), __builtin_ccos(sz), 1e-6);
        // A small z with a negative exponent gives a huge power, so this tolerance is relative.
        const Complex power = __builtin_cpow(sz, x);
        subject.near(CComplex::DoPow(z, x), power, 1e-6 * __builtin_cabs(power));
    }
}

template <class Real, std::size_t N>
void fill(Real (&values)[N]) {
    for (Real& value : values)
        value = any();
}

template <class Real>
void product(Subject& subject, auto multiply, double tolerance) {
    Real a[3 * 5], b[5 * 2], r[3 * 2];
    // The result starts with arbitrary values too: a product that added to them instead of
    // replacing them would fail.
    fill(a), fill(b), fill(r);
    Matrix<Real> left{3, 5, a}, right{5, 2, b}, result{3, 2, r};
    multiply(&left, &right, &result);
    for (int i = 0; i < 6; ++i) {
        double sum = 0;
        // Rows lie one after another here, unlike in the kernels below. Entry i = 5 is row 2,
        // column 1: the sum of a[10 + k] * b[2 * k + 1].
        for (int k = 0; k < 5; ++k)
            sum += double{a[i / 2 * 5 + k]} * b[k * 2 + i % 2];
        subject.near(r[i], sum, tolerance);
    }
}

void matrices() {
    Subject subject("matrices");
    product<float>(subject, MatrixMult, 1e-5);
    product<double>(subject, dMatrixMult, 1e-13);

    float a[6] = {1, 2, 3, 4, 5, 6}, b[6] = {1, 0, 1, 0, 1, 0}, t[6];
    // The size 0 x 0 is for MatrixRotate to replace; the check for 32 reads 3 rows and 2 columns
    // from it.
    sMatrix sum{2, 3, a}, other{2, 3, b}, turned{0, 0, t};
    // In place, since the result is also the first operand: {1, 2, 3, 4, 5, 6} less twice the
    // other is {-1, 2, 1, 4, 3, 6}.
    MatrixAdd(&sum, &other, &sum, -2);
    MatrixRotate(&turned, &sum);
    subject.near(turned.rows * 10 + turned.columns, 32, 0);
    for (const float* value = t; const float expected : {-1, 4, 2, 3, 1, 6})
        subject.near(*value++, expected, 0);
}

/// The values after the end of y must stay as they are.
template <class Real>
void multiply_add(Subject& subject, int m, int n, auto kernel) {
    for (const bool turned : {false, true}) {
        // Sized for the largest case, 9 x 9, with one value more in y, so that even there a write
        // past the end shows.
        Real a[81], x[9], y[10];
        fill(a), fill(x), fill(y);
        double expected[10];
        // The kernel adds to y, so the expectation starts from what y holds.
        std::copy(y, y + 10, expected);
        // Columns lie one after another, m values each. Turned, x has m values and y has n;
        // otherwise it is the reverse.
        for (int i = 0; i < m; ++i)
            for (int j = 0; j < n; ++j)
                expected[turned ? j : i] += double{a[i + j * m]} * x[turned ? i : j];
        kernel(turned ? BLASLITE_TRANS : BLASLITE_NO_TRANS, a, x, y);
        for (int i = 0; i < 10; ++i)
            subject.near(y[i], expected[i], sizeof(Real) == 4 ? 1e-5 : 1e-13);
    }
}

// Compares the fixed-size kernels of M rows, one for each N, then the dot product of length M.
// Without an N the fold is empty and the dot product alone remains.
template <int M, int... N>
void kernels_of(Subject& subject) {
    (multiply_add<float>(subject, M, N, blaslite_matrix_vector_mul_add<M, N>), ...);
    float a[M], b[M];
    fill(a), fill(b);
    double sum = 0;
    for (int i = 0; i < M; ++i)
        sum += double{a[i]} * b[i];
    subject.near(blaslite_dot<M>(a, b), sum, 1e-5);
}

void kernels() {
    Subject subject("kernels");
    kernels_of<2>(subject);
    kernels_of<4, 2, 3, 4>(subject);
    kernels_of<5, 2, 5>(subject);
    kernels_of<8, 2, 8>(subject);
    kernels_of<9, 2, 9>(subject);
    // Includes sizes of 0, where nothing is added and y must come out unchanged.
    for (int m = 0; m <= 9; ++m)
        for (int n = 0; n <= 9; ++n)
            multiply_add<double>(subject, m, n, [=](auto transpose, auto a, auto x, auto y) {
                blaslite_matrix_vector_mul_add(transpose, m, n, a, x, y);
            });
}

/// A plant's answer to a step goes through its inverse, which gives the step back; and ends at 1.
template <std::size_t N>
void cancels(Subject& subject, double gain, const CComplex (&zeros)[N], const CComplex (&poles)[N],
             auto inverse) {
    // The transfer function at z = 1, which is the value a step settles at.
    Complex at_one = gain, before[N + 1] = {};
    for (std::size_t i = 0; i < N; ++i)
        at_one *= (1.0 - standard(zeros[i])) / (1.0 - standard(poles[i]));
    subject.near(__real__ at_one, 1, 1e-6);

    for (int sample = 0; sample < 12; ++sample) {
        // The plant as a chain of first-order sections: now[i] enters section i and now[i + 1]
        // leaves it. Each needs its own last input, before[i], and last output, before[i + 1]. The
        // arithmetic is complex because a single section of a conjugate pair has no real output.
        Complex now[N + 1] = {gain};
        for (std::size_t i = 0; i < N; ++i)
            now[i + 1] =
                now[i] - standard(zeros[i]) * before[i] + standard(poles[i]) * before[i + 1];
        std::copy(now, now + N + 1, before);
        // The inverse keeps its memory between calls, so it must be called once per sample, in
        // order.
        subject.near(inverse(static_cast<float>(__real__ now[N])), 1, 2e-3);
    }
}

void second_order() {
    Subject subject("second order");
    for (const Resonance r : resonances) {
        for (const auto design : {GetPlantRoots, GetPlantRootsZOH}) {
            sBiquadPoles plant;
            design(r.frequency, r.quality, period, &plant);
            // Starts with an empty memory, as the plant in cancels does; otherwise the first
            // samples wouldn't cancel.
            sBiquadFilter filter{};
            GetInvQuadFilterCoeffs(plant, &filter);
            cancels(subject, plant.gain, {plant.zero1, plant.zero2}, {plant.pole1, plant.pole2},
                    [&](float x) { return CalculateBiquadFilter(x, &filter); });
            if (r.quality < 0.5f) continue; // two real poles have no one frequency

            CComplex s;
            float frequency, quality;
            // Takes the pole back from z to s, and from there to the frequency and quality that
            // the design began with.
            GetAnalogFromDiscreteComplex(plant.pole1, period, &s);
            GetFandQFromContinuousPole(s, &frequency, &quality);
            subject.near(frequency, r.frequency, 1e-4 * r.frequency);
            subject.near(quality, r.quality, 1e-4 * r.quality);
        }
    }
}

void held_input() {
    Subject subject("held input");
    for (const Resonance r : resonances) {
        // The exponential's series, for position, speed and the input as a third state.
        const double w2 = r.omega() * r.omega();
        // Position changes by the speed, speed by -w2 * position - 2 zeta w * speed + w2 * input,
        // and the held input not at all.
        const double slope[3][3] = {{0, 1, 0}, {-w2, -2 * r.zeta() * r.omega(), w2}, {}};
        // Both begin as rows of the identity, the term of power 0. The input's row would stay (0,
        // 0, 1), so it isn't computed.
        double term[2][3] = {{1, 0, 0}, {0, 1, 0}}, sum[2][3] = {{1, 0, 0}, {0, 1, 0}};
        for (int power = 1; power < 20; ++power) {
            for (int row = 0; row < 2; ++row) {
                // Without a reference this copies the row, which the loop below needs, as it
                // overwrites term[row] while still using the old values.
                const auto [p, v, u] = term[row];
                for (int i = 0; i < 3; ++i)
                    sum[row][i] += term[row][i] =
                        (p * slope[0][i] + v * slope[1][i] + u * slope[2][i]) * period / power;
            }
        }
        sStateSpace2nd m;
        C2dReso2ndOrderModel(r.frequency, static_cast<float>(r.zeta()), period, &m);
        const float model[2][3] = {{m.a11, m.a12, m.b1}, {m.a21, m.a22, m.b2}};
        // The entries differ by orders of magnitude between position and speed, so each tolerance
        // is relative to its own entry.
        for (int row = 0; row < 2; ++row)
            for (int i = 0; i < 3; ++i)
                subject.near(model[row][i], sum[row][i], 1e-4 * std::abs(sum[row][i]));

        sBiquadPoles plant;
        GetPlantRootsZOH(r.frequency, r.quality, period, &plant);
        // The zero of the position's response, a22 - a12 * b2 / b1, taken from the series.
        subject.near(plant.zero1, sum[1][1] - sum[0][1] * sum[1][2] / sum[0][2], 1e-4);
    }
}

void inner_loop() {
    Subject subject("inner loop");
    for (const Resonance r : resonances) {
        for (const auto& [pole, gain] : {std::pair{-0.6f, 2.0f}, {-0.9f, 0.5f}, {-0.2f, 8.0f}}) {
            sBicubePoles plant;
            GetPlantRootsWithInnerLoop(r.frequency, r.quality, pole, gain, period, &plant);
            const double w2 = r.omega() * r.omega(), friction = r.omega() / r.quality;
            // The filter's pole as a rate per second: -0.6 gives 10000 * 0.4 / 1.6 = 2500.
            const double p = 10000.0 * (1 + pole) / (1 - pole);
            // The closed loop's polynomial is s^3 + a s^2 + b s + d, from (s^2 + friction s +
            // w2)(s + p) plus the loop's 1.325 * gain * w2 * s.
            const double a = friction + p, b = w2 + friction * p + 1.325 * gain * w2, d = w2 * p;

            // All three roots, not one of them thrice: their polynomial is the loop's.
            const auto root = [](CComplex z) {
                // Undoes z = exp(s * period).
                return __builtin_clog(standard(z)) / double{period};
            };
            const Complex s1 = root(plant.pole1), s2 = root(plant.pole2), s3 = root(plant.pole3);
            // The roots must add up to -a, their products in pairs to b, and the product of all
            // three is -d. What near receives is whether that holds within 1e-4, so the digest
            // doesn't see the roots' rounding.
            subject.near(__builtin_cabs((s1 + s2 + s3) / a + 1.0) < 1e-4, true, 0);
            subject.near(__builtin_cabs((s1 * s2 + s1 * s3 + s2 * s3) / b - 1.0) < 1e-4, true, 0);
            subject.near(__builtin_cabs(s1 * s2 * s3 / d + 1.0) < 1e-4, true, 0);
            subject.near(plant.zero1, std::exp(-p * period), 1e-6);

            sBicubeFilter filter{};
            GetInvCubicFilterCoeffs(plant, &filter);
            cancels(subject, plant.gain, {plant.zero1, plant.zero2, plant.zero3},
                    {plant.pole1, plant.pole2, plant.pole3},
                    [&](float x) { return CalculateBicubeFilter(x, &filter); });
        }
    }
}

void first_order() {
    Subject subject("first order");
    sLpf1Tustin low{};
    GetFirstOrderLPFTustinFilterCoeffs(100, 3, period, &low);
    sLeadFilter lead{};
    GetAntidampingLeadFilterCoeffs(2, 0.001f, period, &lead);
    for (int n = 0; n < 100; ++n) {
        // With h = pi * 100 / 8000 = 0.0392699, the constants are h / (1 + h) and (1 - h) / (1 +
        // h). The step's answer starts at 3 * 0.0377861 and rises towards 3.
        subject.near(CalculateLpf1Tustin(1, &low),
                     3 * (1 - (1 - 0.0377861) * std::pow(0.9244279, n)), 1e-5);
        // 2 * 0.001 / period is 16, hence 2 * 16 / 17 at first and a decay by 15 / 17 per sample.
        subject.near(CalculateLeadFilter(1, &lead), 32.0 / 17 * std::pow(15.0 / 17, n), 1e-6);
    }

    // Gain of k (z - 1) / (z - a) at 1 Hz, for a filter sampled every `time` seconds.
    const auto at_1_hz = [](sLeadCoeff filter, double time) {
        const Complex z = __builtin_cexp(Complex{0, two_pi * time});
        return filter.k * __builtin_cabs((z - 1.0) / (z - double{filter.a}));
    };
    // A filter given for 5000 samples per second is converted to 8000: its gain at 1 Hz must stay,
    // and its pole becomes exp(-0.3125), about 0.732.
    GetInvILLeadFilterCoeffs(4, 0.6f, 1.0f / 5000, period, &lead);
    subject.near(at_1_hz(lead, period) / at_1_hz({4, 0.6f}, 1.0 / 5000), 1, 1e-5);
    subject.near(lead.a, std::exp(-2500 * period), 1e-6);
}

/// Also where one value is left over.
void exponentials() {
    Subject subject("exponentials");
    float from[401], to[401];
    // Runs from -43.1 to 43.7, where the exponential still fits a float. It spans many orders of
    // magnitude, so its error is taken as a ratio.
    for (int i = 0; i < 401; ++i)
        from[i] = 0.217f * static_cast<float>(i - 200) + 0.3f;
    numerics::by_fours(401, to, numerics::exponential, from);
    for (int i = 0; i < 401; ++i)
        subject.near(to[i] / std::exp(double{from[i]}), 1, 2e-7);
    numerics::by_fours(401, to, numerics::hyperbolic_tangent, from);
    for (int i = 0; i < 401; ++i)
        subject.near(to[i], std::tanh(double{from[i]}), 2e-7);
    // Now from about -4310 to 4370. At the lower end even the double exponential in the
    // expectation overflows to infinity, and 1 / (1 + infinity) gives the 0 wanted.
    for (int i = 0; i < 401; ++i)
        from[i] *= 100;
    numerics::by_fours(401, to, numerics::logistic, from);
    for (int i = 0; i < 401; ++i)
        subject.near(to[i], 1 / (1 + std::exp(-double{from[i]})), 2e-7);
}

} // namespace

int main(int, char**) {
    for (const auto subject : {noise, complex_numbers, matrices, kernels, second_order, held_input,
                               inner_loop, first_order, exponentials})
        subject();
    return failures != 0;
}
