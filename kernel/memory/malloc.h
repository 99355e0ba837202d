#pragma once
// The standard allocation calls on the kernel's heap. Images know them by their standard names,
// too. Thread context only. Blocks are aligned to 8 bytes; null when memory is short.

#include "kernel/status.h"

#include <cstddef>

extern "C" {
void* _kor_malloc(std::size_t size);
void* _kor_calloc(std::size_t count, std::size_t size);
void* _kor_realloc(void* block, std::size_t size);
void* _kor_aligned_alloc(std::size_t alignment, std::size_t size);
void _kor_free(void* block);
}

std::size_t KOR_heap_size();
/// The sum of all free blocks.
std::size_t KOR_heap_free();
/// Gives the heap more memory, 4096 bytes at least. KOR_ST_OVERLAP when it has some of it already,
/// KOR_ST_NO_MEMORY when it would be the ninth range that touches no other.
kor_status KOR_heap_add_pool(void* base, std::size_t size);
