#pragma once
// A client of the execution loop, registered as long as it lives.

#include "neural/nexoEngine/exeLoop/CNexoEngineExeLoop.h"

class CNexoEngineClient final : public CObject {
  public:
    CNexoEngineClient(const char* name, CObject* parent, std::uint32_t jobCount,
                      std::uint32_t priorityCount, EngineCallBack callback);
    ~CNexoEngineClient() override { loop_->UnregisterClient(userId_); }

    /// Copies the request. After false the callback won't hear of it.
    bool Request(const _sEngineRequest& request, std::uint32_t jobId, std::uint32_t priority) {
        return loop_->SendHWRequest(userId_, request, jobId, priority) == 0;
    }
    bool RequestAbort(std::uint32_t jobId) { return loop_->SendAbortRequest(userId_, jobId) == 0; }

  private:
    CNexoEngineExeLoop* const loop_ = CNexoEngineExeLoop::mInstance;
    std::uint32_t userId_;
};
