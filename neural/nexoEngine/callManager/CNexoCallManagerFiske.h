#pragma once
// Takes calls off the controller's task, and runs them through the program manager in the order in
// which they came. A call that it has accepted ends exactly once: if it can't be run, as aborted.
//
// For measuring, the host's calls can be repeated; it then hears of the first run's start and of
// the last one's end.

#include "neural/nexoEngine/progManager/CNexoProgramManagerFiske.h"
#include "pellum/containers/CPool.h"

#include <atomic>

class CNexoCallManagerFiske final : public CFilter {
  public:
    /// The property: above 1, so many runs go between a call's first and its last.
    static constexpr std::uint32_t repeat_count = 0x1101;

    CNexoCallManagerFiske(const char* name, CObject* parent, int priority, int poolSize,
                          CNexoProgramManagerFiske* programs);
    ~CNexoCallManagerFiske() override;

    /// Copies the call. Without a function it is the host's. -1: too many wait.
    int SendCall(const sCQelCmdProcedureCall& call, const sCallCompletion& completion = {});
    /// Waits until the program manager has had all calls. False: that takes longer, because one is
    /// being repeated.
    bool flushRequest(std::int64_t patience_us);
    void propertyWrite(std::uint32_t id, std::uint32_t value);

    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    using CObject::Info;
    int Info() const override;

    static CNexoCallManagerFiske* instance;

  private:
    static constexpr std::uint32_t batchSize = 8;
    struct Item {
        sCQelCmdProcedureCall call;
        sCallCompletion completion;
    };

    bool Run(const Item& item);
    bool Repeat(const sCQelCmdProcedureCall& call, std::uint32_t runs);
    static void myRuncProc2_Callback(std::uint32_t programId, std::uint32_t processId,
                                     std::uint32_t procedureId, std::uint64_t uuid,
                                     eEngineRequestCallBackEvent event, void* context,
                                     std::uintptr_t endsBatch);

    neural::Mutex lock_; ///< guards the pool
    CNexoProgramManagerFiske& programs_;
    CPool items_;
    CPipe pipe_;
    neural::Semaphore batchDone_{"batchDoneSema != (SEMA)0"};
    std::uint32_t repeats_ = 1;
    bool firstBatch_ = true;
    std::atomic<std::uint32_t> repeatedProcess_ = neural::no_id; ///< whose call it is
    std::atomic<bool> runRefused_ = false;                       ///< by the execution loop
};
