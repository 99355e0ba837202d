// What registers say of modules that were built a little askew.

#include "camera/drivers/PDE/RegsUpdate.h"
#include "camera/drivers/PDE/geometry.h"
#include "chip/devices/depth/settings.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <memory>
#include <random>

namespace {

using namespace chip::depth;
using Point3 = MatrixMxN<3, 1>;

/// Turned by up to 10 mrad, with lenses that move a corner by up to 3 %.
struct Module {
    explicit Module(std::mt19937& random) {
        const auto between = [&](double low, double high) {
            return std::uniform_real_distribution(low, high)(random);
        };
        // Multiplies turns about x, y and z, so the one about z acts on a point first. The result
        // is stored row by row.
        const auto turned = [&](double(&matrix)[9]) {
            const double x = between(-0.01, 0.01), y = between(-0.01, 0.01),
                         z = between(-0.01, 0.01);
            const Matrix3 turn =
                Matrix3{1, 0, 0, 0, std::cos(x), -std::sin(x), 0, std::sin(x), std::cos(x)} *
                Matrix3{std::cos(y), 0, std::sin(y), 0, 1, 0, -std::sin(y), 0, std::cos(y)} *
                Matrix3{std::cos(z), -std::sin(z), 0, std::sin(z), std::cos(z), 0, 0, 0, 1};
            std::ranges::copy(turn.data, matrix);
        };
        record.irSensorWidth = width;
        record.irSensorHeight = height;
        record.projectorPadLeft = 40;
        record.projectorPadRight = 60;
        record.colorSensorWidth = 2016;
        record.colorSensorHeight = 1512;
        for (sDepthCameraModel* const lens : {&record.ir, &record.projector, &record.color}) {
            // The table reaches 900 pixels from the centre, beyond the 857 from the middle to a
            // corner, so a centre that is 20 pixels off is still covered.
            const double bend = between(-0.03, 0.03), reach = 900 * pixel;
            lens->pixelSize = pixel;
            lens->efl = pixel * 736;
            lens->ppx = pixel * (width / 2 + between(-20, 20));
            lens->ppy = pixel * (height / 2 + between(-20, 20));
            for (int i = 0; i < 256; ++i) {
                const double share = i / 255.0;
                lens->idealRadius[i] = share * reach;
                // The bend grows with the square of the radius: at 0.03 the last entry goes from
                // 900 to 927 pixels, but halfway 450 becomes just 453.4.
                lens->observedRadius[i] = share * reach * (1 + bend * share * share);
            }
        }
        turned(record.projectorR);
        record.colorR[0] = record.colorR[4] = record.colorR[8] = 1;
        // Both vectors get the same number, so the reference is taken from where the projector
        // stands.
        for (int i = 0; i < 3; ++i)
            record.projectorT[i] = record.referenceCameraT[i] =
                i == 0 ? between(-35, -15) : between(-1, 1);
        record.referenceDistance = between(400, 700);
        record.referenceNormal[2] = 1;
    }

    Place seen(const sDepthCameraModel& lens, const Point3& point) const {
        CamParams camera;
        camera.efl = lens.efl;
        camera.ppx = lens.ppx;
        camera.ppy = lens.ppy;
        camera.lutSize = 256;
        camera.lutRadius = lens.idealRadius;
        camera.lutScale = lens.observedRadius;
        // Larger pixels make the scaled picture: 0.003 / 0.8 = 0.00375, which turns a focal length
        // of 736 pixels into 588.8.
        camera.pixelSize = lens.pixelSize / scale;
        const auto [x, y] = RegsUpdate_ProjectToCam(camera, point);
        return {x, y};
    }
    /// Where the reference shows the dot that falls on a point.
    Place recorded(const Point3& point) const {
        const auto& [tx, ty, tz] = record.projectorT;
        const Point3 from = {tx, ty, tz};
        Matrix3 turn;
        std::ranges::copy(record.projectorR, turn.data);
        // The transposed matrix undoes the turn, which gives the ray as the projector itself sees
        // it.
        const Point3 ray = turn.transposed() * (point - from);
        // Follows the ray to the reference's plane. With the projector at the origin and a plane
        // at 500, a ray of (100, 0, 1000) ends at (50, 0, 500).
        Place place =
            seen(record.projector, from + (record.referenceDistance - tz) / ray.data[2] * ray);
        // The padding is added after the lens, which doesn't bend it: 40 * 0.8 = 32 columns.
        place.x += record.projectorPadLeft * scale;
        return place;
    }

    static constexpr int width = 1104, height = 1312;
    static constexpr double pixel = 0.003, scale = 0.8;
    sCIspCmdChTarsaCalibration record;
};

TEST(DepthSettings, MatchesOfAskewModulesReadTheirDistances) {
    std::mt19937 random(1);
    const auto builder = std::make_unique<RegsUpdate>();
    builder->SetPackMode(10, false, false, 2240);
    for (int rig = 0; rig < 100; ++rig) {
        const auto module = std::make_unique<Module>(random);
        ASSERT_EQ(builder->CreateRegistersList(module->record, depthPresets[1]), 0);
        // This is a view of the builder's words, so everything that reads it is made anew for each
        // module.
        const RegisterWords registers(builder->registers().words);
        const Disparities disparity(registers);
        const Prediction prediction(registers);
        for (int i = 0; i < 20; ++i) {
            // At 0.65 a point lies 478 unscaled pixels from the centre, which stays within half
            // the width of 552 even with a shifted centre.
            const auto share = [&] { return std::uniform_real_distribution(-0.65, 0.65)(random); };
            const double z = std::uniform_real_distribution(200.0, 2000.0)(random);
            const Point3 point = {share() * z, share() * z, z};
            const Place primary = module->seen(module->record.ir, point),
                        match = module->recorded(point);
            // The engine's model knows just the registers, while both places come from the
            // module's geometry. Agreement within 0.1 %, or 1 mm at 1000 mm, therefore tests the
            // builder's numbers and the model together.
            const double found = 1 / disparity.per_millimetre(disparity(primary, match));
            EXPECT_NEAR(found, z, 0.001 * z);
            const auto [from, to] = prediction(primary);
            // Either end of the line may be the left one, hence the least and the greatest of
            // both.
            EXPECT_GT(match.x, std::min(from.x, to.x) - 1);
            EXPECT_LT(match.x, std::max(from.x, to.x) + 1);
            // Finds the line's height at the match: from (100, 50) to (140, 54), a match at x =
            // 110 is a quarter along and should have y = 51. A match just past an end is measured
            // against the line's extension.
            EXPECT_NEAR(match.y, std::lerp(from.y, to.y, (match.x - from.x) / (to.x - from.x)), 1);
        }
    }
}

} // namespace
