// Nothing is detected.

#include "camera/filters/Detection/CDcnAttnFiske.h"
#include "camera/filters/Detection/CFDDcnProcFiske.h"

CFDDcnProcFiske::CFDDcnProcFiske(const char* name, CObject* parent, int priority,
                                 std::size_t msgCount, std::size_t channels)
    : StandIn(name, parent, priority, msgCount, channels) {}

CDcnAttnFiske::CDcnAttnFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                             std::size_t channels)
    : StandIn(name, parent, priority, msgCount, channels) {}
