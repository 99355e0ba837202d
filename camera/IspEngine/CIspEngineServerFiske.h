#pragma once
// Runs its users' requests on the ISP's pipeline.

#include "pellum/objects/CObject.h"

class CIspEngineServer : public CObject {
  public:
    using CObject::CObject;
    /// The system configurator sets and clears it.
    static inline CIspEngineServer* pGlobalInstance = nullptr;
};

class CIspEngineServerFiske final : public CIspEngineServer {
  public:
    CIspEngineServerFiske(const char* name, CObject* parent, int taskPriority,
                          unsigned int maxUsrNbr, unsigned int maxPriorityNbr,
                          unsigned int maxFifoNbrPerPriority, unsigned int avgFifoDepth);
};
