/*
 * Keeps the one instance of the engine's loop, its limits and the table of its clients.
 * RegisterClient takes an index from the pool and stores the callback under it; GetCBFunc finds
 * the callback again by that index when a request has news. Index and table entry change together
 * under clientMutex, since clients may come and go on other tasks than the loop's.
 */
#include "neural/nexoEngine/exeLoop/CNexoEngineExeLoop.h"

#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CScopedLock.h"

CNexoEngineExeLoop* CNexoEngineExeLoop::mInstance = nullptr;

CNexoEngineExeLoop* CNexoEngineExeLoop::CreateNexoEngine(const char* name, CObject* parent,
                                                         int priority, CNexoHWState*) {
    PELLUM_CHECK_TEXT(ASSERT, "mInstance == __null", mInstance == nullptr);
    mInstance = LoadNexoEngine(name, parent, priority,
                               {.maxPriorityNbr = 8,
                                .maxJobNbr = 512,
                                .maxClinetNbr = 2,
                                .avgQueueDepth = 32,
                                .maxUserRequest = 512});
    return mInstance;
}

CNexoEngineExeLoop::CNexoEngineExeLoop(const char* name, CObject* parent, int priority,
                                       const Limits& limits)
    : CFilter(name, parent, priority, 1, 0, 0), limits_(limits) {
    const auto [maxPriorityNbr, maxJobNbr, maxClinetNbr, avgQueueDepth, maxUserRequest] = limits;
    PELLUM_CHECK(PRE, maxPriorityNbr <= 8);
    PELLUM_CHECK(PRE, maxJobNbr <= 512);
    PELLUM_CHECK(PRE, maxClinetNbr <= 2);
    PELLUM_CHECK(PRE, avgQueueDepth <= 32);
    // 512 at most: 8 priorities times 32 waiting requests times 2 clients.
    PELLUM_CHECK(PRE, maxUserRequest <= (8 * 32 * 2));
    clientInfo = neural::make_array<Client>("clientInfo", maxClinetNbr);
    pClientPool = neural::make<CIndexPool>("pClientPool", maxClinetNbr);
}

// Lets CreateNexoEngine pass its check again.
CNexoEngineExeLoop::~CNexoEngineExeLoop() { mInstance = nullptr; }

std::uint32_t CNexoEngineExeLoop::RegisterClient(std::uint32_t jobCount,
                                                 std::uint32_t priorityCount,
                                                 EngineCallBack callback) {
    if (jobCount > limits_.maxJobNbr)
        PELLUM_ERROR(debugLevel_, "jobCount(%d) should <= maxJobNbr(%d)\n", jobCount,
                     limits_.maxJobNbr);
    PELLUM_CHECK_TEXT(PRE, "jobCount <= maxJobNbr", jobCount <= limits_.maxJobNbr);
    PELLUM_CHECK_TEXT(PRE, "priorityCount <= maxPriorityNbr",
                      priorityCount <= limits_.maxPriorityNbr);
    const CScopedLock guard(clientMutex);
    const std::size_t userId = pClientPool->Get();
    if (userId == CIndexPool::invalidIndex)
        PELLUM_ERROR(debugLevel_, "exceed max client count %d\n", limits_.maxClinetNbr);
    PELLUM_CHECK(ASSERT, userId != CIndexPool::invalidIndex);
    clientInfo[userId] = {true, jobCount, priorityCount, callback};
    return static_cast<std::uint32_t>(userId);
}

// The caller holds clientMutex. The range comes first because userId then indexes the table.
void CNexoEngineExeLoop::CheckClient(std::uint32_t userId) const {
    PELLUM_CHECK_TEXT(PRE, "userId < maxClinetNbr", userId < limits_.maxClinetNbr);
    PELLUM_CHECK(PRE, clientInfo[userId].valid);
}

// For a client whose last request has ended: reports look the callback up by userId, and a
// returned index may soon belong to another client.
void CNexoEngineExeLoop::UnregisterClient(std::uint32_t userId) {
    const CScopedLock guard(clientMutex);
    CheckClient(userId);
    clientInfo[userId].valid = false;
    pClientPool->Return(userId);
}

EngineCallBack CNexoEngineExeLoop::GetCBFunc(std::uint32_t userId) const {
    const CScopedLock guard(clientMutex);
    CheckClient(userId);
    // A copy, so the mutex is free again by the time the caller runs the callback.
    return clientInfo[userId].callback;
}
