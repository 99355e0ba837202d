#pragma once
// The one object that drives the engine. Clients hand it requests, each for one of their jobs and
// one of the hardware's queues, and hear through their callback what becomes of them. This base has
// the limits and the clients; the subclass of a hardware generation has the rest.

#include "neural/common/misc/resources.h"
#include "neural/nexoEngine/common/engine_request.h"
#include "pellum/containers/CIndexPool.h"
#include "pellum/filters/CFilter.h"

class CNexoHWState;

class CNexoEngineExeLoop : public CFilter {
  public:
    struct Limits {
        std::uint32_t maxPriorityNbr; ///< hardware queues
        std::uint32_t maxJobNbr;      ///< of a client
        std::uint32_t maxClinetNbr;
        std::uint32_t avgQueueDepth;  ///< requests that can wait for one priority or one job
        std::uint32_t maxUserRequest; ///< requests that can wait in all
    };

    /// Builds this generation's loop, a CNexoEngineExeLoopFiske.
    static CNexoEngineExeLoop* CreateNexoEngine(const char* name, CObject* parent, int priority,
                                                CNexoHWState* state);
    ~CNexoEngineExeLoop() override;

    std::uint32_t RegisterClient(std::uint32_t jobCount, std::uint32_t priorityCount,
                                 EngineCallBack callback);
    void UnregisterClient(std::uint32_t userId);
    EngineCallBack GetCBFunc(std::uint32_t userId) const;

    // --- for other tasks ---
    /// Copies the request. -1: too many wait, and the callback won't hear of this one.
    virtual int SendHWRequest(std::uint32_t userId, const _sEngineRequest& request,
                              std::uint32_t jobId, std::uint32_t priority) = 0;
    /// Ends all that the job has sent so far, soon.
    virtual int SendAbortRequest(std::uint32_t userId, std::uint32_t jobId) = 0;
    virtual void powerUpNexo() {}
    virtual void powerDownNexo() {}

    static CNexoEngineExeLoop* mInstance;

  protected:
    CNexoEngineExeLoop(const char* name, CObject* parent, int priority, const Limits& limits);

    const Limits limits_;

  private:
    struct Client {
        bool valid;
        std::uint32_t jobCount, priorityCount;
        EngineCallBack callback;
    };
    void CheckClient(std::uint32_t userId) const;

    std::unique_ptr<Client[]> clientInfo;
    std::unique_ptr<CIndexPool> pClientPool;
    neural::Mutex clientMutex{"clientMutex != (PELLUMMUTEX)0"};
};

CNexoEngineExeLoop* LoadNexoEngine(const char* name, CObject* parent, int priority,
                                   const CNexoEngineExeLoop::Limits& limits);
