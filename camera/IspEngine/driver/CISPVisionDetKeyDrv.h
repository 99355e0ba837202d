/*
 * Declares the abstract controls of a key point detector: its switches, a lookup table, the source
 * and block geometry, thresholds, output limits and the DMA of the results. The methods are pure,
 * so a derived driver has to supply them.
 */
#pragma once
// The detector of key points.

#include "camera/IspEngine/driver/CISPDriver.h"

// These three enums name no values, but their fixed 32-bit type lets callers cast raw numbers to
// them while the compiler still keeps the three apart.
enum eDetKeyDrvKeyMode : std::uint32_t {};
enum eDetKeyDrvKeyNonMaxSuppressMode : std::uint32_t {};
enum eDetKeyDrvDecSubSampFactor : std::uint32_t {};

class CISPVisionDetKeyDrv : public CISPDriver {
  public:
    virtual void Enable(bool on) = 0;
    virtual void BypassGlobalLut(bool bypass) = 0;
    virtual void KeyDetectionConfig(eDetKeyDrvKeyMode mode,
                                    eDetKeyDrvKeyNonMaxSuppressMode suppress,
                                    std::int8_t responseShift) = 0;
    virtual void SetSubSample(eDetKeyDrvDecSubSampFactor factor) = 0;
    // Offset and size are single bytes, so one call has a size of 255 at most.
    virtual int GlobalLutMemAccess(std::uint8_t* addr, std::uint8_t offset, std::uint8_t size,
                                   bool write) = 0;
    virtual void SrcFrameSet(std::uint32_t width, std::uint32_t height) = 0;
    virtual void DetectRegionSet(std::uint16_t activeStartX, std::uint16_t activeStartY,
                                 std::uint16_t blockSizeX, std::uint16_t blockSizeY) = 0;
    // Points to rows of five thresholds; the number of rows isn't passed, so caller and driver
    // must agree on it.
    virtual void DetectThresholdSet(const std::uint16_t (*thresholds)[5]) = 0;
    virtual void KeyOutShiftSet(std::uint8_t keyOutShift) = 0;
    virtual void KeyOutMaxSet(std::uint32_t keyOutMax) = 0;
    virtual void KeyLineMaxSet(std::uint32_t keyLineMax) = 0;
    virtual void KeyOutDMAEnable(bool on) = 0;
    virtual void KeyOutDMAConfig(void* keyOutDstAddr) = 0;
    virtual void ParedGridEnable(bool on) = 0;
    virtual void ParedGridRegionSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t,
                                    std::uint16_t, std::uint16_t) = 0;

  protected:
    using CISPDriver::CISPDriver;
};
