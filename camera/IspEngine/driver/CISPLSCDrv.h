#pragma once
// A stage inside a block that corrects lens shading with a grid of gains. The block's driver owns
// it.

#include "camera/IspEngine/driver/ImageRegisters.h"
#include "camera/records/geometry.h"
#include "camera/records/pixel_formats.h"

class CISPLSCDrv : public CObject {
  public:
    virtual void DMAInfo() const {}
    virtual void Enable(bool on) = 0;
    virtual void ConfigFirstPix(eFEFirstPixelType type) = 0;
    virtual void RegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                           std::uint16_t endY) = 0;
    virtual void RegionGet(sBTRect* rect) = 0;
    virtual void GridIntervalSet(std::uint32_t x, std::uint32_t y) = 0;
    virtual void GridAccessSet(std::uint16_t x, std::uint16_t y) = 0;
    virtual void GridOffsetSet(std::uint32_t x, std::uint32_t y) = 0;
    virtual void GridSpacingSet(std::uint16_t x, std::uint16_t y) = 0;
    virtual void LSCTableSet(void* table, std::uint32_t stride) = 0;
    virtual void ConfigPixelFormat(eDMAPixelFormat format, eFEPixelPackType pack) = 0;

  protected:
    CISPLSCDrv(const char* name, CObject* parent, ImageRegisters registers)
        : CObject(name, parent), registers_(registers) {}

    const ImageRegisters registers_;
};
