#pragma once
// Local tone mapping for the hardware of this generation.

#include "camera/filters/Algorithm/3A/CLTM.h"
#include "camera/standins/StandIn.h"

class CLTMFiske final : public camera::StandIn<CLTM> {
  public:
    CLTMFiske(const char* name, CObject* parent, int priority);
};
