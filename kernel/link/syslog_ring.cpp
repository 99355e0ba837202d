#include "kernel/link/syslog_ring.h"

#include "arch/processor.h"
#include "kernel/memory/cache.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

/// Of a long name the end tells more.
void write_source(kor_syslog_entry& entry, const char* file, std::uint32_t line) {
    char place[12];
    const auto place_size =
        static_cast<std::size_t>(std::snprintf(place, sizeof place, ":%u", line));
    const std::size_t length = std::strlen(file);
    const std::size_t shown = std::min(length, sizeof entry.source - 1 - place_size);
    std::memcpy(entry.source, file + length - shown, shown);
    std::memcpy(entry.source + shown, place, place_size + 1);
}

} // namespace

void kor_syslog_ring::reset() {
    wrptr = rdptr = 0;
    for (std::uint32_t i = 0; i < entries; ++i)
        at(i)->type = SYSLOG_ENTRY_TYPE_UNUSED;
    KOR_cache_clean(base, bytes());
}

std::uint32_t kor_syslog_ring::write(std::uint32_t flags, const char* file, std::uint32_t line,
                                     const char* format, std::va_list* arguments) {
    const std::uint32_t index = wrptr;
    kor_syslog_entry& entry = *at(index);
    entry.zero = 0;
    write_source(entry, file, line);
    const int length = std::vsnprintf(entry.message(), message_size, format, *arguments);
    const bool is_cut = length >= static_cast<int>(message_size);
    entry.type = flags | (is_cut ? kor_syslog_entry::cut : 0);
    KOR_cache_clean(&entry, entry_size(message_size));
    wrptr = after(index); // last: a release in between would pass over an entry that looks free
    return index;
}

void kor_syslog_ring::release(std::uint32_t index) {
    at(index)->type = SYSLOG_ENTRY_TYPE_UNUSED;
    arch::memory_barrier();
    while (!empty() && at(rdptr)->type == SYSLOG_ENTRY_TYPE_UNUSED)
        rdptr = after(rdptr);
}

void kor_syslog_ring::take_from(kor_syslog_ring& other) {
    for (; !other.empty(); other.rdptr = other.after(other.rdptr)) {
        std::memcpy(static_cast<void*>(at(wrptr)), other.at(other.rdptr), entry_size(message_size));
        wrptr = after(wrptr);
    }
    other.reset();
    KOR_cache_clean(base, bytes());
}
