#pragma once
// Exponentials of four values at once, the same on every processor. For networks, which need many.

#include "camera/numerics/blaslite.h"

#include <cstddef>

namespace numerics {

using Four = blaslite::Lanes<float>::Vector;

/// Within 2e-7 of the result. What would be infinite or tiny is still a normal number.
inline Four exponential(Four x) {
    using Bits [[gnu::vector_size(sizeof(Four))]] = std::uint32_t;
    constexpr float largest = 88, smallest = -87, log2_e = 1.44269504f;
    constexpr float ln2_high = 0.693359375f, ln2_low = -2.12194440e-4f;
    constexpr float to_integer = 0x1.8p23f; // what is added to it loses its fraction
    x = x > largest ? Four{} + largest : x;
    x = x < smallest ? Four{} + smallest : x;

    const Four shifted = x * log2_e + to_integer;
    const Four power = shifted - to_integer;
    const Four rest = x - power * ln2_high - power * ln2_low;
    Four series = rest * 1.9875691500e-4f + 1.3981999507e-3f;
    series = series * rest + 8.3334519073e-3f;
    series = series * rest + 4.1665795894e-2f;
    series = series * rest + 1.6666665459e-1f;
    series = series * rest + 5.0000001201e-1f;
    series = series * rest * rest + rest + 1.0f;
    // The integer's lowest bits are the power of two, and go to the exponent.
    return reinterpret_cast<Four>(reinterpret_cast<Bits>(series) +
                                  (reinterpret_cast<Bits>(shifted) << 23));
}

inline Four logistic(Four x) { return 1.0f / (exponential(-x) + 1.0f); }

inline Four hyperbolic_tangent(Four x) {
    const Four square = exponential(x + x);
    return (square - 1.0f) / (square + 1.0f);
}

/// to[i] = function(from[i]...), four at a time. `to` may be one of the sources.
template <class Function, class... Source>
void by_fours(std::size_t count, float* to, Function function, const Source*... from) {
    using Lanes = blaslite::Lanes<float>;
    std::size_t i = 0;
    for (; i + blaslite::lanes <= count; i += blaslite::lanes) {
        Lanes result;
        result.values = function(Lanes(from + i).values...);
        result.store(to + i);
    }
    if (i == count) return;
    const auto rest = [&](const float* source) {
        Lanes it;
        std::memcpy(&it.values, source + i, (count - i) * sizeof(float));
        return it.values;
    };
    const Four result = function(rest(from)...);
    std::memcpy(to + i, &result, (count - i) * sizeof(float));
}

} // namespace numerics
