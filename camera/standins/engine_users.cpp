// Those who would use the ISP engine ask nothing of it.

#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"
#include "camera/IspEngine/agent/CIspEngineAgentFiske.h"

CIspEngineAgentFiske::CIspEngineAgentFiske(const char* name, CObject* parent, int priority,
                                           std::size_t, std::size_t channels)
    : StandIn(name, parent, priority, channels, channels, 1, 1, 2, 3, 1) {}

CIspEngineClientFiske::CIspEngineClientFiske(const char* name, CObject* parent, unsigned int, bool)
    : CIspEngineClient(name, parent) {}
