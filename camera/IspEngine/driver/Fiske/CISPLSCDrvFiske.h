#pragma once

#include "camera/IspEngine/driver/CISPLSCDrv.h"
#include "camera/IspEngine/driver/ImageRegisters.h"

class CISPLSCDrvFiske final : public CISPLSCDrv {
  public:
    /// `registers` begin at the stage's first word.
    CISPLSCDrvFiske(const char* name, CObject* parent, ImageRegisters registers)
        : CISPLSCDrv(name, parent), regs_(registers) {}

    void Enable(bool on) override;
    void ConfigFirstPix(eFEFirstPixelType type) override;
    void RegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX, std::uint16_t endY) override;
    void RegionGet(sBTRect* rect) override;
    void GridIntervalSet(std::uint32_t x, std::uint32_t y) override;
    void GridOffsetSet(std::uint32_t x, std::uint32_t y) override;
    void GridSpacingSet(std::uint16_t x, std::uint16_t y) override;
    void GridAccessSet(std::uint16_t, std::uint16_t) override;
    void LSCTableSet(void*, std::uint32_t) override;
    void ConfigPixelFormat(eDMAPixelFormat, eFEPixelPackType) override;

  private:
    const ImageRegisters regs_;
};
