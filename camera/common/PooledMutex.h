#pragma once
// A mutex of the resource pool, for as long as its owner lives.

#include "pellum/check.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CScopedLock.h"

class PooledMutex {
  public:
    /// `check` is what the firmware stops with when the pool has none left.
    explicit PooledMutex(const char* check = "mutex != (PELLUMMUTEX)0")
        : mutex_(CResourcePool::Instance()->ObjectAcquire()) {
        PELLUM_CHECK_TEXT(ASSERT, check, mutex_ != 0);
    }
    ~PooledMutex() { CResourcePool::Instance()->ObjectReturn(mutex_); }
    PooledMutex(const PooledMutex&) = delete;
    PooledMutex& operator=(const PooledMutex&) = delete;

    operator PELLUMMUTEX() const { return mutex_; }

  private:
    const PELLUMMUTEX mutex_;
};
