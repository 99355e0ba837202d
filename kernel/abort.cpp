#include "kernel/abort.h"

#include "arch/processor.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/port.h"

#include <cstdarg>

std::uint32_t _kor_abort_code;

void KOR_abort(const char* format, ...) {
    arch::irq_disable();
    std::va_list arguments;
    va_start(arguments, format);
    _kor_crashlog_write(kor_crash_type::aborted, nullptr, format, &arguments);
    va_end(arguments);
    _kor_abort_with_code(kor_abort_code::aborted);
}

void _kor_abort_with_code(kor_abort_code code) {
    arch::irq_disable();
    _kor_abort_code = static_cast<std::uint32_t>(code);
    _kor_halt();
}
