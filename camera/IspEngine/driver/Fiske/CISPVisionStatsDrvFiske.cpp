#include "camera/IspEngine/driver/Fiske/CISPVisionStatsDrvFiske.h"

#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/hue_map.h"
#include "camera/IspEngine/registers/blocks/vision.h"

namespace vision = isp::vision;

CISPVisionStatsDrvFiske::CISPVisionStatsDrvFiske(const char* name, CObject* parent,
                                                 CIspHWRegConfigFiske* pCfgIn)
    : CISPVisionStatsDrv(name, parent), regs_(ImageRegisters::At(pCfgIn, vision::pipe_bases[0])),
      pipe0Res_("ProcPipe0Res", this, pCfgIn, vision::pipe_bases[0] + vision::resizer_stage),
      keyRes_("ProcKeyRes", this, pCfgIn, vision::key::resizer_stage),
      hDrvDetKey(NameAppend(std::array<char, nameSize>().data(), "DetKey"), this, pCfgIn,
                 vision::key::stage),
      hDrvHueMap(NameAppend(std::array<char, nameSize>().data(), "HueMap"), this,
                 ImageRegisters::At(pCfgIn, isp::hue_map::base)) {}

void CISPVisionStatsDrvFiske::InputConfig(sVisionDrvIOConfig* config) {
    set(regs_, vision::input_size(config->width, config->height),
        vision::input_select(config->inputSel));
}

void CISPVisionStatsDrvFiske::SetPipe0SrcFrame(std::uint32_t width, std::uint32_t height) {
    set(regs_, whole(vision::input_size(width, height)));
}

void CISPVisionStatsDrvFiske::PDPEnable(bool on) {
    set(regs_, isp::phase_pixels::bypass.in(vision::phase_pixel_stage)(!on));
}
void CISPVisionStatsDrvFiske::VNFEnable(bool on) { set(regs_, vision::noise_filter_bypass(!on)); }
void CISPVisionStatsDrvFiske::MMSEnable(bool on) { set(regs_, vision::extremes::on(on)); }
void CISPVisionStatsDrvFiske::GlobalLutConfig(bool on) { set(regs_, vision::look_up_bypass(!on)); }

void CISPVisionStatsDrvFiske::PreProcessingScaleFactorSet(std::uint8_t subFactPowH,
                                                          std::uint8_t subFactPowV) {
    PELLUM_CHECK(ASSERT, subFactPowV <= 3);
    PELLUM_CHECK(ASSERT, subFactPowH <= 3);
    PELLUM_CHECK_TEXT(ASSERT, "subFactPowH >= 1", subFactPowH != 0 || subFactPowV == 0);
    set(regs_, vision::subsample_x(subFactPowH), vision::subsample_y(subFactPowV));
}

void CISPVisionStatsDrvFiske::PreProcessingConfig(eVisionDrvPreInputPixType type,
                                                  eVisionDrvPreDownSize size, bool wide) {
    set(regs_, vision::down_size(size), vision::pixel_type(type), vision::subsample_wide(wide));
}

void CISPVisionStatsDrvFiske::PreProcessingOffsetSet(std::uint16_t x, std::uint16_t y) {
    set(regs_, vision::subsample_offset_x(x), vision::subsample_offset_y(y));
}

void CISPVisionStatsDrvFiske::PreProcessingLumaCoeffSet(std::uint8_t red, std::uint8_t green,
                                                        std::uint8_t blue) {
    set(regs_, vision::luma_weights[0](red), vision::luma_weights[1](green),
        vision::luma_weights[2](blue));
}

int CISPVisionStatsDrvFiske::GlobalLutMemAccess(std::uint8_t* addr, std::uint8_t offset,
                                                std::uint8_t size, bool write) {
    constexpr unsigned int table = 119, VISIONDRV_MAX_LUT_VALUES = 65;
    PELLUM_CHECK(PRE, addr != 0);
    PELLUM_CHECK(PRE, offset == 0);
    PELLUM_CHECK(PRE, size <= VISIONDRV_MAX_LUT_VALUES);
    return regs_.Image().AccessTable(table, addr, size, 0, 0, write);
}
