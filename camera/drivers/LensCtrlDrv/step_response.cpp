/*
 * Derives a spring's frequency, damping, quality and gel parameters from the recorded answer to
 * one step. There are three independent ways: the first two peaks in time, a spectrum around a
 * frequency that is already known roughly, and a recursive fit against an ideal spring. Each takes
 * the same StepResponse and returns none where its result can't be used. The resonance that the
 * second finds has the form that the third takes as the factory's.
 */
#include "camera/drivers/LensCtrlDrv/step_response.h"

#include "camera/numerics/CComplex.h"
#include "camera/numerics/plant.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {

// In seconds. It has to match the spacing of StepResponse::places, as the frequencies below are
// scaled by it.
constexpr float period = 0.001f;

struct Peak {
    float place, height;
};

/// The peak of the parabola through a sample and its neighbours.
Peak peak_at(std::span<const float> samples, std::size_t place) {
    const float before = samples[place - 1], at = samples[place], after = samples[place + 1];
    // With t counted from the sample before, the curve is before + slope * t + bend * t². Samples
    // 1, 3, 2 give slope 3.5 and bend -1.5, so the peak is at t = 1.17 with height 3.04. `place`
    // must have a neighbour on both sides.
    const float slope = (4 * at - after - 3 * before) / 2, bend = (before + after - 2 * at) / 2;
    return {static_cast<float>(place - 1) - slope / (2 * bend),
            before - slope * slope / (4 * bend)};
}

/// The damping of a swing whose amplitude changes by a factor in so many half turns.
float damping_of(float factor, unsigned halfTurns) {
    // A factor of 0.5 over two half turns gives 0.693 / hypot(0.693, 6.283), about 0.11. A
    // negative factor gives NaN, which the caller has to catch.
    const float decrement = std::log(factor), turn = halfTurns * std::numbers::pi_v<float>;
    return std::abs(decrement) / std::hypot(decrement, turn);
}

} // namespace

bool lens::StepResponse::HasMoved() const {
    constexpr float noticeable = 2;
    return std::abs(after - before) >= noticeable;
}

std::optional<lens::Ringing> lens::ringing_of(const StepResponse& it) {
    // Peaks count within the first 64 ms, so late noise can't be taken for one.
    constexpr std::size_t window = 64;
    const auto begin = it.places.begin(), end = begin + window;
    const auto first = std::max_element(begin, end);
    // The second peak is the highest sample after the trough that follows the first. Without going
    // through the trough, the search would find the first peak again.
    const auto second = std::max_element(std::min_element(first, end), end);
    if (!it.HasMoved() || first == begin || second == begin) return std::nullopt;
    const Peak a = peak_at(it.places, first - begin), b = peak_at(it.places, second - begin);
    constexpr float least = 0.02f; // less is noise
    const float length = it.after - it.before;
    // After a move of 100 µm the second peak has to stand more than 2 µm above the place of rest.
    // Written with a negation so that NaN is refused too.
    if (!((b.height - it.after) / length > least)) return std::nullopt;
    // Peak to peak is two half turns, from the start to the first peak is one. A step of 100 with
    // peaks 50 and 12.5 above rest gives factors 0.25 and 0.5, and both dampings are 0.215.
    const float decay = damping_of((b.height - it.after) / (a.height - it.after), 2);
    const float overshoot = damping_of((a.height - it.after) / length, 1);
    // A damped spring swings slower than its resonance, and the root corrects that. Peaks 20
    // samples apart with a damping of 0.215 give 51.2 Hz instead of 50.
    const float hertz = 1 / (std::sqrt(1 - decay * decay) * (b.place - a.place) * period);
    if (!std::isfinite(hertz) || hertz <= 0 || !(overshoot > 0) || !(decay > 0))
        return std::nullopt;
    return Ringing{hertz, decay, overshoot};
}

/// The lens's speed is its answer to a blow, whose spectrum turns to one side at the resonance. Its
/// height there is the quality.
std::optional<lens::Resonance> lens::resonance_near(float hertz, int steps,
                                                    const StepResponse& it) {
    // `most` sets the size of the arrays, hence the refusal of more steps. The sums read up to
    // places[398], within the 401 samples.
    constexpr int points = 4096, most = 30, samples = 397;
    constexpr float step = 1 / (points * period);
    if (!it.HasMoved() || !(hertz > 0 && hertz < 0.5f / period) || steps > most)
        return std::nullopt;
    // One step is 0.244 Hz. For 75 Hz and 10 steps the span is 297 to 317, with 307 in its middle.
    const int lowest = static_cast<int>(hertz / step) - steps, last = 2 * steps;
    float real[2 * most + 1], imaginary[2 * most + 1];
    for (int k = 0; k <= last; ++k) {
        const double turn = (lowest + k) * 2 * std::numbers::pi / points;
        double re = 0, im = 0;
        for (int n = 1; n <= samples; ++n) {
            // This is the speed with its sign turned. For a lens that moves up, the real part is
            // therefore negative below the resonance and positive above it, which is the crossing
            // sought below.
            const double moved = it.places[n] - it.places[n + 1];
            re += moved * std::cos(turn * n);
            im -= moved * std::sin(turn * n);
        }
        real[k] = static_cast<float>(re);
        imaginary[k] = static_cast<float>(im);
    }
    const auto smaller = [](float a, float b) { return std::abs(a) < std::abs(b); };
    // Near the resonance the imaginary part is largest, so the search for the real part's change
    // of sign begins there and not at an edge.
    int k =
        static_cast<int>(std::max_element(imaginary, imaginary + last + 1, smaller) - imaginary);
    // Both ways end with k on the negative side and k + 1 on the positive one.
    if (real[k] > 0) {
        while (k >= 0 && real[k] >= 0)
            --k;
    } else {
        while (k < last && real[k + 1] <= 0)
            ++k;
    }
    // The sign doesn't change within the span, or there is no neighbour to interpolate with.
    if (k < 0 || k == last) return std::nullopt;

    // Real parts of -1 and 3 put the crossing a quarter of a step after k.
    const float share = -real[k] / (real[k + 1] - real[k]);
    const auto height = [&](int at) { return std::hypot(real[at], imaginary[at]); };
    return Resonance{(lowest + k + share) * step,
                     ((1 - share) * height(k) + share * height(k + 1)) /
                         std::abs(it.after - it.before)};
}

