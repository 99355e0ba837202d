/*
 * Collects formatted text in a fixed buffer and later passes it to the logger line by line, after
 * which the buffer is empty again.
 */
#include "platform/lindu/early_log.h"

#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

char lines[2048];
std::size_t used = 0;

} // namespace

int lindu::print_early(const char* format, va_list arguments) {
    const std::size_t room = sizeof(lines) - used;
    const int wanted = std::vsnprintf(lines + used, room, format, arguments);
    if (wanted <= 0) return wanted;
    // vsnprintf answers the length it wanted, not what fitted. With 2040 characters used, room is
    // 8 and a text of 20 keeps 7; used stops at 2047, so room never falls to 0.
    const std::size_t length = std::min(static_cast<std::size_t>(wanted), room - 1);
    used += length;
    return static_cast<int>(length);
}

void lindu::print_waiting_lines() {
    for (const char* at = lines; at != lines + used;) {
        const auto* const end = static_cast<const char*>(
            std::memchr(at, '\n', static_cast<std::size_t>(lines + used - at)));
        const char* const next = end != nullptr ? end + 1 : lines + used;
        CLogger::Print("%.*s", static_cast<int>(next - at), at);
        at = next;
    }
    used = 0;
}
