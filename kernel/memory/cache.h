#pragma once
// Keeping the data cache in step with memory that others read and write. Thread and interrupt
// context.

#include "arch/cache.h"

#include <cstddef>
#include <cstdint>

/// Learns the caches' geometry. Before this every call does nothing, as on a processor without any.
void _kor_cache_init();

void KOR_cache_clean(const void* address, std::size_t size);
void KOR_cache_clean_invalidate(const void* address, std::size_t size);
void KOR_dcache_invalidate(const void* address, std::size_t size);
std::size_t KOR_cache_get_line_size();
std::size_t KOR_cache_get_instruction_line_size();

/// The whole data cache by set and way: cleaned, invalidated or both.
void arm_do_whole_dcache(bool clean, bool invalidate);
/// The same by operation: 1 clean, 2 invalidate, 3 both.
void dcache_op_poc(arch::CacheOperation operation);

/// Makes new code visible to the processor that will run it.
void _kor_cache_publish_code(const void* address, std::size_t size);
