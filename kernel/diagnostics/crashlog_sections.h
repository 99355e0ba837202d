#pragma once
// The writers of a crash log's sections, and the kernel's own sections.

#include "kernel/containers/list.h"
#include "kernel/diagnostics/crashlog.h"

#include <cstddef>
#include <cstdint>

struct kor_crashlog_handler {
    std::uint32_t tag;
    std::uint32_t flags;
    kor_crashlog_callback callback;
    void* argument;
    kor_link<kor_crashlog_handler> link;
};
/// Come first in every log.
extern kor_crashlog_handler _kor_crashlog_own_sections[5];

/// Makes the map of the address space part of crash logs.
kor_status _kor_crashlog_add_memory_map();

struct kor_crash_report {
    kor_crash_type type;
    const kor_frame* frame;
    const char* format; ///< null: no message
    std::va_list* arguments;

    /// How long the whole message is.
    std::size_t print(char* out, std::size_t room) const;
};
/// Null outside the sections' handlers.
extern const kor_crash_report* _kor_crash_being_reported;
