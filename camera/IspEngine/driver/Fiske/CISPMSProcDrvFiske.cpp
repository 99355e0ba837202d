/*
 * Programs the multi-scale stages, which are pyramid, band noise reduction, split and merge,
 * through regs_, built on the configuration given to the constructor. Construction loads the
 * default list, and the setters then change single parts of it. A stage's config method writes its
 * options and bypass together, while the matching bypass method changes the bypass alone.
 * MsMBNRSetup derives the noise tables and the kernels of each band from the frame's metadata and
 * the tuning values.
 */
#include "camera/IspEngine/driver/Fiske/CISPMSProcDrvFiske.h"

#include "camera/IspEngine/driver/Fiske/default_lists.h"
#include "camera/IspEngine/driver/Fiske/frame_noise.h"
#include "camera/IspEngine/registers/blocks/bayer.h"
#include "camera/IspEngine/registers/blocks/multi_scale.h"

namespace ms = isp::multi_scale;
namespace ms_noise = isp::multi_scale::band_noise;

namespace {

/// The first value in the highest bits.
constexpr std::uint32_t from_the_top(std::span<const std::uint8_t> values,
                                     std::uint32_t width = 1) {
    std::uint32_t word = 0;
    // Each value is masked to its width so that it can't spill into its neighbour. With width 1
    // the values 1, 0, 1 give 5; with width 2 the values 1, 2, 3 give 27.
    for (const std::uint8_t value : values)
        word = word << width | (value & ((1 << width) - 1));
    return word;
}

/// A stage's options lie above its bypass.
constexpr isp::Setting stage_control(isp::Flag bypass, bool on, std::uint32_t options) {
    // The setting covers the whole word, so a stage's earlier options are replaced. Options of 5
    // with the bypass on give 11.
    return {bypass.offset, ~0u, options << 1 | on};
}

/// Five groups of 24 and four of 6. Placeholders but for the first four, the first of the fifth
/// group and the last two.
constexpr auto band_scales = [] {
    constexpr std::uint32_t fine[] = {0x13644, 0xE3FA, 0x13488, 0x10F48},
                            coarse[] = {0x52990, 0x4B610};
    std::array<std::uint32_t, 144> words = {};
    // Within the first 96 words four values repeat, raised by 0xDF1B per group of 24: word 25 is
    // 0xE3FA + 0xDF1B = 0x1C315. The next 24 are constant, and the last 24 alternate between two
    // values.
    for (std::uint32_t i = 0; i < words.size(); ++i)
        words[i] = i < 96 ? fine[i % 4] + (i / 24) * 0xDF1B : i < 120 ? 0x4B2B0 : coarse[i % 2];
    return words;
}();

} // namespace

CISPMSProcDrvFiske::CISPMSProcDrvFiske(const char* name, CObject* parent,
                                       CIspHWRegConfigFiske* pCfgIn)
    : CISPDriver(name, parent), regs_(pCfgIn, ms::split.id) {
    Reset();
}

int CISPMSProcDrvFiske::Reset() {
    // Overwrites what the setters wrote to the registers in this list, so they have to be called
    // again after a reset.
    blocks::load(regs_, blocks::defaults::multi_scale);
    return 0;
}

void CISPMSProcDrvFiske::SetMsProcSrcFrame(std::uint32_t width, std::uint32_t height) {
    PELLUM_CHECK(PRE, width >= 64 && width <= 2304);
    PELLUM_CHECK(PRE, height >= 64 && width <= 4095);
    // The size is held in several registers, which must agree, so all are written together.
    for (const isp::Pair& size : ms::source_sizes)
        set(regs_, whole(size(width, height)));
}

void CISPMSProcDrvFiske::SetMsProcConfig(const sMsProcConfig& config) {
    for (const isp::Field<>& mode : ms::modes)
        set(regs_, whole(mode(config.mode)));
}

// Each level's mode takes two bits, the first level's the highest.
void CISPMSProcDrvFiske::SetMsProcMsPYRConfig(const sMsProcMsPYRConfig& config, bool bypass) {
    set(regs_, stage_control(ms::pyramid_bypass, bypass, from_the_top(config.levelModes, 2)));
}

// The options are spread over two words: the lower ones share a word with the bypass, the upper
// ones go elsewhere with topOption at bit 5, where a 1 adds 32.
void CISPMSProcDrvFiske::SetMsProcMsMBNRConfig(const sMsProcMsMBNRConfig& config, bool bypass) {
    set(regs_, stage_control(ms_noise::bypass, bypass, from_the_top(config.lowerOptions)),
        ms_noise::radius_scale(config.radiusScale),
        ms_noise::more_options(config.topOption << 5 | from_the_top(config.upperOptions)));
}

void CISPMSProcDrvFiske::SetMsProcMsSBSConfig(const sMsProcMsSBSConfig& config, bool bypass) {
    set(regs_, stage_control(ms::split_bypass, bypass, from_the_top(config.options)));
}

