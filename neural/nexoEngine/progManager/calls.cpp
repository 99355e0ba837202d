// A call on its way to the engine, and the news of it on their way back.

#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/common/framework/CRPCClient.h"
#include "neural/nexoEngine/exeLoop/CNexoGraphEngine.h"
#include "neural/nexoEngine/progManager/CNexoProgramManagerFiske.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/link/HostMemory.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CScopedLock.h"

#include <algorithm>

namespace {

using ProcedureRecord = sCQelCmdProgramProcedureRecord;

/// From a call's priority to the hardware's queue.
constexpr std::uint32_t priorityMapping[] = {7, 6, 5, 4, 3, 2, 1, 0};

std::span<const sCQelBufferDescriptor> buffers_of(const sCQelCmdProcedureCall& call) {
    return {call.buffers, call.nbfOfbuffers};
}

/// The engine writes where these say, whether or not calls are verified.
bool has_hosts_buffers(const sCQelCmdProcedureCall& call) {
    return call.nbfOfbuffers <= call.bufferMax &&
           std::ranges::all_of(buffers_of(call), [](const sCQelBufferDescriptor& buffer) {
               return pellum::board.takes(buffer.buffer, buffer.size);
           });
}

void log_unresolved(int level, const sCQelCmdProcedureCall& call, const sCQelCmdProgramLoad& load,
                    const sCQelCmdProgramOperationNEXOProperty& operation, std::uint32_t entry) {
    PELLUM_ERROR(level, "Error! The bufIdx in the operation doesn't exist");
    PELLUM_ERROR(level, "Total OP bar=%d, curr=%d, bufIdx=%d", operation.barNbr, entry,
                 operation.bar[entry].bufIndex);
    PELLUM_ERROR(level, "Operation buffer, total=%d:", operation.barNbr);
    for (std::uint32_t i = 0; i < operation.barNbr; ++i)
        PELLUM_ERROR(level, "[%d] bufIdx=%d, barIdx=%d", i, operation.bar[i].bufIndex,
                     operation.bar[i].barIndex);
    PELLUM_ERROR(level, "Procedure Call buffer, total=%d:", call.nbfOfbuffers);
    for (std::uint32_t i = 0; i < call.nbfOfbuffers; ++i)
        PELLUM_ERROR(level, "[%d] bufIdx=%d", i, call.buffers[i].bufIndex);
    PELLUM_ERROR(level, "Kernel section: bufIdx=%d", load.kernelSection.bufIndex);
    PELLUM_ERROR(level, "TD section:     bufIdx=%d", load.tdSection.bufIndex);
}

bool fill_buffer_table(const sCQelCmdProcedureCall& call, _sEngineRequest& request) {
    if (call.nbfOfbuffers >= std::size(request.buffers)) return false;
    std::ranges::fill(request.buffers, _sEngineRequest::Buffer{neural::no_id, neural::no_id});
    for (std::uint32_t i = 0; i < call.nbfOfbuffers; ++i)
        request.buffers[i] = {call.buffers[i].bufIndex, call.buffers[i].buffer};
    return true;
}

void tell_host(CRPCClient& host, const _sEngineRequest& it, eEngineRequestCallBackEvent event,
               const RunningRequests* running) {
    if (event == eNexoRequestCallBackEvent_reset) {
        std::uint16_t programs[std::tuple_size_v<RunningRequests>];
        std::ranges::transform(*running, programs, [](const _sEngineRequest* request) {
            return static_cast<std::uint16_t>(request ? request->progId : neural::no_id);
        });
        host.signalResetNotification(true, true, programs);
        return;
    }
    if (!(event == eNexoRequestCallBackEvent_pushed ? it.reportStart : it.reportEnd)) return;
    for (unsigned type = NEXO_TM_EVENT_DEBUG_FIRST; type <= NEXO_TM_EVENT_DEBUG_LAST; ++type)
        if (it.events.count[type] != 0)
            host.DbgEvent(it.progId, it.procId, it.procedureId, it.events.firstTid[type], it.uuid,
                          0, 0);
    host.ProgramEvent(it.progId, it.procId, it.procedureId, it.uuid, event, 0);
}

} // namespace

// --- to the engine -------------------------------------------------------------------------------

bool CNexoProgramManagerFiske::RunProc(const sCQelCmdProcedureCall& call, bool reportStart,
                                       bool reportEnd) {
    _sEngineRequest request = {};
    if (!RunProcInternal(call, request)) return false;
    request.kind = _sEngineRequest::from_host;
    request.reportStart = reportStart;
    request.reportEnd = reportEnd;
    if (dump_) PrepareDump(call);
    if (!PrepareStatistics(call, request) || !Dispatch(request)) {
        Release(request);
        return false;
    }
    info_.printCommandInfo(call.header, debugLevel_);
    return true;
}

bool CNexoProgramManagerFiske::RunProc2(const sCQelCmdProcedureCall& call,
                                        const sCallCompletion& completion) {
    PELLUM_CHECK(PRE, completion.function != nullptr);
    _sEngineRequest request = {};
    if (!RunProcInternal(call, request)) return false;
    request.kind = _sEngineRequest::with_function;
    request.completion = completion;
    if (Dispatch(request)) return true;
    Release(request);
    return false;
}

