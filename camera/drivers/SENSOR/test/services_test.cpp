// Test patterns, flash, temperature, black level and thumbnails.

#include "camera/devices/CStrobeDriver.h"
#include "camera/drivers/SENSOR/test/rig.h"

namespace camera::test {

using SensorServices = SensorRig;
using testing::ElementsAre;

// Runs one stream per chip and changes one thing at a time, reading the result from the next frame
// or from the driver. The IMX229 is left out of the solid-colour and black-level steps.
TEST_F(SensorServices, PatternsTemperatureAndBlackLevel) {
    using enum chip::SensorFrame::Pattern;
    with_bus([&] {
        for (const auto* kind :
             {&chip::imx343, &chip::imx356, &chip::imx303, &chip::imx354, &chip::imx229}) {
            SCOPED_TRACE(kind->name);
            attach(*kind);
            stream(0);
            sensor->TestPatternSet(0, true);
            EXPECT_EQ(next_frame().pattern, bars);
            model->celsius = 43.5;
            EXPECT_NEAR(sensor->SensorTemperatureReadGet(), 43.5, 1);
            // Gives the value of the read just before it, so both calls must agree with the model
            // to a degree.
            EXPECT_NEAR(sensor->LastTemperatureGet(), 43.5, 1);
            if (kind != &chip::imx229) {
                sensor->TestPatternSet(3, true);
                EXPECT_THAT(next_frame().solid, ElementsAre(0, 1023, 1023, 0));
                model->black_level = {-3, 5, 40, 2};
                int levels[5], second[5];
                sensor->ReadBlackLevel(levels, second, true, true, false);
                // The driver swaps the model's values within each pair, so {-3, 5, 40, 2} comes
                // back as 5, -3, 2, 40. The fifth entry is their mean: 44 / 4 = 11.
                EXPECT_THAT(levels, ElementsAre(5, -3, 2, 40, 11));
                EXPECT_THAT(second, testing::Each(0));
            }
            sensor->TestPatternSet(0, false);
            EXPECT_EQ(next_frame().pattern, none);
        }
    });
}

TEST_F(SensorServices, ACameraThatWaitsForItsMasterKeepsItsLinkWhileItsTemperatureIsRead) {
    with_bus([&] {
        for (const auto* kind : {&chip::imx356, &chip::imx403}) {
            SCOPED_TRACE(kind->name);
            attach(*kind);
            sensor->ConfigSet(0);
            sensor->FullLinkTraining();
            // The read falls between link training and the start, where it could undo the
            // training. There is no assertion here because next_frame() itself fails when no frame
            // arrives.
            sensor->SensorTemperatureReadGet();
            sensor->StreamingStart();
            next_frame();
        }
    });
}

TEST_F(SensorServices, ImplausibleBlackLevelsAreDropped) {
    with_bus([&] {
        attach(chip::imx343);
        // -65 lies just outside the accepted range and is reported as 0, while -64 is still kept.
        // The mean in the fifth entry counts all four raw values: (-65 - 64 + 0 + 1) / 4 = -32.
        model->black_level = {-65, -64, 0, 1};
        // A 17-bit two's complement number: 0x1FFF0 - 0x20000 = -16, which arrives as the last
        // entry of `second`. The 0x9000 below has bit 16 clear and so stays positive.
        model->set_number(0x04B5, 3, 0x01FFF0);
        model->set_number(0x04C0, 3, 0x009000);
        int levels[5], second[5];
        sensor->ReadBlackLevel(levels, second, true, false,
                               true); // a negative total brings the colours
        EXPECT_THAT(levels, ElementsAre(-64, 0, 1, 0, -32));
        EXPECT_THAT(second, ElementsAre(0x9000, 0, 0, 0, -16));
    });
}

/// As the capture filter starts it, which tells each sensor that there is none.
TEST_F(SensorServices, APatternOfAnEarlierStreamIsGone) {
    const std::pair<const chip::SensorChip*, std::uint16_t> cases[] = {{&chip::vd56g0, 0x012E},
                                                                       {&chip::vd56g2, 0x0347}};
    with_bus([&] {
        for (const auto& [kind, pattern] : cases) {
            SCOPED_TRACE(kind->name);
            attach(*kind);
            stream(0);
            sensor->TestPatternSet(0, true);
            EXPECT_NE(reg(pattern), 0u);
            sensor->StreamingStop();
            sensor->ConfigSet(0);
            // Switching off must write the register even though no stream runs at this point;
            // otherwise the next stream would still show the bars.
            sensor->TestPatternSet(0, false);
            EXPECT_EQ(reg(pattern), 0u);
        }
    });
}

TEST_F(SensorServices, PatternsOnTheLinkNeedAStream) {
    with_bus([&] {
        attach(chip::imx343);
        // No stream runs yet, so the driver only logs its refusal. The same kind of request is
        // repeated below once frames are flowing.
        sensor->TestPatternSet(7, true);
        EXPECT_THAT(said(),
                    HasSubstr("PRBS7 Test Pattern not available unless streaming started."));
        stream(0);
        sensor->TestPatternSet(8, true);
        EXPECT_EQ(reg(0xA574), 1u);
        // Moving from one link pattern to another has to clear the per-lane registers of the
        // first, or both would be selected at once.
        sensor->TestPatternSet(6, true);
        for (const std::uint16_t ofALane : {0xA543, 0xA544, 0xA573, 0xA574})
            EXPECT_EQ(reg(ofALane), 0u) << std::hex << ofALane;
        EXPECT_EQ(reg(0xA717), 0x0Fu);
        EXPECT_EQ(reg(0xB910), 2u);
        // Pattern 2 is not one of the link, so choosing it must also release the link from pattern
        // 6, which the log calls PN31.
        sensor->TestPatternSet(2, true);
        EXPECT_THAT(said(), HasSubstr("PN31 deselected."));
        EXPECT_EQ(reg(0xB910), 0u);
    });
}

TEST_F(SensorServices, AStreamBeginsWithTheLastPatternChosen) {
    struct {
        const chip::SensorChip& kind;
        unsigned ofLink;
        std::uint16_t itsRegister;
    } const cases[] = {{chip::imx414, 7, 0x099C}, {chip::imx343, 6, 0xB910}};
    with_bus([&] {
        for (const auto& [kind, ofLink, itsRegister] : cases) {
            SCOPED_TRACE(kind.name);
            attach(kind);
            sensor->ConfigSet(0);
            // Both choices are made before the start, and the second replaces the first. The
            // stream must therefore begin with the bars, 2 in register 0x0600, and with the link
            // pattern's register at 0.
            sensor->TestPatternSet(ofLink, true);
            sensor->TestPatternSet(0, true);
            sensor->FullLinkTraining();
            sensor->StreamingStart();
            EXPECT_EQ(reg(0x0600, 2), 2u);
            EXPECT_EQ(reg(itsRegister), 0u);
        }
    });
}

TEST_F(SensorServices, TheFlashPulse) {
    with_bus([&] {
        attach(chip::imx343);
        stream(0);
        sensor->FlashOutPulseConfig(1000, 5000);
        sensor->FlashOutTrigger();
        const chip::SensorFrame frame = next_frame();
        const double line = sensor->MicrosecondPerHLineGet();
        // The exposure ends with the frame, so it begins this many microseconds after the frame's
        // start. The pulse is configured relative to that moment, and the model's times are
        // divided by 24 to turn clock ticks into microseconds.
        const double until_exposure = (frame.period_seconds - frame.exposure.seconds) * 1e6;
        EXPECT_NEAR((frame.flash_from - frame.start) / 24.0, until_exposure + 1000, line);
        EXPECT_NEAR((frame.flash_until - frame.flash_from) / 24.0, 5000, line);

        sensor->FlashOutPulseConfig(-1800, 0);
        // A negative delay is stored as an 18-bit two's complement count of lines. A line lasts
        // about 5.21 µs, so 1800 µs make 345 whole lines. The length of 0 becomes 2 lines.
        EXPECT_EQ(reg(0x0365, 3), 0x40000u - 345);
        EXPECT_EQ(reg(0x0359, 3), 2u);
        CStrobeDriver::strobe_hi_period_frames = 2;
        sensor->FlashOutRequest(true);
        // A requested flash is longer than the two frames set above: 7675 lines against 2 * 3198 =
        // 6396.
        EXPECT_EQ(reg(0x0359, 3), 7675u);
    });
}

TEST_F(SensorServices, TheLensCentreFollowsTheMode) {
    with_bus([&] {
        attach(chip::imx354, {.nvm = NvmImage{240}.put(97, 8).put(98, 4)});
        // Mode 2 counts its rows from 88 further down, 1174 - 88 = 1086, and mode 4 halves the
        // position, 1174 / 2 = 587.
        for (const auto& [mode, row] : {std::pair{0, 1174}, {2, 1086}, {4, 587}}) {
            sensor->ConfigSet(mode);
            short x = 0, y = 0;
            sensor->OpticalCenterGet(&x, &y);
            EXPECT_EQ(y, row) << mode;
        }
    });
}

TEST_F(SensorServices, ThumbnailsAndFocusPixelsFollowTheMode) {
    with_bus([&] {
        attach(chip::imx353);
        sensor->ConfigSet(0);
        const sSensorStreamInfo& thumbnail = sensor->StreamInfoGet(0)[2];
        EXPECT_EQ(thumbnail.width, 264u);
        EXPECT_EQ(thumbnail.height, 189u);
        // The buffer has four bytes for each column, 4 * 264 = 1056, and two lines for each row, 2
        // * 189 = 378.
        EXPECT_EQ(thumbnail.size, 1056u * 378);
        sensor->ThumbnailEnable(eImageSensorDataType{2}, true);
        EXPECT_EQ(reg(0x01DC, 3), 0x010808u);

        PDAF::Sensor focus;
        sensor->PDAFInfoGet(3, &focus);
        EXPECT_EQ(focus.pDescr, nullptr); // its module has no calibration of them
        EXPECT_EQ(sensor->FocusPixelMaxCountGet(false), 0u);

        NvmImage calibrated = {0, 0, 1};
        // Offsets in this memory are two bytes, high byte first, so 8 at byte 19 gives 0x0800 and
        // 10 at byte 21 gives 0x0A00.
        calibrated[19] = 8; // the gains at 0x800, and the crosstalk at 0xA00
        calibrated[21] = 10;
        attach(chip::imx353, {.nvm = calibrated});
        EXPECT_EQ(sensor->FocusPixelMaxCountGet(false), 153'600u);
        sensor->PDAFInfoGet(3, &focus);
        // Mode 3 shows the middle of the array: 324 rows are left out at the top and as many at
        // the bottom, 324 + 2376 + 324 = 3024. Mode 9 below uses all 3024.
        EXPECT_EQ(focus.config.rect.start.y, 324);
        EXPECT_EQ(focus.config.rect.size.y, 2376);
        sensor->PDAFInfoGet(9, &focus);
        EXPECT_EQ(focus.config.rect.size.y, 3024);
    });
}

} // namespace camera::test
