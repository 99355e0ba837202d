/*
 * Checks how the general heap splits, joins, searches and locks, and that its headers are written
 * out. The fixture sets up the global BSP_heap afresh on a region of its own for each test; the
 * last test builds a separate heap with a callback that sees the headers. Sizes are rounded up to
 * a granule of 64 bytes, and each block has one more granule in front for its header.
 */
#include "pellum/memory/heap.h"

#include "arch/sanitizer.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace {

constexpr std::size_t granule = 64;

struct alignas(granule) Region {
    std::array<std::byte, 65536> bytes;
    // The heap may leave parts of the region poisoned for the sanitizer. Whoever gets this memory
    // next would be blamed for touching them.
    ~Region() { arch::unpoison(bytes.data(), bytes.size()); }
};

class GeneralHeap : public testing::Test {
  protected:
    GeneralHeap() { BSP_heap_init(region_.bytes.data(), region_.bytes.size()); }
    static std::byte* get(std::size_t size) {
        return static_cast<std::byte*>(general_malloc(&BSP_heap, size));
    }
    static void put(void* address) { general_free(&BSP_heap, address); }

    Region region_;
    // An empty region is one free block, and its header takes the granule: 65536 - 64 = 65472.
    const std::size_t all_ = sizeof(region_.bytes) - granule;
};

TEST_F(GeneralHeap, SplitsAndJoins) {
    EXPECT_EQ(heap_space_free(), all_);
    std::byte* const block = get(100);
    EXPECT_EQ(heap_space_allocated(), 128u);
    // 100 bytes become 128, and the rest needs a header of its own: 65472 - 128 - 64 = 65280.
    EXPECT_EQ(heap_space_free(), all_ - 128 - granule);
    EXPECT_EQ(BSP_heap.blocks, 2u);
    // An address inside a block, a second return and null are all ignored; the counts below would
    // show if one had been taken.
    put(block + 1);
    put(block);
    put(block);
    put(nullptr);
    EXPECT_EQ(heap_space_free(), all_);
    EXPECT_EQ(heap_space_allocated(), 0u);
    EXPECT_EQ(BSP_heap.blocks, 1u);
    EXPECT_EQ(BSP_heap.allocatedBlocks, 0u);
    EXPECT_EQ(BSP_heap.allocatedBytesWatermark, 128u);
}

TEST_F(GeneralHeap, SaysNoWhenThereIsNoRoom) {
    EXPECT_EQ(get(all_ + 1), nullptr);
    EXPECT_EQ(get(SIZE_MAX), nullptr);
    // This size is a multiple of 64 already, so rounding leaves it alone and it is the header that
    // would carry the sum past the end to 0. With SIZE_MAX the rounding itself overflows.
    EXPECT_EQ(get(SIZE_MAX - granule + 1), nullptr);
    std::byte* const everything = get(all_);
    EXPECT_NE(everything, nullptr);
    // Even nothing needs a header, so a full heap refuses it.
    EXPECT_EQ(get(0), nullptr);
    put(everything);
    std::byte* const nothing = get(0);
    EXPECT_NE(nothing, nullptr);
    EXPECT_EQ(BSP_heap.allocatedBlocks, 1u);
    put(nothing);
    EXPECT_EQ(heap_space_free(), all_);
}

TEST_F(GeneralHeap, GoesOnWhereItWasAndFindsWhatIsFreeBefore) {
    std::byte* const first = get(64);
    std::byte* const second = get(64);
    put(first);
    get(64); // takes the first place: the search went on from there
    EXPECT_EQ(get(64), second + 2 * granule);
    std::byte* const rest = get(heap_space_free());
    EXPECT_NE(rest, nullptr);
    put(second);
    // The search now starts at the third block, with everything from there on taken. The free
    // second block is found only if the search wraps round to the start.
    BSP_heap.rover = BSP_heap.first->next->next;
    EXPECT_EQ(get(64), second);
}

