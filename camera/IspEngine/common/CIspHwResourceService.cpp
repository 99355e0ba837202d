/*
 * Registers the single service instance, guards the hardware with one lock, and hands out
 * semaphores that are each backed by a unit of the signal pool.
 */
#include "camera/IspEngine/common/CIspHwResourceService.h"

CIspHwResourceService::CIspHwResourceService(const char* name, CObject* parent, int priority)
    : CFilter(name, parent, priority, 1, 1, 0) {
    PELLUM_CHECK(ASSERT, NULL == instance);
    instance = this;
}

void CIspHwResourceService::lock() {
    PELLUM_MESSAGE(debugLevel_, "Entering TASK = %lu\n", pellum::port::self());
    pellum::port::lock(mutex_);
    // The depth changes only while the mutex is held, and serves the debug messages alone.
    ++depth_;
    PELLUM_MESSAGE(debugLevel_, "Entered TASK = %lu %d\n", pellum::port::self(), depth_);
}

void CIspHwResourceService::unlock() {
    PELLUM_MESSAGE(debugLevel_, "leaving TASK = %lu %d\n", pellum::port::self(), depth_);
    // Counted down before the unlock, since another task may enter right after it.
    --depth_;
    pellum::port::unlock(mutex_);
    PELLUM_MESSAGE(debugLevel_, "leaved TASK = %lu\n", pellum::port::self());
}

SEMA AcquireTaskSignal(const char* check) {
    // The unit is taken before the semaphore; if either pool is empty the firmware stops.
    const bool signalAvail = CSignalPool::Instance()->Acquire();
    PELLUM_CHECK(ASSERT, signalAvail == true);
    const SEMA semaphore = CSemaphorePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(ASSERT, check, semaphore != 0);
    return semaphore;
}
