/*
 * Drives the sensor drivers through modes, rates, exposures, gains, readout windows and
 * synchronised starts, and checks the outcome on the chip models instead of trusting return
 * values. Values go through the driver to a queue on the bus and then into the model; reg() waits
 * for that queue, and next_frame() waits for the model to finish a frame. A stream needs its mode
 * first, then link training where the interface asks for it, then the start. Some tests register a
 * callback that tells the bus how much time is left, which lets them refuse a burst on purpose.
 */
#include "camera/drivers/SENSOR/test/rig.h"

namespace camera::test {

using SensorStreaming = SensorRig;

// One combination of chip, silicon revision, clock and board for which the modes from 0 to `modes`
// - 1 are tried. It holds a reference to the chip, so that has to outlive the test's registration.
struct Silicon {
    const chip::SensorChip& chip;
    std::uint8_t revision;
    unsigned clock; ///< the pixel-clock configuration
    // How many modes this combination offers. It depends on more than the chip: an IMX353 has 9 at
    // revision 1 or on board 164, and 10 otherwise.
    unsigned modes;
    std::uint32_t platform = 194;
    std::uint8_t project = 0; ///< as the module's memory says

    // PrintToStringParamName() builds the test's name from this output, so it may hold only
    // letters, digits and underscores and must differ for each entry of the list. The unary plus
    // makes the 8-bit fields print as numbers instead of characters.
    friend void PrintTo(const Silicon& it, std::ostream* out) {
        *out << it.chip.name << "_ES" << +it.revision << "_clock" << it.clock << "_board"
             << it.platform << "_project" << +it.project;
    }
};

struct EveryMode : SensorRig, testing::WithParamInterface<Silicon> {};

// Compares what the mode table promises with the frames that the model really sends, for each mode
// of one Silicon entry.
TEST_P(EveryMode, HasItsSizeAndPeriod) {
    const Silicon& silicon = GetParam();
    offer.platform = silicon.platform;
    with_bus([&] {
        attach(silicon.chip, {.nvm = {0, silicon.project}, .revision = silicon.revision});
        // Chosen before the first ConfigSet() and start, because a new clock only takes effect
        // with a start.
        ASSERT_EQ(sensor->PixFreqConfigSet(silicon.clock), 0);
        for (unsigned number = 0; number < silicon.modes; ++number) {
            SCOPED_TRACE(number);
            const sSensorModeConfig& mode = *sensor->ConfigGet(number);
            ASSERT_EQ(sensor->ConfigSet(number), 0);
            if (sensor->InterfaceType() == 1) sensor->FullLinkTraining();
            sensor->StreamingStart();
            const chip::SensorFrame frame = next_frame();
            // Asking for the mode's own top rate must not push the frame length down to the image
            // height, since a frame also needs blanking lines.
            sensor->FrameRateSet(mode.maxFps);
            EXPECT_GT(sensor->TotalVGet(), frame.height);
            sensor->StreamingStop();
            EXPECT_EQ(frame.width, mode.width);
            // With two exposures the table's height counts the rows of both, so the image has half
            // as many.
            EXPECT_EQ(frame.height, mode.height >> sensor->IsSifrOnGet(number));
            if (sensor->IsSifrOnGet(number)) { // highlights are recovered in whole Bayer cells
                unsigned int across = 0, down = 0;
                sensor->ThumbnailGet(number, &across, &down, nullptr, nullptr);
                EXPECT_EQ(frame.width % (2 * across), 0u);
                EXPECT_EQ(frame.height % (2 * down), 0u);
            }
            if (&silicon.chip != &chip::imx314 || silicon.revision > 1) { // the first has others
                EXPECT_NEAR(frame.x, mode.xOffset, 4);
                EXPECT_NEAR(frame.y, mode.yOffset, 4);
            }
            // maxFps is in 1/256 frames per second: 7680 means 30. The period multiplied by the
            // rate should therefore come to 1, within 5 percent.
            EXPECT_NEAR(frame.period_seconds * mode.maxFps / 256, 1, 0.05);
            // 256 stands for a ratio of 1, a single exposure. The line arithmetic below holds only
            // for that, so modes with another ratio end here.
            if (sensor->SIFRRatioGet() != 256) continue;
            // Seconds per line: clocks per line over clocks per second. The 1.0 keeps this from
            // being an integer division.
            const double line = 1.0 * mode.lineLength / mode.pixClk;
            EXPECT_NEAR(frame.period_seconds, mode.frameLength * line, 4 * line);
            EXPECT_NEAR(frame.exposure.seconds, frame.exposure.lines * line, 4 * line);
            // The table stores the binning less one, so 0 means that pixels are not combined.
            EXPECT_EQ(frame.bin_x, mode.binW + 1u);
            EXPECT_EQ(frame.bin_y, mode.binH + 1u);
        }
    });
}

INSTANTIATE_TEST_SUITE_P(
    Sensors, EveryMode,
    testing::Values(Silicon{chip::imx343, 1, 0, 9}, Silicon{chip::imx343, 2, 0, 9},
                    Silicon{chip::imx343, 2, 1, 9}, Silicon{chip::imx353, 1, 0, 9},
                    Silicon{chip::imx353, 2, 0, 10}, Silicon{chip::imx353, 2, 1, 10},
                    Silicon{chip::imx353, 2, 0, 9, 164}, Silicon{chip::imx353, 2, 0, 10, 194, 26},
                    Silicon{chip::imx356, 1, 0, 10}, Silicon{chip::imx356, 2, 1, 10},
                    Silicon{chip::imx303, 1, 0, 8}, Silicon{chip::imx303, 2, 0, 8},
                    Silicon{chip::imx313, 1, 0, 8}, Silicon{chip::imx313, 2, 0, 8},
                    Silicon{chip::imx314, 1, 0, 5}, Silicon{chip::imx314, 2, 0, 5},
                    Silicon{chip::imx354, 2, 0, 5}, Silicon{chip::imx229, 2, 0, 5},
                    Silicon{chip::imx403, 1, 0, 8}, Silicon{chip::imx403, 2, 0, 8},
                    Silicon{chip::imx405, 1, 0, 8}, Silicon{chip::imx405, 2, 0, 8},
                    Silicon{chip::imx405, 2, 0, 8, 164}, Silicon{chip::imx505, 2, 0, 8},
                    Silicon{chip::ov7736, 2, 0, 1}, Silicon{chip::ov7739, 2, 0, 2},
                    Silicon{chip::imx414, 2, 0, 10}, Silicon{chip::imx514, 2, 0, 8},
                    Silicon{chip::vd56g0, 2, 0, 3}, Silicon{chip::vd56g2, 2, 0, 3}),
    testing::PrintToStringParamName());

/// Modules whose lens was measured without the array's border load one list for two modes.
TEST_F(SensorStreaming, AModeWithAnothersListHasItsOwnRate) {
    with_bus([&] {
        attach(chip::imx414, {NvmImage{}.put(512, 0xF2).put(608, 7)});
        // Shows that the premise holds: mode 9 loads the list of mode 1. The rate must
        // nevertheless be that of mode 9, which is 60 per second.
        ASSERT_EQ(sensor->ConfigGet(9)->index, 1u);
        stream(9);
        EXPECT_NEAR(model->frame().period_seconds, 1 / 60.0, 1e-4);
    });
}

// Follows one stream from 60 to 30 frames per second and then to new exposure and gains, checking
// in which frame each change appears.
TEST_F(SensorStreaming, RateExposureAndGainShowInTheFramesThatTheDelaysName) {
    with_bus([&] {
        attach(chip::imx343);
        stream(0);
        EXPECT_NEAR(model->frame().period_seconds, 16.668e-3, 1e-6);
        EXPECT_EQ(sensor->FrameRateSet(7680), 7680);
        // The very next frame has the new length already. It is 6394 lines of about 5.21 µs, or
        // 33.326 ms.
        EXPECT_NEAR(next_frame().period_seconds, 33.326e-3, 1e-6);
        EXPECT_EQ(reg(0x0155, 3), 6394u);

        // 7'920'000 clocks are 10 ms; 1918 whole lines of 4128 clocks fit, which last 9.997 ms.
        // The lower rate had to come first, because at 3198 lines per frame the exposure is
        // limited to 1584. An analog gain of 1024 / 256 = 4 has the code 256 - 256 / 4 = 192.
        EXPECT_EQ(sensor->AESettingsUpdate(1024, 7'920'000, 512), 0);
        EXPECT_EQ(reg(0x014D, 3), 1918u);
        EXPECT_EQ(reg(0x0149), 192u);
        for (unsigned later = 0; later < 3; ++later) {
            const chip::Exposure shown = next_frame().exposure;
            // Comparing two truth values catches a change that comes too early as well as one that
            // comes too late. Exposure control counts on these delays to know which settings a
            // frame was taken with.
            EXPECT_EQ(shown.analog_gain == 4.0, later >= sensor->GainUpdateDelayGet());
            EXPECT_EQ(shown.digital_gain, 2.0);
            EXPECT_EQ(std::abs(shown.seconds - 9.997e-3) < 1e-6,
                      later >= sensor->ExposureUpdateDelayGet());
        }
        // The call returns the rate that was really set. One frame per second would take about
        // 192,000 lines, so the driver settles for 3. The request for 120 ends just under 60, at
        // 0x3BFD / 256 = 59.99.
        EXPECT_EQ(sensor->FrameRateSet(256), 768);
        EXPECT_EQ(sensor->FrameRateSet(120 * 256), 0x3BFD);
    });
}

TEST_F(SensorStreaming, ANewPixelClockWaitsForTheNextStart) {
    with_bus([&] {
        attach(chip::imx343);
        stream(0);
        // The call succeeds in mid-stream, but the chip still runs on its old clock. Line times
        // must be computed with that one until the next start, or the 30 frames per second below
        // would come out with a wrong period.
        EXPECT_EQ(sensor->PixFreqConfigSet(1), 0);
        EXPECT_EQ(sensor->FrameRateSet(7680), 7680);
        EXPECT_NEAR(next_frame().period_seconds, 33.326e-3, 1e-6);
    });
}

TEST_F(SensorStreaming, ARefusedBurstChangesNothingAndItsRetryArrives) {
    // Declared outside the lambda because the bus keeps a pointer to it. The callback reads it
    // afresh, so an assignment here takes effect with the next burst.
    std::uint32_t margin = 0;
    with_bus([&] {
        bus->RegisterVBlankMargin(
            [](void* left, eDeviceI2CUpdateType) { return *static_cast<std::uint32_t*>(left); },
            &margin);
        for (const auto* kind :
             {&chip::imx343, &chip::imx405, &chip::imx303, &chip::imx314, &chip::imx229}) {
            SCOPED_TRACE(kind->name);
            // Ample time again for the next chip, whose setup and start need bursts that go
            // through.
            margin = 100'000;
            attach(*kind);
            stream(0);
            const chip::SensorFrame before = model->frame();
            // The fine integration is added so that exactly 500 whole lines remain once the driver
            // has taken it off.
            const unsigned lines = sensor->TotalVGet(),
                           clocks = 500 * sensor->TotalHGet() + sensor->FineIntegrationGet(0);
            margin = 1;
            EXPECT_EQ(sensor->AnalogGainUpdate(512), SMB_NO_TIME);
            EXPECT_EQ(sensor->AnalogGainUpdate(512, 512), SMB_NO_TIME);
            EXPECT_EQ(sensor->ExposureWithTotalVUpdate(8000, clocks), SMB_NO_TIME);
            // The driver's own idea of the frame length must not run ahead of the chip either, as
            // later exposures are computed from it.
            EXPECT_EQ(sensor->TotalVGet(), lines);
            next_frame();
            // Two frames are let through, so that a change which had slipped in would have had
            // time to show.
            EXPECT_EQ(next_frame().exposure.lines, before.exposure.lines);
            EXPECT_EQ(model->frame().exposure.analog_gain, 1.0);

            margin = 100'000;
            // The same gain as in the refused call. Drivers skip a gain that is already set, so a
            // refused one must not be remembered as sent, or this retry would do nothing.
            EXPECT_EQ(sensor->AnalogGainUpdate(512), 0);
            EXPECT_EQ(sensor->ExposureWithTotalVUpdate(8000, clocks), 0);
            next_frame();
            EXPECT_EQ(next_frame().exposure.lines, 500u);
            EXPECT_EQ(model->frame().exposure.analog_gain, 2.0);
            // After the retry the driver's frame time in microseconds and the model's real period
            // agree again.
            EXPECT_NEAR(model->frame().period_seconds * 1e6, sensor->OneFrameTimeGet(), 1);
        }
    });
}

/// Another sensor on its bus may leave it no time.
TEST_F(SensorStreaming, AFollowerThatCantTakeItsExposureYetRefusesToStart) {
    std::uint32_t margin = 100'000;
    with_bus([&] {
        bus->RegisterVBlankMargin(
            [](void* left, eDeviceI2CUpdateType) { return *static_cast<std::uint32_t*>(left); },
            &margin);
        for (const auto* kind : {&chip::imx343, &chip::imx303, &chip::vd56g0}) {
            SCOPED_TRACE(kind->name);
            attach(*kind);
            ASSERT_EQ(sensor->ConfigSet(0), 0);
            const unsigned lines = sensor->TotalVGet(), clocks = 500 * sensor->TotalHGet();
            margin = 1;
            // The start takes frame length, exposure and gain along. If these can't be delivered
            // it has to report failure, and driver and chip must not both be streaming afterwards.
            EXPECT_NE(sensor->StreamingStart(lines, clocks, 512), 0);
            EXPECT_FALSE(sensor->IsStreaming() && model->is_streaming());
            margin = 100'000;
            // The identical call must work as soon as there is time, without another ConfigSet().
            EXPECT_EQ(sensor->StreamingStart(lines, clocks, 512), 0);
        }
    });
}

// Asks for exposures in pixel clocks and reads back the lines that were written. No stream is
// needed, since ExposureUpdate() writes the registers of the chosen mode straight away.
TEST_F(SensorStreaming, ExposuresKeepWithinTheirLimits) {
    // Far more clocks than any frame here has, so the result is the upper limit.
    constexpr unsigned longest = 0x7FFFFFFF;
    const struct {
        const chip::SensorChip& chip;
        unsigned mode, clocks, lines;
        NvmImage nvm = {};
    } cases[] = {
        {chip::imx343, 0, 0, 2},
        {chip::imx343, 0, longest, 3198 / 2 - 14 - 1},
        {chip::imx343, 3, 3 * 2216, 4},
        {chip::imx343, 3, 103 * 2216, 100},
        {chip::imx356, 0, 100, 2}, // less than its fine integration
        {chip::imx356, 0, 100 * 4128 + 723, 98},
        {chip::imx303, 0, longest, 6384 - 14},
        {chip::imx303, 7, longest, 3192 / 2 - 14},
        {chip::imx314, 0, 0, 1},
        {chip::imx314, 0, longest, 2528 - 8},
        {chip::imx229, 2, longest, 1306},
        {chip::imx229, 2, longest, 653, NvmImage{}.put(17, 1)},
        {chip::imx403, 0, longest, 6716 / 2 - 64},
        {chip::imx405, 0, 0, 2},
        {chip::imx405, 0, longest, 3608 - 32},
        {chip::ov7739, 1, 0, 16}, // sixteenths of a line
        {chip::ov7739, 1, 128'250, 2592},
        {chip::ov7739, 1, longest, (543 - 4) * 16},
    };
    with_bus([&] {
        for (const auto& it : cases) {
            attach(it.chip, {it.nvm});
            sensor->ConfigSet(it.mode);
            sensor->ExposureUpdate(it.clocks);
            // Each chip keeps its exposure elsewhere and in a different width, so the place comes
            // from the chip's own layout.
            const chip::Place place = it.chip.layout.exposure.lines;
            EXPECT_EQ(reg(place.address, place.bytes), it.lines)
                << it.chip.name << " " << it.clocks;
        }
    });
}

/// Exposure control plans by the margin that a driver tells.
TEST_F(SensorStreaming, AnExposureUpToTheMarginIsntCut) {
    with_bus([&] {
        for (const chip::SensorChip* const kind : all_chips) {
            if (kind == &chip::imx257) continue; // it exposes by itself
            attach(*kind);
            stream(0);
            const unsigned frame = sensor->TotalVGet(),
                           longest = frame - sensor->IntegrationMarginGet(frame);
            // Sets an exposure of so many lines and returns what the register then holds. Each
            // call writes and reads for itself, so the order in which the comparison evaluates the
            // two doesn't matter.
            const auto written = [&](unsigned lines) {
                sensor->ExposureWithTotalVUpdate(frame, lines * sensor->TotalHGet() +
                                                            sensor->FineIntegrationGet(0));
                const chip::Place place = kind->layout.exposure.lines;
                return reg(place.address, place.bytes);
            };
            // Were the driver to cut earlier than its margin says, both requests would end at the
            // same value. The distance of 4 is needed because some modes only change in steps of
            // several lines.
            EXPECT_LT(written(longest - 4), written(longest)) << kind->name;
        }
    });
}

/// Exposure control takes a frame's length for the time that there is to expose.
TEST_F(SensorStreaming, EachOfTwoExposuresHasTheLengthThatIsToldOfAFrame) {
    with_bus([&] {
        for (const chip::SensorChip* const kind : {&chip::imx303, &chip::imx313}) {
            attach(*kind);
            stream(7);
            // Some lines more than the mode's own frame, so that the new length has to be written
            // as well.
            const unsigned lines = sensor->TotalVGet() + 300;
            EXPECT_EQ(sensor->ExposureWithTotalVUpdate(lines, 0x7FFFFFFF), 0);
            const chip::Place place = kind->layout.exposure.lines;
            // The longest exposure is measured against the length as it was told, less 14 lines.
            // The register 0x0156 holds twice that length, since it has to cover both exposures.
            EXPECT_EQ(reg(place.address, place.bytes), lines - 14) << kind->name;
            EXPECT_EQ(reg(0x0156, 2), 2 * lines) << kind->name;
        }
    });
}

/// The frame length has more than 16 bits, and so has the exposure's limit.
TEST_F(SensorStreaming, LongExposuresKeepTheirLines) {
    with_bus([&] {
        attach(chip::imx405);
        stream(0);
        EXPECT_EQ(sensor->FrameRateSet(256), 256);
        const unsigned lines = sensor->TotalVGet();
        EXPECT_EQ(sensor->ExposureWithTotalVUpdate(lines, 918'000'000), 0); // 900 ms
        // 918'000'000 clocks over 4712 per line. Cut to 16 bits this would be 63'748 lines, less
        // than a third of the exposure.
        EXPECT_EQ(reg(0x014D, 3), 194'820u);
        // This chip takes even frame lengths only.
        EXPECT_EQ(reg(0x0155, 3), lines & ~1u);
    });
}

// The driver looks for the highest code whose gain doesn't exceed the one asked for, and returns
// that gain through its argument, so that the caller can make up the rest digitally.
TEST_F(SensorStreaming, GainsAreRoundedDownToTheirCodes) {
    constexpr struct {
        // Gains are in 1/256 and follow 65536 / (256 - code). Asked for 1030, code 192 gives 65536
        // / 64 = 1024. Requests below 256 get code 0, and those above 2048 stay at code 224.
        unsigned short asked, code, given;
    } cases[] = {{1, 0, 256},    {255, 0, 256},     {256, 0, 256},     {257, 1, 257},
                 {300, 38, 300}, {1030, 192, 1024}, {2048, 224, 2048}, {65535, 224, 2048}};
    with_bus([&] {
        attach(chip::imx343);
        for (const auto& it : cases) {
            unsigned short gain = it.asked;
            EXPECT_EQ(sensor->SensorAnalogGainQuery(gain), it.code);
            EXPECT_EQ(gain, it.given);
        }
        attach(chip::ov7739);
        constexpr struct {
            unsigned short asked, code, given;
        } table[] = {{256, 0, 256}, {505, 14, 493}, {1041, 48, 1041}, {4092, 127, 4092}};
        for (const auto& it : table) {
            unsigned short gain = it.asked;
            EXPECT_EQ(sensor->SensorAnalogGainQuery(gain), it.code);
            EXPECT_EQ(gain, it.given);
        }
        attach(chip::imx343);
        sensor->DigitalGainUpdate(4096);
        sensor->AnalogGainUpdate(300);
        EXPECT_EQ(reg(0x014B), 255u);
        const std::size_t transfers = board.bus(bus_number).transfers();
        sensor->AnalogGainUpdate(300);
        // Called for its sleep alone: a burst that the repeated gain had queued would be counted
        // by now.
        reg(0x0149);
        EXPECT_EQ(board.bus(bus_number).transfers(), transfers);
    });
}

// Covers drivers that set the second exposure on its own, and the IMX303, which derives it from
// the first.
TEST_F(SensorStreaming, TheSecondExposure) {
    with_bus([&] {
        attach(chip::imx353);
        stream(9);
        // Frame length, lines by which the second exposure's readout lags, then both exposures in
        // clocks. At 4128 clocks a line they are 2000 and 250 lines.
        EXPECT_EQ(sensor->ExposureWithTotalVUpdate(6396, 3136, 2000 * 4128, 250 * 4128), 0);
        EXPECT_EQ(sensor->AnalogGainUpdate(512, 1024), 0);
        next_frame();
        next_frame();
        // The third frame after the update, when exposure and gain have both arrived.
        const chip::SensorFrame frame = next_frame();
        ASSERT_TRUE(frame.second);
        // Both exposures arrive in one frame, 2 * 3024 rows.
        EXPECT_EQ(frame.rows(), 6048u);
        EXPECT_EQ(frame.second->lines, 250u);
        EXPECT_EQ(frame.second->analog_gain, 4.0);
        sensor->UpdateQuietTime();
        // The quiet time is tied to the lag of the second readout: its start lies 128 lines before
        // 3136, and its end is the last row, 3023, moved by 3136 + 121.
        EXPECT_EQ(reg(0x0371, 3), 3023u + 3136 + 121);
        EXPECT_EQ(reg(0x0375, 3), 3136u - 128);
        // While it is off, a frame length alone leaves it where it was.
        sensor->SifrSkipRatioSet(0);
        EXPECT_EQ(sensor->TotalVSizeSet(6500, 0), 0);
        sensor->SifrSkipRatioSet(1);
        sensor->UpdateQuietTime();
        EXPECT_EQ(reg(0x0375, 3), 3136u - 128);
        EXPECT_EQ(sensor->TotalVSizeSet(12792, 6384), 0);
        sensor->UpdateQuietTime();
        EXPECT_EQ(reg(0x0375, 3), 6384u - 128);
        sensor->UpdateHdrWB(4096, 8192);
        EXPECT_EQ(reg(0x01E0, 2), 1023u);
        EXPECT_EQ(reg(0x01E6, 2), 520u);

        attach(chip::imx414);
        // From a ratio of 4 (1024 / 256) back to 1, so that a ratio left over from the previous
        // mode would be noticed.
        for (const auto& [mode, ratio] : {std::pair(4, 1024), {0, 256}}) {
            sensor->ConfigSet(static_cast<unsigned long>(mode));
            EXPECT_EQ(sensor->SIFRRatioGet(), ratio);
        }

        // The IMX303's follows from the first, by a ratio of 8.
        attach(chip::imx303);
        sensor->ConfigSet(4);
        sensor->ExposureUpdate(1000 * 7104);
        // 1000 lines / 8 = 125.
        EXPECT_EQ(reg(0x0196, 2), 125u);
        EXPECT_EQ(sensor->SIFRRatioGet(), 2048);
        sensor->ExposureUpdate(3600 * 7104);
        // 3600 / 8 would be 450; the second exposure has a limit of its own and stops at 408.
        EXPECT_EQ(reg(0x0196, 2), 408u);
        EXPECT_EQ(sensor->NonImageDataMaxSizeGet(4), 254016u);

        sensor->ConfigSet(7);
        sensor->ExposureWithTotalVUpdate(3000, 0);
        EXPECT_EQ(reg(0x0156, 2), 6384u);
        EXPECT_EQ(sensor->TotalVGet(), 3000u);
        sensor->TotalVSizeSet(7000);
        EXPECT_EQ(reg(0x0156, 2), 7000u);
    });
}

TEST_F(SensorStreaming, AFollowerSendsNothingWithoutItsLeadersPulses) {
    constexpr unsigned follows = 2;
    with_bus([&] {
        for (const auto* kind : {&chip::imx303, &chip::imx343, &chip::imx353, &chip::imx403,
                                 &chip::imx405, &chip::imx414, &chip::imx505}) {
            SCOPED_TRACE(kind->name);
            attach(*kind);
            // Comes before ConfigSet() and the start, so that the chip is a follower from its
            // first frame on.
            sensor->SyncModeSet(follows);
            sensor->ConfigSet(0);
            sensor->FullLinkTraining();
            sensor->StreamingStart(sensor->TotalVGet(), 4'000'000, 256);
            pellum::port::sleep(150);
            // Both checks are needed: without this one, a start that failed would also pass for a
            // follower that waits.
            EXPECT_TRUE(model->is_streaming());
            EXPECT_EQ(model->frames(), 0u);
        }
    });
}

TEST_F(SensorStreaming, TheReadoutWindowShrinksAndComesBack) {
    with_bus([&] {
        attach(chip::imx343);
        stream(0);
        // The window's last row is included, so 502 to 2501 are 2000 rows. The chip begins at row
        // 500, a multiple of 4.
        sensor->ReadOutSizeSet(true, 0, 0, 502, 2501, false);
        EXPECT_EQ(next_frame().y, 500u);
        EXPECT_EQ(model->frame().height, 2000u);
        // A whole frame would give 3024 + 97 = 3121. The window reads 2004 rows, and half of the
        // missing 1020 comes off: 3121 - 510 = 2611.
        EXPECT_EQ(reg(0x0369, 3), 3024u + 97 - (3024 - 2004) / 2);
        sensor->ReadOutSizeSet(false, 0, 0, 0, 1, false);
        EXPECT_EQ(next_frame().height, 3024u);

        // A video mode reads some rows more than it sends.
        stream(4);
        const unsigned row = model->frame().y;
        sensor->ReadOutSizeSet(true, 0, 0, 324, 331, false);
        EXPECT_EQ(next_frame().height, 8u);
        // Restoring must bring back the mode's own first row, which includes the extra ones, and
        // not a value worked out from the small window.
        sensor->ReadOutSizeSet(false, 0, 0, 0, 1, false);
        EXPECT_EQ(next_frame().y, row);

        // A binned mode keeps all its rows.
        sensor->ConfigSet(8);
        sensor->ReadOutSizeSet(true, 0, 0, 500, 999, false);
        sensor->ReadOutSizeSet(false, 0, 0, 0, 1, false);
        EXPECT_EQ(reg(0x0160, 4), 3023u);
        EXPECT_EQ(reg(0x017A, 2), 1512u);

        attach(chip::imx356);
        sensor->ConfigSet(7);
        sensor->ReadOutSizeSet(true, 0, 0, 340, 2690, true);
        // The rows read are widened to multiples of 16: 340 goes down to 336, and the end goes up
        // to 2703. What is sent keeps the exact size, 2690 - 340 + 1 = 2351.
        EXPECT_EQ(reg(0x0164, 4), 336u << 16 | 2703);
        EXPECT_EQ(reg(0x017A, 2), 2351u);
    });
}

TEST_F(SensorStreaming, TheQuietTimeFollowsModeAndWindow) {
    constexpr struct {
        unsigned mode, whole, cut; ///< `cut` ends at row 2003
    } cases[] = {{0, 3096, 2076}, {3, 1320, 0}, {4, 1320, 972}, {5, 2520, 1820}, {6, 3112, 2092}};
    with_bus([&] {
        attach(chip::imx353);
        sensor->PixFreqConfigSet(1); // the other clock's modes 6 and 7 are twice as high
        for (const auto& it : cases) {
            SCOPED_TRACE(it.mode);
            sensor->ConfigSet(it.mode);
            sensor->UpdateQuietTime();
            EXPECT_EQ(reg(0x0369, 3), it.whole);
            EXPECT_EQ(reg(0x0371, 3), 4u); // there is no second exposure
            if (it.cut == 0) continue;     // a binned mode keeps its window
            sensor->ReadOutSizeSet(true, 0, 0, 400, 2003, false);
            sensor->UpdateQuietTime();
            EXPECT_EQ(reg(0x0369, 3), it.cut);
            // The whole window must return the first value exactly, which shows that the cut was
            // not applied to an already shortened frame.
            sensor->ReadOutSizeSet(false, 0, 0, 0, 1, false);
            sensor->UpdateQuietTime();
            EXPECT_EQ(reg(0x0369, 3), it.whole);
        }
    });
}

TEST_F(SensorStreaming, QuietTimesThatAFullBusRefusesComeWithTheNextFrame) {
    const std::pair<const chip::SensorChip*, std::uint16_t> chips[] = {{&chip::imx353, 0x0369},
                                                                       {&chip::imx403, 0x03C5}};
    with_bus([&] {
        for (const auto& [kind, quiet_time] : chips) {
            attach(*kind);
            sensor->ConfigSet(0);
            // Comes after ConfigSet(), whose own writes must get through. The large burst then
            // keeps the queue busy for the next call.
            fill_bus();
            sensor->UpdateQuietTime();
            // Reading also waits until the burst is over. The second call therefore finds a free
            // bus and must send what was refused, although neither mode nor window has changed.
            EXPECT_EQ(reg(quiet_time, 3), 0u) << kind->name;
            sensor->UpdateQuietTime();
            EXPECT_GT(reg(quiet_time, 3), 3000u) << kind->name;
        }
    });
}

TEST_F(SensorStreaming, WhatASiliconLacksIsRefused) {
    with_bus([&] {
        // Revision 1 has the modes 0 to 8, so 9 is refused and the driver stays in mode 2.
        attach(chip::imx353, {.revision = 1});
        sensor->ConfigSet(2);
        EXPECT_NE(sensor->ConfigSet(9), 0);
        EXPECT_EQ(sensor->CurrentConfigGet(), 2);

        for (const auto* kind : {&chip::imx229, &chip::imx314}) {
            attach(*kind);
            sensor->ConfigSet(4);
            // Discards what the setup has logged, so that the message below can only come from
            // ContextSwitch().
            said();
            sensor->ContextSwitch(4);
            EXPECT_THAT(said(), HasSubstr("no second context"));
            EXPECT_EQ(sensor->CurrentConfigGet(), 4);
            EXPECT_EQ(sensor->ContextSensorConfigGet(4, eContextSwitchConfiguration{2})->index, 4u);
        }
    });
}

TEST_F(SensorStreaming, AModeBeyondTheTableStopsTheFirmware) {
    EXPECT_THAT(
        stop_with_bus([&] {
            attach(chip::imx343);
            // The IMX343 has modes 0 to 8. The check stops the firmware inside the call, so the
            // rig gives up the driver beforehand and doesn't destroy it halfway through a method.
            sensor.release()->ConfigSet(9);
        }),
        HasSubstr("number < sizeof(IMX343_ES2_198_Configs)/sizeof(IMX343_ES2_198_Configs[0])"));
}

// The module's memory, the silicon revision and the fab bits together select a register table. The
// log line names the table, and a write to one trim register shows whether the extra trims were
// loaded.
TEST_F(SensorStreaming, TheModuleChoosesItsTables) {
    offer.platform = 161; // whose modules may need trims of their own
    // Builds the identifying bytes: project at 1, version at 2, a two-byte code at 4 and the build
    // at 7.
    const auto module = [](int project, int version, int code, int build) {
        return NvmImage{1}.put(1, project).put(2, version).put(4, code, 2).put(7, build);
    };
    const struct {
        const chip::SensorChip& chip;
        chip::SensorModule module;
        // Need only be a part of the log, so some cases name just the beginning of the line.
        const char* line;
        // Whether a burst that starts at the trim register is expected. Two of the IMX353 cases
        // differ only in byte 0x20, and with it change both their table and this.
        bool patched;
    } cases[] = {
        {chip::imx343,
         {module(14, 0, 0x1234, 50), 1},
         "GA ES1 Sensor C1234 Config FW Ver: 0.9.9, Cfg#: 2",
         false},
        {chip::imx343, {module(25, 14, 0x2F00, 37)}, "GAE ES2 Sensor C2F00", true},
        {chip::imx343, {module(25, 15, 0x2F00, 45)}, "GAF ES2 Sensor", false},
        {chip::imx343, {module(23, 0, 0x3000, 40)}, "GB ES2 Sensor", false},
        {chip::imx353,
         {module(24, 0, 0x5000, 0), 2, 0xC0},
         "GCY 198 ES2 Sensor C5000 Config FW Ver: 3.4.2",
         true},
        {chip::imx353,
         {module(26, 0, 0x3000, 0)},
         "GDN ES2 Sensor C3000 Config FW Ver: 2.7.2",
         false},
        {chip::imx353,
         {module(26, 0, 0x2F00, 0), 2, 0xC0},
         "GDY ES2 Sensor C2F00 Config FW Ver: 3.2.2",
         true},
        {chip::imx353,
         {module(26, 15, 0x3000, 0).put(0x20, 3).put(0x3D, 1), 2, 0xC0},
         "GDY ES2 Sensor PSRR PRQ C3000 Config FW Ver: 3.2.0",
         true},
        {chip::imx353,
         {module(26, 15, 0x3000, 0).put(0x20, 2).put(0x3D, 1), 2, 0xC0},
         "GDY ES2 Sensor C3000 Config FW Ver: 2.7.2",
         false},
        {chip::imx356,
         {module(0, 2, 0, 0).put(50, 0xABCD, 2), 2, 0x80},
         "GCPO 198 Sensor CABCD Config FW Ver: 4.2.7",
         true},
        {chip::imx356, {{}, 2, 0x40}, "ERROR: 198 Unknown Sensor FAB ID: 0x1", false},
    };
    with_bus([&] {
        for (const auto& it : cases) {
            attach(it.chip, it.module);
            constexpr std::uint16_t trim = 0x4905;
            // Counted from here on, after attach(), so only the transfers of ConfigSet() matter.
            bool patched = false;
            board.bus(bus_number).listen([&](const chip::SmbusWire::Transfer& transfer) {
                // Two bytes are the register's address, high byte first; a transfer that has no
                // more than these writes no value.
                patched |= transfer.written.size() > 2 &&
                           (transfer.written[0] << 8 | transfer.written[1]) == trim;
            });
            sensor->ConfigSet(2);
            EXPECT_THAT(said(), HasSubstr(it.line));
            EXPECT_EQ(patched, it.patched) << it.line;
            // The listener refers to `patched`, which ends with this round, so it has to be
            // removed before the next module is attached.
            board.bus(bus_number).listen(nullptr);
        }
    });
}

} // namespace camera::test
