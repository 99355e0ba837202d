// Sharpening of luma, and local contrast.

#include "camera/IspEngine/driver/Fiske/CISPCLRProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/colour.h"

namespace ysh = isp::colour::sharpening;
namespace lce = isp::colour::contrast;

namespace {

/// 65 points: `first` so many times, then the slope, whose last value goes on to the end.
consteval std::array<std::uint16_t, 65> step_curve(std::uint16_t first, std::size_t count,
                                                   std::initializer_list<std::uint16_t> slope) {
    std::array<std::uint16_t, 65> curve = {};
    for (std::size_t i = 0; i < curve.size(); ++i)
        curve[i] = i < count ? first : slope.begin()[std::min(i - count, slope.size() - 1)];
    return curve;
}

constexpr std::array first_sharpening_gains = step_curve(4096, 29, {3174, 2253, 1331, 410});
constexpr std::array second_sharpening_gains =
    step_curve(4096, 25, {4088, 4064, 4026, 3975, 3912, 3840, 3759, 3671, 3578, 3480, 3379, 3277,
                          3175, 3074, 2976, 2882, 2794, 2714, 2641, 2579, 2528, 2490, 2466, 2458});
constexpr std::array contrast_gains =
    step_curve(1024, 25, {1027, 1037, 1053, 1075, 1101, 1131, 1164, 1201, 1240, 1281, 1323, 1365,
                          1408, 1450, 1491, 1530, 1566, 1600, 1630, 1656, 1677, 1693, 1703, 1707});

/// What is added to a pixel, over its distance above its neighbours.
constexpr std::int32_t sharpening_curve[65] = {
    0,     256,   640,   991,   1331,  1658,  1972,  2273,  2560,  2838,  3115,  3389,  3660,
    3928,  4194,  4456,  4715,  4970,  5221,  5468,  5710,  5948,  6181,  6409,  6631,  6848,
    7059,  7264,  7463,  7656,  7842,  8020,  8192,  8359,  8525,  8690,  8853,  9015,  9174,
    9332,  9487,  9641,  9792,  9941,  10087, 10230, 10371, 10509, 10644, 10775, 10904, 11029,
    11150, 11268, 11382, 11492, 11598, 11700, 11798, 11891, 11980, 12064, 12144, 12218, 12288};

constexpr std::uint32_t edge_threshold = 0x60000;

/// A Gaussian of 5 x 5 without its centre. The direct neighbours weigh 64.
std::array<std::uint8_t, 25> neighbour_weights(float sigma) {
    std::uint8_t by_square[9] = {0, 64};
    for (const int square : {2, 4, 5, 8})
        by_square[square] = arch::saturate<std::uint8_t>(
            std::exp(static_cast<float>(1 - square) / (2 * sigma * sigma)) * 64 + 0.5f);
    std::array<std::uint8_t, 25> kernel;
    for (int y = -2; y <= 2; ++y)
        for (int x = -2; x <= 2; ++x)
            kernel[5 * y + x + 12] = by_square[x * x + y * y];
    return kernel;
}

float sharpening_at(float gain) { return blocks::strength_at(std::clamp(gain, 1.0f, 512.0f)); }

/// From `low` at `start` to 1 at a sigma of 1.
float rising_with(float sigma, float start, float low) {
    if (sigma >= 1) return 1;
    return sigma > start ? (sigma - start) * (1 - low) / (1 - start) + low : low;
}

} // namespace

void CISPCLRProcDrvFiske::YSHInit() {
    set(regs_, ysh::threshold(edge_threshold), ysh::centre_weight(0), ysh::first_gain_mode(1));
    blocks::write_table(regs_, ysh::first_gain_table, first_sharpening_gains);
    fill_row(regs_, ysh::inverse_deviations, 256, 33);
}

void CISPCLRProcDrvFiske::ConfigSH(const sCLRProcSHConfiguration* config) {
    for (const std::uint8_t bit : {0, 1, 2, 3, 4, 6, 7})
        set(regs_, isp::Flag{ysh::bypass.offset, bit}(config->flags[7 - bit]));
}

void CISPCLRProcDrvFiske::YSHBypass(bool bypass) { set(regs_, ysh::bypass(bypass)); }

void CISPCLRProcDrvFiske::YSHProcess(std::uint8_t strength, std::uint32_t gain, std::uint16_t sigma,
                                     float noise, bool useNoise) {
    const float width = static_cast<float>(sigma) / 256;
    const std::array kernel = neighbour_weights(std::max(width, 0.5f));
    for (std::uint32_t i = 0; i < kernel.size(); ++i)
        set(regs_, whole(ysh::kernel[i](kernel[i]) | ysh::tap_on[i](true)));
    static constexpr sCLRProcSHConfiguration config = {{false, true, false, true, true, true}};
    ConfigSH(&config);

    const float inverse = useNoise ? std::round(256 / (std::sqrt(noise) * 1.875f)) : 256;
    fill_row(regs_, ysh::inverse_deviations,
             blocks::rounded<std::uint16_t>(inverse / rising_with(width, 0.5f, 0.01f)), 33);
    blocks::write_table(regs_, ysh::second_gain_table, second_sharpening_gains);

    const auto scale =
        arch::saturate<std::int32_t>(sharpening_at(static_cast<float>(gain) / 256) *
                                     rising_with(width, 0.25f, 0.4f) * strength * 32);
    std::uint32_t curve[129]; // a strength of 8 bits keeps it inside its 17
    for (int i = -64; i <= 64; ++i)
        curve[i + 64] = static_cast<std::uint32_t>(
            (i < 0 ? -sharpening_curve[-i] : sharpening_curve[i]) * scale >> 12);
    blocks::write_table(regs_, ysh::curve_table, curve);
    set(regs_, ysh::second_gain_mode(0), ysh::curve_mode(3));
}

void CISPCLRProcDrvFiske::LCEBypass(bool bypass) { set(regs_, lce::bypass(bypass)); }

void CISPCLRProcDrvFiske::LCEProcess(std::uint8_t strength, std::uint16_t gain1,
                                     std::uint16_t gain2, std::uint16_t gain3, float sigma, float,
                                     bool, bool, bool) {
    const float gain = gain1 / 256.0f * (gain2 / 256.0f) * (gain3 / 256.0f);
    const std::array kernel = neighbour_weights(std::max(0.5f, sigma) * 0.8f);
    const float amount =
        strength / 128.0f * sharpening_at(gain) * 0.5f * rising_with(sigma, 0.25f, 0) * 64;
    set_row(regs_, lce::kernel, kernel.data(), kernel.size());
    set(regs_, lce::bypass(false), lce::options(0), lce::threshold(edge_threshold),
        lce::centre_weight(0), lce::strength(0, arch::saturate<std::uint32_t>(amount + 0.5f)));
    blocks::write_table(regs_, lce::table, contrast_gains);
}