/// Takes the slot last: after a refusal there is nothing to give back.
bool CNexoProgramManagerFiske::RunProcInternal(const sCQelCmdProcedureCall& call,
                                               _sEngineRequest& request) {
    const CScopedLock guard(lock_);
    const CNexoProgramFiske* const program = Loaded(call.programId);
    Process* const process = GetProcInfo(call.processId, call.programId);
    if (program == nullptr || process == nullptr || process->state != eProcessState_running ||
        call.priority >= std::size(priorityMapping) || !has_hosts_buffers(call) ||
        (verify_ && !program->verifyProcedure(call)))
        return false;
    const std::optional<std::uint32_t> type = program->getProcedureCallType(call.procedureId);
    if (!type) return false;

    const std::uint32_t opId = program->procedures()[call.procedureId].operationIndex;
    const CNexoProgramFiske::Operation& operation = program->operations()[opId];
    const bool is_graph = *type == ProcedureRecord::graphType;
    PELLUM_CHECK_TEXT(ASSERT, "opId should be zero", !is_graph || opId == 0);
    // Only the TDs of the engine's operations have been checked.
    if (operation.type != operation.engineType ||
        !ResolveBuffers(call, *program, operation.nexo, request) ||
        (is_graph && !fill_buffer_table(call, request)))
        return false;

    const std::size_t slot = process->pTdPool->Get();
    if (slot == CIndexPool::invalidIndex) {
        PELLUM_WARNING(debugLevel_, "No resource for new Procedure call.");
        return false;
    }
    info_.reportProcedure(eProcedureEvent_started);
    const auto copy = static_cast<std::uint32_t>(opId + program->operations().size() * slot);
    request.id = static_cast<std::uint32_t>(slot);
    request.owner = this;
    request.tdAddress = process->tdBase + copy * process->slotSize;
    request.firstTdSize =
        is_graph ? process->slotSize : program->tds()[operation.nexo.firstTd].size;
    request.tdCount = operation.nexo.lastTd - operation.nexo.firstTd + 1u;
    request.dbgEventMode = dbgEventMode_;
    request.uuid = call.uuid;
    request.progId = call.programId;
    request.procId = call.processId;
    request.procedureId = call.procedureId;
    request.queuePriority = priorityMapping[call.priority];
    request.callback = NexoCallBack;
    return true;
}

bool CNexoProgramManagerFiske::ResolveBuffers(const sCQelCmdProcedureCall& call,
                                              const CNexoProgramFiske& program,
                                              const sCQelCmdProgramOperationNEXOProperty& operation,
                                              _sEngineRequest& request) const {
    const std::span buffers = buffers_of(call);
    const auto output =
        std::ranges::find(buffers, neural::output_buffer, &sCQelBufferDescriptor::type);
    if (output != buffers.end()) {
        request.outputAddress = output->buffer;
        request.outputSize = output->size;
        request.outputBufIndex = output->bufIndex;
        NEURAL_TRACE(debugLevel_, "Found an output here 0x%x with size %d for bufIndex %d",
                     output->buffer, output->size, output->bufIndex);
    }

    if (operation.barNbr > operation.barMax) return false;
    const sCQelCmdProgramLoad& load = program.load();
    for (std::uint32_t entry = 0; entry < operation.barNbr; ++entry) {
        const auto [barIndex, bufIndex] = operation.bar[entry];
        if (barIndex >= std::size(request.bar)) return false;
        const sCQelBufferDescriptor* named = nullptr;
        for (const sCQelBufferDescriptor& buffer : buffers)
            if (buffer.bufIndex == bufIndex) named = &buffer;
        // A program without weights may have left anything in their section's descriptor.
        if (named == nullptr && bufIndex == load.tdSection.bufIndex) {
            NEURAL_TRACE(debugLevel_, "BarIndex %d is for TD", barIndex);
            named = &load.tdSection;
        }
        if (named == nullptr && bufIndex == load.kernelSection.bufIndex &&
            load.kernelSection.buffer != 0) {
            NEURAL_TRACE(debugLevel_, "BarIndex %d is for Kernel", barIndex);
            named = &load.kernelSection;
        }
        if (named == nullptr) {
            log_unresolved(debugLevel_, call, load, operation, entry);
            return false;
        }
        request.bar[barIndex] = named->buffer;
        NEURAL_TRACE(debugLevel_, "Bar[%d] has bufIndex %d with value 0x%x", barIndex, bufIndex,
                     named->buffer);
    }
    return true;
}

