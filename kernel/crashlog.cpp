/*
 * Keeps a record of the first crash: its type, program counter and message. Exceptions and the
 * forced stop both go through the same writer, which ignores whatever comes after the first.
 */
#include "kernel/crashlog.h"

#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/port.h"

#include <cstdio>

kor_crash _kor_first_crash;

kor_status KOR_crashlog_register_handler(std::uint32_t tag, std::uint32_t,
                                         kor_crashlog_callback callback, void*) {
    return tag && callback ? KOR_ST_OK : KOR_ST_INVALID_ARGUMENT;
}

kor_crash_type KOR_crashlog_get_crashlog_type() {
    const kor_crash_type type = _kor_first_crash.type;
    // Callers see other_exception as none, though the record keeps it and still blocks later
    // crashes.
    return type == kor_crash_type::other_exception ? kor_crash_type::none : type;
}

void _kor_crashlog_mark_truncated() {}

// The host has lent no buffer yet: the first crash is remembered, and that is all.
kor_status _kor_crashlog_write(kor_crash_type type, const kor_frame* frame, const char* format,
                               std::va_list* arguments) {
    // Keeps an interrupt handler from recording its own crash between the check and the writes.
    const arch::IrqMask masked;
    if (_kor_first_crash.type != kor_crash_type::none) return KOR_ST_NOT_PRESENT;
    _kor_first_crash.type = type;
    _kor_first_crash.program_counter = frame ? _kor_frame_program_counter(frame) : 0;
    // Cuts a long message to fit, with its terminator. Arguments may be null only if the format
    // is.
    if (format)
        std::vsnprintf(_kor_first_crash.message, sizeof _kor_first_crash.message, format,
                       *arguments);
    return KOR_ST_NOT_PRESENT;
}

void _kor_arch_unhandled_exception(const kor_frame* frame, kor_crash_type type) {
    _kor_crashlog_write(type, frame, nullptr, nullptr);
}

void _kor_fiq_crash() {
    // Recorded before the abort, so nothing the abort writes can replace it.
    _kor_crashlog_write(kor_crash_type::forced_by_host, nullptr, nullptr, nullptr);
    _kor_abort_with_code(kor_abort_code::forced_by_host);
}
