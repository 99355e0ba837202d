/*
 * Tests the heap on two levels. The first tests build a KORHeap of their own on a static pool and
 * check exact block sizes, joining and growth. The later ones go through the _kor_malloc family
 * inside a running firmware, with random load, address sanitizer marks, impossible requests and a
 * double release that has to abort. Many of them end by asking for all free bytes in one block, or
 * by comparing the free bytes with those at the start.
 */
#include "kernel/memory/heap.h"

#include "kernel/memory/malloc.h"
#include "kernel/test/firmware.h"

#include <cstring>
#include <gmock/gmock.h>
#include <random>
#include <sanitizer/asan_interface.h>

namespace {

using kernel_test::abort_of;
using kernel_test::run;
using testing::HasSubstr;

// What a pool keeps for itself: 4096 bytes give 4064 free ones. Pools that have joined pay this
// only once.
constexpr std::size_t end_mark = 32;
alignas(16) std::byte pool[64 * 1024];

// The size of the whole block, including 8 bytes in front of the data and the rounding.
std::size_t block_size(void* block) { return KORHeapBlock::of(block)->size(); }

TEST(Heap, GivesAndJoinsBlocks) {
    KORHeap heap;
    ASSERT_EQ(heap.addToPool(pool, 4096), KOR_ST_OK);
    const std::size_t all = heap.free();
    EXPECT_EQ(all, 4096 - end_mark);

    // Even an empty request gets the smallest block, 32 bytes.
    void* const empty = heap.allocateBlock(0);
    EXPECT_EQ(block_size(empty), 32u);
    // 25 and 8 make 33, rounded up to 40. That is why 30 bytes, 38 with the header, still fit
    // below without a move.
    void* const small = heap.allocateBlock(25);
    EXPECT_EQ(block_size(small), 40u);
    EXPECT_EQ(heap.reallocateBlock(small, 30), small);
    // Stays in use between the two blocks and the large free rest, so that they can join only with
    // each other.
    void* const guard = heap.allocateBlock(8);

    // Two neighbours become one free block of 72, which then serves a request for 48 whole.
    heap.releaseBlock(empty);
    heap.releaseBlock(small);
    // Needs 48 of the 72. The 24 left over would be less than the smallest block, so they stay
    // with this one.
    void* const whole = heap.allocateBlock(40);
    EXPECT_EQ(whole, small);
    EXPECT_EQ(block_size(whole), 72u);

    // Adding the 8 bytes of the header would overflow to a tiny size, so this has to be refused.
    EXPECT_EQ(heap.allocateBlock(SIZE_MAX - 4), nullptr);
    EXPECT_EQ(heap.allocateBlock(4096), nullptr);
    heap.releaseBlock(guard);
    heap.releaseBlock(whole);
    EXPECT_EQ(heap.free(), all);
    EXPECT_NE(heap.allocateBlock(all - 8), nullptr); // all in one piece
}

TEST(Heap, GrowsInPlaceWhenItCan) {
    KORHeap heap;
    ASSERT_EQ(heap.addToPool(pool, 4096), KOR_ST_OK);
    // Blocks are cut from the upper end of the free space, so the one allocated first lies behind
    // the second.
    void* const behind = heap.allocateBlock(1000);
    void* const block = heap.allocateBlock(100);
    std::memset(block, 7, 100);
    heap.releaseBlock(behind);
    // 112 bytes of its own and the 1008 released behind it make 1120, enough for the 912 needed.
    EXPECT_EQ(heap.reallocateBlock(block, 900), block);
    EXPECT_EQ(heap.reallocateBlock(block, 50), block);
    EXPECT_EQ(block_size(block), 64u);
    // 2008 bytes are more than the 1120 up to the end of the pool, so the block has to move. Only
    // the 50 bytes it last held must come along.
    auto* const moved = static_cast<std::byte*>(heap.reallocateBlock(block, 2000));
    EXPECT_NE(moved, block);
    EXPECT_EQ(std::count(moved, moved + 50, std::byte{7}), 50);
    // A request that fails leaves the old block valid, and it is released as usual below.
    EXPECT_EQ(heap.reallocateBlock(moved, 5000), nullptr);
    heap.releaseBlock(moved);
    EXPECT_EQ(heap.free(), 4096 - end_mark);
}

TEST(Heap, PoolsJoinWhereTheyTouch) {
    KORHeap heap;
    const auto add = [&](std::size_t page, std::size_t pages) {
        return heap.addToPool(pool + page * 4096, pages * 4096);
    };
    EXPECT_EQ(heap.addToPool(pool, 4095), KOR_ST_INVALID_ARGUMENT);
    EXPECT_EQ(add(0, 1), KOR_ST_OK);
    EXPECT_EQ(add(2, 1), KOR_ST_OK);
    EXPECT_EQ(add(1, 2), KOR_ST_OVERLAP);
    // In use while the gap is closed, so the pools have to join around a living block.
    void* const last = heap.allocateBlock(4000);
    EXPECT_EQ(add(1, 1), KOR_ST_OK); // fills the gap
    heap.releaseBlock(last);
    EXPECT_EQ(heap.size(), 3 * 4096u);
    EXPECT_EQ(heap.free(), 3 * 4096 - end_mark);
    EXPECT_NE(heap.allocateBlock(heap.free() - 8), nullptr);

    // Six pools with gaps between them, beside the joined one, make seven.
    for (std::size_t page = 4; page < 16; page += 2)
        EXPECT_EQ(add(page, 1), KOR_ST_OK);
    std::vector<std::byte> elsewhere(3 * 4096);
    EXPECT_EQ(heap.addToPool(elsewhere.data(), 4096), KOR_ST_OK); // the eighth
    // The page left out before it keeps it from joining the eighth pool, so it would need a ninth
    // place.
    EXPECT_EQ(heap.addToPool(elsewhere.data() + 8192, 4096), KOR_ST_NO_MEMORY);
}

/// Blocks of all sizes come, change and go. Each is filled with a byte of its own.
TEST(Heap, KeepsEveryByteUnderRandomLoad) {
    run([] {
        // The fixed seed makes every run repeat the same sequence.
        std::mt19937 random(1);
        const auto below = [&](std::size_t limit) { return random() % limit; };
        struct Block {
            std::byte* data = nullptr;
            std::size_t size = 0;
            std::byte fill{};
        };
        std::vector<Block> blocks(200);
        // Lets the first allocation do any setup before the free bytes are measured.
        _kor_free(_kor_malloc(1));
        const std::size_t all = KOR_heap_free();

        for (int round = 0; round < 50000; round++) {
            Block& block = blocks[below(blocks.size())];
            // Seven of eight requests stay below 300 bytes, the others go up to 19999.
            const std::size_t size = below(below(8) ? 300 : 20000);
            const auto keeps = [&](std::size_t bytes) {
                return std::count(block.data, block.data + bytes, block.fill) ==
                       static_cast<std::ptrdiff_t>(bytes);
            };
            ASSERT_TRUE(keeps(block.size)) << round;
            if (block.data && below(3) == 0) {
                auto* const resized = static_cast<std::byte*>(_kor_realloc(block.data, size));
                // The old block is still there with its size and fill, so the entry stays as it
                // is.
                if (!resized) continue;
                block.data = resized;
                ASSERT_TRUE(keeps(std::min(size, block.size))) << round;
            } else {
                _kor_free(block.data);
                // Powers of two from 1 to 512.
                const std::size_t alignment = std::size_t{1} << below(10);
                block.data = static_cast<std::byte*>(_kor_aligned_alloc(alignment, size));
                ASSERT_EQ(reinterpret_cast<std::uintptr_t>(block.data) % alignment, 0u);
            }
            // A failed allocation becomes an entry of size 0, which the checks and the fill pass
            // over.
            block.size = block.data ? size : 0;
            block.fill = static_cast<std::byte>(round);
            std::fill_n(block.data, block.size, block.fill);
        }
        for (const Block& block : blocks)
            _kor_free(block.data);
        EXPECT_EQ(KOR_heap_free(), all);
        EXPECT_TRUE(_kor_malloc(all - 8)); // in one piece again
    });
}

TEST(Heap, OnlyTheBytesAskedForMayBeTouched) {
    run([] {
        const auto touchable = [](const std::byte* byte) {
            return !__asan_address_is_poisoned(byte);
        };
        // With 256 the data may start well inside its block, and the bytes before it must be
        // closed too.
        for (const std::size_t alignment : {8, 256}) {
            auto* block = static_cast<std::byte*>(_kor_aligned_alloc(alignment, 101));
            // The same size, a smaller and a larger one. Neither 101 nor 60 is a multiple of 8, so
            // the mark has to end within a group of eight bytes.
            for (const std::size_t size : {101, 60, 3000}) {
                block = static_cast<std::byte*>(_kor_realloc(block, size));
                EXPECT_FALSE(touchable(block - 1));
                EXPECT_TRUE(touchable(block));
                EXPECT_TRUE(touchable(block + size - 1));
                EXPECT_FALSE(touchable(block + size));
            }
            _kor_free(block);
            EXPECT_FALSE(touchable(block));
        }
    });
}

TEST(Heap, ChecksRequests) {
    run([] {
        EXPECT_EQ(_kor_calloc(SIZE_MAX / 2, 3), nullptr);
        // Neither 24 nor 0 is a power of two.
        EXPECT_EQ(_kor_aligned_alloc(24, 100), nullptr);
        EXPECT_EQ(_kor_aligned_alloc(0, 100), nullptr);
        // There is room for the alignment of 64 but not for the header as well: the sum passes
        // SIZE_MAX.
        EXPECT_EQ(_kor_aligned_alloc(64, SIZE_MAX - 70), nullptr);
        auto* const zeroed = static_cast<char*>(_kor_calloc(3, 100));
        EXPECT_EQ(std::count(zeroed, zeroed + 300, 0), 300);
    });
}

TEST(Heap, StopsAtABlockThatIsGivenBackTwice) {
    const std::string last_words = abort_of([] {
        void* const block = _kor_malloc(100);
        _kor_free(block);
        // If this came back, the last words would be those of a main that returned, and the check
        // would fail.
        _kor_free(block);
    });
    EXPECT_THAT(last_words, HasSubstr("ASSERTION FAILED: heap:"));
}

} // namespace
