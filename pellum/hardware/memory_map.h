#pragma once
// The firmware's translation tables, as the platform builds them.

#include <cstddef>
#include <cstdint>

enum ARM_MEMORY_REGION_ATTRIBUTES : std::uint32_t {
    ARM_MEMORY_NO_ACCESS = 0,
    ARM_MEMORY_UNCACHED = 1,
    ARM_MEMORY_CACHED = 2,
    ARM_MEMORY_DEVICE = 5,
};

/// Addresses and length are whole pages; length 0: nothing.
struct sMMURegion {
    std::uint64_t physical;
    std::uint64_t virtualBase;
    std::uint64_t length;
    bool executable;
    bool blockMappable; ///< false: single pages get other attributes later
    ARM_MEMORY_REGION_ATTRIBUTES attributes;
};

/// Builds the tables and turns translation and caches on. With `wiring` nobody can reach shared
/// memory until it is wired.
void BSP_mmu_init(bool wiring);
/// Gives the pages of the region's virtual range its attributes. They stay where they lead to.
int MMUReconfigure(const sMMURegion& region);
std::uint64_t MMUPhysicalAddress(std::uint64_t virtualAddress);
