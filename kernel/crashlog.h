#pragma once
// What the host gets to read after a stop: tagged sections, each written by its handler.

#include "kernel/status.h"

#include <cstddef>
#include <cstdint>

/// Writes its section and answers with the bytes written; 0 leaves the section out, and as many as
/// the room or more means that not all did fit. Called with interrupts masked; must not block.
using kor_crashlog_callback = std::size_t (*)(void* argument, std::byte* out, std::size_t room);

/// Sections appear in the order of registration. The tag is four characters, the first one in the
/// top byte.
kor_status KOR_crashlog_register_handler(std::uint32_t tag, std::uint32_t flags,
                                         kor_crashlog_callback callback, void* argument);

/// For a handler that leaves something out although it reports less than its room.
void _kor_crashlog_mark_truncated();
