// The commands that concern the firmware as a whole.

#include "arch/mmio.h"
#include "neural/Service/PowerControlService/CPowerControlService.h"
#include "neural/common/Debug/CDebugUtility.h"
#include "neural/common/framework/CRPCClient.h"
#include "neural/common/misc/CTimeProfiler.h"
#include "neural/common/misc/time_code.h"
#include "neural/controller/target/CNEXOController.h"
#include "neural/drivers/registers.h"
#include "neural/nexoEngine/callManager/CNexoCallManagerFiske.h"
#include "neural/nexoEngine/exeLoop/CNexoEngineExeLoopFiske.h"
#include "neural/nexoEngine/progManager/CNexoProgramManagerFiske.h"
#include "neural/server/CNexoServer.h"
#include "pellum/board.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/mediabus/CDMediaBusManager.h"
#include "pellum/objects/CLogger.h"
#include "platform/kedri/registers.h"

#include <cstdio>
#include <utility>

namespace {

// CmdStart writes this after posting its event, CmdPowerDown just before the shutdown; the value
// is the same in both cases.
void write_core_power() { arch::write64(kedri::core_power, 0x10001BFC00000000); }

/// For the tests of a host's driver.
void inject_fault(std::uint32_t kind) {
    constexpr int pause_ms = 10'000;
    if (kind == 1) arch::write32(0, 0); // the first page is never mapped
    // Holds up the thread that handles the command, so its answer is late by the whole pause.
    // Kinds other than 1 and 2 do nothing.
    if (kind == 2) pellum::port::sleep(pause_ms);
}

} // namespace

// Also serves as the common end of several commands below: they fill in their answer first, then
// call this to log the command and report success.
eCQelCmdStatus CNEXOController::CmdNothing() {
    Announce();
    return CQEL_STATUS_SUCCESS;
}

// --- start, stop and sleep ----------------------------------------------------------------------

eCQelCmdStatus CNEXOController::CmdStart() {
    hRpc_->TracePost2Host(0, 1);
    Profiling("CQEL_CMD_START");
    Announce();
    // A start opens the time in which CmdDsidSet is accepted; the next CmdLoadProgram closes it.
    programLoaded_ = false;
    // The status is kept rather than returned at once, so the power write, the trace record and
    // the end of the profile follow even if the event could not be posted.
    const Status status = PostEvent(EVENT_START);
    write_core_power();
    hRpc_->TracePost2Host(0, 2);
    Profiling("START PROCESSED");
    if (CTimeProfiler::instance != nullptr) CTimeProfiler::instance->ProfilingEnd();
    return status;
}

eCQelCmdStatus CNEXOController::CmdStop() {
    Announce();
    // The event is posted only once no work is left; otherwise the state machine never hears of
    // the stop.
    return Quiesce() ? PostEvent(EVENT_STOP) : CQEL_STATUS_FAILURE;
}

eCQelCmdStatus CNEXOController::CmdReset() {
    Announce();
    return PostEvent(EVENT_RESET);
}

eCQelCmdStatus CNEXOController::CmdSuspend() {
    Announce();
    if (!Quiesce()) return CQEL_STATUS_FAILURE;
    // No event is posted for this, so the main state machine stays in the state it was in.
    CEnvironment::instance->Suspend();
    return CQEL_STATUS_SUCCESS;
}

eCQelCmdStatus CNEXOController::CmdPowerDown() {
    Announce();
    write_core_power();
    CEnvironment::instance->Shutdown(); // for good: the host gets no answer
    // Reached only if Shutdown returns, which means that it did not work.
    return CQEL_STATUS_FAILURE;
}

// CmdStop and CmdSuspend both depend on this. True means that the endpoint was idle, the calls are
// flushed and the engine has come to rest. Programs and processes left behind only cause warnings.
bool CNEXOController::Quiesce() {
    eCDMediaBusManagerEndPointCBState state;
    if (pDMBus_->GetEndPointState(0, state) != 0) {
        PELLUM_ERROR(DbgLevelGet(), "pDMBus failed to get its EndPoint status");
        return false;
    }
    if (state != ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE) {
        PELLUM_ERROR(DbgLevelGet(), "Wrong DMBUS EndPoint Status");
        return false;
    }
    // A call that hangs ends with its process, which takes another command.
    constexpr std::int64_t patience_us = 2'000'000;
    std::uint32_t ended;
    bool isFlushed;
    do {
        // Read before the wait, so that the comparison covers all of it. If the flush times out
        // while the count goes from 7 to 9, lists are still ending and another round is granted.
        // If it stays at 7, nothing moves and the loop ends with isFlushed false. There is no
        // limit on the rounds as long as the count changes.
        ended = pNexoExe_->EndedLists();
        isFlushed = pCallManager_->flushRequest(patience_us);
    } while (!isFlushed && pNexoExe_->EndedLists() != ended); // a repeated call takes its time
    // The wait for the engine starts only after a successful flush and has its own patience, on
    // top of the time already spent.
    if (!isFlushed || !pNexoExe_->WaitAllIdle(patience_us)) {
        PELLUM_ERROR(DbgLevelGet(), "Calls are still running");
        return false;
    }

    const int builtIn = pServer_->ProgramCount(); // each has one process
    // The difference is also the condition: 5 programs with 3 built in give a warning about 2,
    // while a difference of 0 prints nothing.
    if (const auto programs = static_cast<int>(pProgManager_->ProgramCount()) - builtIn)
        PELLUM_WARNING(DbgLevelGet(), "%d programs are NOT unloaded!", programs);
    if (const auto processes = static_cast<int>(pProgManager_->ProcessCount()) - builtIn)
        PELLUM_WARNING(DbgLevelGet(), "%d processes are NOT terminated!", processes);
    return true;
}

