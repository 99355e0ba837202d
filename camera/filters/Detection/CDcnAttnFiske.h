#pragma once
// Tells whether a face looks at the device.

#include "camera/filters/DCN/CDcnProc.h"
#include "camera/standins/StandIn.h"

class CDcnAttnFiske final : public camera::StandIn<CDcnProc> {
  public:
    CDcnAttnFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                  std::size_t channels);
};