// --- gel -----------------------------------------------------------------------------------------

namespace {

struct Spring {
    sStateSpace2nd model;
    float place = 0, speed = 0;

    void Drive(float drive) {
        // Both lines need the place before this sample; using the new one in the second would
        // change the model.
        const float was = place;
        place = model.a11 * was + model.a12 * speed + model.b1 * drive;
        speed = model.a21 * was + model.a22 * speed + model.b2 * drive;
    }
};

/// Least squares, sample by sample.
struct Fit {
    using Vector = std::array<double, 4>;

    Vector estimate = {};
    // Where every fit starts.
    Vector certainty[4] = {
        {-782.38717373725, 1557.406991565868, 1787.351548577735, 1554.778901775566},
        {4157.355251890671, -4642.883214258104, 2577.401305783334, -3288.133121884382},
        {2922.073295595544, 3491.293058687771, 24313.24681249162, 2060.460880196088},
        {4594.92426392903, 4339.932477575505, -1077.729804658318, -4681.671536225793}};

    static double Product(const Vector& a, const Vector& b) {
        return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3];
    }
    Vector Weights(const Vector& inputs) const {
        return {Product(certainty[0], inputs), Product(certainty[1], inputs),
                Product(certainty[2], inputs), Product(certainty[3], inputs)};
    }
    void Take(const Vector& inputs, double output) {
        const Vector column = Weights(inputs);
        // The starting matrix isn't symmetric, so the row can't be taken from the column.
        Vector row = {};
        for (unsigned i = 0; i < 4; ++i)
            for (unsigned j = 0; j < 4; ++j)
                row[j] += inputs[i] * certainty[i][j];
        const double scale = 1 + static_cast<float>(Product(inputs, column));
        for (unsigned i = 0; i < 4; ++i)
            for (unsigned j = 0; j < 4; ++j)
                certainty[i][j] -= column[i] * row[j] / scale;
        const double error = output - Product(inputs, estimate);
        // Taken from the matrix just updated, the weights already contain the division by `scale`.
        const Vector weights = Weights(inputs);
        for (unsigned i = 0; i < 4; ++i)
            estimate[i] += weights[i] * error;
    }
};

} // namespace

std::optional<std::array<float, 4>> lens::gel_of(const StepResponse& it, const Resonance& factory) {
    constexpr int samples = 399;
    Spring measured, ideal;
    // The damping is half the inverse of the quality: a quality of 3 gives 0.167. Both springs get
    // the same model and differ in what drives them.
    C2dReso2ndOrderModel(factory.hertz, 0.5f / factory.quality, period, &measured.model);
    ideal.model = measured.model;
    Fit fit;
    // The measured lens through the spring, and how far it is off the ideal one; the latest last.
    double through[2] = {}, off[3] = {};
    for (int k = 0; k < samples; ++k) {
        // Has to come before the shifts below: it pairs the newest filtered place with the one
        // before and with the sums up to then. At k = 0 there is no earlier sample.
        if (k > 0) fit.Take({-through[0], off[2], off[1], off[0]}, through[1]);
        // Scales the move to run from 0 to 1, like the ideal spring's drive. A response without
        // any move divides by 0, and the last check returns none.
        const float place = (it.places[k] - it.before) / (it.after - it.before);
        through[0] = through[1];
        through[1] = measured.place;
        off[0] = off[1];
        off[1] = off[2];
        // What is kept is the running sum of the differences, not the differences themselves.
        off[2] += ideal.place - place;
        measured.Drive(place);
        // The first sample is the mean before the step, so the ideal drive begins one sample
        // later.
        ideal.Drive(k > 0 ? 1 : 0);
    }
    std::array<float, 4> parameters;
    std::ranges::transform(fit.estimate, parameters.begin(),
                           [](double value) { return static_cast<float>(value); });
    const bool isFit =
        std::ranges::all_of(parameters, [](float value) { return std::isfinite(value); });
    return isFit ? std::optional(parameters) : std::nullopt;
}
