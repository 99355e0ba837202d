// The client's life, its bindings, and what runs on its callers' tasks.

#include "camera/filters/nexo/CNexoClient.h"

#include "camera/common/rpc/CRPCClient.h"
#include "camera/filters/nexo/commands.h"
#include "pellum/make.h"
#include "pellum/mediabus/CDMediaBusManager.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CScopedLock.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTimerPool.h"

// Takes its mutex, semaphores and timer from the pools and starts the bus, but not itself: that
// waits for an endpoint to be bound. A second client stops the firmware.
CNexoClient::CNexoClient(const char* name, CObject* parent, int priority)
    : CFilter(name, parent, priority, 1, 1, 1), mutex_(CResourcePool::Instance()->ObjectAcquire()),
      cmdTimeoutSema(CSemaphorePool::Instance()->ObjectAcquire()),
      answerSema_(CSemaphorePool::Instance()->ObjectAcquire()),
      cmdTimeoutTimer(CTimerPool::Instance()->Acquire()) {
    constexpr std::size_t stack = 4096, bus_commands = 80;
    PELLUM_CHECK(ASSERT, NULL == instance);
    Trace(trace_created);
    PELLUM_CHECK_TEXT(ASSERT, "mutex != (PELLUMMUTEX)0", mutex_ != 0);
    PELLUM_CHECK(ASSERT, cmdTimeoutTimer != NULL);
    PELLUM_CHECK(ASSERT, cmdTimeoutSema != (SEMA)0);
    PELLUM_CHECK(ASSERT, answerSema_ != (SEMA)0);
    // Two signals, as many as the semaphores that are handed to Spawn() below.
    const bool signalAvail =
        CSignalPool::Instance()->Acquire() && CSignalPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, signalAvail == true);
    const SEMA signals[] = {answerSema_, cmdTimeoutSema};
    Spawn(stack, std::size(signals), signals, true);
    Setup();

    pDMBus = pellum::create<CDMediaBusManager>("NULL != pDMBus", "DMBusManager", this, priority,
                                               bus_commands, false, true);
    pDMBus->Start();
    // Published last, so that whoever finds the instance finds it with its task and its bus.
    instance = this;
    PELLUM_MESSAGE(debugLevel_, "%s: Created! (%p)", NameGet(), static_cast<void*>(this));
}

// Endpoints are unbound while the bus and the mutex still exist, since unbinding needs both. The
// mutex goes back to its pool at the very end.
CNexoClient::~CNexoClient() {
    for (unsigned endpointId = 0; endpointId < std::size(inited); ++endpointId)
        if (inited[endpointId]) IpcEndpointUnset(endpointId);
    instance = nullptr;
    delete pDMBus;
    TearDown();
    CTimerPool::Instance()->Return(cmdTimeoutTimer);
    CResourcePool::Instance()->ObjectReturn(mutex_);
}

void CNexoClient::Trace(std::uint32_t point, std::uint32_t a, std::uint32_t b, std::uint32_t c,
                        std::uint32_t d) {
    constexpr std::size_t channel = 9;
    // Does nothing as long as there is no RPC client, so tracing is possible at any time, even
    // from the constructor.
    if (CRPCClient::instance != nullptr)
        CRPCClient::instance->TracePost2Host(channel, point, a, b, c, d);
}

int CNexoClient::Info() const {
    const PellumPrinter print = Outputter();
    const int result = CFilter::Info();
    const auto count = [&](const char* what, const auto& counters) {
        // In the order of the counters' indices: a name in another place would be printed with the
        // wrong count.
        constexpr const char* names[] = {"GetDescription", "LoadProgram", "UnloadProgram",
                                         "CallProc"};
        for (std::size_t cmd = 0; cmd < std::size(names); ++cmd)
            print("  total %s %s = %d\n", what, names[cmd], static_cast<int>(counters[cmd]));
    };
    count("request", requested_);
    count("receive", received_);
    return result;
}

// --- bindings ------------------------------------------------------------------------------------

