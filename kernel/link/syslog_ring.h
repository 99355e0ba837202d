#pragma once
// Log lines in a ring that the host may read. One entry always stays free.

#include "kernel/link/wire.h"

#include <cstdarg>
#include <cstddef>
#include <cstdint>

inline constexpr std::uint32_t SYSLOG_ENTRY_TYPE_UNUSED = 0xffffffff;

struct kor_syslog_ring {
    std::byte* base = nullptr; ///< null: there is no such ring now
    std::uint32_t entries = 0;
    std::uint32_t message_size = 0;
    std::uint32_t wrptr = 0;
    std::uint32_t rdptr = 0;

    static constexpr std::size_t entry_size(std::uint32_t message_size) {
        return sizeof(kor_syslog_entry) + message_size;
    }
    std::size_t bytes() const { return entries * entry_size(message_size); }

    kor_syslog_entry* at(std::uint32_t index) const {
        return reinterpret_cast<kor_syslog_entry*>(base + index * entry_size(message_size));
    }
    std::uint32_t after(std::uint32_t index) const { return (index + 1) % entries; }
    bool full() const { return after(wrptr) == rdptr; }
    bool empty() const { return wrptr == rdptr; }

    /// Frees every entry.
    void reset();
    /// Fills the next entry and answers with its index. There is room.
    std::uint32_t write(std::uint32_t flags, const char* file, std::uint32_t line,
                        const char* format, std::va_list* arguments);
    /// The entry has been read. Entries may be released in any order.
    void release(std::uint32_t index);
    /// Takes over everything that is in the other ring, which is smaller. This one is empty.
    void take_from(kor_syslog_ring& other);
};
