/*
 * Brings requests, aborts and idle checks from other tasks to the loop's task, and switches the
 * engine's power there. A sender copies its request into a pool item and posts a message with the
 * pointer; DataProcessor hands it to Admit, Abort or the power code, while SignalProcessor serves
 * the event, debug event and timeout semaphores. CheckIdle and powerUpNexo block on the same
 * mySyncSema until the loop has answered, so they are for one caller at a time and never for the
 * loop's own task.
 */
#include "neural/nexoEngine/exeLoop/CNexoEngineExeLoopFiske.h"

#include "kernel/sync/wait.h"
#include "neural/Service/PowerControlService/CPowerControlService.h"
#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/nexoEngine/exeLoop/trace_points.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/tasks/CScopedLock.h"
#include "pellum/tasks/CTimerPool.h"

using neural::LoopTrace;
using neural::make;
using neural::trace_point;

bool CNexoEngineExeLoopFiske::dbgEventPrintOn = false;
std::uint8_t CNexoEngineExeLoopFiske::abortMode = 1;
std::uint8_t CNexoEngineExeLoopFiske::resetMode = 0;
std::uint8_t CNexoEngineExeLoopFiske::taskSwitchEventDisp = 0;

namespace {
constexpr std::size_t loop_stack = 8192;
constexpr int loop_pipe_depth = 10;
// Indices 0 to 62 become NIDs 1 to 63, so 0 is never a request's NID.
constexpr std::size_t nids = 63;
constexpr std::size_t event_ring = 256, debug_event_ring = 4096;
constexpr std::int64_t idle_poll_us = 2000;
} // namespace

CNexoEngineExeLoop* LoadNexoEngine(const char* name, CObject* parent, int priority,
                                   const CNexoEngineExeLoop::Limits& limits) {
    return new (std::nothrow) CNexoEngineExeLoopFiske(name, parent, priority, limits);
}

CNexoEngineExeLoopFiske::CNexoEngineExeLoopFiske(const char* name, CObject* parent, int priority,
                                                 const Limits& limits)
    : CNexoEngineExeLoop(name, parent, priority, limits),
      myIntSema(neural::signal_semaphore("myIntSema != (SEMA)0")),
      dbgQIntSema(neural::signal_semaphore("dbgQIntSema != (SEMA)0")),
      myTimeoutSema(neural::signal_semaphore("myTimeoutSema != (SEMA)0")) {
    // With 8 priorities, 512 jobs and 2 clients that makes 16 priority queues and 1024 job queues.
    // The client is the fastest index: priority 3 of client 1 is at 1 + 2 * 3 = 7.
    const std::size_t priorityQCount = limits.maxPriorityNbr * limits.maxClinetNbr;
    const std::size_t jobQCount = limits.maxJobNbr * limits.maxClinetNbr;
    pReqPool = make<CPool>("pReqPool", static_cast<int>(limits.maxUserRequest),
                           sizeof(sNexoRequest), alignof(sNexoRequest));
    pPriorityQueue = MakeFifos(priorityQCount, "pPriorityQueue", "pPriorityQueue[i]");
    pJobQueue = MakeFifos(jobQCount, "pJobQueue", "pJobQueue[i] != 0");
    scheduleInfo = neural::make_array<Schedule>("scheduleInfo", jobQCount);
    pNidPool = make<CIndexPool>("pNidPool", nids);
    pIntBuf = make<CInterruptBuffer>("pIntBuf", "IntBuf", this, event_ring);
    pDbgIntBuf = make<CInterruptBuffer>("pDbgIntBuf", "DbgIntBuf", this, debug_event_ring);

    pFrameDoneTimer = CTimerPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, pFrameDoneTimer != 0);
    pQelDrv = make<CQelTMDrv>("__null != pQelDrv", "QelTMDrv", this, neural::reg::engine);
    pQelNeDrv = make<CQelNEDrv>("__null != pQelNeDrv", "QelNEDrv", this, neural::reg::engine);
    pTunables.reset(TunableManager::Create(NexoVersionGet(), this));
    // No PowerUp before it, because the engine is already on at this point and powered starts as
    // true.
    if (CPowerControlService::instance != nullptr) CPowerControlService::instance->PostPowerUp();

    const SEMA signals[] = {myIntSema, dbgQIntSema, myTimeoutSema};
    Spawn(loop_stack, std::size(signals), signals, true);
    Setup();
    Start();
    pPipe = make<CPipe>("pPipe != 0", "CNexoEngineExeLoopFiskePipe", this, loop_pipe_depth);
    BindInput(0, pPipe.get());

    // Last, because an earlier run of the firmware may have left events behind.
    CISRManager& interrupts = *CISRManager::Instance();
    intHandler = interrupts.Register(neural::reg::event_line, EventIsr, this);
    PELLUM_CHECK(ASSERT, intHandler);
    dbgQintHandler = interrupts.Register(neural::reg::debug_event_line, DbgEventIsr, this);
    PELLUM_CHECK(ASSERT, dbgQintHandler);
    interrupts.Unmask(neural::reg::event_line);
    interrupts.Unmask(neural::reg::debug_event_line);
}

