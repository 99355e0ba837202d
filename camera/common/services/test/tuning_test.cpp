/*
 * Pins down the answers of the sensor tunings, by sensor and by mode, and the way the tuning
 * service finds a registered one. Most tests create tunings directly with `tuning` and need no
 * services, so they use `run`; the registration test uses `serve`. The large tables hold strings
 * of digits that `by_mode` builds, so a single comparison covers a sensor in all the sampled modes
 * and a mismatch shows which mode differs.
 */
#include "camera/common/services/CTuningParamService.h"
#include "camera/common/services/sensor_tunings.h"
#include "camera/common/services/test/services.h"

#include <bit>

namespace {

struct Tunings : WithServices {
    // The caller owns the result, which is null for an unknown sensor.
    static std::unique_ptr<CSensorTuningParam> tuning(std::uint32_t id) {
        return std::unique_ptr<CSensorTuningParam>(CreateSensorTuning(id, "Tuning", nullptr));
    }
    /// A digit for each of the modes 0 to 9, and one for mode 1000.
    static std::string by_mode(const std::function<unsigned(unsigned short)>& value) {
        // Each value has to lie between 0 and 9 to come out as a digit. The position is the mode,
        // except that the eleventh stands for 1000, which lies far above the others.
        std::string digits;
        for (const unsigned short mode : {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 1000})
            digits += static_cast<char>('0' + value(mode));
        return digits;
    }
};

TEST_F(Tunings, ASensorsTuningIsFoundWhileItIsRegistered) {
    serve([] {
        CTuningParamService& service = *CTuningParamService::instance;
        // The service is given plain pointers, so these objects have to stay alive while it may
        // return them.
        const auto wide = tuning(0x343), other = tuning(0x303);
        CSensorTuningParam usual("Default", nullptr);
        service.DefaultTuningParamRegister(&usual);
        service.TuningParamRegister(1, other.get());
        service.TuningParamRegister(2, wide.get());
        // The lookup goes by the sensor's ID, not by the number under which the tuning was
        // registered: `other` comes first, yet `wide` is found.
        EXPECT_EQ(service.TuningParamsByID(0x343), wide.get());
        service.TuningParamUnregister(2);
        // Once its own tuning is gone, a sensor gets the default one rather than null.
        EXPECT_EQ(service.TuningParamsByID(0x343), &usual);
        // Creation has no such fallback.
        EXPECT_EQ(tuning(0x999), nullptr);
    });
}

TEST_F(Tunings, EachSensorAnswersByMode) {
    // clang-format off
    const std::pair<std::uint32_t, const char*> sensors[] = {
        //       gain cap/4096 side by side black level statistics  binned      flow type
        {0x229, "22222222222 11111111111 00000000000 00000000000 00000000000 11111111111"},
        {0x303, "55111115111 00110010000 11101110000 00033330333 11100001000 11331131111"},
        {0x313, "44111114111 00110010000 11101110000 00033330333 11100001000 11331131111"},
        {0x314, "66666666666 11111111111 00000000000 00001000000 11110000000 11111333333"},
        {0x343, "55111115111 11111111111 11100011100 00030033333 11101100000 11131133133"},
        {0x353, "44111111111 11111111111 11100011110 00030000300 11101111011 11131111311"},
        {0x354, "66666666666 11110111111 00000000000 00001000000 11110000000 11111333333"},
        {0x356, "44111111111 11111111111 11100111110 00030000300 11101111011 11131111311"},
        {0x403, "55111115111 11111111111 11100111000 00003030333 11110101000 11113131333"},
        {0x405, "55551111111 11111111111 11111000000 00000033000 11111100111 11111133111"},
        {0x414, "66666666666 11011111111 00000000000 00000000000 11011100111 11111111111"},
        {0x505, "55515515111 11111111111 11101111000 00030030000 11101101111 11131131111"},
        {0x514, "66666666666 11101110111 11111111111 00000000000 11101110111 11111111111"},
        {0x590, "11111111111 00000000000 00000000000 00000000000 00000000000 33333333333"},
        {0xD56, "00000000000 00000000000 00000000000 00000000000 00000000000 11111111111"},
    };
    // clang-format on
    run([&] {
        // Each group is read by position. For 0x303 the first is 55111115111: modes 0, 1 and 7
        // have a cap of at least 5 * 4096 = 20480, and the others have one from 4096 to 8191.
        for (const auto& [id, expected] : sensors) {
            const auto it = tuning(id);
            // The getters write to these variables. Each lambda calls its getter before the comma
            // and reads after it, so no value is left over from another mode or group.
            unsigned cap;
            bool on;
            unsigned char x, y;
            EXPECT_EQ(
                by_mode([&](auto mode) { return it->MaxGainCap(mode, &cap), cap / 4096; }) + " " +
                    by_mode([&](auto mode) { return it->EnableSBS(mode); }) + " " +
                    by_mode([&](auto mode) { return it->DynamicBLCSettingGet(mode, &on), on; }) +
                    " " + by_mode([&](auto mode) {
                        // Packs both directions into one digit: x = 1 and y = 0 give 1, and 1 in
                        // both gives 3. The last argument asks for the decimation of statistics
                        // that don't come from memory.
                        return it->StatDecimationGet(mode, 0, &x, &y, false), x + 2 * y;
                    }) +
                    " " + by_mode([&](auto mode) {
                        return it->IspConfigurationParamGet(mode)->verticalShift;
                    }) +
                    " " + by_mode([&](auto mode) {
                        return it->IspConfigurationParamGet(mode)->streamingMode;
                    }),
                expected)
                << std::hex << it->IDGet();
        }
    });
}

TEST_F(Tunings, HalvingDecimationAndFrameSkippingGoByMode) {
    // clang-format off
    const std::pair<std::uint32_t, const char*> sensors[] = {
        //       halved      algorithms  AF skipping from memory
        {0x303, "00000000000 00010000000 01000000000 33333333333"},
        {0x354, "00000000000 00000000000 00000000000 00001000000"},
        {0x356, "00001100000 00010000000 01000000000 33333333333"},
        {0x403, "00000100000 00001000000 01000001000 33333333333"},
        {0x405, "00000000000 00000010000 01000000000 33333333333"},
        {0x505, "00000000000 00010000000 01000000000 33333333333"},
    };
    // clang-format on
    run([&] {
        // Position is again the mode: 0x403 halves in mode 5 only, and skips frames in modes 1 and
        // 7.
        for (const auto& [id, expected] : sensors) {
            const auto it = tuning(id);
            const auto halved = [&](auto mode) { return it->EnableFHS(mode); };
            const auto decimated = [&](auto mode) { return it->UseAlgoCtrlDecimation(mode); };
            const auto skips = [&](auto mode) {
                return it->AFFrameSkippingOverrideSupported(mode);
            };
            const auto from_memory = [&](auto mode) {
                unsigned char x, y;
                // The same digit as in the test above, but with the last argument set. 0x303 then
                // answers 3 in all modes, where without it several modes give 0.
                it->StatDecimationGet(mode, 0, &x, &y, true);
                return x + 2 * y;
            };
            EXPECT_EQ(by_mode(halved) + " " + by_mode(decimated) + " " + by_mode(skips) + " " +
                          by_mode(from_memory),
                      expected)
                << std::hex << id;
        }
    });
}

TEST_F(Tunings, FixedSharpeningDependsOnBinningAndYieldsToEitherFlag) {
    run([] {
        const auto knobs = [](std::uint32_t id, bool useCase, bool bypass, unsigned binH) {
            sIspNrSharpeningTuning record;
            tuning(id)->IspNrSharpeningGet(&record, useCase, bypass, binH, 1, 0);
            // Views the record as 17 half words. `bit_cast` compiles only if the sizes are equal,
            // so a change to the record's size shows up here at once.
            const auto words = std::bit_cast<std::array<std::uint16_t, 17>>(record);
            // These four words are enough to tell the cases apart; the first two stay the same
            // with binning, the last two don't.
            return std::array{words[8], words[11], words[14], words[15]};
        };
        EXPECT_THAT(knobs(0x229, false, false, 0), ElementsAre(0x170, 0x168, 0x80, 0x160));
        // Horizontal binning of 1 raises the last two words from 0x80 and 0x160 to 0x1B0 and
        // 0x1C0.
        EXPECT_THAT(knobs(0x229, false, false, 1), ElementsAre(0x170, 0x168, 0x1B0, 0x1C0));
        // Either flag alone replaces the sensor's own values with 0x80 throughout, even when
        // binned.
        EXPECT_THAT(knobs(0x229, true, false, 1), testing::Each(0x80));
        EXPECT_THAT(knobs(0x229, false, true, 1), testing::Each(0x80));
        // This sensor gives 0x80 with neither flag set.
        EXPECT_THAT(knobs(0x514, false, false, 1), testing::Each(0x80));
    });
}

TEST_F(Tunings, TheSensorsCropLeavesWhatFusionNeeds) {
    run([] {
        const auto it = tuning(0x303);
        using Case = std::array<int, 6>;
        // Naming the type in the first row lets the others be plain braces. Mode 0 sets no limit,
        // shown as 65535, and needs no padding. From zoom 1536 on, the limit is half of what the
        // padded size leaves free: (4032 - 2688) / 2 = 672 and (3024 - 2099) / 2 = 462, rounded
        // down. At 1280 it stays 0, although 47 columns are free.
        for (const auto [mode, zoom, limitX, limitY, width, height] :
             {Case{0, 2048, 65535, 65535, 0, 0},
              {1, 0, 0, 0, 4032, 3024},
              {1, 1280, 0, 0, 3985, 2989},
              {1, 1536, 672, 462, 2688, 2099},
              {1, 1792, 773, 471, 2486, 2082},
              {1, 2048, 706, 378, 2620, 2268}}) {
            // The first two are the largest crop offsets, the last two the size that fusion needs.
            unsigned short out[4];
            it->SensorCropLimitGet(mode, 4032, 3024, zoom, &out[0], &out[1]);
            it->FusionPaddingRequirementGet(mode, 4032, 3024, zoom, &out[2], &out[3]);
            EXPECT_THAT(out, ElementsAre(limitX, limitY, width, height)) << zoom;
        }
    });
}

TEST_F(Tunings, SomeAnswersDependOnTheBoardAndFocusWeightsAreASensorsOwn) {
    // Has to be set before `run`, so that the tunings find this board when they are asked.
    offer.platform = 164;
    run([] {
        // Starts at 0, the value expected for 0x405.
        float offsets[3] = {};
        for (int i = 0; const std::uint32_t id : {0x343, 0x403, 0x405})
            tuning(id)->MSEstimatorDefaultOffsetGet(&offsets[i++]);
        EXPECT_THAT(offsets, ElementsAre(-4.2f, -4.8f, 0));
        for (int i = 0; const std::uint32_t id : {0x343, 0x403}) {
            MasterSlaveAFEstimatorConfigParams config;
            tuning(id)->MSEstimatorConfigGet(&config);
            // The middle of the slave's range has to lie on the line through the default offset
            // and slope, taken at the middle of the master's range. This ties the two getters
            // together, so changing the numbers of one alone fails.
            const float master = (config.masterMin + config.masterMax) / 2;
            EXPECT_NEAR((config.slaveMin + config.slaveMax) / 2,
                        offsets[i++] + config.defaultSlope * master, 0.05);
        }

        const auto it = tuning(0x343);
        short r = 1, g = 2, b = 3;
        // The weights are passed by pointer and read back from the same object. The check on 0x354
        // shows that another sensor's tuning has weights of its own.
        it->SetAfStatsConfigBayer2YCoeff(&r, &g, &b);
        EXPECT_THAT(it->GetAfStatsConfig()->bayer2Y, ElementsAre(1, 2, 3));
        EXPECT_EQ(tuning(0x354)->GetAfStatsConfig()->bayer2Y[0], 3483);
    });
}

} // namespace
