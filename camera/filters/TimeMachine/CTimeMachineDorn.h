#pragma once
// The history of frames, for cameras that work together as well.

#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/standins/StandIn.h"

class CTimeMachineDorn final : public camera::StandIn<CTimeMachine> {
  public:
    CTimeMachineDorn(const char* name, CObject* parent, int priority, std::size_t maxDepth,
                     std::size_t syncDepth);
};
