/*
 * Passes requests and aborts to a graph engine's task through its pipe. The pool and the pipe
 * start as null and must be set before the first call.
 */
#include "neural/nexoEngine/exeLoop/CNexoGraphEngine.h"

#include "neural/common/Debug/CTraceBuffer.h"
#include "pellum/tasks/CScopedLock.h"

CNexoGraphEngine* CNexoGraphEngine::instance = nullptr;

int CNexoGraphEngine::sendGraphEngineReq(const _sEngineRequest& request) {
    PELLUM_CHECK_TEXT(PRE, "__null != pReqPoolReq", pReqPoolReq != nullptr);
    // The temporary lock lasts to the end of this statement, so it covers Get but not the post.
    void* const pItem = (CScopedLock(poolMutex), pReqPoolReq->Get());
    PELLUM_CHECK(ASSERT, pItem, return -1);
    NEURAL_TRACE(debugLevel_, "send one cmd to graphEngine");
    // Only the pointer travels; the receiver owns the copy from here on.
    neural::post(*pPipe, deliveredMessages_++,
                 Message{Message::request, {.pItem = new (pItem) _sEngineRequest(request)}});
    return 0;
}

int CNexoGraphEngine::sendGraphEngineAbort(std::uint32_t programId, std::uint32_t processId,
                                           std::uint32_t callType) {
    NEURAL_TRACE(debugLevel_, "send one abort cmd to graphEngine");
    neural::post(*pPipe, deliveredMessages_++,
                 Message{Message::abort, {.job = {programId, processId, callType}}});
    return 0;
}
