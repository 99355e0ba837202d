#include "neural/nexoEngine/progManager/CNexoProgramManagerFiske.h"

#include "arch/round_up.h"
#include "arch/tag.h"
#include "kernel/memory/cache.h"
#include "kernel/sync/wait.h"
#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/nexoEngine/exeLoop/CNexoEngineExeLoopFiske.h"
#include "neural/nexoEngine/exeLoop/CNexoGraphEngine.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CScopedLock.h"

using neural::no_id;

CNexoProgramManagerFiske* CNexoProgramManagerFiske::instance = nullptr;

namespace {
constexpr std::uint32_t process_tag = arch::tag("PROC");
constexpr std::size_t td_alignment = 1024;
constexpr std::int64_t poll_us = 2000;
} // namespace

CNexoProgramManagerFiske::CNexoProgramManagerFiske(std::uint32_t tag, std::uint32_t depth,
                                                   int priority)
    : CWorkTask(tag, depth, priority),
      client_("this", nullptr, maxProc, neural::reg::tm::queues, NexoCallBack) {
    PELLUM_CHECK_TEXT(ASSERT, "__null == instance", instance == nullptr);
    for (Program& program : progList)
        program.pProgram = neural::make<CNexoProgramFiske>("pProgram", "prog", nullptr);
    instance = this;
}

CNexoProgramManagerFiske::~CNexoProgramManagerFiske() {
    for (std::uint32_t id = 0; id < maxProc; ++id)
        if (processList[id].state == eProcessState_running)
            TerminateProcess(processList[id].progId, id);
    for (std::uint32_t id = 0; id < maxProg; ++id)
        DeleteProgram(id);
    instance = nullptr;
}

void CNexoProgramManagerFiske::msgHandler(const _sMessage& message, std::uint32_t) {
    if (message.id == 0) NEURAL_TRACE(debugLevel_, "Received a Load Program request");
}

// --- programs ------------------------------------------------------------------------------------

CNexoProgramFiske* CNexoProgramManagerFiske::Loaded(std::uint32_t programId) const {
    const bool used = programId < maxProg && progList[programId].used;
    return used ? progList[programId].pProgram.get() : nullptr;
}

std::uint32_t CNexoProgramManagerFiske::AddProgram(const sCQelCmdProgramLoad& load,
                                                   ProgramSource source) {
    if (!CNexoProgramFiske::verifyProgramSection(load, source)) return no_id;
    const CScopedLock guard(lock_);
    if (dump_) CNexoProgramFiske::SaveProgram(load, source);
    const std::size_t id = programIds_.Get();
    if (id == CIndexPool::invalidIndex) return no_id;

    CNexoProgramFiske& program = *progList[id].pProgram;
    program.DbgLevelSet(debugLevel_);
    program.enableFullEvent(dbgEventMode_ != NETWORK_PRINT_NOTHING &&
                            dbgEventMode_ != NETWORK_PERF_PROFILING);
    program.enableTDReadOnly(tdReadOnly_);
    if (!program.SetProgram(load, tdDebug_) || (verify_ && !program.verifyProgram())) {
        program.UnSetProgram();
        programIds_.Return(id);
        return no_id;
    }
    progList[id].used = true;
    info_.printCommandInfo(load, debugLevel_);
    info_.reportProcedure(eProgramEvent_loaded);
    return static_cast<std::uint32_t>(id);
}

int CNexoProgramManagerFiske::DeleteProgram(std::uint32_t programId) {
    const CScopedLock guard(lock_);
    CNexoProgramFiske* const program = Loaded(programId);
    if (program == nullptr || progList[programId].processes != 0) return -1;
    info_.printInfo(program->load());
    progList[programId].used = false;
    program->UnSetProgram();
    info_.reportProcedure(eProgramEvent_unloaded);
    return programIds_.Return(programId);
}

std::optional<std::uint32_t>
CNexoProgramManagerFiske::getProcedureCallType(std::uint32_t programId, std::uint32_t procedureId) {
    const CScopedLock guard(lock_);
    const CNexoProgramFiske* const program = Loaded(programId);
    return program != nullptr ? program->getProcedureCallType(procedureId) : std::nullopt;
}

std::uint32_t CNexoProgramManagerFiske::statsBufferSizeGet(std::uint32_t programId,
                                                           std::uint32_t events) {
    const CScopedLock guard(lock_);
    const CNexoProgramFiske* const program = Loaded(programId);
    if (program == nullptr) {
        PELLUM_MESSAGE(debugLevel_,
                       programId >= maxProg
                           ? "The program ID is out of range: progId=%d"
                           : "The program ID passed from driver is not used: progId=%d",
                       programId);
        return 0;
    }
    if (events == program->unknownCount) events = program->getTotalDbgEvent();
    if (events == program->unknownCount) PELLUM_ERROR(debugLevel_, "totDbgEvent is invalid\n");
    const std::uint64_t size = sCNexoStats::sizeFor(events);
    return size <= UINT32_MAX ? static_cast<std::uint32_t>(size) : 0;
}

std::uint32_t CNexoProgramManagerFiske::ProgramCount() {
    const CScopedLock guard(lock_);
    return static_cast<std::uint32_t>(programIds_.Outstanding());
}

// --- processes -----------------------------------------------------------------------------------

