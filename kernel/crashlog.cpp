#include "kernel/crashlog.h"

// There is no buffer to write to yet, so the sections have no reader.

kor_status KOR_crashlog_register_handler(std::uint32_t tag, std::uint32_t,
                                         kor_crashlog_callback callback, void*) {
    return tag && callback ? KOR_ST_OK : KOR_ST_INVALID_ARGUMENT;
}

void _kor_crashlog_mark_truncated() {}
