/*
 * Builds the matrices of one axis's controller from its gains. The constructor brings each
 * resonance into a form whose two states turn and fade, and designs the notch; Whole then joins
 * integral, estimate and notch into a single state space. There the drive feeds back into the
 * estimate, so the result needs only target and measurement.
 */
#include "camera/drivers/OIS/axis_matrices.h"

#include "camera/numerics/plant.h"

#include <cmath>
#include <numbers>

namespace ois {

namespace {

TurningStates turning_states(float hertz, float quality, float gain, float inputGain,
                             const float (&c)[2]) {
    sStateSpace2nd lens;
    C2dReso2ndOrderModel(hertz, 0.5f / quality, period, &lens);
    // The lens's eigenvalues are keep ± i turn: half the trace, and the root of the determinant
    // less keep². A quality of 0.5 or less leaves no positive number under the root.
    const float keep = (lens.a11 + lens.a22) / 2;
    const float turn = std::sqrt(lens.a11 * lens.a22 - lens.a12 * lens.a21 - keep * keep);

    // How place and speed show in the states decides how the drive acts on these.
    const float p = gain * lens.b1, q = gain * lens.b2;
    // c tells how the new states show the place; w follows from a11 and a12 as how they show the
    // speed. Inverting these two rows carries the drive over. The determinant is turn * (c0² +
    // c1²) / a12, so c must not be all zero.
    const float w1 = -(c[1] * turn + c[0] * (lens.a11 - keep)) / lens.a12;
    const float w2 = (c[0] * turn - c[1] * (lens.a11 - keep)) / lens.a12;
    const float determinant = c[0] * w2 - c[1] * w1;
    return {keep,
            turn,
            {(p * w2 - q * c[1]) / determinant, (q * c[0] - p * w1) / determinant},
            {c[0] * inputGain, c[1] * inputGain}};
}

// Mixes the input with an all-pass that turns it over at the centre: the gain there is 1 - depth,
// so a depth of 0.7 leaves 0.3, while a constant passes unchanged. a1 and a2 are added, not
// subtracted.
sBiquadCoeff notch_filter(const sGaldrinNotchModalParams& it) {
    const double tangent = std::tan(std::numbers::pi * it.width * period);
    const double k = (1 - tangent) / (1 + tangent), half = it.depth / 2;
    const double middle = (1 + k) * std::cos(2 * std::numbers::pi * it.hertz * period);
    return {static_cast<float>(1 - half + half * k), static_cast<float>(-middle),
            static_cast<float>(half + (1 - half) * k), static_cast<float>(middle),
            static_cast<float>(-k)};
}

} // namespace

AxisMatrices::AxisMatrices(const sGaldrinLQIGainParams& gains,
                           const sGaldrinObserverModalParams& observer,
                           const sGaldrinNotchModalParams* notch)
    : hasNotch(notch != nullptr), gains(gains) {
    // Stops at the first frequency that isn't above 0, so a second one without a first is ignored.
    for (; modes < 2 && observer.hertz[modes] > 0; ++modes)
        mode[modes] =
            turning_states(observer.hertz[modes], observer.quality[modes], gains.modeGain[modes],
                           gains.modeInputGain[modes], gains.modeOutputCoef[modes]);
    if (hasNotch) this->notch = notch_filter(*notch);
}

StateSpace AxisMatrices::Whole() const {
    // States are the integral, two for each mode, then two of the notch: 7 at most, 3 at least
    // with one mode.
    const int estimate = static_cast<int>(2 * modes), order = 1 + estimate + (hasNotch ? 2 : 0);
    StateSpace it = {.order = order, .inputs = 2};
    const auto a = [&](int row, int column) -> float& { return it.a[column * order + row]; };
    const auto input = [&](int i) { return mode[i / 2].input[i % 2]; };

    a(0, 0) = 1;
    it.b[0] = period;
    it.b[order] = -period;
    it.c[0] = -gains.Ki;
    for (int i = 0; i < estimate; ++i) {
        it.b[order + 1 + i] = gains.L[i];
        it.c[1 + i] = -gains.K[i];
        // The drive is -Ki * integral - K * estimate; the estimate's rows take it in before the
        // notch.
        a(1 + i, 0) = -gains.Ki * input(i);
        for (int j = 0; j < estimate; ++j)
            a(1 + i, 1 + j) = -gains.L[i] * mode[j / 2].output[j % 2] - input(i) * gains.K[j];
        const TurningStates& own = mode[i / 2];
        a(1 + i, 1 + i) += own.keep;
        a(1 + i, 1 + (i ^ 1)) += i % 2 == 0 ? own.turn : -own.turn;
    }
    if (!hasNotch) return it;

    // The notch's states keep what it has been given, twice filtered.
    const int first = order - 2, second = order - 1;
    for (int i = 0; i < first; ++i) {
        // Must precede the scaling by b0, since the notch's state takes the unscaled drive.
        a(first, i) = it.c[i];
        it.c[i] *= notch.b0;
    }
    a(first, first) = notch.a1;
    a(first, second) = notch.a2;
    a(second, first) = 1;
    it.c[first] = notch.b1 + notch.b0 * notch.a1;
    it.c[second] = notch.b2 + notch.b0 * notch.a2;
    return it;
}

} // namespace ois
