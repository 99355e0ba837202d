// The raw noise filter, and the multi-band noise reduction with the split into bands.

#include "camera/IspEngine/driver/Fiske/CISPRawProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/frame_noise.h"
#include "camera/IspEngine/registers/blocks/bayer.h"
#include "camera/IspEngine/registers/blocks/demosaic.h"
#include "camera/IspEngine/registers/inverse_deviation.h"

namespace rnf = isp::bayer::noise_filter;
namespace mbnr = isp::demosaic::band_noise;
namespace sbs = isp::demosaic::split;

namespace {

constexpr std::uint32_t pitch(std::uint8_t binned) { return binned != 0 ? 127 : 63; }

// What the scales of the colours' noise are indexed by.
using ColourScales = std::array<std::uint64_t, COLOR_CHANNEL_ALL>;
constexpr ColourScales equal_scales = {4096, 4096, 4096, 4096};

/// Noise grows with the root of a white-balance gain.
ColourScales scales_of(const std::uint16_t* rgb) {
    const auto scale = [&](std::uint16_t gain) -> std::uint64_t {
        return arch::saturate<std::uint32_t>(
            std::sqrt(static_cast<float>(gain) / static_cast<float>(rgb[1])) * 4096);
    };
    return {4096, scale(rgb[0]), scale(rgb[2]), 4096};
}

constexpr std::int32_t kernel_sum = 16384;

/// A Gaussian of 3 x 3. The variance has 16 fraction bits.
std::array<std::int32_t, 9> gaussian_kernel(std::uint64_t variance) {
    const auto weight = [&](std::uint64_t half_square) {
        const auto power = static_cast<float>(isp::quotient(half_square, variance)) / 65536;
        return static_cast<std::int32_t>(std::exp(-power) * kernel_sum);
    };
    const std::int32_t far = weight(1ull << 32), near = weight(1ull << 31);
    const std::int32_t sum = kernel_sum + 4 * (far + near);
    const std::int32_t corner = far * kernel_sum / sum, edge = near * kernel_sum / sum;
    return {corner, edge,   corner, edge,  kernel_sum - 4 * (corner + edge),
            edge,   corner, edge,   corner};
}

/// Looks between four values at the gains 1, 4, 8 and 16; outside them, the nearest.
std::uint32_t at_gain(std::uint32_t gain, std::array<std::uint32_t, 4> values) {
    constexpr std::uint32_t gains[] = {256, 1024, 2048, 4096};
    gain = std::clamp(gain, gains[0], gains[3]);
    const int i = gain <= gains[1] ? 0 : gain <= gains[2] ? 1 : 2;
    return (values[i] * (gains[i + 1] - gain) + values[i + 1] * (gain - gains[i])) /
           (gains[i + 1] - gains[i]);
}

sRNFSTSParam sts_param(const ColourScales& scales, std::uint32_t gain, std::uint32_t totalGain) {
    static constexpr std::uint32_t deviations[] = {16442, 18390, 10584, 11642, 15016, 14059, 17269,
                                                   10930, 9936,  17269, 15465, 15699, 10930, 10930};
    constexpr std::uint32_t reference = 2662;
    sRNFSTSParam it = {
        .channelLevels = {},
        .levels = {25, 51, 104},
        .weights = {374, 419, 264, 264, 342, 306, 342, 216, 216, 342, 306, 342, 216, 216},
        .level = 0,
        .flag = 1,
        .values = {},
        .shifts = {},
        .bytes = {},
        .k = {384, 717, static_cast<std::uint16_t>(at_gain(gain, {1393, 1597, 2130, 2130}) >> 4),
              1408, 384, 256},
        .value = 384,
        .count = 2,
        .limits = {26, 256},
        .noiseToGainHigh = 0,
        .noiseToGainLow = 0};
    for (std::size_t i = 0; i < std::size(it.channelLevels); ++i)
        it.channelLevels[i] = static_cast<std::uint8_t>(
            std::min<std::uint64_t>((scales[i % 4] << 12) / reference >> 7, 255));
    const std::uint32_t level =
        gain < 4096 ? at_gain(gain, {9216, 9216, 9216, 10240}) : gain / 2 + 8192;
    it.level = static_cast<std::uint8_t>(level >> 10);
    for (std::size_t i = 0; i < it.taps; ++i) {
        it.values[0][i] = it.values[1][i] = static_cast<std::uint16_t>(deviations[i] * 3 >> 7);
        it.values[2][i] = 0x1FFF;
        it.shifts[0][i] = it.shifts[1][i] = 7;
        it.shifts[2][i] = 2;
        it.bytes[1][i] = it.bytes[2][i] = 0x40;
    }
    const std::uint32_t weight = std::min((std::max(totalGain, 256u) - 256) / 24, 256u);
    it.noiseToGainHigh =
        static_cast<std::uint16_t>((weight * reference + (256 - weight) * 4096) >> 12);
    it.noiseToGainLow = static_cast<std::uint16_t>((weight * 246 + (256 - weight) * 369) >> 12);
    return it;
}

/// A value in a word that is put together.
constexpr std::uint32_t placed(std::uint32_t value, std::uint8_t shift, std::uint8_t width) {
    return isp::Field<>{0, shift, width}(value).bits;
}

} // namespace

