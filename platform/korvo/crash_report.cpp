/*
 * Writes the crash report through korvo::exception_printer once the kernel's own log is done. The
 * crash type decides first: for some types a short reason is the whole report. Otherwise the frame
 * tells whether a thread or an interrupt was running, and supplies the call stack and the
 * registers.
 */
#include "platform/korvo/crash_report.h"

#include "kernel/diagnostics/backtrace.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/port.h"
#include "kernel/threads/scheduler.h"
#include "platform/korvo/port.h"

#include <iterator>

// Null until InitPlatform sets it, so a crash before that adds no report.
PellumPrinter korvo::exception_printer = nullptr;

namespace {

/// Null for the crashes of which a frame tells more.
const char* reason_without_frame(kor_crash_type type) {
    constexpr auto irq = kor_crash_type{5}, fiq = kor_crash_type{6}, nmi = kor_crash_type{7};
    if (type == irq) return "IRQ";
    if (type == fiq) return "FIQ";
    if (type == nmi || type == kor_crash_type::forced_by_host) return "NMI";
    if (type == kor_crash_type::none || type == kor_crash_type::undefined_instruction)
        return "Unknown";
    return nullptr;
}

} // namespace

void KOR_platform_crashlog_complete(const kor_frame* frame) {
    const PellumPrinter print = korvo::exception_printer;
    if (print == nullptr) return;
    print("\n\n\tException:  ");
    if (const char* const reason = reason_without_frame(KOR_crashlog_get_crashlog_type())) {
        print("%s\n", reason);
        return;
    }
    // What follows reads the frame, so without one the report ends here.
    if (frame == nullptr) {
        print("Error getting exception frame\n");
        return;
    }
    if (_kor_frame_is_in_kernel(frame))
        print("Interrupt Context\n");
    else
        print("Thread %p (%s)\n", static_cast<void*>(_kor_current_thread),
              _kor_current_thread->rt_name);

    // The array bounds the walk: at most 32 calls are listed, and it needs no heap in the middle
    // of a crash.
    std::uint64_t calls[32];
    const std::size_t depth = _kor_arch_backtrace(frame, calls, std::size(calls));
    print("\n\tCall stack:\n");
    for (const unsigned long long address : std::span(calls, depth))
        print("  0x%08llX\n", address);
    print("\n\tRegisters:\n");
    korvo::print_registers(print, *frame);
}
