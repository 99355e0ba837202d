#include "camera/IspEngine/driver/Fiske/CISPFEStatsDrvFiske.h"

#include "camera/IspEngine/registers/blocks/statistics.h"
#include "camera/IspEngine/registers/stage_access.h"
#include "camera/drivers/STAT/default_list.h"

namespace meter = isp::statistics;

CISPFEStatsDrvFiske::CISPFEStatsDrvFiske(const char* name, CObject* parent,
                                         CIspHWRegConfigFiske* pCfgIn, std::uint32_t blockOffset)
    : CISPFEStatsDrv(name, parent), regs_(ImageRegisters::At(pCfgIn, blockOffset)),
      unit_(blockOffset != meter::bases[0]),
      phasePixels_("PDP", this, pCfgIn, isp::map.section_at(blockOffset),
                   blockOffset + meter::phase_pixel_stage),
      blackLevel_("BLC", this, regs_.Stage(meter::black_level_stage)),
      shading_("LSC", this, regs_.Stage(meter::shading_stage)),
      inverseBlackLevel_("IBLC", this, regs_.Stage(meter::inverse_black_level_stage)),
      focusBlackLevel_("AFIBLC", this, regs_.Stage(meter::focus_black_level_stage)) {
    hPDP = &phasePixels_;
    hBLC = &blackLevel_;
    hLSC = &shading_;
    hIBLC = &inverseBlackLevel_;
    hAFIBLC = &focusBlackLevel_;
    Reset();
}

int CISPFEStatsDrvFiske::Reset() {
    const std::span defaults = meter::default_settings(unit_);
    regs_.Image().LoadRegisterSettings(defaults.data(), defaults.size_bytes());
    LocalHistogramEnable(true);
    LocalHistogramConfig(unit_ == 0 ? 3 : 2);
    DefaultSwitchesSet();
    return 0;
}

void CISPFEStatsDrvFiske::ShadingGridSet(const ShadingGrid& grid) {
    shading_.GridIntervalSet(isp::ratio(1, grid.intervalX + 1), isp::ratio(1, grid.intervalY + 1));
    shading_.GridOffsetSet(grid.offsetX, grid.offsetY);
    shading_.GridSpacingSet(grid.spacingX, grid.spacingY);
}

void CISPFEStatsDrvFiske::ShadingTableSet(eFEFirstPixelType firstPixel, void*, u32) {
    shading_.ConfigFirstPix(firstPixel);
}

std::uint32_t CISPFEStatsDrvFiske::ResultRead(u32 offset) const {
    PELLUM_CHECK(ASSERT, pReadCfg != 0);
    return ImageRegisters(static_cast<CIspHWRegConfigFiske*>(pReadCfg), 0, regs_.Offset())
        .read(offset);
}

void CISPFEStatsDrvFiske::TableAccess(u32 table, u32 component, u32* data, u32 offset, u32 size,
                                      bool write) {
    if (table != meter::focus_table) PELLUM_CHECK(ASSERT, offset == 0);
    if (!write) PELLUM_CHECK(ASSERT, pReadCfg != 0);
    CIspHWRegConfig& image = write ? regs_.Image() : *pReadCfg;
    image.AccessTable(table + unit_ * meter::tables_of_an_engine, data, size, 0, component, write);
}
