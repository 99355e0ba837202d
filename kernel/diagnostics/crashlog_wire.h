#pragma once
// A crash log as the host reads it: a header, sections, and the header once more at the end.

#include "arch/tag.h"

#include <cstdint>

struct kor_crashlog_header {
    static constexpr std::uint32_t expected_magic = arch::tag("CLHE");
    static constexpr std::uint32_t current_format = 0x301;
    static constexpr std::uint32_t unfinished = 0xffffffff;

    // In the flags, above the crash type.
    static constexpr std::uint32_t being_written = 1 << 8;
    static constexpr std::uint32_t crashed_again = 1 << 9;
    static constexpr std::uint32_t cut = 1 << 11;         ///< something found no room
    static constexpr std::uint32_t cut_further = 1 << 12; ///< and that was not all

    std::uint32_t magic;
    std::uint32_t format;
    std::uint32_t used; ///< bytes, with the header and what follows it
    std::uint32_t flags;
    std::uint64_t second_program_counter; ///< of a crash during or after the first one
    std::uint32_t second_type;
    std::uint32_t state; ///< unfinished, or 0
};
static_assert(sizeof(kor_crashlog_header) == 32);

struct kor_crashlog_section {
    static constexpr std::uint32_t alignment = 16; ///< of the data's size, too

    std::uint32_t tag;
    std::uint32_t reserved;
    std::uint32_t flags; ///< the handler's own
    std::uint32_t size;  ///< this head and the data
};
static_assert(sizeof(kor_crashlog_section) == 16);
