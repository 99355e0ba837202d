#include "camera/filters/DPCPROC/kernels.h"

#include <algorithm>

namespace dpc {
namespace {

constexpr int unit = 256;

/// With 15 fraction bits.
using Weights = std::array<int, 24>;
struct KernelPair {
    Weights green, other;
};
// clang-format off
constexpr KernelPair sharp = {
    {-5461, -5461, -5461, -5461, -5461,
     -5461, 27307, 10923, 27307, -5461,
     -5461, 10923,        10923, -5461,
     -5461, 27307, 10923, 27307, -5461,
     -5461, -5461, -5461, -5461, -5461},
    {  5461, -10923, 10923, -10923,   5461,
     -10923,      0, 21845,      0, -10923,
      10923,  21845,         21845,  10923,
     -10923,      0, 21845,      0, -10923,
       5461, -10923, 10923, -10923,   5461}};
constexpr KernelPair medium = {
    {-2731, -2731, -2731, -2731, -2731,
     -2731, 21845,  5461, 21845, -2731,
     -2731,  5461,         5461, -2731,
     -2731, 21845,  5461, 21845, -2731,
     -2731, -2731, -2731, -2731, -2731},
    { 5461, -5461, 10923, -5461,  5461,
     -5461,     0, 10923,     0, -5461,
     10923, 10923,        10923, 10923,
     -5461,     0, 10923,     0, -5461,
      5461, -5461, 10923, -5461,  5461}};
constexpr Weights mean =
    {8192, 0, 8192, 0, 8192,
        0, 0,    0, 0,    0,
     8192, 0,       0, 8192,
        0, 0,    0, 0,    0,
     8192, 0, 8192, 0, 8192};
constexpr KernelPair soft = {mean, mean};

// Which of ratios_of() a tap is multiplied with.
constexpr std::uint8_t ratio_at[4][24] = {
    {6, 0, 6, 0, 6,  1, 6, 1, 6, 1,  6, 0, 0, 6,  1, 6, 1, 6, 1,  6, 0, 6, 0, 6},
    {6, 2, 6, 2, 6,  2, 4, 2, 4, 2,  6, 2, 2, 6,  2, 4, 2, 4, 2,  6, 2, 6, 2, 6},
    {6, 3, 6, 3, 6,  3, 5, 3, 5, 3,  6, 3, 3, 6,  3, 5, 3, 5, 3,  6, 3, 6, 3, 6},
    {6, 1, 6, 1, 6,  0, 6, 0, 6, 0,  6, 1, 1, 6,  0, 6, 0, 6, 0,  6, 1, 6, 1, 6}};
constexpr std::uint8_t old_ratio_at[32] = {0, 6, 1, 6, 1, 6, 0, 6,  2, 6, 2, 4, 2, 6, 2, 6,
                                           3, 6, 3, 5, 3, 6, 3, 6,  1, 6, 0, 6, 0, 6, 1, 6};
// clang-format on

std::array<std::int64_t, 7> ratios_of(const sBTRGGB16& gains) {
    const auto over = [](int a, int b) { return b != 0 ? a * unit / b : 0; };
    const int r = gains.r, g = gains.gr, b = gains.b;
    return {over(r, g), over(b, g), over(g, r), over(g, b), over(b, r), over(r, b), unit};
}

std::int16_t tap_of(std::int64_t value) {
    return static_cast<std::int16_t>(std::clamp<std::int64_t>(value, INT16_MIN, INT16_MAX));
}

int total_gain(const sRawProcDPCFrame::PerFrame& frame) {
    const auto product = std::uint64_t{frame.gainAnalog} * frame.gainDigital * frame.gainIsp;
    return static_cast<int>(std::min<std::uint64_t>(product >> 16, UINT16_MAX));
}

KernelPair blend(const KernelPair& first, const KernelPair& second, int share) {
    const int w = std::clamp(share, 0, unit);
    const auto mix = [w](int a, int b) { return (w * a + (unit - w) * b + 128) >> 8; };
    KernelPair result;
    std::ranges::transform(first.green, second.green, result.green.begin(), mix);
    std::ranges::transform(first.other, second.other, result.other.begin(), mix);
    return result;
}

KernelPair for_light(const sRawProcDPCFrame::PerFrame& frame, std::uint16_t low_light_lux) {
    const int gain = total_gain(frame);
    if (frame.gainDigital > unit) return blend(medium, soft, 512 - frame.gainDigital);
    if (gain > 8192) return blend(medium, soft, (16384 - gain) >> 5);
    if (frame.lux < low_light_lux) return blend(medium, soft, frame.lux * unit / 5);
    return blend(sharp, medium, (2048 - frame.gainAnalog) / 7);
}

/// Binning moves the colours' centres, so that neighbours are no longer equally far.
KernelPair binned(KernelPair pair) {
    const auto put = [](Weights& k, int value, std::initializer_list<int> places) {
        for (const int place : places)
            k[place] = value;
    };
    Weights &p = pair.green, &q = pair.other;
    const int diagonal = p[6] + p[8] + p[15] + p[17], p_outer = p[1] + p[3], p_row = p[11] + p[12];
    put(p, p_outer >> 2, {3, 5, 9, 22});
    put(p, 3 * p_outer >> 2, {1, 14, 18, 20});
    put(p, p_row >> 2, {7, 12});
    put(p, 3 * p_row >> 2, {11, 16});
    put(p, diagonal / 5, {6, 17});
    put(p, diagonal / 20, {8});
    put(p, 11 * diagonal / 20, {15});
    const int q_outer = q[1] + q[3], q_row = q[11] + q[12];
    put(q, q_outer >> 2, {1, 5, 9, 20});
    put(q, 3 * q_outer >> 2, {3, 14, 18, 22});
    put(q, q_row >> 2, {7, 11});
    put(q, 3 * q_row >> 2, {12, 16});
    return pair;
}

Weights turned(Weights kernel) {
    std::ranges::reverse(kernel);
    return kernel;
}

/// Left for right.
Weights mirrored(Weights kernel) {
    for (auto row = kernel.begin(); const int length : {5, 5, 4, 5, 5}) {
        std::reverse(row, row + length);
        row += length;
    }
    return kernel;
}

} // namespace

std::array<Kernel, 4> kernels_for(const sRawProcDPCFrame& stats, std::uint16_t low_light_lux) {
    const KernelPair pair = for_light(stats.frame, low_light_lux);
    std::array<Weights, 4> weights = {pair.green, pair.other, pair.other, pair.green};
    if (stats.binned) {
        const auto [green, other] = binned(pair);
        weights = {green, other, turned(other), turned(green)};
        if (stats.firstPixel != FE_FIRST_PIXEL_R && stats.firstPixel != FE_FIRST_PIXEL_B)
            std::ranges::transform(weights, weights.begin(), mirrored);
    }
    const auto ratios = ratios_of(stats.whiteBalance);
    std::array<Kernel, 4> kernels;
    for (std::size_t colour = 0; colour < kernels.size(); ++colour)
        for (std::size_t i = 0; i < kernels[colour].size(); ++i)
            kernels[colour][i] =
                tap_of((ratios[ratio_at[colour][i]] * weights[colour][i] + 0x8000) >> 16);
    return kernels;
}

OldKernels old_kernels_for(const sRawProcDPCFrame& stats, const OldKernelPair (&pairs)[2]) {
    const bool digital = stats.frame.gainDigital > unit;
    const OldKernelPair& pair = pairs[digital];
    const int gain = digital ? stats.frame.gainDigital : total_gain(stats.frame),
              cap = pair.gain_cap;
    const int w = cap > unit ? (cap - std::clamp(gain, unit, cap)) * 4096 / (cap - unit) : 0;
    const auto ratios = ratios_of(stats.whiteBalance);
    OldKernels kernels;
    for (std::size_t i = 0; i < kernels.size(); ++i)
        kernels[i] =
            tap_of((w * pair.sharp[i] + (4096 - w) * pair.soft[i]) * ratios[old_ratio_at[i]] >> 20);
    return kernels;
}

} // namespace dpc
