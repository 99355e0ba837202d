// What the task manager reports. Which events a TD raises stands in the TD, where the host can
// change it: one that fits no running list is dropped.

#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/nexoEngine/exeLoop/CNexoEngineExeLoopFiske.h"
#include "neural/nexoEngine/exeLoop/trace_points.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

// --- in interrupts, or with interrupts masked ----------------------------------------------------

void CNexoEngineExeLoopFiske::DrainEvents() {
    pQelDrv->DrainEvents(*pIntBuf);
    pQelDrv->Acknowledge(neural::reg::tm::event_interrupt);
    // A list's debug events have to be there when its end is dealt with.
    pQelDrv->DrainDebugEvents(*pDbgIntBuf);
}

void CNexoEngineExeLoopFiske::DrainDebugEvents() {
    pQelDrv->DrainDebugEvents(*pDbgIntBuf);
    pQelDrv->Acknowledge(neural::reg::tm::debug_interrupt);
}

int CNexoEngineExeLoopFiske::EventIsr(void* loop) {
    auto& self = *static_cast<CNexoEngineExeLoopFiske*>(loop);
    self.DrainEvents();
    pellum::port::signal(self.myIntSema);
    return 1;
}

int CNexoEngineExeLoopFiske::DbgEventIsr(void* loop) {
    auto& self = *static_cast<CNexoEngineExeLoopFiske*>(loop);
    self.DrainDebugEvents();
    pellum::port::signal(self.dbgQIntSema);
    return 1;
}

// --- events --------------------------------------------------------------------------------------

std::optional<CNexoEngineExeLoopFiske::Place>
CNexoEngineExeLoopFiske::findRunningByNid(std::uint32_t nid) const {
    for (std::uint32_t queue = 0; queue < queues; ++queue)
        for (std::uint32_t slot = 0; slot < slots; ++slot)
            if (IsBusy({queue, slot}) && reqRunning[queue][slot].nid == nid) return {{queue, slot}};
    return std::nullopt;
}

void CNexoEngineExeLoopFiske::HandleEvents() {
    for (sInterruptBufferNode entry; pIntBuf->Get(&entry);) {
        neural::trace_point(neural::LoopTrace::event);
        HandleEventInt(entry);
    }
    addDbgEvent(); // those that the event handler has taken along
    SwitchOffIfIdle();
}

void CNexoEngineExeLoopFiske::HandleEventInt(const sInterruptBufferNode& entry) {
    const _sEventInfo event{entry.source};
    NEURAL_TRACE(debugLevel_, "[EventInfo] event %d nid %d tid %d irq %d aborted %d", event.type(),
                 event.nid(), event.tid(), entry.status, entry.extra);
    const std::optional<Place> place = findRunningByNid(event.nid());
    if (!place) return;
    if (event.type() == NEXO_TM_EVENT_LAST_TD_FETCHED) Running(*place).isLastTDFetched = true;
    if (event.type() == NEXO_TM_EVENT_FINISH) Finish(*place, entry.extra != 0);
}

/// A queue has the flush priority as long as one of its lists is being aborted.
void CNexoEngineExeLoopFiske::EndFlush(Place place) {
    const bool isAborting = Running(place).isAborting;
    if (!pQelDrv->isQueueFlushing(place.queue)) {
        PELLUM_CHECK_TEXT(ASSERT, "!reqRunning[foundIndex][slot].isAborting", !isAborting);
        return;
    }
    const Place other{place.queue, place.slot ^ 1};
    if (IsBusy(other) && Running(other).isAborting) return;
    PELLUM_CHECK_TEXT(ASSERT, "reqRunning[foundIndex][slot].isAborting", isAborting);
    pQelDrv->RestoreQueuePriorityFromFlush(place.queue);
}

