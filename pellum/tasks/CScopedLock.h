#pragma once
// Holds a mutex of the resource pool while it lives.

#include "pellum/port/port.h"

class CScopedLock {
  public:
    explicit CScopedLock(PELLUMMUTEX mutex) : mutex_(mutex) { pellum::port::lock(mutex); }
    ~CScopedLock() { pellum::port::unlock(mutex_); }
    CScopedLock(const CScopedLock&) = delete;
    CScopedLock& operator=(const CScopedLock&) = delete;

  private:
    PELLUMMUTEX mutex_;
};
