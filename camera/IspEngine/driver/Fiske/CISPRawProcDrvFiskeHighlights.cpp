// Highlight recovery, its demosaic, and the vertical filter before them.

#include "camera/IspEngine/driver/Fiske/CISPRawProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/frame_noise.h"
#include "camera/IspEngine/driver/Fiske/highlight_curves.h"
#include "camera/IspEngine/registers/blocks/bayer.h"

namespace hr = isp::bayer::highlights;
namespace hrd = isp::bayer::highlight_demosaic;
namespace rvf = isp::bayer::vertical_filter;

namespace {

constexpr double usual_start = 0.6;
constexpr std::uint16_t HRMixClipLut[65] = {203};
constexpr std::array HRInBlend = highlight_curves::in_blend(usual_start);
constexpr std::array HRRrcv = highlight_curves::recovery(usual_start);
constexpr const auto &HRGrcv = HRRrcv, &HRBrcv = HRRrcv;
constexpr std::array HRSoftClip = highlight_curves::soft_clip(usual_start);
constexpr std::uint16_t HRHPPPInBlend[129] = {4096, 4096, 4090, 4019, 3868, 3639, 3331, 2944,
                                              2478, 1936, 1422, 988,  632,  356,  158,  40};

/// A placeholder: a narrow peak in the middle of 33 x 33.
constexpr auto HRHpbp = [] {
    std::array<std::uint16_t, 33 * 33> weights = {};
    for (int y = -16; y <= 16; ++y)
        for (int x = -16; x <= 16; ++x)
            weights[33 * (y + 16) + x + 16] =
                static_cast<std::uint16_t>(std::max(253 - 16 * (x * x + y * y), 0));
    return weights;
}();

using HRDKernel = std::array<std::uint8_t, 25>;

/// The centre and its three neighbours of the same colour toward one corner, of 64.
constexpr HRDKernel toward_corner(std::uint32_t corner) {
    const std::uint32_t column = corner & 1 ? 4 : 0, row = corner & 2 ? 4 : 0;
    HRDKernel kernel = {};
    kernel[12] = 49;
    kernel[10 + column] = kernel[5 * row + 2] = 7;
    kernel[5 * row + column] = 1;
    return kernel;
}

void write_hrd_kernels(const ImageRegisters& registers, const sHRDConfig& config,
                       const sBCFPurpleFringeCoeff* pfCoeff, eFEFirstPixelType firstPixel) {
    PELLUM_CHECK_TEXT(ASSERT, "0", firstPixel <= FE_FIRST_PIXEL_GB);
    for (std::uint32_t colour = 0; colour < COLOR_CHANNEL_ALL; ++colour) {
        HRDKernel kernel = {};
        kernel[12] = 64;
        if (config.kernelEnable) kernel = toward_corner(firstPixel ^ colour);
        for (std::size_t tap = 0; config.pfEnable && tap < kernel.size(); ++tap)
            kernel[tap] = static_cast<std::uint8_t>(kernel[tap] + pfCoeff->taps[colour][tap]);
        set_row(registers, hrd::kernels[25 * colour], kernel.data(), kernel.size());
    }
}

/// A cell's size less 1 over the picture's, with 32 fraction bits.
constexpr std::uint32_t cell_step(std::uint16_t cell, std::uint16_t picture) {
    return cell == 0 ? 0 : isp::ratio(cell - 1u, picture);
}

} // namespace

void CISPRawProcDrvFiske::RVFBypass(bool bypass) { set(regs_, rvf::bypass(bypass)); }

void CISPRawProcDrvFiske::RVFConfig(const sRVFConfig* config) {
    if (!config->rvfEnable) return set(regs_, rvf::first_mode(7), rvf::second_mode(7));
    set_row(regs_, rvf::first_coefficients, config->coeffA, 4);
    set_row(regs_, rvf::second_coefficients, config->coeffB, 4);
    set(regs_, rvf::first_coefficients[4](0), rvf::second_coefficients[4](0));
    set(regs_, rvf::bypass(false), rvf::first_mode(2), rvf::second_mode(2));
}

void CISPRawProcDrvFiske::HRDBypass(bool bypass) { set(regs_, hrd::bypass(bypass)); }

void CISPRawProcDrvFiske::HRDConfig(const sHRDConfig* config, const sBCFPurpleFringeCoeff* pfCoeff,
                                    eFEFirstPixelType firstPixel, bool fixedTables, bool, bool) {
    static constexpr std::uint32_t tables[] = {32, 32, 0, 0, 16, 16, 16, 16, 32, 32, 0, 0};
    set(regs_, hrd::first_weight(0x40), hrd::second_weight(0x40), hrd::grid_size(32, 24),
        hrd::grid_step(1, 1));
    if (fixedTables) {
        set_row(regs_, hrd::fixed_tables, tables, 12);
        set_row(regs_, hrd::fixed_tables[12], tables, 12);
        set(regs_, hrd::fixed_tables[24](0x10101010), hrd::table_options(6));
    }
    const bool kernels = config->kernelEnable || (config->pfEnable && fixedTables);
    const bool curves = config->pfEnable && !kernels;
    if (kernels) write_hrd_kernels(regs_, *config, pfCoeff, firstPixel);
    if (curves) {
        set_row(regs_, hrd::first_curve, config->curveA, 7);
        set_row(regs_, hrd::second_curve, config->curveB, 7);
        set(regs_, hrd::first_curve[7](0), hrd::second_curve[7](0));
    }
    set(regs_, hrd::kernels_on(kernels), hrd::options(fixedTables ? 0xF : 7),
        hrd::taps_on(curves ? 0x44 : 0xFF));
}

