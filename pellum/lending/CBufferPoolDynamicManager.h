#pragma once
// Stands between the host and the dynamic pools. Its task adds what the host lends to the pool that
// the host names; whoever releases a buffer last sends it back from his own task. wire.h has what
// both sides say.

#include "pellum/lending/CBufferPoolDynamic.h"
#include "pellum/lending/ReturnChannel.h"

#include <memory>

class CBufferPoolDynamicManager : public CObject {
  public:
    /// Which released buffers stay in their pool instead of going back to the host.
    enum eRecycleMode : std::uint32_t { RECYCLE_NONE = 0, RECYCLE_EMPTY = 1, RECYCLE_ALL = 2 };

    ~CBufferPoolDynamicManager() override; ///< after its pools

    // These wait for the manager's task.
    void Attach(std::size_t id, CBufferPoolDynamic* hPool);
    void Detach(std::size_t id);
    void Recycle(std::size_t id, eRecycleMode mode);
    std::size_t InFlight(std::size_t id); ///< lent by the host and not given back

    /// The host gets these buffers in one message, with the pin and the extra record, once all of
    /// them are released.
    virtual void GiveAccessToHost(std::size_t pin, std::size_t buffers, CBuffer* const* buffer,
                                  std::size_t size, const void* extra) = 0;

    /// For the pool, after a buffer's last release. True when it has stayed in the pool.
    virtual bool Return(CBufferPoolDynamic* pool, CBuffer* buffer, bool empty);

    using CObject::Info;
    int Info() const override;

  protected:
    /// `maxBuff` identifiers. With `describeEmptySlots` a place that has no buffer of the host's
    /// keeps its descriptor when buffers are shown.
    CBufferPoolDynamicManager(const char* name, CObject* parent, CChannelManager* chManH2T,
                              std::size_t indexH2T, CChannelManager* chManT2H, std::size_t indexT2H,
                              std::size_t maxBuff, bool describeEmptySlots);
    /// The task calls ProcessH2T(), so it runs only while the whole object is there: the last step
    /// of a subclass's constructor and the first of its destructor.
    void Start(int priority);
    void Stop() { task_.Stop(); }

    /// One slot of the host's.
    virtual void ProcessH2T(std::uint64_t pointer, std::uint32_t param1, std::uint32_t param2) = 0;
    /// A lent buffer. What no pool has a place for goes back.
    void AddBuffer(const pellumInterProcBuffDescr& descr);
    void CountReturned(std::size_t id);
    CBufferPoolDynamic* Pool(std::size_t id) const {
        return id < maxBuff_ ? accounts_[id].pool : nullptr;
    }

    /// Whether it gets one when it is shown.
    bool TakesDescriptor(const CBuffer* buffer) const;
    /// False when the buffer takes no descriptor.
    bool BufferRefFill(pellumInterProcBuffDescr* descr, CBuffer* buffer) const;
    static void* FindFirstSyncEntry(std::size_t buffers, CBuffer* const* buffer);
    static void SetBufferSyncEntry(CBuffer* buffer, void* entry);

  private:
    struct Command;
    struct Account {
        CBufferPoolDynamic* pool = nullptr;
        eRecycleMode mode = RECYCLE_NONE;
        std::size_t received = 0;
        std::size_t returned = 0;
    };

    bool LiesInHostMemory(const pellumInterProcBuffDescr& descr) const;
    void Task();
    void TakeLendings();
    void Call(Command& command);
    void CmdProcess();
    void DeliveryReturn(const CBufferPoolDynamic::Memory& memory);
    void SendBack(pellum::ReturnChannel::Ticket ticket, const pellumInterProcBuffDescr& descr);

    CChannelManager* const chManH2T_;
    const std::size_t indexH2T_;
    const std::size_t maxBuff_;
    const bool describeEmptySlots_;
    const std::unique_ptr<Account[]> accounts_; ///< by identifier
    ServiceTask task_;                          ///< its signal: the host has lent something
    sIOPChannel* chH2T_ = nullptr;
    MBOX cmdMbox_;
    SEMA cmdMboxSema_;
    std::size_t managed_ = 0;
    std::size_t commands_ = 0;
    std::size_t messages_ = 0;

  protected:
    /// Its beginning and its end wait for the host, who may ask for Info() meanwhile. So it is the
    /// last member.
    pellum::ReturnChannel toHost_;
};
