// What a module's memory says, and memories and chips that have gone wrong.

#include "camera/drivers/FOCUS/CAutoFocusROHM64293.h"
#include "camera/drivers/SENSOR/test/rig.h"
#include "camera/records/lens/focus_calibration.h"
#include "camera/records/lens/optics_calibration.h"
#include "camera/records/lens/stabiliser_calibration.h"
#include "chip/devices/calibration/images.h"

#include <cstring>
#include <numeric>

namespace camera::test {

struct SensorModuleData : SensorRig {
    static constexpr const char* serial = "DN8723405ABHQ1R2Y";

    /// The text's three groups, as numbers to the base 34.
    static void put_serial(NvmImage& nvm, std::size_t at) {
        constexpr std::string_view digits = "0123456789ABCDEFGHJKLMNPQRSTUVWXYZ";
        const char* next = serial;
        for (const unsigned bytes : {4, 3, 4}) {
            std::uint64_t number = 0;
            for (unsigned i = 0; i < bytes + 2; ++i)
                number = number * 34 + digits.find(*next++);
            nvm.put(std::exchange(at, at + bytes), number, bytes);
        }
    }

    static std::vector<std::uint8_t> put_shading(NvmImage& nvm, std::size_t at, std::size_t size,
                                                 bool withHeader) {
        std::vector<std::uint8_t> grid(size);
        std::iota(grid.begin(), grid.end(), 7);
        nvm.put(at, 0x031122, 3);
        std::ranges::copy(grid, &nvm[at + 3]);
        nvm.put(at + 3 + size, -std::accumulate(grid.begin(), grid.end(), withHeader ? 0x36 : 0));
        return grid;
    }

    std::optional<std::vector<std::uint8_t>> shading() {
        unsigned char columns = 0, rows = 0, valid = 0;
        unsigned short bytes = 0;
        sensor->PerModuleLSCInfoGet(&columns, &rows, &bytes);
        std::vector<std::uint8_t> grid(std::max<int>(bytes, 1));
        std::vector<float> xs(columns), ys(rows);
        sensor->PerModuleLSCGet(&valid, grid.data(), xs.data(), ys.data());
        if (valid == 0) return std::nullopt;
        EXPECT_NEAR(xs.front(), 0.01f, 0.0051);
        EXPECT_NEAR(ys.back(), 0.99f, 0.0051);
        return grid;
    }