void CISPRawProcDrvFiske::RNFBypass(bool bypass) { set(regs_, rnf::bypass(bypass)); }

bool CISPRawProcDrvFiske::IsRNFBypass() { return get(regs_, rnf::bypass); }

void CISPRawProcDrvFiske::RNFConfig(bool a, bool b, bool c, bool d) {
    set(regs_, rnf::options(a | b << 1 | c << 2 | d << 3), rnf::mode(1));
}

void CISPRawProcDrvFiske::RNFBypassThresholdSet(std::uint16_t r, std::uint16_t gr, std::uint16_t gb,
                                                std::uint16_t b) {
    set(regs_, rnf::bypass_thresholds[COLOR_CHANNEL_GR](gr),
        rnf::bypass_thresholds[COLOR_CHANNEL_R](r), rnf::bypass_thresholds[COLOR_CHANNEL_B](b),
        rnf::bypass_thresholds[COLOR_CHANNEL_GB](gb));
}

void CISPRawProcDrvFiske::RNFBinningModeSet(std::uint8_t binH, std::uint8_t binV) {
    set(regs_, rnf::pixel_pitch(pitch(binH), pitch(binV)));
}

void CISPRawProcDrvFiske::RNFOptCenterSet(std::uint16_t x, std::uint16_t y) {
    set(regs_, rnf::optical_centre(x, y));
}

void CISPRawProcDrvFiske::RNFRadiusScaleSet(std::uint16_t radScale) {
    PELLUM_CHECK(ASSERT, radScale <= 5);
    set(regs_, rnf::radius_scale(radScale));
    RNFBinningModeSet(0, 0);
}

int CISPRawProcDrvFiske::RNFRadialGainsSet(const std::uint16_t* gains) {
    return regs_.Image().WriteTable(rnf::radial_gain_table, gains, isp::curves::points);
}

int CISPRawProcDrvFiske::RNFRadialGainsGet(std::uint16_t* gains) {
    return regs_.Image().AccessTable(rnf::radial_gain_table, gains, isp::curves::points, 0, 0,
                                     false);
}

void CISPRawProcDrvFiske::RNFRadialGainsInit(const std::uint16_t* gains) {
    std::copy_n(gains, std::size(rnfRadialGains), rnfRadialGains);
}

void CISPRawProcDrvFiske::RNFCoefficientsSet(std::uint8_t colour, const std::int32_t* coeffs) {
    PELLUM_CHECK_TEXT(ASSERT, "0", colour < COLOR_CHANNEL_ALL);
    set_row(regs_, rnf::kernels[9 * colour], coeffs, 9);
}

void CISPRawProcDrvFiske::RNFCoefficientsGet(std::uint8_t colour, std::int32_t* coeffs) {
    PELLUM_CHECK_TEXT(ASSERT, "0", colour < COLOR_CHANNEL_ALL);
    get_row(regs_, rnf::kernels[9 * colour], coeffs, 9);
}

int CISPRawProcDrvFiske::RNFInverseNoiseDevSet(std::uint8_t colour, const std::uint32_t* entries) {
    PELLUM_CHECK_TEXT(ASSERT, "0", colour <= COLOR_CHANNEL_ALL);
    return regs_.Image().WriteTable(rnf::inverse_deviation_table, entries, noise::level_count,
                                    (colour + 1) % 5);
}

int CISPRawProcDrvFiske::RNFInverseNoiseDevGet(std::uint8_t colour, std::uint32_t* entries) {
    PELLUM_CHECK_TEXT(ASSERT, "0", colour <= COLOR_CHANNEL_ALL);
    return regs_.Image().AccessTable(rnf::inverse_deviation_table, entries, noise::level_count, 0,
                                     (colour + 1) % 5, false);
}

