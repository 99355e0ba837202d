/*
 * Checks the modelled readings against values worked out by hand, and the noise by its statistics.
 */
#include "chip/surroundings/surroundings.h"

#include "chip/surroundings/noise.h"

#include <gmock/gmock.h>

namespace {

using namespace chip;

MATCHER_P2(IsNear, wanted, tolerance, "") {
    *result_listener << arg.x << ", " << arg.y << ", " << arg.z;
    return (arg - wanted).length() <= tolerance;
}

TEST(Surroundings, GravityAndFieldTurnAgainstTheDevice) {
    Surroundings world;
    world.turn(1, 1, z_axis, 90);
    world.turn(2, 1, x_axis, 90); // its y points up then
    EXPECT_THAT(world.acceleration(0), IsNear(Vector3{0, 0, -1}, 1e-9));
    // After the first turn the device's y points south, so the 20 to the north show up as -20
    // along it.
    EXPECT_THAT(world.magnetic_field(2), IsNear(Vector3{0, -20, -40}, 1e-9));
    EXPECT_THAT(world.acceleration(3), IsNear(Vector3{0, -1, 0}, 1e-9));
    // The easing's top speed is 15/8 of its mean, about the device's own axis.
    EXPECT_THAT(world.rotation_rate(2.5), IsNear(Vector3{90 * 15. / 8, 0, 0}, 1e-3));
}

TEST(Surroundings, ALiftIsFeltAsWeightAndAsThinnerAir) {
    Surroundings world;
    world.move(0, 2, z_axis * 3);
    // The easing's second derivative peaks at 10 / sqrt(3), a fraction (1 - 1 / sqrt(3)) / 2 of
    // the way. For 3 m in 2 s that is 4.33 metres a second squared, or 0.44 g, at 0.42 s.
    const double peak = 3 * 10 / std::sqrt(3) / 4 / world.gravity, at = 1 - 1 / std::sqrt(3);
    EXPECT_THAT(world.acceleration(at), IsNear(Vector3{0, 0, -1 - peak}, 1e-5));
    EXPECT_NEAR(world.pressure(0) - world.pressure(2), 36, 0.1);
}

TEST(Surroundings, NoiseHasItsDeviation) {
    Noise noise(1);
    double sum = 0, squares = 0;
    for (int i = 0; i < 10'000; ++i) {
        const double value = noise.value(2);
        sum += value;
        squares += value * value;
    }
    EXPECT_NEAR(sum / 10'000, 0, 0.06);
    EXPECT_NEAR(std::sqrt(squares / 10'000), 2, 0.05);
}

} // namespace
