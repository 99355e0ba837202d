#pragma once
// The way to an engine that runs graph procedures. This firmware has none: a subclass would bring
// the pool, the pipe and the task, and set the instance.

#include "neural/common/misc/resources.h"
#include "neural/nexoEngine/common/engine_request.h"
#include "pellum/containers/CPool.h"
#include "pellum/filters/CFilter.h"

class CNexoGraphEngine : public CFilter {
  public:
    int sendGraphEngineReq(const _sEngineRequest& request);
    int sendGraphEngineAbort(std::uint32_t programId, std::uint32_t processId,
                             std::uint32_t callType);

    static CNexoGraphEngine* instance;

  protected:
    struct Message {
        enum : std::uint32_t { request = 1, abort = 3 } command;
        union {
            _sEngineRequest* pItem; ///< of the pool
            struct {
                std::uint32_t programId, processId, callType;
            } job;
        };
    };
    static_assert(sizeof(Message) == 24);
    using CFilter::CFilter;

    neural::Mutex poolMutex;
    CPool* pReqPoolReq = nullptr;
    CPipe* pPipe = nullptr;
};
