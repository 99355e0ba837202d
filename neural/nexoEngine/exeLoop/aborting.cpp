// Ending a job's requests early. The hardware can only abort a whole queue; a list that shares its
// queue with another job's is hurried to its end instead.

#include "arch/processor.h"
#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/nexoEngine/common/CNexoProgramInfo.h"
#include "neural/nexoEngine/exeLoop/CNexoEngineExeLoopFiske.h"

namespace {

void count_abort(eProcedureAbortType type, std::uint32_t lists) {
    if (CNexoProgramInfo::instance != nullptr) CNexoProgramInfo::instance->reportAbort(type, lists);
}

} // namespace

void CNexoEngineExeLoopFiske::Abort(Job job) {
    PELLUM_CHECK(PRE, job.userId < limits_.maxClinetNbr && job.jobId < limits_.maxJobNbr);
    flushPriorityQueues(job);
    flushJobQueue(job);

    // What is still scheduled is in the slots of one queue.
    const std::uint32_t queue = scheduleInfo[JobIndex(job)].priority;
    if (queue == Schedule::none) return;
    // The hardware has nothing left there: the list has just ended, or its TDs didn't say so.
    // Waiting for that one's end would take for ever.
    if (pQelDrv->getTQCount(queue) == 0) return AbortQueue(job, queue);
    if (abortMode == 1) return handleAbort_abortRaisePriority(job, queue);
    handleAbort_raisePriority(job, queue);
}

// --- what waits ----------------------------------------------------------------------------------

void CNexoEngineExeLoopFiske::flushPriorityQueues(Job job) {
    for (std::uint32_t priority = 0; priority < limits_.maxPriorityNbr; ++priority) {
        CFifo& waiting = *pPriorityQueue[PriorityIndex(job.userId, priority)];
        for (std::size_t left = waiting.Size(); left > 0; --left) {
            auto* const pReq = static_cast<sNexoRequest*>(waiting.Get());
            PELLUM_CHECK_TEXT(ASSERT, "userId == pReq->userId", job.userId == pReq->job.userId);
            if (pReq->job != job) {
                waiting.Put(pReq);
                continue;
            }
            RemoveScheduleInfo(*pReq);
            Flushed(pReq);
        }
    }
}

void CNexoEngineExeLoopFiske::flushJobQueue(Job job) {
    while (auto* const pReq = static_cast<sNexoRequest*>(JobQueue(job).Get())) {
        PELLUM_CHECK(ASSERT, pReq->job == job);
        Flushed(pReq);
    }
}

void CNexoEngineExeLoopFiske::Flushed(sNexoRequest* pReq) {
    Report(*pReq, eNexoRequestCallBackEvent_aborted);
    releaseRequest(pReq);
}

// --- what runs -----------------------------------------------------------------------------------

void CNexoEngineExeLoopFiske::handleAbort_raisePriority(Job job, std::uint32_t queue) {
    pQelDrv->RaiseQueuePriorityForFlush(queue);
    for (std::uint32_t slot = 0; slot < slots; ++slot)
        if (Holds({queue, slot}, job)) Running({queue, slot}).isAborting = true;
}

void CNexoEngineExeLoopFiske::handleAbort_abortRaisePriority(Job job, std::uint32_t queue) {
    const std::uint32_t reqMatched = Holds({queue, 0}, job) + Holds({queue, 1}, job);
    NEURAL_TRACE(debugLevel_, "\033[34m\"reqMatched %d foundQueue %d slotMatched %d\"\033[39m",
                 reqMatched, queue, Holds({queue, 1}, job));
    if (reqMatched == 1 && IsFull(queue)) {
        handleAbort_raisePriority(job, queue);
        return count_abort(eProcedureAbort_raisePriority, reqMatched);
    }
    count_abort(eProcedureAbort_abortQueue, reqMatched);
    AbortQueue(job, queue);
}

void CNexoEngineExeLoopFiske::AbortQueue(Job job, std::uint32_t queue) {
    pQelDrv->DisableTQs();
    pQelDrv->waitTMIdle();
    bool interrupted = false;
    // Another job's list has ended by now, or goes on: it stays.
    if (!IsShared(queue, job)) {
        pQelDrv->AbortTQ(queue);
        for (sNexoRequest& request : reqRunning[queue])
            request.isAborting = false; // the queue has its own priority again
        std::uint32_t nid, tid;
        pQelDrv->GetLastCommittedTDInfo(&nid, &tid);
        const std::optional<Place> last = findRunningByNid(nid);
        interrupted = last && Holds(*last, job);
    }
    if (interrupted && pQelNeDrv->isRewindMode()) pQelNeDrv->Reset();
    pQelDrv->EnableTQs();
    NEURAL_TRACE(debugLevel_, "\033[31m\"[ABORT] queue %d reqMatched ? %d\"\033[39m", queue,
                 interrupted);

    // A list that had ended before is done, not aborted.
    {
        const arch::IrqMask mask;
        DrainEvents();
        DrainDebugEvents();
    }
    HandleEvents();

    for (std::uint32_t slot = 0; slot < slots; ++slot) {
        if (!Holds({queue, slot}, job)) continue;
        NEURAL_TRACE(debugLevel_, "\033[31m\"ABORT queue %d slot %d (nid %d)\"\033[39m", queue,
                     slot, Running({queue, slot}).nid);
        // Not through the ring, which may be full.
        HandleEventInt({_sEventInfo::of(NEXO_TM_EVENT_FINISH, Running({queue, slot}).nid, 0).word,
                        0, 0, true});
    }
    SwitchOffIfIdle();
}