int CNexoClient::IpcEndpointSet(unsigned endpointId, std::uintptr_t readRingBufferAddr,
                                unsigned readRingBufferLen, std::uintptr_t writeRingBufferAddr,
                                unsigned writeRingBufferLen,
                                std::uintptr_t mappedWriteNotifierRegisterAddr,
                                unsigned writeNotifierValue, unsigned readIrq,
                                std::uintptr_t readAckRegisterAddr, unsigned readAckValue) {
    PELLUM_CHECK(ASSERT, NULL != CDMediaBusManager::Instance());
    PELLUM_CHECK(ASSERT, pDMBus == CDMediaBusManager::Instance());
    // Held for the whole binding. A caller that tests `inited` under the mutex sees an endpoint
    // that is fully bound or not bound at all.
    const CScopedLock guard(mutex_);
    // An endpoint has to be unbound before it can be bound anew; a second binding is refused and
    // leaves the first as it is.
    if (endpointId >= std::size(inited) || inited[endpointId]) return -1;
    const int rc = pDMBus->IpcEndpointSet(endpointId, readRingBufferAddr, readRingBufferLen,
                                          writeRingBufferAddr, writeRingBufferLen,
                                          mappedWriteNotifierRegisterAddr, writeNotifierValue,
                                          readIrq, readAckRegisterAddr, readAckValue);
    // The bus has refused, so there is nothing to undo yet.
    if (rc != 0) return rc;
    if (!Initialize(endpointId)) {
        // By now the bus knows the endpoint, and some of the programs may have their blocks.
        // Unbinding copes with such a half-made state.
        Unbind(endpointId);
        return -1;
    }
    Start();
    inited[endpointId] = true;
    return 0;
}

/// False: the host has no memory for the programs' blocks.
bool CNexoClient::Initialize(unsigned endpointId) {
    pDMBus->RegSAP(endpointId, neural::link::sap, SAPServiceCallBackFunc, this);
    // Stops at the first block that can't be had. The programs after it keep a null address, by
    // which DeInitialize() knows that there is nothing to free.
    return std::ranges::all_of(nexoProgramTbl, [&](ProgramItem& item) {
        SharedMem& it = item.block;
        it.size = sizeof(sNexoProgramBlock);
        return pDMBus->IpcSharedMemoryMalloc(endpointId, it.size, it.index, it.handle,
                                             it.address) == 0;
    });
}

int CNexoClient::IpcEndpointUnset(unsigned endpointId) {
    PELLUM_CHECK(ASSERT, NULL != CDMediaBusManager::Instance());
    PELLUM_CHECK(ASSERT, pDMBus == CDMediaBusManager::Instance());
    const CScopedLock guard(mutex_);
    if (endpointId >= std::size(inited) || !inited[endpointId]) return -1;
    // Set before the wait, so that the client and the bus both know of the unbinding while the
    // last answers come in.
    isUnbinding_ = true;
    pDMBus->UnbindingSet(true);
    // Gives outstanding answers about timeoutMs to arrive, looking once a millisecond. The mutex
    // is held meanwhile, so no new program request gets in to keep the count up. When the time is
    // over the unbinding goes on regardless.
    for (std::uint32_t waited = 0; unanswered_ != 0 && waited < timeoutMs; ++waited)
        pellum::port::sleep(1);
    const int rc = Unbind(endpointId);
    isUnbinding_ = false;
    return rc;
}

// Also undoes a binding that failed half-way. The caller holds the mutex.
int CNexoClient::Unbind(unsigned endpointId) {
    // Stopped, both still serve commands. An answer that comes now would name blocks that are gone.
    pDMBus->Stop();
    Stop();
    // Comes before the bus forgets the endpoint, because the blocks are freed through it.
    DeInitialize(endpointId);
    inited[endpointId] = false;
    const int rc = pDMBus->IpcEndpointUnset(endpointId);
    pDMBus->UnbindingSet(false);
    // The bus runs on without an endpoint, ready for the next binding. The client itself stays
    // stopped until IpcEndpointSet() starts it.
    pDMBus->Start();
    return rc;
}

