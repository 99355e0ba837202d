// The C library's allocator, over the default heap.

#include "pellum/memory/heap.h"

#include <cstdlib>
#include <cstring>

extern "C" {

void* malloc(std::size_t size) { return general_malloc(&BSP_heap, size); }
void free(void* address) { general_free(&BSP_heap, address); }

void* calloc(std::size_t count, std::size_t size) {
    std::size_t bytes;
    if (__builtin_mul_overflow(count, size, &bytes)) return nullptr;
    void* const memory = general_malloc(&BSP_heap, bytes);
    return memory != nullptr ? std::memset(memory, 0, bytes) : nullptr;
}
}
