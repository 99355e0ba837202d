#pragma once
// The trace buffer as the host reads it: a ring of these, in the block tagged 'TBUF'.

#include <cstdint>

struct sTraceEntry {
    static constexpr std::uint32_t in_use = 1u << 31;

    std::uint32_t flags; ///< in_use, and in bits 0-15 the number of lines so far
    std::uint32_t category;
    std::uint64_t timeCode;
    char text[128];
};
static_assert(sizeof(sTraceEntry) == 144);
