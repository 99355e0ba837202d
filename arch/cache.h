#pragma once
// Cache maintenance and geometry. Lines are named by virtual address; whole levels by set and way.

#include <cstddef>
#include <cstdint>

namespace arch {

/// The two bits are what each operation is made of.
enum class CacheOperation : std::uint8_t { clean = 1, invalidate = 2, clean_invalidate = 3 };

struct CacheGeometry {
    std::uint32_t sets = 0;
    std::uint32_t ways = 0;
    std::uint32_t line = 0; ///< bytes
    constexpr std::size_t size() const { return std::size_t{sets} * ways * line; }
};

// --- geometry; levels count from 0 ---
unsigned cache_levels();                           ///< up to the level of coherency; 0: no cache
CacheGeometry data_cache_geometry(unsigned level); ///< all zero without a data or unified cache
CacheGeometry instruction_cache_geometry();        ///< of the first level
std::uint32_t data_cache_line();                   ///< smallest in the system, bytes
std::uint32_t instruction_cache_line();

// --- operations; none waits: end each series with barrier() of processor.h ---
void data_cache_line_operation(CacheOperation operation, std::uintptr_t address);
void data_cache_line_clean_to_unification(std::uintptr_t address);
void data_cache_set_way(CacheOperation operation, std::uint64_t set_way);
void instruction_cache_invalidate();

/// Every line that holds a byte of the range, to the point of coherency.
inline void data_cache_range(CacheOperation operation, std::uintptr_t address, std::size_t size) {
    const std::uintptr_t line = data_cache_line();
    for (std::uintptr_t at = address & ~(line - 1); at < address + size; at += line)
        data_cache_line_operation(operation, at);
}

/// Every line of every level up to the point of coherency.
void data_cache_all(CacheOperation operation);

} // namespace arch

#ifdef FW_IMAGE
#include "arch/aarch64/cache.h"
#else
#include "arch/native/cache.h"
#endif
