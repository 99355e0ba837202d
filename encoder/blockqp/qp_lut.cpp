/*
 * Scales fixed factors by the average variance into two lists of thresholds, listA below the
 * average and listB above it. The row picks the factors, the counts limit how many are used, and
 * the other entries keep their markers.
 */
#include "encoder/blockqp/qp_lut.h"

#include <algorithm>
#include <iterator>

namespace {

/// In 1/1024 of the average variance. Two rows share each of these.
constexpr std::int32_t lower[5][7] = {{882, 651, 471, 328, 216, 115, 35},
                                      {802, 592, 428, 298, 196, 105, 32},
                                      {651, 471, 328, 216, 115, 35, -1},
                                      {471, 328, 216, 115, 35, -1, -1},
                                      {328, 216, 115, 35, -1, -1, -1}};
// Row 0 uses the first line alone; after that rows 1 and 2 share one, 3 and 4 the next, up to 7
// and 8.
constexpr std::int32_t higher[5][8] = {{1136, 1402, 1741, 2187, 2798, 3684, 5082, 7606},
                                       {1033, 1275, 1583, 1988, 2544, 3349, 4620, 6915},
                                       {1025, 1136, 1402, 1741, 2187, 2798, 3684, 5082},
                                       {1025, 1025, 1136, 1402, 1741, 2187, 2798, 3684},
                                       {1025, 1025, 1025, 1136, 1402, 1741, 2187, 2798}};
constexpr std::uint32_t lastRow = 8;

std::int32_t Scale(std::int32_t factor, std::uint32_t variance) {
    // Adding 512, half of 1024, rounds to nearest: 1136 * 100 gives 111, not 110.
    return static_cast<std::int32_t>((static_cast<std::uint32_t>(factor) * variance + 512) >> 10);
}

} // namespace

void generateQpLut(std::uint32_t averageVariance, std::uint8_t row, std::uint8_t countA,
                   std::uint8_t countB, QpLut& lut) {
    const std::uint32_t place = std::min<std::uint32_t>(row, lastRow);
    // The two tables change at different rows: row 3 takes lower[1] and higher[2].
    const auto& factorsA = lower[place / 2];
    const auto& factorsB = higher[(place + 1) / 2];
    std::ranges::fill(lut.listA, QpLut::noLower);
    std::ranges::fill(lut.listB, QpLut::noHigher);
    // Stops at the first -1 too, so that a padding factor is never scaled.
    for (std::size_t i = 0;
         i < std::min<std::size_t>(countA, std::size(factorsA)) && factorsA[i] >= 0; ++i)
        lut.listA[i] = Scale(factorsA[i], averageVariance);
    for (std::size_t i = 0; i < std::min<std::size_t>(countB, std::size(factorsB)); ++i)
        lut.listB[i] = Scale(factorsB[i], averageVariance);
}
