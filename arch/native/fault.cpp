// What takes the firmware out of its course against its will: a memory access that the operating
// system refuses becomes an exception, and an endless loop that nothing can reach becomes a stop.

#include "arch/native/stack.h"
#include "arch/native/state.h"

#include <array>
#include <csignal>
#include <cstdio>
#include <sys/time.h>
#include <ucontext.h>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif

namespace arch::native {

namespace {

constexpr int page_fault_was_write = 2; // a bit of the processor's error code
constexpr std::size_t red_zone = 128;   // below the stack pointer, in use without being claimed

// Long calculations of a test without any register or counter access stay below this.
constexpr std::chrono::seconds spin_limit(15);

Fault fault;
bool is_spinning = false; ///< found to be so once, and on its way to the stop
struct sigaction before;  // AddressSanitizer's, or the system's default

bool has_room(std::uintptr_t stack_pointer) {
    constexpr std::size_t enough = 32 * 1024;
    const auto base = reinterpret_cast<std::uintptr_t>(running_stack()->base);
    return stack_pointer > base + enough && stack_pointer <= base + running_stack()->size;
}

/// Makes the interrupted code go on in `target`, as if it had called it: nothing of the firmware
/// ever runs inside a signal handler. False where its stack has no room.
bool divert(void* context, void (*target)()) {
    auto& registers = static_cast<ucontext_t*>(context)->uc_mcontext.gregs;
    const auto stack_pointer = static_cast<std::uintptr_t>(registers[REG_RSP]);
    if (!has_room(stack_pointer)) return false;
    auto* const frame =
        reinterpret_cast<std::uintptr_t*>((stack_pointer - red_zone) & ~std::uintptr_t{15}) - 1;
    *frame = fault.program_counter = static_cast<std::uintptr_t>(registers[REG_RIP]);
    registers[REG_RSP] = static_cast<greg_t>(reinterpret_cast<std::uintptr_t>(frame));
    registers[REG_RIP] = static_cast<greg_t>(reinterpret_cast<std::uintptr_t>(target));
    return true;
}

void on_refused_access(int signal, siginfo_t* info, void* context) {
    const auto& registers = static_cast<ucontext_t*>(context)->uc_mcontext.gregs;
    fault.address = reinterpret_cast<std::uintptr_t>(info->si_addr);
    fault.write = (registers[REG_ERR] & page_fault_was_write) != 0;
    const auto arrive = [] {
        const Fault seen = fault;
        enter_fault(seen);
    };
    const bool is_wanted = cpu.running && cpu.vectors.fault != nullptr;
    if (!is_wanted || !divert(context, arrive))
        sigaction(signal, &before, nullptr); // the access is repeated and reported as a crash
}

[[noreturn]] void report_spinning() {
    std::array<char, 500> place;
    std::snprintf(place.data(), place.size(), "0x%llx",
                  static_cast<unsigned long long>(fault.program_counter));
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_symbolize_pc(reinterpret_cast<void*>(fault.program_counter + 1), "%f, %s:%l",
                             place.data(), place.size());
#endif
    std::array<char, 600> text;
    std::snprintf(text.data(), text.size(), "the firmware spins for ever in %s", place.data());
    last_words(text.data());
    stop();
}

/// Comes after each `spin_limit` of processor time.
void on_tick(int, siginfo_t*, void* context) {
    static std::uint64_t time_before = never;
    if (cpu.running && now() == time_before && !is_spinning)
        is_spinning = divert(context, report_spinning);
    time_before = now();
}

void handle(int signal, void (*handler)(int, siginfo_t*, void*), struct sigaction* old) {
    struct sigaction action = {};
    action.sa_sigaction = handler;
    action.sa_flags = SA_SIGINFO | SA_ONSTACK | SA_RESTART;
    sigaction(signal, &action, old);
}

} // namespace

void catch_faults() {
    is_spinning = false;
    static bool caught = false;
    if (!caught) {
        handle(SIGSEGV, on_refused_access, &before);
        handle(SIGVTALRM, on_tick, nullptr);
    }
    caught = true;
    limit_spinning(spin_limit);
}

void limit_spinning(std::chrono::milliseconds processor_time) {
    using namespace std::chrono;
    const auto whole = duration_cast<seconds>(processor_time);
    const timeval period{whole.count(), microseconds(processor_time - whole).count()};
    const itimerval timer{period, period};
    setitimer(ITIMER_VIRTUAL, &timer, nullptr);
}

} // namespace arch::native
