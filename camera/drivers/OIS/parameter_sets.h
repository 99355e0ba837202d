#pragma once
// What the tunable controller of an axis can be loaded with: a set for each kind of module. Most
// values are stand-ins.

#include "camera/records/lens/actuator.h"

#include <span>

struct sGaldrinLQIGainParams {
    float Ki, K[4], L[4]; ///< of the integral, the estimate, and its correction
    // The estimate's resonances have these; there may be two.
    float modeGain[2], modeInputGain[2];
    float modeOutputCoef[2][2];
};
/// A second frequency of 0: there is no second resonance.
struct sGaldrinObserverModalParams {
    float hertz[2], quality[2];
};
struct sGaldrinNotchModalParams {
    float hertz, width, depth;
};

struct OisBandLimits {
    float freqMin, freqMax, qMin, qMax;
    float apsFreqMin, apsFreqMax, apsQMin, apsQMax;
};
/// The gains for lenses of nearly the same resonance.
struct OisBand {
    OisBandLimits limits;
    sGaldrinObserverModalParams observer;
    sGaldrinLQIGainParams gains;
};

/// How a parameter of the controller follows from what the factory has measured.
enum class Follow : unsigned char {
    nothing = 0,
    measured = 1,
    frequency = 2, ///< the frequency on a line
    looped = 2,    ///< for the chip's loop: the lens with that around it, if that can be true
    quality = 3,   ///< the quality on a line
    otherFrequency = 4,
    otherQuality = 5, ///< the same of the other axis
    power = 6,        ///< a power of the coupling's frequency
};
struct OisMapping {
    enum Parameter : unsigned char {
        f0,
        Q0,
        f1,
        Q1, ///< the second resonance is the focus's
        loopF0,
        loopQ0, ///< instead of f0 and Q0, where the chip closes a loop of its own
        parameters
    };
    Follow modes[parameters];
    struct Line {
        float offset = 0, gain = 1;
        float at(float x) const { return offset + gain * x; }
    };
    Line f0Line, Q0Line, f1Own, Q1Own, f1Other, Q1Other;
    float power[2]; ///< 10^a f^b
    struct Parabola {
        float c[3] = {0, 1, 0};
        float at(float x) const { return c[0] + c[1] * x + c[2] * x * x; }
    };
    Parabola loopF0Curve, loopQ0Curve;
};

/// Estimates the force that disturbs the lens.
struct OisObserverConfig {
    bool enable = false;
    float gain = 0, cutOff = 0; ///< of its low pass
    unsigned delay = 0;         ///< samples until a drive shows
    bool separatesLoop = false; ///< undoes the chip's loop by a filter of its own
    bool gels[2] = {};          ///< whether it knows the gel's terms
};

/// Highest power first.
struct TransferFunction {
    float numerator[3], denominator[3];
};
/// How the lens and its gel change with the temperature, around a reference.
struct OisTemperatureModel {
    float omega[3], zeta[3]; ///< polynomials of the degrees
    float gelGain[2][3], gelPole[2][2];
    float omegaAt, zetaAt, gelGainAt[2], gelPoleAt[2]; ///< at the reference
    float reference;
};
struct OisFeedForwardConfig {
    bool enable = false;
    bool limitsSlew = false, innerLoop = false, followsTemperature = false;
    bool gels[2] = {};
    float gain = 0;
    float slew = 0;                     ///< µm a sample
    unsigned delay = 0;                 ///< of the target, samples
    TransferFunction smoothing[2] = {}; ///< for slow motion data, and for fast
    OisTemperatureModel temperature = {};
    float threshold = 0; ///< degrees that matter
};

struct OisParameterSet {
    const char* label;
    std::span<const OisBand> bands;
    bool hasNotch;
    sGaldrinNotchModalParams notch;
    OisMapping mapping;
    sInnerLoopParams innerLoop;
    OisObserverConfig observer;
    OisFeedForwardConfig feedForward;
};

inline constexpr unsigned oisParameterSets = 28;
/// Some are empty: they have no label and no band.
const OisParameterSet& ois_parameter_set(unsigned slot);
