#pragma once
// What of the engine a caller holds while it runs operations. It serves one caller at a time.

#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"

class CIspOperationRuntimeResourceFiske {
  public:
    virtual ~CIspOperationRuntimeResourceFiske() { CIspOperationRuntimeResourceFiske::Release(); }

    /// `callback` is the operation's, and gets the resource as its context. Answers 0.
    int Acquire(CIspEngineClient::Callback callback);
    /// Does nothing unless it has been acquired.
    virtual void Release();

    /// The body of such a callback. A request's tag is its semaphore.
    static int SignalIf(unsigned int status, unsigned int doneBits, unsigned int semaphore) {
        if ((status & doneBits) != 0) pellum::port::signal(static_cast<SEMA>(semaphore));
        return 1;
    }

    std::unique_ptr<CIspEngineClientFiske> pIspClient;
    CISPLogicalDMAManagerFiske* pDmaManager = nullptr;
    CIspHWRegConfigFiske* pRegConfig = nullptr;
    std::optional<PooledSignal> semaProcDone;
    unsigned int dmaId = CIspEngineClientFiske::invalid_id;
    unsigned int reqId = CIspEngineClientFiske::invalid_id;

  private:
    int isrHandle_ = 0;
};
