// The controller's life, and what it tells about itself.

#include "camera/controller/intake/CDualStreamControllerBase.h"

#include "arch/tag.h"
#include "camera/common/CParallelTaskProc.h"
#include "camera/common/CTimeProfiler.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/common/trace.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/milestone.h"
#include "pellum/filters/CPipe.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"
#include "pellum/objects/CFSM.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

namespace {

constexpr int profile_entries = 256;
constexpr int notification_depth = 10;
constexpr int worker_priority = 110;
constexpr std::size_t notification_block_size = 2716;
constexpr std::uint32_t notification_block_tag = arch::tag("CCMD");

void* create_machine(const sCFSMElem* table, const char* name, void* context) {
    constexpr std::size_t events = 32, history = 10;
    constexpr int initial_state = 0, debug_level = 10;
    return CFSM::Instance()->Create(table, name, context, initial_state, events, history,
                                    debug_level);
}

SEMA acquire_with_signal() {
    const bool signalAvail = CSignalPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, signalAvail == true);
    return CSemaphorePool::Instance()->ObjectAcquire();
}

} // namespace

CDualStreamControllerBase::CDualStreamControllerBase(const char* name, CObject* parent,
                                                     int priority, std::size_t stackSize,
                                                     const Links& links, bool sharedCached,
                                                     bool poolManagerFlag, std::size_t chTot,
                                                     bool configFlag)
    : CController(name, parent, priority, true, links.io.manager, links.io.index, nullptr, 0),
      configFlag_(configFlag), priority_(priority), links_(links), sharedCached_(sharedCached),
      poolManagerFlag_(poolManagerFlag), chTot_(chTot) {
    PELLUM_CHECK(PRE, chTot <= ISP_CAMERA_CHANNEL_TOT);
    CEnvironment::instance->suspendHook = suspendWrapper;
    CEnvironment::instance->suspendArgument = this;

    char text[nameSize];
    pTimeProfiler_ = pellum::create<CTimeProfiler>(
        "pTimeProfiler != 0", NameAppend(text, "TimeProfiler"), this, profile_entries);
    pTimeProfiler_->ProfilingBegin();
    TracePoint(KTRACE_EVENT_PROFILE_START);

    hRpc_ = pellum::create<CRPCClient>("NULL != hRpc", "RPCDaemon", this, priority,
                                       links.toHost.manager, links.toHost.index);
    camera::milestone(0);
    notificationBlock_ = CSharedMemory::Malloc(notification_block_size, notification_block_tag);
    PELLUM_CHECK_TEXT(ASSERT, "notificationBlock != 0", notificationBlock_ != nullptr);

    fsm_ = create_machine(fsmMain, NameAppend(text, "FSM"), this);
    PELLUM_CHECK_TEXT(ASSERT, "fsm != 0", fsm_ != nullptr);
    SEMA signalArray[ISP_CAMERA_CHANNEL_TOT];
    for (std::uint32_t id = 0; id < chTot; ++id) {
        ChannelCreate(chDescr_[id], id);
        signalArray[id] = chDescr_[id].notificationSema;
    }
    Spawn(stackSize, {signalArray, chTot}, true);
    rpcWaitSem_ = acquire_with_signal();
    PELLUM_CHECK_TEXT(ASSERT, "rpcWaitSem != (SEMA)0", rpcWaitSem_ != 0);
}

void CDualStreamControllerBase::ChannelCreate(Channel& channel, std::uint32_t id) {
    char text[nameSize];
    const int number = static_cast<int>(id);
    channel.id = id;
    channel.owner = this;
    channel.fsm = create_machine(fsmChannel, NameAppend(text, "FSMCh", number), &channel);
    PELLUM_CHECK_TEXT(ASSERT, "chDescr[i].fsm != 0", channel.fsm != nullptr);

    channel.notificationSema = acquire_with_signal();
    PELLUM_CHECK_TEXT(ASSERT, "chDescr[i].notificationSema != (SEMA)0",
                      channel.notificationSema != 0);
    channel.notificationPipe =
        pellum::create<CPipe>("chDescr[i].notificationPipe != 0",
                              NameAppend(text, "NotifCh", number), this, notification_depth);
    channel.notificationPipe->AttachSemaphore(channel.notificationSema);
    channel.notificationPipe->AttachFilter(this);

    channel.hParallelTask = pellum::create<CParallelTaskProc>(
        "chDescr[i].hParallelTask != nullptr", NameAppend(text, "ParallelTask", number), this,
        worker_priority);
}

// The notification semaphores go with the framework's controller.
CDualStreamControllerBase::~CDualStreamControllerBase() {
    CmdInternal(end); // the task uses all that follows
    CEnvironment::instance->suspendHook = nullptr;
    delete pTimeProfiler_;
    CSemaphorePool::Instance()->Return(rpcWaitSem_);
    CSignalPool::Instance()->Return();
    delete hRpc_;
    for (Channel& channel : Channels()) {
        delete channel.hParallelTask;
        channel.notificationPipe->AttachFilter(nullptr);
        channel.notificationPipe->Drop();
        channel.notificationPipe->AttachSemaphore(0);
        delete channel.notificationPipe;
        CFSM::Instance()->Delete(channel.fsm);
    }
    CFSM::Instance()->Delete(fsm_);
    CSharedMemory::Free(notificationBlock_);
}

int CDualStreamControllerBase::Print(const char* format, ...) const {
    if (!printEnable_) return 0;
    va_list arguments;
    va_start(arguments, format);
    const int length = CLogger::VPrint(format, arguments);
    va_end(arguments);
    return length;
}

int CDualStreamControllerBase::Info() const {
    const PellumPrinter print = Outputter();
    CController::Info();
    print("  Streams = %d\n", static_cast<int>(chTot_));
    print("  Controller = %p\n", static_cast<void*>(hCtrl_));
    print("  Command log [Last issued first]:\n");
    if (cmdLogCount_ == 0) print("    No commands issued so far.\n");
    for (std::uint32_t age = 1; age <= std::min(cmdLogCount_, cmdLogSize); ++age) {
        const std::uint32_t number = cmdLogCount_ - age;
        const sCmdLogEntry& entry = cmdLog_[number % cmdLogSize];
        if (entry.channel == chTot_)
            print("    [%08d] ->        %#08x [%s]\n", number, entry.id, CmdStringGet(entry.id));
        else
            print("    [%08d] -> [CH %u] %#08x [%s]\n", number,
                  static_cast<unsigned>(entry.channel), entry.id, CmdStringGet(entry.id));
    }
    return hCtrl_ != nullptr ? hCtrl_->Info() : 0;
}