void CNexoEngineExeLoopFiske::Finish(Place place, bool aborted) {
    sNexoRequest& request = Running(place);
    EndFlush(place);
    if (!request.isAborting)
        NEURAL_TRACE(debugLevel_, "    Found Matched Priority %d Slot %d", place.queue, place.slot);
    request.isLastTDCompleted = true;
    ++endedLists;
    const std::uint32_t nid = request.nid;
    pQelDrv->ClearNID(place.queue, place.slot, nid);
    PELLUM_CHECK(ASSERT, (nid > 0) && (nid <= 64));
    pNidPool->Return(nid - 1);
    RemoveScheduleInfo(request);
    if (addDbgEvent()) NEURAL_TRACE(debugLevel_, "Debug Queue not empty!");

    // After the report, the statistics buffer is the client's again.
    const std::unique_ptr<NexoDebugEvents> collector(request.pDebugEvents);
    collector->CheckStash();
    request.events = collector->Statistics();
    Report(request, aborted ? eNexoRequestCallBackEvent_aborted : eNexoRequestCallBackEvent_done);
    collector->Done(request.dbgEventMode);

    reqRunningStatus[place.queue] &= static_cast<std::uint8_t>(~(1 << place.slot));
    const Job job = request.job;
    Promote(job);
    Dispatch(place.queue, job);
}

// --- debug events --------------------------------------------------------------------------------

bool CNexoEngineExeLoopFiske::addDbgEvent() {
    bool any = false;
    for (sInterruptBufferNode entry; pDbgIntBuf->Get(&entry); any = true) {
        const NexoDebugEvents::Event event{{entry.source}, entry.data};
        const std::optional<Place> place = findRunningByNid(event.info.nid());
        if (!place) continue;
        NEURAL_TRACE(debugLevel_, "Found Matched Priority %d Slot %d", place->queue, place->slot);
        NEURAL_TRACE(debugLevel_, "DebugInfo event %d nid %d tid %d irq %d", event.info.type(),
                     event.info.nid(), event.info.tid(), entry.status);
        if (taskSwitchEventDisp) printTaskSwitchEvent(event, *place);
        Running(*place).pDebugEvents->AddEntry(event);
    }
    return any;
}

void CNexoEngineExeLoopFiske::printTaskSwitchEvent(const NexoDebugEvents::Event& event,
                                                   Place place) {
    const sNexoRequest& request = Running(place);
    const std::uint32_t type = event.info.type(), tid = event.info.tid(), nid = event.info.nid();
    const auto time = static_cast<long long>(event.tick);
    if (type == NEXO_TM_EVENT_TASK_SWITCH && tid != 0)
        CLogger::Print("[NEXO_TM_EVENT_TASK_SWITCH]: tid=%3d, nid=%3d, prevTQ=%3d, progId=%3d, "
                       "procId=%3d, currTQ=%d, timeStamp=%lld\n",
                       tid, nid, event.info.extra(), request.progId, request.procId, place.queue,
                       time);
    if (type == NEXO_TM_EVENT_START && tid == 0)
        CLogger::Print("[NEXO_TM_EVENT_START]:       tid=%3d, nid=%3d, progId=%3d, procId=%3d, "
                       "currTQ=%d, timeStamp=%lld\n",
                       tid, nid, request.progId, request.procId, place.queue, time);
    if (type == NEXO_TM_EVENT_FINISH && tid == request.tdCount - 1)
        CLogger::Print("[NEXO_TM_EVENT_FINISH]:      tid=%3d, nid=%3d, progId=%3d, procId=%3d, "
                       "currTQ=%d, timeStamp=%lld\n",
                       tid, nid, request.progId, request.procId, place.queue, time);
}

// --- the watchdog --------------------------------------------------------------------------------

/// Only tells the client of the first running list; the host decides what to do.
void CNexoEngineExeLoopFiske::handleResetSimple() {
    RunningRequests running = {};
    const sNexoRequest* firstPendingReq = nullptr;
    for (std::uint32_t i = 0; i < running.size(); ++i) {
        const Place place{i / slots, i % slots};
        if (!IsBusy(place)) continue;
        running[i] = &Running(place);
        if (firstPendingReq == nullptr) firstPendingReq = &Running(place);
    }
    if (firstPendingReq == nullptr) return;
    GetCBFunc(firstPendingReq->job.userId)(*firstPendingReq, eNexoRequestCallBackEvent_reset,
                                           &running);
}
