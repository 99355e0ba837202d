#include "rtxc/port.h"

#include "arch/aarch64/sysreg.h"
#include "arch/processor.h"
#include "rtxc/exception.h"

extern "C" {
extern const std::byte rtxc_vectors[];
void rtxc_enter_thread_context(std::byte* exception_stack_top);
}

namespace rtxc::port {

namespace {

// Room for nested exceptions and for what interrupt handlers call.
alignas(16) std::byte handlers_stack[8192];

// Level 1 on the stack pointer of tasks, nothing masked.
constexpr std::uint64_t task_state = 0x04;

} // namespace

void install_vectors() { set_vector_base(reinterpret_cast<std::uintptr_t>(rtxc_vectors)); }
void set_vector_base(std::uintptr_t address) {
    ARCH_WRITE(vbar_el1, address);
    arch::instruction_barrier();
}
std::uintptr_t vector_base() { return ARCH_READ(vbar_el1); }
std::uint64_t processor_features() { return ARCH_READ(id_aa64pfr0_el1); }

void* adopt() {
    std::byte* const top = handlers_stack + sizeof(handlers_stack);
    exception_stack = {reinterpret_cast<std::uintptr_t>(handlers_stack),
                       reinterpret_cast<std::uintptr_t>(top)};
    rtxc_enter_thread_context(top);
    return nullptr; // its frame is made when it first gives way
}

void* prepare(Task& task, void (*start)()) {
    auto* const frame = reinterpret_cast<ExceptionFrame*>(task.stack + task.stack_size) - 1;
    *frame = {};
    frame->elr = reinterpret_cast<std::uintptr_t>(start);
    frame->spsr = task_state;
    return frame;
}

void release(Task&) {}

// As after any function, only the registers that a call keeps are as before.
[[gnu::noinline]] void service_call() { asm volatile("svc #0x10" ::: "memory"); }

void halt(const char*) {
    for (;;)
        arch::wait_for_interrupt();
}

} // namespace rtxc::port
