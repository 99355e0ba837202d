/*
 * Checks the projector's depth maps against a drawn scene whose distances are known. The first
 * test changes distance, dot pattern and temperature from frame to frame, the second the size of
 * the map. Each stays in one stream throughout, so that settings left over from the frame before
 * would show as wrong distances.
 */
#include "camera/filters/PDE/test/depth_scene.h"

namespace camera::test {
namespace {

TEST_F(DepthOfAScene, IsReadRightFromOneModeAndTemperatureToTheNext) {
    streaming([&] {
        load_all();
        // The first two frames are alike. After them the pattern changes each time, and the
        // temperature changes at the fourth and the last.
        const struct {
            int millimetres;
            DotMode mode;
            double celsius;
        } frames[] = {
            {1000, DotMode::sparse, 25}, {1000, DotMode::sparse, 25}, {250, DotMode::dense, 25},
            {500, DotMode::sparse, 55},  {2000, DotMode::dense, 55},  {2000, DotMode::sparse, 25},
        };
        for (const auto& it : frames) {
            celsius = it.celsius;
            scene.surfaces = chip::subjects::grey_card(static_cast<float>(it.millimetres) / 1000);
            // The difference of the addresses is the frame's index, which tells apart frames of
            // equal distance.
            EXPECT_GT(near(it.millimetres, it.mode), 0.95)
                << it.millimetres << " mm, " << (&it - frames);
        }
        // What the host makes points of.
        EXPECT_GT(double{report().disparityScale}, 0);
    });
}

TEST_F(DepthOfAScene, AMapShowsTheWholeViewInWhateverSizeTheHostWantsNext) {
    streaming([&] {
        load_all();
        // The card reaches 0.2 from its centre, so the points at 0.15 and 0.25 lie just within and
        // just beyond its edge. It stands off the middle, so a mirrored or shifted map would fail.
        constexpr float x = -0.35f, y = 0.45f, size = 0.4f, inside = 0.15f, outside = 0.25f;
        scene.surfaces = chip::subjects::grey_card(1);
        scene.surfaces.push_back({.area = chip::Area::around(x, y, size, size), .metres = 0.5f});
        // The second frame gets all registers anew, since the first served the calibration. The
        // third gets only those of the size.
        for (const auto& [columns, rows] : {std::pair(552, 656), {276, 328}, {414, 492}}) {
            configure(std::uint16_t(columns), std::uint16_t(rows));
            const HeldBuffer shown = map();
            ASSERT_TRUE(shown);
            const auto at = [&](float right, float down) {
                // At 552 columns, 0.15 right of the centre is -0.2 * 368 + 276, thus column 202.
                // The row is also scaled by columns, as pixels are square.
                const auto column = std::size_t((x + right) * columns / 1.5f + columns / 2.0f),
                           row = std::size_t((y + down) * columns / 1.5f + rows / 2.0f);
                std::uint16_t eighths;
                std::memcpy(&eighths,
                            static_cast<std::byte*>(shown->DataPointer()) + row * shown->Stride() +
                                2 * column,
                            sizeof(eighths));
                // The map counts eighths of a millimetre: 4000 is 500 mm.
                return eighths / 8;
            };
            for (const auto& [right, down] : {std::pair(1, 0), {-1, 0}, {0, 1}, {0, -1}}) {
                EXPECT_NEAR(at(inside * right, inside * down), 500, 10) << columns;
                EXPECT_NEAR(at(outside * right, outside * down), 1000, 20) << columns;
            }
        }
    });
}

} // namespace
} // namespace camera::test
