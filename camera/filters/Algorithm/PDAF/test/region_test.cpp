// How a region is cut up, measured piece by piece, and looked through.

#include "camera/filters/Algorithm/PDAF/test/Stage.h"
#include "camera/records/focus_pixels/settings.h"

#include <gmock/gmock.h>

#include <limits>
#include <random>

namespace PDAF {

// Checks how a Region is cut into tiles, measured chunk by chunk, and then summarised and
// searched. The fixture points a sensor at its own copy of a descriptor. Tests call region.set(),
// let answer() fill the shared update for a chunk, and pass that to region.update() before they
// read tiles or the summary. One test takes the longer way, through a Scene and the front end's
// registers. The printers stand in the types' own namespace, where gtest finds them by
// argument-dependent lookup.
void PrintTo(const Vector2& it, std::ostream* out) { *out << it.x << " x " << it.y; }
void PrintTo(const Rect& it, std::ostream* out) {
    *out << '(' << it.start.x << ", " << it.start.y << ", " << it.size.x << ", " << it.size.y
         << ')';
}

namespace test {
namespace {

/// A sensor whose focus grid begins at its corner.
struct Regions : testing::Test {
    Regions() {
        // 528 x 378 cells of 8 x 8 pixels make 4224 x 3024, the same area as whole.
        descr.focusGrid = {0, 0, 528, 378, 8, 8};
        region.active = true;
    }
    // Must be declared before descr and sensor, which are initialised from it. The descriptor is
    // copied because the constructor changes its grid.
    const std::unique_ptr<SensorDescr> copy =
        std::make_unique<SensorDescr>(SENSORDESCR_ModA_IMX353_2X1HHC);
    SensorDescr& descr = *copy;
    // Holds a pointer to the copy, so it sees the grid that the constructor's body sets
    // afterwards.
    const Sensor sensor = {copy.get(), nullptr, {}, PHOTO};
    const Rect whole = {{0, 0}, {4224, 3024}};
    Region region;
    std::unique_ptr<Update> update = std::make_unique<Update>();
};

// Origins and sizes go down to multiples of 8. For the third case, x = 100 becomes 96, and the
// height is first cut at the sensor's edge, 3024 - 100 = 2924, and then becomes 2920. Twelve tiles
// of 328 cover 3936 of its 4000 columns, and the 64 that remain make the thirteenth. In the second
// case 160 would leave a sliver of 1304 - 8 * 160 = 24, so the tiles grow to 168.
TEST_F(Regions, TilesFollowTheFocusGrid) {
    const struct {
        Rect roi, covered;
        Vector2 tiles, size;
    } cases[] = {
        {{{1000, 800}, {1280, 960}}, {{1000, 800}, {1280, 960}}, {8, 6}, {160, 160}},
        // A sliver at the edge makes the others wider; one of 64 pixels is a tile.
        {{{1000, 800}, {1304, 960}}, {{1000, 800}, {1304, 960}}, {8, 6}, {168, 160}},
        {{{100, 100}, {4000, 3000}}, {{96, 96}, {4000, 2920}}, {13, 9}, {328, 328}},
        {{{0, 0}, {100, 100}}, {{0, 0}, {96, 96}}, {1, 1}, {96, 96}},
        {{{5000, 0}, {100, 100}}, {}, {0, 0}, {0, 0}},
    };
    for (const auto& [roi, covered, tiles, size] : cases) {
        Rect rect;
        Vector2 count, tileSize;
        GetTiling(sensor, whole, roi, 128, rect, count, tileSize);
        EXPECT_EQ(count, tiles);
        EXPECT_EQ(tileSize, size);
        // A region beside the sensor has no tiles, and its rectangle isn't compared.
        if (tiles.x == 0) continue;
        EXPECT_EQ(rect, covered);
    }
}

// Whatever the budget, one pass measures each tile of every region once with all its neighbours.
TEST_F(Regions, PiecesCoverEachTileOnceInAPass) {
    for (const Vector2 size : {Vector2{160, 160}, {800, 1440}, {1920, 1440}, {4000, 2900}})
        for (const int budget : {0, 1, 20, 40, 64, 127, 500}) {
            // Setting the region anew for each budget makes the pass begin at its first piece.
            region.set(sensor, whole, {{100, 60}, size}, RoiType::DEFAULT);
            std::vector<int> measured(static_cast<std::size_t>(region.tiling()));
            Rect chunk;
            // The pieces go from left to right, so a pass is over when one reaches the last
            // column.
            do {
                chunk = region.getNextChunk(descr.focusTuning.engine, budget);
                answer(
                    region, chunk, [](const Rect&) { return TileResult(); }, *update);
                Rect src, dst;
                // Only dst counts as measured, not the whole chunk. It is in tiles of the region,
                // hence the index by rows below.
                GetValidUpdateSubset(*update, region.tileCount, src, dst);
                for (int y = dst.start.y; y < dst.end().y; ++y)
                    for (int x = dst.start.x; x < dst.end().x; ++x)
                        ++measured[static_cast<std::size_t>(y * region.tileCount.x + x)];
            } while (chunk.end().x < region.tileCount.x);
            // No tile may be left out. With a budget of 0 none may come twice, either; with other
            // budgets twice is allowed, but no more.
            EXPECT_THAT(measured, testing::Each(testing::Ge(1))) << size.x << ", " << budget;
            // The last piece is as wide as the others, so it may begin earlier.
            EXPECT_THAT(measured, testing::Each(testing::Le(budget == 0 ? 1 : 2)));
        }
}

// A region that the front end doesn't cover whole is never measured.
TEST(PhaseRegions, LieInTheWindowThatTheFrontEndCollects) {
    constexpr int border = 18, tap = 200;
    std::mt19937 random(5);
    const auto scene = std::make_unique<Scene>();
    const auto afe = std::make_unique<ISP::AFE>();
    const std::uint32_t noise[65] = {};
    for (const SensorDescr* const descr :
         {&SENSORDESCR_ModB_IMX343_1X1HVC, &SENSORDESCR_ModA_IMX353_2X1HHC,
          &SENSORDESCR_ModE_IMX403_1X1HVD, &SENSORDESCR_ModC_IMX405_2X1HHC})
        for (int i = 0; i < 300; ++i) {
            const auto any = [&](int end) {
                return static_cast<int>(random() % static_cast<unsigned>(end));
            };
            ROIManager rois;
            // Every other one is in a corner.
            const auto place = [&](int end) {
                // Even rounds choose 0 or end - tap for each axis on its own, so all four corners
                // occur. With end = 4000 that is 0 or 3800. Odd rounds take a place between them,
                // so the tap never leaves the sensor.
                return i % 2 == 0 ? any(2) * (end - tap) : any(end - tap);
            };
            rois.tapSlot.rect = {{place(descr->sizeX), place(descr->sizeY)}, {tap, tap}};
            // The border is lost on both sides, which makes the area 36 pixels smaller each way.
            const Rect all = {{border, border},
                              {descr->sizeX - 2 * border, descr->sizeY - 2 * border}};
            Rect window;
            // Fills in window, which Gen() below turns into registers, so it has to come first.
            scene->setRegions({descr, nullptr, {}, PHOTO}, 0, all, rois, window);
            afe->Gen({descr, nullptr, {}, PHOTO},
                     {{0, 0, descr->sizeX, descr->sizeY, 1, 1},
                      0,
                      0,
                      4096,
                      true,
                      true,
                      window,
                      0,
                      0,
                      border,
                      border,
                      6,
                      4},
                     noise);
            // A corner is packed into one word, x in bits 0 to 12 and y in bits 16 to 28:
            // 0x00640012 is x = 18, y = 100.
            const auto corner = [](std::uint32_t word) {
                return Vector2{static_cast<int>(word & 0x1FFF),
                               static_cast<int>(word >> 16 & 0x1FFF)};
            };
            const Rect collected =
                Rect::between(corner(afe->AFERegionStart), corner(afe->AFERegionEnd));
            // The rectangle is read back from the registers rather than taken from window, so
            // rounding on the way into them counts as well. Null would mean that no region can be
            // measured within it.
            ASSERT_NE(scene->getNextRegionToUpdate(collected), nullptr)
                << testing::PrintToString(collected)
                << testing::PrintToString(scene->regions[0].sensorRect);
        }
}

// A tap's 8 x 6 tiles lose a row or column on each side, which leaves 6 x 4. With 640 pixels there
// are just 4 columns, so only the rows shrink, from 6 to 4. A face keeps all of its tiles.
TEST_F(Regions, TheInnerPartDependsOnWhatARegionIsAbout) {
    const struct {
        RoiType type;
        Vector2 size;
        int inner;
    } cases[] = {
        {RoiType::TAP, {1280, 960}, 6 * 4},
        {RoiType::TAP, {640, 960}, 4 * 4}, // too narrow to lose columns
        {RoiType::HUMAN_FACE, {1280, 960}, 8 * 6},
        {RoiType::DEFAULT, {4000, 3000}, 3 * 3},
    };
    for (const auto& [type, size, inner] : cases) {
        region.set(sensor, whole, {{96, 96}, size}, type);
        EXPECT_EQ(std::ranges::count(region.tiles, true, &Region::Tile::inner), inner);
    }
}

// The new weight is three quarters of the old one and a quarter of what is measured, rounded down:
// (3 * 10 + 9) / 4 = 9 and (0 + 255) / 4 = 63.
TEST_F(Regions, ATilesWeightFollowsSlowly) {
    region.set(sensor, whole, {{0, 0}, {96, 96}}, RoiType::TAP);
    for (const auto& [before, now, after] : {std::array{100, 0, 75}, {10, 9, 9}, {0, 255, 63}}) {
        // Written directly, so that a case doesn't depend on the one before.
        region.tiles[0].weight8 = static_cast<std::uint8_t>(before);
        answer(
            region, {{0, 0}, {1, 1}},
            [&](const Rect&) {
                TileResult it = sharp_at(3);
                it.weight8 = static_cast<std::uint8_t>(now);
                return it;
            },
            *update);
        region.update(*update, 0);
        EXPECT_EQ(region.tiles[0].weight8, after);
    }
}

TEST_F(Regions, ATileWithoutANumberIsNotValid) {
    region.set(sensor, whole, {{0, 0}, {640, 160}}, RoiType::TAP);
    // 1e30 is finite, so a test for NaN and infinity alone would let it through.
    const float bad[] = {std::numeric_limits<float>::quiet_NaN(),
                         -std::numeric_limits<float>::infinity(), 1e30f, 7};
    answer(
        region, {{0, 0}, {4, 1}},
        [&](const Rect& tile) {
            // The four tiles are 160 pixels wide and start at x = 0, so the division gives the
            // tile's index, 0 to 3.
            TileResult it = sharp_at(bad[tile.start.x / 160]);
            it.measures[0].gainError = it.measures[0].defocus;
            return it;
        },
        *update);
    region.update(*update, 0);
    // Exactly 7, since only the last tile counts. Any of the others would spoil the average.
    EXPECT_EQ(region.summary.defocus, 7);
    EXPECT_EQ(region.summary.count, 2000u);
    // What the lens has moved is taken off the summary without a new measurement: 7 - 2 = 5.
    region.applyDefocus(2);
    EXPECT_EQ(region.summary.defocus, 5);

    PixelEngine::Output::Flare flare = {};
    // Tile 2 is left out by the rectangle, and tiles 0 and 1 have no valid number, so tile 3 is
    // the only entry.
    region.setGainErrorsOutsideRect({{2, 0}, {1, 1}}, flare);
    EXPECT_EQ(flare.count, 1);
    // At a count of 128 nothing more may be added, although tile 3 lies outside the empty
    // rectangle.
    flare.count = 128;
    region.setGainErrorsOutsideRect({}, flare);
    EXPECT_EQ(flare.count, 128);
}

TEST_F(Regions, FindsItsSharpestPart) {
    region.set(sensor, whole, {{1000, 800}, {1280, 960}}, RoiType::DEFAULT);
    EXPECT_EQ(region.findMostInFocus().tileRect.start, (Vector2{0, 0})); // of nothing, the first
    // With tiles of 160 pixels from (1000, 800), this is columns 4 and 5 of rows 2 and 3.
    const Rect flower = {{1640, 1120}, {320, 320}};
    answer(
        region, Rect::WithSize(region.tileCount),
        [&](const Rect& tile) { return sharp_at(flower.containsRect(tile) ? 1 : -30); }, *update);
    region.update(*update, 0);
    Region::MostInFocus found;
    // Only the third answer is checked, so earlier ones may differ.
    for (int i = 0; i < 3; ++i)
        found = region.findMostInFocus();
    EXPECT_TRUE(region.getSensorRectForTiles(found.tileRect).containsRect(flower));
    region.unset();
    // A region that is not set has no block at all, unlike one that is set but not yet measured,
    // which names its first tile.
    EXPECT_EQ(region.findMostInFocus().block, -1);
}

} // namespace
} // namespace test
} // namespace PDAF
