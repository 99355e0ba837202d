#include "encoder/blockqp/static_areas.h"

#include <algorithm>
#include <bit>

namespace {

constexpr uint64_t lowBits = 0x5555555555555555;
constexpr uint32_t maxWidth = 256;

// Bit i goes to bit 2i.
uint64_t Spread(uint32_t flags) {
    uint64_t spread = flags;
    spread = (spread | spread << 16) & 0x0000FFFF0000FFFF;
    spread = (spread | spread << 8) & 0x00FF00FF00FF00FF;
    spread = (spread | spread << 4) & 0x0F0F0F0F0F0F0F0F;
    spread = (spread | spread << 2) & 0x3333333333333333;
    return (spread | spread << 1) & lowBits;
}

// The counters that have reached the threshold, each as its low bit.
uint64_t Reached(uint64_t counters, uint32_t threshold) {
    const uint64_t high = counters >> 1;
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

bool StaticAreas::Start(uint32_t newWidth, uint32_t newHeight, uint32_t newSelector) {
    *this = StaticAreas();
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
            isComplete = false;
        }
        if (framesCounted < framesToCount) {
            AccumulateCbp0Cnts(entry->buffer, !restarts);
            if (++framesCounted == framesToCount) {
                CalculateLowerMbQpFlag(lowered, selector);
                flaggedFrame = firstFrame;
                isComplete = true;
            }
        }
        FilledCbp0FlagBufDone(queue);
    }
    return isComplete;
}

// A full counter stays full.
void StaticAreas::AccumulateCbp0Cnts(const uint32_t* flags, bool add) {
    for (uint32_t i = 0; i < WordsOfRow() * height; ++i) {
        const uint64_t before = add ? counts[i] : 0;
        counts[i] = before + (Spread(flags[i]) & ~Reached(before, 3));
    }
}

uint32_t StaticAreas::CalcAccumCPB0CntNMbs() const {
    uint32_t reached = 0;
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; x += 32) {
            // The last word of a row may reach beyond the picture.
            const uint32_t beyond = x + 32 > width ? x + 32 - width : 0;
            const uint64_t still = Reached(counts[y * WordsOfRow() + x / 32], selector);
            reached += static_cast<uint32_t>(std::popcount(still << 2 * beyond));
        }
    return reached;
}

bool StaticAreas::IsStill(uint32_t x, uint32_t y, uint32_t threshold) const {
    return Reached(counts[y * WordsOfRow() + x / 32], threshold) >> 2 * (x % 32) & 1;
}

// Half of the neighbours have to be still. The macroblock itself doesn't matter.
bool StaticAreas::IsInStillNeighbourhood(uint32_t x, uint32_t y, uint32_t threshold) const {
    uint32_t neighbours = 0, still = 0;
    for (uint32_t row = y - (y > 0); row <= y + 1 && row < height; ++row)
        for (uint32_t column = x - (x > 0); column <= x + 1 && column < width; ++column) {
            if (row == y && column == x) continue;
            ++neighbours;
            still += IsStill(column, row, threshold);
        }
    return still > 0 && still >= neighbours / 2;
}

void StaticAreas::CalculateLowerMbQpFlag(Flags& flags, uint32_t threshold) const {
    flags = {};
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x) {
            if (!IsInStillNeighbourhood(x, y, threshold)) continue;
            flags.words[y * WordsOfRow() + x / 32] |= 1u << x % 32;
            ++flags.count;
        }
}
