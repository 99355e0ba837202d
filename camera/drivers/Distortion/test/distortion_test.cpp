// The driver for a tele and a wide camera: 6,000 and 3,000 pixels of focal length on equal sensors.

#include "camera/drivers/Distortion/CDistDrv.h"
#include "camera/records/motion.h"
#include "camera/test/rig.h"

#include <gmock/gmock.h>

#include <cstring>
#include <random>

namespace camera::test {
namespace {

using testing::ElementsAre;

// With pixels of 1 µm, a focal length in pixels divided by 1000 is one in mm: 6,000 become 6 mm.
// Centres and coefficients stay 0, so the lens has one centre and no distortion. Its radius of
// 4,000 pixels reaches beyond the corners of the sensor, 2,520 pixels out.
sDistortionCalData lens_of(double focal_pixels) {
    sDistortionCalData it = {};
    it.version = DISTORTION_V5;
    it.c3.pixSize_um = 1;
    it.c3.efl = focal_pixels / 1000;
    it.c3.radius = 4;
    return it;
}

sExtBaseCalData standing_at(const PairPose& pose) {
    sExtBaseCalData it = {};
    it.version = EXTRINSIC_V2;
    // The six doubles go in as they are, in the order in which the single pose is read:
    // translation, then rotation.
    std::memcpy(it.bytes, pose.data(), sizeof(pose));
    return it;
}

// Derives from the driver to reach its protected state, and brings it to where a window can be
// asked for: calibrations first, then sizes, then centres. A null `placed` leaves the pair without
// a pose.
struct Pair : CDistDrv {
    explicit Pair(const sExtBaseCalData* placed = nullptr,
                  const sDistortionCalData& src = lens_of(6000),
                  const sDistortionCalData& dst = lens_of(3000),
                  eLensPair kind = LENS_PAIR_WIDE_TELE)
        : CDistDrv("Dist", nullptr, kind) {
        SetCalibrationData(0, &src, placed);
        SetCalibrationData(1, &dst, placed);
        for (const unsigned lens : {0, 1})
            SetSensorSize(lens, 4032, 3024);
        CenterXYAdjust(nullptr, nullptr, nullptr);
    }
    std::array<int, 4> window(sBTRect* field = nullptr) {
        sBTRect dst = {}, src = {};
        GetCropWindow(&dst, &src, 0, 0, field, 0);
        return {dst.x, dst.y, int(dst.width), int(dst.height)};
    }
    // The result is the driver's return value, 0 for a table and -1 for none; the entries
    // themselves are dropped.
    int table() {
        short values[gdc_entries];
        return GetStaticGDCMemTable(values, 1, nullptr);
    }
    // Moves the wide camera's centre behind the driver's back. The moves add up over several
    // calls.
    void centre_move(float rows) { params_[1].optical_cxy[1] += rows; }
};

struct Distortion : Rig {
    // Set before a test's body runs, so a test can still replace it ahead of its call of run.
    Distortion() { offer.platform = 194; }
};

TEST_F(Distortion, TheWideCamerasWindowShowsWhatTheTeleCameraSees) {
    run([] {
        const auto window_at = [](const PairPose& pose, eLensPair kind = LENS_PAIR_WIDE_TELE) {
            const sExtBaseCalData placed = standing_at(pose);
            return Pair(&placed, lens_of(6000), lens_of(3000), kind).window();
        };
        // Half the focal length shows the tele view in half the pixels, 2016 x 1512. The expected
        // width is 5 per cent more, 2117, and the window is centred: (4032 - 2117) / 2 is about
        // 958 and (3024 - 1512) / 2 is 756.
        EXPECT_THAT(window_at({}), ElementsAre(958, 756, 2117, 1512));
        // One degree is 3,000 * tan 1 = 52 pixels, to the left for a turn about y and down for one
        // about x. The translation of 10 adds 30 pixels, as for a plane at a distance of 1000.
        EXPECT_EQ(window_at({0, 0, 0, 0, 1, 0})[0], 905);
        EXPECT_EQ(window_at({0, 0, 0, 1, 0, 0})[1], 809);
        EXPECT_EQ(window_at({10, 0, 0, 0, 0, 0})[0], 988);
        const auto projected_at = [&](double turn) {
            // For this kind of pair the same sense of turn moves the window to the right, not to
            // the left as above.
            return window_at({0, 0, 0, 0, turn, 0}, LENS_PAIR_PROJECTED)[0];
        };
        EXPECT_NEAR(projected_at(20) - projected_at(0), 1092, 1) << "3,000 tan 20 degrees";

        const sExtBaseCalData placed = standing_at({});
        Pair pair(&placed);
        // Gives the later windows a position to be compared with; its result isn't needed.
        pair.window();
        // The centre is off by 2, then 5, then -2 rows in all. The first is ignored, the second
        // shows as 3, and going back by 5 shows as 3 again, which returns to 756.
        for (const auto& [moved, y] : {std::pair{2, 756}, {3, 759}, {-7, 756}}) {
            pair.centre_move(static_cast<float>(moved));
            EXPECT_EQ(pair.window()[1], y)
                << moved << ": small moves don't count, larger ones less";
        }
        // Half the field of view needs half the window.
        sBTRect field = {0, 0, 640, 480};
        EXPECT_EQ(pair.window(&field)[2], 335);
        pair.DbgFixedCropWindow(7 << 16 | 9, 100 << 16 | 50);
        EXPECT_THAT(pair.window(), ElementsAre(7, 9, 100, 50));
        // The position stays as set, but a size of 0 ends the fixed window, so the computed width
        // is back.
        pair.DbgFixedCropWindow(~0u, 0);
        EXPECT_EQ(pair.window()[2], 2117);
    });
}

TEST_F(Distortion, ABinnedSensorSeesTheSameInHalfThePixels) {
    run([] {
        sDistortionCalData lens = lens_of(3000);
        lens.c3.oc_x = 0.1;
        // The first of seven terms belongs to the squared radius, so this is 1 per cent of
        // distortion at 1 mm. Without it the tables compared below would hold nothing but zeros.
        lens.c3.base_approx_inverse_coef[0] = 1;
        for (const auto version : {EXTRINSIC_V2, EXTRINSIC_SENSOR_C4}) {
            sExtBaseCalData placed = standing_at({});
            // The pose is all zeros, so the record can change its layout and still mean the same.
            placed.version = version;
            struct Seen {
                std::array<int, 4> window;
                float centre; ///< mm from the sensor's
                short further;
            };
            const auto seen = [&](bool tele_bins, bool wide_bins) {
                Pair pair(&placed, lens_of(6000), lens);
                if (tele_bins) pair.SetSensorSize(0, 2016, 1512, true);
                if (wide_bins) pair.SetSensorSize(1, 2016, 1512, true);
                pair.SetImageSize(1, 1440, 1080);
                constexpr _sVector3d gravity = {0, 1, 0};
                // The constructor settled the centres for the whole sensor, so this has to follow
                // the new sizes.
                pair.CenterXYAdjust(nullptr, nullptr, &gravity);
                sDistortion now;
                sDistStatic known;
                short table[gdc_entries];
                EXPECT_EQ(pair.GetDistortionParams(1, &now) + pair.GetDistortionStatic(1, &known) +
                              pair.GetStaticGDCMemTable(table, 1, nullptr),
                          0);
                // The centre counts from the sensor's corner. Taken from the middle and times the
                // pixel size it is in mm, where half as many pixels of twice the size make no
                // difference.
                const float middle = static_cast<float>(now.sensorWidth) / 2;
                return Seen{pair.window(), (now.optical_cxy[0] - middle) * known.pixSizeMM,
                            table[gdc_entries / 2]};
            };
            const Seen whole = seen(false, false);
            for (const auto& [tele_bins, wide_bins] :
                 {std::pair{true, true}, {false, true}, {true, false}}) {
                const Seen it = seen(tele_bins, wide_bins);
                // The window is in the wide sensor's pixels, so only that sensor's binning halves
                // it. Doubling also doubles the rounding, hence the tolerance of 3.
                for (std::size_t i = 0; i < it.window.size(); ++i)
                    EXPECT_NEAR(it.window[i] * (wide_bins ? 2 : 1), whole.window[i], 3) << i;
                EXPECT_NEAR(it.centre, whole.centre, 1e-5);
                // Both tables are for the same image of 1440 x 1080 and count in its pixels, so
                // they must agree exactly.
                EXPECT_EQ(it.further, whole.further);
            }
        }
    });
}

TEST_F(Distortion, WithoutAWholeCalibrationThereAreDefaultWindowsAndNoTable) {
    offer.platform = 77; // nobody knows this board
    run([] {
        const auto expect_defaults = [](Pair& pair) {
            // The default window lies in the middle of the sensor: (4032 - 672) / 2 = 1680 and
            // (3024 - 480) / 2 = 1272.
            EXPECT_THAT(pair.window(), ElementsAre(1680, 1272, 672, 480));
            EXPECT_EQ(pair.table(), -1);
        };
        Pair alone;
        expect_defaults(alone);
        alone.SetImageSize(1, 1440, 1080);
        sDistortion now;
        EXPECT_EQ(alone.GetDistortionParams(1, &now), 0);
        // The scale needs no calibration: 4032 / 1440 = 2.8.
        EXPECT_FLOAT_EQ(now.scale, 2.8f);

        const sExtBaseCalData placed = standing_at({});
        sDistortionCalData two_centres = {};
        two_centres.version = DISTORTION_H2;
        // The distortion's centre stays at 0, so the optical one lies 0.1 mm beside it.
        two_centres.h2.efl = 6, two_centres.h2.oc_X = 0.1;
        // The odd calibration goes to the tele camera, yet the wide camera's window and table are
        // the ones that fall back.
        Pair odd(&placed, two_centres);
        expect_defaults(odd);
    });
}

TEST_F(Distortion, TheTeleCamerasPostureOutlivesThePoseThatComesLater) {
    run([] {
        sDistortionCalData tele = lens_of(6000);
        tele.dual_info_CalibrationPosture = 1;
        // The tele camera is calibrated without a pose, which comes only with the wide camera's
        // record below.
        Pair pair(nullptr, tele);
        const sDistortionCalData wide = lens_of(3000);
        const sExtBaseCalData placed = standing_at({});
        pair.SetCalibrationData(1, &wide, &placed);
        // Gravity along the axis is the reference posture of such a calibration, so the sag is
        // exactly 0. Had the posture been forgotten, posture_sag would give about (-1.03, -2.51)
        // instead.
        const _sVector3d as_calibrated = {0, 0, 1};
        pair.CenterXYAdjust(nullptr, nullptr, &as_calibrated);
        sDistortion now;
        EXPECT_EQ(pair.GetDistortionParams(0, &now), 0);
        EXPECT_THAT(now.posture, ElementsAre(0, 0));
    });
}

TEST_F(Distortion, ATableIsNewOnceForEachImageSizeAndZoom) {
    run([] {
        const sExtBaseCalData placed = standing_at({});
        Pair pair(&placed);
        sDistortion now;
        // The second row repeats the first size, so its table is no longer new. The third keeps
        // the scale, as the width is the same, but needs a table for its height. In the last, 2016
        // columns on 1440 make 1.4; 0 columns stand for the whole width.
        for (const auto& [height, shown, is_new, scale] : {std::tuple{1080, 0u, true, 2.8f},
                                                           {1080, 0, false, 2.8f},
                                                           {810, 0, true, 2.8f},
                                                           {810, 2016, true, 1.4f}}) { // zoomed
            pair.SetImageSize(1, 1440, static_cast<unsigned short>(height), {shown, 3024});
            EXPECT_EQ(pair.NewStaticGDCTable(1), is_new) << height;
            EXPECT_EQ(pair.table(), 0);
            // Marks the table as delivered; the next round relies on it to find an unchanged size
            // not new.
            pair.StaticGDCTableDone(1);
            EXPECT_EQ(pair.GetDistortionParams(1, &now), 0);
            EXPECT_FLOAT_EQ(now.scale, scale);
        }
        pair.SetImageSize(0, 1440, 1080);
        EXPECT_EQ(pair.GetDistortionParams(0, &now), 0);
        EXPECT_FLOAT_EQ(now.scale, 2.8f) << "the tele picture isn't zoomed";
        // Setting the tele camera's size must not make the wide camera's table new.
        EXPECT_FALSE(pair.NewStaticGDCTable(1));
        // There is no lens 3, which is reported by a 1.
        EXPECT_EQ(pair.GetDistortionParams(3, &now), 1);
    });
}

TEST_F(Distortion, HalvedLinesShowTheWholeView) {
    run([] {
        const sExtBaseCalData placed = standing_at({});
        Pair pair(&placed);
        pair.SetSensorSize(0, 4224, 2376);
        // By its shape alone, an image of 2112 x 2376 would be cut out of the sensor with 2112
        // columns. The columns passed along must win, both for the full width and for a part of
        // it.
        for (const std::uint32_t columns : {4224, 3168}) {
            pair.SetImageSize(0, 2112, 2376, {columns, 2376});
            pair.window();
            sDistortion now;
            EXPECT_EQ(pair.GetDistortionParams(0, &now), 0);
            EXPECT_EQ(now.crop.width, columns);
        }
    });
}

TEST_F(Distortion, NoModulesMemoryStopsIt) {
    run([] {
        // A fixed seed, so that a failure comes back with the same records. Nothing is expected of
        // the results; the test passes if each call returns.
        std::mt19937 random(1);
        const auto filled = [&]<typename Record>(Record it,
                                                 std::initializer_list<unsigned> versions) {
            // The version's four bytes are left out. A quarter of the records are random from
            // there on, and the others keep a sensible beginning of random length.
            const std::size_t from = random() % 4 == 0 ? 4 : 4 + random() % (sizeof(it) - 4);
            auto* const bytes = reinterpret_cast<std::uint8_t*>(&it);
            for (std::size_t i = from; i < sizeof(it); ++i)
                bytes[i] = static_cast<std::uint8_t>(random());
            // Drawn from a list so that the layouts are really reached; for a lens, 0 stands for a
            // version without a model.
            it.version = versions.begin()[random() % versions.size()];
            return it;
        };
        const auto lens = [&](double focal) {
            return filled(lens_of(focal),
                          {DISTORTION_V1, DISTORTION_V5, DISTORTION_H2, DISTORTION_SENSOR_C4, 0u});
        };
        for (int round = 0; round < 300; ++round) {
            const sExtBaseCalData placed =
                filled(standing_at({}), {EXTRINSIC_V2, EXTRINSIC_DUAL_PAIR, EXTRINSIC_SENSOR_C3,
                                         EXTRINSIC_SENSOR_C4});
            Pair pair(&placed, lens(6000), lens(3000),
                      random() % 2 ? LENS_PAIR_PROJECTED : LENS_PAIR_WIDE_TELE);
            for (int step = 0; step < 6; ++step) {
                const auto size = [&] {
                    // The random shift spreads the sizes over all magnitudes, with 0 among them.
                    return static_cast<unsigned short>(random() >> random() % 32);
                };
                const _sVector3d gravity = {static_cast<float>(random() % 3), 0, -1};
                // Lens 2 is one past the pair, so bad indices are tried as well.
                pair.SetImageSize(random() % 3, size(), size());
                pair.SetSensorSize(random() % 3, size(), size());
                pair.CenterXYAdjust(nullptr, nullptr, &gravity);
                pair.UpdatePrincipalOffsetAndPFLScale(0, 0, static_cast<float>(random() % 3), 1);
                sBTRect field = {0, 0, size(), size()};
                pair.window(random() % 2 ? &field : nullptr);
                pair.table();
            }
        }
    });
}

} // namespace
} // namespace camera::test
