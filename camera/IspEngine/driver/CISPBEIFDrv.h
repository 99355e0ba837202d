#pragma once
// The back end's interface: where frames leave for the face detector.

#include "camera/IspEngine/driver/CISPDriver.h"

class CISPBEIFDrv : public CISPDriver {
  public:
    int Reset() override { return 0; }
    virtual void SrcFrameSizeSet(std::uint16_t width, std::uint16_t height) = 0;
    virtual void BEIFConfig(unsigned long channel, std::uint32_t mode, bool enable) = 0;

  protected:
    using CISPDriver::CISPDriver;
};
