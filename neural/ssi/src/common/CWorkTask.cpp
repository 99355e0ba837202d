#include "neural/ssi/src/common/CWorkTask.h"

#include "neural/ssi/src/common/CWorkTaskCore.h"
#include "neural/ssi/src/common/check_abort.h"

namespace {
constexpr std::uint32_t interrupt_queue_depth = 25;
constexpr int least_urgent = 200;
} // namespace

CWorkTask::CWorkTask(std::uint32_t tag, std::uint32_t depth, int priority)
    : tag_(tag), msgQ(msgQCreate(sizeof(_sMessage), depth)),
      intQ(msgQCreate(sizeof(_sIntInfo), interrupt_queue_depth)), semaphore_(semaCreate(0)) {
    SOFT_CHECK(msgQId_Invalid != msgQ);
    SOFT_CHECK(msgQId_Invalid != intQ);
    pCore = new (std::nothrow) CWorkTaskCore(this, least_urgent - priority);
    SOFT_CHECK_TEXT("_workloop_thread != EISP_THREAD_INVALID", pCore != nullptr);
}

CWorkTask::~CWorkTask() {
    stopping_ = true;
    if (semaphore_ != semaId_Invalid) semaDelete(semaphore_);
    delete pCore;
    for (const msgQId_t queue : {msgQ, intQ})
        if (queue != msgQId_Invalid) msgQDelete(queue);
}

bool CWorkTask::rpcHandler(const _sRpcMsg&, _sRpcMsg& response) {
    response.status = 0;
    return true;
}

bool CWorkTask::sendMsg(const _sMessage& message) {
    if (!SOFT_CHECK(NULL != pCore) || msgQSend(msgQ, &message, sizeof(message)) != 0) return false;
    pCore->notify();
    return true;
}
