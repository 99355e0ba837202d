#pragma once
// Where a sensor's pixels enter the ISP: the interface, its pre-processing and its DMA channels.

#include "camera/devices/CDeviceDriver.h"
#include "camera/records/pixel_formats.h"

#include <array>

class CDMADrv;
struct sConnectivities;

enum eImageSensorInterface : std::uint32_t {
    IMAGE_SENSOR_INTERFACE_AUTO = 0, ///< as the board is wired
    IMAGE_SENSOR_INTERFACE_LPDP = 2,
};

class CSensorInterface : public CDeviceDriver {
  public:
    /// Where a sensor's phase-detection pixels lie, in the registers' own form.
    struct PDMParams {
        std::array<std::uint32_t, 16> parameter, position, size;
    };

    CSensorInterface(const char* name, CObject* parent, void* bank0, void* bank1)
        : CDeviceDriver(name, parent, bank0, bank1) {}

    virtual void Enable(bool on, bool flag) = 0;
    virtual void Config(unsigned short width, unsigned short height, eFEPixelFormat format) = 0;
    virtual void ConfigFEPSrcSize(unsigned short width, unsigned short height) = 0;
    virtual void Crop(unsigned short startX, unsigned short startY, unsigned short endX,
                      unsigned short endY) = 0;
    virtual void PixelScaleOffsetConfig(unsigned short offset, unsigned short scale) = 0;
    virtual void StatPixelScaleOffsetConfig(unsigned short offset, unsigned short scale) = 0;
    virtual void TimeCodeGet(unsigned int* low, unsigned int* high) = 0;

    // --- what not every generation has ---
    virtual void BinConfig(bool /*on*/, unsigned short /*width*/, unsigned short /*height*/) {}
    virtual void SifDMAPacked(bool /*packed*/) {}
    virtual void InputSet(eImageSensorInterface /*input*/, unsigned long /*sensor*/) {}
    virtual CDMADrv* InputDMAGet() const { return nullptr; }
    virtual CDMADrv* OutputDMAGet() const { return nullptr; }
    virtual CDMADrv* ThumbOutputDMAGet() const { return nullptr; }
    virtual const sConnectivities* GetConnectivityMapping(unsigned long /*sensor*/) {
        return nullptr;
    }
    virtual void UpdateBandwidth(unsigned int /*read*/, unsigned int /*write*/) {}
    virtual void ThumbConfig(bool /*on*/, unsigned int /*inWidth*/, unsigned int /*inHeight*/,
                             unsigned int /*outWidth*/, unsigned int /*outHeight*/, bool /*flag*/) {
    }
    virtual void ThumbDownScaleSet(unsigned short /*x*/, unsigned short /*y*/) {}
    virtual void PreClipSet(unsigned short* /*low*/, unsigned short* /*high*/,
                            unsigned short /*count*/, unsigned int /*parameter*/) {}
    virtual void PDMSetParams(const PDMParams&) {}
};
