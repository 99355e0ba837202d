#pragma once
// The page that the host lends for the time in which one of the two may switch the processor off.

#include <cstddef>
#include <cstdint>

struct kor_handoff_page {
    std::uint64_t reserved;
    std::uint64_t marker;
    std::uint8_t host_claims;
    std::uint8_t kernel_claims;
    std::uint16_t reserved_2;
    std::uint32_t turn;       ///< 1: the kernel's
    std::uint32_t unknown_18; ///< all ones from the start on
    std::byte reserved_3[0x638 - 0x1c];
    std::uint8_t stopped; ///< the kernel will never run again
};
static_assert(offsetof(kor_handoff_page, turn) == 0x14);
static_assert(offsetof(kor_handoff_page, stopped) == 0x638);

/// Null when the host has lent none.
extern volatile kor_handoff_page* _kor_handoff;

/// Maps the page and leaves the marker.
void _kor_handoff_init(std::uint64_t physical);
void _kor_handoff_set_stopped(bool stopped);
