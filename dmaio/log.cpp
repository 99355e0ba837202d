/*
 * Appends formatted text to the host's buffer, one bounded piece at a time, and writes it out of
 * the cache at once.
 */
#include "dmaio/log.h"

#include "kernel/memory/cache.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

namespace dmaio {

constinit Log log;

void dma_log_printf(const char* format, ...) {
    constexpr std::uint32_t longest = 64, margin = 2;
    if (log.buffer.data == nullptr) return;
    // A buffer of 70 bytes drops even the first text, as 4 + 64 + 2 reaches its size; one of 71
    // takes it.
    if (std::uint64_t{log.position} + longest + margin >= log.buffer.size) return;

    char* const text = reinterpret_cast<char*>(log.buffer.data) + log.position;
    std::va_list arguments;
    va_start(arguments, format);
    const int length = std::vsnprintf(text, longest, format, arguments);
    va_end(arguments);
    // vsnprintf returns the length before cutting, so 80 counts as 63 and a failure as 0. The zero
    // at the end isn't counted, and the next text overwrites it.
    log.position += static_cast<std::uint32_t>(std::clamp<int>(length, 0, longest - 1));
    KOR_cache_clean(text, longest);
}

} // namespace dmaio
