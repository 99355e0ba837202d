#include "camera/drivers/FE/CLSCDrvFiske.h"

#include "camera/drivers/FE/CDMADrvFiske.h"
#include "camera/drivers/FE/lsc_grid.h"
#include "camera/drivers/FE/stage_region.h"
#include "pellum/make.h"

namespace lsc = fe::lsc;

CLSCDrvFiske::CLSCDrvFiske(const char* name, CObject* parent, void* bank0, void* bank1,
                           void* dmaBank0, void* dmaBank1)
    : CLSCDrv(name, parent, bank0, bank1, dmaBank0, dmaBank1) {
    hDMA = pellum::create<CDMADrvFiskeSrc>("hDMA != 0", "LSCDMA", this, dmaBank0, dmaBank1);
}

void CLSCDrvFiske::RegisterBankSelect(eRegisterBankSelection bank) {
    CLSCDrv::RegisterBankSelect(bank);
    hDMA->RegisterBankSelect(bank);
}

void CLSCDrvFiske::Enable(bool on) {
    Registers().set(fe::stage::control, fe::stage::bypass, !on);
    if (!on) hDMA->Enable(false);
}

void CLSCDrvFiske::ConfigFirstPix(eFEFirstPixelType type) {
    Registers().put(lsc::first_pixel, lsc::first_pixel_type, type);
}

void CLSCDrvFiske::RegionSet(unsigned short startX, unsigned short startY, unsigned short endX,
                             unsigned short endY) {
    using fe::stage::region_end, fe::stage::region_start;
    Registers().write(region_start.offset, region_start(startX, startY));
    Registers().write(region_end.offset, region_end(endX, endY));
}

void CLSCDrvFiske::RegionGet(sBTRect* rect) { fe::stage::read_region(Registers(), rect); }

void CLSCDrvFiske::GridIntervalSet(unsigned short x, unsigned short y, unsigned int) {
    const auto reciprocal = [](std::uint64_t interval) {
        return static_cast<std::uint32_t>(0x100000000 / (interval + 1));
    };
    Registers().write(lsc::step_x, reciprocal(x));
    Registers().write(lsc::step_y, reciprocal(y));
}

void CLSCDrvFiske::GridAccessSet(unsigned short, unsigned short) { PELLUM_CHECK(ASSERT, 0); }

void CLSCDrvFiske::GridOffsetSet(unsigned int x, unsigned int y) {
    Registers().put(lsc::offset_x, lsc::grid_offset, x);
    Registers().put(lsc::offset_y, lsc::grid_offset, y);
}

void CLSCDrvFiske::GridSpacingSet(unsigned short x, unsigned short y) {
    Registers().put(lsc::spacing, x, y);
}

void CLSCDrvFiske::LSCTableSet(void* table, unsigned int stride) {
    if (table != nullptr) hDMA->DMAConfigBaseStride(table, static_cast<unsigned short>(stride));
    hDMA->Enable(table != nullptr);
}

void CLSCDrvFiske::ConfigPixelFormat(eDMAPixelFormat format, eFEPixelPackType pack) {
    hDMA->ConfigFormat(format, pack, DMA_COMPAND_NONE);
}

void CLSCDrvFiske::LSCDMASizeConfig() {
    sBTRect region;
    RegionGet(&region);
    const std::uint32_t spacing = Registers().read(lsc::spacing.offset);
    const auto window = [this](std::uintptr_t step, std::uint32_t apart, std::uintptr_t offset,
                               std::uint32_t start, std::uint32_t length) {
        return LSCGridWindow(Registers().read(step), apart,
                             lsc::grid_offset.of(Registers().read(offset)), start, start + length);
    };
    const sLSCGridWindow x =
        window(lsc::step_x, lsc::spacing.x(spacing), lsc::offset_x, region.x, region.width);
    const sLSCGridWindow y =
        window(lsc::step_y, lsc::spacing.y(spacing), lsc::offset_y, region.y, region.height);
    hDMA->SrcSizeSet(x.size, y.size);
    hDMA->OffsetSet(x.first, y.first);
}
