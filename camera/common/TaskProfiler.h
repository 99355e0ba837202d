#pragma once
// Who uses the processor. A task of its own looks at the kernel's latest events now and then, and
// reports whenever the load of one task that it watches passes its peak so far. That is the idle
// task at first, whose peak is its lowest load.

#include "camera/common/HeapArray.h"
#include "camera/common/PooledMutex.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/common/TaskAccount.h"
#include "pellum/objects/CObject.h"

#include <atomic>

class TaskProfiler final : public CObject {
  public:
    using sTaskTime = TaskAccount::sTaskTime;

    /// Every `period` ticks it evaluates `window` milliseconds of events.
    TaskProfiler(const char* name, CObject* parent, unsigned int maxTasks, unsigned int window,
                 unsigned int period);
    ~TaskProfiler() override;

    // There is one afterwards, or none.
    static void Start();
    static void Stop();

    // Each forgets the peak.
    void SetFrequency(unsigned int period) { Set(period_, period); }
    void SetWindowSize(unsigned int window) { Set(window_, window); }
    void SetTask2Monitor(unsigned int taskId); ///< below MaxTasks()
    unsigned int MaxTasks() const { return mMaxTasks; }
    /// Whether measurements that set no peak are reported, too. They are at first.
    void ToggleVerbose() { verbose_ = !verbose_; }

    void Report() const; ///< the measurement that has set the peak

    static inline TaskProfiler* mInstance = nullptr;

  private:
    static constexpr std::uint64_t perMille = 1000;

    static void ProfilingTask();
    void Set(std::uint32_t& setting, std::uint32_t value);
    void GetRTOSStat();
    std::uint64_t Measure();
    void Report(const sTaskTime* buckets, bool forced) const;

    const std::uint32_t mMaxTasks;
    SEMA mAbortSema; ///< the task has seen that it shall end
    bool verbose_ = true;
    TASK task_ = 0;
    std::uint32_t window_;
    std::uint32_t period_;
    std::uint32_t monitored_ = 0;
    std::uint64_t peak_ = perMille;
    std::uint32_t totalEvents_ = 0;
    std::uint32_t countedEvents_ = 0;
    std::atomic<bool> abort_ = false;
    PooledSemaphore wake_; ///< ends the period early: the host may have chosen one of days
    HeapArray<sTaskTime> mCurTaskTime, mPeakTaskTime; ///< the interrupts' bucket is last
    PooledMutex mMutex{"mMutex != (PELLUMMUTEX)0"};   ///< guards those, and the settings
};
