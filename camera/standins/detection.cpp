// Nothing is detected.

#include "camera/filters/Detection/CBlurM.h"
#include "camera/filters/Detection/CDcnAttnFiske.h"
#include "camera/filters/Detection/CFDDcnProcFiske.h"
#include "camera/filters/Detection/CKeypointFiske.h"
#include "camera/filters/Detection/FOD.h"

CFDDcnProcFiske::CFDDcnProcFiske(const char* name, CObject* parent, int priority,
                                 std::size_t msgCount, std::size_t channels)
    : StandIn(name, parent, priority, msgCount, channels) {}

CDcnAttnFiske::CDcnAttnFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                             std::size_t channels)
    : StandIn(name, parent, priority, msgCount, channels) {}

CKeypointFiske::CKeypointFiske(const char* name, CObject* parent, int priority, std::size_t,
                               std::size_t channels)
    : StandIn(name, parent, priority, channels, channels, 1, 1, 1, 1, 1) {}

FOD::FOD(const char* name, CObject* parent, int priority, std::size_t channels)
    : StandIn(name, parent, priority, channels, channels, 1, 1, 1, 1, 0) {}

CBlurM::CBlurM(const char* name, CObject* parent, int priority, std::size_t)
    : StandIn(name, parent, priority, 1, 1, 0) {}
