#include "arch/processor.h"
#include "kernel/interrupts/exception.h"

namespace {

constinit kor_list<kor_exception_hook, &kor_exception_hook::link> hooks;

constexpr bool is_handled(std::uint32_t answer) { return (answer & 0x9fff0000) == 0x10000; }

std::uint32_t kind_of(kor_crash_type type) {
    switch (type) {
    case kor_crash_type::undefined_instruction:
        return kor_exception_kinds::undefined_instructions;
    case kor_crash_type::instruction_abort:
        return kor_exception_kinds::instruction_aborts;
    case kor_crash_type::data_abort:
    case kor_crash_type::system_error:
        return kor_exception_kinds::data_aborts;
    default:
        return 0;
    }
}

} // namespace

void _kor_exception_hook_add(kor_exception_hook* hook) {
    const arch::IrqMask masked;
    hooks.push_back(hook);
}

std::uint32_t _kor_exception_ask_hooks(kor_frame* frame, kor_crash_type type) {
    for (const kor_exception_hook* hook = hooks.first(); hook; hook = hooks.next(hook)) {
        if ((hook->kinds & kind_of(type)) == 0) continue;
        const std::uint32_t answer = hook->callback(frame, type);
        if (is_handled(answer)) return answer;
    }
    return KOR_EXCEPTION_DECLINED;
}
