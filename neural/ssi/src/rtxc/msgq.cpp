// Queues of messages of one width, copied in and out.

#include "neural/ssi/src/common/check_abort.h"
#include "neural/ssi/src/rtxc/system.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace {

struct MessageQueue {
    bool used = false;
    mutexId_t lock = mutexId_Invalid;
    semaId_t seamIdSend = semaId_Invalid; ///< counts the free entries
    semaId_t seamIdRecv = semaId_Invalid; ///< counts the messages
    std::uint32_t depth = 0, width = 0;
    std::uint16_t rd = 0, wr = 0;
    std::byte* pBuffer = nullptr; ///< depth + 1 entries, so that full and empty differ

    std::uint16_t after(std::uint16_t entry) const {
        return static_cast<std::uint16_t>(entry < depth ? entry + 1 : 0);
    }
    std::byte* at(std::uint16_t entry) const { return pBuffer + std::size_t{entry} * width; }
};
MessageQueue msgQCb[MAXMSGQNBR];
mutexId_t msgQLock = mutexId_Invalid;

bool names_queue(msgQId_t msgQ) {
    return SOFT_CHECK_TEXT("msgQ < MAXMSGQNBR", msgQ >= 0 && msgQ < MAXMSGQNBR) &&
           SOFT_CHECK(true == msgQCb[msgQ].used);
}

/// Also one that is only half built.
void dismantle(MessageQueue& queue) {
    for (const semaId_t semaId : {queue.seamIdSend, queue.seamIdRecv})
        if (semaId != semaId_Invalid) semaDelete(semaId);
    mutexDelete(queue.lock);
    delete[] queue.pBuffer;
    queue = {};
}

} // namespace

void msgQInit() {
    const bool inited = msgQLock != mutexId_Invalid;
    if (!SOFT_CHECK(false == inited)) return;
    msgQLock = mutexCreate();
    SOFT_CHECK(mutexId_Invalid != msgQLock);
}

void msgQDeInit() {
    std::ranges::for_each(msgQCb, dismantle);
    mutexDelete(msgQLock);
    msgQLock = mutexId_Invalid;
}

msgQId_t msgQCreate(std::uint32_t width, std::uint32_t depth) {
    const MutexHold hold(msgQLock);
    const auto i = std::ranges::find(msgQCb, false, &MessageQueue::used) - msgQCb;
    if (i == MAXMSGQNBR || depth > UINT16_MAX) return msgQId_Invalid;
    msgQCb[i] = {.used = true,
                 .lock = mutexCreate(),
                 .seamIdSend = semaCreate(depth),
                 .seamIdRecv = semaCreate(0),
                 .depth = depth,
                 .width = width,
                 .pBuffer = new (std::nothrow) std::byte[std::size_t{width} * (depth + 1)]()};
    if (SOFT_CHECK_TEXT("mutexId_Invalid!= msgQCb[i].lock", mutexId_Invalid != msgQCb[i].lock) &&
        SOFT_CHECK(semaId_Invalid != msgQCb[i].seamIdSend) &&
        SOFT_CHECK(semaId_Invalid != msgQCb[i].seamIdRecv) && SOFT_CHECK(NULL != msgQCb[i].pBuffer))
        return static_cast<msgQId_t>(i);
    dismantle(msgQCb[i]);
    return msgQId_Invalid;
}

int msgQSend(msgQId_t msgQ, const void* message, std::uint32_t msgSize) {
    if (!names_queue(msgQ) || !SOFT_CHECK(msgSize <= msgQCb[msgQ].width)) return -1;
    MessageQueue& queue = msgQCb[msgQ];
    if (semaTake(queue.seamIdSend, true) != 0) return -1;
    {
        const MutexHold hold(queue.lock);
        const std::uint16_t nextWr = queue.after(queue.wr);
        SOFT_CHECK(nextWr != msgQCb[msgQ].rd);
        std::memcpy(queue.at(queue.wr), message, msgSize);
        queue.wr = nextWr;
    }
    semaGive(queue.seamIdRecv);
    return 0;
}

int msgQRecv(msgQId_t msgQ, void* message, std::uint32_t* pMsgSize) {
    if (!names_queue(msgQ) || !SOFT_CHECK(*pMsgSize >= msgQCb[msgQ].width)) return -1;
    MessageQueue& queue = msgQCb[msgQ];
    if (semaTake(queue.seamIdRecv, false) != 0) return -1;
    {
        const MutexHold hold(queue.lock);
        SOFT_CHECK(msgQCb[msgQ].rd != msgQCb[msgQ].wr);
        std::memcpy(message, queue.at(queue.rd), queue.width);
        *pMsgSize = queue.width;
        queue.rd = queue.after(queue.rd);
    }
    semaGive(queue.seamIdSend);
    return 0;
}

void msgQDelete(msgQId_t msgQ) {
    const MutexHold hold(msgQLock);
    if (names_queue(msgQ)) dismantle(msgQCb[msgQ]);
}
