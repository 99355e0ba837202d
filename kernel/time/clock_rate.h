#pragma once
// Ticks of a counter and microseconds.

#include <cstdint>

class kor_clock_rate {
  public:
    constexpr kor_clock_rate() = default;
    constexpr explicit kor_clock_rate(std::uint32_t hertz)
        : hertz_(hertz), ticks_per_us_(hertz % million == 0 ? hertz / million : 0) {}

    constexpr std::uint32_t hertz() const { return hertz_; }

    /// Both round down, and answer 0 while the rate isn't known.
    constexpr std::uint64_t to_us(std::uint64_t ticks) const {
        return ticks_per_us_ ? ticks / ticks_per_us_ : scale(ticks, million, hertz_);
    }
    constexpr std::uint64_t to_ticks(std::uint64_t us) const {
        return ticks_per_us_ ? us * ticks_per_us_ : scale(us, hertz_, million);
    }
    // These round up.
    constexpr std::uint64_t to_us_at_least(std::uint64_t ticks) const {
        const std::uint64_t us = to_us(ticks);
        return us + (to_ticks(us) < ticks ? 1 : 0);
    }
    constexpr std::uint64_t to_ticks_at_least(std::uint64_t us) const {
        const std::uint64_t ticks = to_ticks(us);
        return ticks + (to_us(ticks) < us ? 1 : 0);
    }

  private:
    static constexpr std::uint32_t million = 1'000'000;

    /// value x numerator / denominator. The product alone would overflow after days.
    static constexpr std::uint64_t scale(std::uint64_t value, std::uint32_t numerator,
                                         std::uint32_t denominator) {
        if (denominator == 0) return 0;
        return value / denominator * numerator + value % denominator * numerator / denominator;
    }

    std::uint32_t hertz_ = 0;
    std::uint32_t ticks_per_us_ = 0; ///< 0: the rate isn't a whole number of MHz
};
