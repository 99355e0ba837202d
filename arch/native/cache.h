/*
 * Replaces the processor's cache instructions in the native build: the geometry is fixed, while
 * operations on lines and on the whole data cache go to the model in native. Each operation also
 * leaves a count in the shared cache_work.
 */
#pragma once
// Two levels, as such cores have; caches.h tells what a line operation does. Operations by set and
// way only count.

#include <array>

namespace arch {

namespace native {
// The arrays have four places because the operation's value, 1 to 3, is the index.
struct CacheWork {
    // each by operation
    std::array<std::uint64_t, 4> lines = {};
    std::array<std::uint64_t, 4> sets_and_ways = {};
    std::array<std::uint64_t, 4> whole_cache = {};
    std::uint64_t lines_to_unification = 0;
    std::uint64_t instruction_invalidations = 0;
};
inline CacheWork cache_work;
void maintain_line(CacheOperation operation, std::uintptr_t address);
void maintain_all(CacheOperation operation);
} // namespace native

inline unsigned cache_levels() { return 2; }
// Level 0 has 256 * 4 * 64 bytes = 64 KB, any other 1024 * 8 * 64 bytes = 512 KB.
inline CacheGeometry data_cache_geometry(unsigned level) {
    return level == 0 ? CacheGeometry{256, 4, 64} : CacheGeometry{1024, 8, 64};
}
inline CacheGeometry instruction_cache_geometry() { return {256, 4, 64}; }
inline std::uint32_t data_cache_line() { return 64; }
inline std::uint32_t instruction_cache_line() { return 64; }

// Counts the request even if the address isn't cached and the model therefore does nothing.
inline void data_cache_line_operation(CacheOperation operation, std::uintptr_t address) {
    native::maintain_line(operation, address);
    ++native::cache_work.lines[static_cast<std::size_t>(operation)];
}
inline void data_cache_line_clean_to_unification(std::uintptr_t) {
    ++native::cache_work.lines_to_unification;
}
inline void data_cache_set_way(CacheOperation operation, std::uint64_t) {
    ++native::cache_work.sets_and_ways[static_cast<std::size_t>(operation)];
}
inline void instruction_cache_invalidate() { ++native::cache_work.instruction_invalidations; }

// Adds one per call, however many lines the model goes through; lines stays as it is.
inline void data_cache_all(CacheOperation operation) {
    native::maintain_all(operation);
    ++native::cache_work.whole_cache[static_cast<std::size_t>(operation)];
}

} // namespace arch
