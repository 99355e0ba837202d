/*
 * Checks the view of a statistics record, the share of each tile that a rectangle covers, the
 * simulated camera and the log capture. SmallScene supplies the records: the view tests compare or
 * overwrite the header in place and read it back through Stats(), while the request test steps
 * whole frames with Shoot(). Each test makes its own objects, so their order doesn't matter.
 */
#include "camera/drivers/Algorithm/3A/test/SmallScene.h"
#include "camera/drivers/Algorithm/3A/test/bare.h"
#include "camera/records/exposure/result.h"
#include "pellum/objects/CObject.h"

#include <cstring>

namespace aaa::test {
namespace {

TEST(StatsView, FindsTheAreasWhereTheHeaderPutsThem) {
    SmallScene scene(12);
    const StatsView::Header& head = scene.Header();
    const StatsView view = scene.Stats();
    EXPECT_EQ(view.tiles().size(), 256u);
    EXPECT_EQ(view.colour_histogram().data(), scene.At<u32>(head.ColorHistOffset()));
    EXPECT_EQ(view.luma_histogram().data(), scene.At<u32>(head.HistOffset()));
    EXPECT_EQ(view.windows().data(), scene.At<_AEAWB_Stat_Elem>(head.AEAWBWindowOffset()));
    EXPECT_EQ(view.focus_windows().data(), scene.At<_AF_Stat_Elem_Esko>(head.AFWindowOffset()));
    EXPECT_EQ(view.focus_tiles().size(), 12u);
    EXPECT_TRUE(view.raw_histograms().empty());
    // A buffer one byte shorter than the header has to give a view that tests false.
    EXPECT_FALSE(StatsView(&head, sizeof(head) - 1));
}

TEST(StatsView, NoHeaderLeadsOutOfTheBuffer) {
    SmallScene scene(12);
    StatsView::Header& head = scene.Header();
    const u32 size = head.statBufferSizeTotal;
    const auto* const start = reinterpret_cast<const std::byte*>(&head);
    Random random(1);
    unsigned found = 0;
    for (int round = 0; round < 5000; ++round) {
        // Odd rounds draw values within the record. Even rounds negate them, which wraps to just
        // under 2^32, so that an offset plus a length can overflow into a small sum.
        for (u32* const word : {&head.misc.offset, &head.tiles.offset, &head.thumbnail.offset,
                                &head.thumbnail.size, &head.afTileOffset, &head.afTileSize})
            *word = round % 2 ? random.below(size) : -random.below(size);
        // The random shift yields counts of every magnitude; unshifted ones would mostly be too
        // large for the record.
        for (u16* const half : {&head.numTilesX, &head.numTilesY, &head.lrsHeight, &head.lcsWidth,
                                &head.lcsEnable, &head.hist1Enable})
            *half = u16(random.next() >> random.below(32));
        const StatsView view = scene.Stats();
        ASSERT_EQ(view.tiles().size(), view.tiles_x() * view.tiles_y());
        for (const auto area :
             {as_bytes(view.tiles()), as_bytes(view.row_sums()), as_bytes(view.colour_histogram()),
              as_bytes(view.histograms()), as_bytes(view.raw_histograms()),
              as_bytes(view.windows()), as_bytes(view.focus_windows()),
              as_bytes(view.focus_tiles()), as_bytes(view.thumbnails())}) {
            if (area.empty()) continue;
            ++found;
            ASSERT_TRUE(area.data() >= start + sizeof(head) &&
                        area.data() + area.size() <= start + size);
        }
    }
    // Empty areas are skipped above, so a view that refused everything would pass without this.
    EXPECT_GT(found, 1000u);
}

TEST(TileCoverage, CountsPartsOfTilesAndNothingOutsideTheRegion) {
    constexpr sCIspFDRect region = {100, 100, 1600, 1600};
    TileCoverage coverage = {};
    // Tiles are 1600 / 16 = 100 wide. Clipped to the region, this spans 100 to 250 both ways: one
    // whole tile (256), halves (128) and a quarter (64).
    add_coverage(coverage, {50, 100, 200, 150}, region);
    add_coverage(coverage, {0, 0, 50, 2000}, region);
    add_coverage(coverage, {1650, 1650, 60000, 60000}, region);
    TileCoverage expected = {{256, 128}, {128, 64}};
    expected[15][15] = 64;
    EXPECT_EQ(std::memcmp(coverage, expected, sizeof(expected)), 0);
}

TEST(SmallScene, ARequestShowsThreeFramesLaterAndClips) {
    SmallScene scene;
    scene.Shoot();
    sAEMetaData result = scene.meta.ae;
    result.updateFlags = AE_REQUEST_ANALOG_GAIN;
    result.gainAnalog = 8 * 256;
    result.counter = 7;
    scene.Request(result);
    // Gain 8 would take 57 to 456, which clips at 255. The counter arrives in the same frame as
    // the gain.
    for (const auto& [green, counter] : {std::pair{57u, 0}, {57u, 0}, {255u, 7}}) {
        scene.Shoot();
        const _TILE_Stat_Elem& tile = scene.Stats().tiles()[200];
        EXPECT_EQ(tile.green[0] / tile.count[0], green);
        EXPECT_EQ(scene.meta.ae.counter, counter);
    }
}

TEST(Bare, AnObjectLogsWithoutAKernel) {
    const Log log;
    const CObject object("core", nullptr);
    PELLUM_ERROR(object.DbgLevelGet(), "%s: speaks", object.NameGet());
    EXPECT_TRUE(log.has("core: speaks"));
}

} // namespace
} // namespace aaa::test
