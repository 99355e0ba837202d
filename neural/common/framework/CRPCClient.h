#pragma once
// The back channel: sends the firmware's messages to the host on "IO_T2H". Any task may call the
// operations; they post to the client's own task, which owns the buffers. A message that finds no
// free buffer waits in a cache until the host hands one back.

#include "neural/common/framework/CRPCEventMap.h"
#include "neural/common/framework/CRPCTraceQueue.h"
#include "pellum/filters/CFilter.h"
#include "pellum/link/CChannelManager.h"

#include <array>

class CRPCClient final : public CFilter {
  public:
    CRPCClient(const char* name, CObject* parent, int priority, CChannelManager* t2hchIOMan,
               std::size_t index);
    ~CRPCClient() override;

    // These wait only for room in the pipe. The semaphore, unless 0, is signalled when the host has
    // seen the message.
    void ProgramEvent(std::uint32_t programId, std::uint32_t processId, std::uint32_t procedureId,
                      std::uint64_t uuid, std::uint32_t kind, SEMA semaphore = 0);
    void DbgEvent(std::uint32_t programId, std::uint32_t processId, std::uint32_t procedureId,
                  std::uint32_t word, std::uint64_t uuid, std::uint32_t value, SEMA semaphore = 0);
    void ErrorNotification(std::uint32_t channel, std::uint64_t error, SEMA semaphore = 0);

    /// `ids` is null, or 16 of them with 0xFFFF for none. Doesn't wait for the host, which may
    /// answer only after a command that needs the sender.
    void signalResetNotification(bool start, bool end, const std::uint16_t* ids);

    // Files of the host's; the data lie in shared memory. Without a semaphore each waits for the
    // answer, and gives -1 when the host has failed. With one, name and data must last until then.
    int FileInfo(const char* name, std::size_t nameLen, std::uint32_t* length, SEMA semaphore = 0);
    int FileRead(const char* name, std::size_t nameLen, void* data, std::uint32_t length,
                 std::uint32_t offset, SEMA semaphore = 0);
    int FileWrite(const char* name, std::size_t nameLen, const void* data, std::uint32_t length,
                  bool append, SEMA semaphore = 0);
    static constexpr std::size_t maxNameLen = sizeof(sCQelCmdBackChannelRpc::File::name);

    /// A trace record, if the host has enabled its class. Never waits for the host.
    void TracePost2Host(std::size_t type, std::uint32_t code, std::uint32_t word0 = 0,
                        std::uint32_t word1 = 0, std::uint32_t word2 = 0, std::uint32_t word3 = 0);

    /// -1 for a property that isn't the back channel's.
    int PropertyWrite(std::uint32_t property, std::uint32_t value);
    void EnableMaskSet(std::uint32_t mask) { enableMask_ = mask; }

    static CRPCClient* Instance() { return instance; }
    static CRPCClient* instance;

  private:
    using Waiter = CRPCEventMap::Waiter;
    enum class Opcode : std::int32_t;
    struct FileRequest;
    template <typename Body>
    struct Request;

    /// Room for the longest message.
    using Image = std::array<std::byte, sizeof(sCQelCmdBackChannelRpc)>;
    struct Message {
        Image image;
        std::uint32_t length;
        CRPCEventMap::Element* element;
    };
    static constexpr std::size_t buffers = 7, cacheSize = 512;

    template <typename Body>
    int Post(Opcode opcode, const Body& body, const Waiter& waiter, int timeout = PELLUM_FOR_EVER);
    int PostFile(const FileRequest& request, Waiter waiter);

    // --- on the client's task ---
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    int SignalProcessor(SEMA semaphore) override;
    template <typename Record>
    Record Forward(const void* arguments);
    void SendFile(const FileRequest& request, const Waiter& waiter);
    void Send(const void* record, std::size_t size, std::uint32_t length, const Waiter& waiter);
    void Transmit(const Message& message, std::size_t buffer);
    void HandOver(const void* buffer, std::uint32_t length);
    void TakeBack(std::uint64_t address);
    bool Matches(const void* buffer, const CRPCEventMap::Element& element) const;
    void TracePost();

    CChannelManager* const t2hchIOMan_;
    sIOPChannel* ch_ = nullptr;
    neural::Mutex mutex_;
    neural::Semaphore fileSema_{"fileSema != (SEMA)0"}, pcSema_{"pcSema != (SEMA)0"};
    const SEMA cmdSemaT2H_, traceFlushSema_;
    std::unique_ptr<CPipe> pipes_[2];

    Image* const pCmdBuf_;
    std::array<CRPCEventMap::Element*, buffers> atHost_ = {}; ///< by buffer; null: it is free
    const std::unique_ptr<Message[]> cache_;                  ///< a ring
    std::size_t oldestCached_ = 0, cached_ = 0;
    CRPCEventMap eventMap_{buffers + cacheSize + 1}; ///< one for the trace block

    const std::unique_ptr<CRPCTraceQueue> traceQueue_;
    sCQelCmdSignpostGroup* const traceBufferShare_;
    CRPCEventMap::Element* traceAtHost_ = nullptr;
    bool flushIsDue_ = false; ///< one has found the block at the host
    pellum::port::Timer* const traceFlushTimer_;
    std::uint32_t traceClasses_ = 0;
    std::uint32_t flushTime_ = 10; ///< milliseconds

    // Kept for a debugger; nothing depends on them.
    std::uint32_t enableMask_ = 0;
    std::int32_t powerState_ = -1;
    std::uint8_t flag_ = 0;
};
