// The older modules' calibration, which the drivers decode themselves.

#include "camera/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camera/drivers/SENSOR/test/rig.h"
#include "camera/records/lens/focus_calibration.h"
#include "camera/records/lens/optics_calibration.h"
#include "camera/records/lens/stabiliser_calibration.h"

#include <cstring>

namespace camera::test {

using testing::ElementsAre;

// Each test composes an image of a module's memory, attaches a simulated chip that carries it and
// reads back the record that the driver decodes. The helpers check each read's status without
// stopping the test, so when a value looks like garbage, look first for a status that failed just
// before it.
struct SensorCalibration : SensorRig {
    /// 64 counts of a Hall sensor are 128 µm / 312; H1 lies along X and H2 along Y.
    static NvmImage stabilised(NvmImage nvm) {
        // The words at 920 are the neutral position in 1/256 of a count: 512 and -512 mean 2 and
        // -2. The stops below are measured from there.
        nvm.words(896, {1220, 2440})
            .put(902, 0x0100, 2)
            .words(920, {512, -512})
            .words(926, {1024, 1024});
        return nvm.put(939, 90 << 8, 3).words(946, {128, 128});
    }

    // Reads a fresh record at each call, so that a changed setting, such as the fudge factor,
    // shows in the next expectation.
    sOisCalData ois() {
        sOisCalData record;
        EXPECT_EQ(sensor->OisCalDataGet(&record), 0);
        return record;
    }
    /// The field at a byte of the focus calibration.
    template <typename Number>
    Number aps(std::size_t at) {
        sApsCalData record;
        EXPECT_EQ(sensor->ApsCalDataGet(&record), 0);
        Number value;
        // Copied bytewise because the tests also read at offsets that don't suit the type, such as
        // 32 bits at 810 or 64 bits at 820.
        std::memcpy(&value, reinterpret_cast<const char*>(&record) + at, sizeof(value));
        return value;
    }
    // Setting the level is itself what makes the driver print; no other call is needed between it
    // and the reading of the output.
    std::string dump(int level) {
        sensor->DbgLevelSet(level);
        return said();
    }
};

TEST_F(SensorCalibration, TheStabiliser) {
    with_bus([&] {
        attach(chip::imx343, {stabilised({1, 26}).put(9, 0x48).words(1212, {-24})});
        EXPECT_THAT(ois().hToMicrons, ElementsAre(128 * 312, 128 * 312));
        EXPECT_THAT(ois().micronsToB, ElementsAre(1000, 2000));
        EXPECT_THAT(ois().emCoupling, ElementsAre(-27503, 13751));
        EXPECT_THAT(ois().neutralHallPosition, ElementsAre(512, -512));
        // Without words at 960 the single width at 939 makes all four stops: 90 << 8 = 23040, once
        // with each sign for each axis.
        EXPECT_THAT(ois().hardStop, ElementsAre(23040, -23040, 23040, -23040));
        EXPECT_FLOAT_EQ(ois().radiansFromXtoH[1], 1.5707964f);
        EXPECT_EQ(ois().controllerVersion, 6u);
        EXPECT_EQ(ois().focusActuatorID, 2);
        EXPECT_EQ(ois().vcmStartStepDAC, 500);
        // The factor goes into the two scales in opposite ways: a count becomes twice as many
        // microns (312 to 624) and a micron half as much field (1000 to 500), so their product
        // stays as it was.
        sensor->OisCalFudgeFactorSet(2);
        EXPECT_EQ(ois().hToMicrons[0], 128 * 624);
        EXPECT_EQ(ois().micronsToB[0], 500);

        // With 14 in byte 1 the neutral position comes from 881 in coarser steps, 64 * 4 = 256 and
        // -32 * 4 = -128. The words at 920 are still in the image and must be ignored.
        attach(chip::imx343, {stabilised({1, 14}).put(880, 2).words(881, {64, -32})});
        EXPECT_THAT(ois().neutralHallPosition, ElementsAre(256, -128));

        // 156 for each count, from the centre and without the coil's share: -429.7 of 1,024 in X.
        const auto stops = [](NvmImage nvm) {
            // Four pairs of X and Y. With the neutral position of 2 and -2 taken off, X reaches
            // from 1000 to -1000 and Y from 100 to 0.
            return stabilised(nvm).words(960, {1002, 0, -998, 0, 0, 98, 0, -2});
        };
        attach(chip::imx343, {stops({1, 26})});
        // The coil's share is emCoupling / 65536 * 1024, which is -429.7 in X and 214.9 in Y. So X
        // keeps 1000 - 429.7 = 570 whole counts on both sides, and Y gets 100 + 214.9 = 314 and 0
        // - 214.9 = -214.
        EXPECT_THAT(ois().hardStop,
                    testing::Pointwise(testing::DoubleNear(1),
                                       {156 * 570, -156 * 570, 156 * 314, -156 * 214}));
        // The same words in an IMX303 module give another share, 344 counts in place of 430.
        attach(chip::imx303, {stops({1, 13, 13, 0, 0x30})});
        EXPECT_NEAR(ois().hardStop[0], 156 * (1000 - 344), 1);
    });
}

// Byte 1 of the image selects how the rest is read. The image stays nearly the same from one
// attach to the next, so a field that changes does so because of that byte or the chip.
TEST_F(SensorCalibration, TheFocusActuatorOfTheIMX343sModules) {
    NvmImage nvm =
        NvmImage{2, 14, 7, 0, 9}.words(58, {-100, 200}).words(1219, {10, 20}).words(1256, {0x1980});
    nvm.words(1266, {-64})
        .put(1308, 0x10)
        .put(1311, 0x80)
        .words(1316, {-0x2000})
        .words(1370, {0x0180});
    nvm.put(1404, 0x280000, 3)
        .put(1448, 0xA0000001, 4)
        .put(1764, 0x80640001, 4)
        .words(964, {0x8501});
    with_bus([&] {
        attach(chip::imx343, {nvm});
        EXPECT_EQ(aps<std::uint8_t>(340), 25);
        EXPECT_EQ(aps<std::uint32_t>(168), 4u);
        // 0x280000 from the three bytes at 1404, in units of 2^-20.
        EXPECT_EQ(aps<float>(192), 2.5f);
        EXPECT_EQ(aps<std::uint32_t>(736), 0x48000u);
        EXPECT_EQ(aps<float>(740), 4.25f);
        EXPECT_EQ(aps<std::int16_t>(282), 0x180);
        // The word at 1266 counts in 64ths, so -64 is -1. The IMX303's modules use the same unit
        // at another place.
        EXPECT_EQ(aps<float>(400), -1.0f);
        // The high and the low byte lie apart in the memory, 0x10 at 1308 and 0x80 at 1311.
        EXPECT_EQ(aps<float>(428), 0x1080 / 4096.0f / 1024);
        EXPECT_EQ(aps<float>(500), 1.5f);
        // 0x1980 / 256 = 25.5, a temperature word's usual unit here.
        EXPECT_EQ(aps<float>(732), 25.5f);
        // 0x80640001 counts from 0x80000001, which stands for zero: 0x640000 / 65536 = 100.
        EXPECT_EQ(aps<float>(760), 100.0f);
        EXPECT_EQ(aps<float>(776), 400.0f);
        // Limits are stored as differences from 1024: 1024 - 100 = 924 and 1024 + 200 = 1224. The
        // words at 1219 work alike and give 1034 and 1044 below.
        EXPECT_EQ((aps<std::array<std::uint16_t, 2>>(810)),
                  (std::array<std::uint16_t, 2>{924, 1224}));
        EXPECT_EQ(aps<std::uint16_t>(820), 1034);
        EXPECT_EQ(aps<std::uint16_t>(824), 1044);

        // put changes the image itself, so each later case inherits the bytes set before it and
        // differs just in what its own line sets.
        attach(chip::imx353, {nvm.put(1, 26)});
        EXPECT_EQ(aps<std::uint32_t>(168), 6u);
        EXPECT_EQ(aps<std::uint32_t>(208), static_cast<std::uint32_t>(7.1f * 65536));
        EXPECT_EQ(aps<float>(776), 405.0f);
        EXPECT_EQ(aps<std::uint16_t>(812), 200);
        EXPECT_EQ(aps<float>(816), 400.0f);

        // For this module the fields stay zero although the image still holds the words they came
        // from.
        attach(chip::imx343, {nvm.put(1, 22)});
        EXPECT_EQ(aps<std::uint32_t>(810), 0u);
        EXPECT_EQ(aps<std::uint64_t>(820), 0u);

        // The host's record and the module's complete each other.
        attach(chip::imx343, {nvm.put(1, 25).words(1784, {30 << 8})});
        // Data goes both ways: the driver fills the temperature into the host's record from the
        // module's 30 << 8, and takes the host's 0.002 over into its own record, multiplied by
        // 1000.
        sExtBaseCalData base = {};
        base.single.wideDEFLdt = 0.002;
        EXPECT_EQ(sensor->ExtBaseCalDataSet(&base), 0);
        EXPECT_EQ(+base.single.wideTempCorrectedTemp, 30.0);
        EXPECT_EQ(aps<float>(220), 2.0f);
        // The module knows a fifth chart, at 1500 mm.
        base.single.disChart400 = 401;
        base.single.disChart700 = 702;
        base.single.disChart1000 = 1003;
        base.single.disChart2000 = 2004;
        // The host's four distances replace the driver's defaults. The fifth has no field in the
        // host's record, so 1500 must slip in before the last and move 2004 to the end.
        sensor->ExtBaseCalDataSet(&base);
        EXPECT_EQ((aps<std::array<float, 5>>(776)),
                  (std::array<float, 5>{401, 702, 1003, 1500, 2004}));
    });
}

// The same record as for the IMX343's modules, but filled from other places in the memory.
TEST_F(SensorCalibration, TheFocusActuatorOfTheIMX303sModules) {
    NvmImage nvm =
        NvmImage{0, 13, 12, 0, 0x30}.put(1214, -50).words(1230, {0x1980}).words(1266 + 928, {64});
    nvm.words(1256, {1, 2, 3, 4})
        .words(900, {0x3412})
        .put(1814, 0xFFE005, 3)
        .put(1833, 100)
        .words(1843, {0x8100});
    with_bus([&] {
        attach(chip::imx303, {nvm});
        EXPECT_EQ(aps<float>(192), 1.5f);
        EXPECT_EQ(aps<std::uint32_t>(208), 0x40000u);
        EXPECT_EQ(aps<float>(212), 25.5f);
        EXPECT_EQ(aps<std::uint16_t>(76), 0x1980);
        EXPECT_EQ(aps<std::uint16_t>(46), 4);
        // This word is stored with its bytes the other way round: 0x3412 in the image reads
        // 0x1234.
        EXPECT_EQ(aps<std::uint16_t>(188), 0x1234);
        EXPECT_EQ(aps<float>(400), 1.0f);

        attach(chip::imx313, {nvm.put(1, 14).put(2, 13).put(4, 0x50)});
        EXPECT_EQ(aps<std::uint16_t>(188), 6939);
        // 432537 is 6.6 * 65536 without its fraction.
        EXPECT_EQ(aps<std::uint32_t>(208), 432537u + 0x100);
        // The byte 100 at 1833 goes through the sensor's temperature line: 100 * 0.4111 - 9.7984 =
        // 31.3116.
        EXPECT_FLOAT_EQ(aps<float>(728), 31.3116f);
        // Two signed 12-bit numbers share the three bytes at 1814: 0xFFE is -2 and 0x005 is 5.
        EXPECT_EQ(aps<std::int16_t>(224), -2);
        EXPECT_EQ(aps<std::int16_t>(226), 5);
    });
}

TEST_F(SensorCalibration, TheActuatorsScaleFollowsFromTheLensEquation) {
    // An actuator that has 1 µm in each of its 256 steps, from infinity on.
    struct Factory : CNVMParserBase {
        using CNVMParserBase::CNVMParserBase;
        std::uint32_t GetBuildInfo(Item item) const override {
            return item == Item::CameraProject ? project : 0;
        }
        // The limits enclose 1024 codes. With 256 steps that makes 4 codes a step, the factor 4
        // below.
        Status GetAFLimits(Word* infinity, Word* macro) override {
            *infinity = 100;
            *macro = 1123;
            return 0;
        }
        // A lens focused at distance d stands f² / (d - f) farther out than at infinity. At 6 mm
        // and a chart 400 mm away that is 36 / 394 mm, or 91 whole µm, hence code 100 + 4 * 91 =
        // 464.
        Status GetDistortionCalData(sDistortionCalData* record) override {
            for (int k = 0; k < 5; ++k)
                record->c3.charts[k].focus_dac[2] =
                    100 - middle +
                    steps * 4 *
                        std::round(1000 * focalLength * focalLength /
                                   (distortionChartDistances[k] - focalLength));
            return 0;
        }
        // The test turns these between calls: steps = 0 puts every chart on one code, and middle
        // shifts the codes as a wide camera stores them.
        int steps = 1, project = 0, middle = 0;
        double focalLength = 6;
    };
    // Makes the parser's pointer accessible, so that the test can put its own in place of the
    // driver's.
    struct Driver : CImageSensorIMX343 {
        using CImageSensorIMX343::CImageSensorIMX343, CImageSensorIMX343::pNVMParser_;
    };
    with_bus([&] {
        Driver driver("Sensor", nullptr, bus, nullptr, false);
        EXPECT_EQ(driver.DacFromPFL(), 1);
        auto* const factory = new Factory("Factory", nullptr, {driver.NVMDataBufferGet(), 1});
        driver.pNVMParser_ = factory;
        sExtBaseCalData base = {};
        base.single.teleTempCorrectedEFL = 6;
        // Brings the focal length. The fit must be up to date after this call, as nothing else
        // computes it before PFLToDacGet.
        driver.ExtBaseCalDataSet(&base);
        float slope, residual, offset;
        driver.PFLToDacGet(&slope, &residual, &offset);
        EXPECT_NEAR(slope, 1, 0.01);
        // The offset is the focal length in µm, 6 mm here, since at infinity the lens stands one
        // focal length from the sensor.
        EXPECT_NEAR(offset, 6000, 0.5);

        // A wide camera's codes count from the middle.
        factory->middle = 1024;
        // The tele length stays at 6, so an offset of 4000 shows that the wide one was used.
        base.single.wideTempCorrectedEFL = factory->focalLength = 4;
        for (const int project : {23, 44}) {
            factory->project = project;
            driver.ExtBaseCalDataSet(&base);
            driver.PFLToDacGet(&slope, &residual, &offset);
            // A shorter lens moves less, about 40 µm at 400 mm, so rounding to whole µm weighs
            // more and the slope gets a wider tolerance.
            EXPECT_NEAR(slope, 1, 0.02) << project;
            EXPECT_NEAR(offset, 4000, 0.5) << project;
        }

        // With all charts on one code no line can be fitted, and all three results must be zero
        // instead of the last fit's.
        factory->steps = 0;
        EXPECT_EQ(driver.DacFromPFL(), 0);
        driver.PFLToDacGet(&slope, &residual, &offset);
        EXPECT_THAT((std::array{slope, residual, offset}), testing::Each(0.0f));
    });
}

TEST_F(SensorCalibration, TheOpticsInBothLayouts) {
    // Signed numbers are stored from half their range plus one. 0x80000002 is thus 1, read as
    // 2^-24, and 0x8000 is -1, read as -1 / 16384.
    NvmImage nvm = NvmImage{0, 13, 13, 0, 0x30}.put(1504, 0x80000002, 4).words(1518, {0x8000});
    nvm.put(1526 + 32 + 26, 0xA00000000001, 6).put(1974 + 3 * 36 + 32, 0x83000001, 4);
    // The offsets are table steps of two-byte words, five to a chart: 40 + 8 is the fifth chart's
    // fifth word, 20 + 4 the third chart's third.
    nvm.words(1774 + 40 + 8, {-2})
        .words(1924 + 20 + 4, {0x64C1})
        .words(2144, {7})
        .put(932, 0x82800001, 4)
        .put(919, 3);
    with_bus([&] {
        const auto record = std::make_unique<sDistortionCalData>();
        attach(chip::imx303, {nvm});
        ASSERT_EQ(sensor->DistCalDataGet(record.get()), 0);
        // The unary plus hands the macro a copy of the value instead of a reference into the
        // record.
        EXPECT_EQ(+record->version, 0xC301u);
        EXPECT_EQ(+record->c3.error_reprojection_mean, 0x1p-24);
        EXPECT_EQ(+record->c3.oc_x, -1.0 / 16384);
        EXPECT_EQ(+record->c3.dynamic_inverse[6], 0.5);
        EXPECT_EQ(+record->c3.dynamic_approx_coef[7], 3.0);
        EXPECT_EQ(+record->c3.charts[4].focus_dac[4], -2.0);
        EXPECT_DOUBLE_EQ(+record->calSensorTemp, 0x64C1 / 256.0 * 0.4111 - 9.7984);
        EXPECT_THAT(dump(100),
                    HasSubstr("\n         ge_dis_chart400_galdrin_b1 = 7.0000000000000000\n"));

        attach(chip::imx313, {nvm.put(1, 14)});
        EXPECT_THAT(dump(101), testing::AllOf(HasSubstr("ext_base_trans_y = 2.5000"),
                                              HasSubstr("posture = 3")));

        // Byte 4 alone switches to the other layout. The temperature word 0x64C1 is then no longer
        // one number in 1/256 but two, of which the high byte 0x64 is the sensor's 100 degrees.
        attach(chip::imx313, {nvm.put(4, 0x40)});
        ASSERT_EQ(sensor->DistCalDataGet(record.get()), 0);
        EXPECT_EQ(+record->version, 0xC401u);
        EXPECT_EQ(+record->c4.charts[0].galdrin_b1, 0.0f);
        EXPECT_THAT(dump(100),
                    HasSubstr("gf_dis_chart1000_focus3_sensor_temp = 100.000000\n"
                              "         gf_dis_chart1000_focus3_driver_temp = -16.000000\n"));
    });
}

} // namespace camera::test
