#pragma once
// A gain, offset and clip stage for raw pixels, inside a larger block.

#include "camera/records/geometry.h"
#include "camera/records/pixel_formats.h"
#include "pellum/objects/CObject.h"

class CISPGOCDrv : public CObject {
  public:
    virtual void Enable(bool on) = 0;
    virtual void RegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX, std::uint16_t endY) = 0;
    virtual void RegionGet(sBTRect* rect) = 0;
    /// 4096 is 1. Clears the shift.
    virtual void GainSet(eColorChannel channel, std::uint16_t gain) = 0;
    virtual void GainShiftSet(eColorChannel channel, std::uint16_t shift) = 0;
    /// One for each colour.
    virtual void GainGet(std::uint16_t* gains) = 0;
    /// Before and behind the gain. Offsets and the lower clip have 17 bits with a sign.
    virtual void OffsetsSet(eColorChannel channel, std::uint32_t first, std::uint32_t second) = 0;
    virtual void ClipsSet(eColorChannel channel, std::uint32_t low, std::uint32_t high) = 0;
    virtual std::uint32_t GetLowCount(eColorChannel channel) = 0;
    virtual std::uint32_t GetHighCount(eColorChannel channel) = 0;

  protected:
    using CObject::CObject;
};
