#pragma once
// The manager that controllers build. Buffers that belong together, those of one frame, say, are
// shown to the host while the firmware still works with them, and come back in one message when the
// last of them is released.

#include "pellum/lending/CBufferPoolDynamicManager.h"

class CBufferPoolDynamicManagerSynch final : public CBufferPoolDynamicManager {
  public:
    /// Sees each complete message first. Not 0: it has taken care of it, and the host gets nothing.
    using Callback = int (*)(void* context, const pellumInterProcMsgBuff* message);

    CBufferPoolDynamicManagerSynch(const char* name, CObject* parent, int priority,
                                   CChannelManager* chManH2T, std::size_t indexH2T,
                                   CChannelManager* chManT2H, std::size_t indexT2H,
                                   std::size_t maxBuff, bool describeEmptySlots);
    ~CBufferPoolDynamicManagerSynch() override; ///< when nothing waits to be delivered

    void InstallCallback(Callback callback, void* context);

    /// When one of the buffers is in a message already, the others join it there, and the extra
    /// record takes the place of the earlier one. If they don't all fit, they get a message of
    /// their own. Waits when the host has all messages.
    void GiveAccessToHost(std::size_t pin, std::size_t buffers, CBuffer* const* buffer,
                          std::size_t size, const void* extra) override;
    /// Buffers that weren't shown count as empty.
    bool Return(CBufferPoolDynamic* pool, CBuffer* buffer, bool empty) override;

    using CObject::Info;
    int Info() const override;

  private:
    /// A message that waits for its buffers; here, where the host can't change it.
    struct Entry {
        Entry* next;
        std::uint32_t pin;
        std::uint32_t held; ///< a bit for each descriptor whose buffer isn't released yet
        pellumInterProcMsg message;

        void Append(const pellumInterProcBuffDescr& descr);
        /// The held descriptor of that first plane, or -1.
        int Find(const void* address) const;
    };

    void ProcessH2T(std::uint64_t pointer, std::uint32_t param1, std::uint32_t param2) override;
    void ProcessExchange(std::uint64_t pointer);
    bool IsShown(const void* address) const;
    void Match(const void* address);
    void Deliver(const Entry& entry);

    PELLUMMUTEX lock_;
    Callback callback_ = nullptr;
    void* context_ = nullptr;
    Entry* const entryList_;     ///< by the ticket of its message
    Entry* inUseList_ = nullptr; ///< the newest first
};
