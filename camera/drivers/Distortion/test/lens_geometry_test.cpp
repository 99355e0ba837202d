// A lens's model against what a distorted picture looks like.

#include "camera/drivers/Distortion/lens_model.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>

namespace {

constexpr float pixel = 0.00122f; ///< mm
constexpr double width = 4032, height = 3024;
const double corner = std::hypot(width, height) / 2;

/// 3 % at the corner, growing with the square of the radius.
sDistortionCalData measured(std::uint32_t version) {
    const double term = 3 / std::pow(corner * pixel, 2);
    sDistortionCalData it = {};
    it.version = version;
    if (version == DISTORTION_H2) {
        it.h2.efl = 4, it.h2.radius = 4, it.h2.baseInverseCoef[1] = term;
    } else if (version == DISTORTION_SENSOR_C4) {
        it.c4.efl = 4, it.c4.radius = 4, it.c4.base_inverse[1] = static_cast<float>(term);
    } else {
        it.c3.efl = 4, it.c3.radius = 4, it.c3.base_approx_inverse_coef[0] = term;
    }
    return it;
}

TEST(LensModel, TheTableMakesABentLineStraightWhateverTheLayout) {
    for (const std::uint32_t version : {DISTORTION_V5, DISTORTION_H2, DISTORTION_SENSOR_C4}) {
        const auto lens = lens_model_of(measured(version));
        ASSERT_TRUE(lens.has_value());
        std::array<std::int16_t, gdc_entries> table;
        const float step = gdc_step(static_cast<float>(corner));
        gdc_table(*lens, {pixel, 1, static_cast<float>(corner), step}, lens->image_distance(),
                  table);
        const auto moved = [&](double r, double sign) {
            const double at = r / step;
            const auto i = static_cast<std::size_t>(at);
            return r + sign * std::lerp(table[i], table[i + 1], at - double(i)) / 256;
        };
        // Where the lens puts what belongs at a point, and where the corrected picture shows that.
        const auto bend = [&](double sign) {
            const auto row_of = [&](double x) {
                const double y = 0.8 * height / 2, belongs = std::hypot(x, y);
                const double lies = belongs / (1 + 0.03 * std::pow(belongs / corner, 2));
                double shown = lies;
                for (int i = 0; sign != 0 && i < 20; ++i)
                    shown += lies - moved(shown, sign);
                return y * shown / belongs;
            };
            return std::fabs(row_of(0) - row_of(0.999 * width / 2)) / width * 100;
        };
        EXPECT_NEAR(bend(0), 0.56, 0.01);
        EXPECT_LT(bend(1), 0.05);
        EXPECT_NEAR(bend(-1), 1.1, 0.15);
    }
    EXPECT_FALSE(lens_model_of(measured(0xC307)).has_value());
}

TEST(LensModel, DistancesAndGridsFollowTheLensAndTheImage) {
    EXPECT_EQ(lens_model_of(measured(DISTORTION_V1))->image_distance(), 1028112);
    for (const auto& [half, step] :
         {std::pair{900.0f, 4.0f}, {1020, 4}, {1021, 8}, {2520, 16}, {4081, 0}})
        EXPECT_EQ(gdc_step(half), step) << half;
}

} // namespace
