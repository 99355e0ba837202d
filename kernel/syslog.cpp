/*
 * Drops messages of any level but 0; one of level 0 is written to the crash log and then aborts.
 */
#include "kernel/syslog.h"

#include "kernel/abort.h"
#include "kernel/crashlog.h"

void _kor_syslog_vprintf(std::uint32_t level, const char*, std::uint32_t, const char* format,
                         std::va_list arguments) {
    if (level != 0) return;
    std::va_list copy;
    va_copy(copy, arguments);
    _kor_crashlog_write(kor_crash_type::aborted, nullptr, format, &copy);
    _kor_abort_with_code(kor_abort_code::aborted);
}
