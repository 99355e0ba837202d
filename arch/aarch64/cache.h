/*
 * Reads the cache geometry from the processor's identification registers and issues its cache
 * maintenance instructions by line, by set and way, or for all levels. data_cache_all() joins the
 * two: it walks the levels below cache_levels(), takes the geometry of each and builds one set/way
 * word per line. The selection in CSSELR_EL1 is shared state, so choosing a cache and reading its
 * size has to be one uninterrupted step.
 */
#pragma once

#include "arch/aarch64/sysreg.h"

#include <bit>

namespace arch {

namespace detail {
inline CacheGeometry selected_cache(std::uint64_t selection) {
    // An interrupt that cleans the caches would select another one in between.
    const std::uint64_t masks = ARCH_READ(daif);
    asm volatile("msr daifset, #3" ::: "memory");
    ARCH_WRITE(csselr_el1, selection);
    // Without this isb the size read next could still be that of the cache selected before.
    asm volatile("isb" ::: "memory");
    const std::uint64_t size = ARCH_READ(ccsidr_el1);
    ARCH_WRITE(daif, masks);
    // With the 64-bit index format of later processors the two counts are wider and lie elsewhere.
    const bool wide = (ARCH_READ(id_aa64mmfr2_el1) >> 20 & 0xf) != 0;
    const auto ways = wide ? size >> 3 & 0x1fffff : size >> 3 & 0x3ff;
    const auto sets = wide ? size >> 32 & 0xffffff : size >> 13 & 0x7fff;
    // The fields hold the counts less one. The lowest three bits give the line size as a power of
    // two from 16 up: 2 means 16 << 2 = 64 bytes.
    return {static_cast<std::uint32_t>(sets + 1), static_cast<std::uint32_t>(ways + 1),
            16u << (size & 7)};
}
} // namespace detail

inline unsigned cache_levels() {
    return static_cast<unsigned>(ARCH_READ(clidr_el1) >> 24 & 7); // the level of coherency
}
inline CacheGeometry data_cache_geometry(unsigned level) {
    // Each level has three type bits. 0 is no cache and 1 an instruction cache alone, so data can
    // be held from 2 up.
    const std::uint64_t type = ARCH_READ(clidr_el1) >> (3 * level) & 7;
    return type < 2 ? CacheGeometry{} : detail::selected_cache(level << 1);
}
inline CacheGeometry instruction_cache_geometry() { return detail::selected_cache(1); }
// The field is the logarithm of the line size in 4-byte words: 4 gives 4 << 4 = 64 bytes.
inline std::uint32_t data_cache_line() { return 4u << (ARCH_READ(ctr_el0) >> 16 & 0xf); }
inline std::uint32_t instruction_cache_line() { return 4u << (ARCH_READ(ctr_el0) & 0xf); }

inline void data_cache_line_operation(CacheOperation operation, std::uintptr_t address) {
    switch (operation) {
    case CacheOperation::clean:
        asm volatile("dc cvac, %0" ::"r"(address) : "memory");
        break;
    case CacheOperation::invalidate:
        asm volatile("dc ivac, %0" ::"r"(address) : "memory");
        break;
    default:
        asm volatile("dc civac, %0" ::"r"(address) : "memory");
        break;
    }
}
inline void data_cache_line_clean_to_unification(std::uintptr_t address) {
    asm volatile("dc cvau, %0" ::"r"(address) : "memory");
}
inline void data_cache_set_way(CacheOperation operation, std::uint64_t set_way) {
    switch (operation) {
    case CacheOperation::clean:
        asm volatile("dc csw, %0" ::"r"(set_way) : "memory");
        break;
    case CacheOperation::invalidate:
        asm volatile("dc isw, %0" ::"r"(set_way) : "memory");
        break;
    default:
        asm volatile("dc cisw, %0" ::"r"(set_way) : "memory");
        break;
    }
}
inline void instruction_cache_invalidate() { asm volatile("ic ialluis" ::: "memory"); }

inline void data_cache_all(CacheOperation operation) {
    for (unsigned level = 0; level < cache_levels(); ++level) {
        const CacheGeometry cache = data_cache_geometry(level);
        if (cache.line == 0) continue;
        // The word holds the way in its top bits, the set above the line offset, the level below.
        const int way_shift = 32 - std::bit_width(cache.ways - 1);
        // With 4 ways bit_width(3) is 2, so the way starts at bit 30; a 64-byte line puts the set
        // at bit 6.
        const int set_shift = std::countr_zero(cache.line);
        for (std::uint64_t way = 0; way < cache.ways; ++way)
            for (std::uint64_t set = 0; set < cache.sets; ++set)
                data_cache_set_way(operation, way << way_shift | set << set_shift | level << 1);
    }
    ARCH_WRITE(csselr_el1, 0);
}

} // namespace arch
