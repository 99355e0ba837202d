#include "pellum/tasks/CSemaphorePool.h"

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/CTaskPool.h"

CSemaphorePool* CSemaphorePool::instance = nullptr;

CSemaphorePool::CSemaphorePool(const char* name, CObject* parent, std::size_t maxsema)
    : CRTOSObjectPool(name, parent) {
    PELLUM_CHECK(PRE, maxsema > 0);
    queue_ = CQueuePool::Instance()->ObjectAcquire();
    PELLUM_CHECK(ASSERT, queue_ != (PELLUMQUEUE)0);
    Start(1, maxsema);
    instance = this;
}

CSemaphorePool::~CSemaphorePool() {
    Stop();
    CQueuePool::Instance()->Return(queue_);
    instance = nullptr;
}

int CSemaphorePool::Return(SEMA semaphore) {
    PELLUM_CHECK_TEXT(ASSERT, "pellumSemaState (semaphore) == PELLUM_SEMA_EMPTY",
                      pellum::port::state(semaphore) == pellum::port::pending,
                      pellum::port::clear(semaphore));
    return ObjectReturn(semaphore);
}

const char* CSemaphorePool::SemaStatus(SEMA semaphore, TASK* task) {
    const long state = pellum::port::state(semaphore);
    if (task != nullptr) *task = state > 0 ? state : 0;
    return pellum::port::describe(state);
}

void CSemaphorePool::Status(PellumPrinter printer, const char* title, bool delimit) const {
    if (printer == nullptr || !pellum::profile.strict) return;
    if (delimit) StringDelimiter(printer, title);
    printer("  Occurred semaphore list status:\n");
    for (SEMA semaphore = 1; semaphore <= static_cast<SEMA>(tot_); ++semaphore) {
        TASK task = 0;
        SemaStatus(semaphore, &task);
        if (task != 0)
            printer("    [%04u] task waiting [%04u: %s]\n", static_cast<unsigned>(semaphore),
                    static_cast<unsigned>(task), CTaskPool::Instance()->LabelGet(task));
        else if (pellum::port::state(semaphore) == pellum::port::signalled)
            printer("    [%04u] no task waiting\n", static_cast<unsigned>(semaphore));
    }
    if (delimit) StringDelimiter(printer, nullptr);
}

int CSemaphorePool::Info() const {
    const int result = CRTOSObjectPool::Info();
    Status(CLogger::Print, nullptr, false);
    return result;
}
