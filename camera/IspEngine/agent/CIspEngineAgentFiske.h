#pragma once
// Runs the host's own lists of operations on the ISP engine.

#include "camera/standins/StandIn.h"
#include "camera/standins/TakesProperties.h"
#include "pellum/filters/CMultiFilter.h"

enum eCIspEngineAgentOutput : std::uint32_t {
    CISPENGINEAGENT_OUTPUT_FRAME,
};

class CIspEngineAgentFiske final : public camera::StandIn<CMultiFilter>,
                                   public camera::TakesProperties<CIspEngineAgentFiske> {
  public:
    CIspEngineAgentFiske(const char* name, CObject* parent, int priority, std::size_t msgCount,
                         std::size_t channels);
};
