/*
 * Counts in how many of three frames a macroblock was flagged and turns the counts into a map of
 * macroblocks with enough still neighbours. Take drains the queue, AccumulateCbp0Cnts adds a
 * frame's flags to two-bit counters, and the third frame after a restart makes
 * CalculateLowerMbQpFlag write the map. Flags are first spread to two bits a macroblock, so that
 * one 64-bit word holds 32 counters and is handled with plain bit operations. Start has to come
 * first, as it sets the size that the loops run over.
 */
#include "encoder/blockqp/static_areas.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace {

// The low bit of each two-bit counter. Masks and results per macroblock use this layout until
// Gather packs them.
constexpr std::uint64_t lowBits = 0x5555555555555555;
constexpr std::uint32_t maxWidth = 256;

/// Bit i goes to bit 2i.
std::uint64_t Spread(std::uint32_t flags) {
    // Flags 1011 in binary, macroblocks 0, 1 and 3, become bits 0, 2 and 6, which is 0x45.
    std::uint64_t spread = flags;
    spread = (spread | spread << 16) & 0x0000FFFF0000FFFF;
    spread = (spread | spread << 8) & 0x00FF00FF00FF00FF;
    spread = (spread | spread << 4) & 0x0F0F0F0F0F0F0F0F;
    spread = (spread | spread << 2) & 0x3333333333333333;
    return (spread | spread << 1) & lowBits;
}

/// Bit 2i goes to bit i.
std::uint32_t Gather(std::uint64_t spread) {
    // The odd bits have to be clear on entry, since the first step would mix them into the result.
    spread = (spread | spread >> 1) & 0x3333333333333333;
    spread = (spread | spread >> 2) & 0x0F0F0F0F0F0F0F0F;
    spread = (spread | spread >> 4) & 0x00FF00FF00FF00FF;
    spread = (spread | spread >> 8) & 0x0000FFFF0000FFFF;
    return static_cast<std::uint32_t>(spread | spread >> 16);
}

/// For each macroblock of a word: what holds for it and for those beside it.
struct Three {
    std::uint64_t left, middle, right;

    // The left neighbour of macroblock i is i - 1, so the word moves up by one pair and the top
    // pair of the word before fills the gap. The right side mirrors this.
    static Three Around(std::uint64_t before, std::uint64_t word, std::uint64_t after) {
        return {word << 2 | before >> 62, word, word >> 2 | after << 62};
    }
};

/// The counters that have reached the threshold, each as its low bit.
std::uint64_t Reached(std::uint64_t counters, std::uint32_t threshold) {
    // Brings a counter's high bit to its low place: 2 is 10 and 3 is 11, so the high bit alone
    // means at least two.
    const std::uint64_t high = counters >> 1;
    switch (threshold) {
    case 1:
        return (counters | high) & lowBits;
    case 2:
        return high & lowBits;
    case 3:
        return counters & high & lowBits;
    default:
        return 0;
    }
}

} // namespace

bool StaticAreas::Start(std::uint32_t newWidth, std::uint32_t newHeight,
                        std::uint32_t newSelector) {
    *this = StaticAreas();
    // The reset comes before this check, so a refused map leaves width and height at zero. Rows
    // take whole words: 33 macroblocks need two.
    if (newWidth > maxWidth || (newWidth + 31) / 32 * newHeight > maxWords) return false;
    width = newWidth;
    height = newHeight;
    selector = newSelector;
    return true;
}

bool StaticAreas::Take(_CavlcCbp0FlagBufQueueType& queue) {
    bool isComplete = false;
    while (const auto* entry = NextFilledCbp0FlagBuf(queue)) {
        const bool restarts = entry->flags & _CavlcCbp0FlagBufQueueType::restart;
        if (restarts) {
            framesCounted = 0;
            firstFrame = entry->frameNumber;
            // A map completed before this restart in the same call is no longer reported, though
            // `lowered` keeps it until three more frames are counted.
            isComplete = false;
        }
        // Later frames are given back uncounted until the next restart.
        if (framesCounted < framesToCount) {
            // The frame that restarts overwrites the old counts, so they need no clearing.
            AccumulateCbp0Cnts(entry->buffer, !restarts);
            if (++framesCounted == framesToCount) {
                CalculateLowerMbQpFlag(lowered, selector);
                flaggedFrame = firstFrame;
                isComplete = true;
            }
        }
        // Comes after the counting, which still reads the entry's buffer.
        FilledCbp0FlagBufDone(queue);
    }
    return isComplete;
}