/// A server that has crashed doesn't read what it is told. Blocks that the bus then can't free go
/// with the endpoint.
void CNexoClient::DeInitialize(unsigned endpointId) {
    pDMBus->UnRegSAP(endpointId, neural::link::sap);
    // With the timer stopped and the counts and queued answers gone, nothing of this binding is
    // left to be mistaken for a part of the next.
    pellum::port::stop_timer(cmdTimeoutTimer);
    unanswered_ = outstanding_ = 0;
    while (answers_.Oldest() != nullptr)
        answers_.DropOldest();

    for (SapInfo& it : sapInfo_)
        if (const SapInfo user = std::exchange(it, {}); user.downCallback != nullptr)
            user.downCallback(user.context);
    for (SharedMem& it : sharedMem_) {
        // A null address marks a free entry.
        if (it.address == nullptr) continue;
        pDMBus->IpcSharedMemoryFree(neural::link::endpoint, it.address, it.index);
        it = {};
    }
    for (ProgramItem& item : nexoProgramTbl) {
        if (item.block.address != nullptr) // a binding may have failed half-way
            pDMBus->IpcSharedMemoryFree(endpointId, item.block.address, item.block.index);
        // Has to come before the item is wiped. A caller that wakes in AskUntilAnswered() then
        // waits for the mutex until the unbinding is over, finds the endpoint unbound and returns
        // -1.
        WakeAll(item, true);
        item = {};
    }
}

// --- on the caller's task ------------------------------------------------------------------------

int CNexoClient::PropertyWrite(std::uint32_t id, std::uint32_t value) {
    return Commands::PropertyWrite.send(*this, Commands::now, id, value);
}

int CNexoClient::PropertyRead(std::uint32_t id, std::uint32_t* value) {
    constexpr std::uint32_t always_zero = 0x6302;
    *value = 0;
    // This one property is answered here, without a command. For the others the zero stored above
    // is what the caller sees if the command doesn't set a value.
    return id == always_zero ? 0 : Commands::PropertyRead.send(*this, Commands::now, id, value);
}

void* CNexoClient::GetIpcSharedBuffer(std::uint64_t size, std::uint32_t& index) {
    // Taken before the test of `inited`, so that no unbinding can come between the test and the
    // command.
    const CScopedLock guard(mutex_);
    SharedMem buffer{.size = size};
    if (!inited[neural::link::endpoint]) return nullptr;
    // The command fills in the local buffer, and a failure shows as a null address. Without a
    // binding `index` stays as the caller had it.
    Commands::GetIpcSharedBuffer.send(*this, Commands::now, &buffer);
    index = buffer.index;
    return buffer.address;
}

int CNexoClient::ReturnIpcSharedBuffer(void* address, std::uint32_t index) {
    const CScopedLock guard(mutex_);
    // Stands unless the command is sent and writes its own result.
    int rc = -1;
    if (inited[neural::link::endpoint]) // or it has gone with the binding
        Commands::ReturnIpcSharedBuffer.send(*this, Commands::now, address, index, &rc);
    return rc;
}

int CNexoClient::RegIpcSapCallBack(std::uint32_t userId, std::uint32_t sapId, Callback callback,
                                   void* context, DownCallback downCallback) {
    const CScopedLock guard(mutex_);
    return Commands::RegIpcSap.send(*this, Commands::now,
                                    {userId, sapId, callback, downCallback, context, true});
}

void CNexoClient::UnRegIpcSapCallBack(void* context) {
    // Waits for an unbinding that is under way, which may be calling a down callback with this
    // very context.
    const CScopedLock guard(mutex_);
    Commands::UnRegIpcSap.send(*this, Commands::now, context);
}

int CNexoClient::GetProgramDescription(std::uint32_t userId, std::uint32_t sapId,
                                       std::uint32_t builtinProgramId,
                                       sNexoProgramDescription* pProgDesc) {
    PELLUM_CHECK(ASSERT, pProgDesc);
    Trace(trace_describe, builtinProgramId, userId, sapId);
    // The request lives on this stack and points at the caller's description. That is sound
    // because AskUntilAnswered() doesn't return while the answer is still pending.
    Request request{userId, sapId, builtinProgramId, pProgDesc};
    const int rc = AskUntilAnswered(Commands::GetProgramDescription.opcode, request);
    Trace(trace_describe + 1, builtinProgramId, userId, sapId);
    return rc;
}

int CNexoClient::LoadProgram(std::uint32_t userId, std::uint32_t sapId,
                             std::uint32_t builtinProgramId, sNexoProgramContext* pCtx) {
    PELLUM_CHECK(ASSERT, pCtx);
    Trace(trace_load, builtinProgramId, userId, sapId);
    Request request{userId, sapId, builtinProgramId, pCtx};
    const int rc = AskUntilAnswered(Commands::LoadProgram.opcode, request);
    Trace(trace_load + 1, builtinProgramId, pCtx->programId, pCtx->processId);
    return rc;
}

