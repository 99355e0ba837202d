// The temporal filter.

#include "camera/IspEngine/driver/Fiske/CISPNOIProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/noise.h"

#include <numbers>

namespace ctf = isp::noise::temporal;

namespace {

// Luma goes to the lowest byte and the same chroma value to the next two, so 0x10 twice gives
// 0x101010. Nothing is masked: an argument above 255 would spill into its neighbour.
constexpr std::uint32_t by_component(std::uint32_t luma, std::uint32_t chroma) {
    return luma | chroma << 8 | chroma << 16;
}

/// The nearest of the gains 1, 2, 4 and 8.
std::uint32_t gain_index_of(float gain) {
    // Nearest on a logarithmic scale: a gain of 3 has the logarithm 1.58 and becomes index 2, a
    // gain of 4. Limiting before the conversion makes a gain of 0, whose logarithm is minus
    // infinity, index 0.
    return arch::saturate<std::uint32_t>(
        std::clamp(std::log(double{gain}) * std::numbers::log2e, 0.0, 3.0) + 0.5);
}

} // namespace

void CISPNOIProcDrvFiske::CTFBypass(bool bypass) { set(regs_, ctf::bypass(bypass)); }

bool CISPNOIProcDrvFiske::IsCTFBypass() { return get(regs_, ctf::bypass); }

void CISPNOIProcDrvFiske::CTFRegionSet(std::uint16_t startX, std::uint16_t startY,
                                       std::uint16_t endX, std::uint16_t endY) {
    replace_region(regs_, ctf::region, startX, startY, endX, endY);
}

void CISPNOIProcDrvFiske::CTFRegionGet(sBTRect* rect) { *rect = get_region(regs_, ctf::region); }

void CISPNOIProcDrvFiske::CTFConfig(std::uint16_t a, std::uint16_t bit2, bool bit1, bool b,
                                    eNoiProcMLUTMode mode) {
    // Defaults for the longer form: bits 15 and 14 on, bits 24 and 12 off.
    CTFConfig(a, bit2, bit1, b, mode, 1, 1, 0, 0);
}

void CISPNOIProcDrvFiske::CTFConfig(std::uint16_t, std::uint16_t bit2, bool bit1, bool,
                                    eNoiProcMLUTMode, std::uint32_t bit15, std::uint32_t bit14,
                                    std::uint32_t bit24, std::uint32_t bit12) {
    // Builds a field one bit wide at the given place of the control register, so that the places
    // can be listed next to their values.
    const auto bit = [](std::uint8_t place, std::uint32_t value) {
        return isp::Field<>{ctf::control, place, 1}(value);
    };
    set(regs_, ctf::options(0), bit(1, bit1), bit(2, bit2), bit(12, bit12), bit(14, bit14),
        bit(15, bit15), bit(24, bit24), bit(25, 1));
}

int CISPNOIProcDrvFiske::CTFMotionMemAccess(std::uint16_t* addr, std::uint16_t offset,
                                            std::uint16_t size, bool write) {
    PELLUM_CHECK(PRE, addr != 0);
    PELLUM_CHECK(PRE, offset < 324);
    PELLUM_CHECK(PRE, size <= 325);
    return regs_.Image().AccessTable(ctf::motion_table, addr, size, offset, 0, write);
}

int CISPNOIProcDrvFiske::CTFMotionMemAccess(std::uint16_t* addr, std::uint16_t offset,
                                            std::uint16_t size, std::uint16_t& selector,
                                            std::uint16_t& tableOffset, bool write) {
    // The table goes through the checked overload, and the selector and offset follow it in the
    // same direction.
    const int result = CTFMotionMemAccess(addr, offset, size, write);
    if (write) {
        set(regs_, ctf::motion_selector(selector), ctf::motion_offset(tableOffset));
    } else {
        selector = static_cast<std::uint16_t>(get(regs_, ctf::motion_selector));
        tableOffset = static_cast<std::uint16_t>(get(regs_, ctf::motion_offset));
    }
    return result;
}

void CISPNOIProcDrvFiske::CTFGainNormRefAccess(std::uint16_t* addr, bool write) {
    PELLUM_CHECK(PRE, addr != 0);
    access_row(regs_, ctf::gain_references, addr, 3, write);
}

