#pragma once
// The camera's way to the networks of the neural accelerator's firmware; neural/server/wire.h has
// what the two say. A filter registers its callback, gets a network's description, loads it, and
// then calls it once for each frame.
//
// The methods are for other tasks. Callbacks run on the client's own, and so can't use them.

#include "neural/server/wire.h"
#include "pellum/filters/CFilter.h"
#include "pellum/mediabus/Inbox.h"
#include "pellum/port/port.h"

#include <atomic>

class CDMediaBusManager;
namespace camera {
struct NowHead;
}

class CNexoClient : public CFilter {
  public:
    static constexpr std::uint32_t maxNexoProgramItem = NEXO_NET_TOT, maxNexoSharedMem = 32;
    static constexpr std::uint32_t bypassProperty = 0x6301; ///< calls end at once, and aren't sent

    /// In the place of a call's command: the server has sent it back without running it.
    static constexpr std::uint16_t unserved = 0xFFFF;
    /// Hears of a call's end, with its sNexoIpcProgramCallParam.
    using Callback = void (*)(void* record, std::size_t size, void* context);
    /// The link goes; it may return its buffers. On the task that unbinds.
    using DownCallback = void (*)(void* context);

    CNexoClient(const char* name, CObject* parent, int priority);
    ~CNexoClient() override;

    // --- for the controller; -1 for an endpoint that is none, or is in that state already ---
    int IpcEndpointSet(unsigned endpointId, std::uintptr_t readRingBufferAddr,
                       unsigned readRingBufferLen, std::uintptr_t writeRingBufferAddr,
                       unsigned writeRingBufferLen, std::uintptr_t mappedWriteNotifierRegisterAddr,
                       unsigned writeNotifierValue, unsigned readIrq,
                       std::uintptr_t readAckRegisterAddr, unsigned readAckValue);
    /// Waits up to 200 ms for the answers that are still to come.
    int IpcEndpointUnset(unsigned endpointId);
    /// The link's users are about to be told of its end.
    bool IsUnbinding() const { return isUnbinding_; }
    int PropertyWrite(std::uint32_t id, std::uint32_t value);
    int PropertyRead(std::uint32_t id, std::uint32_t* value);

    // --- for filters; what they have built ends with the binding ---
    /// Memory for both firmwares; null when the link is gone. A call names it by `index`. There are
    /// 17 of these.
    void* GetIpcSharedBuffer(std::uint64_t size, std::uint32_t& index);
    /// A buffer that calls still have goes with the last one's answer, however late that is.
    int ReturnIpcSharedBuffer(void* address, std::uint32_t index);
    int RegIpcSapCallBack(std::uint32_t userId, std::uint32_t sapId, Callback callback,
                          void* context, DownCallback downCallback);
    /// A user that goes before the binding ends: nothing is told to this context any more.
    void UnRegIpcSapCallBack(void* context);
    // These two wait for the server the first time, up to a second. All three answer -1 when the
    // link is gone or bound anew, or the server is silent, has stopped reading, or doesn't have it.
    int GetProgramDescription(std::uint32_t userId, std::uint32_t sapId,
                              std::uint32_t builtinProgramId, sNexoProgramDescription* pProgDesc);
    int LoadProgram(std::uint32_t userId, std::uint32_t sapId, std::uint32_t builtinProgramId,
                    sNexoProgramContext* pCtx);
    /// Fills in buffer 0, the command and the user.
    int CallProcedure(std::uint32_t userId, std::uint32_t sapId, std::uint32_t builtinProgramId,
                      sNexoIpcProgramCallParam* pCallPara);

    static int SAPServiceCallBackFunc(sCDMediaBusManagerRecvBufMsg* pMsg, unsigned, void* subPacket,
                                      unsigned subPacketSize, void* pContext);
    using CObject::Info;
    int Info() const override;

    static inline CNexoClient* instance = nullptr;
    static inline bool inited[4] = {}; ///< by endpoint: the host has bound it

  private:
    struct Commands;
    using Head = camera::NowHead;
    using Letter = pellum::mediabus::Inbox::Letter;
    static constexpr std::uint32_t timeoutMs = 200;
    static constexpr int patienceMs = 1000; ///< of a caller

