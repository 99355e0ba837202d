#pragma once

#include "pellum/check.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTaskPool.h"

/// A semaphore with its unit of the signal pool.
inline SEMA acquireSignal() {
    const bool granted = CSignalPool::Instance()->Acquire();
    const SEMA semaphore = CSemaphorePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, granted && semaphore != 0);
    return semaphore;
}

inline void returnSignal(SEMA semaphore) {
    pellum::port::clear(semaphore);
    CSemaphorePool::Instance()->Return(semaphore);
    CSignalPool::Instance()->Return();
}

/// Ends a task that waits for `wake` and then asks whether it is alive. Comes back when it has
/// ended.
inline void endTask(TASK task, SEMA wake) {
    CTaskPool::Instance()->Terminate(task);
    pellum::port::signal(wake);
    CTaskPool::Instance()->WaitTillDie(task);
}