void CISPNOIProcDrvFiske::CTFDataFormatConfig(std::uint8_t bits, std::uint8_t format, bool subtract,
                                              bool f18, bool f19, bool f17) {
    // Three switches share one field: f17 is its lowest bit, then f18 and f19, so f17 and f19
    // together give 5.
    const auto write = [&](const isp::noise::ReferenceFormat& it, std::uint32_t count) {
        set(regs_, whole(it.bits(count) | it.format(format) | it.flags(f17 | f18 << 1 | f19 << 2)));
    };
    // Only luma's count is lowered by subtract: with bits at 10, luma gets 9 and chroma stays at
    // 10.
    for (const auto& it : isp::noise::luma_references)
        write(it, bits - subtract);
    for (const auto& it : isp::noise::chroma_references)
        write(it, bits);
}

void CISPNOIProcDrvFiske::CTFdTotCoeffSet(const std::uint8_t* weights) {
    set_row(regs_, ctf::blending_weights, weights, 3);
}

void CISPNOIProcDrvFiske::CTFChromaCoeffInOutSet(const std::int8_t* in, const std::int8_t* out) {
    // Three values are read from in, but five from out.
    set_row(regs_, ctf::chroma_in, in, 3);
    set_row(regs_, ctf::chroma_out, out, 5);
}

void CISPNOIProcDrvFiske::WriteCTFNoise(const std::array<std::uint32_t, 33>& deviations) {
    // Luma's table has an entry for each of the 33 levels; the other is a grid of 9 luma by 9
    // chroma levels, stored row by row.
    std::uint16_t luma[33], both[9 * 9];
    // The fraction is dropped, and what is left of 32 bits fits into 16.
    std::ranges::transform(deviations, luma,
                           [](std::uint32_t it) { return static_cast<std::uint16_t>(it >> 16); });
    // Takes every fourth of the 33 levels, so 0 to 8 reach from the first to the last, and turns
    // the fixed-point value into a plain one.
    const auto at = [&](int ninth) { return static_cast<float>(deviations[4 * ninth]) / 65536; };
    // Chroma counts by its distance from grey in column 4, doubled to span the same levels:
    // columns 0 and 8 use the last one. Row 2, column 1 is deviations[8] + deviations[24].
    for (int row = 0; row < 9; ++row)
        for (int column = 0; column < 9; ++column)
            both[9 * row + column] =
                arch::saturate<std::uint16_t>(at(row) + at(2 * std::abs(column - 4)) + 0.5f);
    // Just the first weight is set; the others are zero by initialization.
    static constexpr std::uint16_t weights[33] = {128};
    blocks::write_table(regs_, ctf::luma_noise_table, luma);
    blocks::write_table(regs_, ctf::chroma_noise_table, both);
    blocks::write_table(regs_, ctf::weight_table, weights);
}

void CISPNOIProcDrvFiske::WriteCTFScales(std::uint8_t chIndex, bool binned,
                                         std::uint32_t totalGain) {
    // The tuning fills these from the binning and the gain. The first pair goes to scale 0 and the
    // second to scales 1 and 2.
    std::uint8_t a, b, c, d;
    blocks::needed(CTuningParamService::OfChannel(chIndex))
        .CTFScaleFactorGet(binned, static_cast<std::uint16_t>(totalGain), &a, &b, &c, &d);
    set(regs_, ctf::scales(by_component(a, b)));
    fill_row(regs_, ctf::scales[1], by_component(c, d), 2);
    // The rest doesn't depend on the sensor: scales 3 and 4, then 5 to 9, and zeros for 10 and 11.
    fill_row(regs_, ctf::scales[3], by_component(0x10, 0x10), 2);
    fill_row(regs_, ctf::scales[5], by_component(0x40, 0x40), 5);
    fill_row(regs_, ctf::scales[10], 0, 2);
}

