// The record of the focus actuator's position sensor.

#include "camera/drivers/NVMParser/test/rig.h"

namespace camera::test {

// Checks the focus sensor's record for both parser families, across block revisions and modules. A
// test fills the module, writes it into an image with chosen block revisions, parses that and
// compares the record with the written one byte by byte. Fields that the parser works out by rule
// are excused from that comparison and, where they matter, checked on their own against tables.
// Later tests cover refused modules, the coil's scale, and what the distortion charts add to the
// record.
struct ModuleFocusSensor : Calibration {
    /// The written record, with what no byte of its block gives taken from the one that was read.
    sApsCalData written_but_for_rules(const sApsCalData& read) const {
        sApsCalData it = module.focus_sensor;
        // The fold copies each named field by its size, which also works for arrays and keeps the
        // exact bits of floating-point values.
        const auto take = [&](auto... fields) {
            (std::memcpy(&(it.*fields), &(read.*fields), sizeof(it.*fields)), ...);
        };
        using R = sApsCalData;
        // A field in this list can't fail the byte comparison, so its value needs an expectation
        // of its own. A field that the parser begins to work out has to join the list.
        take(&R::CameraProject, &R::ProjectVersion, &R::CameraBuild, &R::ConfigNumber,
             &R::IntegratorPlantCode, &R::ApsControllerVersion, &R::ApsControllerVersionIL,
             &R::ApsControllerVersionParvo, &R::macroLimitDistance, &R::AFCalDistance, &R::infdPeak,
             &R::mcupPeak, &R::infUpPeak, &R::VCMSag_um, &R::oisBiasReg, &R::focusGainMultiplier,
             &R::useOffsetFeedback, &R::useBescDirect, &R::gainClampLow, &R::gainClampHigh,
             &R::calGain, &R::useCalGain, &R::ApsViscoElasticEnable, &R::ApsViscoElasticValid,
             &R::EFL_Temp_Delta_Offset, &R::ApsOptionByte0, &R::useHybridZFeedback,
             &R::adaptiveGain, &R::topStopSide, &R::hwSelfInterComp);
        // The reserved fields have to come back as zero, whatever was written.
        it.ApsReservedWord = 0;
        it.ApsReservedLong = 0;
        return it;
    }
    static Revisions with_block(unsigned header, unsigned revision) {
        // The other blocks follow the sensor's revision: header 1 with revision 7 gets build 2 and
        // stabiliser 4, header 3 with revision 2 gets build 1 and stabiliser 3.
        return {.header = header,
                .build = header > 1 || revision == 1 ? 1u : 2u,
                .focus_sensor = revision,
                .stabiliser = revision < 6 ? 3u : 4u};
    }
    /// A lens at `height` without a current, and 10 µm higher each `step` codes.
    void focus_on_charts(int step, int height) {
        // This replaces the whole module, so a test has to make its own settings after the call.
        module = {.identity = {26}, .focus = {.peaks = {300, 600}, .sag = 17}};
        // Chart 3 is left out, as the record repeats chart 2 in its place. With step 100 and
        // height 0 the codes 1124, 1224, 1324 and 1524 go with 10, 20, 30 and 50 µm, a line that
        // meets 0 at code 1024.
        for (const int chart : {0, 1, 2, 4}) {
            module.distortion.charts[chart].focus_dac[2] = 1024 + step * (chart + 1);
            module.distortion.charts[chart].focus_pfl_zestimate[0] = height + 10 * (chart + 1);
        }
    }
};

TEST_F(ModuleFocusSensor, EveryLegacyRevisionComesBackAndLeavesOtherBytesAlone) {
    // The controller depends on the module as well as on the revision: at revision 1 project 23
    // gives 8 and project 24 gives 9, while project 25 gives 4 at revision 3 and 10 at revision 7.
    const struct {
        unsigned revision;
        Identity identity;
        unsigned controller;
        float macro;
    } cases[] = {{1, {23}, 8, 100},
                 {1, {24}, 9, 400},
                 {3, {25}, 4, 100},
                 {4, {26}, 4, 400},
                 {5, {23}, 8, 100},
                 {4, {24, 0, 0, 0x42}, 9, 400},
                 {6, {26}, 11, 400},
                 {6, {35, 0, 0, 0x50}, 8, 100},
                 {7, {36}, 9, 400},
                 {6, {24, 0, 2, 0x30}, 9, 400},
                 {7, {25, 14, 0, 0x31}, 10, 100},
                 {7, {25, 0, 0, 0x30}, 10, 100}};
    check([&] {
        for (const auto& [revision, identity, controller, macro] : cases) {
            SCOPED_TRACE(case_name(legacy, identity, 1, revision));
            invent(identity, with_block(1, revision));
            parse(legacy);
            const sApsCalData read = aps();
            sApsCalData expected = written_but_for_rules(read);
            // Without a colour block there are no charts' temperatures from revision 5 on, and the
            // appendices of revision 7 are the other family's.
            if (revision >= 5 || identity.build == 0x42)
                expected.AFCalTempInf = expected.AFCalTempMacro = 0;
            // The getter fills a record that holds a pattern beforehand, so a field it doesn't
            // write must still show that pattern.
            const sApsCalData untouched = filled<sApsCalData>();
            // These two spans are counted in bytes from the named field, so they have to follow
            // any change of the record's layout there.
            std::memcpy(&expected.ApsCouplingWord0, &untouched.ApsCouplingWord0, 4);
            std::memcpy(&expected.aps_bottomFullLinearRegionZPos,
                        &untouched.aps_bottomFullLinearRegionZPos, 16);
            EXPECT_SAME_BYTES(read, expected);
            // These fields were copied from the read record above, so only this comparison can
            // find them wrong.
            EXPECT_EQ(
                std::tuple(read.CameraProject, read.ApsControllerVersion, read.macroLimitDistance),
                std::tuple(identity.project, controller, macro));
            // The stabiliser's bias reaches the record for each project in the table but 26, which
            // leaves the field as it was.
            EXPECT_EQ(read.oisBiasReg,
                      identity.project == 26 ? untouched.oisBiasReg : module.stabiliser.bias);
        }
    });
}

TEST_F(ModuleFocusSensor, EverySectionRevisionComesBackAndLeavesOtherBytesAlone) {
    // The fill pattern as a 32-bit field shows it: the getter didn't write there.
    constexpr unsigned as_before = 0x5A5A5A5A;
    const struct {
        unsigned header, revision;
        Identity identity;
        // In the order of the three version fields compared below; 23 stands for none.
        std::array<unsigned, 3> controllers;
        float macro;
    } cases[] = {{1, 6, {26}, {11, as_before, as_before}, 400},
                 {1, 6, {35, 0x19, 0, 0x50}, {8, as_before, as_before}, 100},
                 {1, 7, {23, 0, 2, 0x30}, {8, 23, 23}, 100},
                 {1, 7, {25, 14, 0, 0x31}, {10, 23, 23}, 100},
                 {1, 8, {25, 0, 0, 0x30}, {10, 23, 23}, 100},
                 {1, 9, {44, 0x19, 0, 0x40}, {15, 16, 18}, 100},
                 {1, 16, {36}, {9, 17, 23}, 400},
                 {2, 2, {44, 21}, {15, 22, 19}, 100},
                 {3, 2, {54}, {15, 21, 20}, 400},
                 {3, 3, {44, 16}, {15, 22, 19}, 100},
                 {2, 7, {44, 21}, {15, 22, 19}, 100},
                 {3, 7, {54}, {15, 21, 20}, 400},
                 {3, 16, {54}, {15, 21, 20}, 400},
                 {2, 17, {44, 16}, {15, 22, 19}, 100},
                 {3, 18, {54}, {15, 21, 20}, 400},
                 {2, 19, {54}, {15, 21, 20}, 400}};
    check([&] {
        for (const auto& [header, revision, identity, controllers, macro] : cases) {
            SCOPED_TRACE(case_name(sectioned, identity, header, revision));
            invent(identity, with_block(header, revision));
            parse(sectioned);
            const sApsCalData read = aps();
            sApsCalData expected = written_but_for_rules(read);
            expected.Cross_AF_emCoupling_C[0] = expected.Cross_AF_emCoupling_C[1] = 0;
            // A pattern left in the written record means that the block didn't give this field.
            // The parser then sets it to 0, except at revision 6, where the pattern stays.
            if (expected.bottomStopRawAlt == 0x5A5A && revision != 6) expected.bottomStopRawAlt = 0;
            EXPECT_SAME_BYTES(read, expected);
            EXPECT_EQ((std::array{read.ApsControllerVersion, read.ApsControllerVersionIL,
                                  read.ApsControllerVersionParvo}),
                      controllers);
            EXPECT_EQ(read.macroLimitDistance, macro);
            // No distortion or extrinsic block is written here, so these are the distances used
            // without measured ones.
            EXPECT_THAT(read.AFCalDistance, ElementsAre(400, 700, 1000, 1000, 2000));
        }
        // Under header 2 a sensor block of revision 1 must leave the whole record untouched.
        invent({54}, {.header = 2, .build = 1, .focus_sensor = 1});
        parse(sectioned);
        EXPECT_SAME_BYTES(aps(), filled<sApsCalData>());
    });
}

TEST_F(ModuleFocusSensor, AnUnsupportedModuleIsRefusedThroughTheWalker) {
    const struct {
        unsigned header, revision;
        Identity identity;
        // A refusal can come after the controller is chosen: project 25 at revision 16 still gets
        // 10, while the first row stops before the field is written.
        unsigned controller = 23; ///< none
    } cases[] = {{1, 6, {35, 0x1B}, 0x5A5A5A5A},
                 {1, 7, {27}},
                 {1, 7, {35, 0x19, 0, 0x43}},
                 {1, 16, {25}, 10},
                 {1, 8, {44, 0x1A}},
                 {2, 3, {53}},
                 {3, 16, {44, 17}}};
    check([&] {
        for (const auto& [header, revision, identity, controller] : cases) {
            SCOPED_TRACE(case_name(sectioned, identity, header, revision));
            invent(identity, with_block(header, revision));
            parse(sectioned);
            const sApsCalData read = aps(1);
            // The pattern here shows that the getter gave up before it reached this field.
            EXPECT_EQ(read.ApsViscoElasticValid, fill_pattern);
            EXPECT_EQ(read.ApsControllerVersion, controller);
            EXPECT_THAT(said(), HasSubstr("GetAPSCalData: Unsupport"));
        }
    });
}

TEST_F(ModuleFocusSensor, TheCoilsScaleFollowsTheSaddleWithinItsProjectsBounds) {
    // The expected scales equal 0.85 / 0.8125 for project 35 and 0.91 / 0.875 for project 54. A
    // saddle out of bounds gives 1 and isn't clipped: 0.75 would otherwise give about 1.13.
    const struct {
        unsigned header, revision, project;
        float saddle, scale;
    } cases[] = {{1, 8, 35, 0.8125f, 1.0461539f}, {1, 8, 35, 0.75f, 1},
                 {1, 8, 35, 0.9502f, 1},          {1, 8, 24, 0.8125f, 1},
                 {2, 3, 54, 0.875f, 1.04f},       {2, 3, 54, 1.0625f, 1}};
    check([&] {
        for (const auto& it : cases) {
            module = {.identity = {it.project, 0x1B}};
            module.focus_sensor.AFResFrequencyQSaddle = it.saddle;
            write(with_block(it.header, it.revision));
            parse(sectioned);
            // The message is the row's index, which works only because the loop variable is a
            // reference into the table.
            EXPECT_FLOAT_EQ(aps().calGain, it.scale) << &it - cases;
        }
    });
}

TEST_F(ModuleFocusSensor, TheChartsGiveDistancesAndSagInBothFamilies) {
    check([&] {
        // Step 0 gives all charts the same code, and then no slope can be worked out.
        for (const int step : {100, 0})
            for (const Family family : {legacy, sectioned}) {
                focus_on_charts(step, 0);
                module.focus_sensor.pAps_B_zPos = 1;
                module.distortion.efl = 6.5;
                module.extrinsic = {.disChart400 = 401,
                                    .disChart700 = 702,
                                    .disChart1000 = 1003,
                                    .disChart2000 = 2004,
                                    .teleDEFLdt = 0.5,
                                    .teleTempCorrectedTemp = 30};
                write(
                    {.build = 2, .colour = 3, .focus_sensor = 7, .distortion = 5, .extrinsic = 2});
                parse(family);
                const sApsCalData it = aps();
                EXPECT_THAT(it.AFCalZPos, ElementsAre(10, 20, 30, 30, 50));
                EXPECT_THAT(it.AFCalDistance, ElementsAre(401, 702, 1003, 1003, 2004));
                // EFL has 16 fractional bits, so 6.5 becomes 13 << 15, or 425984. The drift is
                // scaled by 1000, from 0.5 to 500, and the 600 is the second of the focus peaks.
                EXPECT_EQ(std::tuple(it.EFL, it.EFL_Model_Temp_COE, it.EFL_Temp_Delta, it.mcupPeak),
                          std::tuple(13 << 15, 500, 30, 600));
                // Equal codes give no line.
                EXPECT_EQ(std::pair(it.VCMSag_um, it.VCMSag_um_Stereo),
                          step != 0 ? std::pair(-2.0f, -2.0f) : std::pair(0.0f, 0.0f));
            }
        // The same module goes through older blocks and without colour data, and the drift must
        // still arrive.
        write({.build = 2, .focus_sensor = 3, .distortion = 2, .extrinsic = 2});
        parse(legacy);
        EXPECT_EQ(aps().EFL_Model_Temp_COE, 500);
    });
}

TEST_F(ModuleFocusSensor, ChartsTellNoSagWithoutTheHeightOfALensAtRest) {
    const struct {
        Family family;
        unsigned colour, revision, distortion;
    } cases[] = {{legacy, 2, 3, 2},
                 {legacy, 2, 5, 5},
                 {legacy, 3, 5, 5},
                 {legacy, 3, 7, 5},
                 {sectioned, 3, 7, 5}};
    check([&] {
        for (const auto& [family, colour, revision, distortion] : cases) {
            SCOPED_TRACE(case_name(family, {26}, 1, revision));
            // The lens's resting height, pAps_B_zPos, isn't set here as it is in the test above,
            // so the charts' line must go unused.
            focus_on_charts(100, 120);
            write({.dual_header = 2,
                   .build = 2,
                   .colour = colour,
                   .focus_sensor = revision,
                   .distortion = distortion});
            sApsCalData read = {};
            parse(family).GetAPSCalData(&read);
            // 17 is the sag that focus_on_charts stored in the module, not one worked out from the
            // charts.
            EXPECT_EQ(read.VCMSag_um, 17);
        }
    });
}

} // namespace camera::test
