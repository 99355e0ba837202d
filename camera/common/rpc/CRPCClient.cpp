// The client's life, its exchanges, and what it notifies the host of.

#include "camera/common/rpc/CRPCClient.h"

#include "arch/tag.h"
#include "camera/common/SysUtil.h"
#include "pellum/filters/CPipe.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/link/exchange.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTimerPool.h"

namespace port = pellum::port;

namespace {

// Sets up and tears down the client that talks to the host, and runs its exchanges and its power,
// property and error commands. Work reaches the client's task as commands: CmdProcessor picks a
// handler by opcode, and the handlers that need the host go through Exchange to
// PostCmdSynchronous. The channel, shared blocks, semaphores and timer are obtained in the
// constructor and live as long as the client, of which there is one at a time.
constexpr std::size_t task_stack = 4096;
constexpr int request_depth = 64, notification_depth = 10;
constexpr int patience = 500'000; // ticks: the host may have a large file to write
constexpr std::uint32_t flush_time_limit = 30;
constexpr std::uint32_t call_tag = arch::tag("RPCC"), trace_tag = arch::tag("MISC");

SEMA acquire_signalled(const char* check) {
    // A signal is acquired for each semaphore, before it; the destructor likewise returns a signal
    // along with rpcWaitSema_.
    const bool signalAvail = CSignalPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, signalAvail == true);
    const SEMA semaphore = CSemaphorePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(ASSERT, check, semaphore != 0);
    return semaphore;
}

template <typename T>
T* shared(std::uint32_t tag, const char* check) {
    void* const memory = CSharedMemory::Malloc(sizeof(T), tag);
    PELLUM_CHECK_TEXT(ASSERT, check, memory != nullptr);
    // The memory is raw, so the block is constructed in place. It is later freed without a
    // destructor call, so T must not need one.
    return new (memory) T{};
}

} // namespace

CRPCClient::CRPCClient(const char* name, CObject* parent, int priority, CChannelManager* t2hchIOMan,
                       std::size_t index, std::uint32_t)
    : CFilter(name, parent, priority, 2, 1, 0), t2hchIOMan_(t2hchIOMan) {
    // A second client fails here, before it has acquired semaphores, shared memory or the channel.
    PELLUM_CHECK(ASSERT, NULL == instance);
    pRpcOrig_ = shared<SharedBlock>(call_tag, "NULL != pRpcOrig");
    cmdSemaT2H_ = acquire_signalled("cmdSemaT2H != (SEMA)0");
    rpcWaitSema_ = acquire_signalled("rpcWaitSema != (SEMA)0");

    traceFlushTimer_ = CTimerPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, traceFlushTimer_ != NULL);
    traceFlushSema_ = acquire_signalled("traceFlushSema != (SEMA)0");
    traceBuffer_[TRACE_BUFFER_PING].records =
        HeapArray<rpc::TraceRecord>(rpc::trace_records_max, "traceBuffer[TRACE_BUFFER_PING]");
    traceBuffer_[TRACE_BUFFER_PONG].records =
        HeapArray<rpc::TraceRecord>(rpc::trace_records_max, "traceBuffer[TRACE_BUFFER_PONG]");
    traceBufferShare_ = shared<rpc::TraceGroup>(trace_tag, "traceBufferShare");

    PELLUM_CHECK(ASSERT, t2hchIOMan != 0);
    // The semaphore must exist by now: the channel is registered with the same one that
    // PostCmdSynchronous later hands to the exchange.
    chT2H_ = t2hchIOMan->RegisterByIndex(index, cmdSemaT2H_);
    PELLUM_CHECK(ASSERT, chT2H_ != 0);

    // These two go to the task, which gives them back. rpcWaitSema_ isn't among them, so the
    // destructor returns it.
    const SEMA extra[] = {cmdSemaT2H_, traceFlushSema_};
    Spawn(task_stack, std::size(extra), extra, true);
    Setup();
    CFilter::Start();
    pPipe_ = pellum::create<CPipe>("pPipe_ != 0", "CRPCClientPipe", this, request_depth);
    pPipeForNotification_ = pellum::create<CPipe>("pPipeForNotification_ != 0", "CRPCClientPipe",
                                                  this, notification_depth);
    // Input 0 is the pipe that PostToSelf fills; when its 64 places are taken, the post fails and
    // the caller hears of it.
    BindInput(0, pPipe_);
    BindInput(1, pPipeForNotification_);
    // Set last, so that whoever finds the client here finds its pipes and channel in place.
    instance = this;
}

// The pipes go as children, the task's two semaphores with the task.
CRPCClient::~CRPCClient() {
    instance = nullptr;
    // The filter stops before the timer, channel and shared memory go, since its task works with
    // them.
    CFilter::Stop();
    port::stop_timer(traceFlushTimer_);
    CTimerPool::Instance()->Return(traceFlushTimer_);
    t2hchIOMan_->Unregister(chT2H_);
    CSharedMemory::Free(traceBufferShare_);
    CSharedMemory::Free(pRpcOrig_);
    CSemaphorePool::Instance()->Return(rpcWaitSema_);
    CSignalPool::Instance()->Return();
}

int CRPCClient::PostCmdSynchronous(void* message, std::uint32_t insize, std::uint32_t* outsize) {
    const auto milliseconds = [] {
        return static_cast<double>(IspCounterMicrosecondsGet()) / 1000;
    };
    const auto host_time = [](std::uint64_t time) {
        return static_cast<double>(time) / ISP_TIME_CODES_PER_MS;
    };
    const double sent = milliseconds();
    // The result goes back to ExchangeInPlace, whose check fails on anything but 0, so a handler
    // goes on only after a successful exchange.
    const int rc = pellum::exchange(chT2H_, cmdSemaT2H_, message, insize, outsize, patience);
    const double received = milliseconds();
    const rpc::Procedure& call = pRpcOrig_->call.rpcList[0];
    PELLUM_MESSAGE(debugLevel_, "timestamp : FW Send %fms FW Received %fms\n", sent, received);
    PELLUM_MESSAGE(debugLevel_, "timestamp : Host received %fms Host Send %fms\n",
                   host_time(call.hostReceiveTime), host_time(call.hostSendTime));
    PELLUM_MESSAGE(debugLevel_, "Interval  : FW Send To FW received %fms\n", received - sent);
    return rc;
}

