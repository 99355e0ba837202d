// Counting semaphores: a count under a lock, and one of the kernel's binary ones for waking.

#include "neural/ssi/src/common/check_abort.h"
#include "neural/ssi/src/rtxc/system.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"

#include <algorithm>

namespace {

struct CountingSemaphore {
    SEMA sema = 0;
    std::uint64_t count = 0;
    bool isUsed = false;
};
CountingSemaphore sema[MAXSEMANBR];
mutexId_t semaLock = mutexId_Invalid;

bool names_semaphore(semaId_t semaId) {
    return SOFT_CHECK(semaId >= 0 && semaId < MAXSEMANBR) && SOFT_CHECK(sema[semaId].isUsed);
}

} // namespace

void semaInit() {
    const bool inited = semaLock != mutexId_Invalid;
    if (SOFT_CHECK(0 == inited)) semaLock = mutexCreate();
}

void semaDeInit() {
    for (semaId_t semaId = 0; semaId < MAXSEMANBR; ++semaId)
        if (sema[semaId].isUsed) semaDelete(semaId);
    mutexDelete(semaLock);
    semaLock = mutexId_Invalid;
}

semaId_t semaCreate(std::uint64_t count) {
    const MutexHold hold(semaLock);
    const auto i = std::ranges::find(sema, false, &CountingSemaphore::isUsed) - sema;
    if (i == MAXSEMANBR) return semaId_Invalid;
    sema[i].sema = CSemaphorePool::Instance()->ObjectAcquire();
    if (!SOFT_CHECK((SEMA)0 != sema[i].sema)) return semaId_Invalid;
    sema[i].count = count;
    sema[i].isUsed = true;
    return static_cast<semaId_t>(i);
}

void semaGive(semaId_t semaId) {
    const MutexHold hold(semaLock);
    if (!names_semaphore(semaId)) return;
    ++sema[semaId].count;
    pellum::port::signal(sema[semaId].sema);
}

int semaTake(semaId_t semaId, bool wait) {
    for (;;) {
        SEMA event;
        {
            const MutexHold hold(semaLock);
            if (!names_semaphore(semaId)) return -1;
            CountingSemaphore& it = sema[semaId];
            if (it.count > 0) {
                // Two signals may have become one: whoever else waits has to look, too.
                if (--it.count > 0) pellum::port::signal(it.sema);
                return 0;
            }
            event = it.sema;
        }
        if (!wait) return -1;
        pellum::port::wait(event, PELLUM_FOR_EVER);
    }
}

void semaDelete(semaId_t semaId) {
    const MutexHold hold(semaLock);
    if (!names_semaphore(semaId)) return;
    pellum::port::clear(sema[semaId].sema);
    CSemaphorePool::Instance()->Return(sema[semaId].sema);
    sema[semaId] = {};
}
