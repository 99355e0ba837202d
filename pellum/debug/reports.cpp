#include "pellum/debug/commands.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/hardware/CMMU.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/tasks/CMailboxPool.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTaskPool.h"

namespace pellum::debug {

namespace {

const char* title() { return CEnvironment::instance->NameGet(); }

template <typename Pool>
void print_use(PellumPrinter print, const char* what, const Pool* pool) {
    print("  %s: Total: %d, Available = %d\n", what, static_cast<int>(pool->Managed()),
          static_cast<int>(pool->Available()));
}

} // namespace

Status configuration(const Request& request, Report& record) {
    CEnvironment::instance->Configuration(request.printer(record), true);
    return Status::done;
}

Status task_times(const Request& request, Report& record) {
    CTaskPool::Instance()->RTOSStats(request.command() == Command::task_times_verbose,
                                     request.printer(record), title());
    return Status::done;
}

Status tasks(const Request& request, Report& record) {
    CTaskPool::Instance()->List(request.printer(record), title(), true);
    return Status::done;
}

Status interrupts(const Request& request, Report& record) {
    CISRManager::Instance()->Stats(request.quiet_printer(record), title(), true);
    return Status::done;
}

Status kernel_objects(const Request& request, Report& record) {
    const PellumPrinter print = request.quiet_printer(record);
    const Frame frame(print);
    print_use(print, "Queues", CQueuePool::Instance());
    print_use(print, "Mailboxes", CMailboxPool::Instance());
    print_use(print, "Signals", CSignalPool::Instance());
    print_use(print, "Mutexes", CResourcePool::Instance());
    print_use(print, "Semaphores", CSemaphorePool::Instance());
    CSemaphorePool::Instance()->Status(print, nullptr, false);
    return Status::done;
}

Status mmu_log(const Request& request, Report& record) {
    const PellumPrinter print = request.quiet_printer(record);
    const Frame frame(print);
    CMMU::Instance()->Log(print);
    return Status::done;
}

Status unit_tests(const Request& request, UnitTests& record) {
    bool complete;
    CEnvironment::instance->UnitTestStatusGet(&complete, &record.passes, &record.fails,
                                              &record.milliseconds);
    record.complete = complete;
    if (!request.prints()) return Status::done;
    const Frame frame(CLogger::Print);
    CLogger::Print("Unit Test Status:\n");
    CLogger::Print(" Complete: %s\n", complete ? "Yes" : "No");
    CLogger::Print(" Passes: %4d\n", static_cast<int>(record.passes));
    CLogger::Print(" Fails:  %4d\n", static_cast<int>(record.fails));
    CLogger::Print(" Time Elapsed (ms): %d\n", static_cast<int>(record.milliseconds));
    return Status::done;
}

} // namespace pellum::debug