    /// The first of two is the beginning, the next number the end.
    enum TracePoint : std::uint32_t {
        trace_created = 0,
        trace_describe = 2,
        trace_load = 4,
        trace_callback = 8,
        trace_call = 10,
        trace_received = 11,
    };
    struct SapInfo {
        std::uint32_t userId = 0, sapId = 0;
        Callback callback = nullptr;
        DownCallback downCallback = nullptr;
        void* context = nullptr;
        bool inUse = false;
        bool operator==(const SapInfo&) const = default;
    };
    struct SharedMem {
        std::uint64_t size = 0;
        std::uint32_t index = 0, handle = 0;
        void* address = nullptr; ///< null: the entry is free
        std::uint32_t calls = 0; ///< have it
        bool isReturned = false;
    };
    /// It stays with its caller, who waits.
    struct Request {
        std::uint32_t userId, sapId, builtinProgramId;
        void* record = nullptr; ///< description, context or call
        int rc = 0;             ///< not 0: it waits for an answer
        SEMA sema = 0;          ///< signalled by that answer, or by the link's end
        bool failed = false;    ///< the link has gone, say, or its caller waits no longer
        Request* next = nullptr;
    };
    struct ProgramItem {
        bool valid = false, validPending = false, loaded = false, loadPending = false;
        SharedMem block = {}; ///< an sNexoProgramBlock
        Request* waiting = nullptr;
    };

    // --- CNexoClient.cpp ---
    static void Trace(std::uint32_t point, std::uint32_t a = 0, std::uint32_t b = 0,
                      std::uint32_t c = 0, std::uint32_t d = 0);
    bool Initialize(unsigned endpointId);
    void DeInitialize(unsigned endpointId);
    int Unbind(unsigned endpointId);
    int AskUntilAnswered(std::int32_t opcode, Request& request);
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;

    // --- requests.cpp ---
    void CmdPropertyWrite(const Head&, std::uint32_t id, std::uint32_t value);
    void CmdPropertyRead(const Head&, std::uint32_t id, std::uint32_t& value);
    void CmdGetIpcSharedBuffer(const Head&, SharedMem& buffer);
    void CmdReturnIpcSharedBuffer(const Head&, void* address, std::uint32_t index, int& rc);
    int Free(SharedMem& buffer);
    /// Does the call, or its answer, have this buffer? Places without one name a program's block.
    static bool IsIn(const auto& call, const SharedMem& buffer) {
        return buffer.address != nullptr && std::ranges::count(call.bufIndex, buffer.index) != 0;
    }
    void CmdRegIpcSap(const Head&, const SapInfo& info);
    void CmdGetProgramDescription(const Head&, Request* request);
    void CmdLoadProgram(const Head&, Request* request);
    void CmdUnloadProgram(const Head&, Request* request);
    void CmdCallProcedure(const Head&, Request* request);
    bool HasAllBuffers(const sNexoIpcProgramCallParam& call) const;
    void CmdWithdraw(const Head&, Request* request);
    void CmdUnRegIpcSap(const Head&, void* context);
    ProgramItem* FindProgram(std::uint32_t sapId, std::uint32_t builtinProgramId);
    ProgramItem& ProgramOf(const Request& request, const char* what);
    void Await(neural::link::Command cmd, bool& pending, Request& request, ProgramItem& item);
    bool SendProgramRequest(neural::link::Command cmd, const Request& request,
                            const ProgramItem& item);
    bool Send(std::uint32_t sapId, const void* subPacket, unsigned size,
              const sNexoIpcProgramCallParam& buffers);

    // --- answers.cpp ---
    int SignalProcessor(SEMA semaphore) override;
    void ProcessSubPacket(const Letter& answer);
    void TakeBack(std::uint32_t sapId, const sNexoIpcProgCallSubPacket& packet);
    void TakeProgramAnswer(std::uint32_t sapId, const sNexoIpcProgCallSubPacket& packet);
    void TakeBuffersBack(const sCDMediaBusManagerRecvBufMsg& call);
    void TakeCallAnswer(const SapInfo& user, sNexoIpcProgramCallParam record);
    const SapInfo* FindSap(std::uint32_t userId, std::uint32_t sapId) const;
    void CountDown();
    static void WakeAll(ProgramItem& item, bool failed);

    PELLUMMUTEX mutex_; ///< one request at a time, and none while the binding changes
    SEMA cmdTimeoutSema, answerSema_;
    pellum::port::Timer* cmdTimeoutTimer;
    CDMediaBusManager* pDMBus;
    pellum::mediabus::Inbox answers_{4};

    std::uint32_t bypassFlagBits = 0;
    std::uint32_t outstanding_ = 0;             ///< requests whose time runs
    std::atomic<std::uint32_t> unanswered_ = 0; ///< also those whose time is up
    std::atomic<bool> isUnbinding_ = false;
    SharedMem sharedMem_[maxNexoSharedMem];
    SapInfo sapInfo_[16];
    ProgramItem nexoProgramTbl[maxNexoProgramItem];
    std::size_t requested_[neural::link::answered] = {}, received_[neural::link::answered] = {};
    std::size_t posted_ = 0;
};
