#pragma once
// The framework's side of a work task: its task, and the pipe that wakes it.

#include "neural/common/misc/resources.h"
#include "neural/ssi/src/common/CEispInterruptBuffer.h"
#include "pellum/filters/CMultiFilter.h"

class CWorkTaskCore final : public CMultiFilter {
  public:
    struct sReq {
        enum Type : std::uint32_t { drain_queues, remote_request };
        Type type;
        std::uint32_t unused[3];
        _sRpcMsg request;
    };
    static_assert(sizeof(sReq) == 104);

    CWorkTaskCore(CWorkTask* pWorkIn, int priority);
    ~CWorkTaskCore() override;

    void notify() { Post({}); } ///< there is something in the work task's queues
    void Post(const sReq& request) { neural::post(*myPipe, deliveredMessages_++, request); }

    void DataProcessor(std::size_t pin, std::size_t size, void* pRequest) override;
    int SignalProcessor(SEMA semaphore) override;
    int CmdProcessor(std::size_t opcode, std::size_t, std::size_t, void*) override;
    void Started() override;
    void Stopped() override;

  private:
    void DrainQueues();

    CWorkTask& work_;
    neural::Mutex mutex_;
    std::unique_ptr<CEispInterruptBuffer> pIntBuf;
    const SEMA semaProcDone;
    std::unique_ptr<CPipe> myPipe;
};
