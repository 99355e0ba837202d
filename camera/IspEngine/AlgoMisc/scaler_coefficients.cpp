// The scalers' coefficients are placeholders: windowed sinc filters, one for each range of scales.

#include "camera/IspEngine/AlgoMisc/AlgoMisc.h"
#include "camera/IspEngine/registers/stages.h"
#include "pellum/objects/CLogger.h"

#include <numbers>

namespace {

using isp::Scaler;

// Where the range of each table but the last ends.
constexpr std::uint32_t back_end_limits[] = {65536,  65537,  67536,  69502,  74745,  87197, 109479,
                                             116557, 120161, 123504, 131106, 183535, 235963};
constexpr std::uint32_t full_resolution_limits[] = {65536,  65537,  67536,  69502,  74745,
                                                    87197,  109479, 116557, 120030, 123504,
                                                    131106, 144213, 183534, 196642};

consteval double sinc(double x) {
    return x == 0 ? 1 : __builtin_sin(std::numbers::pi * x) / (std::numbers::pi * x);
}

template <std::uint32_t phases>
consteval std::array<std::int16_t, Scaler::taps * phases> low_pass(double scale, double radius) {
    std::array<std::int16_t, Scaler::taps* phases> bank = {};
    for (std::uint32_t phase = 0; phase < phases; ++phase) {
        double weights[Scaler::taps] = {}, sum = 0;
        for (std::uint32_t tap = 0; tap < Scaler::taps; ++tap) {
            const double distance = double(tap) - Scaler::centre_tap - double(phase) / phases;
            if (distance > -radius && distance < radius)
                sum += weights[tap] = sinc(distance / scale) * sinc(distance / radius);
        }
        std::int32_t rest = Scaler::unit_coefficient;
        for (std::uint32_t tap = 0; tap < Scaler::taps; ++tap)
            rest -= bank[tap * phases + phase] = static_cast<std::int16_t>(
                __builtin_round(weights[tap] / sum * Scaler::unit_coefficient));
        bank[Scaler::centre_tap * phases + phase] += static_cast<std::int16_t>(rest);
    }
    return bank;
}

/// Each is made for the largest scale of its range.
template <std::uint32_t phases, std::size_t count>
consteval auto low_passes(const std::uint32_t (&limits)[count], double radius) {
    std::array<std::array<std::int16_t, Scaler::taps * phases>, count + 1> banks = {};
    for (std::size_t i = 0; i <= count; ++i)
        banks[i] =
            low_pass<phases>(i == count ? 4 : std::max((limits[i] - 1) / 65536.0, 1.0), radius);
    return banks;
}

constexpr auto mBESCoeffTable = low_passes<8>(back_end_limits, 5);
constexpr auto mBESCoeffTable4Taps = low_passes<8>(back_end_limits, 2);
constexpr auto mGentleFlatCoeffTable = low_passes<16>(full_resolution_limits, 5);

std::uint8_t range_of(std::span<const std::uint32_t> limits, std::uint32_t scale) {
    return static_cast<std::uint8_t>(std::ranges::upper_bound(limits, scale) - limits.begin());
}

} // namespace

const std::int16_t* AlgoMisc::GetBESCoeffs(std::uint32_t scale, std::uint8_t& tableIndex) const {
    tableIndex = range_of(back_end_limits, scale);
    PELLUM_TRACE(debugLevel_, " scale=%#x, tabIdx=%d\n", scale, tableIndex);
    return mBESCoeffTable[tableIndex].data();
}

const std::int16_t* AlgoMisc::GetBESCoeffs4Taps(std::uint32_t scale,
                                                std::uint8_t& tableIndex) const {
    tableIndex = range_of(back_end_limits, scale);
    PELLUM_TRACE(debugLevel_, " <BESCoeffTable4Taps> scale=%#x, tabIdx=%d\n", scale, tableIndex);
    return mBESCoeffTable4Taps[tableIndex].data();
}

const std::int16_t* AlgoMisc::GetFSCLCoeffs(std::uint32_t scale, std::uint8_t& tableIndex) const {
    tableIndex = range_of(full_resolution_limits, scale);
    if (tableIndex < 2) tableIndex ^= 1; // here the table of an unscaled picture comes first
    PELLUM_TRACE(debugLevel_, " GetFSCLCoeffs scale=%#x, tabIdx=%d\n", scale, tableIndex);
    return mGentleFlatCoeffTable[tableIndex].data();
}