// --- questions ----------------------------------------------------------------------------------

eCQelCmdStatus CNEXOController::CmdConfigGet() {
    cmd_.configGet.timeStampFrequency = IspTimestampFrequency() * 1'000'000;
    // The answer is written into cmd_ before CmdNothing reports success.
    cmd_.configGet.streams = static_cast<std::uint32_t>(streams_);
    return CmdNothing();
}

eCQelCmdStatus CNEXOController::CmdBuildInfo() {
    sCQelCmdBuildInfo& it = cmd_.buildInfo;
    std::snprintf(it.platform, sizeof(it.platform), "%s", CEnvironment::instance->NameGet());
    it.platform[sizeof(it.platform) - 1] = '\0'; // whatever the host has sent there
    CEnvironment::LinkTime(it.linkTime, sizeof(it.linkTime));
    CEnvironment::Release(it.release, sizeof(it.release));
    CEnvironment::ToolChainName(it.toolChainName, sizeof(it.toolChainName));
    CEnvironment::ToolChainVersion(it.toolChainVersion, sizeof(it.toolChainVersion));
    return CmdNothing();
}

eCQelCmdStatus CNEXOController::CmdMCacheSize() {
    // A constant that takes the place of the word from the host; the hardware is not asked.
    cmd_.word.value = 0x300000;
    return CmdNothing();
}

// --- what is only logged ------------------------------------------------------------------------

eCQelCmdStatus CNEXOController::CmdRunMode() {
    Announce("[%s]  CMD = %#04x [%s] : MODE = 0x%x\n", unsigned{cmd_.runMode.mode});
    return CQEL_STATUS_SUCCESS;
}

eCQelCmdStatus CNEXOController::CmdPlatformInfo() {
    Announce();
    Print(" PlatForm ID = %#08x, rev %04x\n", cmd_.platformInfo.platformId,
          cmd_.platformInfo.revision);
    return CQEL_STATUS_SUCCESS;
}

eCQelCmdStatus CNEXOController::CmdDevicePower() {
    Announce("[%s]  CMD = %#04x [%s] : Device Power=0x%x\n", cmd_.word.value);
    return CQEL_STATUS_SUCCESS;
}

// Nothing is looked up: the value stays as the host sent it. CmdPropertyWrite calls this for its
// log line.
eCQelCmdStatus CNEXOController::CmdPropertyRead() {
    Announce("[%s]  CMD = %#04x [%s] : property = 0x%x value = 0x%x\n", cmd_.property.property,
             cmd_.property.value);
    return CQEL_STATUS_SUCCESS;
}

// --- settings -----------------------------------------------------------------------------------

eCQelCmdStatus CNEXOController::CmdPrintEnable() {
    // One word is both question and answer, so the wanted setting must be taken out before the old
    // one is written over it.
    const std::uint32_t wanted = cmd_.word.value;
    cmd_.word.value = printEnable_;
    printEnable_ = printEnable_ || wanted != 0; // switching it off is the last line
    Announce("[%s] CMD = %#04x [%s] %d\n", wanted);
    printEnable_ = wanted != 0;
    return CQEL_STATUS_SUCCESS;
}

eCQelCmdStatus CNEXOController::CmdTimeProfile() {
    CTimeProfiler* const profiler = CTimeProfiler::instance;
    if (profiler == nullptr) return CmdNothing();
    // Every command but the start ends the measurement. A request to show the figures therefore
    // ends it first and then prints them.
    if (current_.id == CQEL_CMD_TIMEPROFILE_START)
        profiler->ProfilingBegin();
    else
        profiler->ProfilingEnd();
    if (current_.id == CQEL_CMD_TIMEPROFILE_SHOW) profiler->Show();
    return CmdNothing();
}

