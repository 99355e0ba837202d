// Distortion and extrinsic records, and what the focus sensor's record takes from them.

#include "camera/drivers/NVMParser/test/rig.h"

namespace camera::test {

// Checks the distortion and extrinsic records of both parser families, and the values that the
// focus sensor's record takes from them. Each test fills or invents a module, has it written with
// chosen block revisions, parses the image and compares the records with ones built from the same
// module. The helpers build the expected distortion record and capture the text of a dump. Further
// tests offer a second image from the host after parsing and look at the dumps.
struct ModuleOptics : Calibration {
    sDistortionCalData written_distortion(std::uint32_t version) const {
        // Starting from zeros matters, as the tests compare whole records and not only the fields
        // set here.
        sDistortionCalData record = {};
        record.version = version;
        record.dual_info_CalibrationPosture = module.identity.posture;
        // The version decides which layout is filled. Either way calSensorTemp repeats the third
        // temperature, in the older layout that of chart 2.
        if (version == DISTORTION_H2) {
            record.h2 = module.later_distortion;
            record.calSensorTemp = record.h2.sensorTemp[2];
        } else {
            record.c3 = module.distortion;
            record.calSensorTemp = record.c3.charts[2].focus_sensor_temp[2];
        }
        return record;
    }
    std::string dump(std::uint64_t which) {
        // The outputter is shared by all objects, so the former one is kept and put back after the
        // dump.
        const auto usual = std::exchange(CObject::infoOutputterDefault, print_to_string);
        parse(sectioned);
        // Drops what parsing itself printed, so that the result holds the dump alone.
        printed.clear();
        // Selector 0 prints the extrinsic record and 1 the distortion record.
        parser->SpecialFn(0, which, 0, 0);
        CObject::infoOutputterDefault = usual;
        return std::exchange(printed, "");
    }
};

TEST_F(ModuleOptics, TheFirstHeadersRecordsComeBackThroughBothFamilies) {
    const struct {
        Family family;
        unsigned build, dual_header, distortion;
        std::uint32_t version;
    } cases[] = {{legacy, 1, 0, 1, DISTORTION_V1},
                 {legacy, 2, 2, 2, DISTORTION_V2},
                 {legacy, 3, 2, 5, DISTORTION_V5},
                 {legacy, 2, 3, 5, DISTORTION_V5},
                 {sectioned, 2, 3, 5, DISTORTION_V5}};
    check([&] {
        for (const auto& it : cases) {
            SCOPED_TRACE(case_name(it.family, {26}, it.dual_header, it.distortion));
            invent({.project = 26, .build = 0x30}, {.dual_header = it.dual_header,
                                                    .build = it.build,
                                                    .group_build = 1,
                                                    .distortion = it.distortion,
                                                    .extrinsic = it.build == 1 ? 1u : 2u});
            parse(it.family);
            EXPECT_SAME_BYTES(distortion(), written_distortion(it.version));
            sExtBaseCalData pair = {};
            // The extrinsic block was written at revision 1 for build 1 and at revision 2 for
            // later builds, and the version must tell which.
            pair.version = it.build == 1 ? EXTRINSIC_V1 : EXTRINSIC_V2;
            pair.single = module.extrinsic;
            EXPECT_SAME_BYTES(extrinsic(), pair);
        }
    });
}

TEST_F(ModuleOptics, TheOldestProgramsFixedPointNumbersComeBack) {
    check([&] {
        for (const bool wide : {false, true}) {
            module = {};
            // The module is filled along with the image, so it has to be reset for each round.
            image = y37_image(module, wide, distinct_values());
            for (sDistortionChartC3& chart : module.distortion.charts) {
                // These programs give no focus codes, and the wide form no galdrin values either;
                // such fields come back as NaN. The comparison goes by bytes, since a NaN never
                // equals itself.
                std::ranges::fill(chart.focus_dac, NAN);
                if (wide)
                    chart.galdrin_h1 = chart.galdrin_h2 = chart.galdrin_b1 = chart.galdrin_b2 = NAN;
            }
            // This parser is built directly and not through parse, but goes into the same fixture
            // member, so the getters work as usual.
            parser = std::make_unique<CNVMParserY37V1>("NVM", nullptr, image);
            EXPECT_SAME_BYTES(distortion(), written_distortion(DISTORTION_Y37));
            get(&CNVMParserBase::GetExtBaseCalData, 0);
        }
    });
}

TEST_F(ModuleOptics, TheLaterDistortionComesBackWithItsProjectsWindow) {
    const struct {
        unsigned header, distortion, group_build, project;
        std::array<std::uint16_t, 3> window;
        double scale = 1;
    } cases[] = {{2, 1, 1, 44, {1152, 864, 648}},      {3, 2, 2, 54, {640, 480, 360}},
                 {3, 3, 3, 40, {1224, 936, 720}, 0.5}, {2, 4, 4, 53, {1224, 936, 720}},
                 {3, 6, 1, 54, {640, 480, 360}},       {3, 9, 1, 53, {1224, 936, 720}},
                 {2, 10, 1, 54, {640, 480, 360}}};
    check([&] {
        for (const auto& it : cases) {
            SCOPED_TRACE(case_name(sectioned, {it.project}, it.header, it.distortion));
            invent({it.project}, {.header = it.header,
                                  .build = 1,
                                  .group_build = it.group_build,
                                  .distortion = it.distortion});
            // Only blocks before revision 9 get the table's scale; later ones keep what invent
            // gave the module.
            if (it.distortion < 9) module.later_distortion.scaleFactor = it.scale;
            parse(sectioned);
            sDistortionCalData found = distortion();
            EXPECT_EQ((std::array{found.outputWindowWidth[1], found.outputWindowHeight[1],
                                  found.outputWindowHeightWide[1]}),
                      it.window);
            // The windows aren't in the written record, so they are cleared once checked. One call
            // clears three arrays, which relies on their lying side by side with equal sizes.
            std::memset(found.outputWindowWidth, 0, 3 * sizeof found.outputWindowWidth);
            EXPECT_SAME_BYTES(found, written_distortion(DISTORTION_H2));

            const auto& lens = module.later_distortion;
            const auto& z = lens.pflZEstimate;
            const sApsCalData focus = aps();
            // The record has five places for four heights, so the third appears twice.
            EXPECT_THAT(focus.AFCalZPos, ElementsAre(z[0], z[1], z[2], z[2], z[3]));
            // The focal length becomes a whole number with 16 fractional bits, and the cast drops
            // the rest: 4 would give 262144.
            EXPECT_EQ(std::tuple(focus.EFL, focus.PFL_zEstimate, focus.dynamicDistortionFactor_b,
                                 focus.focusOffsetOverride, focus.ApsDistWord, focus.ApsDistValue),
                      std::tuple(static_cast<int>(lens.efl * 65536), z[2], lens.aps_model_linear_b,
                                 lens.apsOpticalOffset, module.focus_sensor.ApsDistWord,
                                 module.focus_sensor.ApsDistValue));
        }
        // Project 53 is in the table above with later distortion revisions, but revision 1 must
        // refuse it; 0x35 in the message is 53.
        invent({53}, {.header = 2, .build = 1, .distortion = 1});
        parse(sectioned);
        EXPECT_EQ(get(&CNVMParserBase::GetDistortionCalData, 1).version, 0u);
        EXPECT_THAT(said(), HasSubstr("ParseDistCalData: Unsupport project 0x35"));
    });
}

TEST_F(ModuleOptics, WhatASectionLeavesOutIsWorkedOut) {
    check([&] {
        module = {.identity = {.project = 44, .build = 0x50}};
        module.later_distortion = {.efl = 4, .oc_X = 1, .oc_Y = 2, .pflZEstimate = {40, 24, 8}};
        module.poses.model = 1;
        write({.header = 2, .build = 1, .distortion = 9, .extrinsic = 4});
        parse(sectioned);
        const sDistortionH2V1 lens = distortion().h2;
        // The pixel size was never set in the module, so 1.4 comes from the parser. The optical
        // centre's X changes its sign and Y doesn't.
        EXPECT_EQ(std::tuple(+lens.pixelSize, +lens.oc_X, +lens.oc_Y), std::tuple(1.4f, -1, 2));
        // The offset is worked out as the focal length 4 less 24 thousandths, or 3.976.
        EXPECT_FLOAT_EQ(aps().focusOffsetOverride, 4 - 0.024f);
    });
}

TEST_F(ModuleOptics, EachRevisionBringsItsOwnPairs) {
    check([&] {
        for (const unsigned revision : {2, 3, 4, 5, 6, 7}) {
            SCOPED_TRACE(revision);
            invent({54}, {.header = 2, .build = 1, .focus_sensor = 1, .extrinsic = revision});
            parse(sectioned);
            const auto& it = module.poses;
            const auto &a = it.pose[0], &b = it.pose[1];
            sExtBaseCalData expected = {};
            expected.version = EXTRINSIC_DUAL_PAIR;
            sExtDualPair& pairs = expected.dual;
            // The module keeps six numbers for each pose, while the record keeps both poses'
            // values side by side for each number. So every step copies two doubles, 16 bytes, and
            // fills bytes 0 to 95 in the end.
            for (std::size_t i = 0; i < 6; ++i)
                std::memcpy(&expected.bytes[16 * i], std::array{a[i], b[i]}.data(), 16);
            // Revision 2 has only the second pair, 3 and 7 have both, and 4 to 6 have only the
            // first.
            pairs.pairValid[0] = revision != 2;
            pairs.pairValid[1] = revision < 4 || revision == 7;
            pairs.DEFLdt = it.focal_drift;
            pairs.tempCorrectedEFL = it.corrected_focal_length;
            pairs.tempCorrectedTemp = it.corrected_temperature;
            pairs.refTemp = it.reference_temperature;
            pairs.modelNumber = 3;
            EXPECT_SAME_BYTES(extrinsic(), expected);
            EXPECT_FLOAT_EQ(aps().EFL_Model_Temp_COE, static_cast<float>(1000 * it.focal_drift));
            EXPECT_EQ(aps().aps_EFL_Model_T, it.corrected_temperature);
        }
    });
}

TEST_F(ModuleOptics, TheHostsExtrinsicSectionWinsOnlyWithTheModulesSerialNumber) {
    check([&] {
        module = {.identity = {.project = 54, .serial = {1, 2, 3}}};
        module.poses = {.model = 1, .pose = {{1, 2, 3, 10, 20, 30}}};
        write({.header = 2, .build = 1, .extrinsic = 4});
        // The cast isn't checked at run time, so the image has to be one for which parse builds
        // this type.
        auto& it = static_cast<CNVMParserDualCamera&>(parse(sectioned));
        const sExtDualPair own = extrinsic().dual;
        // The pose was written in model 1 and comes back converted: X changes its sign, Z stays,
        // and the angles 10, 20 and 30 become the three below.
        EXPECT_EQ(std::tuple(+own.transX[0], +own.transZ[0]), std::tuple(-1, 3));
        EXPECT_NEAR(own.rotX[0], 19.00826, 1e-5);
        EXPECT_NEAR(own.rotY[0], -11.82213, 1e-5);
        EXPECT_NEAR(own.rotZ[0], -33.75370, 1e-5);

        // The host's image differs in project, pose and temperature, so each value read later
        // shows which image it came from.
        const auto offer_from_host = [&](std::array<std::uint32_t, 3> serial) {
            Module second = {.identity = {44}};
            second.poses = {.pose = {{7}}, .corrected_temperature = 31, .serial = serial};
            // The host's image goes at once: the parser must have its own copy.
            return it.ParseSyscfgData(image_with_header(
                second, {.header = 2, .build = 1, .focus_sensor = 1, .extrinsic = 7}));
        };
        // The first three serial numbers are each wrong in one word, so every word has to be
        // compared. The matching one comes last, because its pose replaces the module's own.
        for (const auto serial : {std::array{9u, 2u, 3u}, {1, 9, 3}, {1, 2, 9}, {1, 2, 3}}) {
            // A serial number that doesn't match is no error: the call still returns 0 and the old
            // pose stays.
            EXPECT_EQ(offer_from_host(serial), 0u);
            EXPECT_EQ(+extrinsic().dual.transX[0], serial == module.identity.serial ? 7 : -1);
        }
        EXPECT_EQ(aps().aps_EFL_Model_T, 31);
        // Only the extrinsic data is taken over: the project remains 54, although the host's image
        // says 44.
        EXPECT_EQ(it.GetBuildInfoCameraProject(), 54u);
        EXPECT_THAT(said(), HasSubstr("pNVMParserBuildInfo calss already created"));
    });
}

TEST_F(ModuleOptics, TheDumpsNameEachValue) {
    check([&] {
        module = {.identity = {.project = 26, .posture = 3}};
        // Charts[4] is the one at 2000 and index 1 its second focus code, which gives the name
        // tele_chart2000_focus2DAC below.
        module.distortion.charts[4].focus_dac[1] = -12;
        module.extrinsic.refTemp = 25;
        write({.build = 2, .group_build = 1, .distortion = 5, .extrinsic = 2});
        const std::string pair = dump(0), lens = dump(1);
        EXPECT_THAT(pair, testing::StartsWith("Extrinsic calibration data(ver 9020):\n"));
        EXPECT_THAT(pair,
                    HasSubstr("\n         refTemp = 25.0000000000000000\n         wideDEFLdt"));
        // The count of lines notices a value that is added or lost without a name being checked
        // for each.
        EXPECT_EQ(std::ranges::count(pair, '\n'), 38);
        EXPECT_THAT(lens, testing::StartsWith("Y76 V3 - Tele Distortion Calibrateion Data:\n"
                                              "       tele_dual_info_CalibrationPosture = 0x03\n"));
        EXPECT_THAT(lens,
                    HasSubstr("\n         tele_chart2000_focus2DAC = -12.0000000000000000\n"));
    });
}

} // namespace camera::test
