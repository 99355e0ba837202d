#include "kernel/abort.h"

#include "arch/processor.h"
#ifndef FW_IMAGE
#include "arch/native/processor.h"
#endif

#include <cstdarg>
#include <cstdio>

void KOR_abort(const char* format, ...) {
    arch::irq_disable();
    char message[256];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(message, sizeof message, format, arguments);
    va_end(arguments);
#ifndef FW_IMAGE
    arch::native::last_words(message);
#endif
    _kor_abort_with_code(kor_abort_code::aborted);
}

void _kor_abort_with_code(kor_abort_code) { arch::stop(); }
