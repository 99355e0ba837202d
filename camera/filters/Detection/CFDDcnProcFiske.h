#pragma once
// Finds faces with a network on the neural accelerator.

#include "camera/filters/DCN/CDcnProc.h"
#include "camera/standins/StandIn.h"

class CFDDcnProcFiske final : public camera::StandIn<CFDDcnProc> {
  public:
    CFDDcnProcFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                    std::size_t channels);
};
