#pragma once
// The later generations' settings: thresholds from the sensor's noise, over 33 levels.

#include "camera/filters/DPCPROC/CDPCVemra.h"

class CDPCVemraCresk : public CDPCVemra {
  public:
    using CDPCVemra::CDPCVemra;

  private:
    void DpcBufferProcessor(const sRawProcDPCStats& stats, const HeldBuffer& outBuff) override;
};