CNexoEngineExeLoopFiske::~CNexoEngineExeLoopFiske() {
    Stop();
    BindInput(0, nullptr);
    CISRManager& interrupts = *CISRManager::Instance();
    // Masked before the handlers go, so that no interrupt arrives without one.
    interrupts.Mask(neural::reg::event_line);
    interrupts.Mask(neural::reg::debug_event_line);
    interrupts.Unregister(intHandler);
    interrupts.Unregister(dbgQintHandler);
    // The pool may give the timer to another user, so it must not go back running.
    pellum::port::stop_timer(pFrameDoneTimer);
    CTimerPool::Instance()->Return(pFrameDoneTimer);
    NexoDebugEvents::DeleteStash();
    PELLUM_CHECK(PRE, isAllIdle == true, (void)0);
}

CNexoEngineExeLoopFiske::Fifos CNexoEngineExeLoopFiske::MakeFifos(std::size_t count,
                                                                  const char* check,
                                                                  const char* checkEach) const {
    Fifos fifos = neural::make_array<std::unique_ptr<CFifo>>(check, count);
    for (std::size_t i = 0; i < count; ++i)
        fifos[i] = make<CFifo>(checkEach, limits_.avgQueueDepth);
    return fifos;
}

// --- on other tasks ------------------------------------------------------------------------------

int CNexoEngineExeLoopFiske::SendHWRequest(std::uint32_t userId, const _sEngineRequest& request,
                                           std::uint32_t jobId, std::uint32_t priority) {
    trace_point(LoopTrace::request_sending);
    sNexoRequest* const pReq = allocRequest();
    if (pReq == nullptr) return -1;
    // Fills the base part only. What follows it is still zero from allocRequest, and apart from
    // job and priority it is left to the loop's task.
    static_cast<_sEngineRequest&>(*pReq) = request;
    pReq->job = {userId, jobId};
    pReq->priority = priority;
    // From here on the item is the loop's, which may release it before Post returns.
    Post({EXE_CMD_REQUEST, {.pReq = pReq}});
    trace_point(LoopTrace::request_sent);
    return 0;
}

int CNexoEngineExeLoopFiske::SendAbortRequest(std::uint32_t userId, std::uint32_t jobId) {
    trace_point(LoopTrace::abort_sending);
    // Takes the same pipe as the requests, so those that this task sent earlier are admitted
    // before Abort runs, and later ones are spared.
    Post({EXE_CMD_ABORT, {.job = {userId, jobId}}});
    trace_point(LoopTrace::abort_sent);
    return 0;
}

bool CNexoEngineExeLoopFiske::CheckIdle() {
    // The loop's task writes to this local through the pointer, so the function must not return
    // before the wait is over.
    bool idle = false;
    Post({EXE_CMD_CHECK_IDLE, {.pCheckIdle = &idle}});
    mySyncSema.wait();
    return idle;
}

// The patience starts anew whenever a list has ended since the last look, so long work is fine as
// long as it advances. With 5000 us and no progress, left_us goes 5000, 3000, 1000, -1000: false
// comes at the fourth busy check, after three pauses or about 6 ms.
bool CNexoEngineExeLoopFiske::WaitAllIdle(std::int64_t patience_us) {
    std::uint32_t ended = endedLists;
    for (std::int64_t left_us = patience_us; !CheckIdle(); left_us -= idle_poll_us) {
        if (const std::uint32_t now = endedLists; now != ended) {
            ended = now;
            left_us = patience_us;
        }
        if (left_us <= 0) return false;
        KOR_scheduler_pause(idle_poll_us);
    }
    return true;
}

void CNexoEngineExeLoopFiske::powerUpNexo() {
    Post({EXE_CMD_POWER_UP, {}});
    mySyncSema.wait();
}

