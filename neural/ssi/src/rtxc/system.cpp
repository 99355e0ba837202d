#include "neural/ssi/src/rtxc/system.h"

#include "neural/ssi/src/common/CWorkThreadInfo.h"
#include "neural/ssi/src/common/check_abort.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CResourcePool.h"

#include <new>

void eispPellumInit() {
    mutexInit();
    memObjectInit();
    semaInit();
    msgQInit();
    const auto* const pThreadInfo = new (std::nothrow) CWorkThreadInfo("MyThread", nullptr);
    SOFT_CHECK(NULL != pThreadInfo);
}

void eispPellumDeInit() {
    msgQDeInit();
    semaDeInit();
    memObjectDeInit();
    mutexDeInit();
    delete CWorkThreadInfo::pInstance;
}

// --- mutexes: the framework's own ----------------------------------------------------------------

void mutexInit() {}
void mutexDeInit() {}

mutexId_t mutexCreate() {
    const PELLUMMUTEX mutex = CResourcePool::Instance()->ObjectAcquire();
    return mutex != 0 ? mutex : mutexId_Invalid;
}

void mutexTake(mutexId_t mutex) {
    if (SOFT_CHECK(mutexId_Invalid != mutex)) pellum::port::lock(mutex);
}

void mutexGive(mutexId_t mutex) {
    if (mutex != mutexId_Invalid) pellum::port::unlock(mutex);
}

void mutexDelete(mutexId_t mutex) {
    if (mutex != mutexId_Invalid) CResourcePool::Instance()->ObjectReturn(mutex);
}

// --- records of shared memory --------------------------------------------------------------------

namespace {
struct {
    mutexId_t mutex = mutexId_Invalid;
    void* blocks[64] = {}; ///< null: unused
} memObj;
} // namespace

void memObjectInit() {
    if (memObj.mutex != mutexId_Invalid) return;
    memObj = {.mutex = mutexCreate()};
    SOFT_CHECK_TEXT("mutexId_Invalid != mutex", mutexId_Invalid != memObj.mutex);
}

void memObjectDeInit() {
    for (void* const block : memObj.blocks)
        CSharedMemory::Free(block);
    mutexDelete(memObj.mutex);
    memObj = {};
}
