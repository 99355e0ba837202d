// The agent asks nothing of the ISP engine.

#include "camera/IspEngine/agent/CIspEngineAgentFiske.h"

CIspEngineAgentFiske::CIspEngineAgentFiske(const char* name, CObject* parent, int priority,
                                           std::size_t, std::size_t channels)
    : StandIn(name, parent, priority, channels, channels, 1, 1, 2, 3, 1) {}
