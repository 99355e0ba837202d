#include "kernel/exception.h"

#include "arch/processor.h"
#include "arch/translation.h"
#include "kernel/abort.h"
#include "kernel/crashlog.h"
#include "kernel/port.h"

namespace {

kor_list<kor_exception_hook, &kor_exception_hook::link> hooks;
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

constexpr bool is_handled(std::uint32_t answer) { return (answer & 0x9fff0000) == 0x10000; }
constexpr bool skips_instruction(std::uint32_t answer) {
    return answer == KOR_EXCEPTION_SKIP || answer == KOR_EXCEPTION_SKIP + 1;
}

bool accepted_by_hook(kor_frame* frame, kor_crash_type type) {
    if (type != kor_crash_type::data_abort && type != kor_crash_type::system_error) return false;
    for (const kor_exception_hook* hook = hooks.first(); hook; hook = hooks.next(hook)) {
        const std::uint32_t answer = hook->callback(frame, type);
        if (!is_handled(answer)) continue;
        if (skips_instruction(answer)) frame->pc += 4;
        return true;
    }
    return false;
}

} // namespace

void _kor_exception_hook_add(kor_exception_hook* hook) {
    const arch::IrqMask masked;
    hooks.push_back(hook);
}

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
