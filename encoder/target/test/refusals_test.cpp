// What the firmware refuses, and that it goes on afterwards.

#include "encoder/board.h"
#include "encoder/target/test/firmware.h"
#include "encoder/test/judge.h"

namespace {

constexpr std::uint32_t kInvalid = MIREL_STATUS_INVALID_PARAMETERS;

template <typename Command>
struct Damage {
    const char* name;
    void (*apply)(Command&);
    std::uint32_t status = kInvalid;
    RateControlMode mode = MIREL_RC_FIXQP;
};

// clang-format off
const Damage<sCMirelCmdAvcInit> kDamagedInits[] = {
    {"no width", [](auto& c) { c.video.ui32Width = 0; }},
    {"too many rows", [](auto& c) { c.sps.pic_height_in_map_units_minus1 = 511; }},
    {"no such mode", [](auto& c) { c.video.rc.ui32RCFlag = 3; }},
    {"fixed QP", [](auto& c) { c.video.rc.ui32InitialQpB = 52; }},
    {"references", [](auto& c) { c.sps.max_num_ref_frames = 17; }},
    {"no place for the second reconstruction", [](auto& c) { c.video.p_apsReconPictures[0][1][0] = 0; }},
    {"none at all, for IDR frames alone", [](auto& c) {
        c.video.rc.ui32IdrPeriod = 1;
        for (auto& picture : c.video.p_apsReconPictures[0]) picture[0] = 0; }, MIREL_STATUS_SUCCESS},
    {"half of the headers", [](auto& c) { c.pps.bFWCreatesHeader = 0; }},
    {"ten bits in the Main profile", [](auto& c) {
        c.sps.profile_idc = 77, c.sps.bit_depth_luma_minus8 = c.sps.bit_depth_chroma_minus8 = 2; }},
    {"slice groups", [](auto& c) { c.pps.num_slice_groups_minus1 = 1; }},
    {"no room for them", [](auto& c) { c.video.HeaderBufferSize = 8; },
     MIREL_STATUS_HEADER_BUFFER_TOO_SMALL},
    {"headers into the image", [](auto& c) { c.video.HeaderBufferAddr = 0x4000; }},
    {"flat areas at a fixed QP", [](auto& c) { c.video.rc.bFlatAreaLowQpEn = c.video.rc.bEnableQPMod = 1; }},
    {"flat areas", [](auto& c) { c.video.rc.bFlatAreaLowQpEn = c.video.rc.bEnableQPMod = 1; },
     MIREL_STATUS_SUCCESS, MIREL_RC_ON},
    {"static areas without modulation", [](auto& c) { c.video.rc.eStaticAreasLowQpSel = 1; }},
    {"static areas too wide", [](auto& c) {
        c.video.rc.eStaticAreasLowQpSel = c.video.rc.bEnableQPMod = 1;
        c.sps.pic_width_in_mbs_minus1 = 255; }},
    {"but not in pairs, nor without a base rate", [](auto& c) {
        c.video.rc.eStaticAreasLowQpSel = c.video.rc.bEnableQPMod = c.video.rc.bLowerQP4MbEn = 1;
        c.video.rc.ui32AverageNonDroppableFrameRate = 0;
        c.sps.pic_width_in_mbs_minus1 = 255; }, MIREL_STATUS_SUCCESS},
};

/// Each is done to a P frame of two runs.
const Damage<sCMirelCmdAvcEncode> kDamagedFrames[] = {
    {"buffer index", [](auto& c) { c.picture.sOutput.index = 5; }},
    {"no header", [](auto& c) { c.picture.sOutput.CodedDataHeader = 0; }},
    {"odd header", [](auto& c) { ++c.picture.sOutput.CodedDataHeader; }},
    {"frame type", [](auto& c) { c.picture.sFrameInfo.frameType = 7; }},
    {"a pass that it lacks", [](auto& c) { c.picture.passSelector = PASS_SECOND; }},
    {"QP", [](auto& c) { c.slice.slice_qp_delta = 26; }, kInvalid, MIREL_RC_OFF},
    {"slice type", [](auto& c) { c.slice.slice_type = 3; }, kInvalid, MIREL_RC_OFF},
    {"five references", [](auto& c) { c.slice.num_ref_idx_l0_active_minus1 = 4; }, kInvalid, MIREL_RC_OFF},
    {"a strange reference", [](auto& c) { c.picture.l0.lumaMsb[0] += 512; }, kInvalid, MIREL_RC_OFF},
    {"slices", [](auto& c) { c.slice.macroblocksPerSlice = 1; }, kInvalid, MIREL_RC_OFF},
    {"deblocking", [](auto& c) { c.slice.disable_deblocking_filter_idc = 3; },
     MIREL_STATUS_TRANSCODE_ERROR},
    // The first run fails; the second begins beyond the address and succeeds.
    {"output from address 0", [](auto& c) { c.picture.sOutput.Coded = 0; }, MIREL_STATUS_TRANSCODE_ERROR},
};
// clang-format on

TEST_F(EncoderFirmware, DamagedInitsAreRefusedAndLeaveNoSession) {
    for (const auto& damage : kDamagedInits) {
        SCOPED_TRACE(damage.name);
        chip::SessionSettings settings = small();
        settings.rate_control = damage.mode;
        settings.adjust_init = [&](uCMirelCmd& init) { damage.apply(init.avcInit); };
        Recording recording(system, settings);
        ASSERT_EQ(recording.configure(), MIREL_STATUS_SUCCESS);
        EXPECT_EQ(recording.initialise(), damage.status);
        if (damage.status == MIREL_STATUS_SUCCESS) continue;
        ASSERT_TRUE(recording.encodeNext() && recording.finish());
        EXPECT_EQ(recording.frames().at(0).status, kInvalid);
    }
}

class EncoderRefuses : public EncoderFirmware, public testing::WithParamInterface<bool> {};

TEST_P(EncoderRefuses, ADamagedFrameAndGoesOnWithTheNext) {
    for (const auto& damage : kDamagedFrames) {
        SCOPED_TRACE(damage.name);
        Recording recording(system, {.width = 272,
                                     .height = 256,
                                     .rate_control = damage.mode,
                                     .search = GetParam(),
                                     .context_rows = 8,
                                     .adjust_encode = [&](uCMirelCmd& it) {
                                         if (it.avcEncode.picture.sFrameInfo.frameNumber == 1)
                                             damage.apply(it.avcEncode);
                                     }});
        recording.clip = [](unsigned) { return chip::VideoPicture(272, 256); };
        ASSERT_TRUE(recording.record(3));
        std::vector<std::uint32_t> answers;
        for (const auto& frame : recording.frames())
            answers.push_back(frame.status);
        // The third frame may refer to a second one that was coded in vain.
        const std::uint32_t third =
            damage.status == MIREL_STATUS_TRANSCODE_ERROR ? kInvalid : MIREL_STATUS_SUCCESS;
        EXPECT_THAT(answers, testing::ElementsAre(MIREL_STATUS_SUCCESS, damage.status, third));
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

INSTANTIATE_TEST_SUITE_P(WithAndWithoutSearch, EncoderRefuses, testing::Bool());

TEST_F(EncoderFirmware, AStreamWhoseFirstFrameIsRefusedBeginsWithTheNext) {
    for (const MIREL_VIDEO_CODEC_TYPE codec : {MIREL_CODEC_AVC, MIREL_CODEC_HEVC}) {
        chip::SessionSettings settings = small();
        settings.codec = codec;
        settings.adjust_encode = [](uCMirelCmd& it) {
            MIREL_PICMGMT_PARAMS& picture = chip::picture_of(it);
            if (picture.sFrameInfo.frameNumber == 0) picture.sOutput.index = 5;
        };
        Recording recording(system, settings);
        ASSERT_TRUE(recording.record(1) && recording.encodeNext(2) && recording.finish());
        std::vector<std::uint32_t> answers;
        for (const auto& frame : recording.frames())
            answers.push_back(frame.status);
        EXPECT_THAT(answers,
                    testing::ElementsAre(kInvalid, MIREL_STATUS_SUCCESS, MIREL_STATUS_SUCCESS));
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

void expectAllButOne(Recording& recording, judge::Codec codec, unsigned lost,
                     std::uint32_t status) {
    judge::Bytes expected;
    for (const auto& frame : recording.frames()) {
        EXPECT_EQ(frame.status, frame.number == lost ? status : MIREL_STATUS_SUCCESS);
        if (frame.number == lost) continue;
        const auto& samples = recording.reconstructions[frame.number].samples;
        expected.insert(expected.end(), samples.begin(), samples.end());
    }
    EXPECT_TRUE(judge::samples(codec, recording.stream()) == expected);
}

/// Frame 4 would have been an IDR frame.
TEST_F(EncoderFirmware, ADecoderDoesNotMissARefusedFrame) {
    for (const unsigned refused : {2, 4}) {
        SCOPED_TRACE(refused);
        chip::SessionSettings settings = small();
        settings.idr_period = 4;
        settings.adjust_encode = [=](uCMirelCmd& it) {
            if (it.avcEncode.picture.sFrameInfo.frameNumber == refused)
                it.avcEncode.slice.pic_parameter_set_id = ~0u; // has no code
        };
        Recording recording(system, settings);
        ASSERT_TRUE(recording.record(7));
        expectAllButOne(recording, judge::Codec::H264, refused, kInvalid);
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

/// One frame finds too little room. It was coded all the same, so others may refer to it.
chip::SessionSettings losing(unsigned lost, chip::SessionSettings settings,
                             bool onlyLookAhead = false) {
    settings.adjust_encode = [=](uCMirelCmd& it) {
        MIREL_PICMGMT_PARAMS& picture = chip::picture_of(it);
        picture.sOutput.bSizeGiven = picture.sFrameInfo.frameNumber == lost &&
                                     (picture.passSelector == PASS_LOOK_AHEAD || !onlyLookAhead);
        picture.sOutput.size = 8;
    };
    return settings;
}

TEST_F(EncoderFirmware, ADecoderDoesNotMissAFrameThatFoundTooLittleRoom) {
    constexpr unsigned lost = 3;
    for (const MIREL_VIDEO_CODEC_TYPE codec : {MIREL_CODEC_AVC, MIREL_CODEC_HEVC}) {
        chip::SessionSettings settings = small();
        settings.codec = codec;
        Recording recording(system, losing(lost, settings));
        ASSERT_TRUE(recording.record(lost + 1) && recording.encodeNext(3) && recording.finish());
        expectAllButOne(recording,
                        codec == MIREL_CODEC_AVC ? judge::Codec::H264 : judge::Codec::H265, lost,
                        MIREL_STATUS_OUTPUT_BUFFER_TOO_SMALL);
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

/// Those on their way have their types already. Later ones begin with an IDR frame.
TEST_F(EncoderFirmware, FramesBehindALostOneAreRightOrRefused) {
    for (const MIREL_VIDEO_CODEC_TYPE codec : {MIREL_CODEC_AVC, MIREL_CODEC_HEVC})
        for (const auto& [b_frames, look_ahead, low_delay] :
             {std::tuple{0u, 0u, 0u}, {2, 0, 0}, {0, 2, 0}, {2, 4, 0}, {0, 0, 1}}) {
            SCOPED_TRACE(testing::Message()
                         << codec << ", " << b_frames << ", " << look_ahead << ", " << low_delay);
            chip::SessionSettings settings = small();
            settings.codec = codec;
            settings.b_frames = b_frames;
            settings.look_ahead = look_ahead;
            // B frames then refer to B frames.
            settings.adjust_init = [&](uCMirelCmd& it) { chip::video_of(it).LowDelay = low_delay; };
            Recording recording(system, losing(3, settings));
            ASSERT_TRUE(recording.record(12));
            judge::Bytes expected;
            for (const auto& [number, picture] : recording.reconstructions) {
                const auto frame =
                    std::ranges::find(recording.frames(), number, &Recording::Frame::number);
                if (frame->status == MIREL_STATUS_SUCCESS)
                    expected.insert(expected.end(), picture.samples.begin(), picture.samples.end());
            }
            EXPECT_TRUE(
                judge::samples(codec == MIREL_CODEC_AVC ? judge::Codec::H264 : judge::Codec::H265,
                               recording.stream()) == expected);
            EXPECT_EQ(recording.frames().back().status, MIREL_STATUS_SUCCESS);
            ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
        }
}

TEST_F(EncoderFirmware, NothingIsLostWithAFrameOfALookAheadPass) {
    chip::SessionSettings settings = small();
    settings.look_ahead = 2;
    Recording recording(system, losing(3, settings, true));
    ASSERT_TRUE(recording.record(8));
    recording.expectRight();
}

TEST_F(EncoderFirmware, ASecondRunWritesNoMoreThanTheFirstHasLeft) {
    chip::SessionSettings settings = {.width = 32, .height = 256, .context_rows = 8};
    Recording measured(system, settings);
    ASSERT_TRUE(measured.record(1) && measured.stop());
    const std::uint32_t size = measured.frames()[0].slices.at(0) + 80;

    std::span<std::byte> beyond;
    settings.adjust_encode = [&](uCMirelCmd& it) {
        PICMGMT_OUTPUT& output = it.avcEncode.picture.sOutput;
        output.bSizeGiven = 1;
        output.size = size;
        beyond = machine.memory(output.Coded + size, size);
    };
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(1));
    EXPECT_EQ(recording.frames()[0].status, MIREL_STATUS_OUTPUT_BUFFER_TOO_SMALL);
    EXPECT_EQ(std::ranges::count(beyond, std::byte{0}), size);
}

TEST_F(EncoderFirmware, CommandsOutOfPlaceAreAnswered) {
    const auto command = std::make_unique<uCMirelCmd>();
    const auto answerTo = [&](MirelCommandId id, std::uint32_t client,
                              std::size_t size = sizeof(uCMirelCmd)) {
        command->header = bare(id, client);
        const auto bytes = std::as_writable_bytes(std::span(command->bytes)).first(size);
        return host.wait_for(host.send_tagged(bytes)).value().error;
    };
    EXPECT_EQ(ask(bare(CMIREL_CMD_START, 1, 2)), MIREL_STATUS_NOT_QUEUED); // no such codec
    for (const auto id :
         {CMIREL_CMD_AVC_INIT, CMIREL_CMD_HEVC_INIT, CMIREL_CMD_AVC_ENCODE, CMIREL_CMD_HEVC_ENCODE,
          CMIREL_CMD_FLUSH, CMIREL_CMD_STOP, CMIREL_CMD_COMPLETE})
        EXPECT_EQ(answerTo(id, 1), MIREL_STATUS_NOT_REGISTERED) << id;

    // START alone is enough for a session.
    chip::SessionSettings settings = small();
    settings.b_frames = 3;
    settings.adjust_encode = [&](uCMirelCmd& it) { command->avcEncode = it.avcEncode; };
    Recording recording(system, settings);
    ASSERT_EQ(answerTo(CMIREL_CMD_START, 1), MIREL_STATUS_SUCCESS);
    EXPECT_EQ(answerTo(CMIREL_CMD_AVC_ENCODE, 1), kInvalid); // before its INIT
    ASSERT_EQ(recording.initialise(), MIREL_STATUS_SUCCESS);
    ASSERT_TRUE(recording.encodeNext() && recording.finish());
    recording.expectRight();

    EXPECT_EQ(answerTo(CMIREL_CMD_HEVC_INIT, 1), kInvalid);
    EXPECT_EQ(answerTo(CMIREL_CMD_HEVC_ENCODE, 1), kInvalid);
    for (const auto& [id, size] : {std::pair{CMIREL_CMD_CONFIG, 41ul},
                                   {CMIREL_CMD_AVC_INIT, sizeof(sCMirelCmdAvcInit) - 1},
                                   {CMIREL_CMD_AVC_ENCODE, sizeof(sCMirelCmdAvcEncode) - 1},
                                   {CMIREL_CMD_COMPLETE, 31}})
        EXPECT_EQ(answerTo(id, 1, size), kInvalid) << id;
    EXPECT_EQ(ask(sCMirelCmdComplete{bare(CMIREL_CMD_COMPLETE, 1), 0, 2}), kInvalid);

    // Five B frames wait and hold all buffers, eight COMPLETEs wait for them.
    sCMirelCmdAvcEncode frame = command->avcEncode;
    frame.header = bare(CMIREL_CMD_AVC_ENCODE, 1);
    frame.picture.sFrameInfo.frameType = FRAME_TYPE_B;
    for (frame.picture.sFrameInfo.frameNumber = 1; frame.picture.sFrameInfo.frameNumber <= 5;
         ++frame.picture.sFrameInfo.frameNumber)
        host.send(frame);
    EXPECT_EQ(ask(frame), MIREL_STATUS_NOT_QUEUED);
    sCMirelCmdComplete complete = {bare(CMIREL_CMD_COMPLETE, 1), 99, 0};
    for (int i = 0; i < 8; ++i)
        host.send(complete);
    EXPECT_EQ(ask(complete), MIREL_STATUS_NOT_QUEUED);
    EXPECT_EQ(recording.flush(), MIREL_STATUS_SUCCESS);
    expectEachAnsweredOnce(host.answers().back().tag);
}

TEST_F(EncoderFirmware, BothChannelsRingWhateverTheirCadences) {
    constexpr std::uint32_t both =
        1 << encoder_board::doorbell::commands | 1 << encoder_board::doorbell::notifications;
    sCMirelCmdConfig config = {};
    config.header = bare(CMIREL_CMD_CONFIG, 1);
    for (const auto& cadences : {std::pair{500u, 0u}, {500, 700}, {300, 0}, {0, 700}, {0, 0}}) {
        std::tie(config.doorbellCadence, config.doorbellCadenceT2H) = cadences;
        ASSERT_EQ(ask(config), MIREL_STATUS_SUCCESS);
        const std::uint32_t tag = host.send(config);
        std::uint32_t rung = 0;
        EXPECT_TRUE(machine.run_until(24'000,
                                      [&] {
                                          rung |= system.board.wrapper().doorbells().take();
                                          return (rung & both) == both;
                                      }))
            << cadences.first << " " << cadences.second;
        ASSERT_TRUE(host.wait_for(tag));
    }
}

TEST_F(EncoderFirmware, ASilentHostHears501DoorbellsInTwoAndAHalfSeconds) {
    constexpr std::uint64_t millisecond = 24'000;
    chip::Doorbells& doorbells = system.board.wrapper().doorbells();
    sCMirelCmdHeader start = bare(CMIREL_CMD_START, 1);
    ASSERT_EQ(ask(start), MIREL_STATUS_SUCCESS);
    host.send(start);

    std::vector<std::uint64_t> heard;
    machine.run_until(3000 * millisecond, [&] {
        if (doorbells.take() >> encoder_board::doorbell::notifications & 1)
            heard.push_back(machine.now());
        return false;
    });
    ASSERT_EQ(heard.size(), 501u);
    EXPECT_NEAR(double(heard.back() - heard.front()) / millisecond, 2500, 25);
    // It still finds the notification when it wakes, and is served on.
    EXPECT_EQ(ask(bare(CMIREL_CMD_STOP, 1)), MIREL_STATUS_SUCCESS);
    expectEachAnsweredOnce(3);
}

} // namespace