TEST_F(GeneralHeap, RegionsAddUpButStayApart) {
    Region& more = *new Region;                      // anywhere
    BSP_heap_append(more.bytes.data() + 1, granule); // no room for anything there
    EXPECT_EQ(BSP_heap.blocks, 1u);
    BSP_heap_append(more.bytes.data(), more.bytes.size());
    EXPECT_EQ(heap_space_free(), 2 * all_);
    // Two free blocks of this size don't make a larger one, wherever the second region lies.
    EXPECT_EQ(get(all_ + 1), nullptr);

    std::mt19937 random(1);
    std::vector<std::byte*> blocks;
    for (int i = 0; i < 20000; ++i) {
        if (random() % 2 == 0) {
            const std::size_t size = random() % 3000;
            std::byte* const block = get(size);
            if (block == nullptr) continue;
            // The whole block is written, so one that overlapped another or a header would spoil
            // it and upset the counts at the end. The seed is fixed, so a failure comes back on
            // the next run.
            std::fill_n(block, size, std::byte(i));
            blocks.push_back(block);
        } else if (!blocks.empty()) {
            std::swap(blocks[random() % blocks.size()], blocks.back());
            put(blocks.back());
            blocks.pop_back();
        }
    }
    EXPECT_EQ(BSP_heap.allocatedBlocks, blocks.size());
    for (std::byte* const block : blocks)
        put(block);
    EXPECT_EQ(heap_space_free(), 2 * all_);
    // Everything has been joined again, into one block for each region.
    EXPECT_EQ(BSP_heap.blocks, 2u);
    delete &more;
}

int locks_held = 0;
int locks_taken = 0;
int print(const char*, ...) {
    // The statistics must be printed with the lock released.
    EXPECT_EQ(locks_held, 0);
    return 0;
}

TEST_F(GeneralHeap, LocksStandAroundEveryOperation) {
    const auto lock = [](long step) { locks_held += int(step), locks_taken += int(step); };
    const auto unlock = [](long step) { locks_held -= int(step); };
    BSP_heap_multitasking(lock, unlock, 1);
    put(get(1));
    heap_stats(print);
    // One each for the allocation, the return and the statistics.
    EXPECT_EQ(locks_taken, 3);
    EXPECT_EQ(locks_held, 0);
    BSP_heap_multitasking(nullptr, nullptr, 0);
    put(get(1));
    EXPECT_EQ(locks_taken, 3);
}

/// What another agent knows of the headers: only what has been written to memory.
TEST(GeneralHeapOfMany, EveryHeaderReachesMemory) {
    // Static, because the callback is a plain function pointer and its lambda can't capture
    // anything.
    static std::vector<std::pair<void*, sHeapBlock>> seen;
    seen.clear();
    Region region;
    sGeneralHeap* const heap = general_heap_init(
        [](void* header, std::size_t) {
            std::erase_if(seen, [=](const auto& entry) { return entry.first == header; });
            seen.emplace_back(header, *static_cast<sHeapBlock*>(header));
        },
        granule, region.bytes.data(), region.bytes.size());
    const auto expect_all_known = [&] {
        for (const sHeapBlock* block = heap->first; block != nullptr; block = block->next) {
            const auto it = std::find_if(seen.begin(), seen.end(),
                                         [=](const auto& entry) { return entry.first == block; });
            ASSERT_NE(it, seen.end());
            // A header that was changed after its last write-out differs from the copy.
            EXPECT_EQ(std::memcmp(&it->second, block, sizeof(*block)), 0);
        }
    };
    std::array<void*, 4> blocks;
    for (void*& block : blocks) {
        block = general_malloc(heap, 200);
        expect_all_known();
    }
    // This order meets the different joins: 1 has no free neighbour, 3 joins the rest behind it, 2
    // joins on both sides, and 0 joins what follows it.
    for (const std::size_t i : {1, 3, 2, 0}) {
        general_free(heap, blocks[i]);
        expect_all_known();
    }
    std::free(heap);
}

} // namespace
