#pragma once
// The stage that evens out phase-detection pixels, written straight into a bank.

#include "camera/drivers/FE/CPDPDrv.h"
#include "camera/records/focus_pixel_settings.h"

class CPDPDrvFiske final : public CPDPDrv {
  public:
    using CPDPDrv::CPDPDrv;
    int Reset() override { return 1; }
    int Standby(bool) override { return 1; }

    void PDPBypass(bool on);
    /// The offsets are even, and move the patterns.
    void PDPSetParams(const PDAF::ISP::PDP& config, std::int32_t offsetX, std::int32_t offsetY);
    void PDPSetBlackLevel(std::uint16_t level);
};
