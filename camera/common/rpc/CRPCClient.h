#pragma once
// The way back to the host: procedures that it runs for the firmware, files among them; traces;
// errors; power; the memory cache. Any task may ask. All exchanges run on the client's own, one
// after the other, and a host that breaks the rules of one stops the firmware.
//
// Files, traces and errors go nowhere until the host has enabled the client.

#include "camera/bases/command.h"
#include "camera/common/HeapArray.h"
#include "camera/common/PooledMutex.h"
#include "camera/wire/rpc.h"
#include "pellum/filters/CFilter.h"

class CChannelManager;
struct sIOPChannel;

struct _sRPCUserRequestCmd {
    struct Buffer {
        std::uint32_t addr; ///< see pellum::Board::address_of
        std::uint32_t size;
        std::uint32_t isRO;
    };
    /// On the client's task, with a copy of the request.
    using Callback = void (*)(_sRPCUserRequestCmd* request, rpc::Status status);

    std::uint8_t useCallback; ///< 0: the sender waits, on `sem`
    SEMA sem;
    std::uint32_t id; ///< of the procedure
    std::uint32_t nbrOfBuf;
    Buffer buf[rpc::buffers_max];
    Callback pCb;
    std::uint64_t context[2]; ///< the sender's
};
static_assert(sizeof(_sRPCUserRequestCmd) == 144 && offsetof(_sRPCUserRequestCmd, pCb) == 120);

namespace rpc_command {

using camera::Answer, camera::NowCommand;

inline constexpr NowCommand<std::uint8_t> PowerControl{0};
/// Channel, code, detail.
inline constexpr NowCommand<std::uint32_t, std::uint32_t, std::uint32_t> ErrorNotification{1};
// Properties travel as they do to filters with channels.
inline constexpr camera::Command<camera::ChannelHead, std::uint32_t, std::uint32_t> PropertyWrite{
    2};
inline constexpr camera::Command<camera::ChannelHead, std::uint32_t, Answer<std::uint32_t>>
    PropertyRead{3};
inline constexpr NowCommand<std::uint32_t> TracePost{4}; ///< which buffer
// Stream, size.
inline constexpr NowCommand<std::uint32_t, std::uint32_t> MCacheRequest{5};
inline constexpr NowCommand<std::uint32_t, std::uint32_t> MCacheUpdate{6};
inline constexpr NowCommand<std::uint32_t> MCacheRelease{7};
inline constexpr NowCommand<sCIspControllerCmdHdrCh*> Notify{8};

} // namespace rpc_command

class CRPCClient : public CFilter {
  public:
    static constexpr std::uint32_t maxBufNbr = rpc::buffers_max;
    static constexpr std::size_t maxNameLen = sizeof(rpc::FileBlock::name);

    enum Property : std::uint32_t {
        powerProperty = 0x1601,     ///< the last state that the host has heard of; -1: none
        traceMaskProperty = 0x1602, ///< a bit for each type that goes to the host
        flushTimeProperty = 0x1603, ///< milliseconds, below 30; reading sets it, too
    };

    CRPCClient(const char* name, CObject* parent, int priority, CChannelManager* t2hchIOMan,
               std::size_t index, std::uint32_t = 0);
    ~CRPCClient() override;

    void Enable(std::uint32_t enabled) { enabled_ = enabled; }
    /// Each bit stands for something that the host serves.
    std::uint32_t Enabled() const { return enabled_; }

    /// -1, and nothing is sent, for more buffers than a call has room for. The caches over the
    /// buffers are the sender's business.
    virtual int SendUserRequest(_sRPCUserRequestCmd* pCmd);
    virtual void SendRegisterBankUpdate() {}
    /// What the host has answered to the last procedure.
    rpc::Status LastStatusGet() const { return pRpcOrig_->call.rpcList[0].status; }

    // Files answer the host's status, or 0 while the client isn't enabled. A buffer to read into
    // shares no cache line with anything that is written meanwhile.
    int FileRead(const char* name, std::size_t nameLen, void* buffer, std::size_t size,
                 std::uint32_t offset);
    int FileWrite(const char* name, std::size_t nameLen, const void* buffer, std::size_t size,
                  bool append);
    int FileInfo(sCIspCmdBackChannelDbgRPCFileInfo* pInfo);

    // These two never wait for the host. The first is virtual so that a filter with trace points
    // can be linked, and tested, without the client and the platform under it.
    virtual void TracePost2Host(std::size_t channel, std::uint32_t type, std::uint32_t a,
                                std::uint32_t b, std::uint32_t c, std::uint32_t d);
    int ErrorNotification(std::uint32_t code, std::uint32_t detail, std::uint32_t channel);

    /// Comes back when the host has all traces.
    void Suspend();

