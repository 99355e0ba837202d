#pragma once
// What lies where for the firmware.

#include "pellum/hardware/memory_map.h"

#include <array>

namespace lindu {

// The image, its data and its first heap.
inline constexpr std::uint32_t ram_base = 0;
inline constexpr std::uint32_t ram_size = 16 << 20;
// Behind them the window in which the host can lend memory, at the same address for both.
inline constexpr std::uint32_t shared_base = ram_base + ram_size;
inline constexpr std::uint32_t shared_size = 0x9f000000;
inline constexpr std::uint32_t extra_heap_size_min = 59 << 20;

/// Set in the address of the other view of the same memory: shared memory cached, ours uncached.
/// 0 where there is only one view.
extern const std::uint64_t alias_bit;

/// The whole address space. With `wiring` nobody can reach shared memory at first.
std::array<sMMURegion, 9> memory_regions(bool wiring, std::uint64_t alias);
/// Where the translation tables are, for reports.
std::uint64_t translation_base();

/// The memory that the host has granted for good. Everybody uses it through the cached view.
struct ExtraHeap {
    std::uint64_t base = 0;
    std::uint64_t size = 0;
    bool contains(std::uint64_t address) const { return address - base < size; }
    bool overlaps(std::uint64_t address, std::uint64_t length) const {
        return address < base + size && base < address + length;
    }
};
extern ExtraHeap extra_heap;

} // namespace lindu

/// Shared memory as the firmware's data cache sees it.
std::uint64_t BSP_SHARED_CACHED_VIRTUAL_VP(std::uint64_t address);
