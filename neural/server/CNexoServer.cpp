/*
 * Sets the server up and takes it down, and answers the controller's questions about it.
 * ProgramSetup() packs its request into a command, which comes out again in CmdProcessor(). The
 * questions about programs and processes are answered from the table of slots, where an entry
 * counts only while it is valid. The single instance is published at the end of construction and
 * withdrawn at the end of destruction.
 */
#include "neural/server/CNexoServer.h"

#include "neural/common/framework/CRPCClient.h"
#include "pellum/mediabus/CDMediaBusManager.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

CNexoServer* CNexoServer::instance = nullptr;

CNexoServer::CNexoServer(const char* name, CObject* parent, int priority)
    : CFilter(name, parent, priority, 1, 1, 1) {
    constexpr std::size_t stack = 4096;
    PELLUM_CHECK(ASSERT, NULL == instance);
    Trace(trace_life);
    Spawn(stack, 1, &news_, true);
    Setup();
    instance = this;
}

CNexoServer::~CNexoServer() {
    Trace(trace_life + 1);
    // The order matters. The bus holds a pointer to this object, so it must stop calling first;
    // then the task stops, and only then can the programs it works with be released.
    if (sapRegistered_)
        CDMediaBusManager::Instance()->UnRegSAP(neural::link::endpoint, neural::link::sap);
    Stop();
    for (std::uint32_t slot = 0; slot < maxProgramServerSupported; ++slot)
        ProgramRelease(slot);
    TearDown();
    instance = nullptr;
}

void CNexoServer::Trace(std::uint32_t point, std::uint32_t word) {
    constexpr std::size_t server_class = 3;
    // Without a client the trace point is dropped, so tracing may be called at any time in the
    // server's life.
    if (CRPCClient* const host = CRPCClient::Instance())
        host->TracePost2Host(server_class, point, word);
}

void CNexoServer::RegSapService() {
    CDMediaBusManager* const bus = CDMediaBusManager::Instance();
    PELLUM_CHECK(ASSERT, bus != nullptr && !sapRegistered_);
    // RegSAP answers 0 for success. After a failure the flag stays false, so another attempt
    // passes the check above and the destructor has nothing to unregister.
    sapRegistered_ =
        bus->RegSAP(neural::link::endpoint, neural::link::sap, SAPServiceCallBackFunc, this) == 0;
}

int CNexoServer::ProgramSetup() {
    const std::uint32_t nothing = 0;
    sCIOObjectCmd cmd = CmdBuild(programSetup, &nothing, sizeof(nothing));
    // Waits without a limit for the command to be done, so the server's own task must not call
    // this.
    return Cmd(&cmd, PELLUM_FOR_EVER);
}

int CNexoServer::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) {
    std::uint32_t id = 0;
    // Copies four bytes at most and fewer if fewer came; the id is 0 where bytes are missing.
    std::memcpy(&id, arguments, std::min(size, sizeof(id)));
    // Property commands leave only a line in the log.
    if (opcode == propertyWrite || opcode == propertyRead) {
        CLogger::Print("CNexoServer Property Operation(%s): id %d \n",
                       opcode == propertyWrite ? "W" : "R", id);
    } else if (opcode == programSetup) {
        // Setup happens once. A repeated command is refused, which ProgramSetup() returns as -1.
        programSetupDone_ ? CmdRefuse() : CmdProgramSetup();
    } else {
        CLogger::Print("Got an unknown Command\n");
        CmdRefuse();
    }
    return 0;
}

bool CNexoServer::HasProgram(std::uint32_t programId) const {
    // Unused slots hold no_id, so without the test of valid a search for no_id would find one.
    return std::ranges::any_of(
        progProcInfo, [&](const ProgProcInfo& it) { return it.valid && it.progId == programId; });
}

bool CNexoServer::HasProcess(std::uint32_t processId) const {
    return std::ranges::any_of(
        progProcInfo, [&](const ProgProcInfo& it) { return it.valid && it.procId == processId; });
}

void CNexoServer::ProgramInfo() const {
    // The table and the list of names share the slot number, so their orders must agree.
    for (std::uint32_t slot = 0; slot < maxProgramServerSupported; ++slot)
        if (progProcInfo[slot].valid)
            CLogger::Print("net: %16s, compiler %12s\n", neural::link::slots[slot].name, "n/a");
}

int CNexoServer::Info() const {
    namespace link = neural::link;
    const PellumPrinter print = Outputter();
    // The base class prints its part first, and its result is returned unchanged.
    const int result = CFilter::Info();
    // The counters have 64 bits and are narrowed to match %d; very large counts would show
    // wrongly, but only in this output.
    print("  total request GetDescription = %d\n", static_cast<int>(served_[link::describe]));
    print("  total request LoadProgram = %d\n", static_cast<int>(served_[link::load]));
    print("  total request UnloadProgram = %d\n", static_cast<int>(served_[link::unload]));
    print("  total request CallProc = %d\n", static_cast<int>(served_[link::call]));
    print("  total process CallProc = %d\n", static_cast<int>(completed_));
    return result;
}
