/*
 * Keeps the free list sorted by size, resizes blocks and joins new memory to the pools. Both
 * resizing and adding memory dress a range up as a used block and pass it to releaseBlock, which
 * joins it to free neighbours and lists it. Nothing here locks, so callers must take turns.
 */
#include "kernel/memory/heap.h"

#include <cstring>

namespace {

constexpr std::size_t end_mark_size = 32;

KORHeapBlock* first_block(std::uintptr_t pool_begin) {
    return KORHeapBlock::at(KORHeap::round_down(pool_begin + KORHeap::kAlignment - 1));
}
/// Looks like a block that is never free, so that joining stops there.
KORHeapBlock* end_mark(std::uintptr_t pool_end) {
    return KORHeapBlock::at(KORHeap::round_down(pool_end) - end_mark_size);
}

} // namespace

void KORHeap::insert(KORHeapBlock* block) {
    KORHeapBlock* smaller = nullptr;
    KORHeapBlock* larger = free_list_;
    // Stops at the first block of equal size, so a new block of 64 goes before those of 64 already
    // listed and is found first.
    while (larger && larger->size() < block->size()) {
        smaller = larger;
        larger = larger->larger();
    }
    block->setSmaller(smaller);
    block->setLarger(larger);
    if (larger) larger->setSmaller(block);
    (smaller ? smaller->setLarger(block) : void(free_list_ = block));
}

void KORHeap::unlink(KORHeapBlock* block) {
    KORHeapBlock* const smaller = block->smaller();
    KORHeapBlock* const larger = block->larger();
    if (larger) larger->setSmaller(smaller);
    (smaller ? smaller->setLarger(larger) : void(free_list_ = larger));
}

/// A free block whose size has changed finds its place in the list again.
void KORHeap::move(KORHeapBlock* block) {
    // Unlinking follows the links and never looks at the size, so it works although the size is
    // already the new one.
    unlink(block);
    insert(block);
}

/// Takes a free block out of the list to join it to the one before. Answers its size.
std::size_t KORHeap::absorb(KORHeapBlock* nextFree) {
    // The caller must then correct the previous-free flag of the block behind, which is still set.
    KOR_ASSERT("heap", nextFree->getNext()->isPreviousFree());
    KOR_ASSERT("heap", not nextFree->getNext()->isFree());
    unlink(nextFree);
    return nextFree->size();
}

void* KORHeap::reallocateBlock(void* block, std::size_t size) {
    if (size > kMaxRequest) return nullptr;
    KORHeapBlock* const header = checked(block);
    const std::size_t old_payload = header->size() - KORHeapBlock::header_size;
    const std::size_t needed = block_size(size);

    std::size_t room = header->size();
    KORHeapBlock* const next = header->getNext();
    // The next block is taken only if that suffices. A block of 64 asked for 100 bytes needs 112;
    // with a free 96 behind it there is room for 160, and the surplus 48 is split off again.
    if (room < needed && next->isFree() && room + next->size() >= needed) {
        room += absorb(next);
        // Has to follow absorb, which asserts that this flag is still set.
        next->getNext()->clearPreviousFree();
    }
    if (room >= needed) {
        const std::size_t surplus = room - needed;
        const bool split = surplus >= kMinBlockSize;
        header->setUsed(split ? needed : room, header->isPreviousFree());
        if (split) {
            KORHeapBlock* const tail = header->getNext();
            // Marked as used because releaseBlock accepts no free block; it may then join a free
            // block behind it.
            tail->setUsed(surplus, false);
            releaseBlock(tail->payload());
        }
        arch::poison(block, header->size() - KORHeapBlock::header_size);
        arch::unpoison(block, size);
        return block;
    }

    // The old block is released only after the copy, so both must fit at once, and a failure
    // leaves its contents alone.
    void* const moved = allocateBlock(size);
    if (!moved) return nullptr;
    // Bytes beyond the size last asked for are poisoned, but the copy reads the whole payload.
    arch::unpoison(block, old_payload);
    std::memcpy(moved, block, std::min(size, old_payload));
    releaseBlock(block);
    return moved;
}

KORHeap::Pool* KORHeap::find(std::uintptr_t Pool::*edge, std::uintptr_t address) {
    const auto pool = std::find_if(pools_, pools_ + pool_count_,
                                   [&](const Pool& p) { return p.*edge == address; });
    return pool == pools_ + pool_count_ ? nullptr : pool;
}

kor_status KORHeap::addToPool(void* base, std::size_t size) {
    const auto begin = reinterpret_cast<std::uintptr_t>(base);
    const std::uintptr_t end = begin + size;
    if (!base || size < kMinPoolBlockSize || end < begin) return KOR_ST_INVALID_ARGUMENT;
    // Ends are exclusive: ranges that merely touch don't overlap and can be joined.
    const auto overlaps = [&](const Pool& pool) { return begin < pool.end && pool.begin < end; };
    if (std::any_of(pools_, pools_ + pool_count_, overlaps)) return KOR_ST_OVERLAP;
    Pool* const below = find(&Pool::end, begin);
    Pool* const above = find(&Pool::begin, end);
    if (!below && !above && pool_count_ == kMaxPools) return KOR_ST_NO_MEMORY;

    // Where the memory touches a pool, its block begins on that pool's end mark or reaches to that
    // pool's first block.
    arch::poison(base, size);
    KORHeapBlock* const block = below ? end_mark(begin) : first_block(begin);
    KORHeapBlock* const next = above ? first_block(end) : end_mark(end);
    // Size 0 and not free: a block released before the mark finds nothing to join there.
    if (!above) next->setUsed(0, false);
    // The old end mark knows whether a free block lies before it; keeping that flag lets the
    // release below join the two.
    block->setUsed(next->address() - block->address(), below && block->isPreviousFree());

    if (below && above) {
        // Comes before the last entry fills the gap, since the lower pool may itself be that last
        // entry.
        below->end = above->end;
        *above = pools_[--pool_count_];
    } else if (below) {
        below->end = end;
    } else if (above) {
        above->begin = begin;
    } else {
        pools_[pool_count_++] = {begin, end};
    }
    // Counts the end mark too: an aligned first pool of 4096 bytes yields a free block of 4064.
    size_ += size;
    releaseBlock(block->payload());
    return KOR_ST_OK;
}

std::size_t KORHeap::free() const {
    std::size_t sum = 0;
    for (const KORHeapBlock* block = free_list_; block; block = block->larger())
        sum += block->size();
    return sum;
}