int CISPRawProcDrvFiske::HRDProcess(const sMetaData* md, std::uint8_t strength) {
    const std::array deviations = blocks::frame_deviations<33>(*md);
    const auto floor = static_cast<float>(std::uint64_t{deviations[0]} * 7);
    std::uint16_t thresholds[33];
    std::ranges::transform(deviations, thresholds, [&](std::uint32_t it) {
        return arch::saturate<std::uint16_t>(
            strength / 128.0f * ((static_cast<float>(it) * 0.195f + floor) / 65536) + 0.5f);
    });
    return blocks::write_table(regs_, hrd::threshold_table, thresholds);
}

void CISPRawProcDrvFiske::HRBypass(bool bypass) { set(regs_, hr::bypass(bypass)); }

bool CISPRawProcDrvFiske::IsHRBypass() { return get(regs_, hr::bypass); }

void CISPRawProcDrvFiske::HRConfigSet(const sHRMetaData*) { HRBypass(IsHRBypass()); }

int CISPRawProcDrvFiske::HRBlockInit() {
    HRConfigSet(nullptr);
    blocks::write_table(regs_, hr::mix_clip_table, HRMixClipLut);
    HRInBlendLUTSet(HRInBlend.data());
    HRrcvLUTSet(HRRrcv.data(), HRGrcv.data(), HRBrcv.data());
    HRSoftClipLUTSet(HRSoftClip.data());
    blocks::write_table(regs_, hr::high_pass_blend_table, HRHPPPInBlend);
    return blocks::write_table(regs_, hr::band_pass_table, HRHpbp);
}

int CISPRawProcDrvFiske::HRrcvLUTSet(const std::uint16_t* red, const std::uint16_t* green,
                                     const std::uint16_t* blue) {
    regs_.Image().WriteTable(hr::recovery_tables, red, HRRrcv.size());
    regs_.Image().WriteTable(hr::recovery_tables + 1, green, HRGrcv.size());
    return regs_.Image().WriteTable(hr::recovery_tables + 2, blue, HRBrcv.size());
}

int CISPRawProcDrvFiske::HRInBlendLUTSet(const std::uint16_t* curve) {
    return regs_.Image().WriteTable(hr::in_blend_table, curve, HRInBlend.size());
}

int CISPRawProcDrvFiske::HRSoftClipLUTSet(const std::uint16_t* curve) {
    return regs_.Image().WriteTable(hr::soft_clip_table, curve, HRSoftClip.size());
}

void CISPRawProcDrvFiske::HRParamSet(sHRout* out, float ratio, const float* clips, float gain,
                                     std::uint16_t whiteLevel, float blendRatio,
                                     std::uint32_t cellsAcross, std::uint32_t cellsDown) {
    using blocks::rounded;
    HRBypass(out->enable == 0);
    if (out->enable == 0) return;

    constexpr int components[] = {1, 0, 2, 1}; // by eColorChannel
    for (std::uint32_t i = 0; i < COLOR_CHANNEL_ALL; ++i) {
        out->clipLevels[i] =
            rounded<std::uint16_t>(std::min<double>(clips[components[i]], 1) * whiteLevel);
        set(regs_, hr::clip_levels[i](out->clipLevels[i]), hr::clip_offsets[i](0));
    }
    for (std::uint32_t i = 0; i < 3; ++i) {
        out->mixingWeights[i] = i == 1 ? 0x1556 : 0x1555;
        set(regs_, hr::mixing_weights[i](out->mixingWeights[i]));
    }
    out->whiteLevel = gain != 0 ? rounded<std::uint16_t>(static_cast<float>(whiteLevel) / gain) : 0;
    out->cellWidth = static_cast<std::uint16_t>(isp::quotient(out->imageWidth / 2u, cellsAcross));
    out->cellHeight = static_cast<std::uint16_t>(isp::quotient(out->imageHeight / 2u, cellsDown));
    out->stepX = cell_step(out->cellWidth, out->imageWidth);
    out->stepY = cell_step(out->cellHeight, out->imageHeight);

    set(regs_, hr::grid_on(true), hr::mode(blendRatio > 0.99f ? 0x9E : 0xBE),
        hr::white_level(out->whiteLevel));
    set(regs_, whole(hr::offset_x(out->offsetX)), whole(hr::offset_y(out->offsetY)),
        hr::step_x(out->stepX), hr::step_y(out->stepY),
        hr::cell_size(out->cellWidth, out->cellHeight));
    constexpr std::uint32_t log_slope = 29; // 1 / (0.05 ln 2)
    set(regs_, hr::blend_ratio(rounded<std::uint32_t>(blendRatio * 4096.0)),
        hr::log_slope(log_slope),
        hr::gain_ratio(ratio != 0 ? rounded<std::uint16_t>(4096.0 * gain / ratio) : 0),
        hr::gain(rounded<std::uint32_t>(4096.0 * gain)));
}
