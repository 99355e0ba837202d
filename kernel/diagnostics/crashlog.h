#pragma once
// What the host gets to read after a stop: tagged sections, each written by its handler.

#include "kernel/status.h"

#include <cstdarg>
#include <cstddef>
#include <cstdint>

struct kor_frame;

/// Why the firmware stops, as its crash log says.
enum class kor_crash_type : std::uint32_t {
    none = 0,
    undefined_instruction = 1, ///< also a floating-point exception
    system_call = 2,
    instruction_abort = 3, ///< also a misaligned program counter
    data_abort = 4,        ///< also a misaligned stack
    other_exception = 9,
    system_error = 10,
    aborted = 32,
    forced_by_host = 33,
    requested_by_host = 34,
    snapshot = 64, ///< from here on: the firmware goes on
};

/// Writes its section and answers with the bytes written; 0 leaves the section out, and as many as
/// the room or more means that not all did fit. Called with interrupts masked; must not block.
using kor_crashlog_callback = std::size_t (*)(void* argument, std::byte* out, std::size_t room);

/// Sections appear in the order of registration. The tag is four characters, the first one in the
/// top byte.
kor_status KOR_crashlog_register_handler(std::uint32_t tag, std::uint32_t flags,
                                         kor_crashlog_callback callback, void* argument);

/// Where crash logs go: memory that the host can read. Null and 0 take it away.
/// KOR_ST_BUFFER_TOO_SMALL below 1024 bytes.
kor_status KOR_crashlog_init(void* buffer, std::size_t size);

/// What the crash log is written for; none also for exceptions without a type of their own.
kor_crash_type KOR_crashlog_get_crashlog_type();

/// For a handler that leaves something out although it reports less than its room.
void _kor_crashlog_mark_truncated();

/// Writes a crash log. The frame and the message may be null. KOR_ST_NOT_PRESENT when there is no
/// memory for it.
kor_status _kor_crashlog_write(kor_crash_type type, const kor_frame* frame, const char* format,
                               std::va_list* arguments);
/// The same for a fault that no handler accepted.
void _kor_arch_unhandled_exception(const kor_frame* frame, kor_crash_type type);
/// The host wants a log: a snapshot, or the firmware's last one.
void _kor_crashlog_request(kor_crash_type type);
/// The host has raised the fast interrupt to get a crash report.
[[noreturn]] void _kor_fiq_crash();
/// The host has read a snapshot.
void _kor_crashlog_clear();

/// The first crash since the start, also where there was no memory for a log.
struct kor_crash {
    kor_crash_type type;
    std::uint64_t program_counter; ///< 0 without a frame
    char message[256];
};
extern kor_crash _kor_first_crash;