void CISPRawProcDrvFiske::RNFProcess(std::uint32_t sensorId, bool secondModel,
                                     std::uint8_t strength, std::uint16_t stsGain,
                                     std::uint16_t analogGain, std::uint16_t digitalGain,
                                     std::uint32_t ispGain, std::uint16_t modeAux,
                                     const std::uint16_t* wbGains, std::uint32_t levelScale,
                                     bool useGainTables, bool binned, std::uint16_t sensorMode,
                                     bool plainBlack) {
    const auto totalGain =
        static_cast<std::uint32_t>(std::uint64_t{analogGain} * digitalGain * ispGain >> 16);
    if (strength == 0) {
        for (std::uint32_t colour = 0; colour < COLOR_CHANNEL_ALL; ++colour) {
            std::ranges::fill(rnfCoeffs[colour], 0);
            rnfCoeffs[colour][4] = kernel_sum;
            std::ranges::fill(rnfInvNoiseDev[colour], 0x1F0FFFF);
        }
        stsParam = sts_param(equal_scales, stsGain, totalGain);
        return;
    }
    CSensorTuningParam* const tuning = CTuningParamService::OfSensor(sensorId);
    const std::uint64_t sigma = tuning != nullptr ? tuning->RNFSettings()->sigma : 65536;
    const std::array kernel = gaussian_kernel(sigma * sigma >> 16);

    auto levels = noise::standard_levels;
    levels.back() = 1023;
    noise::Result deviations;
    blocks::noise_model().GetStdTableByID(sensorId,
                                          {false, secondModel, binned, useGainTables, false,
                                           sensorMode, analogGain, digitalGain, modeAux,
                                           static_cast<std::uint16_t>(levelScale)},
                                          levels, deviations.data());
    if (!plainBlack) deviations[0] = arch::saturate<std::uint32_t>(deviations[0] * 1.15 + 0.5);

    const ColourScales scales = scales_of(wbGains);
    const std::uint64_t by_gain = arch::saturate<std::uint32_t>(
        blocks::strength_at(static_cast<float>(totalGain) / 256) * 95027);
    const std::uint64_t factor = strength * 512 * by_gain >> 16;
    for (std::uint32_t colour = 0; colour < COLOR_CHANNEL_ALL; ++colour) {
        std::ranges::copy(kernel, rnfCoeffs[colour]);
        for (std::size_t i = 0; i < deviations.size(); ++i) {
            const std::uint64_t deviation =
                ((scales[colour] * deviations[i] >> 12) * factor + 32768) >> 16;
            rnfInvNoiseDev[colour][i] =
                deviation == 0
                    ? 0x1F3FFF
                    : isp::inverse_deviation::encoded(65536 / static_cast<float>(deviation));
        }
    }
    stsParam = sts_param(scales, stsGain, totalGain);
}

void CISPRawProcDrvFiske::RNFApply(bool boost, std::uint8_t) {
    for (std::uint8_t colour = 0; colour < COLOR_CHANNEL_ALL; ++colour) {
        RNFCoefficientsSet(colour, rnfCoeffs[colour]);
        RNFInverseNoiseDevSet(colour, rnfInvNoiseDev[colour]);
    }
    const std::int32_t eighths = boost ? 11 : 10;
    std::uint16_t gains[std::size(rnfRadialGains)];
    std::ranges::transform(rnfRadialGains, gains, [&](std::int32_t gain) {
        return static_cast<std::uint16_t>(
            std::clamp(isp::unit_gain + (gain - isp::unit_gain) * eighths / 8, 0, 65535));
    });
    RNFRadialGainsSet(gains);
    DemosaicRadialGainsSet(gains);
    WriteSTSParam();
}

