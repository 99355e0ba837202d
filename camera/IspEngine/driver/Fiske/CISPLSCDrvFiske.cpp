#include "camera/IspEngine/driver/Fiske/CISPLSCDrvFiske.h"

#include "camera/IspEngine/registers/stage_access.h"

namespace {

constexpr isp::ShadingStage shading{0};

} // namespace

void CISPLSCDrvFiske::Enable(bool on) { set(regs_, shading.bypass(!on)); }

void CISPLSCDrvFiske::ConfigFirstPix(eFEFirstPixelType type) { set(regs_, whole(shading.first_pixel(type))); }

void CISPLSCDrvFiske::RegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX, std::uint16_t endY) { replace_region(regs_, shading.region, startX, startY, endX, endY); }

void CISPLSCDrvFiske::RegionGet(sBTRect* rect) { PELLUM_CHECK(PRE, rect != 0); *rect = get_region(regs_, shading.region); }

void CISPLSCDrvFiske::GridIntervalSet(std::uint32_t x, std::uint32_t y) { set(regs_, shading.step_x(x), shading.step_y(y)); }

void CISPLSCDrvFiske::GridOffsetSet(std::uint32_t x, std::uint32_t y) { set(regs_, whole(shading.offset_x(x)), whole(shading.offset_y(y))); }

void CISPLSCDrvFiske::GridSpacingSet(std::uint16_t x, std::uint16_t y) { set(regs_, whole(shading.spacing(x, y))); }

void CISPLSCDrvFiske::GridAccessSet(std::uint16_t, std::uint16_t) { PELLUM_CHECK(ASSERT, 0); }
void CISPLSCDrvFiske::LSCTableSet(void*, std::uint32_t) { PELLUM_CHECK(ASSERT, 0); }
void CISPLSCDrvFiske::ConfigPixelFormat(eDMAPixelFormat, eFEPixelPackType) { PELLUM_CHECK(ASSERT, 0); }
