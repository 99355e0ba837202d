/*
 * Builds the firmware's services in the order of their dependencies, takes them down again, and
 * passes power requests, pipe signals and resumes on to them. The constructor creates the main
 * state machine, then the streams and the task, then the services, some of which are handed plain
 * pointers to earlier ones. Power requests become events of the main machine, while a stream's
 * semaphore leads back to its pipe and message. Printing and the command log are shared with the
 * code that serves commands.
 */
#include "neural/controller/target/CNEXOController.h"

#include "arch/tag.h"
#include "neural/Service/PowerControlService/CPowerControlService.h"
#include "neural/common/Debug/CDebugUtility.h"
#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/common/framework/CRPCClient.h"
#include "neural/common/misc/CTimeProfiler.h"
#include "neural/common/misc/time_code.h"
#include "neural/nexoEngine/callManager/CNexoCallManagerFiske.h"
#include "neural/nexoEngine/common/CNexoHWState.h"
#include "neural/nexoEngine/exeLoop/CNexoEngineExeLoopFiske.h"
#include "neural/nexoEngine/progManager/CNexoProgramManagerFiske.h"
#include "neural/server/CNexoServer.h"
#include "neural/softwareEngine/CNexoSwEngineMaster.h"
#include "neural/ssi/src/rtxc/system.h"
#include "pellum/lending/CBufferPoolDynamicManagerSynch.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"
#include "pellum/mediabus/CDMediaBusManager.h"
#include "pellum/objects/CLogger.h"

namespace {
constexpr std::uint32_t command_block_tag = arch::tag("CCMD");
constexpr std::uint32_t program_manager_tag = arch::tag("Prgm");
} // namespace

CNEXOController::CNEXOController(const char* name, CObject* parent, int priority, std::size_t stack,
                                 const Channels& channels, bool describeEmptySlots,
                                 std::size_t streams)
    : CController(name, parent, priority, true, channels.io.manager, channels.io.index, nullptr, 0),
      priority_(priority), bufH2T_(channels.bufH2T), bufT2H_(channels.bufT2H),
      describeEmptySlots_(describeEmptySlots),
      commandBlock_(CSharedMemory::Malloc(sizeof(uCQelCmd), command_block_tag)), streams_(streams),
      chDescr_(neural::make_array<Stream>("chDescr != 0", streams)) {
    // suspendWrapper gets `this` back as a void pointer and casts it to this same class.
    CEnvironment::instance->suspendHook = suspendWrapper;
    CEnvironment::instance->suspendArgument = this;
    fsm_ = MainMachineCreate();
    PELLUM_CHECK(ASSERT, fsm_ != 0);
    StreamsCreate(stack);
    ServicesCreate(channels.ioT2H);
}

void CNEXOController::StreamsCreate(std::size_t stack) {
    constexpr int depth = 10;
    const auto signalArray = neural::make_array<SEMA>("signalArray != 0", streams_);
    for (std::size_t i = 0; i < streams_; ++i) {
        Stream& stream = chDescr_[i];
        char name[nameSize];
        stream.index = static_cast<std::uint32_t>(i);
        stream.fsm = ChannelMachineCreate(i);
        PELLUM_CHECK_TEXT(ASSERT, "chDescr[i].fsm != 0", stream.fsm != nullptr);
        // Kept twice: Spawn is given the list, and SignalProcessor finds the stream by the member.
        signalArray[i] = stream.notificationSema =
            neural::signal_semaphore("chDescr[i].notificationSema != (SEMA)0");
        stream.notificationPipe =
            neural::make<CPipe>("chDescr[i].notificationPipe != 0",
                                NameAppend(name, "NotifCh", static_cast<int>(i)), this, depth);
        stream.notificationPipe->AttachSemaphore(stream.notificationSema);
        stream.notificationPipe->AttachFilter(this);
    }
    // The task starts before ServicesCreate has run, so work that needs the services has to wait
    // for Setup().
    Spawn(stack, {signalArray.get(), streams_}, true);
}

