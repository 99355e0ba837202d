#pragma once
// How much of a frame a second exposure takes. Rates have 8 fraction bits.

#include <algorithm>
#include <cstdint>
#include <optional>

namespace camera {

/// Seconds from its read-out to that of the first exposure.
constexpr float sifr_period(std::uint32_t frameRate) {
    return frameRate / 256 <= 58 ? 0.016086f : 0.0078f;
}

/// The same in µs beside a first exposure that is set by hand. Nothing: frames at that rate have no
/// time for both. Without a rate they get it.
constexpr std::optional<std::uint32_t>
sifr_period_beside(std::uint32_t microseconds, std::uint32_t rate, std::uint32_t fastestRate) {
    const std::uint32_t wanted = rate != 0 ? std::min(rate, fastestRate) : fastestRate;
    const auto period_at = [](std::uint32_t frames) {
        return static_cast<std::uint32_t>(sifr_period(frames) * 1e6f);
    };
    const std::uint32_t period = period_at(wanted);
    if ((std::uint64_t{microseconds} + period) * wanted < 256'000'000) return period;
    if (rate != 0) return {};
    return period_at(0); // longer frames are slow ones
}

} // namespace camera
