/*
 * Adds just a constructor to the inherited controller, which is told there what differs in this
 * generation.
 */
#pragma once
// The lens controller of this generation.

#include "camera/filters/LensController/CLensControllerEsko.h"

class CLensControllerFiske final : public CLensControllerEsko {
  public:
    CLensControllerFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                         std::size_t channels);
};
