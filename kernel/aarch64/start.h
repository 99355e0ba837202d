#pragma once
// What the start code finds out and leaves for the bootstrap, and for the next start after a sleep.

#include "kernel/aarch64/start_layout.h"
#include "kernel/memory/translation_tables.h"

#include <cstddef>
#include <cstdint>

struct kor_start_record {
    std::uint64_t top_tables[2];  ///< of the lower and the upper half
    std::uint64_t vectors;        ///< where translation is switched on into
    std::uint64_t system_control; ///< what switches it on
    std::uint64_t resume_address; ///< 0: a cold start
    std::uint64_t text_offset;    ///< physical minus linked address
    std::uint64_t data_offset;
    std::uint64_t loader_argument;
    kor_translation_tables tables;
};
static_assert(offsetof(kor_start_record, top_tables) == START_TABLES);
static_assert(offsetof(kor_start_record, vectors) == START_VECTORS);
static_assert(offsetof(kor_start_record, resume_address) == START_RESUME);

/// Translation control and memory attributes for the layout.
void _kor_mmu_configure(const kor_layout& layout);
