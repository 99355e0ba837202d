#pragma once
// Measures for autofocus how blurred a channel's frames are.

#include "camera/standins/StandIn.h"
#include "camera/standins/TakesProperties.h"
#include "pellum/filters/CFilter.h"

enum eBlurMOutputPin : std::uint32_t {
    BLURM_OUTPUT_PIN_CAF,
};

class CBlurM final : public camera::StandIn<CFilter>, public camera::TakesProperties<CBlurM> {
  public:
    CBlurM(const char* name, CObject* parent, int priority, std::size_t channel);
};
