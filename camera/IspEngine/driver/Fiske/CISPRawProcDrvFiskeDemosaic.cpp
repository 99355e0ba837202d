// The demosaic, and the gamma and the matrix behind it.

#include "camera/IspEngine/driver/Fiske/CISPRawProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/demosaic.h"

namespace rsm = isp::demosaic;

void CISPRawProcDrvFiske::DemosaicBypass(bool bypass) { set(regs_, rsm::bypass(bypass)); }

void CISPRawProcDrvFiske::DemosaicSetInputSel(std::uint8_t sel) { set(regs_, rsm::input_select(sel & 1)); }

void CISPRawProcDrvFiske::DemosaicInit() {
    static constexpr std::uint32_t words[] = {0x80008000, 0xC0, 0xFF40, 0x04040010, 0x00800080};
    set(regs_, rsm::start_control, rsm::start_options);
    set_row(regs_, rsm::start_words, words, std::size(words));
}

void CISPRawProcDrvFiske::DemosaicGNUMode2Config(const sRGBProcGNUMode2Settings* pGNUMode2Settings) {
    constexpr std::uint32_t QISP_RSMPROCDEMOSAIC_EDGEADAPTIVETHD_RSTMASK = rsm::edge_threshold.mask();
    PELLUM_CHECK(PRE, pGNUMode2Settings->edgeAdaptiveThresh <= QISP_RSMPROCDEMOSAIC_EDGEADAPTIVETHD_RSTMASK);
    set(regs_, rsm::edge_threshold(pGNUMode2Settings->edgeAdaptiveThresh));
    for (std::uint32_t i = 0; i < rsm::weight_count; ++i) {
        PELLUM_CHECK(PRE, pGNUMode2Settings->EnergyWeightLUT[i] < (1 << 11));
        set(regs_, whole(rsm::energy_weights[i](pGNUMode2Settings->EnergyWeightLUT[i])));
    }
    set_row(regs_, rsm::second_weights, pGNUMode2Settings->WeightLUT2, rsm::weight_count);
    set_row(regs_, rsm::third_weights, pGNUMode2Settings->WeightLUT3, rsm::weight_count);
    set(regs_, rsm::green_mode(pGNUMode2Settings->modeFlags >> 19 & 1));
}

void CISPRawProcDrvFiske::DemosaicGetSettings(sRGBProcDemosaicRegSettings* settings) {
    sRGBProcGNUMode2Settings& out = settings->gnuMode2;
    out.edgeAdaptiveThresh = get(regs_, rsm::edge_threshold);
    get_row(regs_, rsm::energy_weights, out.EnergyWeightLUT, rsm::weight_count);
    get_row(regs_, rsm::second_weights, out.WeightLUT2, rsm::weight_count);
    get_row(regs_, rsm::third_weights, out.WeightLUT3, rsm::weight_count);
}

int CISPRawProcDrvFiske::DemosaicRadialGainsSet(const std::uint16_t* gains) { return regs_.Image().WriteTable(rsm::radial_gain_table, gains, isp::curves::points); }

void CISPRawProcDrvFiske::DemosaicOptCenterSet(std::uint16_t x, std::uint16_t y) { set(regs_, rsm::optical_centre(x, y)); }

void CISPRawProcDrvFiske::DemosaicRadiusScaleSet(std::uint16_t radScale) { PELLUM_CHECK(ASSERT, radScale <= 5); set(regs_, rsm::radius_scale(radScale)); }

void CISPRawProcDrvFiske::DemosaicGainAdaptiveSet(std::uint32_t, bool, std::uint32_t, std::uint32_t, std::uint32_t, std::uint16_t, std::uint32_t, std::uint32_t, std::uint32_t, bool, bool, bool, std::uint16_t, const sBTRGGB16*) {
    static constexpr sRGBProcGNUMode2Settings settings = {
        0, {0, 23, 64, 118, 179, 279, 404, 486, 512, 538, 620, 745, 845, 906, 960, 1001, 1024}, {}, {}, 0};
    DemosaicGNUMode2Config(&settings);
    fill_row(regs_, rsm::noise_levels, 0, 3);
    fill_row(regs_, rsm::noise_levels_low, 0, 3);
}

void CISPRawProcDrvFiske::DemosaicNoiseStdGet(std::uint32_t* level, std::uint16_t* levelLow, std::uint8_t* levelHigh) {
    get_row(regs_, rsm::noise_levels, level, 3);
    get_row(regs_, rsm::noise_levels_low, levelLow, 3);
    get_row(regs_, rsm::noise_levels_high, levelHigh, 3);
}

void CISPRawProcDrvFiske::GammaBypass(bool bypass) { set(regs_, rsm::gamma.bypass(bypass)); }

void CISPRawProcDrvFiske::CSCBypass(bool bypass) { set(regs_, rsm::to_ycc.bypass(bypass)); }

void CISPRawProcDrvFiske::CSC2Bypass(bool bypass) { CSCBypass(bypass); }

void CISPRawProcDrvFiske::CSCCoefficientsSet(const std::int16_t* coeffs) { set_row(regs_, rsm::to_ycc.coefficients, coeffs, 9); }

void CISPRawProcDrvFiske::RsmProcCSC2Get(std::int16_t* coeffs) { get_row(regs_, rsm::to_ycc.coefficients, coeffs, 9); }
