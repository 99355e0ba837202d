// Local tone mapping, and the merge of bands, whose fine band is given the same gains.

#include "camera/IspEngine/driver/Fiske/CISPCLRProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/colour.h"

namespace ltm = isp::colour::tone;
namespace hpp = isp::colour::high_pass;
namespace sbm = isp::colour::merge;

void CISPCLRProcDrvFiske::LTMBypass(bool bypass) { set(regs_, ltm::bypass(bypass)); }
bool CISPCLRProcDrvFiske::IsLTMBypass() { return get(regs_, ltm::bypass); }
void CISPCLRProcDrvFiske::LTCEnable(bool on) { set(regs_, ltm::local_curves_on(on)); }
bool CISPCLRProcDrvFiske::IsLTCEnable() { return get(regs_, ltm::local_curves_on); }
void CISPCLRProcDrvFiske::LTMGTCEnable(bool on) { set(regs_, ltm::global_curve_on(on)); }
void CISPCLRProcDrvFiske::LTMCCMEnable(bool on) { set(regs_, ltm::local_matrices_on(on ? 3 : 0)); }
void CISPCLRProcDrvFiske::LTMHorzFiltEnable(bool on) { set(regs_, ltm::horizontal_filter_on(on)); }
void CISPCLRProcDrvFiske::LTMwMixLUTEnable(bool on) { set(regs_, ltm::mix_table_on(on)); }
void CISPCLRProcDrvFiske::LTMLumaShiftSet(std::uint8_t shift) {
    set(regs_, ltm::luma_shift(shift));
}

// The block has no such switch.
void CISPCLRProcDrvFiske::LTMPinWhiteEnable(bool) { LTMBypass(IsLTMBypass()); }

void CISPCLRProcDrvFiske::LTMSelMixSet(eCLRProcLTMConfigSelMix sel) {
    if (sel <= 1) set(regs_, ltm::mix_select(sel == 1));
}

void CISPCLRProcDrvFiske::LTMRegionSet(std::uint16_t startX, std::uint16_t startY,
                                       std::uint16_t endX, std::uint16_t endY) {
    PELLUM_CHECK(PRE, startX <= endX);
    PELLUM_CHECK(PRE, startY <= endY);
    // The widest pictures end one column behind what the register holds.
    constexpr std::uint16_t largest = 0xFFF;
    set_region(regs_, ltm::region, startX, startY, std::min(endX, largest), endY);
}

void CISPCLRProcDrvFiske::LTMRegionGet(sBTRect* rect) { *rect = get_region(regs_, ltm::region); }

void CISPCLRProcDrvFiske::LTMGridConfig(std::int32_t offsetX, std::int32_t offsetY,
                                        std::uint16_t cellWidth, std::uint16_t cellHeight) {
    set(regs_, ltm::grid_offset_x(offsetX), ltm::grid_offset_y(offsetY),
        ltm::grid_step_x(isp::ratio(1, cellWidth)), ltm::grid_step_y(isp::ratio(1, cellHeight)));
}

void CISPCLRProcDrvFiske::LTMGridSizeSet(std::uint16_t x, std::uint16_t y) {
    set(regs_, ltm::grid_size(x, y));
}

void CISPCLRProcDrvFiske::LTMBorderReplicationEnable(bool on) {
    set(regs_, ltm::replicate_border(on));
}

void CISPCLRProcDrvFiske::LTMCompGainConfig(std::uint16_t cellWidth, std::uint16_t cellHeight) {
    set(regs_, ltm::compensation_step_x(isp::ratio(1, cellWidth)),
        ltm::compensation_step_y(isp::ratio(1, cellHeight)));
}

void CISPCLRProcDrvFiske::LTMLinFiltCoeffSet(const std::int16_t* coeffs) {
    set_row(regs_, ltm::linear_filter, coeffs, 3);
}

void CISPCLRProcDrvFiske::LTMCoeffAvgYSet(const std::int16_t* coeffs) {
    set_row(regs_, ltm::average_weights, coeffs, 3);
}

void CISPCLRProcDrvFiske::LTMCoeffAvgYGet(std::int16_t* coeffs) {
    get_row(regs_, ltm::average_weights, coeffs, 3);
}

void CISPCLRProcDrvFiske::LTMCoeffMaxYSet(const std::uint16_t* coeffs) {
    set_row(regs_, ltm::maximum_weights, coeffs, 3);
}

void CISPCLRProcDrvFiske::LTMCoeffMaxYGet(std::uint16_t* coeffs) {
    get_row(regs_, ltm::maximum_weights, coeffs, 3);
}

