#include "camera/filters/PDE/test/depth_scene.h"

namespace camera::test {
namespace {

TEST_F(DepthOfAScene, IsReadRightFromOneModeAndTemperatureToTheNext) {
    streaming([&] {
        load_all();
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
            EXPECT_GT(near(it.millimetres, it.mode), 0.95)
                << it.millimetres << " mm, " << (&it - frames);
        }
        // What the host makes points of.
        EXPECT_GT(double{report().disparityScale}, 0);
    });
}

} // namespace
} // namespace camera::test