// Each object comes after those it is given: the engine loop after pWState_, the call manager
// after pProgManager_. A new service that borrows another has to follow it here and go before it
// in the teardown.
void CNEXOController::ServicesCreate(const Channel& ioT2H) {
    using neural::make;
    constexpr int loop_priority = 12, call_priority = 24, server_priority = 52,
                  program_priority = 100;
    constexpr std::uint32_t banks = 2, sections = 1, program_messages = 20, waiting_calls = 120;
    constexpr std::uint32_t bus_commands = 80, trace_lines = 1024;

    hRpc_ = make<CRPCClient>("__null != hRpc", "RPCDaemon", this, priority_, ioT2H.manager,
                             ioT2H.index);
    pPowerControlService_.reset(CPowerControlService::Create(ChipIDGet(), ChipRevGet(), this));
    PELLUM_CHECK_TEXT(ASSERT, "__null != pPowerControlService", pPowerControlService_);
    pWState_ = make<CNexoHWState>("__null != pWState", "hwState", this, banks, sections);
    // The factory returns the base type, so the cast requires that it builds the Fiske class on
    // this chip.
    pNexoExe_.reset(static_cast<CNexoEngineExeLoopFiske*>(CNexoEngineExeLoop::CreateNexoEngine(
        "NexoEngine", nullptr, loop_priority, pWState_.get())));
    PELLUM_CHECK(ASSERT, pNexoExe_);
    eispPellumInit();
    pProgManager_ = make<CNexoProgramManagerFiske>("__null != pProgManager", program_manager_tag,
                                                   program_messages, program_priority);
    pProgManager_->loadProgram();
    pCallManager_ = make<CNexoCallManagerFiske>("__null != pCallManager", "NexoCallManager", this,
                                                call_priority, waiting_calls, pProgManager_.get());
    pNexoSwMaster_ =
        make<CNexoSwEngineMaster>("pNexoSwMaster", CNexoSwEngineMaster::Config{8, 8, 8});
    pDMBus_ = make<CDMediaBusManager>("__null != pDMBus", "QelDMBusManager", this, priority_,
                                      bus_commands, true, true, IspTimeCodeGet);
    // Allowed to fail: Print tests the pointer and then writes to the log alone.
    pTraceBuffer_ = pellum::try_make<CTraceBuffer>("NEXOTraceBuffer", this, trace_lines);
    pDbg_ = make<CDebugUtility>("__null != pDbg", "DebugUtil", this);
    pServer_ = make<CNexoServer>("__null != pServer", "NexoServer", this, server_priority);
}

// The hook goes first, so that a later resume finds no callback into services being destroyed. The
// call manager goes before the program manager it was given, and eispPellumDeInit follows both.
// Members that aren't reset here fall after the body in reverse order of declaration, which
// removes the engine loop before the pWState_ it points to.
CNEXOController::~CNEXOController() {
    CEnvironment::instance->suspendHook = nullptr;
    pCallManager_.reset();
    pNexoSwMaster_.reset();
    pServer_.reset();
    pProgManager_.reset();
    eispPellumDeInit();
    for (Stream& stream : std::span(chDescr_.get(), streams_)) {
        // Filter and semaphore are detached before the semaphore is cleared, because the pipe
        // lives on until chDescr_ goes.
        stream.notificationPipe->AttachFilter(nullptr);
        stream.notificationPipe->AttachSemaphore(0);
        pellum::port::clear(stream.notificationSema);
        CFSM::Instance()->Delete(stream.fsm);
    }
    CFSM::Instance()->Delete(fsm_);
    CSharedMemory::Free(commandBlock_);
}

