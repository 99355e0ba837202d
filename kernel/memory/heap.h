#pragma once
// The allocator behind malloc: blocks lie back to back in up to eight pools, free neighbours always
// join, and the smallest free block that is large enough serves a request.

#include "arch/sanitizer.h"
#include "kernel/abort.h"
#include "kernel/memory/heap_block.h"
#include "kernel/status.h"

#include <algorithm>

#include <cstddef>
#include <cstdint>

class KORHeap {
  public:
    static constexpr std::size_t kMinBlockSize = 32;
    static constexpr std::size_t kMinPoolBlockSize = 4096;
    static constexpr std::size_t kMaxPools = 8;
    static constexpr std::size_t kAlignment = 8;
    static constexpr std::size_t kMaxRequest = SIZE_MAX - 15;

    static constexpr std::uintptr_t round_down(std::uintptr_t value) {
        return value & ~(kAlignment - 1);
    }
    /// What a request takes with its header.
    static constexpr std::size_t block_size(std::size_t size) {
        return std::max(kMinBlockSize, round_down(size + 15));
    }

    /// Null when no free block is large enough.
    void* allocateBlock(std::size_t size);
    void releaseBlock(void* block);
    /// Keeps the block where it is if it can. Null leaves it as it was.
    void* reallocateBlock(void* block, std::size_t size);

    /// Adds memory, joined to the pools that it touches. Refused when it is smaller than a pool may
    /// be, overlaps one, or needs a ninth.
    kor_status addToPool(void* base, std::size_t size);

    std::size_t size() const { return size_; }
    std::size_t free() const;

  private:
    struct Pool {
        std::uintptr_t begin;
        std::uintptr_t end;
    };

    void insert(KORHeapBlock* block);
    void unlink(KORHeapBlock* block);
    void move(KORHeapBlock* block);
    std::size_t absorb(KORHeapBlock* nextFree);
    static KORHeapBlock* checked(void* block);
    Pool* find(std::uintptr_t Pool::*edge, std::uintptr_t address);

    KORHeapBlock* free_list_ = nullptr; ///< by size, smallest first
    std::size_t size_ = 0;
    std::size_t pool_count_ = 0;
    Pool pools_[kMaxPools] = {};
};

// The two calls that everything else waits for stand here, where malloc can take them in.

inline void* KORHeap::allocateBlock(std::size_t size) {
    if (size > kMaxRequest) return nullptr;
    const std::size_t needed = block_size(size);
    KORHeapBlock* header = free_list_;
    std::size_t room = 0;
    while (header && (room = header->size()) < needed)
        header = header->larger();
    if (!header) return nullptr;

    header->after(room)->clearPreviousFree();
    const std::size_t newFreeSize = room - needed;
    if (newFreeSize < kMinBlockSize) {
        unlink(header);
        header->setUsed(room, false);
    } else {
        // The front stays free: mostly it can keep its place in the list.
        header->setFree(newFreeSize);
        const KORHeapBlock* const smaller = header->smaller();
        if (smaller && smaller->size() >= newFreeSize) move(header);
        header = header->after(newFreeSize);
        header->setUsed(needed, true);
    }
    arch::unpoison(header->payload(), size);
    return header->payload();
}

/// The block of a payload that somebody gives back, unless it can't be one.
inline KORHeapBlock* KORHeap::checked(void* block) {
    const auto isAligned = [](const void* pointer) {
        return reinterpret_cast<std::uintptr_t>(pointer) % kAlignment == 0;
    };
    KOR_ASSERT("heap", block != 0);
    KOR_ASSERT("heap", isAligned(block));
    KORHeapBlock* const header = KORHeapBlock::of(block);
    KOR_ASSERT("heap", not header->isFree());
    KOR_ASSERT("heap", not header->getNext()->isPreviousFree());
    return header;
}

inline void KORHeap::releaseBlock(void* block) {
    KORHeapBlock* const header = checked(block);
    std::size_t size = header->size();
    const bool joins_previous = header->isPreviousFree();
    arch::poison(block, size - KORHeapBlock::header_size);

    if (header->getNext()->isFree()) size += absorb(header->getNext());
    header->after(size)->setPreviousFree();

    if (joins_previous) {
        KORHeapBlock* const previousFree = header->getPrevious();
        KOR_ASSERT("heap", not previousFree->isPreviousFree());
        size += previousFree->size();
        previousFree->setFree(size);
        const KORHeapBlock* const larger = previousFree->larger();
        if (larger && larger->size() < size) move(previousFree);
    } else {
        header->setFree(size);
        insert(header);
    }
}
