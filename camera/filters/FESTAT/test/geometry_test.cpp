#include "camera/filters/FESTAT/pipe/dense_grid.h"
#include "camera/filters/FESTAT/pipe/layout.h"

#include <gtest/gtest.h>

namespace festat {
namespace {

TEST(StatisticsLayout, AreasFollowTheTilesAndOnlyRearCamerasHaveDenseTiles) {
    _FE_3A_Stats_Fiske header = {};
    header.numTilesX = header.numTilesY = 16;
    header.colorHistEnable = header.histEnable = 1;
    EXPECT_EQ(place_areas(header, true), 1'274'816);
    EXPECT_EQ(header.misc.offset, 32'832);
    EXPECT_EQ(header.AEAWBWindowOffset(), 57'152);
    EXPECT_EQ(place_areas(header, false), 62'400);
}

TEST(DenseGrid, TilesGrowUntilThereAreFewEnough) {
    for (const auto& [width, count, size] :
         {std::array{512, 64, 8}, {640, 53, 12}, {520, 43, 12}}) {
        const Blocks tiles = dense_tiles({0, width}, {0, width}, 64, 8191);
        EXPECT_EQ(tiles.count, count) << width;
        EXPECT_EQ(tiles.step, size) << width;
    }
    EXPECT_EQ(dense_tiles({0, 512}, {0, 512}, 128, 256).count, 32);
}

TEST(DenseGrid, ARegionWidensToWholeCellsOrStaysUnmapped) {
    const Cells widened = cells_of({80, 80 + 17 * 8}, 8, 64, 5).value();
    EXPECT_EQ(widened.first, 10);
    EXPECT_EQ(widened.last, 29);
    const Cells cramped = cells_of({0, 18 * 8}, 8, 18, 5).value();
    EXPECT_EQ(cramped.start(4), 13);
    EXPECT_EQ(cramped.end(4), 18);
    EXPECT_FALSE(cells_of({0, 32}, 8, 4, 5));
}

} // namespace
} // namespace festat