// The check itself switches an idle engine off, so its answer isn't needed.
void CNexoEngineExeLoopFiske::powerDownNexo() { CheckIdle(); }

void CNexoEngineExeLoopFiske::Reset() {
    CISRManager::Instance()->Unmask(neural::reg::event_line);
    CISRManager::Instance()->Unmask(neural::reg::debug_event_line);
    pQelDrv->Reset();
    pTunables->Reset();
    // SwitchOn returns early while powered is set and would never load them; an engine that is off
    // gets them there.
    if (powered) pTunables->ReloadTunables(); // nobody will switch it on
}

CNexoEngineExeLoopFiske::sNexoRequest* CNexoEngineExeLoopFiske::allocRequest() {
    const CScopedLock guard(poolMutex);
    void* const pItem = pReqPool->Get();
    return pItem != nullptr ? new (pItem) sNexoRequest{} : nullptr;
}

void CNexoEngineExeLoopFiske::releaseRequest(sNexoRequest* pReq) {
    const CScopedLock guard(poolMutex);
    pReqPool->Return(pReq);
}

// --- on the loop's task --------------------------------------------------------------------------

void CNexoEngineExeLoopFiske::DataProcessor(std::size_t, std::size_t size, void* data) {
    const auto message = neural::posted<Message>(size, data);
    switch (message.command) {
    case EXE_CMD_REQUEST:
        return Admit(message.pReq);
    case EXE_CMD_ABORT:
        return Abort(message.job);
    case EXE_CMD_CHECK_IDLE:
        SwitchOffIfIdle();
        *message.pCheckIdle = isAllIdle;
        // Must come last: once CheckIdle wakes up, the bool that pCheckIdle points to is gone.
        return mySyncSema.signal();
    case EXE_CMD_POWER_UP:
        SwitchOn();
        return mySyncSema.signal();
    }
    PELLUM_CHECK(ASSERT, 0);
}

int CNexoEngineExeLoopFiske::SignalProcessor(SEMA semaphore) {
    if (semaphore == myIntSema) {
        HandleEvents();
    } else if (semaphore == dbgQIntSema) {
        NEURAL_TRACE(debugLevel_, "Debug Queue Interrupt trigger");
        addDbgEvent();
    } else {
        NEURAL_TRACE(debugLevel_, "Timeout Interrupt trigger");
        // In the default mode 0 a timeout is traced and nothing more.
        if (resetMode == 1) handleResetSimple();
    }
    return 0;
}

void CNexoEngineExeLoopFiske::Report(const sNexoRequest& request,
                                     eEngineRequestCallBackEvent event) const {
    GetCBFunc(request.job.userId)(request, event, nullptr);
}

void CNexoEngineExeLoopFiske::SwitchOn() {
    isAllIdle = false;
    CPowerControlService* const power = CPowerControlService::instance;
    // Without a power service the engine counts as on for good. If PowerUp fails, powered stays
    // false and the next call tries again.
    if (power == nullptr || powered || !power->PowerUp()) return;
    powered = true;
    pTunables->ReloadTunables();
    power->PostPowerUp();
}

void CNexoEngineExeLoopFiske::SwitchOffIfIdle() {
    if (!isNexoIdle()) return;
    // The timer stops first; an expiry after the clear would leave a stale timeout for the next
    // run.
    pellum::port::stop_timer(pFrameDoneTimer);
    pellum::port::clear(myTimeoutSema);
    isAllIdle = true;
    CPowerControlService* const power = CPowerControlService::instance;
    // If PowerDown refuses, powered stays true and a later idle check tries again. isAllIdle is
    // set regardless: it tells that no work is left, not that the power is off.
    if (power != nullptr && powered && power->PowerDown()) powered = false;
}

/// Requests wait in a job's queue only while others of the job are scheduled.
bool CNexoEngineExeLoopFiske::isNexoIdle() const {
    for (std::uint32_t i = 0; i < limits_.maxPriorityNbr * limits_.maxClinetNbr; ++i)
        if (pPriorityQueue[i]->Size() != 0) return false;
    // Both views must be empty. The hardware may have finished a list whose end the loop hasn't
    // handled yet: its count is 0 then, but the slot's bit is still set, and the engine must stay
    // on.
    for (std::uint32_t queue = 0; queue < queues; ++queue)
        if (reqRunningStatus[queue] != 0 || pQelDrv->getTQCount(queue) != 0) return false;
    NEURAL_TRACE(debugLevel_, "isNexoIdle return true");
    return true;
}
