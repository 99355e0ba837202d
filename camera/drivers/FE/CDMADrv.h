#pragma once
// A DMA channel of the front end, which reads or writes an image.

#include "camera/devices/CDeviceDriver.h"
#include "camera/records/pixel_formats.h"

class HostBlock;

class CDMADrv : public CDeviceDriver {
  public:
    CDMADrv(const char* name, CObject* parent, void* bank0, void* bank1)
        : CDeviceDriver(name, parent, bank0, bank1) {}

    virtual void Config(unsigned short width, unsigned short height, eDMAPixelFormat format,
                        eFEPixelPackType pack, eDMACompandExpandType compand) = 0;
    virtual void ConfigFormat(eDMAPixelFormat format, eFEPixelPackType pack,
                              eDMACompandExpandType compand) = 0;
    virtual void Enable(bool on) = 0;
    virtual void DMAConfig(void* addr, unsigned short stride, unsigned short x,
                           unsigned short y) = 0;
    virtual void DMAConfigBaseStride(void* addr, unsigned short stride) = 0;
    virtual void RTTraffic(bool on) = 0;
    virtual void PixelScaleOffsetConfig(unsigned short offset, unsigned short scale, bool flag) = 0;
    virtual void RegionSet(unsigned short x, unsigned short y, unsigned short width,
                           unsigned short height) = 0;
    /// Describes the channel in a section of the host's metadata.
    virtual void DMAConfigInfoGet(unsigned long section, const HostBlock& hostMetadata) = 0;
    virtual void CompandSet(bool /*on*/, bool /*type*/) {}
    virtual void SrcSizeSet(unsigned short /*width*/, unsigned short /*height*/) {}
    virtual void OffsetSet(unsigned short /*x*/, unsigned short /*y*/) {}

    // --- compressed images ---
    virtual void CmpEnable(bool on) = 0;
    virtual void DMACmpConfig(void* addr, unsigned int firstSize, unsigned int secondSize) = 0;
    virtual void DMACmpConfig(void* addr, unsigned int firstSize, unsigned int secondSize,
                              unsigned int headerBytes) = 0;
    virtual std::uint32_t DMACmpTileOffsetGet() { return 0; }

    /// "UNKNOWN" and 0 for a number that no format has.
    static const char* GetDMAPixelFormatString(eDMAPixelFormat format);
    static std::uint32_t GetBitsPerPixel(eDMAPixelFormat format);
};
