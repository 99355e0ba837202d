#include "pellum/memory/heap.h"

#include "arch/cache.h"
#include "arch/round_up.h"
#include "arch/sanitizer.h"

#include <algorithm>
#include <cstdlib>
#include <new>

sGeneralHeap BSP_heap;

namespace {

struct Hooks {
    void (*lock)(long);
    void (*unlock)(long);
    long argument;
};
Hooks hooks;

/// The hooks may change while it lives.
class HeapLock {
  public:
    HeapLock() : hooks_(hooks) {
        if (hooks_.lock != nullptr) hooks_.lock(hooks_.argument);
    }
    ~HeapLock() {
        if (hooks_.unlock != nullptr) hooks_.unlock(hooks_.argument);
    }
    HeapLock(const HeapLock&) = delete;
    HeapLock& operator=(const HeapLock&) = delete;

  private:
    const Hooks hooks_;
};

constexpr std::uint64_t flags = sHeapBlock::used | sHeapBlock::split;

std::byte* data(const sGeneralHeap& heap, sHeapBlock* block) {
    return reinterpret_cast<std::byte*>(block) + heap.alignment;
}
std::uint64_t tag(const sGeneralHeap& heap, sHeapBlock* block) {
    return reinterpret_cast<std::uintptr_t>(data(heap, block));
}
bool is_free(const sGeneralHeap& heap, sHeapBlock* block) {
    return (block->tag & ~sHeapBlock::split) == tag(heap, block);
}
void written(const sGeneralHeap& heap, sHeapBlock* block) {
    if (heap.written != nullptr && block != nullptr) heap.written(block, heap.alignment);
}

/// A free block in the list behind `previous`.
sHeapBlock* insert(sGeneralHeap& heap, std::byte* at, std::uint64_t flag, sHeapBlock* previous,
                   std::size_t size) {
    arch::unpoison(at, heap.alignment);
    auto* const block = reinterpret_cast<sHeapBlock*>(at);
    sHeapBlock* const next = previous != nullptr ? previous->next : nullptr;
    *block = {tag(heap, block) | flag, previous, next, size};
    written(heap, block);
    if (previous != nullptr) {
        previous->next = block;
        written(heap, previous);
    }
    if (next != nullptr) {
        next->previous = block;
        written(heap, next);
    }
    ++heap.blocks;
    heap.freeBytes += size;
    return block;
}

/// A region that has no room for a block is left out.
void add_region(sGeneralHeap& heap, void* base, std::size_t size) {
    std::byte* const begin = arch::round_up(static_cast<std::byte*>(base), heap.alignment);
    const std::size_t lost =
        static_cast<std::size_t>(begin - static_cast<std::byte*>(base)) + heap.alignment;
    if (size <= lost) return;
    sHeapBlock* last = heap.rover;
    while (last != nullptr && last->next != nullptr)
        last = last->next;
    arch::poison(begin, size - lost + heap.alignment);
    sHeapBlock* const block = insert(heap, begin, 0, last, size - lost);
    if (last == nullptr) heap.first = heap.rover = block;
}

sHeapBlock* find(const sGeneralHeap& heap, std::size_t need) {
    sHeapBlock* block = heap.rover;
    if (block == nullptr) return nullptr;
    do {
        if (block->size >= need && is_free(heap, block)) return block;
        block = block->next != nullptr ? block->next : heap.first;
    } while (block != heap.rover);
    return nullptr;
}

/// Joins a block to the free one right before it.
void absorb(sGeneralHeap& heap, sHeapBlock* before, const sHeapBlock* block) {
    before->next = block->next;
    before->size += heap.alignment + block->size;
    written(heap, before);
    if (before->next != nullptr) {
        before->next->previous = before;
        written(heap, before->next);
    }
    heap.freeBytes += heap.alignment;
    --heap.blocks;
}

bool joins_previous(const sGeneralHeap& heap, const sHeapBlock* block) {
    return (block->tag & sHeapBlock::split) != 0 && block->previous != nullptr &&
           is_free(heap, block->previous);
}

} // namespace

std::size_t BSP_heap_init(void* base, std::size_t size) {
    hooks = {};
    BSP_heap = {.alignment = arch::data_cache_line()};
    add_region(BSP_heap, base, size);
    return BSP_heap.alignment;
}

