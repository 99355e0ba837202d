// What a frame's warp costs for 1,080 rows at 30 frames a second, while the device shakes.

#include "camera/drivers/Algorithm/3A/test/bare.h"
#include "camera/drivers/VIS/test/shaken_camera.h"

#include <cstdio>

int main() {
    using namespace camera::test;
    constexpr unsigned share = 120'000; ///< instructions
    ShakenCamera camera(
        [](double t) {
            // 25 radians a second are about 4 Hz; the two angles swing by 0.5 and 0.3 degrees.
            const double wave = std::sin(25 * t) * degree;
            return Point{0.5 * wave, 0.3 * wave};
        },
        6, 2880, 1620);
    unsigned most = 0;
    std::uint64_t sum = 0;
    constexpr unsigned frames = 90;
    for (unsigned frame = 0; frame < frames; ++frame) {
        camera.describe(10.1 + frame / 30.0);
        const auto cost =
            static_cast<unsigned>(aaa::test::instructions_of([&] { camera.process(); }));
        sum += cost;
        most = std::max(most, cost);
    }
    std::printf("instructions for a frame's warp of %u slices: %u, at most %u; wanted %u\n",
                unsigned(camera.core->derivedTransformCount), unsigned(sum / frames), most, share);
    // The worst frame decides, not the mean: one that reaches the share makes the exit code 1. The
    // slice count is checked too, since fewer slices would make the warp look cheaper than it is.
    return most < share && camera.core->derivedTransformCount == 34 ? 0 : 1;
}
