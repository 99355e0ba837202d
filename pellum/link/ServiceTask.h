#pragma once
// A task that serves an object as long as the object lives. Its two events: there is something to
// do, and the end.

#include "pellum/objects/CObject.h"
#include "pellum/tasks/CTaskPool.h"

class ServiceTask {
  public:
    ServiceTask();
    ~ServiceTask(); ///< after Stop()
    ServiceTask(const ServiceTask&) = delete;
    ServiceTask& operator=(const ServiceTask&) = delete;

    /// The task has the object's name and runs this method of it.
    template <auto run, typename Object>
    void Start(Object* object, int priority, std::size_t stack) {
        const auto entry = [] {
            (static_cast<Object*>(CTaskPool::InqTaskArg())->*run)();
            CTaskPool::Instance()->Terminate(0);
        };
        Spawn(object->NameGet(), priority, stack, entry, object);
    }
    void Stop(); ///< comes back when the task has ended

    SEMA Signal() const { return signal_; }
    SEMA End() const { return dieRequest_; }
    TASK Number() const { return task_; }

  private:
    void Spawn(const char* name, int priority, std::size_t stack, void (*entry)(), void* object);

    SEMA signal_;
    SEMA dieRequest_;
    TASK task_ = 0;
};
