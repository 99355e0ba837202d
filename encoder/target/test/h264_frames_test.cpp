// What H.264 frames do beside their bytes: to the sub-processors, to rate control, to the host.

#include "encoder/avc/mcpu_blocks.h"
#include "encoder/target/test/firmware.h"

namespace {

/// The left third stands still, the rest is noise.
chip::VideoPicture partlyStill(unsigned number) {
    chip::VideoPicture picture(96, 48);
    std::mt19937 random(number);
    std::ranges::fill(picture.samples, 128);
    for (unsigned y = 0; y < 48; ++y)
        for (std::uint8_t& sample : picture.line(0, y).subspan(32))
            sample = static_cast<std::uint8_t>(random());
    return picture;
}

TEST_F(EncoderFirmware, StillMacroblocksAreLoweredOnceAPeriod) {
    using avc_block::MotionEst;
    const auto word = [&](std::size_t offset) {
        return system.board.hardware().peek(avc_block::at(encoder_reg::mcpu::motionEst, offset));
    };
    // By frame: the lowering, or "-". The model never finds a residual in a lowered macroblock.
    const struct {
        std::uint32_t selector;
        const char* expected;
        unsigned look_ahead = 0;
    } cases[] = {{1, "---0--4--8"}, {2, "----0---4-"}, {1, "---0--4--8", 1}};
    for (const auto& [selector, expected, look_ahead] : cases) {
        Recording recording(system,
                            {.width = 96,
                             .height = 48,
                             .look_ahead = look_ahead,
                             .deblocking = false, // it changes still macroblocks beside moving ones
                             .adjust_init = [mode = selector](uCMirelCmd& init) {
                                 chip::video_of(init).rc.bEnableQPMod = 1;
                                 chip::video_of(init).rc.eStaticAreasLowQpSel = mode;
                             }});
        recording.clip = partlyStill;
        ASSERT_TRUE(recording.open());
        std::string lowerings;
        while (lowerings.size() < 10) {
            ASSERT_TRUE(recording.encodeNext() && recording.finish());
            const bool isLowered = word(offsetof(MotionEst, staticAreas.mode));
            lowerings +=
                isLowered ? '0' + word(offsetof(MotionEst, staticAreas.LowerDeltaQP)) : '-';
            // The top row's third macroblock has two still neighbours of five, the middle one's
            // three of eight.
            if (!isLowered) continue;
            EXPECT_EQ(word(sizeof(MotionEst)), 0b111u);
            EXPECT_EQ(word(sizeof(MotionEst) + 4), 0b011u);
        }
        EXPECT_EQ(lowerings, expected);
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

TEST_F(EncoderFirmware, RateControlCountsAFrameOfTwoRunsAsOneOfTwoSlices) {
    for (const bool estimates : {false, true}) {
        chip::SessionSettings settings = {.width = 32,
                                          .height = 256,
                                          .rate_control = MIREL_RC_ON,
                                          .bitrate = 60'000,
                                          .slices = 2,
                                          .adjust_init = [=](uCMirelCmd& init) {
                                              chip::video_of(init).rc.bUseCAVLCBits = estimates;
                                          }};
        const std::vector<std::uint8_t> inOneRun = alone(settings, 20);
        settings.context_rows = 8;
        EXPECT_TRUE(alone(settings, 20) == inOneRun) << estimates;
    }
}

TEST_F(EncoderFirmware, TheHostIsToldOfZeroWordsForTooManyBins) {
    constexpr std::uint32_t macroblocks = 9, excess = 96;
    chip::EncoderHardware& hardware = system.board.hardware();
    // When the firmware takes the interrupt of the transcode stage's end.
    hardware.watch([&](std::uint32_t address, std::uint32_t value) {
        namespace reg = encoder_reg;
        if (address != reg::common::interruptStatus || value != reg::common::done::avcTranscode)
            return;
        const std::uint32_t limit =
            hardware.peek(reg::avc_transcode::bytes) * 32 / 3 + macroblocks * 96;
        hardware.write(reg::avc_transcode::bins, 4, limit + excess);
    });
    Recording recording(system, small());
    ASSERT_TRUE(recording.record(1));
    const auto& frame = recording.frames().at(0);
    EXPECT_EQ(frame.bytes, frame.slices.at(0) + 3 * 4);
    recording.expectRight();
}

} // namespace
