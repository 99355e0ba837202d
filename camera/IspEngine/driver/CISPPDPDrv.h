#pragma once
// A stage that gives phase-detection pixels the gain of their neighbours.

#include "camera/IspEngine/driver/CISPDriver.h"
#include "camera/records/focus_pixels/settings.h"

class CISPPDPDrv : public CISPDriver {
  public:
    virtual int Standby(bool) = 0;
    virtual void PDPBypass(bool bypass) = 0;
    virtual bool IsPDPBypass() = 0;
    virtual int PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) = 0;
    /// The patterns are moved by the offsets, which must be even.
    virtual int PDPSetParams(const PDAF::ISP::PDP& params, std::int32_t offsetX,
                             std::int32_t offsetY) = 0;
    virtual void PDPSetBlackLevel(std::int16_t level) = 0;

  protected:
    using CISPDriver::CISPDriver;
};
