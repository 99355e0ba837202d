#pragma once
// The gains of a statistics engine's colour path. Pure functions.
//
// Noise below black must survive the stages, which have no sign. So the inverse black level shrinks
// the range by 256/289 and lifts it by a pedestal, and every matrix behind it undoes both.

#include <algorithm>
#include <array>
#include <cstdint>

namespace festat {

inline constexpr std::int32_t pedestal = 7483;

constexpr std::uint32_t stretched(std::uint32_t gain) {
    return static_cast<std::uint32_t>(static_cast<float>(gain) * (289.0f / 256) + 0.5f);
}

/// The ISP's digital gain, as far as the inverse black level can apply it.
struct DigitalGain {
    std::uint16_t stage; ///< 12 fraction bits
    std::uint32_t rest;  ///< 8 fraction bits: for the matrices

    static constexpr DigitalGain of(std::uint16_t gainDigi) {
        const auto all =
            static_cast<std::uint32_t>(static_cast<float>(gainDigi << 4) * (256.0f / 289) + 0.5f);
        if (all <= 0xFFFF) return {static_cast<std::uint16_t>(all), 0x100};
        return {0xFFFF, (all << 8) / 0xFFFF};
    }
};

struct ColourGains {
    static constexpr std::uint32_t cap = 0x1FFFC;

    std::array<std::uint32_t, 3> rgb; ///< 14 fraction bits
    std::uint32_t largest;            ///< before they were capped
    std::uint32_t luma;               ///< 8 fraction bits

    /// `base` has 13 fraction bits, `red` and `blue` 14, the other two 8.
    static constexpr ColourGains of(std::uint32_t base, std::uint32_t ev0Ratio, std::uint32_t rest,
                                    std::uint32_t red, std::uint32_t blue) {
        const std::uint32_t total = stretched(base * ev0Ratio >> 8);
        const auto of_colour = [&](std::uint64_t gain) {
            return static_cast<std::uint32_t>((gain * rest >> 8) * total >> 13);
        };
        ColourGains it = {
            {of_colour(red), of_colour(0x4000), of_colour(blue)}, 0, rest * total >> 13};
        it.largest = std::ranges::max(it.rgb);
        if (it.largest > cap)
            for (std::uint32_t& gain : it.rgb)
                gain = gain * ((cap << 8) / it.largest) >> 8;
        return it;
    }
};

/// What each of the sensor's colours adds to the sum of a colour matrix's outputs; together 2048.
constexpr std::array<std::int16_t, 3> luma_weights(const std::int16_t* matrix) {
    std::array<std::int32_t, 3> sums = {};
    for (int column = 0; column < 3; ++column)
        sums[column] = std::max(matrix[column] + matrix[3 + column] + matrix[6 + column], 0);
    const std::int32_t total = std::max(sums[0] + sums[1] + sums[2], 1);
    const auto share = [&](int i) { return static_cast<std::int16_t>((sums[i] << 11) / total); };
    return {share(0), share(1), share(2)};
}

} // namespace festat
