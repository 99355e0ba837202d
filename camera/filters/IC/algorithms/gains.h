#pragma once
// How a gain is shared between a sensor's amplifier, its digital stage and the ISP. Gains have 8
// fraction bits.

#include <algorithm>
#include <cstdint>

namespace ic {

inline constexpr std::uint16_t unity = 256;

/// 0 for a divisor of 0.
constexpr std::uint64_t quotient(std::uint64_t a, std::uint64_t b) { return b != 0 ? a / b : 0; }
constexpr std::uint64_t rounded(std::uint64_t a, std::uint64_t b) { return quotient(a + b / 2, b); }
constexpr std::uint16_t gain16(std::uint64_t gain) {
    return static_cast<std::uint16_t>(std::min<std::uint64_t>(gain, 0xFFFF));
}

/// Wide enough for what is still to be passed on.
struct Gains {
    std::uint64_t analog, isp, sensor;

    /// What the amplifier can't do goes to the ISP, and what that can't do to the sensor's digital
    /// stage. The ISP gets at least `minIsp`, as far as there is analog gain to take it from.
    constexpr void Split(std::uint64_t maxAnalog, std::uint64_t maxIsp, std::uint64_t minIsp) {
        for (std::uint64_t* gain : {&analog, &isp, &sensor})
            *gain = std::max<std::uint64_t>(*gain, unity);
        if (isp >= minIsp) {
            Spill(analog, maxAnalog, isp);
            Spill(isp, maxIsp, sensor);
            return;
        }
        const std::uint64_t shortfall = rounded(minIsp * unity, isp);
        if (shortfall >= analog) {
            isp = analog * isp / unity;
            analog = unity;
            return;
        }
        isp = minIsp;
        analog = rounded(analog * unity, shortfall);
        Spill(analog, maxAnalog, sensor);
    }

    /// The ISP makes up for the amplifier's steps.
    constexpr void Quantise(std::uint64_t step, std::uint64_t maxIsp) {
        isp = rounded(analog * unity, step) * isp / unity;
        analog = step;
        Spill(isp, maxIsp, sensor);
    }

  private:
    static constexpr void Spill(std::uint64_t& gain, std::uint64_t limit, std::uint64_t& into) {
        if (gain <= limit) return;
        into = rounded(gain * unity, limit) * into / unity;
        gain = limit;
    }
};

} // namespace ic
