// From a request's arrival to its slot.

#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/common/misc/time_code.h"
#include "neural/drivers/td/CQelTDDrv.h"
#include "neural/nexoEngine/exeLoop/CNexoEngineExeLoopFiske.h"
#include "neural/nexoEngine/exeLoop/trace_points.h"
#include "pellum/board.h"

void CNexoEngineExeLoopFiske::Admit(sNexoRequest* pReq) {
    const Job job = pReq->job;
    const std::uint32_t queueId = PriorityIndex(job.userId, pReq->priority);
    NEURAL_TRACE(debugLevel_, "%s [userId %d jobId %d priority %d] queueId %d",
                 "\033[31m\"ExeLoop Request Received\"\033[39m", job.userId, job.jobId,
                 pReq->priority, queueId);
    neural::trace_point(neural::LoopTrace::request_received, pReq->priority, queueId);
    PELLUM_CHECK(PRE, pReq->priority < 8);
    PELLUM_CHECK(PRE, job.userId < limits_.maxClinetNbr && job.jobId < limits_.maxJobNbr);

    if (isHWReady(*pReq)) {
        SwitchOn();
        AddScheduleInfo(*pReq);
        return pushToHW(pReq);
    }
    if (AvailableScheduleInfo(*pReq) && JobQueue(job).Size() == 0) {
        NEURAL_TRACE(debugLevel_,
                     "\033[31m\"Cached the Server Request to Priority queue\"\033[39m");
        return ScheduleBehind(pReq);
    }
    NEURAL_TRACE(debugLevel_, "\033[31m\"Cached the Server Request to Job queue\"\033[39m");
    if (JobQueue(job).Put(pReq) != 0) Refuse(pReq);
}

bool CNexoEngineExeLoopFiske::isHWReady(const sNexoRequest& request) const {
    const char* const obstacle =
        PriorityQueue(request).Size() != 0  ? "[isHWReady] priority queue is full!"
        : JobQueue(request.job).Size() != 0 ? "[isHWReady] job queue is full!"
        : IsFull(request.priority)          ? "[isHWReady] no free slot!"
        : !AvailableScheduleInfo(request)   ? "[isHWReady] schedule info is not available!"
                                            : nullptr;
    NEURAL_TRACE(debugLevel_, "%s", obstacle != nullptr ? obstacle : "[isHWReady] ready!");
    return obstacle == nullptr;
}

void CNexoEngineExeLoopFiske::ScheduleBehind(sNexoRequest* pReq) {
    if (PriorityQueue(*pReq).Put(pReq) != 0) return Refuse(pReq);
    AddScheduleInfo(*pReq);
}

void CNexoEngineExeLoopFiske::Refuse(sNexoRequest* pReq) {
    Report(*pReq, eNexoRequestCallBackEvent_aborted);
    releaseRequest(pReq);
}

// --- all scheduled requests of a job have one priority -------------------------------------------

bool CNexoEngineExeLoopFiske::AvailableScheduleInfo(const sNexoRequest& request) const {
    const Schedule& schedule = scheduleInfo[JobIndex(request.job)];
    PELLUM_CHECK(ASSERT, schedule.priority != Schedule::none || schedule.count == 0);
    return schedule.priority == Schedule::none || schedule.priority == request.priority;
}

void CNexoEngineExeLoopFiske::AddScheduleInfo(const sNexoRequest& request) {
    PELLUM_CHECK_TEXT(ASSERT, "scheduleInfo[queueId].priority == pReq->priority",
                      AvailableScheduleInfo(request));
    const std::uint32_t queueId = JobIndex(request.job);
    scheduleInfo[queueId].priority = request.priority;
    ++scheduleInfo[queueId].count;
    NEURAL_TRACE(debugLevel_, "AddScheduleInfo: %d[userId %d jobId %d priority %d] count %d",
                 queueId, request.job.userId, request.job.jobId, request.priority,
                 scheduleInfo[queueId].count);
}

void CNexoEngineExeLoopFiske::RemoveScheduleInfo(const sNexoRequest& request) {
    const std::uint32_t queueId = JobIndex(request.job);
    PELLUM_CHECK(ASSERT, scheduleInfo[queueId].count);
    if (--scheduleInfo[queueId].count == 0) scheduleInfo[queueId].priority = Schedule::none;
    NEURAL_TRACE(debugLevel_, "RemoveScheduleInfo: %d[userId %d jobId %d priority %d] count %d",
                 queueId, request.job.userId, request.job.jobId, request.priority,
                 scheduleInfo[queueId].count);
}

// --- onto the hardware ---------------------------------------------------------------------------

/// The slot keeps a copy; the record goes back to its pool.
void CNexoEngineExeLoopFiske::pushToHW(sNexoRequest* pReq) {
    PELLUM_CHECK_TEXT(ASSERT, "slot != -1", !IsFull(pReq->priority));
    const Place place{pReq->priority, IsBusy({pReq->priority, 0}) ? 1u : 0u};
    NEURAL_TRACE(debugLevel_, "\033[31m\"Priority %d Slot %d\"\033[39m", place.queue, place.slot);
    PELLUM_CHECK(ASSERT, pReq->isLastTDCompleted == 0);
    PELLUM_CHECK(ASSERT, pReq->isLastTDFetched == 0);
    PELLUM_CHECK(ASSERT, pReq->isAborting == 0);
    reqRunningStatus[place.queue] |= static_cast<std::uint8_t>(1 << place.slot);
    sNexoRequest& request = Running(place) = *pReq;
    releaseRequest(pReq);

    const std::size_t nid = pNidPool->Get();
    PELLUM_CHECK(ASSERT, nid != CIndexPool::invalidIndex);
    request.nid = static_cast<std::uint32_t>(nid) + 1;
    request.pDebugEvents =
        neural::make<NexoDebugEvents>("pDebugEvents", request.nid, request.tdCount,
                                      request.dbgEventMode, request.dbgEventBlock)
            .release();

    const bool rc = CQelTDDrv::AssignNID(pellum::board.pointer_to(request.tdAddress),
                                         request.firstTdSize, request.nid);
    PELLUM_CHECK(ASSERT, rc);
    pQelDrv->AddTDList(
        {request.tdAddress, request.nid, request.firstTdSize, request.tdCount, request.bar},
        place.queue, place.slot, myTimeoutSema, resetMode != 0 ? pFrameDoneTimer : nullptr);
    request.startTime = IspTimeCodeGet();
    Report(request, eNexoRequestCallBackEvent_pushed);
}

/// Schedules what has waited for the job's requests of another priority.
void CNexoEngineExeLoopFiske::Promote(Job job) {
    CFifo& waiting = JobQueue(job);
    while (auto* const pReq = static_cast<sNexoRequest*>(waiting.PeekByIndex(0))) {
        if (!AvailableScheduleInfo(*pReq)) return;
        waiting.Get();
        ScheduleBehind(pReq);
    }
}

/// After the end of one of the job's lists: nobody else can have a free slot and be waiting.
void CNexoEngineExeLoopFiske::Dispatch(std::uint32_t freedQueue, Job job) {
    for (std::uint32_t i = 0; i < limits_.maxPriorityNbr * limits_.maxClinetNbr; ++i) {
        CFifo& waiting = *pPriorityQueue[i];
        while (auto* const pReq = static_cast<sNexoRequest*>(waiting.PeekByIndex(0))) {
            if (IsFull(pReq->priority) || (pReq->priority != freedQueue && pReq->job != job)) break;
            waiting.Get();
            pushToHW(pReq);
        }
    }
}
