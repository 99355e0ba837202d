// The colour mathematics, judged by published data where there are any.

#include "camera/drivers/Algorithm/3A/white_balance/test/fixture.h"

#include <fstream>
#include <sstream>

namespace awb::test {

namespace {

/// The rows between BEGIN_DATA and END_DATA.
std::vector<std::vector<double>> data_rows(const char* path, bool labelled) {
    // A file that can't be opened yields no rows, which is why the callers assert the row count
    // before they index.
    std::ifstream file(path);
    std::string line, label;
    while (std::getline(file, line) && line != "BEGIN_DATA") {
    }
    std::vector<std::vector<double>> rows;
    while (std::getline(file, line) && line != "END_DATA") {
        std::istringstream words(line);
        // The label has to be taken off first, since the iterator below stops at the first word
        // that isn't a number and would leave the row empty.
        if (labelled) words >> label;
        rows.emplace_back(std::istream_iterator<double>(words), std::istream_iterator<double>());
    }
    return rows;
}

// Both whites have a Y of 1, so luminance needs no scaling wherever a colour is divided by its
// white.
constexpr Rgb whiteD50 = {0.96422f, 1, 0.82521f}, whiteOfDisplays = {0.95047f, 1, 1.08883f};

/// From each output space's linear primaries to XYZ, as their standards have it.
constexpr Matrix toXYZ[AWB_COLORSPACE_TOTAL] = {
    {0.4124f, 0.3576f, 0.1805f, 0.2126f, 0.7152f, 0.0722f, 0.0193f, 0.1192f, 0.9505f},
    {0.48657f, 0.26567f, 0.19822f, 0.22897f, 0.69174f, 0.07929f, 0, 0.04511f, 1.04394f},
    {0.63696f, 0.14462f, 0.16888f, 0.26270f, 0.67800f, 0.05930f, 0, 0.02807f, 1.06099f}};

// Turns CIELAB under D50 into XYZ with a white Y of 1. For black, l = 0 gives y = 16 / 116 = 4 /
// 29, which the straight part of the curve takes to exactly 0; for l = 100, y is 1.
Rgb from_lab(double l, double a, double b) {
    const auto cube = [](double t) {
        return float(t > 6. / 29 ? t * t * t : 108. / 841 * (t - 4. / 29));
    };
    const double y = (l + 16) / 116;
    return {whiteD50.r * cube(y + a / 500), cube(y), whiteD50.b * cube(y - b / 200)};
}

// Takes XYZ back to CIELAB with the inverse of the curve in from_lab, then gives the plain
// Euclidean distance to the reference. The bound 216 / 24389 is the cube of 6 / 29, so the two
// functions change branch at the same colour.
double delta_e(Rgb xyz, const std::vector<double>& lab) {
    const auto root = [](double t) {
        return t > 216. / 24389 ? std::cbrt(t) : t * 841 / 108 + 4. / 29;
    };
    const double x = root(xyz.r / whiteD50.r), y = root(xyz.g), z = root(xyz.b / whiteD50.b);
    return std::hypot(116 * y - 16 - lab[0], 500 * (x - y) - lab[1], 200 * (y - z) - lab[2]);
}

} // namespace

TEST(WhiteBalanceColour, CurvesAreLevelBeyondTheirEnds) {
    // The weights are in 256ths. At 15, halfway from 10 to 20, the weight is 192 / 256 = 0.75; at
    // 30, halfway from 20 to 40, it is 64 / 256 = 0.25.
    const sTuningCurvePoint table = {3, {10, 20, 40}, {256, 128, 0}};
    for (const auto& [x, y] :
         {std::pair{0u, 1.f}, {15u, 0.75f}, {20u, 0.5f}, {30u, 0.25f}, {~0u, 0.f}})
        EXPECT_EQ(calculateWeightFromTuningTable(table, x), y) << x;
    // Where two nodes share a position the later one counts, so a curve can have a step.
    EXPECT_EQ((Curve{{0, 1}, {1, 1}, {1, 0.5f}})(1), 0.5f);
}

TEST(WhiteBalanceColour, GainsAndWhitePointsConvertBothWays) {
    // From 3 on these entries are 32 * log2(i), rounded and capped at 255: 3 gives 50.7 and so 51,
    // 16 gives 128, and 254 would give 256. Entry 1 is 16, not the 0 of that formula.
    EXPECT_THAT((std::array{log2Lut[1], log2Lut[3], log2Lut[16], log2Lut[254], log2Lut[255]}),
                ElementsAre(16, 51, 128, 255, 255));
    const Locus locus = {x2CCTLutDefault};
    EXPECT_THAT(locus.white(4000), IsAt(15.67f, 18.78f, 0.01f));

    const ChromaPlane whole, fine = {.histScaleSel = 56576, .histScaleX = 64, .histScaleY = 256};
    for (const ChromaPlane& plane : {whole, fine})
        for (const Lamp& lamp : lamps) {
            const Point white = locus.white(lamp.kelvin);
            // The gains are floats with 1 for no gain, and the lamps' are in 4096ths, hence the
            // factor below.
            const Gains gains = plane.ComputeChannelGainsfromHistWP(white);
            EXPECT_NEAR(gains.red * 4096, lamp.red, 1);
            EXPECT_NEAR(gains.blue * 4096, lamp.blue, 1);
            EXPECT_THAT(plane.GetBinIndices({gains.red, 1, gains.blue}, AWB_STAT_GAINS,
                                            ChromaPlane::Logarithm::exact),
                        IsAt(white.x, white.y, 0.01f));
            // Only the column is needed to get the temperature back, because it falls steadily
            // along the locus as the lamp gets cooler.
            EXPECT_NEAR(locus.GetCCTFromColorRatio(white.x), lamp.kelvin, 1);
        }
}

TEST(WhiteBalanceColour, BlackBodiesObeyPlancksLaw) {
    const auto observer = data_rows("/usr/share/colord/cmf/CIE1931-2deg-XYZ.cmf", false);
    // There is one row for each of X, Y and Z, with a column for each wavelength. The assertion
    // also keeps observer[0] from being read when the file is absent.
    ASSERT_EQ(observer.size(), 3u) << "needs the package colord-data";
    for (const LampColour& row : CCT2xyTable) {
        double xyz[3] = {};
        for (std::size_t band = 0; band < observer[0].size(); ++band) {
            // The columns start at 360 nm and are 5 nm apart.
            const double microns = 0.36 + 0.005 * double(band);
            // Planck's exponent is c2 / (wavelength * temperature). With mired = 10^6 / kelvin and
            // the wavelength in microns the powers of ten cancel: 250 mired at 0.5 microns give
            // 0.014388 * 250 / 0.5 = 7.19. Constant factors are left out, as they cancel in the
            // chromaticity. The lower limit keeps a row of 0 mired from dividing by 0.
            const double radiance = std::pow(microns, -5) /
                                    std::expm1(0.014388 * std::max(row.mired, 0.001f) / microns);
            for (std::size_t i = 0; i < 3; ++i)
                xyz[i] += radiance * observer[i][band];
        }
        const double sum = xyz[0] + xyz[1] + xyz[2];
        EXPECT_THAT(row, IsAt(xyz[0] / sum, xyz[1] / sum, 2e-5)) << row.mired;
    }
    EXPECT_THAT(CCT2xyDaylightTable.front(), IsAt(0.278789f, 0.291904f, 1e-4f));
    EXPECT_THAT(CCT2xyDaylightTable.back(), IsAt(0.459714f, 0.410368f, 1e-4f));
}

TEST(WhiteBalanceColour, TheIlluminantsColourIsThatOfDaylight) {
    // Full scale is 65535, so near daylight white even the weakest channel is within about half a
    // percent of it.
    EXPECT_GT(std::ranges::min(calculateRGBFromCCT(6504)), 65200);
    const auto warm = calculateRGBFromCCT(3000);
    EXPECT_TRUE(warm[0] == 65535 && warm[1] < 52000 && warm[2] < warm[1]);
}

TEST_F(WhiteBalance, CalibrationMatricesTurnTheSensorsWhiteIntoTheLamps) {
    const auto [warm, cool] = core.GetCalibrationMatrix();
    const auto lamp = [](const CAWBAFE::CalibrationMatrix& it) {
        const chip::Rgb white = chip::sensor_white(it.cct);
        // The colour that the sensor sees of a white under the lamp has to come out with the
        // lamp's own chromaticity. That is a ratio, so the matrix's overall scale doesn't matter.
        return chromaticity(transformed(scaled(it.rawToXYZ, 1), {white.r, white.g, white.b}));
    };
    EXPECT_EQ(warm.cct, 2800u);
    EXPECT_THAT(lamp(warm), IsAt(0.4518f, 0.4085f, 0.001f));
    EXPECT_THAT(lamp(cool), IsAt(0.3136f, 0.3236f, 0.001f));
}

TEST(WhiteBalanceColour, BothCamerasHaveTheSameMatrixAlongTheLocus) {
    const sSlaveCameraColorConfig& slave = slaveCameraColorConfigDefault;
    const auto matrix = [](u32 kelvin, const AWBLocusTable& locus,
                           const AWBMatrixCoefficients& sets) {
        return InterpCCMfromBases(Locus{locus}.white(kelvin), 455 / 256.f, sets).value();
    };
    // Coefficients are in 4096ths and each row adds up to 1 within a rounding step, as in 6590 -
    // 2547 + 52 = 4095, so a balanced grey stays grey.
    EXPECT_THAT(matrix(4000, slave.histXToCCTLut, slave.ccm2DCoefficient),
                ElementsAre(6590, -2547, 52, -1093, 6293, -1104, 58, -2328, 6366));
    for (u32 kelvin = 2500; kelvin <= 6500; kelvin += 250) {
        const FixedMatrix expected = matrix(kelvin, slave.histXToCCTLut, slave.ccm2DCoefficient);
        const FixedMatrix master = matrix(kelvin, x2CCTLutDefault, ccm2DCoefficientDefault);
        for (std::size_t i = 0; i < master.size(); ++i)
            EXPECT_NEAR(master[i], expected[i], 8) << kelvin;
    }
}

TEST_F(WhiteBalance, AMeasuredChartComesBackInEveryColourSpace) {
    const auto chart = data_rows("/usr/share/color/argyll/ref/ColorChecker.cie", true);
    ASSERT_EQ(chart.size(), 24u) << "needs the package argyll-ref";
    // Products apply from right to left: the chart's D50 colours are first adapted to the
    // displays' white, then expressed in linear sRGB.
    const Matrix toSrgb =
        product(inverse(toXYZ[0]), GetAdaptationMatrix(whiteD50, whiteOfDisplays));
    core.Suspend(true);
    // These are the gains of the 4000 K lamp in the fixture, and the raw colours below are lit by
    // the same 4000 K. The two have to change together.
    core.SetManualWBGain(6885, 4096, 8780, 0);

    for (const eAWBColorspace space :
         {AWB_COLORSPACE_SRGB, AWB_COLORSPACE_P3_D65, AWB_COLORSPACE_REC2020}) {
        ASSERT_TRUE(core.SetRgbColorspace(space));
        Run();
        const Rgb gains = {result.gains[0] / 4096.f, result.gains[1] / 4096.f,
                           result.gains[3] / 4096.f};
        // The white balance gains act on the raw colour before the colour matrix does.
        const Matrix pipeline = product(scaled(core.GetCCM(), 1 / 4096.f), diagonal(gains));
        // The way back from the output space to D50, where the reference values are. The table
        // toXYZ is indexed by the enumerator, so its rows must keep the order of eAWBColorspace.
        const Matrix viewer = product(GetAdaptationMatrix(whiteOfDisplays, whiteD50), toXYZ[space]);
        double worst = 0;
        for (const auto& lab : chart) {
            const Rgb linear = transformed(toSrgb, from_lab(lab[0], lab[1], lab[2]));
            const chip::Rgb raw =
                chip::sensor_colour({linear.r, linear.g, linear.b}) * chip::sensor_white(4000);
            worst = std::max(
                worst, delta_e(transformed(product(viewer, pipeline), {raw.r, raw.g, raw.b}), lab));
        }
        // The limit is on the worst of the 24 patches, not on their mean, so one bad colour is
        // enough to fail.
        EXPECT_LT(worst, 3) << "colour space " << space;
    }
}

} // namespace awb::test