/// A semaphore knows one waiter, so each caller brings its own.
int CNexoClient::AskUntilAnswered(std::int32_t opcode, Request& request) {
    request.sema = CSemaphorePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(ASSERT, "nexoProgramTbl[i].sema != (SEMA)0", request.sema != 0);
    // Answers a positive number while the program's answer is still to come; zero or less ends the
    // loop. The -1 set first is what remains if the endpoint is unbound or the request has failed.
    const auto ask = [&] {
        const CScopedLock guard(mutex_);
        // Each round starts afresh, so a pending result from the round before can't keep the loop
        // going after an unbinding.
        request.rc = -1;
        if (inited[neural::link::endpoint] && !request.failed)
            Commands::Command<Request*>{opcode}.send(*this, Commands::now, &request);
        return request.rc;
    };
    while (ask() > 0) {
        // The mutex isn't held during this wait, so that other callers, and an unbinding, can go
        // on. Being woken doesn't say how it ended: the next ask() does.
        if (pellum::port::wait(request.sema, patienceMs) == PELLUM_OK) continue;
        const CScopedLock guard(mutex_);
        // Nobody answered in time. The client is told to let go of the request, which is about to
        // vanish with the caller's stack, and the loop then asks for the result once more.
        Commands::Withdraw.send(*this, Commands::now, &request);
    }
    // A wake-up may have come after the last wait. Left in the semaphore, it would wake the pool's
    // next user too early.
    pellum::port::clear(request.sema);
    CSemaphorePool::Instance()->Return(request.sema);
    return request.rc;
}

int CNexoClient::CallProcedure(std::uint32_t userId, std::uint32_t sapId,
                               std::uint32_t builtinProgramId,
                               sNexoIpcProgramCallParam* pCallPara) {
    PELLUM_CHECK(ASSERT, pCallPara);
    const sNexoIpcProgCallSubPacket& packet = pCallPara->progCallPacket;
    Trace(trace_call, builtinProgramId, userId, packet.frameNbr, packet.frmCtxId);
    Request request{userId, sapId, builtinProgramId, pCallPara};
    // Unlike the requests above, this one gets no semaphore and isn't waited for after the
    // command. The request is gone when this returns, so the handler must not keep a pointer to
    // it.
    const CScopedLock guard(mutex_);
    if (!inited[neural::link::endpoint]) return -1;
    return Commands::CallProcedure.send(*this, Commands::now, &request);
}

// Finds the handler by the command's opcode. The commands carry pointers to variables of the
// waiting callers, and the handlers write the results there.
int CNexoClient::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                              void* arguments) {
    using It = CNexoClient;
    // The size is that of the list: a new command needs an entry here and one more in the number.
    static constexpr camera::Handlers<11> handlers{
        Commands::PropertyWrite.on<&It::CmdPropertyWrite>(),
        Commands::PropertyRead.on<&It::CmdPropertyRead>(),
        Commands::GetIpcSharedBuffer.on<&It::CmdGetIpcSharedBuffer>(),
        Commands::ReturnIpcSharedBuffer.on<&It::CmdReturnIpcSharedBuffer>(),
        Commands::RegIpcSap.on<&It::CmdRegIpcSap>(),
        Commands::GetProgramDescription.on<&It::CmdGetProgramDescription>(),
        Commands::LoadProgram.on<&It::CmdLoadProgram>(),
        Commands::UnloadProgram.on<&It::CmdUnloadProgram>(),
        Commands::CallProcedure.on<&It::CmdCallProcedure>(),
        Commands::Withdraw.on<&It::CmdWithdraw>(),
        Commands::UnRegIpcSap.on<&It::CmdUnRegIpcSap>(),
    };
    if (const auto handler = handlers[opcode]) {
        handler(static_cast<CIOObject*>(this), size, replyCapacity, arguments);
    } else {
        // An unknown opcode is refused through CmdRefuse(); the value returned here is 0 in either
        // case.
        CLogger::Print("Got an unknown Command\n");
        CmdRefuse();
    }
    return 0;
}
