#include "camera/IspEngine/Fiske/CIspOperationRuntimeResourceFiske.h"
#include "pellum/make.h"

int CIspOperationRuntimeResourceFiske::Acquire(CIspEngineClient::Callback callback) {
    pIspClient =
        pellum::make<CIspEngineClientFiske>("NULL != pIspClient", "OpFiske", nullptr, 1u, false);
    dmaId = pIspClient->DmaManagerGet(&pDmaManager);
    PELLUM_CHECK(ASSERT, NULL != pDmaManager);
    pIspClient->Unmask(INTERRUPT_SRC_SOURCE_DONE);
    isrHandle_ = pIspClient->InterruptRegister(INTERRUPT_SRC_SOURCE_DONE, callback, this);
    reqId = pIspClient->ReqGet(&pRegConfig);
    PELLUM_CHECK(ASSERT, pIspClient->invalid_id != reqId);
    semaProcDone.emplace("semaProcDone != (SEMA)0", "signalAvail == true");
    return 0;
}

void CIspOperationRuntimeResourceFiske::Release() {
    if (!pIspClient) return;
    pIspClient->ReqReturn(reqId);
    pIspClient->DmaManagerReturn(dmaId, false);
    pIspClient->InterruptUnregister(isrHandle_);
    pIspClient->Mask(INTERRUPT_SRC_SOURCE_DONE);
    pIspClient.reset();
    semaProcDone.reset();
}
