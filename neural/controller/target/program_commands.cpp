// The commands for programs, their processes, and calls.

#include "neural/common/framework/CRPCClient.h"
#include "neural/controller/target/CNEXOController.h"
#include "neural/nexoEngine/callManager/CNexoCallManagerFiske.h"
#include "neural/nexoEngine/progManager/CNexoProgramManagerFiske.h"
#include "neural/server/CNexoServer.h"

using neural::no_id;

namespace {

// The host's trace has a record when a command arrives, and one with the next id when it is done.
constexpr std::size_t command_class = 1;
// Steps of two leave room for the second record: a load posts 0 and then 1, a call 8 and then 9.
enum TracePoint : std::uint32_t {
    trace_load = 0,
    trace_unload = 2,
    trace_create = 4,
    trace_terminate = 6,
    trace_call = 8,
};

constexpr eCQelCmdStatus status_of(bool succeeded) {
    return succeeded ? CQEL_STATUS_SUCCESS : CQEL_STATUS_FAILURE;
}

} // namespace

eCQelCmdStatus CNEXOController::CmdResourceInfo() {
    // The whole structure is assigned anew, so the header that came with the command has to be
    // carried over; a field left out of the list would become zero.
    sCQelCmdResourceInfo& it = cmd_.resourceInfo;
    // The manager has 16 more programs and processes, for the camera's networks.
    it = {.header = it.header,
          .maxProgram = 240,
          .maxProcess = 496,
          .maxCallPerProcess = 32,
          .maxRequestPerPriority = 32,
          .maxProcPerProg = maxProcPerProgram};
    Announce();
    Print("resource_info_get: maxProgram=%d, maxProcess=%d, maxProcPerProg=%d, "
          "maxCallPerProcess=%d, maxRequestPerPriority=%d\n",
          it.maxProgram, it.maxProcess, it.maxProcPerProg, it.maxCallPerProcess,
          it.maxRequestPerPriority);
    return CQEL_STATUS_SUCCESS;
}

eCQelCmdStatus CNEXOController::CmdStatsBufferSize() {
    constexpr std::uint32_t programs_own_count = 0xFFFFFFFF;
    sCQelCmdStatsBufferSize& it = cmd_.statsBufferSize;
    // The length of the input tells the two forms of this command apart; any length but these two
    // is refused below.
    const bool is_long = current_.insize == sizeof(it);
    Announce();
    if (!is_long && current_.insize != sizeof(sCQelCmdStatsBufferSizeV0)) {
        Print("Invalid command size CQEL_CMD_STATS_BUFFER_SIZE_GET %zu",
              std::size_t{current_.insize});
        return CQEL_STATUS_FAILURE;
    }
    // The answer is written over the question, so the host must leave at least as much room as it
    // sent.
    if (current_.outsize < current_.insize) return CQEL_STATUS_FAILURE;
    // The host did not send these three with the short form. Clearing flags also makes valid
    // false, so the program's own count is used.
    if (!is_long) it.logEvents = it.dbgEvents = it.flags = 0;

    const bool valid = (it.flags & it.countsValid) != 0;
    // With the flag set and dbgEvents at 5, the manager is asked for 5; with the flag clear it
    // gets 0xFFFFFFFF, whatever dbgEvents holds.
    it.size = pProgManager_->statsBufferSizeGet(
        it.programId, valid ? static_cast<std::uint32_t>(it.dbgEvents) : programs_own_count);
    Print("stats_buffer_size[%d]: %d validCount %d logEvents %llu dbgEvents %llu\n", it.programId,
          it.size, valid, static_cast<unsigned long long>(it.logEvents),
          static_cast<unsigned long long>(it.dbgEvents));
    // A size of 0 is how a failure shows; the host then gets the failure status too.
    return status_of(it.size != 0);
}

eCQelCmdStatus CNEXOController::CmdLoadProgram() {
    sCQelCmdProgramLoad& it = cmd_.programLoad;
    hRpc_->TracePost2Host(command_class, trace_load, it.programId);
    Announce("[%s]  CMD = %#04x [%s] : MODE = 0x%x\n", it.programId);
    Print("kernel buf = 0x%x, size=0x%x\n", it.kernelSection.buffer, it.kernelSection.size);
    Print("TD buf     = 0x%x, size=0x%x\n", it.tdSection.buffer, it.tdSection.size);
    // Set before the outcome is known, so a failed load counts as well. From here on CmdDsidSet
    // refuses, until CmdStart clears the flag.
    programLoaded_ = true;
    // The id from the host is overwritten with the new one, and with no_id if the load fails. The
    // second trace record therefore carries the result, while the first has what the host sent.
    it.programId = pProgManager_->AddProgram(it);
    hRpc_->TracePost2Host(command_class, trace_load + 1, it.programId);
    if (it.programId == no_id) Print("program Id is invalid, load_program failed\n");
    return status_of(it.programId != no_id);
}

