#pragma once
// Which task runs. Everything here is for the kernel's own sources, with interrupts masked.

#include "arch/processor.h"
#include "rtxc/kernel.h"

namespace rtxc {

enum class Service : std::uint32_t {
    signal = 1,
    wait,
    pend,
    define_resource,
    lock,
    unlock,
    allocate_task,
    define_task,
    execute,
    suspend,
    terminate,
    priority,
    delay,
    start_timer,
    stop_timer,
};

/// One service call: masks interrupts, and at its end goes on with the task that should run by
/// then. A task that waits comes back from the end of the request when its wait is over.
class Request {
  public:
    explicit Request(Service service);
    ~Request();

  private:
    arch::IrqMask mask_;
};

inline constexpr std::uint32_t for_ever = 0xffffffff;

/// The running task waits from the end of this request on.
void block(TaskState why, std::uint32_t ticks);
/// Ends a task's wait with this result.
void wake(Task& task, std::int32_t result);
/// Moves a task to its place among those of the new priority.
void set_priority(Task& task, std::uint8_t priority);
/// Takes a task out of the lists of those that could run or wait for the clock.
void remove(Task& task);

void start_scheduler();

// --- the clock -------------------------------------------------------------------------------
void set_alarm(Alarm& alarm, Alarm::Kind kind, std::uint32_t ticks);
void cancel_alarm(Alarm& alarm);

// --- what a wait has to undo when it ends without result ----------------------------------------
void leave_semaphores(Task& task);
void leave_resource(Task& task);
/// Takes back what a task held that ends.
void release_resources(Task& task);
/// As KS_defpriority: what it inherits stays.
void change_priority(Task& task, std::uint8_t priority);

} // namespace rtxc
