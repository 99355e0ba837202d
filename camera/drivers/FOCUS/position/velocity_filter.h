#pragma once
// Softens the way to a target, and damps the lens by its own speed. Targets may be heights or
// codes.

#include <cstdint>

namespace focus {

struct VelocityFilter {
    static constexpr std::int16_t settling = 4; ///< calls until it drives the lens

    std::int16_t steps = 0;
    float previousTarget = 0, filtered = 0;
    float previousHeight = 0, term = 0;

    /// The term dies away by itself.
    void Restart() { *this = {.term = term}; }
    bool Ready() const { return steps >= settling; }

    float Smooth(float target) {
        if (steps == 0) filtered = target;
        filtered = (previousTarget + target) * 0.11216024f + filtered * 0.7756795f;
        previousTarget = target;
        return filtered;
    }
    /// While it isn't ready.
    void Begin(float height) {
        ++steps;
        previousHeight = height;
    }
    /// For a lens that has come to `height`.
    float Damp(float height, float gain) {
        term = gain * (height - previousHeight) + term * 0.04321f;
        previousHeight = height;
        return term;
    }
};

} // namespace focus
