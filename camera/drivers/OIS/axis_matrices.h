#pragma once
// The controller of one axis from its gains: an integral of the error, and an estimate of the lens
// from one or two resonances, each of whose pairs of states turns and fades.

#include "camera/drivers/OIS/parameter_sets.h"
#include "camera/numerics/filters.h"
#include "camera/numerics/state_space.h"

namespace ois {

inline constexpr float period = 0.001f;

/// A resonance whose input is held between samples: x' = (keep, turn; -turn, keep) x + input u.
struct TurningStates {
    float keep = 0, turn = 0;
    float input[2] = {}, output[2] = {};
};

struct AxisMatrices {
    unsigned modes = 0;
    TurningStates mode[2];
    bool hasNotch = false;
    sBiquadCoeff notch = {};
    sGaldrinLQIGainParams gains = {};

    AxisMatrices() = default;
    /// A resonance without a frequency is left out; the others swing, so their quality is over 0.5.
    /// Null: no notch.
    AxisMatrices(const sGaldrinLQIGainParams& gains, const sGaldrinObserverModalParams& observer,
                 const sGaldrinNotchModalParams* notch);
    /// The same in one piece, with target and measurement as its inputs.
    StateSpace Whole() const;
};

} // namespace ois
