// Keeps no frame and passes none on.

#include "camera/filters/TimeMachine/CTimeMachineDorn.h"

CTimeMachineDorn::CTimeMachineDorn(const char* name, CObject* parent, int priority, std::size_t,
                                   std::size_t)
    : StandIn(name, parent, priority) {}
