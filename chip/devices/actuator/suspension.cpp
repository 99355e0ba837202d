/*
 * Solves the motion of a damped spring with up to two yielding gels exactly, as a sum of complex
 * exponentials. The constructor finds the rates at which the lens resists nothing; release() gives
 * each an amplitude that fits the starting state, and state() reads place, speed and grips back at
 * a later time. Such a state can start the next swing, once its lengths count from the new place
 * of rest.
 */
#include "chip/devices/actuator/suspension.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace chip {

namespace {

const CComplex one = 1;

double length(CComplex z) { return std::hypot(z.GetReal(), z.GetImaginary()); }

/// How far a gel that takes so many seconds lags behind a movement at this rate.
CComplex yielding(CComplex rate, double seconds) { return one + rate * seconds; }

} // namespace

// Adds up the real parts of amplitude * exp(rate * time). The weight turns the same parts into
// place, speed or grip.
double Swing::sum(double time, auto weight) const {
    double total = 0;
    for (const Part& part : parts()) {
        const CComplex amplitude = weight(part);
        const double angle = part.rate.GetImaginary() * time;
        total +=
            std::exp(part.rate.GetReal() * time) *
            (amplitude.GetReal() * std::cos(angle) - amplitude.GetImaginary() * std::sin(angle));
    }
    return total;
}

double Swing::place(double time) const {
    return sum(time, [](const Part& part) { return part.amplitude; });
}

double Swing::speed(double time) const {
    return sum(time, [](const Part& part) { return part.amplitude * part.rate; });
}

double Swing::grip(double time, double seconds) const {
    return sum(time,
               [&](const Part& part) { return part.amplitude / yielding(part.rate, seconds); });
}

// Replaces each cosine by its largest value, 1, so the sum bounds the distance and shrinks as the
// parts fade.
double Swing::reach(double time) const {
    double total = 0;
    for (const Part& part : parts())
        total += length(part.amplitude) * std::exp(part.rate.GetReal() * time);
    return total;
}

Suspension::Suspension(const Spring& spring) : spring_(spring) {
    // Two equal rates have no closed form, so critical damping is missed by a hair.
    const double quality = std::abs(spring.quality - 0.5) < 1e-4 ? 0.5001 : spring.quality;
    const double speed = 2 * std::numbers::pi * spring.hertz;
    stiffness_ = speed * speed;
    damping_ = speed / quality;

    unsigned degree = 2;
    for (const Spring::Gel& gel : spring_.gels)
        degree += gel.share > 0;
    std::array<CComplex, 4> all;
    const std::span roots = std::span(all).first(degree);
    // The starting points must differ and mustn't all be real: from real ones the iteration would
    // stay real and never find a turning pair.
    for (CComplex next = speed; CComplex & root : roots)
        root = next = next * CComplex(0.4, 0.9);
    // All at once, after Durand and Kerner.
    double moved = speed;
    for (unsigned pass = 0; pass < 100 && moved > 1e-12 * speed; ++pass) {
        moved = 0;
        for (CComplex& root : roots) {
            // Multiplying by (root + 1 / seconds) clears the gel's denominator and leaves a
            // polynomial with leading coefficient 1, as the method requires. A gel with a share
            // therefore needs seconds above 0.
            CComplex step = resistance(root);
            for (const Spring::Gel& gel : spring_.gels)
                if (gel.share > 0) step = step * (root + 1 / gel.seconds);
            for (const CComplex& other : roots)
                if (&other != &root) step = step / (root - other);
            root = root - step;
            moved = std::max(moved, length(step));
        }
    }
    // Keeps one of each conjugate pair; the small tolerance saves real rates that rounding put
    // just below the axis.
    for (const CComplex root : roots)
        if (root.GetImaginary() > -1e-9 * speed) rates_[count_++] = root;
}

CComplex Suspension::resistance(CComplex rate) const {
    CComplex sum = rate * (rate + damping_) + stiffness_;
    for (const Spring::Gel& gel : spring_.gels)
        sum = sum + rate * (stiffness_ * gel.share * gel.seconds) / yielding(rate, gel.seconds);
    return sum;
}

// The derivative of resistance(). It vanishes at a double root, where release() couldn't divide by
// it.
CComplex Suspension::slope(CComplex rate) const {
    CComplex sum = rate * 2 + damping_;
    for (const Spring::Gel& gel : spring_.gels) {
        const CComplex lag = yielding(rate, gel.seconds);
        sum = sum + one * (stiffness_ * gel.share * gel.seconds) / (lag * lag);
    }
    return sum;
}

// The amplitudes are the residues of the motion's Laplace transform, whose numerator holds the
// starting place, speed and grips.
Swing Suspension::release(const State& state) const {
    Swing swing;
    for (const CComplex rate : std::span(rates_).first(count_)) {
        CComplex push = (rate + damping_) * state.place + state.speed;
        for (unsigned i = 0; i < state.grips.size(); ++i) {
            const Spring::Gel& gel = spring_.gels[i];
            push = push + one * (stiffness_ * gel.share * gel.seconds * state.grips[i]) /
                              yielding(rate, gel.seconds);
        }
        // A turning part counts twice, for the conjugate that was dropped; a real one has none.
        const double conjugates = rate.GetImaginary() > 1e-9 * length(rate) ? 2 : 1;
        swing.parts_[swing.count_++] = {rate, push * conjugates / slope(rate)};
    }
    return swing;
}

Suspension::State Suspension::state(const Swing& swing, double time) const {
    State state{swing.place(time), swing.speed(time)};
    // A gel without a share added no rate, so its grip can't be had from the parts and stays 0.
    for (unsigned i = 0; i < state.grips.size(); ++i)
        if (spring_.gels[i].share > 0) state.grips[i] = swing.grip(time, spring_.gels[i].seconds);
    return state;
}

} // namespace chip
