#pragma once
// The allocator of images whose kernel has none: the whole image's heap, and heaps over other
// memory. A search goes on where the last one ended; free neighbours join.
//
// In an image, the library pellum_malloc puts malloc and free over the default heap.

#include "pellum/types.h"

/// Stands one granule before a block's data, which is what its tag says.
struct sHeapBlock {
    static constexpr std::uint64_t used = 1;
    static constexpr std::uint64_t split = 2; ///< lies right behind the block before it in the list

    std::uint64_t tag;
    sHeapBlock* previous;
    sHeapBlock* next;
    std::size_t size; ///< of the data
};

struct sGeneralHeap {
    using CacheHook = void (*)(void* header, std::size_t alignment);

    std::size_t alignment = 1;   ///< a power of two: of all sizes, and what a header takes
    CacheHook written = nullptr; ///< after each change of a header, where others read them, too
    sHeapBlock* first = nullptr;
    sHeapBlock* rover = nullptr; ///< the next search begins here
    std::size_t allocatedBytes = 0, allocatedBytesWatermark = 0;
    std::size_t freeBytes = 0;
    std::size_t blocks = 0;
    std::size_t allocatedBlocks = 0, allocatedBlocksWatermark = 0;
};
extern sGeneralHeap BSP_heap;

/// Makes the default heap over a region, before anything allocates. Returns its alignment.
std::size_t BSP_heap_init(void* base, std::size_t size);
/// Adds a region to it.
void BSP_heap_append(void* base, std::size_t size);
/// From now on these two stand around every operation on any heap. Null: one thread only.
void BSP_heap_multitasking(void (*lock)(long), void (*unlock)(long), long argument);

/// A heap over other memory; its descriptor comes from malloc. Null when that has none left.
sGeneralHeap* general_heap_init(sGeneralHeap::CacheHook written, std::size_t alignment, void* base,
                                std::size_t size);
void* general_malloc(sGeneralHeap* heap, std::size_t size); ///< null: no room
/// Ignores what isn't the data of a block in use.
void general_free(sGeneralHeap* heap, void* address);

/// For memory that hardware reads or writes. In an image all of the heap will do. Inside a Linux
/// process only the default heap does, which the host grants: `new` lies beyond 32 bits there.
std::byte* dma_memory_new(std::size_t size); ///< null: no room
void dma_memory_delete(void* memory);

inline std::size_t heap_space_free() { return BSP_heap.freeBytes; }
inline std::size_t heap_space_allocated() { return BSP_heap.allocatedBytes; }
void heap_stats(PellumPrinter print);
