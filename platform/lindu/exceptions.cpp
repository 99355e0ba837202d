// The last thing the firmware says after an exception that nobody handles. It may have come from
// anywhere, so nothing here waits for a lock.

#include "pellum/last_act.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CTaskPool.h"
#include "pellum/version.h"
#include "platform/lindu/CPlatformEnvironment.h"
#include "platform/lindu/memory.h"
#include "rtxc/arm.h"

#include <cstdio>

namespace {

// Prints the report on an exception: its type, the saved registers, the running task and, in
// ExceptionPrinter, the chain of calls. Both printers begin with print_registers, which sets
// printsAnywhere before the first line goes out. PlatformExceptionPrinter stays with the logger,
// while ExceptionPrinter also goes through PELLUM_ERROR and walks the stack.
constexpr const char* task_line = "Possible Exception TASK = %s, PC: 0x%08zX\n";

void print_registers(int type, const rtxc::ExceptionFrame& frame) {
    CLogger::printsAnywhere = true;
    pellum::act_last();
    CLogger::Print("Exception:\n");
    CLogger::Print("  Type: %d (%s)\n", type, ARM_GetExceptionString(type));
    const auto* const slots = reinterpret_cast<const std::uint64_t*>(&frame);
    // The names decide how many slots are printed: the loop ends at the first null name. Name i
    // labels the 64-bit word i of the frame, so both must keep the same order.
    for (std::size_t i = 0; const char* const name = ARM_GetContextString(i); ++i)
        CLogger::Print("  %4s: 0x%016zX\n", name, static_cast<std::size_t>(slots[i]));
}

const char* running_task() { return CTaskPool::Instance()->AbsoluteLabelGet(pellum::port::self()); }

void print_place() {
    CLogger::Print("Backtrace:: \n");
    CLogger::Print("  Physical memory base : %p \n", reinterpret_cast<void*>(__bsp_physical_base));
}

} // namespace

int CPlatformEnvironment::PlatformExceptionPrinter(int type, rtxc::ExceptionFrame* frame) {
    print_registers(type, *frame);
    CLogger::Print(task_line, running_task(), static_cast<std::size_t>(frame->lr));
    print_place();
    return 0;
}

int CPlatformEnvironment::ExceptionPrinter(int type, rtxc::ExceptionFrame* frame) {
    print_registers(type, *frame);
    PELLUM_ERROR(instance->DbgLevelGet(), task_line, running_task(),
                 static_cast<std::size_t>(frame->lr));
    const std::uintptr_t heap = BSP_SHARED_CACHED_VIRTUAL_VP(lindu::extra_heap.base);
    // Set before backtrace runs, and given in the cached view, because that is how the extra heap
    // is used.
    rtxc::heap_stacks = {heap, heap + lindu::extra_heap.size};
    print_place();
    std::uint64_t calls[64];
    const std::size_t count = backtrace(calls, std::size(calls));
    char image[40];
    std::snprintf(image, sizeof(image), "%s [%s]", GetApplication(), GetCompileMode());
    // The format cuts the image's name to 15 characters and aligns it to the right; call 7 is
    // numbered 0007.
    for (std::size_t i = 0; i < count; ++i)
        CLogger::Print("%4.4d%16.15s\t%p %31s\n", static_cast<int>(i), image,
                       reinterpret_cast<void*>(calls[i]), "");
    return 0;
}