    // These wait until the client has done them.
    int PowerControl(bool on) { return rpc_command::PowerControl.send(*this, {true}, on); }
    /// A channel's notification, which lies in the host's memory. It goes, enabled or not.
    int Notify(sCIspControllerCmdHdrCh* message) {
        return rpc_command::Notify.send(*this, {true}, message);
    }
    int PropertyWrite(std::uint32_t property, std::uint32_t value) {
        return rpc_command::PropertyWrite.send(*this, {0, true}, property, value);
    }
    int PropertyRead(std::uint32_t property, std::uint32_t* value) {
        return rpc_command::PropertyRead.send(*this, {0, true}, property, value);
    }
    // What comes of them stands in the system configurator's table.
    int MCacheRequest(std::uint32_t streamId, std::uint32_t size) {
        return rpc_command::MCacheRequest.send(*this, {true}, streamId, size);
    }
    int MCacheUpdate(std::uint32_t streamId, std::uint32_t size) {
        return rpc_command::MCacheUpdate.send(*this, {true}, streamId, size);
    }
    int MCacheRelease(std::uint32_t streamId) {
        return rpc_command::MCacheRelease.send(*this, {true}, streamId);
    }

    /// On the client's own task. `outsize` says how long the answer may be, then how long it is.
    int PostCmdSynchronous(void* message, std::uint32_t insize, std::uint32_t* outsize);

    void Started() override;
    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    int SignalProcessor(SEMA semaphore) override;

    static inline CRPCClient* instance = nullptr;

  private:
    using Now = camera::NowHead;
    static constexpr std::size_t cacheLine = 64;

    struct SharedBlock {
        rpc::Call call;
        alignas(256) rpc::FileBlock file;
    };
    struct TraceBuffer {
        HeapArray<rpc::TraceRecord> records;
        std::uint32_t count = 0;
        bool posted = false; ///< as full, and the command for it is on its way
        bool Full() const { return count == rpc::trace_records_max; }
    };
    enum : std::uint32_t { TRACE_BUFFER_PING, TRACE_BUFFER_PONG };

    /// Sends a message where it lies, in the host's memory; the answer is there afterwards.
    template <typename Message>
    void ExchangeInPlace(Message& message) {
        std::uint32_t outsize = sizeof(message);
        const int rc = PostCmdSynchronous(&message, sizeof(message), &outsize);
        PELLUM_CHECK(ASSERT, rc == 0);
    }
    /// The answer to a message. It travels in cache lines of its own, since they are invalidated.
    template <typename Message>
    Message Exchange(const Message& message) {
        struct alignas(cacheLine) {
            Message message;
        } block = {message};
        ExchangeInPlace(block.message);
        return block.message;
    }
    /// Behind the requests that wait. False when there is no room.
    bool PostToSelf(const sCIOObjectCmd& cmd);
    void Call(_sRPCUserRequestCmd* pRequest);
    int FileCall(std::uint32_t procedure, rpc::FileBlock& block, const void* buffer,
                 std::size_t size);

    bool Traces(std::size_t channel, std::uint32_t type) const;
    bool RequestTracePost(std::uint32_t index);
    void SendTraces(std::uint32_t index);

    template <typename Message>
    Message MCacheExchange(const char* kind, const Message& message);
    static sMCacheInfo& MCacheOf(std::uint32_t streamId);
    bool MCacheGranted(std::uint32_t granted, std::uint32_t wanted, bool update);

    void CmdPowerControl(const Now&, std::uint8_t state);
    void CmdErrorNotification(const Now&, std::uint32_t channel, std::uint32_t code,
                              std::uint32_t detail);
    void CmdNotify(const Now&, sCIspControllerCmdHdrCh* message) { ExchangeInPlace(*message); }
    void CmdPropertyAccess(const camera::ChannelHead&, std::uint32_t property, std::uint32_t value);
    void CmdPropertyRead(const camera::ChannelHead&, std::uint32_t property, std::uint32_t& value);
    void CmdTracePost(const Now&, std::uint32_t index);
    void CmdMCacheRequest(const Now&, std::uint32_t streamId, std::uint32_t size);
    void CmdMCacheUpdate(const Now&, std::uint32_t streamId, std::uint32_t size);
    void CmdMCacheRelease(const Now&, std::uint32_t streamId);

    std::uint32_t enabled_ = 0;
    std::uint64_t traceMask_ = 0;
    std::uint32_t powerState_ = 0xFFFFFFFF;
    std::uint32_t flushTime_ = 10; ///< milliseconds from the last record until it leaves

    CChannelManager* const t2hchIOMan_;
    sIOPChannel* chT2H_ = nullptr;
    SEMA cmdSemaT2H_ = 0; ///< the host has answered
    CPipe* pPipe_ = nullptr;
    CPipe* pPipeForNotification_ = nullptr;

    /// One file at a time. Held while the client's task works, which therefore never takes it.
    PooledMutex mutex_;
    SEMA rpcWaitSema_ = 0;
    SharedBlock* pRpcOrig_ = nullptr;

    // One buffer is filled while the other waits for its turn to go.
    PooledMutex traceBufferMutex_{"traceBufferMutex != (PELLUMMUTEX)0"};
    TraceBuffer traceBuffer_[2];
    std::uint32_t traceBufferState_ = TRACE_BUFFER_PING; ///< the one that is filled
    rpc::TraceGroup* traceBufferShare_ = nullptr;
    pellum::port::Timer* traceFlushTimer_ = nullptr;
    SEMA traceFlushSema_ = 0;
};
