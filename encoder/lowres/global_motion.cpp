/*
 * Reduces a picture's motion statistics to one global vector, given as a coarse start and a fine
 * one. load_parameters unpacks the sums and candidates into the detector, and get_global_mv_params
 * then judges them and stores the result there, so it must run second. It also needs the picture
 * size and searchRangeMode, which load_parameters doesn't set. A vector with too little support
 * becomes zero before the limits are applied.
 */
#include "encoder/lowres/global_motion.h"

#include <algorithm>
#include <cstdlib>

namespace {

// Shifts the field to the top of the word, then back down so that its sign fills the upper bits:
// 0x7F read as 7 bits gives -1. A width of 0 isn't allowed, as it would shift by 32.
constexpr std::int32_t SignExtend(std::uint32_t word, std::uint32_t first, std::uint32_t bits) {
    return static_cast<std::int32_t>(word << (32 - first - bits)) >> (32 - bits);
}

/// How far a search may start from the block itself. Other modes don't search around a global
/// vector.
struct Range {
    std::int16_t coarse;
    std::int16_t margin;
};

Range Vertical(std::int32_t searchRangeMode) {
    switch (searchRangeMode) {
    case 0:
    case 7:
        return {5, 96};
    case 1:
        return {3, 64};
    case 2:
        return {1, 32};
    case 3:
        return {3, 64};
    default:
        return {-1, 0};
    }
}

// Mode 3 reaches further than mode 1 in this direction, though their vertical ranges are equal.
Range Horizontal(std::int32_t searchRangeMode) {
    switch (searchRangeMode) {
    case 0:
    case 7:
        return {11, 192};
    case 1:
        return {7, 128};
    case 2:
        return {3, 64};
    case 3:
        return {9, 160};
    default:
        return {-1, 0};
    }
}

std::int16_t Coarse(std::int32_t vector, std::int16_t limit) {
    // Rounds to the nearest quarter, with halves going up: 6 gives 2 and -6 gives -1.
    const std::int32_t rounded = (vector + 2) >> 2;
    if (rounded < -limit) return static_cast<std::int16_t>(-limit);
    return static_cast<std::int16_t>(std::min<std::int32_t>(rounded, limit));
}

/// The fine vector stays where the window around the coarse one reaches.
std::int16_t Fine(std::int32_t vector, std::int16_t coarse, std::int16_t margin, std::int32_t first,
                  std::int32_t last) {
    // In mode 0, a vertical vector of 21 has the coarse value 5, so the limits are -5 and 166, and
    // 8 * 21 = 168 becomes 166.
    const std::int32_t lowest = 16 * coarse - margin + first;
    const std::int32_t highest = 16 * coarse + margin - last;
    return static_cast<std::int16_t>(8 * vector < lowest ? lowest : std::min(8 * vector, highest));
}

bool IsNear(std::int32_t a, std::int32_t b) { return std::abs(a - b) <= 1; }

} // namespace

void load_parameters(_globalMotionDetector_t& detector, const GlobalMotionSummary& summary) {
    detector.sumMvX = SignExtend(summary.sumX, 0, 21);
    detector.sumMvY = SignExtend(summary.sumY, 0, 20);
    detector.mvCount = summary.count & 0x3FFF;
    for (int i = 0; i < 8; ++i) {
        // The word 0x0005017F unpacks to x = -1, y = 1 and a count of 5.
        const std::uint32_t word = summary.candidate[i];
        detector.cand[i] = {static_cast<std::int16_t>(SignExtend(word, 0, 7)),
                            static_cast<std::int16_t>(SignExtend(word, 8, 6)), word >> 16 & 0x3FFF};
    }
}

void get_global_mv_params(_globalMotionDetector_t& detector) {
    std::int32_t x = detector.cand[0].mvX, y = detector.cand[0].mvY;
    std::uint32_t support = detector.cand[0].count;
    for (int i = 1; i < 5; ++i)
        if (IsNear(x, detector.cand[i].mvX) && IsNear(y, detector.cand[i].mvY))
            support += detector.cand[i].count;

    // Blocks that have moved in from outside the picture can't follow the vector.
    const std::int32_t rows = detector.picHeight >> 5, columns = detector.picWidth >> 5;
    const std::int32_t blocks = rows * columns;
    // A picture under 32 pixels in either direction has no blocks, so the mean is 0 instead of a
    // division by zero.
    const std::int32_t meanX = blocks ? detector.sumMvX / blocks : 0;
    const std::int32_t meanY = blocks ? detector.sumMvY / blocks : 0;
    const std::int32_t followers =
        blocks - rows * (std::abs(meanX) >> 2) - columns * (std::abs(meanY) >> 2);
    const double share = IsNear(x, meanX) && IsNear(y, meanY) ? 0.35 : 0.5;
    // A vector near the mean needs less support. With 1914 followers the bar is 669, otherwise
    // 957. The lower bound of 0 matters because a negative number can't be converted to unsigned
    // here.
    if (support < static_cast<std::uint32_t>(std::max(followers * share, 0.0))) x = y = 0;

    const Range vertical = Vertical(detector.searchRangeMode);
    const Range horizontal = Horizontal(detector.searchRangeMode);
    detector.gmvCoarseY = Coarse(y, vertical.coarse);
    detector.gmvCoarseX = Coarse(x, horizontal.coarse);
    detector.gmvFineY = Fine(y, detector.gmvCoarseY, vertical.margin, 11, 10);
    detector.gmvFineX = Fine(x, detector.gmvCoarseX, horizontal.margin, 14, 14);
}
