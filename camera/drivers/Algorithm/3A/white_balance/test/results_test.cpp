// What a core hands out: its records, and the colours of a slave camera.

#include "camera/drivers/Algorithm/3A/white_balance/test/fixture.h"
#include "camera/records/host/sections.h"

namespace awb::test {

namespace {

SensorConfigAWBParams default_slave() {
    SensorConfigAWBParams slave;
    slave.colorConfig = slaveCameraColorConfigDefault;
    return slave;
}

} // namespace

TEST_F(WhiteBalance, TheModulesBiasIsUndoneByTemperature) {
    // Calibration is Q14, so 16384 is 1.0. The 20000 is 1.22, out of range, and is replaced by
    // 16384, while 18000 (1.10) and 15000 (0.92) are kept.
    core.SensorCalBiasSet({16384, 20000, 18000, 15000});
    SetTemperature(2500);
    EXPECT_THAT(result.colorCalGain, ElementsAre(16384, 16384));
    EXPECT_THAT(result.sensorCalBiasGiven, ElementsAre(16384, 16384, 18000, 15000));
    SetTemperature(3900);
    // A bias is undone by its reciprocal: 16384 * 16384 / 18000 = 14913 and 16384 * 16384 / 15000
    // = 17895. At 3900 K the two pairs count half each, which gives 15648 and 17139.
    EXPECT_THAT(host.colorCalGain, ElementsAre((16384 + 14913) / 2, (16384 + 17895) / 2));
    EXPECT_EQ(result.gains[0], result.wbGains[0] * result.colorCalGain[0] >> 14);
    EXPECT_THAT(host.wbGain, ElementsAre(result.wbGains[0], 4096, result.wbGains[3]));

    // 13925 lies just under 0.85 * 16384 = 13926.4 and is reset, whereas 18842, which is 1.15 *
    // 16384 rounded up, is still accepted. The two gains are judged one by one.
    core.SetManualColorCalGain(13925, 18842);
    EXPECT_TRUE(
        log.has("colorcal rgGain (0x3665 or 0.85): Not between [0.85 1.15]; reset to 1.0."));
    Run();
    EXPECT_THAT(result.colorCalGain, ElementsAre(16384, 18842));
}

TEST_F(WhiteBalance, ExtremeGainsSaturate) {
    core.Suspend(true);
    core.SetManualWBGain(4096, 4096, 65535, 0);
    core.SetManualColorCalGain(14000, 18000);
    Run();
    // Red is 4096 * 14000 >> 14 = 3500. Blue would be 65535 * 18000 >> 14 = 71999, more than 16
    // bits hold, so it has to stop at 65535 and not wrap to a small gain.
    EXPECT_THAT(result.gains, ElementsAre(3500, 4096, 4096, 65535));
    EXPECT_EQ(result.gainSpread, 65535);
    EXPECT_THAT(result.normGains, ElementsAre(218, 256, 256, 4096));
}

TEST_F(WhiteBalance, TheMatrixIsConvertedOnceAndOutlastsBadCoefficients) {
    core.SetRgbColorspace(AWB_COLORSPACE_P3_D65);
    Run();
    const FixedMatrix converted = core.GetCCM();
    // Asking for the record a second time must give the same matrix; a conversion made in place at
    // each request would show here.
    core.GetMetaData(result, nullptr);
    EXPECT_THAT(result.ccm, ElementsAreArray(converted));
    EXPECT_FALSE(result.hostSectionPresent);

    AWBMatrixCoefficients sets = {};
    core.SetCCM2DCoefficient(sets);
    Run();
    EXPECT_THAT(host.ccm, ElementsAreArray(converted));
    EXPECT_TRUE(log.has("sumRow[j]!=0"));

    // Elements 0, 3 and 6 are summed together, here 10 - 9 + 0 = 1, and come out side by side.
    // With 4096 as 1.0 the 10 would be 40960 and is cut to 16383, while -9 passes as -36864.
    sets[0] = {10, 0, 0, -9, 1, 0, 0, 0, 1};
    core.SetCCM2DCoefficient(sets);
    core.SetRgbColorspace(AWB_COLORSPACE_SRGB);
    Run();
    EXPECT_THAT(core.GetCCM(), ElementsAre(16383, -36864, 0, 0, 4096, 0, 0, 0, 4096));
}

TEST_F(WhiteBalance, TheRecordSaysWhichFrameItIsOf) {
    scene.Header().hist1Enable = 1;
    scene.Shoot();
    u32* const raw = scene.At<u32>(scene.Header().Hist1Offset());
    // Equal counts in bins 10 and 11 have the mean 10.5, or 2688 in 256ths. At the largest u32
    // their total needs 64 bits. The two colours without counts must come out as 0.
    raw[10] = raw[11] = raw[3 * 256 + 255] = ~0u;
    scene.meta.frameCount = 0x1234;
    scene.meta.fdSuppress = scene.meta.flash.flashState = 1;
    Process();
    EXPECT_EQ(result.version, 5);
    EXPECT_EQ(result.frameCount, 0x1234u);
    EXPECT_EQ(result.frameFlags, 0x1134);
    EXPECT_THAT(host.rawHistMean, ElementsAre(2688, 0, 0, 255 << 8));

    core.Info(CLogger::Print);
    EXPECT_TRUE(log.has("numTilesX=16, numTilesY=16, tileW=2016") && log.has(" stable = YES\n"))
        << log.text();
}

TEST_F(WhiteBalance, AReprocessedFrameGetsTheResultInItsOwnBlock) {
    const HostLayout layout;
    std::vector<u32> memory(layout.size() / 4);
    const HostBlock block(memory.data(), layout.size());
    core.SensorCalBiasSet({15000, 15000, 15000, 15000});
    Run();
    // The block is still all zeros and has no directory, so there is no place for the section and
    // not a word may be written.
    core.GetHostMetaData4Reprocess(result, block);
    EXPECT_EQ(std::ranges::max(memory), 0u);

    layout.write_directory(*block.header());
    core.GetHostMetaData4Reprocess(result, block);
    const auto& section = *block.section<sCIspMetaDataSharedRawProc>();
    EXPECT_THAT(section.awbGains, ElementsAre(result.wbGains[0], 4096, result.wbGains[3]));
    EXPECT_THAT(section.wbGains, ElementsAre(result.gains[0], 4096, result.gains[3]));
    EXPECT_THAT(section.ccm, ElementsAreArray(result.ccm));
}

TEST(WhiteBalanceSlave, TheModelGivesItsGains) {
    SlaveModel::Entry entry = slaveCameraColorMatchingModelDefault;
    const auto gains = [&](u32 red, u32 blue, u32 setFile = 0) {
        return SlaveModel(entry, setFile).calculateSlaveCameraWBGain({red, 4096, blue});
    };
    EXPECT_THAT(gains(4096, 4096), ElementsAre(3991, 4096, 4532));
    EXPECT_THAT(gains(6885, 8780), ElementsAre(6370, 4096, 8277));
    EXPECT_THAT(gains(65535, 65535), ElementsAre(56584, 4096, 52754));

    // The later of two entries holds, whatever is above the set file's 20 bits.
    entry.cameras[2] = {0x12141, 2 * 65536, 0};
    // The entry at index 2 counts only once the number is 3. Its 2 * 65536 is the factor 2.0,
    // which takes red from 3991 to 7983; the zero beside it leaves blue at 2048, not at nothing.
    entry.numSlaveCamera = 3;
    EXPECT_THAT(gains(4096, 4096, 0xabc12141), ElementsAre(7983, 4096, 2048));

    // This goes through the model backwards: 6370 and 8277 are what it made of 6885 and 8780
    // above, and those two must come back. The fields hold ratios, so 4096 / ratio is the gain.
    const sPerModuleLEDCalibData leds = SlaveModel(entry, 0).calculateSTRBkeyForTeleCamera(
        {0, 1, 4096 / 6370.f, 4096 / 8277.f, 1, 1});
    EXPECT_NEAR(4096 / leds.WW_RG, 6885, 2);
    EXPECT_NEAR(4096 / leds.WW_BG, 8780, 2);
}

TEST(WhiteBalanceSlave, AModulesCalibrationMakesUpWhatTheModelMisses) {
    const SlaveModel model(slaveCameraColorMatchingModelDefault, 0);
    constexpr auto ratio = [](double gain) { return u16((1 << 26) / gain + 0.5); };
    const sCIspColorCalRatios master = {ratio(6885), ratio(8780), ratio(4096), ratio(4096)};
    SensorConfigAWBParams slave = {
        .ideal = {}, .absolute = {}, .bias = {20000, 16000, 16000, 16000}};
    const auto all = [](sCSensorCalGain it) { return std::bit_cast<std::array<u16, 4>>(it); };
    // Without absolute ratios the bias decides: 16384 * 16384 / 16000 = 16777. The 20000 is out of
    // range and takes its partner 16000 with it, so the whole first pair is 16384.
    EXPECT_THAT(all(slave_calibration_by_module(model, master, slave)),
                ElementsAre(16384, 16384, 16777, 16777));

    // The cool pair is too far from the model to be believed.
    slave.absolute = {ratio(6370 * 1.1), ratio(8277), ratio(3991), ratio(4532 * 1.3)};
    const sCSensorCalGain own = slave_calibration_by_module(model, master, slave);
    EXPECT_NEAR(own.lowCCTrg, 16384 * 1.1, 8);
    EXPECT_NEAR(own.lowCCTbg, 16384, 8);
    EXPECT_EQ(own.hiCCTbg, 16777);
    EXPECT_NEAR(
        slave_calibration_by_ideals(model, master, slave.absolute, {8192, 0, 0, 0}).lowCCTrg,
        8192 * 1.1, 8);
}

TEST_F(WhiteBalance, TheHostGetsUpToThreeSlaves) {
    core.Suspend(true);
    core.SetManualWBGain(6885, 4096, 8780, 0);
    Run();
    EXPECT_EQ(host.otherCamera.cct, 0u);

    SensorConfigAWBParams slave = default_slave();
    sSlaveCameraAWBParam& matched = result.slaves[1];
    // The host has room for three slaves. The fourth channel still gets its own colours in
    // matched, but must neither raise the count nor push out another.
    for (u8 channel = 1; channel <= 4; ++channel)
        core.ProcessMatchSlaveAWB(channel, slave, matched, &host);
    EXPECT_TRUE(matched.valid);
    EXPECT_THAT(matched.colors.combo, ElementsAre(6370, 4096, 8277));
    // The default model and the default slave's locus agree only within a bin.
    EXPECT_NEAR(matched.rgLogRatio, 16.47f, 0.05f);
    EXPECT_NEAR(matched.colors.cct, 3755, 15);
    EXPECT_NEAR(matched.colors.ccm[0], 6590, 60);
    EXPECT_EQ(host.slaveCount, 3);
    EXPECT_THAT(host.slaveChannelId, ElementsAre(1, 2, 3));
    EXPECT_THAT(host.slaves[2].ccm, ElementsAreArray(matched.colors.ccm));

    // The checks on matched have to come before this Run, because Process empties result, and
    // matched refers to a slave inside it.
    scene.channels_in_sync = 1;
    Run();
    EXPECT_THAT(host.otherCamera.awbGain, ElementsAre(6370, 4096, 8277));
    EXPECT_THAT(host.otherCamera.ccm, ElementsAreArray(host.slaves[0].ccm));
}

TEST_F(WhiteBalance, ACarriedWhitePointIsTakenOverInOneFrame) {
    StartHistogram();
    core.SetFlickerAWBEnable(true);
    scene.kelvin = 4000;
    scene.meta.awb.carriedWB = {0, 1, 1, 0, 5, 18.78f, 0.5f};
    Run();
    EXPECT_LT(White().x, 11.5f) << "no lamp has this white";

    scene.meta.awb.carriedWB.x = 15.67f;
    Run();
    EXPECT_THAT(White(), IsAt(15.67f, 18.78f, 0.26f));
    // The last carried value, 0.5, reaches the host in 65536ths.
    EXPECT_EQ(host.dayS, 32768u);
    scene.meta.awb.carriedWB = {};
    EXPECT_LE(Settle(), 3);

    // While it is held, nothing else tells the shading of the light.
    core.Suspend(true);
    scene.meta.awb.carriedWB = {0, 1, 1, 0, 20.5f, 18.75f, 0};
    Run();
    scene.meta.awb.carriedWB = {};
    Run();
    EXPECT_THAT(result.chromaticity, ElementsAre(20.5 * 4096, 18.75 * 4096));
}

} // namespace awb::test
