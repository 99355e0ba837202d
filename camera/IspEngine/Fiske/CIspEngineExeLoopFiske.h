#pragma once
// The engine's second task. It starts requests whose banks are written as soon as their sections
// are idle. When a source is done it reads the results back, calls the client, and gives the banks
// back to the server.

#include "camera/IspEngine/Fiske/CIspHwResourceServiceFiske.h"
#include "camera/IspEngine/common/RequestQueues.h"
#include "camera/IspEngine/common/requests.h"

#include <optional>

class CIspEngineServerFiske;
class CIspFDRegConfigFiske;

/// The request must use the face detector's section.
CIspFDRegConfigFiske& FaceDetectionImage(const _sISPEngineUserRequestCmd& request);

class CIspEngineExeLoopFiske final : public CFilter {
  public:
    CIspEngineExeLoopFiske(const char* name, CObject* parent, int priority,
                           CIspEngineServerFiske* server, unsigned int maxPriorityNbr,
                           unsigned int maxFifoNbrPerPriority, unsigned int avgFifoDepth);
    ~CIspEngineExeLoopFiske() override;

    /// On the server's task. `banks` has one entry for each of the request's sections.
    int SendHWRequest(const _sISPEngineUserRequestCmd& request,
                      const sIspEngineConnection& connection, const std::uint8_t* banks);

    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    int SignalProcessor(SEMA semaphore) override;
    using CObject::Info;
    int Info() const override;

  private:
    struct _sIspRequest {
        _sISPEngineUserRequestCmd common;
        sIspEngineConnection connection;
        std::uint8_t bankList[ISPHWFISKESectionId_MaxNbr] = {};
        std::uint64_t queuedTime = 0, startTime = 0, doneTime = 0, endTime = 0; ///< time codes

        eRegisterBank bank() const { return eRegisterBank{bankList[0]}; }
        std::size_t index() const { return common.pipe.source - DATA_SOURCE_VELMO_START; }
    };

    bool TakeSections(const _sIspRequest& request);
    void StartRequest(_sIspRequest* pReq);
    bool SourceDoneHandler(const sInterruptBufferNode& node);
    void HandleOneSourceDone(_sIspRequest& request, const sInterruptBufferNode& node);
    static void ReadResults(const _sIspRequest& request);

    CIspEngineServerFiske& server_;
    CIspHwResourceServiceFiske* const pHw;
    PooledMutex mutex; ///< guards the pool of requests; the FIFOs are this task's alone
    RequestQueues<_sIspRequest> requests_;
    std::array<std::optional<_sIspRequest>, isp::source_count> reqRunning;
    CInterruptBuffer intBuf_;
    const SEMA doneSema_;
    int hwUser = CIspHwResourceServiceFiske::InvalidUserHandler;
    CPipe pipe_;
};
