#pragma once

#include <concepts>
#include <limits>

namespace arch {

/// A floating-point value as an integer, toward zero. The language leaves values open that don't
/// fit, and processors disagree about them: here they saturate, and not-a-number gives 0.
template <std::integral Integer, std::floating_point Real>
constexpr Integer saturate(Real value) {
    using Limits = std::numeric_limits<Integer>;
    if (value != value) return 0;
    if (value <= static_cast<Real>(Limits::min())) return Limits::min();
    // The largest integer may round up to the first value that doesn't fit; it never rounds down.
    if (value >= static_cast<Real>(Limits::max())) return Limits::max();
    return static_cast<Integer>(value);
}

} // namespace arch
