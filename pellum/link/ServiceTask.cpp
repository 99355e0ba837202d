/*
 * Owns a task and the two semaphores that wake it, one for work and one for the end. Stop()
 * signals the end and waits until the task has died, so the semaphores can return to the pool
 * afterwards.
 */
#include "pellum/link/ServiceTask.h"

#include "pellum/check.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"

namespace port = pellum::port;

ServiceTask::ServiceTask()
    : signal_(CSemaphorePool::Instance()->ObjectAcquire()),
      dieRequest_(CSemaphorePool::Instance()->ObjectAcquire()) {
    PELLUM_CHECK(ASSERT, signal_ != 0);
    PELLUM_CHECK(ASSERT, dieRequest_ != 0);
}

ServiceTask::~ServiceTask() {
    port::clear(signal_); // the last one may have come after the task's end
    CSemaphorePool::Instance()->Return(signal_);
    CSemaphorePool::Instance()->Return(dieRequest_);
}

void ServiceTask::Spawn(const char* name, int priority, std::size_t stack, void (*entry)(),
                        void* object) {
    CTaskPool::Instance()->Spawn(name, priority, stack, entry, object, true, &task_);
    PELLUM_CHECK(ASSERT, task_ != 0);
}

void ServiceTask::Stop() {
    // A second call, or one without a start, does nothing.
    if (task_ == 0) return;
    port::signal(dieRequest_);
    CTaskPool::Instance()->WaitTillDie(task_);
    task_ = 0;
}
