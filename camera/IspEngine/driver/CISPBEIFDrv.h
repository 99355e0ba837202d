#pragma once
// The interface through which frames enter the back end.

#include "camera/IspEngine/driver/CISPDriver.h"

class CISPBEIFDrv : public CISPDriver {
  public:
    int Reset() override { return 0; }
    /// The width has 12 bits.
    virtual void SrcFrameSizeSet(std::uint16_t width, std::uint16_t height) = 0;
    virtual void BEIFConfig(std::uint64_t /*channel*/, std::uint32_t mode, bool enable) = 0;

  protected:
    using CISPDriver::CISPDriver;
};
