#pragma once
// Softens the way to a target, and damps the lens by its own speed. Targets may be heights or
// codes.

#include <cstdint>
#include <utility>

namespace focus {

struct VelocityFilter {
    static constexpr std::uint8_t settling = 4; ///< runs until it drives the lens

    std::uint8_t runs = 0;
    bool isNew = true;
    float previousTarget = 0, filtered = 0;
    float previousHeight = 0, term = 0;

    /// The lens has a new record. The term dies away by itself.
    void Reset() { *this = {.term = term}; }
    /// Something else moves the lens.
    void Restart() { isNew = true; }
    bool Drives() const { return runs == settling; }
    /// Only a new one does. `place` is the lens's, as targets say it.
    void Begin(float place, float height) {
        if (std::exchange(isNew, false)) previousTarget = filtered = place, previousHeight = height;
    }
    float Smooth(float target) {
        if (!Drives()) ++runs;
        filtered = (previousTarget + target) * 0.11216024f + filtered * 0.7756795f;
        previousTarget = target;
        return filtered;
    }
    /// For a lens that has come to `height`.
    float Damp(float height, float gain) {
        term = gain * (height - previousHeight) + term * 0.04321f;
        previousHeight = height;
        return term;
    }
};

} // namespace focus