// The host has switched the engine's domains on, and the registers have lost their settings.
void CNEXOController::suspendWrapper(void* controller, int kind) {
    constexpr int resumed = 1;
    if (kind != resumed) return;
    const CNEXOController& it = *static_cast<CNEXOController*>(controller);
    it.pPowerControlService_->Reset();
    it.pNexoExe_->Reset();
}

// Codes and events are numbered differently: powerOn is 0 and becomes event 3, powerOff is 1 and
// becomes event 4.
void CNEXOController::CmdInternalProcessor(std::uint32_t code) {
    PELLUM_CHECK_TEXT(ASSERT, "0", code == powerOn || code == powerOff);
    CFSM::PostCallback(fsm_, code == powerOn ? EVENT_POWER_ON : EVENT_POWER_OFF, nullptr);
}

// Maps a semaphore to its stream and takes one message for each signal. A semaphore that belongs
// to no stream gives -1.
int CNEXOController::SignalProcessor(SEMA semaphore) {
    const std::span streams(chDescr_.get(), streams_);
    const auto stream = std::ranges::find(streams, semaphore, &Stream::notificationSema);
    if (stream == streams.end()) return -1;
    pellumMsg message;
    // Doesn't wait: the signal means that a message is already queued, and the check insists on
    // it.
    int rc = stream->notificationPipe->Pend(&message, 0);
    PELLUM_CHECK(ASSERT, rc == 0);
    rc = NotificationProcessor(stream->index, &message);
    PELLUM_CHECK(ASSERT, rc == 0);
    return 0;
}

// None of the notifications has a sender or a handler in this firmware.
int CNEXOController::NotificationProcessor(std::size_t, const pellumMsg* pMsg) {
    constexpr std::uint32_t NOTIFICATION_TOT = 3;
    PELLUM_CHECK_TEXT(ASSERT, "((pMsg)->hdr.data0 & 0xFF000000) == 0x01000000",
                      pMsg->kind() == pellumMsgKind::data);
    std::uint32_t id;
    std::memcpy(&id, &pMsg->data, sizeof(id));
    PELLUM_CHECK_TEXT(ASSERT, "pNotificationMsg->id < NOTIFICATION_TOT", id < NOTIFICATION_TOT);
    // Ids 0 to 2 pass the check above and still end here, so a class that uses notifications has
    // to override this method.
    PELLUM_CHECK(ASSERT, 0);
    return -1;
}

void CNEXOController::Profiling(const char* point) {
    if (CTimeProfiler::instance != nullptr) CTimeProfiler::instance->Profiling(point);
}

void CNEXOController::Print(const char* format, ...) const {
    constexpr std::uint32_t category = 255;
    if (!printEnable_) return;
    va_list arguments;
    va_start(arguments, format);
    CLogger::VPrint(format, arguments);
    va_end(arguments);
    if (pTraceBuffer_ == nullptr) return;
    // VPrint has used up the list, so it is started afresh for the second reader.
    va_start(arguments, format);
    pTraceBuffer_->addItemV(category, format, arguments);
    va_end(arguments);
}

int CNEXOController::Info() const {
    const PellumPrinter print = Outputter();
    CController::Info();
    print("  Streams = %d\n", static_cast<int>(streams_));
    print("  Controller = %p\n", static_cast<void*>(controller_));
    print("  Command log [Last issued first]:\n");
    if (issued_ == 0) return print("    No commands issued so far.\n");
    // n is one above the command's number. With 20 issued and 16 slots, n runs from 20 to 5 and
    // prints numbers 19 to 4, from slots 3 down to 0 and then 15 down to 4. With 3 issued, it
    // stops at n = 0.
    for (std::uint32_t n = issued_; n != 0 && issued_ - n < cmdLog_.size(); --n) {
        const std::uint16_t id = cmdLog_[(n - 1) % cmdLog_.size()];
        print("    [%08d] -> [CH %u] %#08x [%s]\n", n - 1, 0u, id, CmdStringGet(id));
    }
    return 0;
}
