/*
 * Checks what a simulated sensor reads from a scene against values worked out by hand. Most tests
 * change the fixture's scene or frame, build a Shot from the two, and compare a level, a raw value
 * or a place with the expected one. Shot::locate leads from a place in the view to a pixel, while
 * level and metres lead from a pixel back to what is seen there, so several tests go both ways.
 * The lenses and lamps are small local classes that the scene reaches through pointers, so they
 * have to outlive the shots.
 */
#include "chip/devices/scene/shot.h"

#include <algorithm>
#include <gtest/gtest.h>

namespace {

using namespace chip;

// A full 4224 x 3024 frame of a plain grey card. The first row is sent at one second, and each row
// takes 125 ticks, or 5.2 microseconds.
struct Shots : testing::Test {
    Shots() {
        scene.surfaces = subjects::grey_card();
        frame.start = 24'000'000;
        frame.end = frame.start + 3024 * 125;
        frame.line_seconds = 125 / 24e6;
        frame.width = frame.array_width = 4224;
        frame.height = frame.array_height = 3024;
        frame.pedestal = 16;
        frame.exposure.seconds = 0.010;
    }
    // Builds a new Shot at each call, so changes to the scene or the frame count at once.
    float green(float x = 2112, float y = 1512) { return Shot(scene, frame).level(x, y).g; }
    /// From the lowest to the highest green along a line, as a share of their mean.
    float swing(float step_x, float step_y, float footprint = 1) {
        Shot shot(scene, frame, footprint);
        float low = 1e9, high = 0;
        // Takes 48 samples around the middle of the array. With a step of 60 rows they span 2880
        // rows, or 15 ms.
        for (float step = -24; step < 24; ++step) {
            const float level = shot.level(2112 + step * step_x, 1512 + step * step_y).g;
            low = std::min(low, level);
            high = std::max(high, level);
        }
        return 2 * (high - low) / (high + low);
    }
    Scene scene;
    SensorFrame frame;
};

TEST(SensorColour, WhiteLiesOnTheDefaultLocus) {
    // Gains are in units of 1/4096, so 4096 stands for a gain of 1. The gain is the inverse of
    // what the sensor sees of white.
    const double gains[][3] = {{2856, 5256, 11924}, {4000, 6885, 8780}, {6500, 8953, 6346}};
    for (const auto& [kelvin, red, blue] : gains) {
        EXPECT_NEAR(4096 / sensor_white(kelvin).r, red, 3);
        EXPECT_NEAR(4096 / sensor_white(kelvin).b, blue, 3);
    }
}

TEST(SensorColour, TheColourMatrixUndoesTheMixing) {
    const Rgb seen = sensor_colour({0.6f, 0.1f, 0.3f});
    // The coefficients of each row add up to about 4096, which keeps greys as they are.
    EXPECT_NEAR((6590 * seen.r - 2547 * seen.g + 52 * seen.b) / 4096, 0.6, 0.001);
    EXPECT_NEAR((58 * seen.r - 2328 * seen.g + 6366 * seen.b) / 4096, 0.3, 0.001);
}

TEST_F(Shots, LevelsFollowLightTimeAndGainsUntilTheyClip) {
    scene.light.lux = 3021;
    EXPECT_NEAR(green() * 1024, 200, 0.1);
    // The raw value has the pedestal of 16 added, and the level is squeezed into the range above
    // it: 200 * (1023 - 16) / 1024 is about 197.
    EXPECT_EQ(Shot(scene, frame).raw(2113, 1512), 16 + 197);
    // The corner gets half the light of the middle through vignetting.
    EXPECT_NEAR(green(0, 0) * 1024, 100, 0.1);
    // Half the time with gains of 4 and 2 gives four times the level: 200 * 0.5 * 8 = 800.
    frame.exposure = {.seconds = 0.005, .analog_gain = 4, .digital_gain = 2};
    EXPECT_NEAR(green() * 1024, 800, 0.4);
    frame.exposure.seconds = 0.010;
    // The level would now be 1600, beyond ten bits, so the raw value stops at 1023. The level
    // itself isn't clipped, as the next check shows.
    EXPECT_EQ(Shot(scene, frame).raw(2113, 1512), 1023);
    frame.camera = 1;
    EXPECT_NEAR(green() * 1024, 1600 / 2.8286, 0.4);
}

TEST_F(Shots, APatchIsFoundUnderCropBinningAndTurn) {
    // Replaces the fixture's grey card by the default scene, which has the colour chart at one
    // metre.
    scene = {};
    const Area red = subjects::chart_patch(14);
    // Looks the patch up anew each time, so that it is found wherever the crop, the binning and
    // the roll have put it.
    const auto colour = [&] {
        Shot shot(scene, frame);
        const auto [x, y] = shot.locate((red.left + red.right) / 2, (red.top + red.bottom) / 2);
        EXPECT_EQ(shot.metres(x, y), 1);
        return shot.level(x, y);
    };
    const Rgb plain = colour();
    // Dividing by white takes the sensor's own weaker response to red out of the comparison.
    EXPECT_GT(plain.r / sensor_white(5000).r, 2 * plain.g);
    frame.x = 96, frame.y = 324, frame.bin_x = frame.bin_y = 2;
    scene.roll = 1;
    EXPECT_NEAR(colour().r, plain.r, 1e-5);
    // The roll leaves the middle of the view on row 1512 of the array. The crop starts at row 324
    // and two rows make one, so it is sent as row (1512 - 324) / 2 = 594.
    EXPECT_NEAR(Shot(scene, frame).locate(0, 0).y, (1512 - 324) / 2, 0.01);
}

TEST_F(Shots, APhotographShowsItsColoursInTheirPlacesAndFromAfarTheirMean) {
    // Red, grey, grey and blue, each of 64 x 64 pixels.
    std::string file = "P6 # a chart\n128 128 255\n";
    for (int pixel = 0; pixel < 128 * 128; ++pixel) {
        // The two are unequal in the top right and bottom left quarters, which become grey. Of the
        // others, the lower one is blue and the upper one red.
        const bool right = pixel % 128 >= 64, low = pixel >= 64 * 128;
        file += right != low ? "\x80\x80\x80" : low ? "\x20\x20\xC0" : "\xC0\x20\x20";
    }
    const auto bytes = std::as_bytes(std::span(file));
    const auto picture = Photograph::read(bytes);
    ASSERT_NE(picture, nullptr);
    const auto level = [&](float view_x, float view_y, float footprint = 1) {
        Shot shot(scene, frame, footprint);
        const auto [x, y] = shot.locate(view_x, view_y);
        return shot.level(x, y);
    };
    const auto expect_alike = [](Rgb one, Rgb other) {
        EXPECT_NEAR(one.r / other.r, 1, 0.001);
        EXPECT_NEAR(one.g / other.g, 1, 0.001);
        EXPECT_NEAR(one.b / other.b, 1, 0.001);
    };
    const Rgb red = linear_colour(0xC0, 0x20, 0x20), blue = linear_colour(0x20, 0x20, 0xC0),
              middle = linear_colour(0x80, 0x80, 0x80);
    const Area area = Area::around(0, 0, 0.4f, 0.2f);
    const struct {
        float x, y;
        Rgb colour;
    } places[] = {{-0.1f, -0.05f, red}, {0.1f, -0.05f, middle}, {0.1f, 0.05f, blue}};
    // The photograph is compared with a plain surface in the same place, so the effects of lens
    // and light cancel out. The factor 0.8 is the grey that subjects::photograph gives its
    // surface.
    for (const auto& [x, y, colour] : places) {
        scene.surfaces = subjects::photograph(picture, area);
        const Rgb seen = level(x, y);
        scene.surfaces = {{.area = area, .colour = colour * 0.8f, .metres = 1}};
        expect_alike(seen, level(x, y));
    }
    // A quarter of the picture's width in pixels, as 2 * field is the view's width over 4224
    // pixels. A footprint twice as wide covers 0.2 x 0.2 of the view and so takes equal parts of
    // all four colours.
    const float quarter = 0.1f / (2 * scene.optics[0].field / 4224);
    scene.surfaces = subjects::photograph(picture, area);
    const Rgb mean = level(0, 0, 2 * quarter);
    // The mean of four quarters times the surface's 0.8 gives the factor 0.8 / 4 = 0.2.
    scene.surfaces = {{.area = area, .colour = (red + blue + middle * 2) * 0.2f, .metres = 1}};
    expect_alike(mean, level(0, 0, 2 * quarter));

    // The header has 25 bytes, so the first three cuts end within it and the last one within the
    // pixels.
    for (const std::size_t cut : {0, 1, 14, 1000})
        EXPECT_EQ(Photograph::read(bytes.first(cut)), nullptr);
    // In turn: another format with enough data, no width, and far fewer bytes than the size calls
    // for.
    for (const std::string_view other : {"P5 1 1 255 xyz", "P6 0 1 255 x", "P6 99999 1 255 x"})
        EXPECT_EQ(Photograph::read(std::as_bytes(std::span(other))), nullptr);
}

TEST_F(Shots, EachRowOfAMovingDeviceShowsItsOwnTime) {
    // 10 degrees a second about the device's y, from the middle row on: the picture's down is -x,
    // so that leaves the columns alone.
    constexpr double speed = 10 * degree;
    // A row's exposure ends when the row is sent, so its middle is half an exposure earlier. For
    // row 1512 that is 1 + 0.007875 - 0.005 = 1.002875 s, when the device is at no angle.
    const double middle = 1 + 1512 * frame.line_seconds - frame.exposure.seconds / 2;
    const auto turning = [&](const Vector3& axis) {
        // Captures by value, since the function stays in the scene after this call has returned.
        return [=](double time) { return Rotation::about(axis, speed * (time - middle)); };
    };
    const float focal = 2112 / scene.optics[0].field;
    // Gives the shift across that was found and the one expected from the time of the row where
    // the point was found. Rows above the middle are exposed earlier and so shift the other way.
    const auto moved = [&](float view_y) {
        const auto [x, y] = Shot(scene, frame).locate(0, view_y);
        const double seconds = (y - 1512) * frame.line_seconds;
        return std::pair(x - 2112, focal * std::tan(speed * seconds));
    };
    scene.turn = turning(x_axis);
    for (const float height : {-0.3f, 0.0f, 0.3f}) {
        const auto [across, expected] = moved(height);
        EXPECT_NEAR(across, expected * std::hypot(1, height), 0.1 + std::abs(expected) / 20);
    }
    scene.turn = turning(y_axis);
    EXPECT_NEAR(moved(0.3f).first, 0, 0.01);

    // What lies there is what has been looked for.
    scene.surfaces = subjects::grey_card() + subjects::face_card(0.2f, 0.1f, 0.05f, 0.25f);
    Shot shot(scene, frame);
    const auto [x, y] = shot.locate(0.2f, 0.1f);
    EXPECT_EQ(shot.metres(x, y), 0.25f);
    // 100 pixels to the side is past the small card's edge, where the grey card at one metre is
    // seen.
    EXPECT_EQ(shot.metres(x + 100, y), 1);
}

TEST_F(Shots, ThePictureMovesAgainstItsLens) {
    struct : Lens {
        double dioptres(std::uint64_t, std::uint64_t) const override { return 0; }
        // Moves steadily along x and stands still in y, so that only x depends on the time of the
        // row.
        Shift shift(std::uint64_t time) const override {
            return {0.01 * static_cast<double>(time) / ticks_a_second, 0.005};
        }
    } lens;
    scene.optics[0].distortion = 3;
    // Taken with the distortion but without the moving lens, so that the difference is the lens's
    // alone.
    const auto before = Shot(scene, frame).locate(0.2f, 0.1f);
    scene.optics[0].lens = &lens;
    scene.surfaces = subjects::grey_card() + subjects::face_card(0.2f, 0.1f, 0.002f, 0.25f);
    Shot shot(scene, frame);
    const auto [x, y] = shot.locate(0.2f, 0.1f);
    const float focal = 2112 / scene.optics[0].field;
    // The middle of the exposure of the row where the point was found.
    const double opened = 1 + y * frame.line_seconds - frame.exposure.seconds / 2;
    EXPECT_NEAR(x, before.x - 0.01 * opened * focal, 0.5);
    EXPECT_NEAR(y, before.y - 0.005 * focal, 0.5);
    EXPECT_EQ(shot.metres(x, y), 0.25f);
}

TEST_F(Shots, ALensBendsStraightLines) {
    scene.optics[0].distortion = 3;
    const float half = 0.8f * scene.optics[0].field * 3024 / 4224;
    const float corner = scene.optics[0].field;
    Shot shot(scene, frame);
    const auto middle = shot.locate(0, half), end = shot.locate(0.9f * corner, half);
    // The expected row: a point is drawn inwards by 3 percent at the array's corner, and by less
    // with the square of its distance nearer the middle.
    const auto place = [&](float x, float y) {
        const float focal = 2112 / corner, r = std::hypot(x, y) * focal;
        return 1512 + y * focal / (1 + 0.03f * r * r / (2112.0f * 2112 + 1512 * 1512));
    };
    EXPECT_NEAR(middle.y, place(0, half), 0.01);
    EXPECT_NEAR(end.y, place(0.9f * corner, half), 0.01);
    // The two points lie at the same height in the view, yet land about 1201.8 and 1182.9 rows
    // below the middle.
    EXPECT_GT(middle.y - end.y, 15);
    // And back.
    scene.surfaces = subjects::grey_card() + subjects::face_card(0.9f * corner, half, 0.01f, 0.25f);
    // The pixel that locate gave has to lead back to the small card there, through the same
    // distortion.
    EXPECT_EQ(Shot(scene, frame).metres(end.x, end.y), 0.25f);
}

TEST_F(Shots, MainsGiveBandsUnlessTheExposureIsWholeSwings) {
    // Without this the darker edges would count as swing too.
    scene.optics[0].vignetting = {};
    scene.light.mains_hertz = 50;
    // Light on 50 Hz mains swings 100 times a second, so 10 ms takes in one whole swing wherever a
    // row begins.
    EXPECT_LT(swing(0, 60), 1e-4);
    frame.exposure.seconds = 1 / 120.0;
    // 1/120 s is 5/6 of a swing, so a row's sum depends on when it opens. A sine of depth 0.5
    // leaves 2 * 0.5 * sin(150°) / (5π/6) = 0.191.
    EXPECT_NEAR(swing(0, 60), 0.191, 0.002);
}

TEST_F(Shots, ContrastPeaksAtTheSubjectsDistance) {
    struct : Lens {
        double dioptres(std::uint64_t, std::uint64_t) const override { return place; }
        double place = 0;
    } lens;
    scene.optics[0].lens = &lens;
    scene.surfaces = subjects::textured_card({}, 0.25f);
    float before = 0;
    for (; lens.place <= 8; ++lens.place) {
        const float contrast = swing(1, 0);
        // The card at 0.25 m is sharp at 1 / 0.25 = 4 dioptres, so contrast has to grow at each
        // step up to 4 and at none after it.
        EXPECT_EQ(contrast > before, lens.place <= 4) << lens.place;
        before = contrast;
    }
    lens.place = 4;
    EXPECT_LT(swing(1, 0, 128), 0.01) << "a coarse cell shows the mean";
}

TEST_F(Shots, AFlashLightsTheRowsThatAreOpenAndFallsWithDistance) {
    struct : Lamp {
        // The whole pulse falls at one instant, and a row gets it only if that lies within its
        // exposure.
        Dose dose(std::uint64_t from, std::uint64_t until) const override {
            return {from <= time && time < until ? 10.0 : 0.0, 5000, is_infrared};
        }
        // The moment when row 1000 closes. Row 1512 is still open then, while row 900 has closed
        // and must keep its level exactly.
        std::uint64_t time = 24'000'000 + 1000 * 125;
        bool is_infrared = false;
    } flash;
    const float ambient = green(), top = green(2112, 900);
    scene.lamps = {&flash};
    EXPECT_NEAR(green() / ambient, 2, 1e-4);
    EXPECT_EQ(green(2112, 900), top);
    scene.surfaces = subjects::grey_card(2);
    // At twice the distance a quarter of the flash arrives, and the ambient light stays the same:
    // 1 + 1/4.
    EXPECT_NEAR(green() / ambient, 1.25, 1e-4);
    flash.is_infrared = true;
    // A colour camera doesn't see the infrared flash, but a monochrome one does.
    EXPECT_EQ(green(), ambient);
    scene.optics[0].is_monochrome = true;
    EXPECT_NEAR(green() / ambient, 1.25, 1e-4);
}

TEST_F(Shots, ASecondExposureRepeatsTheWindow) {
    frame.second = Exposure{.seconds = 0.0025};
    // Row 3224 is row 200 of the second exposure, which follows the 3024 rows of the first. The
    // times differ by 0.010 / 0.0025 = 4.
    EXPECT_NEAR(green(100, 200) / green(100, 3224), 4, 1e-4);
}

TEST_F(Shots, TestPatternsReplaceTheScene) {
    frame.pattern = SensorFrame::Pattern::solid;
    frame.solid = {1, 2, 3, 4};
    // An even column in an odd row is green by blue, the third entry of solid.
    EXPECT_EQ(Shot(scene, frame).raw(4, 7), 3);
    frame.pattern = SensorFrame::Pattern::bars;
    EXPECT_EQ(Shot(scene, frame).quad(600, 0), (std::array<std::uint16_t, 4>{1023, 1023, 1023, 0}));
}

} // namespace
