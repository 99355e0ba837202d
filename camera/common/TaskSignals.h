#pragma once
// Semaphores that a filter's task waits for beside its commands and inputs.

#include "pellum/check.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"

/// For Spawn(), which takes it over with its unit of the signal pool. `check` is what the firmware
/// stops with when there is none left.
inline SEMA acquire_task_signal(const char* check) {
    const bool signalAvail = CSignalPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, signalAvail == true);
    const SEMA semaphore = CSemaphorePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(ASSERT, check, semaphore != 0);
    return semaphore;
}
