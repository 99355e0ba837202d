/*
 * Checks StaticAreas against small hand-made maps, against a plain count of neighbours for random
 * maps, and through a real queue. Frames turns wanted counts into three frames of flags, and
 * IsLowered feeds those through AccumulateCbp0Cnts and CalculateLowerMbQpFlag without a queue. The
 * last test goes through Take instead, where restarts and the limit of three frames matter.
 */
#include "encoder/blockqp/static_areas.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <memory>
#include <random>
#include <vector>

namespace {

using Queue = _CavlcCbp0FlagBufQueueType;

/// Macroblock counts of a picture, written into a map by as many frames as the highest count.
std::vector<std::vector<std::uint32_t>> Frames(std::uint32_t width,
                                               const std::vector<std::uint32_t>& counts) {
    const std::uint32_t height = static_cast<std::uint32_t>(counts.size()) / width;
    const std::uint32_t rowWords = (width + 31) / 32;
    // Three frames whatever the counts are, so a count may be 3 at most.
    std::vector<std::vector<std::uint32_t>> frames(3,
                                                   std::vector<std::uint32_t>(rowWords * height));
    // A count of 2 sets the macroblock's bit in frames 0 and 1. With a width of 33 a row has two
    // words, so macroblock 34 is bit 1 of word 2.
    for (std::uint32_t i = 0; i < counts.size(); ++i)
        for (std::uint32_t frame = 0; frame < counts[i]; ++frame)
            frames[frame][i / width * rowWords + i % width / 32] |= 1u << i % width % 32;
    return frames;
}

bool IsLowered(std::uint32_t width, const std::vector<std::uint32_t>& counts,
               std::uint32_t selector, std::uint32_t x, std::uint32_t y) {
    // On the heap, because the object carries arrays for the largest map.
    const auto areas = std::make_unique<StaticAreas>();
    EXPECT_TRUE(areas->Start(width, static_cast<std::uint32_t>(counts.size()) / width, selector));
    // The first frame overwrites the counters, as a restart does in Take.
    bool add = false;
    for (const auto& frame : Frames(width, counts)) {
        areas->AccumulateCbp0Cnts(frame.data(), add);
        add = true;
    }
    const auto flags = std::make_unique<StaticAreas::Flags>();
    areas->CalculateLowerMbQpFlag(*flags, selector);
    return flags->words[y * ((width + 31) / 32) + x / 32] >> x % 32 & 1;
}

TEST(StaticAreas, HalfOfTheNeighboursDecide) {
    // Four of the eight neighbours have reached 2, namely 3, 3, 2 and 2, which is just enough. In
    // the next case there are three.
    EXPECT_TRUE(IsLowered(3, {3, 3, 2, 2, 0, 1, 1, 0, 0}, 2, 1, 1));
    EXPECT_FALSE(
        IsLowered(3, {3, 3, 2, 1, 3, 1, 1, 0, 0}, 2, 1, 1));         // its own count doesn't matter
    EXPECT_TRUE(IsLowered(3, {1, 0, 0, 0, 0, 0, 1, 0, 0}, 1, 0, 1)); // an edge: two of five
    EXPECT_FALSE(IsLowered(3, {1, 0, 0, 0, 0, 0, 0, 0, 0}, 1, 0, 1));
    EXPECT_TRUE(IsLowered(3, {0, 1, 0, 0, 0, 0, 0, 0, 0}, 1, 0, 0)); // a corner: one of three
    // The one still macroblock is the corner itself, which has no say.
    EXPECT_FALSE(IsLowered(3, {1, 0, 0, 0, 0, 0, 0, 0, 0}, 1, 0, 0));
    EXPECT_FALSE(IsLowered(3, std::vector<std::uint32_t>(9, 3), 4, 1, 1)); // no such selector
}

TEST(StaticAreas, WholeWordsAreJudgedAsSingleMacroblocksWouldBe) {
    // The fixed seed makes a failure repeatable.
    std::mt19937 random(5);
    // The widths cover a single column, a full word, one macroblock in a second word, and a third
    // word that is partly used.
    for (const int width : {1, 2, 32, 33, 70})
        for (const int height : {1, 2, 4}) {
            std::vector<std::uint32_t> counts(width * height);
            std::ranges::generate(counts, [&] { return random() % 4; });
            for (int i = 0; i < width * height; ++i) {
                int neighbours = 0, still = 0;
                for (int j = 0; j < width * height; ++j)
                    if (j != i && abs(j % width - i % width) < 2 && abs(j / width - i / width) < 2)
                        ++neighbours, still += counts[j] >= 2;
                // Half of 8, 5, 3 and 2 neighbours, rounded down, is 4, 2, 1 and 1. With one
                // neighbour or none it is 0, so `still > 0` has to demand a still one.
                ASSERT_EQ(IsLowered(width, counts, 2, i % width, i / width),
                          still > 0 && still >= neighbours / 2)
                    << i << " of " << width << " by " << height;
            }
        }
}

TEST(StaticAreas, CountsWithinThePicture) {
    std::mt19937 random(3);
    // A width of 32 fills its word and leaves no bits behind the edge; the others do.
    for (const std::uint32_t width : {5u, 32u, 45u, 120u}) {
        std::vector<std::uint32_t> counts(width * 7);
        for (std::uint32_t& count : counts)
            count = random() % 4;
        for (std::uint32_t selector = 1; selector <= 3; ++selector) {
            const auto areas = std::make_unique<StaticAreas>();
            ASSERT_TRUE(areas->Start(width, 7, selector));
            for (auto& frame : Frames(width, counts)) {
                // What the hardware leaves behind a row's last macroblock counts nothing.
                if (width % 32)
                    for (std::uint32_t y = 0; y < 7; ++y)
                        frame[(y + 1) * ((width + 31) / 32) - 1] |= ~0u << width % 32;
                // Adding from the first frame on works too, since Start has zeroed the counters.
                areas->AccumulateCbp0Cnts(frame.data(), true);
            }
            const auto expected =
                std::count_if(counts.begin(), counts.end(),
                              [=](std::uint32_t count) { return count >= selector; });
            EXPECT_EQ(areas->CalcAccumCPB0CntNMbs(), expected) << width << ", " << selector;
        }
    }
}

TEST(StaticAreas, RefusesMapsLargerThanTheBuffers) {
    const auto areas = std::make_unique<StaticAreas>();
    EXPECT_TRUE(areas->Start(256, 135, 1));
    // A width of 256 makes 8 words a row: 135 rows need 1080 words, 137 need 1096.
    EXPECT_FALSE(areas->Start(256, 137, 1));
    // Ten rows of 9 words would fit, so here the limit on the width refuses.
    EXPECT_FALSE(areas->Start(257, 10, 1));
}

TEST(StaticAreas, ThreeFramesSinceARestartMakeFlags) {
    // One area serves all buffers of the queue.
    std::vector<std::uint32_t> area(Queue::size * Queue::bufferBytes / sizeof(std::uint32_t));
    Queue queue;
    InitCbp0FlagBufQueue(queue, area.data());
    const auto areas = std::make_unique<StaticAreas>();
    // A row is one word here, so the two words that `fill` writes are the two rows. With a
    // selector of 3 a macroblock has to be flagged in all three frames.
    ASSERT_TRUE(areas->Start(32, 2, 3));

    const auto fill = [&](std::uint32_t frame, bool restarts, std::uint32_t flags) {
        Queue::Entry* entry = TryGetEmptyCbp0FlagBufFromQueue(queue);
        // Without an empty buffer the second call is still made, and its result tells of the
        // failure.
        if (!entry) return GetEmptyCbp0FlagBufFromQueueDone(queue);
        entry->flags = restarts ? Queue::restart : 0;
        entry->frameNumber = frame;
        entry->buffer[0] = entry->buffer[1] = flags;
        return GetEmptyCbp0FlagBufFromQueueDone(queue);
    };
    EXPECT_EQ(fill(10, true, ~0u), 0);
    EXPECT_EQ(fill(11, false, ~0u), 0);
    // Two frames since the restart aren't enough, but they leave the queue.
    EXPECT_FALSE(areas->Take(queue));
    EXPECT_EQ(fill(12, true, 0xF), 0); // starts anew
    EXPECT_EQ(fill(13, false, 0xF), 0);
    EXPECT_EQ(fill(14, false, 0xF), 0);
    EXPECT_EQ(fill(15, false, ~0u), 0); // too late to count
    // Frames 12 to 15 still wait, so no buffer is left for this one.
    EXPECT_EQ(fill(16, false, ~0u), -1);
    EXPECT_TRUE(areas->Take(queue));
    // The map carries the number of the frame that restarted the count, not of the third one.
    EXPECT_EQ(areas->FlaggedFrame(), 12u);
    EXPECT_EQ(areas->LowerMbQpFlags().words[0],
              0x1Fu); // one more: two of its five neighbours are still
    // Five macroblocks in each of the two rows.
    EXPECT_EQ(areas->LowerMbQpFlags().count, 10u);
    // Take has emptied the queue, so there is room again. The three frames are already counted, so
    // this one makes no new map.
    EXPECT_EQ(fill(16, false, ~0u), 0);
    EXPECT_FALSE(areas->Take(queue));
}

} // namespace
