// The stage that replaces defective pixels and focus pixels.

#include "camera/IspEngine/driver/Fiske/CISPRawScaleDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/raw_scaler.h"

namespace defects = isp::raw_scaler::defects;
namespace focus_pixels = isp::raw_scaler::focus_pixels;

namespace {

constexpr std::uint32_t nibbles(std::uint32_t low, std::uint32_t middle, std::uint32_t high) {
    return (low & 0xF) | (middle & 0xF) << 4 | (high & 0xF) << 8;
}

} // namespace

void CISPRawScaleDrvFiske::PDCBypass(bool bypass) { set(regs_, defects::bypass(bypass)); }

bool CISPRawScaleDrvFiske::IsPDCBypass() { return get(regs_, defects::bypass); }

void CISPRawScaleDrvFiske::DPCDisable() { set(regs_, defects::switched_off); }

bool CISPRawScaleDrvFiske::IsDPCEnabled() { return get(regs_, defects::correction_on) && !IsPDCBypass(); }

void CISPRawScaleDrvFiske::DPCInputStaticTableConfig(std::uint32_t size) {
    PELLUM_CHECK(PRE, size % 4 == 0);
    if (size != 0) set(regs_, defects::static_table_words(size / 4));
    set(regs_, defects::static_table_on(size != 0 ? 3 : 0));
}

void CISPRawScaleDrvFiske::DPCOutputConfig(std::uint32_t size) {
    if (size != 0) set(regs_, whole(defects::output_bytes(size)));
    set(regs_, defects::output_on(size != 0));
}

void CISPRawScaleDrvFiske::DynamicDPCOutputConfig(bool enable, std::uint32_t size) { set(regs_, defects::output_on(enable), whole(defects::output_bytes(size))); }

void CISPRawScaleDrvFiske::DPCDefectivePixelCountGet(std::uint32_t* c0, std::uint32_t* c1, std::uint32_t* c2, std::uint32_t* c3) {
    PELLUM_CHECK(PRE, c0 != 0);
    PELLUM_CHECK(PRE, c1 != 0);
    PELLUM_CHECK(PRE, c2 != 0);
    PELLUM_CHECK(PRE, c3 != 0);
    std::uint32_t colour = 0;
    for (std::uint32_t* const count : {c0, c1, c2, c3})
        *count = get(regs_, defects::counts[colour++]);
}

void CISPRawScaleDrvFiske::DPCConfigSettings(const sRawProcDPCCreskSettings* settings) {
    const int unit = static_cast<int>(scalerIndex);
    for (std::uint32_t colour = 0; colour < COLOR_CHANNEL_ALL; ++colour) {
        int curve = 0;
        for (const auto& by_colour : settings->curves)
            blocks::write_table(regs_, defects::curve_table(unit, curve++), by_colour[colour], colour + 1);
        blocks::write_table(regs_, defects::curve_table(unit, curve), settings->lastCurve[colour], colour + 1);
        regs_.WriteReg(defects::levels + 4 * colour,
            nibbles(settings->secondLevels[colour], settings->firstLevels[colour], settings->mode[colour]));
        set_row(regs_, defects::values[24 * colour], settings->kernels[colour], 24);
    }
    for (std::uint32_t i = 0; i < std::size(settings->shifts); ++i) {
        const auto& shifts = settings->shifts[i];
        regs_.WriteReg(defects::shifts + 4 * i, nibbles(shifts[1], shifts[2], shifts[0]));
    }
    set(regs_, whole(defects::limit(settings->limit)));
}

void CISPRawScaleDrvFiske::DPCConfig(const sRawProcDPCCreskConfig* config) {
    const std::uint32_t flags = config->flags;
    set(regs_, defects::bypass(flags & 1), defects::switches(flags >> 2), defects::modes(flags >> 10), defects::more_modes(flags >> 17));
}

void CISPRawScaleDrvFiske::PDCSetConfigFP(const PDAF::ISP::PDC& pdc) {
    using namespace focus_pixels;
    const std::uint32_t fpx = pdc.fpx.control, fpc = pdc.fpc.control;
    set(regs_, crosstalk_on(fpx & 1), crosstalk_modes(fpx >> 1), correction_on(fpc >> 1 & 1), correction_modes(fpc >> 2), neighbour_modes(fpc >> 5));
    set(regs_, kernel_modes(fpc >> 9), mix_mode(fpc >> 11 & 1), limit_mode(fpc >> 12 & 1), neighbour_mask(fpc >> 13), binned_modes(fpc >> 21), collection(pdc.afe.control));
}

void CISPRawScaleDrvFiske::PDCSetFP(const PDAF::ISP::PDC& pdc) {
    using namespace focus_pixels;
    const auto& [fpx, fpc, afe, noiseTable] = pdc;
    const auto words = [this](isp::Field<> first, std::initializer_list<std::uint32_t> values) {
        set_row(regs_, first, values.begin(), values.size());
    };
    PDCSetConfigFP(pdc);
    const int unit = Unit();
    blocks::write_table(regs_, crosstalk_table(unit), fpx.crosstalk);
    blocks::write_table(regs_, threshold_table(unit), fpc.thresholds);
    blocks::write_table(regs_, noise_table(unit), afe.noiseNorm);

    set(regs_, crosstalk_shift(fpx.shift), mix_offset(fpc.mixOffset), limit(fpc.limit));
    set_row(regs_, kernels, fpc.kernels, std::size(fpc.kernels));
    fill_row(regs_, mix_level, fpc.mixLevel, 2);
    words(crosstalk_grid, {fpx.gridStepX, fpx.gridStepY, fpx.gridStart});
    set_row(regs_, biases, fpc.biases, std::size(fpc.biases));
    words(collection_settings, {afe.AFERegionStart, afe.AFERegionEnd, afe.verticalStart, afe.verticalEnd, afe.verticalSpacing, afe.saturationLevels[0], afe.saturationLevels[1]});
    set_row(regs_, collection_settings[7], afe.defocus, std::size(afe.defocus));
    words(collection_settings[23], {afe.fixedWeight, afe.noiseScale, afe.fixedStep, afe.threshold});
}

bool CISPRawScaleDrvFiske::IsFPCEnabled() { return get(regs_, focus_pixels::correction_on) && !IsPDCBypass(); }