/// A full counter stays full.
void StaticAreas::AccumulateCbp0Cnts(const std::uint32_t* flags, bool add) {
    for (std::uint32_t i = 0; i < WordsOfRow() * height; ++i) {
        const std::uint64_t before = add ? counts[i] : 0;
        // Leaving out counters at 3 keeps the sum from carrying into the neighbouring pair, so one
        // addition serves 32 counters: 01 becomes 10, 11 stays.
        counts[i] = before + (Spread(flags[i]) & ~Reached(before, 3));
    }
}

std::uint32_t StaticAreas::CalcAccumCPB0CntNMbs() const {
    std::uint32_t reached = 0;
    for (std::uint32_t y = 0; y < height; ++y)
        for (std::uint32_t word = 0; word < WordsOfRow(); ++word)
            reached += static_cast<std::uint32_t>(
                std::popcount(Reached(counts[y * WordsOfRow() + word], selector) & Inside(word)));
    return reached;
}

/// Each macroblock of a word of the map as the low bit of two. Outside the picture there is none.
std::uint64_t StaticAreas::Inside(std::uint32_t word) const {
    // With a width of 45, word 1 has 19 macroblocks beyond the edge; shifting by 38 leaves 13.
    // Within a row at most 31 are beyond, which keeps the shift below 64.
    const std::uint32_t beyond = 32 * (word + 1) > width ? 32 * (word + 1) - width : 0;
    return word < WordsOfRow() ? lowBits >> 2 * beyond : 0;
}

/// Half of the neighbours have to be still. The macroblock itself doesn't matter. A word's 32
/// macroblocks are judged together.
void StaticAreas::CalculateLowerMbQpFlag(Flags& flags, std::uint32_t threshold) const {
    flags = {};
    // Goes down one column of words at a time, so that three rows can slide along and a row's
    // counters are prepared once.
    for (std::uint32_t word = 0; word < WordsOfRow(); ++word) {
        const std::uint64_t inside = Inside(word), insideNext = Inside(word + 1);
        const auto stillIn = [&](std::uint32_t y) -> Three {
            // The row below the last one has nothing still.
            if (y == height) return {};
            const std::uint64_t* const own = &counts[y * WordsOfRow() + word];
            // The neighbouring words need no mask: the one before is full, and of the next one
            // just its first macroblock is used. Where the row ends, insideNext is zero and
            // own[1], which belongs to the next row, isn't read.
            return Three::Around(word > 0 ? Reached(own[-1], threshold) : 0,
                                 Reached(*own, threshold) & inside,
                                 insideNext ? Reached(own[1], threshold) : 0);
        };
        const Three columns = Three::Around(word > 0 ? lowBits : 0, inside, insideNext);
        const std::uint64_t between = columns.left & columns.right; // have a column on both sides

        Three above = {}, row = stillIn(0);
        for (std::uint32_t y = 0; y < height; ++y) {
            const Three below = stillIn(y + 1);
            std::uint64_t atLeast[4] = {}; // 1 to 4 neighbours
            for (const std::uint64_t still : {above.left, above.middle, above.right, row.left,
                                              row.right, below.left, below.middle, below.right}) {
                // From the highest step down, so that one still neighbour raises the count by one.
                // The other way round it would run through all four steps.
                atLeast[3] |= atLeast[2] & still;
                atLeast[2] |= atLeast[1] & still;
                atLeast[1] |= atLeast[0] & still;
                atLeast[0] |= still;
            }
            // Of 8 neighbours 4, of 5 two, of fewer one.
            const bool isInnerRow = y > 0 && y + 1 < height;
            // A lone row leaves a macroblock with two neighbours at most, hence one is enough
            // there.
            const std::uint64_t inner = atLeast[isInnerRow ? 3 : height > 1 ? 1 : 0];
            const std::uint64_t outer = atLeast[isInnerRow && width > 1 ? 1 : 0];
            const std::uint32_t found = Gather(((inner & between) | (outer & ~between)) & inside);
            flags.words[y * WordsOfRow() + word] = found;
            flags.count += static_cast<std::uint32_t>(std::popcount(found));
            above = std::exchange(row, below);
        }
    }
}