    /// All that the capture filter and the host may ask.
    void use_everything() {
        module_info();
        shading();
        struct {
            sOisCalData ois;
            sApsCalData aps;
            sDistortionCalData distortion;
            sExtBaseCalData base;
            sCIspStaticDPCData defects[500];
        } static records;
        sensor->OisCalFudgeFactorSet(0);
        sensor->OisCalDataGet(&records.ois);
        sensor->ApsCalDataGet(&records.aps);
        sensor->DistCalDataGet(&records.distortion);
        sensor->ExtBaseCalDataGet(&records.base);
        sensor->ExtBaseCalDataSet(&records.base);
        for (unsigned mode = 0; mode < sensor->TotalConfigsGet(); ++mode) {
            sCImageSensorStaticDefecTableInfo table;
            unsigned count;
            sensor->StaticDefectTableGet(mode, &table, &count, records.defects);
        }
        sensor->ConfigSet(sensor->TotalConfigsGet() - 1);
    }
};

TEST_F(SensorModuleData, EachLayoutComesBackAsWritten) {
    const std::initializer_list<int> ratios = {0xF123, 0x456, 0x789, 0xABC};
    const auto older = [&](NvmImage nvm) { return nvm.words(71, ratios).words(64, {-200, 300}); };
    const struct {
        const chip::SensorChip& chip;
        NvmImage nvm;
        std::size_t serial_at, shading_at, shading_size;
        bool header_counts;
        int infinity, macro;
    } cases[] = {
        {chip::imx343, older({1, 25}), 19, 96, 660, false, 824, 1324},
        {chip::imx343, NvmImage{1, 25}.put(80, 3).words(81, ratios).words(89, {5, -1024}), 19, 96,
         660, false, 1029, 2047},
        {chip::imx353, older({1, 26}).words(64, {200}), 19, 96, 660, false, 200, 300},
        {chip::imx356, older({1, 26}).words(64, {200, 0}), 19, 96, 660, false, 200, 2047},
        {chip::imx303, older({1, 13, 13, 0, 0x30}), 19, 96, 660, false, 412, 662},
        {chip::imx303, older({1, 13, 12, 0x10, 0x30}).words(58, {-220}), 19, 96, 660, false, 397,
         662},
        {chip::imx303, older({1, 13, 13, 0, 0x50}).put(1214, -22), 19, 96, 660, true, 412, 712},
        {chip::imx313, older({1, 14, 0, 0x0A, 0x60}), 19, 96, 660, false, 824, 1324},
        {chip::imx313, older({1, 14, 0, 0, 0x51}).words(64, {200}), 19, 96, 660, false, 200, 446},
        {chip::imx314, NvmImage{3}.words(32, {0x23F1, 0x5604, 0x8907, 0xBC0A}), 64, 288, 468, false,
         0, 0},
        {chip::imx354, NvmImage{240}.put(80, 1).words(81, ratios), 19, 96, 468, true, 0, 0},
        {chip::imx229, NvmImage{}.put(32, 0x2000, 2).put(36, 0x124578AB369C, 6), 64, 96, 396, false,
         32, 255},
    };
    with_bus([&] {
        for (const auto& it : cases) {
            SCOPED_TRACE(std::string(it.chip.name) + ", case " + std::to_string(&it - cases));
            NvmImage nvm = it.nvm;
            put_serial(nvm, it.serial_at);
            const auto grid = put_shading(nvm, it.shading_at, it.shading_size, it.header_counts);
            attach(it.chip, {nvm});
            const sCImageSensorModuleInfo info = module_info();
            EXPECT_STREQ(info.SerialNumberString, serial);
            const sSensorColorCal& colors = info.ColorCal[1];
            EXPECT_THAT((std::array{colors.ARG, colors.ABG, colors.D50RG, colors.D50BG}),
                        testing::ElementsAre(8 * 0x123, 8 * 0x456, 8 * 0x789, 8 * 0xABC));
            EXPECT_EQ(info.VCMInfUp, it.infinity);
            EXPECT_EQ(info.VCMMacroDown, it.macro);
            if (&it.chip != &chip::imx229) {
                EXPECT_EQ(1000 * info.BuildYear + 10 * info.BuildWeek + info.BuildDay, 7234);
            }
            EXPECT_EQ(shading(), grid);

            ++nvm[it.shading_at + 100];
            attach(it.chip, {nvm});
            EXPECT_EQ(shading(), std::nullopt);
        }
    });
}

/// From some thousand rounds on, each transfer gets lost in turn.
TEST_F(SensorModuleData, ALostTransferCostsNeitherCalibrationNorStream) {
    NvmImage nvm = {1, 25};
    for (std::size_t i = 2; i < nvm.size(); ++i)
        nvm[i] = static_cast<std::uint8_t>(i * 7);
    std::mt19937 random(1);
    with_bus([&] {
        for (const chip::SensorChip* const kind : all_chips) {
            if (kind == &chip::imx257) continue; // its driver has no mode to load
            const auto memory_after = [&](std::size_t lost) {
                attach(*kind, {nvm}, lost);
                stream(0);
                const std::uint8_t* const bytes = sensor->NVMDataBufferGet();
                return std::vector(bytes, bytes + sensor->NVMDataSizeGet());
            };
            const auto whole = memory_after(~std::size_t{0});
            const std::size_t transfers = model->transfers(), rounds = sensor_test_rounds(4);
            for (std::size_t round = 0; round < std::min(rounds, transfers); ++round) {
                const std::size_t lost = rounds >= transfers ? round : random() % transfers;
                SCOPED_TRACE(testing::Message() << kind->name << " " << lost);
                EXPECT_EQ(memory_after(lost), whole);
            }
        }
    });
}

TEST_F(SensorModuleData, AReadThatFailsIsNoAnswerAndTheCopyStays) {
    NvmImage nvm;
    std::ranges::fill(nvm, 0x5A);
    with_bus([&] {
        for (const chip::SensorChip* const kind : all_chips)
            for (const std::size_t answers : {0, 6, 40}) {
                if (kind == &chip::imx257) continue; // its driver reads no memory
                SCOPED_TRACE(testing::Message() << kind->name << " " << answers);
                attach(*kind, {nvm});
                const std::uint8_t* const bytes = sensor->NVMDataBufferGet();
                const std::vector before(bytes, bytes + sensor->NVMDataSizeGet());
                model->fall_silent(answers);
                const unsigned read = sensor->NVMDataGet(0, nullptr, ~0u, true);
                const bool isWhole = read == before.size() && answers == 40; // of few bytes
                EXPECT_TRUE(read == 0 || isWhole) << read;
                // What had never been read may have come before the silence.
                const auto is_kept = [](int was, int is) { return is == was || was == 0; };
                EXPECT_TRUE(std::ranges::equal(before, std::span(bytes, before.size()), is_kept));
            }
    });
}

TEST_F(SensorModuleData, TheNewerLayoutComesThroughEitherParser) {
    constexpr int build = 32, colors = 88, noOverride = 2000, shadingAt = 128;
    const auto low_first = [](int word) { return (word & 0xFF) << 8 | (word >> 8 & 0xFF); };
    NvmImage nvm = NvmImage{0xFE, 0, 1}.words(
        6, {low_first(build), low_first(colors), low_first(noOverride), low_first(shadingAt)});
    nvm.put(build + 2, 26).put(build + 3, 5).put(build + 4, 3 << 3).words(build + 5, {0x2F01});
    put_serial(nvm, build + 7);
    nvm.words(colors + 2, {low_first(0x123), low_first(0x456), low_first(0x789), low_first(0xABC)});
    nvm.words(colors + 10, {low_first(200), low_first(900)});
    std::vector<std::uint8_t> grid(660);
    std::iota(grid.begin(), grid.end(), 7);
    std::ranges::copy(grid, &nvm[shadingAt + 4]);
    nvm.put(shadingAt + 1, CImageSensor::ComputeCRC8(&nvm[shadingAt + 2], 662, 0xEA));
    with_bus([&] {
        for (const auto* kind : {&chip::imx343, &chip::imx353, &chip::imx356}) {
            SCOPED_TRACE(kind->name);
            const bool sectioned =
                kind != &chip::imx343; // which knows later revisions of the blocks
            nvm.put(build, sectioned ? 2 : 1)
                .put(colors, sectioned ? 3 : 1)
                .put(shadingAt, 33 << 2 | 3);
            attach(*kind, {nvm});
            const sCImageSensorModuleInfo info = module_info();
            EXPECT_STREQ(info.SerialNumberString, serial);
            EXPECT_EQ(sensor->GetProjectID(), 26);
            EXPECT_EQ(sensor->GetProjectVer(), 5);
            EXPECT_EQ(info.IntegratorId, 3);
            EXPECT_EQ(info.CameraBuild, 0x2F01);
            const sSensorColorCal& ratios = info.ColorCal[1];
            EXPECT_THAT((std::array{ratios.ARG, ratios.ABG, ratios.D50RG, ratios.D50BG}),
                        testing::ElementsAre(8 * 0x123, 8 * 0x456, 8 * 0x789, 8 * 0xABC));
            EXPECT_EQ(info.VCMInfUp, 200);
            EXPECT_EQ(info.VCMMacroDown, 900);
            EXPECT_EQ(shading(), grid);

            // The stabiliser's calibration has no fixed place here that could be read again.
            sOisCalData ois, again;
            sensor->OisCalDataGet(&ois);
            EXPECT_EQ(sensor->OisCalFudgeFactorSet(2), 1);
            sensor->OisCalDataGet(&again);
            EXPECT_EQ(std::memcmp(&ois, &again, sizeof(ois)), 0);

            attach(*kind, {NvmImage(nvm).put(shadingAt + 100, 0)});
            EXPECT_EQ(shading(), std::nullopt);
        }
    });
}

struct WideModule : SensorModuleData {
    /// Every number is made up, but for the serial's check character.
    static chip::calibration::Module made() {
        chip::calibration::Module module;
        module.identity = {.project = 0x2C,
                           .version = 3,
                           .plant = 3,
                           .build = 0x51,
                           .config = 2,
                           .ir_filter = 5,
                           .actuator = 6,
                           .lens = 7,
                           .driver = 8};
        module.colours = {{800, 1600}, {2400, 3200}};
        module.focus.ends = {300, 0};
        module.focus.peaks = {400, 500, 0};
        module.shading = {17, 13, std::vector<std::uint8_t>(884)};
        std::iota(module.shading.grid.begin(), module.shading.grid.end(), 3);
        double next = 1;
        for (float* const field :
             {&module.focus_sensor.AFResFrequency, &module.focus_sensor.AFResFrequencyQ,
              &module.focus_sensor.SingleModulePFL, &module.focus_sensor.EFL_Temp_Delta,
              &module.focus_sensor.vcmSensitivityHighPrecision,
              &module.focus_sensor.vcmSensitivityInverse, &module.focus_sensor.aps_vcm_c_ummA[1],
              &module.focus_sensor.aps_vcm_down_c_mAum[3], &module.focus_sensor.MacroUpZPos})
            *field = static_cast<float>(next *= 1.5);
        return module;
    }
};

TEST_F(WideModule, ComesBackAsWritten) {
    with_bus([&] {
        chip::calibration::Module module = made();
        attach(chip::imx405, {wide_image(module)});
        const sCImageSensorModuleInfo info = module_info();
        EXPECT_EQ(info.CameraProject, 0x2C);
        EXPECT_EQ(info.CameraBuild, 0x5102);
        EXPECT_EQ((std::array{info.IntegratorId, info.IRCFId, info.ActuatorId, info.LensId,
                              info.DriverId}),
                  (std::array<std::uint16_t, 5>{3, 5, 6, 7, 8}));
        const sSensorColorCal& colors = info.ColorCal[1];
        EXPECT_THAT((std::array{colors.ARG, colors.ABG, colors.D50RG, colors.D50BG}),
                    testing::ElementsAre(800, 1600, 2400, 3200));
        EXPECT_EQ((std::array{info.VCMInfUp, info.VCMMacroDown, info.VCMInfUpPeak,
                              info.VCMMacroDownPeak}),
                  (std::array<std::uint16_t, 4>{300, 1023, 400, 500}));
        EXPECT_EQ(shading(), module.shading.grid);
        sApsCalData aps;
        ASSERT_EQ(sensor->ApsCalDataGet(&aps), 0);
        const sApsCalData& wanted = module.focus_sensor;
        EXPECT_EQ(aps.AFResFrequency, wanted.AFResFrequency);
        EXPECT_EQ(aps.SingleModulePFL, wanted.SingleModulePFL);
        EXPECT_EQ(aps.EFL, wanted.EFL);
        EXPECT_EQ(aps.EFL_Temp_Delta, wanted.EFL_Temp_Delta);
        EXPECT_EQ(aps.vcmSensitivityInverse, wanted.vcmSensitivityInverse);
        EXPECT_EQ(aps.aps_vcm_c_ummA[1], wanted.aps_vcm_c_ummA[1]);
        EXPECT_EQ(aps.aps_vcm_down_c_mAum[3], wanted.aps_vcm_down_c_mAum[3]);
        EXPECT_EQ(aps.MacroUpZPos, wanted.MacroUpZPos);
        EXPECT_EQ(aps.infdPeak, 400);

        // Twenty degrees move its picture by some micrometres, not by centimetres.
        CAutoFocusROHM64293 lens("Lens", nullptr,
                                 CSystemConfigurator::Instance()->DummyInstanceGet(), info);
        lens.APSCalibrationDataSet(&aps);
        lens.TemperatureSet(aps.EFL_Temp_Delta + 20);
        EXPECT_NEAR((lens.ApsGetEFL() - aps.EFL) / 65.536, 16, 0.1);
        sDistortionCalData distortion;
        EXPECT_EQ(sensor->DistCalDataGet(&distortion), 1);
    });
}

TEST_F(WideModule, TheHostAddsOpticsAndRatios) {
    using namespace chip::calibration;
    Module module = made();
    module.later_distortion.efl = 5.5;
    module.later_distortion.oc_Y = -0.25;
    module.later_distortion.baseCoef[6] = 0.1;
    module.later_distortion.sensorTemp[2] = 31;
    module.poses.pose[1][2] = 12.5;
    module.poses.focal_drift = 0.0009765625;
    module.poses.reference_temperature = 25;
    module.match_d50 = {{4000, 4800}, 0.5f};
    Image area = image_with_header(
        module, {.header = 3, .colour_match = 1, .distortion = 9, .extrinsic = 3});
    const auto place = [&](const Image& payload, std::uint32_t size) {
        constexpr std::size_t prefix = 36, largest = 0x10000;
        const chip::SharedMemory memory = machine.lend(prefix + largest);
        std::memcpy(&memory.data[32], &size, sizeof(size));
        std::memcpy(&memory.data[prefix], payload.data(), payload.size());
        offer.words.resize(18);
        offer.words[17] = static_cast<std::uint32_t>(memory.address);
        return memory;
    };
    const chip::SharedMemory memory = place(area, static_cast<std::uint32_t>(area.size()));
    with_bus([&] {
        const Image nvm = wide_image(module);
        attach(chip::imx405, {nvm});
        sDistortionCalData distortion;
        sExtBaseCalData extrinsic;
        ASSERT_EQ(sensor->DistCalDataGet(&distortion), 0);
        ASSERT_EQ(sensor->ExtBaseCalDataGet(&extrinsic), 0);
        EXPECT_EQ(+distortion.version, DISTORTION_H2);
        EXPECT_EQ(+distortion.h2.efl, 5.5);
        EXPECT_EQ(+distortion.h2.oc_Y, -0.25);
        EXPECT_EQ(+distortion.h2.baseCoef[6], 0.1);
        EXPECT_EQ(+distortion.h2.pixelSize, double{0.9f});
        EXPECT_EQ(+distortion.calSensorTemp, 31);
        EXPECT_EQ(+distortion.outputWindowWidth[1], 1152);
        EXPECT_EQ(+extrinsic.version, EXTRINSIC_DUAL_PAIR);
        EXPECT_EQ(+extrinsic.dual.transZ[1], 12.5);
        EXPECT_EQ(+extrinsic.dual.refTemp, 25);
        const sDualColorReCalData ratios = module_info().DualColorReCal;
        EXPECT_EQ(ratios.Mode, 1u);
        EXPECT_EQ(ratios.D50RG, 4000);
        EXPECT_EQ(ratios.D50AERatio, 0.5f);
        sApsCalData aps;
        sensor->ApsCalDataGet(&aps);
        EXPECT_EQ(aps.EFL, static_cast<std::int32_t>(5.5 * 65536));
        EXPECT_EQ(aps.EFL_Model_Temp_COE, 0.9765625f);

        // An area that isn't what it says: each block by itself is absent.
        std::mt19937 random(1);
        for (unsigned round = 0; round < 2 + sensor_test_rounds(20); ++round) {
            std::ranges::copy(std::as_bytes(std::span(area)), &memory.data[36]);
            for (int i = 0; i < 8; ++i)
                memory.data[36 + 16 + random() % 16] = static_cast<std::byte>(random());
            memory.data[33] = static_cast<std::byte>(round == 0 ? 0xFF : random() % 16);
            attach(chip::imx405, {nvm});
            use_everything();
            log.clear();
        }
    });
}

TEST_F(WideModule, TheOthersHaveSections) {
    with_bus([&] {
        chip::calibration::Module module = made();
        module.identity.project = 0x36;
        const auto nvm =
            image_with_header(module, {.header = 2, .build = 1, .colour = 2, .shading = 3});
        for (const auto* kind : {&chip::imx505, &chip::imx403}) {
            SCOPED_TRACE(kind->name);
            attach(*kind, {nvm});
            EXPECT_EQ(sensor->GetProjectID(), 0x36);
            EXPECT_EQ(module_info().CameraBuild >> 8, 0x51);
            EXPECT_EQ(module_info().ColorCal[1].D50BG, 3200);

            // A memory that was silent is decoded as soon as it speaks, though a host has read it.
            fit(*kind, {nvm});
            sensor.reset(search(sensorArray));
            model->fall_silent();
            sensor->ModuleInfoGet();
            model->speak_again();
            EXPECT_NE(sensor->NVMDataGet(0, nullptr, sensor->NVMDataSizeGet(), true), 0u);
            EXPECT_FALSE(sensor->ModuleIsKnown());
            sensor->ModuleInfoGet();
            EXPECT_EQ(module_info().ColorCal[1].D50BG, 3200);
            // Nothing is left of what its silence was taken for.
            sApsCalData focus = {};
            sOisCalData stabiliser = {};
            sensor->ApsCalDataGet(&focus);
            sensor->OisCalDataGet(&stabiliser);
            EXPECT_EQ(focus.topEndStopZDAC, 0);
            EXPECT_EQ(stabiliser.vcmStartStepValid, 0);
        }
    });
}

TEST_F(WideModule, SensorsThatBootGiveTheirsAfterwards) {
    using namespace chip::calibration;
    Module module = made();
    module.identity.ir_filter = 5;
    module.identity.lens = 7;
    module.shading = {};
    std::iota(module.shading.grid.begin(), module.shading.grid.end(), 3);
    const std::vector<chip::StuckPixel> defects = {{100, 80}, {600, 2000}};
    with_bus([&] {
        for (const auto* kind : {&chip::imx414, &chip::imx514}) {
            SCOPED_TRACE(kind->name);
            const bool is414 = kind == &chip::imx414;
            attach(*kind,
                   {.nvm = is414 ? imx414_image(module, defects) : imx514_image(module, defects)});
            const sCImageSensorModuleInfo info = module_info();
            EXPECT_EQ(info.IntegratorId, module.identity.plant);
            EXPECT_EQ(info.IRCFId, 5);
            EXPECT_EQ(info.LensId, 7);
            const sSensorColorCal& colors = info.ColorCal[1];
            EXPECT_THAT((std::array{colors.ARG, colors.ABG, colors.D50RG, colors.D50BG}),
                        testing::ElementsAre(800, 1600, 2400, 3200));
            EXPECT_EQ(shading(), module.shading.grid);
            sCImageSensorStaticDefecTableInfo table;
            unsigned count = 0;
            sCIspStaticDPCData found[2];
            sensor->StaticDefectTableGet(0, &table, &count, found);
            EXPECT_EQ(count, 2u);
        }
        for (const unsigned rows : {9, 11}) {
            SCOPED_TRACE(rows);
            module.identity.build = 0x4F;
            module.shading = {9, static_cast<std::uint8_t>(rows), {}};
            for (unsigned i = 0; i < 9 * rows; ++i)
                module.shading.grid.push_back(static_cast<std::uint8_t>(200 - i));
            for (const auto* kind : {&chip::vd56g0, &chip::vd56g2}) {
                attach(*kind, {.nvm = infrared_image(module)});
                const sCImageSensorModuleInfo info = module_info();
                EXPECT_EQ(info.IntegratorId, module.identity.plant);
                EXPECT_EQ(info.IRCFId, 5);
                EXPECT_EQ(info.LensId, 7);
                const auto grid = shading();
                ASSERT_TRUE(grid);
                ASSERT_EQ(grid->size(), 4 * module.shading.grid.size());
                // The corners are worked out, from what was measured further inside.
                const std::size_t last = module.shading.grid.size() - 1;
                for (std::size_t i = 0; i <= last; ++i) {
                    const bool isCorner = i == 0 || i == 8 || i == last - 8 || i == last;
                    ASSERT_NEAR((*grid)[i], module.shading.grid[i], isCorner ? 1 : 0) << i;
                }
            }
        }
    });
}

TEST_F(WideModule, FocusPixelsThatWereNeverMeasuredStayAsTheyAre) {
    constexpr std::size_t marker = 0x3F7;
    chip::calibration::Module module = made();
    with_bus([&] {
        for (const bool measured : {true, false}) {
            auto nvm = infrared_image(module);
            if (!measured) std::fill_n(nvm.begin() + marker, 4, 0);
            attach(chip::vd56g0, {.nvm = nvm, .boot = {.revision = 0x0B20}});
            EXPECT_EQ(sensor->PDPPresetGet(0) != 0, measured);
        }
    });
}

TEST_F(SensorModuleData, TheSmallestSensorsHaveSixteenBytes) {
    with_bus([&] {
        const std::vector<std::uint8_t> nvm = {1, 2, 3, 4, 5,  0x0F, 0x23, 0,
                                               0, 0, 6, 9, 10, 7,    11,   12};
        attach(chip::ov7739, {nvm});
        sCImageSensorModuleInfo info = module_info();
        EXPECT_EQ((std::array{info.BuildYear, info.BuildWeek, info.BuildDay, info.IntegratorId,
                              info.LensId, info.IRCFId}),
                  (std::array<std::uint16_t, 6>{7, 36, 3, 2, 1, 7}));
        EXPECT_EQ(info.SerialBytes[6], 5);
        EXPECT_EQ(info.ColorCal[0].ARG, 9 << 7);

        // This one's chip gives its sibling's identity.
        std::vector<std::uint8_t> later = nvm;
        later[13] |= 0x80;
        attach(chip::ov7736, {.nvm = later, .model = 0x7739});
        EXPECT_EQ(sensor->IDGet(), 0x7736u);
        EXPECT_EQ(module_info().ColorCal[0].ARG, 11 << 7);
    });
}

TEST_F(SensorModuleData, TheFrontModulesShadingCornersAreMovedOut) {
    with_bus([&] {
        NvmImage nvm =
            NvmImage{3}.put(288, 0x13).words(291, {100 << 8 | 200}).words(302, {50 << 8 | 100});
        attach(chip::imx314, {nvm.put(288 + 471, -450)});
        std::vector<std::uint8_t> expected(&nvm[291], &nvm[291 + 468]);
        expected[0] = 100 - 22;
        expected[12] = 50 + 61;
        EXPECT_EQ(shading(), expected);

        attach(chip::imx314, {nvm.put(0, 4)}); // nobody knows this layout
        EXPECT_THAT(said(), HasSubstr("IMX314 NVM: 0x04"));
        EXPECT_EQ(shading(), std::nullopt);
        EXPECT_STREQ(module_info().SerialNumberString, "");
    });
}

TEST_F(SensorModuleData, AnyRangeIsReadFromItsOwnPages) {
    NvmImage nvm;
    std::ranges::generate(nvm, std::mt19937(1));
    with_bus([&] {
        for (const auto* kind : {&chip::imx343, &chip::imx303, &chip::imx314, &chip::imx229}) {
            attach(*kind);
            model->module.nvm = nvm;
            for (const unsigned offset : {125u, sensor->NVMDataSizeGet() - 10}) {
                std::vector<std::uint8_t> bytes(10);
                sensor->NVMDataGet(offset, bytes.data(), 10, true);
                EXPECT_THAT(bytes, testing::ElementsAreArray(&nvm[offset], 10)) << kind->name;
                EXPECT_EQ(sensor->NVMDataBufferGet()[135], 0) << kind->name;
            }
        }
    });
}

TEST_F(SensorModuleData, ASlowPageIsWaitedFor) {
    with_bus([&] {
        for (const auto* kind : {&chip::imx343, &chip::imx303}) {
            fit(*kind, {NvmImage{1, 25}.put(200, 9)});
            model->page_ticks = 24'000; // a millisecond
            sensor.reset(search(sensorArray));
            if (!sensor) sensor.reset(search(sensorArrayQ3x_CH2));
            ASSERT_TRUE(sensor) << kind->name;
            sensor->ModuleInfoGet();
            EXPECT_EQ(sensor->NVMDataBufferGet()[200], 9) << kind->name;
        }
    });
}

TEST_F(SensorModuleData, APageThatNeverGetsReadyEndsTheRead) {
    with_bus([&] {
        fit(chip::imx343, {NvmImage{1, 25}.put(200, 9)});
        model->bad_page = 2;
        sensor.reset(search(sensorArray));
        sensor->DbgLevelSet(10);
        sensor->ModuleInfoGet();
        EXPECT_THAT(said(), HasSubstr("Sensor: bad NVM"));
        EXPECT_EQ(sensor->GetProjectID(), 25);
        EXPECT_EQ(sensor->NVMDataBufferGet()[200], 0);
    });
}

TEST_F(SensorModuleData, ErrorCorrectionFollowsHeaderAndBootArgument) {
    offer.words = {1}; // off for the first chip of each kind
    with_bus([&] {
        const auto ecc = [&](const chip::SensorChip& kind, NvmImage nvm) {
            attach(kind, {nvm});
            return reg(0x3300);
        };
        EXPECT_EQ(ecc(chip::imx343, {1}), 0x29u);
        EXPECT_EQ(ecc(chip::imx353, {0xFF, 0}), 0x21u);
        EXPECT_EQ(ecc(chip::imx353, {0xFE, 0}), 0x29u);
        EXPECT_EQ(ecc(chip::imx313, {}), 0x21u);
        EXPECT_EQ(ecc(chip::imx303, {0, 0, 0, 0, 0x30, 0x40}), 0x29u);
        sApsCalData aps;
        EXPECT_EQ(sensor->ApsCalDataGet(&aps), 1);
    });
}

TEST_F(SensorModuleData, NothingIsLeftOfWhatASilentMemoryWasTakenFor) {
    const auto all_calibration = [&] {
        std::vector<std::byte> all;
        const auto add = [&](const auto& record) {
            const auto bytes = std::as_bytes(std::span(&record, 1));
            all.insert(all.end(), bytes.begin(), bytes.end());
        };
        sOisCalData stabiliser = {};
        sApsCalData focus = {};
        sDistortionCalData distortion = {};
        sExtBaseCalData extrinsics = {};
        sensor->OisCalDataGet(&stabiliser), add(stabiliser);
        sensor->ApsCalDataGet(&focus), add(focus);
        sensor->DistCalDataGet(&distortion), add(distortion);
        sensor->ExtBaseCalDataGet(&extrinsics), add(extrinsics);
        add(module_info());
        return all;
    };
    with_bus([&] {
        const std::vector<std::uint8_t> heads[] = {
            {1, 13, 12, 0, 0x30}, {1, 13, 13, 0, 0x40}, {1, 14, 13, 0, 0x50}, {1, 25}, {1, 26}};
        std::mt19937 random(1);
        for (const auto* kind : {&chip::imx303, &chip::imx313, &chip::imx343})
            for (const auto& head : heads) {
                NvmImage nvm;
                std::ranges::generate(nvm, random);
                std::ranges::copy(head, nvm.begin());
                SCOPED_TRACE(testing::Message() << kind->name << " " << +nvm[1] << " " << +nvm[4]);
                attach(*kind, {nvm});
                const auto usual = all_calibration();
                fit(*kind, {nvm});
                sensor.reset(search(sensorArray));
                if (!sensor) sensor.reset(search(sensorArrayQ3x_CH2));
                model->fall_silent();
                sensor->ModuleInfoGet();
                model->speak_again();
                sensor->ModuleInfoGet();
                EXPECT_TRUE(all_calibration() == usual);
            }
    });
}

TEST_F(SensorModuleData, RandomAndBlankMemoriesDoNoHarm) {
    machine.limit_time(std::chrono::hours(10));
    with_bus([&] {
        // Beginnings that lead into each of the layouts.
        const std::vector<std::uint8_t> heads[] = {
            {},          {254, 0, 1},         {255, 0, 2},        {3}, {1, 25}, {1, 26},
            {1, 13, 12}, {1, 14, 0, 0, 0x40}, {20, 24, 0, 0, 'P'}};
        std::mt19937 random(1);
        for (const auto* kind : all_chips) {
            for (unsigned round = 0; round < 2 + sensor_test_rounds(3); ++round) {
                NvmImage nvm;
                std::ranges::generate(nvm, [&] { return round < 2 ? 0xFF * round : random(); });
                if (round >= 2) std::ranges::copy(heads[random() % std::size(heads)], nvm.begin());
                attach(*kind, {nvm, static_cast<std::uint8_t>(random() % 3),
                               static_cast<std::uint8_t>(random())});
                use_everything();
                log.clear();
            }
        }
    });
}

TEST_F(SensorModuleData, AChipMayFallSilentAtAnyTransfer) {
    machine.limit_time(std::chrono::hours(10));
    with_bus([&] {
        std::mt19937 random(1);
        for (const auto* kind : all_chips) {
            // With enough rounds, at each one in turn.
            const unsigned transfers = 450, rounds = sensor_test_rounds(2);
            for (unsigned round = 0; round < rounds; ++round) {
                fit(*kind);
                model->fall_silent(rounds >= transfers ? round : random() % transfers);
                sensor.reset(search(sensorArray));
                if (!sensor) sensor.reset(search(sensorArrayQ3x_CH2));
                if (!sensor) continue;
                sensor->ModuleInfoGet();
                use_everything();
                sensor->ReadOutSizeSet(true, 0, 0, 100, 1099, false);
                sensor->FullLinkTraining();
                sensor->StreamingStart();
                sensor->SensorTemperatureReadGet();
                sensor->StreamingStop();
                log.clear();
            }
        }
    });
}

} // namespace camera::test
