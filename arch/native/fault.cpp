// A memory access that the operating system refuses becomes an exception of the firmware.

#include "arch/native/stack.h"
#include "arch/native/state.h"

#include <csignal>
#include <ucontext.h>

namespace arch::native {

namespace {

constexpr int page_fault_was_write = 2; // a bit of the processor's error code
constexpr std::size_t red_zone = 128;   // below the stack pointer, in use without being claimed

Fault fault;
struct sigaction before; // AddressSanitizer's, or the system's default

[[noreturn]] void arrive() {
    const Fault seen = fault;
    enter_fault(seen);
}

bool has_room(std::uintptr_t stack_pointer) {
    constexpr std::size_t enough = 32 * 1024;
    const auto base = reinterpret_cast<std::uintptr_t>(running_stack()->base);
    return stack_pointer > base + enough && stack_pointer <= base + running_stack()->size;
}

/// Makes the interrupted code go on in arrive(), as if it had called it: nothing of the firmware
/// ever runs inside a signal handler.
void on_signal(int signal, siginfo_t* info, void* context) {
    auto& registers = static_cast<ucontext_t*>(context)->uc_mcontext.gregs;
    const auto stack_pointer = static_cast<std::uintptr_t>(registers[REG_RSP]);
    if (!fault_is_wanted() || !has_room(stack_pointer)) {
        sigaction(signal, &before, nullptr); // the access is repeated and reported as a crash
        return;
    }
    fault.address = reinterpret_cast<std::uintptr_t>(info->si_addr);
    fault.program_counter = static_cast<std::uintptr_t>(registers[REG_RIP]);
    fault.write = (registers[REG_ERR] & page_fault_was_write) != 0;
    auto* const frame =
        reinterpret_cast<std::uintptr_t*>((stack_pointer - red_zone) & ~std::uintptr_t{15}) - 1;
    *frame = fault.program_counter;
    registers[REG_RSP] = static_cast<greg_t>(reinterpret_cast<std::uintptr_t>(frame));
    registers[REG_RIP] = static_cast<greg_t>(reinterpret_cast<std::uintptr_t>(arrive));
}

} // namespace

void catch_faults() {
    static bool caught = false;
    if (caught) return;
    caught = true;
    struct sigaction action = {};
    action.sa_sigaction = on_signal;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    sigaction(SIGSEGV, &action, &before);
}

} // namespace arch::native
