#pragma once
// A one-shot timer that wakes a filter's task. The filter hands Signal() to Spawn(), and owns that
// semaphore from then on.

#include "pellum/check.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTimerPool.h"

#include <algorithm>

class TaskTimer {
  public:
    TaskTimer()
        : timer_(CTimerPool::Instance()->Acquire()),
          signal_(CSemaphorePool::Instance()->ObjectAcquire()) {
        const bool signalAvail = CSignalPool::Instance()->Acquire();
        PELLUM_CHECK_TEXT(ASSERT, "handle != NULL", timer_ != nullptr);
        PELLUM_CHECK_TEXT(ASSERT, "sema != (SEMA)0", signal_ != 0);
        PELLUM_CHECK(ASSERT, signalAvail == true);
    }
    ~TaskTimer() {
        Stop();
        CTimerPool::Instance()->Return(timer_);
    }
    TaskTimer(const TaskTimer&) = delete;
    TaskTimer& operator=(const TaskTimer&) = delete;

    SEMA Signal() const { return signal_; }
    /// Anew, if it runs.
    void Start(std::uint32_t milliseconds) {
        Stop();
        pellum::port::start_timer(timer_, std::max(milliseconds, 1u), 0, signal_);
    }
    /// An expiry that the task hasn't seen yet is forgotten.
    void Stop() {
        pellum::port::stop_timer(timer_);
        pellum::port::clear(signal_);
    }

  private:
    pellum::port::Timer* const timer_;
    const SEMA signal_;
};
