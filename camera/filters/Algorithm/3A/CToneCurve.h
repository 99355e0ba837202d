#pragma once
// A channel's global tone curve.

#include "camera/bases/CAFilterBase.h"
#include "camera/standins/StandIn.h"

enum eCToneCurveOutput : std::uint32_t {
    CTONECURVE_OUTPUT_0,
    CTONECURVE_OUTPUT_1,
};
enum eCToneCurvePool : std::uint32_t {
    CTONECURVE_POOL_0,
};

class CToneCurve final : public camera::StandIn<CAFilterBase> {
  public:
    CToneCurve(const char* name, CObject* parent, int priority);
};
