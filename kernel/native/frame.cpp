#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/port.h"

#include <cstdarg>

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/common_interface_defs.h>
#endif

namespace {

kor_frame* switch_to = nullptr;

void service() { _kor_frame_set_current(switch_to); }

void irq() {
    if (_kor_arch_interrupt()) _kor_arch_svc_handler();
}

void report(const char* format, ...) {
    std::va_list arguments;
    va_start(arguments, format);
    _kor_crashlog_write(kor_crash_type::data_abort, nullptr, format, &arguments);
    va_end(arguments);
}

/// The processor's registers are another kind's here: a message stands for them.
void fault(const arch::native::Fault& fault) {
#ifdef __SANITIZE_ADDRESS__
    __sanitizer_print_stack_trace();
#endif
    report("data abort, %s %#lx at %#lx", fault.write ? "writing" : "reading", fault.address,
           fault.program_counter);
    _kor_abort_with_code(kor_abort_code::unhandled_exception);
}

void begin(void* argument) {
    const auto* const frame = static_cast<const kor_frame*>(argument);
    frame->trampoline(frame->argument, frame->entry);
}

} // namespace

void _kor_frame_prepare(kor_frame* frame, kor_trampoline trampoline, void (*entry)(void*),
                        void* argument, std::byte*, std::size_t) {
    frame->trampoline = trampoline;
    frame->entry = entry;
    frame->argument = argument;
    arch::native::prepare(frame->context, begin, frame);
}

void _kor_frame_release(kor_frame* frame) { arch::native::release(frame->context); }

void _kor_frame_adopt_boot_context(kor_frame* frame) { _kor_frame_set_current(frame); }

void _kor_frame_switch(kor_frame* next) {
    switch_to = next;
    arch::native::service_call();
}

void _kor_native_install_vectors() {
    arch::native::install(
        {.service = service, .irq = irq, .fiq = _kor_arch_fast_interrupt, .fault = fault});
}

std::uint64_t _kor_frame_program_counter(const kor_frame*) { return 0; }
std::span<const std::byte> _kor_frame_registers(const kor_frame*) { return {}; }
bool _kor_frame_is_in_kernel(const kor_frame*) { return false; }

const std::byte* _kor_arch_image_uuid() {
    static constexpr std::byte none[16] = {};
    return none;
}

void _kor_halt() {
    arch::native::last_words(_kor_first_crash.message);
    arch::stop();
}
