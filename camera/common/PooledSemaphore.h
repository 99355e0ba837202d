#pragma once
// Semaphores of the pool, for as long as their owner lives. `check` is what the firmware stops with
// when the pool has none left.

#include "pellum/check.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

class PooledSemaphore {
  public:
    explicit PooledSemaphore(const char* check = "sema != 0")
        : semaphore_(CSemaphorePool::Instance()->ObjectAcquire()) {
        PELLUM_CHECK_TEXT(ASSERT, check, semaphore_ != 0);
    }
    ~PooledSemaphore() {
        pellum::port::clear(semaphore_);
        CSemaphorePool::Instance()->Return(semaphore_);
    }
    PooledSemaphore(const PooledSemaphore&) = delete;
    PooledSemaphore& operator=(const PooledSemaphore&) = delete;

    operator SEMA() const { return semaphore_; }

  private:
    const SEMA semaphore_;
};

/// One that an interrupt signals, which takes a unit of the signal pool as well.
class PooledSignal : public PooledSemaphore {
  public:
    explicit PooledSignal(const char* check = "sema != 0", const char* signalCheck = "rc == true")
        : PooledSemaphore(check) {
        PELLUM_CHECK_TEXT(ASSERT, signalCheck, CSignalPool::Instance()->Acquire());
    }
    ~PooledSignal() { CSignalPool::Instance()->Return(); }
};