/// The buffer stays wired until the request is released.
bool CNexoProgramManagerFiske::PrepareStatistics(const sCQelCmdProcedureCall& call,
                                                 _sEngineRequest& request) const {
    const sCQelBufferDescriptor& buffer = call.statsBuffer;
    if (!buffer.present() || buffer.size == 0) return true;
    if (buffer.size < sizeof(sCNexoStats)) return false;
    std::byte* const data = neural::Section(buffer).bytes().data();
    if (!pellum::board.takes(buffer.buffer, buffer.size) ||
        CMMU::Instance()->WireShared(data, buffer.size, 0, __LINE__) != 0) {
        PELLUM_ERROR(debugLevel_, "[Fail] Map StatsBuffer (addr:0x%x, size:0x%x)", buffer.buffer,
                     buffer.size);
        return true; // the call runs without
    }
    request.statsAddress = buffer.buffer;
    request.statsSize = buffer.size;

    constexpr std::uint32_t offset = offsetof(sCNexoStats, dbgEvent);
    const auto capacity = static_cast<std::uint32_t>((buffer.size - sizeof(sCNexoStats)) /
                                                     sizeof(_sCNexoStatsDataDbgEvent::Event));
    sCNexoStats stats = {.version = sCNexoStats::currentVersion,
                         .untouched = 0,
                         .programId = call.programId,
                         .processId = call.processId,
                         .procedureId = call.procedureId,
                         .uuidLow = static_cast<std::uint32_t>(call.uuid),
                         .uuidHigh = static_cast<std::uint32_t>(call.uuid >> 32),
                         .descriptors = 1,
                         .dbgEventOffset = offset,
                         .dbgEventSize = buffer.size - offset,
                         .dbgEvent = {capacity, 0, 0}};
    std::memcpy(&stats.untouched, data + offsetof(sCNexoStats, untouched), sizeof(stats.untouched));
    std::memcpy(data, &stats, sizeof(stats));
    NEURAL_TRACE(debugLevel_, "debug event buffer: offset=%d, size=%d", offset, stats.dbgEventSize);
    request.dbgEventBlock = {data + offset, capacity};
    return true;
}

/// Outputs start as zeros, so that the dump shows what the engine has written.
void CNexoProgramManagerFiske::PrepareDump(const sCQelCmdProcedureCall& call) {
    const CScopedLock guard(lock_);
    dumpedCall_ = call;
    for (const sCQelBufferDescriptor& buffer : buffers_of(call))
        if (buffer.type == neural::output_buffer)
            std::ranges::fill(pellum::HostMemory(buffer.buffer, buffer.size).bytes(), std::byte{});
}

bool CNexoProgramManagerFiske::Dispatch(const _sEngineRequest& request) {
    if (!bypass_) {
        CNexoGraphEngine* const graphs = CNexoGraphEngine::instance;
        return graphs != nullptr && graphs->sendGraphEngineReq(request) == 0;
    }
    if (getProcedureCallType(request.progId, request.procedureId) != ProcedureRecord::tdType) {
        PELLUM_ERROR(debugLevel_, "bypass mode only works for type0\n");
        return false;
    }
    return client_.Request(request, request.procId, request.queuePriority);
}

// --- from the engine -----------------------------------------------------------------------------

/// Gives back what the request holds. The slot goes last: without it the process may end.
void CNexoProgramManagerFiske::Release(const _sEngineRequest& request) {
    if (request.statsSize != 0 &&
        CMMU::Instance()->UnwireShared(pellum::board.pointer_to(request.statsAddress),
                                       request.statsSize, 0, __LINE__) != 0)
        PELLUM_ERROR(debugLevel_, "[Fail] Unmap StatsBuffer (addr:0x%x, size:0x%x)",
                     request.statsAddress, request.statsSize);
    const CScopedLock guard(lock_);
    Process* const process = GetProcInfo(request.procId, request.progId);
    PELLUM_CHECK(ASSERT, process != nullptr && request.id < maxProcTdSection);
    process->pTdPool->Return(request.id);
}

void CNexoProgramManagerFiske::NexoCallBack(const _sEngineRequest& request,
                                            eEngineRequestCallBackEvent event,
                                            const RunningRequests* running) {
    PELLUM_CHECK(PRE, event < eNexoRequestCallBackEvent_max);
    PELLUM_CHECK(PRE, event != eNexoRequestCallBackEvent_reset || running != nullptr);
    CNexoProgramManagerFiske& self = *request.owner;
    const bool done = event == eNexoRequestCallBackEvent_done;
    const bool aborted = event == eNexoRequestCallBackEvent_aborted;
    if (done && self.dump_) {
        const CScopedLock guard(self.lock_);
        // An earlier call's buffers may have gone back to the host.
        if (request.kind == _sEngineRequest::from_host && request.uuid == self.dumpedCall_.uuid)
            CNexoProgramFiske::SaveProcedureCall(self.dumpedCall_);
    }
    if (done) self.info_.reportProcedure(eProcedureEvent_completed);
    if (done || aborted) self.Release(request);

    if (request.kind == _sEngineRequest::with_function) {
        const auto& [function, context, value] = request.completion;
        function(request.progId, request.procId, request.procedureId, request.uuid, event, context,
                 value);
    } else if (CRPCClient* const host = CRPCClient::Instance()) {
        tell_host(*host, request, event, running);
    }
}
