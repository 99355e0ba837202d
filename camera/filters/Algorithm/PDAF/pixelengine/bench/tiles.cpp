// Counts the instructions of one run over 8 x 6 tiles, with their correlation, and of what follows.

#include "camera/drivers/Algorithm/3A/test/bare.h"
#include "camera/filters/Algorithm/PDAF/config/sensors.h"
#include "camera/filters/Algorithm/PDAF/pixelengine/test/Pairs.h"
#include "camera/filters/Algorithm/PDAF/test/Stage.h"

#include <cstdio>

using namespace PDAF;
using namespace PDAF::test;

namespace {

/// The scene and the controller, while the lens is still on its way.
unsigned long long instructions_of_following() {
    Stage stage;
    stage.depth = [](const Rect& tile) { return static_cast<float>(tile.start.x % 200); };
    stage.run(5);
    Scene& scene = *stage.scene;
    const FrameInfo& frame = stage.update->frameInfo;
    stage.update->frameInfo.focusPosition += 20;
    return aaa::test::instructions_of([&] {
        scene.update(PHOTO, *stage.update, false, false);
        stage.controller.run(stage.descr.focusTuning, false, PHOTO, frame,
                             scene.sceneInfo[0].defocus, scene.sceneInfo[1].defocus, 48, 2000);
    });
}

} // namespace

int main() {
    // About a tenth of a frame at 30 a second.
    constexpr unsigned long long limit = 3'600'000;
    const SensorDescr& descr = SENSORDESCR_ModB_IMX343_1X1HVC;
    const Rect part = {{1218, 818}, {8 * 160, 6 * 160}};
    const auto waves = [](double x, double y) {
        return 2048 + 400 * std::sin(x / 9) * std::cos(y / 7) + 100 * std::sin((x + y) / 13);
    };
    const Slice slice = expose(descr, part, part, 3, waves);
    bool good = true;
    std::printf("%-40s %12s %12s\n", "", "instructions", "limit");
    for (const bool vectors : {false, true}) {
        const Measurement tiles = prepare(descr, {&slice, 1}, part, {.vectors = vectors});
        const unsigned long long count = aaa::test::instructions_of(
            [&] { Process_x2(slice.fpc.data(), slice.afe.data(), &tiles.update->context); });
        std::printf("%-40s %12llu", vectors ? "48 tiles with vectors" : "48 tiles in plain code",
                    count);
        if (vectors) {
            std::printf(" %12llu", limit);
            good = count <= limit;
        }
        std::printf("\n");
    }
    // The aim for all that the filter does is 333,000, a hundredth of a frame.
    constexpr unsigned long long following_limit = 150'000;
    const unsigned long long following = instructions_of_following();
    std::printf("%-40s %12llu %12llu\n", "scene and controller", following, following_limit);
    return good && following <= following_limit ? 0 : 1;
}