eCQelCmdStatus CNEXOController::CmdUnloadProgram() {
    const std::uint32_t program = cmd_.word.value;
    hRpc_->TracePost2Host(command_class, trace_unload, program);
    Announce("[%s] CMD = %#04x [%s] : ProgramId = %d\n", program);
    // The programs of the server are not the host's to unload. This refusal leaves no second trace
    // record, but a failed delete below does.
    if (pServer_->HasProgram(program)) return CQEL_STATUS_FAILURE;
    // A host may clean up after a failed load with the id that it got.
    const bool done = program == no_id || pProgManager_->DeleteProgram(program) == 0;
    hRpc_->TracePost2Host(command_class, trace_unload + 1, program);
    return status_of(done);
}

eCQelCmdStatus CNEXOController::CmdCreateProcess() {
    sCQelCmdProcess& it = cmd_.process;
    hRpc_->TracePost2Host(command_class, trace_create, it.programId);
    Announce("[%s]  CMD = %#04x [%s] : ProgramId = %d\n", it.programId);
    const std::uint32_t process = pProgManager_->CreateProcess(it.programId, &it.header);
    // On failure processId keeps what the host sent, and the trace has the arrival without its
    // second record.
    if (process == no_id) {
        Print("create_process failed\n");
        return CQEL_STATUS_FAILURE;
    }
    it.processId = process;
    hRpc_->TracePost2Host(command_class, trace_create + 1, it.programId, process);
    return CQEL_STATUS_SUCCESS;
}

eCQelCmdStatus CNEXOController::CmdTerminateProcess() {
    // This is a copy, so the ids do not depend on cmd_ during the wait below.
    const auto [header, program, process] = cmd_.process;
    hRpc_->TracePost2Host(command_class, trace_terminate, program, process);
    Announce("[%s]  CMD = %#04x [%s] : ProgramId = %d Process = %d \n", program, process);
    // Processes of the server are protected in the same way as its programs are in
    // CmdUnloadProgram.
    if (program == no_id || pServer_->HasProcess(process)) return CQEL_STATUS_FAILURE;
    // A repeated call may hang until its process ends. Those behind it then end as aborted.
    constexpr std::int64_t patience_us = 1'000'000;
    // The result is ignored on purpose of the wait: after at most the given patience the process
    // is terminated, whether or not the calls were flushed. Quiesce, in contrast, gives up when
    // its flush fails.
    pCallManager_->flushRequest(patience_us);
    const bool done = pProgManager_->TerminateProcess(program, process) == 0;
    hRpc_->TracePost2Host(command_class, trace_terminate + 1, program, process);
    return status_of(done);
}

eCQelCmdStatus CNEXOController::CmdProcedureCall() {
    // The two before these are the camera's.
    constexpr std::uint32_t most_urgent = 2, least_urgent = 7;
    const sCQelCmdProcedureCall& it = cmd_.procedureCall;
    // The trace takes 32 bits at a time. A uuid of 0x0000000500000007 is posted as 5 and then 7;
    // the second record repeats only the 7.
    const auto low = static_cast<std::uint32_t>(it.uuid);
    hRpc_->TracePost2Host(command_class, trace_call, it.programId, it.processId,
                          static_cast<std::uint32_t>(it.uuid >> 32), low);
    Announce("[%s]  CMD = %#04x [%s] : ProgramId = %d ProcessId = %d, Procedure = %d\n",
             it.programId, it.processId, it.procedureId);
    Print("\tBufs = %d Priority = %d uuid = %llx\n", it.nbfOfbuffers, it.priority,
          static_cast<unsigned long long>(it.uuid));
    // Counts the whole entries that fit behind the fixed part of the command. If, say, 70 bytes
    // are left and an entry takes 16, held is 4.
    const std::size_t held =
        (current_.buffer.size() - offsetof(sCQelCmdProcedureCall, buffers)) / sizeof(it.buffers[0]);
    // The count comes from the host, so it is checked against the format's limit and the bytes at
    // hand before the loop below or SendCall reads an entry.
    if (it.nbfOfbuffers > it.bufferMax || it.nbfOfbuffers > held) return CQEL_STATUS_FAILURE;
    for (long n = 0; printEnable_ && n < it.nbfOfbuffers; ++n)
        Print("buf[%ld]=0x%x, size=0x%x, type=%d\n", n, it.buffers[n].buffer, it.buffers[n].size,
              it.buffers[n].type);
    // 1 is refused, 2 and 7 pass, 8 is refused. The test follows the printing, so a refused call
    // still shows its buffers in the log.
    if (it.priority < most_urgent || it.priority > least_urgent) return CQEL_STATUS_FAILURE;

    // A call that the manager does not take leaves only its arrival in the trace.
    if (pCallManager_->SendCall(it) != 0) return CQEL_STATUS_FAILURE;
    hRpc_->TracePost2Host(command_class, trace_call + 1, it.programId, it.processId, low);
    return CQEL_STATUS_SUCCESS;
}