eCQelCmdStatus CNEXOController::CmdPmuBase() {
    constexpr std::size_t size = neural::reg::power::domains * neural::reg::power::stride;
    const std::uint32_t base = cmd_.word.value;
    Announce();
    Print("PMU base is 0x%x\n", base);
    std::uintptr_t registers = 0; // the service ignores a null address
    if (base != 0) {
        // The base comes from the host. The firmware's own memory must not be mapped as a device,
        // and the base has to be a multiple of 4, the width of a register: one that ends in 2 is
        // refused.
        const bool is_own_memory = base < kedri::ram_size || pellum::board.keeps(base, size);
        if (is_own_memory || base % sizeof(std::uint32_t) != 0) return CQEL_STATUS_FAILURE;
        registers = CMMU::MapDevice(base, size);
        if (registers == 0) return CQEL_STATUS_FAILURE;
    }
    pNexoExe_->powerUpNexo(); // domains that are off look like empty memory
    // The registers can be probed only while the engine has power. A base of 0 skips the probe,
    // since nothing was mapped for it.
    const bool is_usable = registers == 0 || pPowerControlService_->AreRegisters(registers);
    if (is_usable) pPowerControlService_->SetPMUBaseAddress(registers);
    // Undoes the power up on both outcomes, which is why the verdict is kept in is_usable and
    // returned only after this.
    pNexoExe_->powerDownNexo();
    return is_usable ? CQEL_STATUS_SUCCESS : CQEL_STATUS_FAILURE;
}

eCQelCmdStatus CNEXOController::CmdRpcCheck() {
    Announce();
    Print("RPC Id is 0x%x\n", cmd_.word.value);
    Reply(CQEL_STATUS_SUCCESS); // a host that waits for this serves no files
    // The answer has gone out by now, so the outcome of the test cannot show in the status.
    CDebugUtilityRPCTest();
    return CQEL_STATUS_SUCCESS;
}

eCQelCmdStatus CNEXOController::CmdRpcEnable() {
    hRpc_->EnableMaskSet(cmd_.word.value);
    Announce("[%s] CMD = %#04x [%s] [0x%llx]\n", static_cast<unsigned long long>(cmd_.word.value));
    return CQEL_STATUS_SUCCESS;
}

eCQelCmdStatus CNEXOController::CmdTraceEnable() {
    Announce("[%s] CMD = %#04x [%s] flags 0x%x \n", cmd_.word.value);
    hRpc_->PropertyWrite(neural::property::trace_classes, cmd_.word.value);
    return CQEL_STATUS_SUCCESS;
}

eCQelCmdStatus CNEXOController::CmdDsidSet() {
    Announce("[%s] CMD = %#04x [%s], dsid=%d\n", cmd_.word.value);
    // A load that failed since the last start closes the way too, because the flag is set before
    // its outcome is known.
    if (programLoaded_) return CQEL_STATUS_FAILURE;
    pNexoExe_->updateDSID(cmd_.word.value);
    return CQEL_STATUS_SUCCESS;
}

eCQelCmdStatus CNEXOController::CmdPropertyWrite() {
    // The fields are copied out; header and unused are named only because the binding must name
    // every member.
    const auto [header, unused, property, value] = cmd_.property;
    CmdPropertyRead();
    // Bits 8 to 15 choose the receiver: 0x1203 gives 0x1200 and goes to the program manager,
    // 0x1104 to the call manager, 0x0003 to propertyWrite. Higher bits do not affect the choice,
    // but the receiver gets the whole number.
    switch (property & 0xFF00) {
    case 0x1000:
    case 0x1200:
        pProgManager_->propertyWrite(property, value);
        return CQEL_STATUS_SUCCESS;
    case 0x1100:
        pCallManager_->propertyWrite(property, value);
        return CQEL_STATUS_SUCCESS;
    default:
        return propertyWrite(property, value);
    }
}

// Takes the properties that belong to neither manager. An unknown one is logged and still reported
// as a success, so the host cannot tell from the status.
eCQelCmdStatus CNEXOController::propertyWrite(std::uint32_t property, std::uint32_t value) {
    switch (property) {
    case neural::property::print_server_programs:
        pServer_->ProgramInfo();
        break;
    case neural::property::dummy_program_commands:
        dummyProgramCommands_ = value != 0;
        break;
    case neural::property::inject_fault:
        inject_fault(value);
        break;
    case neural::property::engine_power:
        // Any value but 0 powers the engine up.
        value != 0 ? pNexoExe_->powerUpNexo() : pNexoExe_->powerDownNexo();
        break;
    case neural::property::trace_flush_time:
    case neural::property::trace_flag:
        hRpc_->PropertyWrite(property, value);
        break;
    default:
        PELLUM_ERROR(DbgLevelGet(), "Unknown property");
    }
    return CQEL_STATUS_SUCCESS;
}
