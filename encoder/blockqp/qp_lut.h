#pragma once

#include <cstdint>

/// Thresholds of block variance for adaptive quantisation, around the average variance of earlier
/// frames.
///
/// Blocks below a threshold of list A get a lower QP, one step for each; blocks above one of list B
/// get a higher one. `row`, up to 8, moves the thresholds: the more the QP is lowered already, the
/// fewer steps are left. At most 16 and 8 thresholds are asked for; the rest of the lists says that
/// there is none.
struct QpLut {
    static constexpr std::int32_t noLower = -1;
    static constexpr std::int32_t noHigher = 0xFFFF;

    std::int32_t listA[16];
    std::int32_t listB[8];
};

void generateQpLut(std::uint32_t averageVariance, std::uint8_t row, std::uint8_t countA,
                   std::uint8_t countB, QpLut& lut);
