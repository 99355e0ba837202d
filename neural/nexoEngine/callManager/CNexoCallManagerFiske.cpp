/*
 * Moves calls from the sender's task to one of its own. SendCall copies a call into an item of a
 * fixed pool and posts its address; DataProcessor runs it, reports a refusal and only then returns
 * the item. The items that are out thus cover waiting and running calls alike, which is what
 * flushRequest polls. Repeated calls go out in batches, paced by a semaphore that the runs'
 * callback signals.
 */
#include "neural/nexoEngine/callManager/CNexoCallManagerFiske.h"

#include "kernel/sync/wait.h"
#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/common/framework/CRPCClient.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CScopedLock.h"

#include <utility>

CNexoCallManagerFiske* CNexoCallManagerFiske::instance = nullptr;

namespace {

constexpr std::size_t call_stack = 14336;

void report_refusal(const sCQelCmdProcedureCall& call, const sCallCompletion& completion) {
    if (completion.function != nullptr)
        completion.function(call.programId, call.processId, call.procedureId, call.uuid,
                            eNexoRequestCallBackEvent_aborted, completion.context,
                            completion.value);
    else if (CRPCClient* const host = CRPCClient::Instance())
        host->ProgramEvent(call.programId, call.processId, call.procedureId, call.uuid,
                           eNexoRequestCallBackEvent_aborted, 0);
}

} // namespace

CNexoCallManagerFiske::CNexoCallManagerFiske(const char* name, CObject* parent, int priority,
                                             int poolSize, CNexoProgramManagerFiske* programs)
    : CFilter(name, parent, priority, 1, 0, 0), programs_(*programs),
      items_(poolSize, sizeof(Item), alignof(Item)),
      // All of them fit, so that nobody who sends one waits.
      pipe_("CNexoCallManagerFiskePipe", this, poolSize) {
    PELLUM_CHECK_TEXT(ASSERT, "__null == instance", instance == nullptr);
    Spawn(call_stack, 0, nullptr, true);
    Setup();
    Start();
    BindInput(0, &pipe_);
    instance = this;
}

CNexoCallManagerFiske::~CNexoCallManagerFiske() {
    // Comes first, while the task still takes items from the pipe, so that accepted calls have
    // been run or refused before anything is taken down.
    flushRequest(INT64_MAX);
    Stop();
    BindInput(0, nullptr);
    instance = nullptr;
}

int CNexoCallManagerFiske::SendCall(const sCQelCmdProcedureCall& call,
                                    const sCallCompletion& completion) {
    // The lock is a temporary that lasts until the end of this statement, so it covers Get() but
    // not the post below.
    void* const memory = (CScopedLock(lock_), items_.Get());
    if (memory == nullptr) {
        PELLUM_ERROR(debugLevel_, "Allocate proc call request failed");
        return -1;
    }
    neural::post(pipe_, deliveredMessages_++, new (memory) Item{call, completion});
    return 0;
}

bool CNexoCallManagerFiske::flushRequest(std::int64_t patience_us) {
    constexpr std::int64_t poll_us = 1000;
    const auto is_done = [this] { return CScopedLock(lock_), items_.Outstanding() == 0; };
    // The pool is looked at before the patience, so 0 means one look without a pause. With 2500
    // there are three pauses, and the fourth look, at -500, is the last.
    for (; !is_done(); patience_us -= poll_us) {
        if (patience_us <= 0) return false;
        KOR_scheduler_pause(poll_us);
    }
    return true;
}

void CNexoCallManagerFiske::propertyWrite(std::uint32_t id, std::uint32_t value) {
    if (id == repeat_count)
        repeats_ = value;
    else
        PELLUM_ERROR(debugLevel_, "Unknown property");
}

int CNexoCallManagerFiske::Info() const {
    CFilter::Info();
    return Outputter()("  out = %zu, avail = %zu\n", static_cast<std::size_t>(items_.Outstanding()),
                       items_.Size());
}

// --- on the call manager's task ------------------------------------------------------------------

void CNexoCallManagerFiske::DataProcessor(std::size_t, std::size_t size, void* data) {
    Item* const item = neural::posted<Item*>(size, data);
    if (!Run(*item)) report_refusal(item->call, item->completion);
    // The item goes back last: the report above still reads it, and flushRequest takes its return
    // as the end of the call.
    const CScopedLock guard(lock_);
    items_.Return(item);
}

bool CNexoCallManagerFiske::Run(const Item& item) {
    const auto& [call, completion] = item;
    if (completion.function != nullptr) return programs_.RunProc2(call, completion);
    // Read once, so that a propertyWrite during the runs can't change their number. A value of 20
    // makes 22 runs: the first, 20 from Repeat and the last.
    const std::uint32_t runs = repeats_;
    if (runs <= 1) return programs_.RunProc(call, true, true);
    if (!programs_.RunProc(call, true, false)) return false;
    if (Repeat(call, runs) && programs_.RunProc(call, false, true)) return true;
    // After the refusal's report the buffers are the host's again.
    programs_.WaitForCalls(call.programId, call.processId);
    return false;
}

/// One batch is issued while the one before it runs, so the engine never waits and the process
/// never runs out of slots.
bool CNexoCallManagerFiske::Repeat(const sCQelCmdProcedureCall& call, std::uint32_t runs) {
    // The process is named before the flag is cleared. The other way round, a late refusal of the
    // former process's run could set the flag again in between.
    repeatedProcess_ = call.processId;
    runRefused_ = false;
    for (std::uint32_t issued = 0; issued < runs;) {
        const std::uint32_t batch = std::min(batchSize, runs - issued);
        for (std::uint32_t run = 1; run <= batch; ++run)
            if (!programs_.RunProc2(call, {myRuncProc2_Callback, this, run == batch}) ||
                runRefused_)
                return false;
        // Each wait is for the batch before, so the very first batch has none. Of 20 runs on a new
        // manager, 8 go out, then 8 more and a wait for the first 8, then 4 and a wait for the
        // second 8. Those 4 are waited for after the next repeated call's first batch.
        if (!std::exchange(firstBatch_, false)) {
            batchDone_.wait();
            CLogger::Print("Waited out one batch done %u\n", issued);
        }
        issued += batch;
    }
    return !runRefused_;
}

void CNexoCallManagerFiske::myRuncProc2_Callback(std::uint32_t programId, std::uint32_t processId,
                                                 std::uint32_t procedureId, std::uint64_t,
                                                 eEngineRequestCallBackEvent event, void* context,
                                                 std::uintptr_t endsBatch) {
    CLogger::Print("Got an event from the NEXOEngine : %u %u %u %u \n", programId, processId,
                   procedureId, event);
    auto* const self = static_cast<CNexoCallManagerFiske*>(context);
    const bool refused = event == eNexoRequestCallBackEvent_aborted;
    if (self == nullptr || (event != eNexoRequestCallBackEvent_done && !refused)) return;
    // The last runs of the call before may still be under way.
    if (refused && processId == self->repeatedProcess_) self->runRefused_ = true;
    // Only a batch's last run gets past here. It signals even if refused, or Repeat would wait for
    // ever; the flag is set before that, so the woken task sees it.
    if (!endsBatch) return;
    self->batchDone_.signal();
    CLogger::Print("Signal one batch done : %u %u %u %u \n", programId, processId, procedureId,
                   event);
}