void BSP_heap_append(void* base, std::size_t size) {
    const HeapLock lock;
    add_region(BSP_heap, base, size);
}

void BSP_heap_multitasking(void (*lock)(long), void (*unlock)(long), long argument) {
    hooks = {lock, unlock, argument};
}

sGeneralHeap* general_heap_init(sGeneralHeap::CacheHook written, std::size_t alignment, void* base,
                                std::size_t size) {
    auto* const heap = static_cast<sGeneralHeap*>(std::malloc(sizeof(sGeneralHeap)));
    if (heap == nullptr) return nullptr;
    *heap = {.alignment = alignment, .written = written};
    add_region(*heap, base, size);
    return heap;
}

void* general_malloc(sGeneralHeap* heap, std::size_t size) {
    const std::size_t need = arch::round_up(size, heap->alignment);
    if (need < size) return nullptr; // beyond all memory
    const HeapLock lock;
    sHeapBlock* const block = find(*heap, need);
    if (block == nullptr) return nullptr;

    std::byte* const memory = data(*heap, block);
    heap->freeBytes -= block->size;
    if (block->size > heap->alignment + need) {
        const std::size_t rest = block->size - need - heap->alignment;
        block->size = need;
        heap->rover = insert(*heap, memory + need, sHeapBlock::split, block, rest);
    } else {
        heap->rover = block->next != nullptr ? block->next : heap->first;
    }
    block->tag |= sHeapBlock::used;
    written(*heap, block);
    heap->allocatedBytes += block->size;
    heap->allocatedBytesWatermark = std::max(heap->allocatedBytesWatermark, heap->allocatedBytes);
    ++heap->allocatedBlocks;
    heap->allocatedBlocksWatermark =
        std::max(heap->allocatedBlocksWatermark, heap->allocatedBlocks);
    arch::unpoison(memory, size);
    return memory;
}

void general_free(sGeneralHeap* heap, void* address) {
    const auto value = reinterpret_cast<std::uintptr_t>(address);
    if (address == nullptr || value % heap->alignment != 0) return;
    const HeapLock lock;
    auto* block = reinterpret_cast<sHeapBlock*>(value - heap->alignment);
    if ((block->tag & ~sHeapBlock::split) != (value | sHeapBlock::used)) return;

    block->tag &= ~sHeapBlock::used;
    written(*heap, block);
    --heap->allocatedBlocks;
    heap->allocatedBytes -= block->size;
    heap->freeBytes += block->size;
    arch::poison(address, block->size);
    if (joins_previous(*heap, block)) {
        sHeapBlock* const previous = block->previous;
        absorb(*heap, previous, block);
        block = previous;
    }
    sHeapBlock* const next = block->next;
    if (next != nullptr && is_free(*heap, next) && joins_previous(*heap, next))
        absorb(*heap, block, next);
    heap->rover = block;
}

void heap_stats(PellumPrinter print) {
    const sGeneralHeap now = [] {
        const HeapLock lock;
        return BSP_heap;
    }();
    print("\n    HEAP head node: %p\n", static_cast<void*>(now.first));
    print("         last node: %p\n", static_cast<void*>(now.rover));
    print("       free memory: %zu [%#zx]\n", now.freeBytes, now.freeBytes);
    print("  allocated memory: %zu [%#zx]\n", now.allocatedBytes, now.allocatedBytes);
    print("     memory blocks: %zu\n", now.blocks);
    print("  allocated blocks: %zu\n", now.allocatedBlocks);
    print("      allocated wm: %zu [%#zx]\n", now.allocatedBytesWatermark,
          now.allocatedBytesWatermark);
    print("    used blocks wm: %zu\n", now.allocatedBlocksWatermark);
}

std::byte* dma_memory_new(std::size_t size) {
    if (BSP_heap.blocks == 0) return new (std::nothrow) std::byte[size];
    return static_cast<std::byte*>(general_malloc(&BSP_heap, size));
}

void dma_memory_delete(void* memory) {
    if (BSP_heap.blocks == 0) return delete[] static_cast<std::byte*>(memory);
    general_free(&BSP_heap, memory);
}