void CISPRawProcDrvFiske::WriteSTSParam() {
    const sRNFSTSParam& it = stsParam;
    for (std::uint32_t i = 0; i < COLOR_CHANNEL_ALL; ++i)
        regs_.WriteReg(rnf::channel_levels + 4 * i,
                       placed(it.channelLevels[i], 0, 8) | placed(it.channelLevels[i + 4], 16, 8));
    for (std::uint32_t i = 0; i < it.taps; ++i) {
        regs_.WriteReg(rnf::weights + 4 * i, placed(it.weights[i], 0, 13));
        for (std::uint32_t list = 0; list < std::size(it.values); ++list)
            regs_.WriteReg(rnf::value_lists + 4 * (list * it.taps + i),
                           placed(it.values[list][i], 0, 13) | placed(it.shifts[list][i], 13, 3));
        regs_.WriteReg(rnf::byte_lists + 4 * i, placed(it.bytes[0][i], 0, 7) |
                                                    placed(it.bytes[1][i], 10, 8) |
                                                    placed(it.bytes[2][i], 20, 7));
    }
    regs_.WriteReg(rnf::levels, placed(it.levels[0], 0, 9) | placed(it.levels[1], 10, 9) |
                                    placed(it.levels[2], 20, 9));
    regs_.WriteReg(rnf::noise_to_gain,
                   placed(it.noiseToGainLow, 0, 10) | placed(it.noiseToGainHigh, 16, 10));
    regs_.WriteReg(rnf::level_and_flag, placed(it.level, 0, 4) | placed(it.flag, 8, 4));
    regs_.WriteReg(rnf::k_first,
                   placed(it.k[1], 0, 10) | placed(it.k[2], 10, 9) | placed(it.k[0], 20, 10));
    regs_.WriteReg(rnf::k_second,
                   placed(it.k[3], 0, 12) | placed(it.k[4], 12, 10) | placed(it.k[5], 22, 10));
    regs_.WriteReg(rnf::limits, placed(it.limits[0], 0, 9) | placed(it.limits[1], 10, 9));
    regs_.WriteReg(rnf::value_and_count, placed(it.value, 0, 12) | placed(it.count, 13, 3));
}

void CISPRawProcDrvFiske::GetSTSParam(sRNFSTSParam* param) { *param = stsParam; }

void CISPRawProcDrvFiske::MBNRBypass(bool bypass) {
    set(regs_, mbnr::bypass(bypass), sbs::filtered(!bypass));
}

void CISPRawProcDrvFiske::MBNRSetup(std::uint16_t radiusScale, bool, bool) {
    set(regs_, mbnr::bypass(false), mbnr::filters_on(3), mbnr::radius_scale(radiusScale));
}

void CISPRawProcDrvFiske::MBNRBinningModeSet(std::uint8_t binH, std::uint8_t binV) {
    set(regs_, whole(mbnr::pixel_pitch(pitch(binH), pitch(binV))));
}

void CISPRawProcDrvFiske::MBNROptCenterSet(std::uint16_t x, std::uint16_t y) {
    set(regs_, mbnr::optical_centre(x, y));
}

void CISPRawProcDrvFiske::MBNRNFCoeffSet(const std::int8_t* luma, const std::int8_t* /*chroma*/) {
    set_row(regs_, mbnr::coefficients, luma, 3);
}

void CISPRawProcDrvFiske::MBNRConfig(const sMetaData* md, std::uint8_t strength,
                                     std::uint8_t keepControl, const std::uint16_t* wbGains,
                                     const std::int16_t* cscCoeffs, float stdScale,
                                     float gainDivisor, std::uint16_t ratio0, std::uint16_t ratio1,
                                     bool) {
    AlgoMisc& calculators = blocks::calculators();
    set(regs_, mbnr::pixel_pitch(ratio0, ratio1), mbnr::offset(0));
    if (keepControl == 0) set(regs_, mbnr::control(0x20800));
    const AlgoMisc::InvStdScales scales = calculators.GetMBNRInvStdScale();
    set_row(regs_, mbnr::first_scales, scales.first, std::size(scales.first));
    set_row(regs_, mbnr::second_scales, scales.second, std::size(scales.second));

    float deviations[AlgoMisc::invStdCount];
    std::ranges::transform(
        blocks::frame_deviations<AlgoMisc::invStdCount>(*md, gainDivisor), deviations,
        [&](std::uint32_t it) { return stdScale / 65536 * static_cast<float>(it); });
    std::uint32_t table[AlgoMisc::invStdCount];
    calculators.CalcMBNRinvStdMemValue(deviations, table, strength, wbGains, cscCoeffs);
    blocks::write_table(regs_, mbnr::inverse_deviation_table, table);
    blocks::copy_radial_gains(regs_, rnf::radial_gain_table, mbnr::radial_gain_table);
}

void CISPRawProcDrvFiske::SBSBypass(bool bypass) {
    set(regs_, sbs::bypass(bypass), sbs::early_bypass(bypass));
}

int CISPRawProcDrvFiske::SBSSetup(bool, bool, bool sbsMode) {
    SBSBypass(false);
    set(regs_, sbs::filtered(sbsMode), sbs::weights(0x02AB0555), sbs::last_weight(0x0155));
    return blocks::load_window(regs_, sbs::window);
}
