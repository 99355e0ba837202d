// Kernels and tables of the multi-band noise reduction.

#include "camera/IspEngine/AlgoMisc/AlgoMisc.h"
#include "camera/IspEngine/AlgoMisc/IspMath.h"
#include "camera/IspEngine/registers/inverse_deviation.h"
#include "camera/records/pixel_formats.h"

#include <cstdlib>

namespace {

void write_gaussian(std::int8_t* kernel, float sigma, bool full, bool packed) {
    std::int8_t by_square[9] = {64};
    for (const int square : {1, 2, 4, 5, 8})
        if (sigma != 0 && (full || square < 4))
            by_square[square] = arch::saturate<std::int8_t>(
                64 * std::exp(static_cast<float>(-square) / (2 * sigma * sigma)) + 0.5f);
    const int first = packed ? 0 : -2;
    for (int y = first; y <= 2; ++y)
        for (int x = first; x <= 2; ++x)
            *kernel++ = by_square[x * x + y * y];
}

/// The curve between its points, and along its last piece beyond them.
float deviation_at(const float* deviations, float place) {
    const std::size_t left =
        std::min(arch::saturate<std::size_t>(place), AlgoMisc::invStdCount - 2);
    return deviations[left] +
           (deviations[left + 1] - deviations[left]) * (place - static_cast<float>(left));
}

} // namespace

void AlgoMisc::Calc5x5Coeff(float sigmaLuma, float sigmaChroma, bool full, std::int8_t* luma,
                            std::int8_t* chroma, bool packed) const {
    write_gaussian(luma, sigmaLuma, full, packed);
    write_gaussian(chroma, sigmaChroma, true, packed);
}

void AlgoMisc::CalcMBNRNFCoeff(std::uint16_t gainTotal, std::uint8_t knobLuma,
                               std::uint8_t knobChroma, float scale, std::uint32_t level,
                               std::int8_t* luma, std::int8_t* chroma) const {
    constexpr float least = 0.475f, coarse = 1.2f;
    PELLUM_CHECK(PRE, level <= 5);
    if (level != 0)
        return Calc5x5Coeff(knobLuma * coarse / 128, knobChroma * coarse / 128, true, luma, chroma,
                            true);
    const float sigma =
        std::sqrt(scale) * IspMath::OverGain({least, 0.65f, 0.825f, 1}, gainTotal / 256.0f);
    Calc5x5Coeff((sigma > least ? sigma : least) * knobLuma / 128, 0, false, luma, chroma, true);
}

void AlgoMisc::CalcMBNRinvStdMemValue(std::span<const std::int32_t> levels,
                                      std::span<const std::int32_t> deviations, std::uint32_t* out,
                                      std::uint8_t strength) const {
    IspMath::LinearInterpolate<std::int32_t> deviation(levels, deviations);
    for (std::int32_t i = 0; i < std::int32_t{invStdCount}; ++i)
        out[i] = isp::inverse_deviation::encoded(
            65536 / (strength * 0.8f / 128 * static_cast<float>(deviation(1024 * i))));
}

void AlgoMisc::CalcMBNRinvStdMemValue(const float* deviations, std::uint32_t* out,
                                      std::uint8_t strength, const std::uint16_t* wbgG,
                                      const std::int16_t* csc) const {
    const std::uint16_t smallest =
        std::min({wbgG[COLOR_CHANNEL_GR], wbgG[COLOR_CHANNEL_R], wbgG[COLOR_CHANNEL_B]});
    const auto gain = [&](eColorChannel colour) {
        return static_cast<float>(wbgG[colour]) /
               static_cast<float>(smallest != 0 ? smallest : 4096);
    };
    const float green = gain(COLOR_CHANNEL_GR), red = gain(COLOR_CHANNEL_R),
                blue = gain(COLOR_CHANNEL_B);
    const auto variance = [](std::int16_t weight, float by, float deviation) {
        const float it = static_cast<float>(weight) / 4096 * by * deviation;
        return it * it;
    };
    for (std::size_t i = 0; i < invStdCount; ++i) {
        // A colour with more gain was at a lower level before it.
        const auto before = [&](float by) {
            return by != 0 ? deviation_at(deviations, static_cast<float>(i) / by) : 0;
        };
        const float sigma =
            std::sqrt(variance(csc[1], green, deviations[i]) + variance(csc[0], red, before(red)) +
                      variance(csc[2], blue, before(blue)));
        out[i] = isp::inverse_deviation::encoded(1 / (static_cast<float>(strength) / 128 * sigma));
    }
}

void AlgoMisc::CalcMsMBNRinvStdMemValue(const std::uint32_t* deviations, std::uint32_t* out,
                                        std::uint8_t strength) const {
    for (std::size_t i = 0; i < invStdCount; ++i)
        out[i] = isp::inverse_deviation::encoded(
            8388608 / (static_cast<float>(strength) * static_cast<float>(deviations[i])));
}

AlgoMisc::InvStdScales AlgoMisc::GetMBNRInvStdScale() const {
    return {{68769, 68745, 57730}, {156635, 131183}};
}