// Sets up the filter for a frame. The noise has to be scaled before the tables, levelsOut and the
// blending weights are derived, since all of them build on the same values.
void CISPNOIProcDrvFiske::CTFProcess(std::uint8_t chIndex, bool resetMotion,
                                     std::uint16_t analogGain, std::uint16_t digitalGain,
                                     std::uint32_t ispGain, std::uint16_t modeAux, bool binned,
                                     bool useGainTables, std::uint16_t sensorMode,
                                     std::uint16_t levelScale, std::uint32_t areaRatio,
                                     bool chromaTaps, float* levelsOut, float* normOut,
                                     float divisor, std::uint8_t strength) {
    // ispGain has eight fraction bits, so 256 is a gain of 1.
    const float gain = static_cast<float>(ispGain) / 256;
    const std::uint32_t gainIndex = gain_index_of(gain);
    fill_row(regs_, ctf::gain_references, isp::unit_gain, 3);
    set(regs_, ctf::gain_index(gainIndex));

    std::array<std::uint32_t, 33> deviations;
    // The digital gain is divided by divisor before the model sees it, so the noise is that of the
    // reduced gain.
    blocks::noise_model().GetStdTable(chIndex,
                                      {false, false, binned, useGainTables, false, sensorMode,
                                       analogGain, blocks::divided_gain(digitalGain, divisor),
                                       modeAux, levelScale},
                                      blocks::even_levels<33>, deviations.data(), true);
    // An area ratio of 1024 or more and a strength of 128 leave the noise unchanged. With 512 and
    // 64, 655360 drops to 327680 and then to 163840, or from 10 to 2.5. The products are made in
    // 64 bits, and the result is limited to 32.
    for (std::uint32_t& it : deviations)
        it = static_cast<std::uint32_t>(std::min<std::uint64_t>(
            (std::uint64_t{it} * std::min(areaRatio, 1024u) >> 10) * strength >> 7, UINT32_MAX));
    WriteCTFNoise(deviations);
    // The higher the gain, the closer together the five levels are read, because it stretches
    // darker ones over the range: index 0 reads entries 0, 8, 16, 24 and 32, index 3 reads 0 to 4.
    for (std::uint32_t i = 0; i < 5; ++i)
        levelsOut[i] = static_cast<float>(deviations[i * (8 >> gainIndex)]) / 65536;
    WriteCTFScales(chIndex, binned, ispGain);

    constexpr float total = 9830.4f;
    // Chroma's share of the blend for each of its two components, against 16 for luma.
    const std::uint32_t chroma = chromaTaps ? 8 : 0;
    // Picks a darker level as the gain rises: a gain of 1 gives entry 4, 2 gives entry 2, and 5 or
    // more gives entry 0. With the gain held at 1 or above, the index stays within the five.
    const float level = levelsOut[arch::saturate<int>(std::ceil(5 / std::max(gain, 1.0f))) - 1];
    // Noisier levels get a smaller factor. With chromaTaps and a level of 1000 this is about 4.94.
    // A level of 0 counts as 1 to avoid the division.
    const float exact =
        total / static_cast<float>(16 + 2 * chroma) * 64 * 0.2513158f / (level > 0 ? level : 1);
    // At most 15 keeps 16 * factor within a byte, and at least 1 keeps the sum that divides total
    // below from being zero.
    const std::uint32_t factor = std::clamp(arch::saturate<std::uint32_t>(exact + 0.5f), 1u, 15u);
    // A factor of 5 with chroma gives 80, 40 and 40, and *normOut becomes 9830.4 / 160 = 61.44.
    const std::uint8_t weights[] = {std::uint8_t(16 * factor), std::uint8_t(chroma * factor),
                                    std::uint8_t(chroma * factor)};
    CTFdTotCoeffSet(weights);
    *normOut = total / static_cast<float>(weights[0] + weights[1] + weights[2]);

    // Without a reset, the history switch, thresholds and limits keep what they held.
    if (!resetMotion) return;
    static constexpr std::uint32_t thresholds[] = {0x20E0, 0x40A0, 0x8060, 0x8020},
                                   limits[] = {0xFFC0, 0xFF80, 0xFF40};
    set(regs_, ctf::motion_history(false));
    set_row(regs_, ctf::motion_thresholds, thresholds, std::size(thresholds));
    set_row(regs_, ctf::motion_limits, limits, std::size(limits));
}

void CISPNOIProcDrvFiske::CTFStatProcess(std::uint16_t /*width*/) {
    std::uint32_t statistics[64];
    regs_.Image().AccessTable(ctf::statistics_table, statistics, std::size(statistics), 0, 0,
                              false);
}
