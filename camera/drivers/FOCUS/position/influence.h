#pragma once
// What else the position's sensor sees: the magnets of the stabiliser, wherever they are, and the
// focus coil's own field.

#include "camera/drivers/FOCUS/position/curve.h"

namespace focus {

/// In counts of the sensor, of a stabiliser that is x and y µm away from its centre.
struct Influence {
    float x, xx, y, xy, yy;

    constexpr float at(float px, float py) const {
        return px * (x + px * xx + py * xy) + py * (y + py * yy);
    }
    /// Between those of two heights of the lens.
    constexpr Influence blend(const Influence& other, float share) const {
        const auto mix = [share](float a, float b) { return a + share * (b - a); };
        return {mix(x, other.x), mix(xx, other.xx), mix(y, other.y), mix(xy, other.xy),
                mix(yy, other.yy)};
    }
};

/// The codes between which the coil's coupling changes from one value to another.
struct CouplingRange {
    float low, high;
    bool goesOn = false; ///< beyond them

    float blend(float atLow, float atHigh, float code) const {
        if (!goesOn && code <= low) return atLow;
        if (!goesOn && code >= high) return atHigh;
        return atLow + (atHigh - atLow) * (code - low) / (high - low);
    }
};

} // namespace focus
