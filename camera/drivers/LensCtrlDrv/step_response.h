#pragma once
// How a lens on its spring answers a step of its drive, and what that says of the spring.

#include <array>
#include <optional>
#include <span>

namespace lens {

struct Resonance {
    float hertz = 0, quality = 0;
};

struct StepResponse {
    static constexpr unsigned size = 401;
    /// µm, a millisecond apart. The first is the mean before the step.
    std::span<const float, size> places;
    float before, after; ///< means, at rest

    /// One that is stuck has only noise.
    bool HasMoved() const;
};

/// From its first two peaks.
struct Ringing {
    float hertz;
    float decay, overshoot; ///< damping, as it follows from both peaks, and from the first alone
};
/// None for a lens that is damped too much to swing back.
std::optional<Ringing> ringing_of(const StepResponse& response);

/// Where the lens lags by a quarter turn, within so many steps of a 4096th of the sampling rate.
std::optional<Resonance> resonance_near(float hertz, int steps, const StepResponse& response);

/// Four parameters of a lens in gel, by how it departs from the spring that the factory measured.
std::optional<std::array<float, 4>> gel_of(const StepResponse& response, const Resonance& factory);

} // namespace lens