std::uint32_t CNexoProgramManagerFiske::CreateProcess(std::uint32_t programId,
                                                      const sCQelCmdHeader* command) {
    const CScopedLock guard(lock_);
    const CNexoProgramFiske* const program = Loaded(programId);
    if (program == nullptr) return no_id;
    if (processIds_.Outstanding() == maxProc) {
        PELLUM_ERROR(debugLevel_, "Create Process failed to allocate from pool");
        return no_id;
    }
    Process process{eProcessState_running, programId,
                    std::unique_ptr<CIndexPool>(new (std::nothrow) CIndexPool(maxProcTdSection))};
    if (!process.pTdPool || !CopyFirstTDs(*program, process)) return no_id;

    const std::size_t id = processIds_.Get();
    processList[id] = std::move(process);
    ++progList[programId].processes;
    info_.reportProcedure(eProcessEvent_created);
    if (command != nullptr) info_.printCommandInfo(*command, debugLevel_);
    return static_cast<std::uint32_t>(id);
}

bool CNexoProgramManagerFiske::CopyFirstTDs(const CNexoProgramFiske& program, Process& process) {
    const std::span operations = program.operations();
    std::size_t largest = 0;
    for (const auto& operation : operations) {
        if (operation.nexo.firstTd >= program.tds().size()) return false;
        largest = std::max<std::size_t>(largest, program.tds()[operation.nexo.firstTd].size);
    }
    if (largest == 0) return false;
    const std::size_t stride = arch::round_up(largest, td_alignment);
    const std::size_t size = operations.size() * stride * maxProcTdSection + td_alignment;
    process.block = CSharedMemory::Malloc(size, process_tag);
    if (process.block == nullptr) return false;

    std::byte* copy = arch::round_up(static_cast<std::byte*>(process.block), td_alignment);
    process.tdBase = pellum::board.address_of(copy);
    process.slotSize = static_cast<std::uint32_t>(stride);
    for (std::uint32_t slot = 0; slot < maxProcTdSection; ++slot) {
        for (const auto& operation : operations) {
            const std::span td = program.bytes(program.tds()[operation.nexo.firstTd]);
            std::memcpy(copy, td.data(), td.size());
            copy += stride;
        }
    }
    KOR_cache_clean_invalidate(process.block, size);
    return true;
}

int CNexoProgramManagerFiske::TerminateProcess(std::uint32_t programId, std::uint32_t processId) {
    const CScopedLock guard(lock_);
    Process* const process = GetProcInfo(processId, programId);
    if (process == nullptr || process->state != eProcessState_running) return -1;
    process->state = eProcessState_terminating;
    while (process->pTdPool->Outstanding() != 0) {
        // The calls' ends need the lock to give their slots back.
        pellum::port::unlock(lock_);
        AbortCalls(programId, processId);
        KOR_scheduler_pause(poll_us);
        pellum::port::lock(lock_);
    }
    CSharedMemory::Free(process->block);
    *process = {};
    --progList[programId].processes;
    processIds_.Return(processId);
    info_.reportProcedure(eProcessEvent_terminated);
    return 0;
}

void CNexoProgramManagerFiske::WaitForCalls(std::uint32_t programId, std::uint32_t processId) {
    const auto has_calls = [&] {
        const CScopedLock guard(lock_);
        const Process* const process = GetProcInfo(processId, programId);
        return process != nullptr && process->pTdPool->Outstanding() != 0;
    };
    while (has_calls())
        KOR_scheduler_pause(poll_us);
}

/// Without a graph engine, whatever is under way has gone to the execution loop.
void CNexoProgramManagerFiske::AbortCalls(std::uint32_t programId, std::uint32_t processId) {
    CNexoGraphEngine* const graphs = CNexoGraphEngine::instance;
    if (bypass_ || graphs == nullptr)
        client_.RequestAbort(processId);
    else
        graphs->sendGraphEngineAbort(programId, processId,
                                     getProcedureCallType(programId, 0).value_or(0));
}

CNexoProgramManagerFiske::Process* CNexoProgramManagerFiske::GetProcInfo(std::uint32_t processId,
                                                                         std::uint32_t programId) {
    const CScopedLock guard(lock_);
    if (processId >= maxProc || processList[processId].state == eProcessState_Idle) return nullptr;
    Process& process = processList[processId];
    if (process.progId == programId) return &process;
    PELLUM_ERROR(debugLevel_, "processList[%d].progId %d vs. %d", processId, process.progId,
                 programId);
    PELLUM_ERROR(debugLevel_, "Rsvd Inconsistent programId in NEXO request.");
    return nullptr;
}

std::uint32_t CNexoProgramManagerFiske::ProcessCount() {
    const CScopedLock guard(lock_);
    return static_cast<std::uint32_t>(processIds_.Outstanding());
}

// --- properties ----------------------------------------------------------------------------------

void CNexoProgramManagerFiske::propertyWrite(std::uint32_t id, std::uint32_t value) {
    using Loop = CNexoEngineExeLoopFiske;
    const CScopedLock guard(lock_);
    const auto byte = static_cast<std::uint8_t>(value);
    switch (id) {
    case debug_level:
        debugLevel_ = static_cast<int>(value);
        break;
    case debug_event_mode:
        dbgEventMode_ = value;
        break;
    case debug_event_print:
        Loop::dbgEventPrintOn = value != 0;
        break;
    case dump:
        dump_ = value & 1;
        dumpedCall_ = {}; // its buffers may be gone
        break;
    case td_read_only:
        tdReadOnly_ = value & 1;
        break;
    case info_print:
        return info_.print(value);
    case verification:
        verify_ = value != 0;
        break;
    case td_debug:
        tdDebug_ = value != 0;
        break;
    case bypass:
        bypass_ = value & 1;
        break;
    case abort_mode:
        return Loop::setAbortMode(byte);
    case reset_mode:
        return Loop::setResetMode(byte);
    case task_switch_display:
        return Loop::setTaskSwitchEventDisp(byte);
    default:
        PELLUM_ERROR(debugLevel_, "Unknown property");
    }
}
