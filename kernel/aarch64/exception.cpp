#include "kernel/interrupts/exception.h"

#include "arch/processor.h"
#include "arch/translation.h"
#include "kernel/abort.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/port.h"

namespace {

std::uint32_t nesting = 0;

kor_crash_type type_of(std::uint32_t exception_class) {
    switch (exception_class) {
    case 0:
    case 44:
        return kor_crash_type::undefined_instruction;
    case 21:
        return kor_crash_type::system_call;
    case 32:
    case 33:
    case 34:
        return kor_crash_type::instruction_abort;
    case 36:
    case 37:
    case 38:
        return kor_crash_type::data_abort;
    case 47:
        return kor_crash_type::system_error;
    default:
        return kor_crash_type::other_exception;
    }
}

constexpr bool skips_instruction(std::uint32_t answer) {
    return answer == KOR_EXCEPTION_SKIP || answer == KOR_EXCEPTION_SKIP + 1;
}

bool accepted_by_hook(kor_frame* frame, kor_crash_type type) {
    const std::uint32_t answer = _kor_exception_ask_hooks(frame, type);
    if (skips_instruction(answer)) frame->pc += 4;
    return answer != KOR_EXCEPTION_DECLINED;
}

} // namespace

/// Every synchronous exception but system calls, and system errors.
extern "C" void _kor_arch_exception(kor_frame* frame, std::uint32_t exception_class) {
    const bool nested = nesting++ != 0;
    const kor_crash_type type = type_of(exception_class);
    frame->fault_address = ARCH_READ(far_el1);
    frame->fault_physical = arch::translate(frame->fault_address);
    frame->syndrome = static_cast<std::uint32_t>(ARCH_READ(esr_el1));
    if (nested || !accepted_by_hook(frame, type)) {
        if (!nested) arch::serror_enable();
        _kor_arch_unhandled_exception(frame, type);
        _kor_abort_with_code(kor_abort_code::unhandled_exception);
    }
    --nesting;
}
