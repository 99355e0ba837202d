/*
 * Maintains the data cache for an address range line by line, or as a whole once the range is as
 * large as the largest cache level. The three range calls differ only in the operation they hand
 * to maintain. They rely on the geometry that _kor_cache_init fills in; until it has run, zero
 * levels make them and code publishing return at once.
 */
#include "kernel/memory/cache.h"

#include "arch/processor.h"

#include <algorithm>

namespace {

struct {
    unsigned levels = 0; ///< 0: no cache
    std::size_t largest = 0;
    std::size_t data_line = 0;
    std::size_t instruction_line = 0;
} geometry;

using arch::CacheOperation;

void maintain(CacheOperation operation, const void* address, std::size_t size) {
    if (geometry.levels == 0 || size == 0) return;
    // By line a large range would take longer than the whole cache. Invalidating everything would
    // lose what others have written, though.
    if (size >= geometry.largest && operation != CacheOperation::invalidate) {
        dcache_op_poc(operation);
        return;
    }
    arch::data_cache_range(operation, reinterpret_cast<std::uintptr_t>(address), size);
    arch::barrier();
}

} // namespace

void _kor_cache_init() {
    geometry.levels = arch::cache_levels();
    geometry.largest = 0;
    for (unsigned level = 0; level < geometry.levels; ++level)
        geometry.largest = std::max(geometry.largest, arch::data_cache_geometry(level).size());
    geometry.data_line = arch::data_cache_line();
    geometry.instruction_line = arch::instruction_cache_line();
}

void KOR_cache_clean(const void* address, std::size_t size) {
    maintain(CacheOperation::clean, address, size);
}
void KOR_cache_clean_invalidate(const void* address, std::size_t size) {
    maintain(CacheOperation::clean_invalidate, address, size);
}
void KOR_dcache_invalidate(const void* address, std::size_t size) {
    maintain(CacheOperation::invalidate, address, size);
}

std::size_t KOR_cache_get_line_size() { return geometry.data_line; }
std::size_t KOR_cache_get_instruction_line_size() { return geometry.instruction_line; }

void dcache_op_poc(CacheOperation operation) {
    arch::data_cache_all(operation);
    arch::barrier();
}

void arm_do_whole_dcache(bool clean, bool invalidate) {
    // Clean is bit 0 and invalidate bit 1, so both together give 3; with neither, nothing is done.
    const unsigned operation = (clean ? 1u : 0u) | (invalidate ? 2u : 0u);
    if (operation != 0) dcache_op_poc(static_cast<CacheOperation>(operation));
}

void _kor_cache_publish_code(const void* address, std::size_t size) {
    // Without a geometry data_line is 0, and the loop below would never advance.
    if (geometry.levels == 0) return;
    const auto first = reinterpret_cast<std::uintptr_t>(address);
    // Rounds down to a line start: with 64-byte lines, 0x20 bytes from 0x1030 clean the lines at
    // 0x1000 and 0x1040.
    for (std::uintptr_t at = first & ~(geometry.data_line - 1); at < first + size;
         at += geometry.data_line)
        arch::data_cache_line_clean_to_unification(at);
    arch::barrier();
    // Only after the cleaning has finished, or the instruction cache could refill with the old
    // bytes.
    arch::instruction_cache_invalidate();
    arch::barrier();
    arch::instruction_barrier();
}
