/*
 * Declares the abstract controls of a pipe that takes raw input, preprocesses it to luma and
 * passes it through a lookup table. Most methods are pure and must come from a derived driver.
 */
#pragma once
// The vision pipe that turns raw pixels into a small, clean luma picture.

#include "camera/IspEngine/driver/CISPDriver.h"

struct sVisionDrvIOConfig {
    std::uint16_t width, height;
    std::uint32_t inputSel;
};
enum eVisionDrvPreInputPixType : std::uint32_t {};
enum eVisionDrvPreDownSize : std::uint32_t {};

class CISPVisionStatsDrv : public CISPDriver {
  public:
    // The pointer isn't const, so a driver may write to the caller's record.
    virtual void InputConfig(sVisionDrvIOConfig* config) = 0;
    virtual void PDPEnable(bool on) = 0;
    virtual void VNFEnable(bool on) = 0;
    // This and the scale factors have empty bodies, so a driver without these features can leave
    // them out.
    virtual void MMSEnable(bool) {}
    virtual void PreProcessingScaleFactorSet(std::uint8_t, std::uint8_t) {}
    virtual void PreProcessingConfig(eVisionDrvPreInputPixType type, eVisionDrvPreDownSize size,
                                     bool) = 0;
    virtual void PreProcessingOffsetSet(std::uint16_t, std::uint16_t) = 0;
    virtual void PreProcessingLumaCoeffSet(std::uint8_t, std::uint8_t, std::uint8_t) = 0;
    virtual void GlobalLutConfig(bool) = 0;
    virtual int GlobalLutMemAccess(std::uint8_t* addr, std::uint8_t offset, std::uint8_t size,
                                   bool write) = 0;
    virtual void SetPipe0SrcFrame(std::uint32_t width, std::uint32_t height) = 0;

  protected:
    using CISPDriver::CISPDriver;
};