// --- commands ------------------------------------------------------------------------------------

bool CRPCClient::PostToSelf(const sCIOObjectCmd& cmd) { return pPipe_->Post(&cmd.message, 0) == 0; }

int CRPCClient::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) {
    namespace command = rpc_command;
    // Nine slots for the opcodes 0 to 8 of rpc_command; a further command needs a larger count as
    // well as its row.
    static constexpr camera::Handlers<9> handlers{
        command::PowerControl.on<&CRPCClient::CmdPowerControl>(),
        command::ErrorNotification.on<&CRPCClient::CmdErrorNotification>(),
        command::PropertyWrite.on<&CRPCClient::CmdPropertyAccess>(),
        command::PropertyRead.on<&CRPCClient::CmdPropertyRead>(),
        command::TracePost.on<&CRPCClient::CmdTracePost>(),
        command::MCacheRequest.on<&CRPCClient::CmdMCacheRequest>(),
        command::MCacheUpdate.on<&CRPCClient::CmdMCacheUpdate>(),
        command::MCacheRelease.on<&CRPCClient::CmdMCacheRelease>(),
        command::Notify.on<&CRPCClient::CmdNotify>(),
    };
    PELLUM_CHECK_TEXT(ASSERT, "false", handlers[opcode] != nullptr);
    // Property commands carry a ChannelHead instead of a NowHead, so the demand below for a first
    // byte other than 0 doesn't apply to them.
    const bool property =
        opcode == command::PropertyWrite.opcode || opcode == command::PropertyRead.opcode;
    const bool now = camera::load<std::uint8_t>(arguments) != 0;
    PELLUM_CHECK_TEXT(ASSERT, "CRPCClientOnlySupportsImmediateCommnds", property || now);
    handlers[opcode](static_cast<CIOObject*>(this), opcode, size, arguments);
    // Handlers return nothing, so 0 says only that one has run. Results travel elsewhere, such as
    // a property's value through the arguments.
    return 0;
}

void CRPCClient::CmdPropertyAccess(const camera::ChannelHead&, std::uint32_t property,
                                   std::uint32_t value) {
    switch (property) {
    case powerProperty:
        // Called directly, since this is already the client's task: sending the command with
        // PowerControl would make the task wait for itself.
        CmdPowerControl({true}, static_cast<std::uint8_t>(value));
        break;
    case traceMaskProperty:
        traceMask_ = value;
        break;
    case flushTimeProperty:
        PELLUM_MESSAGE(debugLevel_, "ISP_PROPERTY_PRCDAEMON_KTRACE_FLUSH_TIME %d", value);
        // 29 is the largest time taken; from 30 on the old one stays, and the writer isn't told.
        if (value < flush_time_limit) flushTime_ = value;
        break;
    }
}

void CRPCClient::CmdPropertyRead(const camera::ChannelHead& head, std::uint32_t property,
                                 std::uint32_t& value) {
    if (property == powerProperty) value = powerState_;
    if (property == traceMaskProperty) value = static_cast<std::uint32_t>(traceMask_);
    if (property == flushTimeProperty) CmdPropertyAccess(head, property, value);
}

// --- notifications -------------------------------------------------------------------------------

int CRPCClient::ErrorNotification(std::uint32_t code, std::uint32_t detail, std::uint32_t channel) {
    // 0 also stands for a client that isn't enabled, so it doesn't prove that the host will hear
    // of the error.
    if (enabled_ == 0) return 0;
    // Only posted, so the caller doesn't wait for the host. The command takes channel, code,
    // detail, in another order than this method's parameters.
    if (PostToSelf(rpc_command::ErrorNotification.build(*this, {true}, channel, code, detail)))
        return 0;
    PELLUM_WARNING(debugLevel_, "%s: Error notification dropped", NameGet());
    return 1;
}

void CRPCClient::CmdErrorNotification(const Now&, std::uint32_t channel, std::uint32_t code,
                                      std::uint32_t detail) {
    PELLUM_MESSAGE(debugLevel_, "%s: Error Notification (%d) ch %d being sent to the host.\n",
                   NameGet(), code, channel);
    Exchange(rpc::ErrorNotification{.channel = channel, .code = code, .detail = detail});
    PELLUM_MESSAGE(debugLevel_, "%s: Error Notification  (%d) retured from host with rc %d\n",
                   NameGet(), code, 0);
}

void CRPCClient::CmdPowerControl(const Now&, std::uint8_t state) {
    // Only the lowest bit counts: 3 is sent as 1, and 2 as 0.
    const std::uint32_t on = state & 1;
    PELLUM_MESSAGE(debugLevel_,
                   "%s: Power Control Notification (0x%x) being sent to the host with Norm %d.\n",
                   NameGet(), CISP_CMD_CH_POWER_CONTROL, on);
    Exchange(rpc::PowerControl{.state = on});
    PELLUM_MESSAGE(debugLevel_,
                   "%s: Power Control Notification  (0x%x) returned from host with rc %d\n",
                   NameGet(), CISP_CMD_CH_POWER_CONTROL, 0);
    // Stored after the exchange, so that a read of the property gives a state the host has already
    // answered.
    powerState_ = on;
}