void CISPMSProcDrvFiske::SetMsProcMsSBMConfig(const sMsProcMsSBMConfig& config, bool bypass) {
    set(regs_, stage_control(ms::merge_bypass, bypass, config.option & 1));
}

// These four leave the options in the same word as they are, so a stage can be switched without
// its config.
void CISPMSProcDrvFiske::MsProcMsPYRBypass(bool bypass) { set(regs_, ms::pyramid_bypass(bypass)); }
void CISPMSProcDrvFiske::MsProcMsMBNRBypass(bool bypass) { set(regs_, ms_noise::bypass(bypass)); }
void CISPMSProcDrvFiske::MsProcMsSBSBypass(bool bypass) { set(regs_, ms::split_bypass(bypass)); }
void CISPMSProcDrvFiske::MsProcMsSBMBypass(bool bypass) { set(regs_, ms::merge_bypass(bypass)); }

void CISPMSProcDrvFiske::MsMBNRSetup(const sMetaData* meta, std::uint16_t mbnrStrength,
                                     const std::uint16_t* lumaSpread,
                                     const std::uint16_t* chromaSpread, float strengthFactor,
                                     float gainDivisor, std::uint8_t mbnrMode,
                                     std::uint16_t fieldLow, std::uint16_t fieldHigh,
                                     bool strongLuma, bool wideBands) {
    using namespace ms_noise;
    const AlgoMisc& calculators = blocks::calculators();
    set(regs_, pixel_pitch(fieldLow, fieldHigh), options(0x1E), radius_scale(mbnrMode),
        more_options(0));

    // The metadata is dereferenced here, so meta must not be null.
    const std::array deviations =
        blocks::frame_deviations<AlgoMisc::invStdCount>(*meta, gainDivisor);
    // Without strongLuma the strength is raised by 1.4: with a factor of 1, 100 becomes about 140,
    // and 200 would be 280 and is limited to 255.
    const std::uint8_t strength =
        arch::saturate<std::uint8_t>(mbnrStrength * strengthFactor * (strongLuma ? 1.0f : 1.4f));
    std::uint32_t table[AlgoMisc::invStdCount];
    calculators.CalcMsMBNRinvStdMemValue(deviations.data(), table, strength);
    blocks::write_table(regs_, inverse_deviation_table, table);
    // The gains are taken from the Bayer noise filter's table, so that table must be filled before
    // this call.
    blocks::copy_radial_gains(regs_, isp::bayer::noise_filter::radial_gain_table,
                              radial_gain_table);
    MsMBNRInvStdScaleSetup(1);

    for (std::uint32_t band = 0; band < band_count; ++band) {
        // The lowest band is left out of the widening for luma: with both flags set it gets 1.1
        // and the others 1.65. For chroma the widening applies to every band.
        const float lumaScale = (strongLuma ? 1.1f : 0.9f) * (wideBands && band > 0 ? 1.5f : 1);
        const float chromaScale = wideBands ? 1.65f : 1.1f;
        std::int8_t luma[9], chroma[9];
        // Spreads are in units of 1/128, so 128 stands for 1.0. Both arrays need an entry for each
        // band.
        calculators.Calc5x5Coeff(lumaScale * lumaSpread[band] / 128,
                                 chromaScale * chromaSpread[band] / 128, true, luma, chroma, true);
        // Coefficients are signed and pass through an unsigned byte, so that a negative one does
        // not fill the bits above its field: -3 becomes 0xFD. Band 2, tap 4 goes to kernel
        // register 22.
        for (std::uint32_t tap = 0; tap < 9; ++tap)
            set(regs_, whole(kernels[9 * band + tap](static_cast<std::uint8_t>(luma[tap]),
                                                     static_cast<std::uint8_t>(chroma[tap]))));
        set(regs_, luma_control[band](0x60800), chroma_control[band](0x40E00));
    }
}

void CISPMSProcDrvFiske::MsMBNROptCenterSet(std::uint16_t x, std::uint16_t y) {
    set(regs_, whole(ms_noise::optical_centre(x, y)));
}

void CISPMSProcDrvFiske::MsProcMsMBNRCSC1CoeffSet(const std::int16_t* coeffs) {
    // Reads nine coefficients, so the caller's array must hold at least that many; the same goes
    // for the second matrix.
    set_row(regs_, ms_noise::first_matrix, coeffs, 9);
}

void CISPMSProcDrvFiske::MsProcMsMBNRCSC2CoeffSet(const std::int16_t* coeffs) {
    set_row(regs_, ms_noise::second_matrix, coeffs, 9);
}

void CISPMSProcDrvFiske::MsMBNRInvStdScaleSetup(float) {
    // The table is fixed at compile time, so every call writes the same 144 words.
    set_row(regs_, ms_noise::scales, band_scales.data(), band_scales.size());
}
