#pragma once
// A lens-shading stage inside a larger block.

#include "camera/records/geometry.h"
#include "camera/records/pixel_formats.h"
#include "pellum/objects/CObject.h"

class CISPLSCDrv : public CObject {
  public:
    virtual void DMAInfo() const {}
    virtual void Enable(bool on) = 0;
    virtual void ConfigFirstPix(eFEFirstPixelType type) = 0;
    virtual void RegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX, std::uint16_t endY) = 0;
    virtual void RegionGet(sBTRect* rect) = 0;
    /// 2^32 / the distance between the grid's points.
    virtual void GridIntervalSet(std::uint32_t x, std::uint32_t y) = 0;
    virtual void GridOffsetSet(std::uint32_t x, std::uint32_t y) = 0;
    virtual void GridSpacingSet(std::uint16_t x, std::uint16_t y) = 0;
    
    // For a stage that fetches its grid itself. These stop where a DMA channel brings it.
    virtual void GridAccessSet(std::uint16_t, std::uint16_t) = 0;
    virtual void LSCTableSet(void*, std::uint32_t) = 0;
    virtual void ConfigPixelFormat(eDMAPixelFormat, eFEPixelPackType) = 0;

  protected:
    using CObject::CObject;
};
