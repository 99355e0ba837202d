/*
 * Checks the noise curves that `CNoiseModel` hands out against a formula simple enough to work out
 * by hand. The tests set a model, ask for a single level through `deviation` and compare the
 * answer with the root of the variance; the last test calls the `noise` functions directly,
 * without the service. The service keeps its models between calls, so within a test the order of
 * setting and asking matters.
 */
#include "camera/common/services/CNoiseModel.h"
#include "camera/common/services/test/services.h"

#include <cmath>

namespace {

struct Noise : WithServices {
    /// Its variance is 4 gain^2 + gain level.
    static constexpr sSensorNoiseModel simple = {{0, 1 << 16, 2 << 16, 2 << 16}};
    static constexpr sSensorNoiseModel louder = {{0, 1 << 16, 3 << 16, 3 << 16}};

    static CNoiseModel& service() { return *CNoiseModel::instance; }
    // Gains and scale are in 256ths, so 512 is a gain of 2. `tables` chooses between interpolating
    // prepared tables and evaluating the model for the exact gain.
    static noise::Request request(bool tables, std::uint16_t analog, std::uint16_t digital = 256,
                                  std::uint16_t scale = 256) {
        return {false, false, false, tables, false, 0, analog, digital, 0, scale};
    }
    static double deviation(const noise::Request& it, std::uint16_t level,
                            std::uint32_t sensor = 0x343) {
        std::uint32_t out;
        service().GetStdTableByID(sensor, it, {&level, 1}, &out);
        // The answer has 22 fractional bits: a deviation of 2 arrives as 2 << 22.
        return out / 0x1p22;
    }
};

TEST_F(Noise, BothPathsMeetTheClosedForm) {
    serve([] {
        service().SensorNoiseModelSet(1, 0x343, &simple, 0, false);
        // At gain 2 and level 64 the variance is 4 * 4 + 2 * 64 = 144, hence 12. Level 8 gives the
        // mean of levels 0 and 16, because the curve is linear between points 16 apart. Level 2000
        // counts as 1024, hence 4 + 1024.
        const std::tuple<int, int, int, double> cases[] = {{256, 256, 0, 2},
                                                           {256, 256, 32, 6},
                                                           {512, 256, 64, 12},
                                                           {256, 512, 64, 12},
                                                           {256, 256, 8, (2 + std::sqrt(20)) / 2},
                                                           {256, 256, 2000, std::sqrt(1028)},
                                                           {8192, 256, 64, std::sqrt(6144)}};
        for (const auto& [analog, digital, level, expected] : cases)
            for (const bool tables : {false, true})
                EXPECT_NEAR(deviation(request(tables, analog, digital), level), expected, 1e-5)
                    << analog << " " << level << " " << tables;

        // Gain 3 lies between the table entries for 2 and 4, so the tables give the mean of 12 and
        // sqrt(320), not the formula's sqrt(228).
        EXPECT_NEAR(deviation(request(true, 768), 64), (12 + std::sqrt(320)) / 2, 1e-5);
        // A gain below 256 counts as 256: 4 + 32 = 36.
        EXPECT_NEAR(deviation(request(true, 200), 32), 6, 1e-5);
        noise::Request it = request(true, 2048, 1024);
        // Both gains now form one: 8 * 4 = 32, and 4 * 1024 + 32 * 64 = 6144.
        it.combinedGain = true;
        EXPECT_NEAR(deviation(it, 64), std::sqrt(6144), 1e-4);
        it = request(false, 256, 2048);
        // The digital gain of 8 counts as 2, which gives 12 again.
        it.quarterDigitalGain = true;
        EXPECT_NEAR(deviation(it, 64), 12, 1e-5);
        // A scale of 4 looks up level 64 * 4 = 256 and divides the deviation by 4.
        EXPECT_NEAR(deviation(request(true, 256, 256, 1024), 64), std::sqrt(260) / 4, 1e-5);
    });
}

TEST_F(Noise, AHostsPictureLeavesTheCamerasModelAlone) {
    serve([] {
        constexpr std::uint32_t unknown = 0;
        service().SensorNoiseModelSet(1, 0x343, &simple, 0, false);
        // The second model is kept apart from the first: were they shared, the first expectation
        // below would see 3 instead of 2.
        service().SensorNoiseModelSet(1, unknown, &louder, 0, true);
        noise::Request picture = request(true, 256);
        picture.useSecondModel = true;
        EXPECT_NEAR(deviation(request(true, 256), 0), 2, 1e-5);
        EXPECT_NEAR(deviation(picture, 0, unknown), 3, 1e-5);
    });
}

TEST_F(Noise, EveryNewModelClearsTheCacheAndTablesStayThoseOfMode0) {
    serve([] {
        noise::Request second = request(true, 256);
        second.useSecondModel = true;
        service().SensorNoiseModelSet(0, 0x343, &simple, 0, true);
        EXPECT_NEAR(deviation(second, 0), 2, 1e-5);
        // Same slot and sensor as before, so an answer still cached from `simple` would show up as
        // 2.
        service().SensorNoiseModelSet(0, 0x343, &louder, 0, true);
        EXPECT_NEAR(deviation(second, 0), 3, 1e-5);

        service().SensorNoiseModelSet(0, 0x343, &simple, 0, false);
        EXPECT_NEAR(deviation(request(false, 256), 0), 2, 1e-5);
        // The direct path follows this newer model, while the tables requested below still answer
        // 2, as `simple` filled them in mode 0.
        service().SensorNoiseModelSet(0, 0x343, &louder, 5, false);
        EXPECT_NEAR(deviation(request(false, 256), 0), 3, 1e-5);
        EXPECT_NEAR(deviation(request(true, 256), 0, 0x999), 2, 1e-5);
    });
    EXPECT_THAT(log,
                testing::HasSubstr(
                    "No matched sensor found for ID=0x999! Choose the default sensorID=0x343"));
}

TEST(NoiseTables, ExtremeRequestsGiveSmallNumbersNotLargeOnes) {
    // Fills fresh tables for each call, so no result depends on an earlier one.
    const auto result = [](sSensorNoiseModel model, noise::Request request,
                           bool nonMonotonic = false) {
        noise::GainTables tables;
        noise::fill_gain_tables(tables, model);
        return noise::deviations(request, model, tables, nonMonotonic);
    };
    const sSensorNoiseModel negative = {{0, 1 << 16, 0, 8 << 16}}; // below 0 from gain 8 on
    EXPECT_EQ(result(negative, Noise::request(false, 4096))[0], 0u);
    // A digital gain of 0 acts as the smallest one, 1, and scales above 32255 give the same curve
    // as 32255.
    EXPECT_EQ(result(Noise::simple, Noise::request(true, 256, 0)),
              result(Noise::simple, Noise::request(true, 256, 1)));
    EXPECT_EQ(result(Noise::simple, Noise::request(true, 256, 256, 65535)),
              result(Noise::simple, Noise::request(true, 256, 256, 32255)));
    // Its bright end is that of twice the gain.
    EXPECT_NEAR(result(Noise::simple, Noise::request(true, 256, 256, 1024), true)[32] / 0x1p22,
                2 * std::sqrt(516), 1e-4);
}

} // namespace
