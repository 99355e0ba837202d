#pragma once
// A stage inside a block that applies gain, offsets and clipping to each colour. The block's driver
// owns it.

#include "camera/IspEngine/driver/ImageRegisters.h"
#include "camera/records/geometry.h"
#include "camera/records/pixel_formats.h"

class CISPGOCDrv : public CObject {
  public:
    virtual void Enable(bool on) = 0;
    virtual void RegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                           std::uint16_t endY) = 0;
    virtual void RegionGet(sBTRect* rect) = 0;
    virtual void GainSet(eColorChannel channel, std::uint16_t gain) = 0;
    virtual void GainShiftSet(eColorChannel, std::uint16_t /*shift*/) {}
    virtual void GainGet(std::uint16_t* gains) = 0;
    virtual void OffsetsSet(eColorChannel channel, std::uint32_t first, std::uint32_t second) = 0;
    virtual void ClipsSet(eColorChannel channel, std::uint32_t low, std::uint32_t high) = 0;
    /// How many pixels were clipped.
    virtual std::uint32_t GetLowCount(eColorChannel channel) = 0;
    virtual std::uint32_t GetHighCount(eColorChannel channel) = 0;

  protected:
    CISPGOCDrv(const char* name, CObject* parent, ImageRegisters registers)
        : CObject(name, parent), registers_(registers) {}

    const ImageRegisters registers_;
};