void CISPCLRProcDrvFiske::BlendWeightWhiteLUTSet() {
    static constexpr auto weights = [] {
        std::array<std::uint32_t, 129> all = {};
        for (int i = 0; i <= 128; ++i)
            all[i] = static_cast<std::uint32_t>(__builtin_pow((128 - i) / 128.0, 1.4) * 32768);
        return all;
    }();
    std::ranges::copy(weights, blendWeights_);
}

int CISPCLRProcDrvFiske::CompGainMemAccess(std::uint16_t* addr, std::uint16_t offset,
                                           std::uint16_t size, bool write) {
    PELLUM_CHECK(PRE, addr != 0);
    PELLUM_CHECK(PRE, offset < 81);
    PELLUM_CHECK(PRE, size < 82);
    return regs_.Image().AccessTable(ltm::compensation_table, addr, size, offset, 0, write);
}

int CISPCLRProcDrvFiske::WMixMemAccess(std::uint16_t* addr, std::uint16_t offset,
                                       std::uint16_t size, bool write) {
    return blocks::access_curve(regs_, ltm::mix_table, addr, offset, 0, size, write);
}

// --- the merge ----------------------------------------------------------------------------------

void CISPCLRProcDrvFiske::IOConfigSBM(std::uint16_t srcWidth, std::uint16_t srcHeight,
                                      std::uint16_t outWidth, std::uint16_t outHeight) {
    PELLUM_CHECK(PRE, srcWidth <= 4096 && srcWidth >= 128);
    PELLUM_CHECK(PRE, srcHeight <= 8190 && srcHeight >= 64);
    set(regs_, whole(isp::colour::source_size(srcWidth, srcHeight)),
        whole(sbm::source_size(srcWidth, srcHeight)), whole(sbm::output_size(outWidth, outHeight)));
}

void CISPCLRProcDrvFiske::BEConfig(bool fromMultiScale, bool fromRaw) {
    set(regs_, whole(sbm::band_from_multi_scale(fromMultiScale) | sbm::band_from_raw(fromRaw)));
}

void CISPCLRProcDrvFiske::SBMBypass(bool bypass) { set(regs_, sbm::bypass(bypass)); }

int CISPCLRProcDrvFiske::SBMConfig(std::uint16_t, std::uint16_t, std::uint32_t, std::uint32_t, bool,
                                   bool) {
    return blocks::load_window(regs_, sbm::window);
}

void CISPCLRProcDrvFiske::SBMwMixCSCOffsetSet(const std::int32_t* in, const std::int32_t* out) {
    set_row(regs_, sbm::first_offset, in, 3);
    set_row(regs_, sbm::second_offset, out, 3);
}

void CISPCLRProcDrvFiske::SBMwMixCSCCoefficientsSet(const std::int16_t* coeffs) {
    set_row(regs_, sbm::matrix, coeffs, 9);
}

int CISPCLRProcDrvFiske::SBMWMixMemAccess(std::uint16_t* addr, std::uint16_t offset,
                                          std::uint16_t size, bool write) {
    return blocks::access_curve(regs_, sbm::mix_table, addr, offset, 0, size, write);
}

void CISPCLRProcDrvFiske::HPPBypass(bool bypass) { set(regs_, hpp::on(!bypass)); }

void CISPCLRProcDrvFiske::HPPConfig(std::uint8_t gridW, std::uint8_t gridH, const sBTRegion* region,
                                    bool localMatrices) {
    constexpr std::int32_t half_a_cell = 0x8000;
    const auto step = [](std::uint8_t cells, std::uint16_t start, std::uint16_t end) {
        return end > start ? isp::ratio(cells, end - start) : 0;
    };
    set(regs_, hpp::options(0), hpp::mix_table_on(get(regs_, ltm::mix_table_on)),
        hpp::mix_select(get(regs_, ltm::mix_select)), hpp::mix_option(get(regs_, ltm::mix_option)),
        hpp::local_matrices_on(localMatrices), hpp::gains_on(3));
    set(regs_, hpp::grid_step_x(step(gridW, region->startX, region->endX)),
        hpp::grid_step_y(step(gridH, region->startY, region->endY)),
        whole(hpp::grid_size(gridW, gridH)), whole(hpp::grid_offset_x(-half_a_cell)),
        whole(hpp::grid_offset_y(-half_a_cell)), hpp::border(0));
    replace_region(regs_, hpp::region, region->startX, region->startY, region->endX, region->endY);
}
