/*
 * Pins the thresholds of generateQpLut for two averages, then how the row shifts the lists and how
 * the counts shorten them.
 */
#include "encoder/blockqp/qp_lut.h"

#include <gmock/gmock.h>

namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

constexpr std::int32_t none = QpLut::noLower, never = QpLut::noHigher;

TEST(QpLut, ThresholdsFollowTheVariance) {
    QpLut lut;
    generateQpLut(1024, 0, 7, 8, lut);
    EXPECT_THAT(lut.listA, ElementsAre(882, 651, 471, 328, 216, 115, 35, none, none, none, none,
                                       none, none, none, none, none));
    EXPECT_THAT(lut.listB, ElementsAre(1136, 1402, 1741, 2187, 2798, 3684, 5082, 7606));

    // The thresholds scale with the average: the first of list A is about 0.86 of it, 882 for 1024
    // and 86 for 100.
    generateQpLut(100, 0, 7, 8, lut);
    EXPECT_THAT(lut.listA, ElementsAre(86, 64, 46, 32, 21, 11, 3, none, none, none, none, none,
                                       none, none, none, none));
    EXPECT_THAT(lut.listB, ElementsAre(111, 137, 170, 214, 273, 360, 496, 743));
}

TEST(QpLut, RowsAndCounts) {
    QpLut lut, last;
    generateQpLut(1024, 4, 7, 8, lut);
    // Row 4 shifts both lists by one place: 35 was entry 6 at row 0, and 1136 was entry 0 of list
    // B.
    EXPECT_EQ(lut.listA[5], 35);
    EXPECT_EQ(lut.listA[6], none);
    EXPECT_EQ(lut.listB[0], 1025);
    EXPECT_EQ(lut.listB[1], 1136);

    generateQpLut(1024, 8, 7, 8, last);
    EXPECT_THAT(last.listA, ElementsAre(328, 216, 115, 35, none, none, none, none, none, none, none,
                                        none, none, none, none, none));
    // Rows above 8 act like row 8.
    for (int row : {9, 255}) {
        generateQpLut(1024, static_cast<std::uint8_t>(row), 7, 8, lut);
        EXPECT_THAT(lut.listA, ElementsAreArray(last.listA));
        EXPECT_THAT(lut.listB, ElementsAreArray(last.listB));
    }

    generateQpLut(1024, 0, 0, 0, lut);
    EXPECT_THAT(lut.listA, testing::Each(none));
    EXPECT_THAT(lut.listB, testing::Each(never));
    // At row 0 the variance yields seven lower thresholds, however many are asked for.
    generateQpLut(1024, 0, 255, 255, lut); // more than the lists hold
    EXPECT_EQ(lut.listA[7], none);
}

} // namespace
