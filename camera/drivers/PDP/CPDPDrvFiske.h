#pragma once
// The stage that evens out phase-detection pixels, written straight into a bank.

#include "camera/drivers/FE/CPDPDrv.h"
#include "camera/records/focus_pixels/settings.h"

class CPDPDrvFiske final : public CPDPDrv {
  public:
    using CPDPDrv::CPDPDrv;
    int Reset() override { return 1; }
    int Standby(bool) override { return 1; }

    void PDPBypass(bool on);
    /// The offsets are even, and move the patterns.
    void PDPSetParams(const PDAF::ISP::PDP& config, std::int32_t offsetX, std::int32_t offsetY);
    void PDPSetBlackLevel(std::uint16_t level);
    /// Computes the parameters first, into `scratch`.
    void PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input,
                PDAF::ISP::PDP& scratch) {
        scratch.Gen(sensor, input);
        PDPSetParams(scratch, 0, 0);
    }
};
