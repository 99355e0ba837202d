#pragma once
// What an object puts off: commands with their handlers, and messages of buffer references. Entries
// come from a pool, which several queues may share; who takes one out gives it back there.

#include "pellum/containers/CPool.h"
#include "pellum/filters/message.h"

enum eCListMsgCmdType : std::uint32_t { ENTRY_CMD = 0, ENTRY_BUFFREF = 1 };

struct sEntry {
    using Handler = void (*)(void* owner, std::size_t command, std::size_t size, void* arguments);

    eCListMsgCmdType id;
    union {
        struct {
            std::uint64_t command;
            std::uint64_t buffers;
            CBuffer* ref[PELLUMMSG_REF_MAX];
            std::uint64_t size; ///< of the extra bytes in use
            std::byte extra[PELLUMMSG_REF_EXTRA_SIZE];
        } buffRef;
        struct {
            std::uint64_t command;
            std::uint64_t size;
            std::byte arguments[PELLUMMSG_PAYLOAD_MAX];
            Handler handler;
        } cmd;
    } entry;
    std::uint64_t note; ///< free for the owner's use
};
// Those who build the pools count on it.
static_assert(sizeof(sEntry) == 200);

class CMsgQueue final : public CFifo {
  public:
    /// Handlers get `owner`.
    CMsgQueue(CPool* pool, void* owner, std::size_t entries)
        : CFifo(entries), pool_(pool), owner_(owner) {}

    // -1: no entry or no room left, or more than an entry holds. The buffers' references stay the
    // caller's business.
    int Put(std::size_t command, std::size_t buffers, CBuffer* const* buffer, std::size_t size,
            const void* data);
    int Put(std::size_t command, std::size_t size, const void* arguments, sEntry::Handler handler);
    int Put(const sEntry* entry) { return CFifo::Put(entry); }

    // The oldest; the last two only when it is of that kind.
    sEntry* Get(eCListMsgCmdType* kind);
    sEntry* GetCmd() { return GetIf(ENTRY_CMD); }
    sEntry* GetBuffRef() { return GetIf(ENTRY_BUFFREF); }
    sEntry* PeekByIndex(std::size_t n) const { return static_cast<sEntry*>(CFifo::PeekByIndex(n)); }

    /// Runs every command. Nothing else may be in the queue.
    void ProcessCmd();

  private:
    sEntry* GetIf(eCListMsgCmdType kind);
    template <typename Fill>
    int PutNew(Fill fill);

    CPool* pool_;
    void* owner_;
};
