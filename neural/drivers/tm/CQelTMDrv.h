#pragma once
// The task manager: eight queues of two slots, each slot for one list of TDs. Only the execution
// loop uses it; the two FIFO readers are also safe in its interrupt handlers.

#include "neural/drivers/CDeviceDriver.h"
#include "neural/drivers/registers.h"
#include "neural/drivers/td/wire.h"
#include "pellum/containers/CInterruptBuffer.h"
#include "pellum/port/port.h"

/// The engine's register space, word by word.
struct NEXORegs_t {
    std::uint32_t word[neural::td::register_words];
};

struct sTDList {
    std::uint32_t address;   ///< of the first TD: a multiple of 256
    std::uint32_t nid;       ///< as in the first TD, which others could change
    std::uint32_t firstSize; ///< bytes; the TD ends before its block of 16 KiB does
    std::uint32_t count;
    std::span<const std::uint32_t, neural::reg::tm::bars> bar;
};

class CQelTMDrv final : public CDeviceDriver {
  public:
    /// The larger one runs first.
    static constexpr std::uint32_t queuePriority[] = {1, 2, 3, 4, 5, 6, 30, 31};
    static constexpr std::uint32_t flushQueuePriority = 15;

    CQelTMDrv(const char* name, CObject* parent, std::uintptr_t base);
    ~CQelTMDrv() override;

    /// Plays a TD's groups into a register image and copies its header. False for a TD that isn't
    /// well formed.
    static bool ParseTD(const void* pTD, std::size_t tdSize, NEXORegs_t* pOutNexo,
                        nexo_TD_HEADER_t* pOutTd);

    int Reset() override;
    int Standby(bool) override { return 1; }
    using CObject::Info;
    int Info() const override;

    /// A timer, if given, signals `timeout` after 2 s. With
    /// `split`, for debugging, TDs that lie 512 bytes apart are pushed one at a time.
    int AddTDList(const sTDList& list, std::uint32_t queueId, std::uint32_t slot, SEMA timeout,
                  pellum::port::Timer* timer, bool split = false);
    bool ClearNID(std::uint32_t queueId, std::uint32_t slot, std::uint32_t nid);
    std::uint32_t getTQCount(std::uint32_t queueId) const; ///< TDs that haven't finished

    void RaiseQueuePriorityForFlush(std::uint32_t queueId);
    bool isQueueFlushing(std::uint32_t queueId) const;
    void RestoreQueuePriorityFromFlush(std::uint32_t queueId);

    void DisableTQs();
    void EnableTQs();
    // These two sleep, without a limit.
    void waitTMIdle() const;
    void AbortTQ(std::uint32_t queueId); ///< also restores its priority
    void GetLastCommittedTDInfo(std::uint32_t* nid, std::uint32_t* tid) const;

    /// Empty a FIFO into a ring, as {event word, interrupt status, time}.
    void DrainEvents(CInterruptBuffer& ring) const;
    void DrainDebugEvents(CInterruptBuffer& ring) const;
    void Acknowledge(std::uint32_t interrupt) const;

    static CQelTMDrv* pInstance;

  private:
    std::uint32_t Queue(std::uint32_t queueId) const; ///< the offset of its registers
    void SetPriority(std::uint32_t queueId, std::uint32_t priority);
    void FillSlot(const sTDList& list, std::uint32_t queueId, std::uint32_t slot);
};
