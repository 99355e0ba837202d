// H.265 sessions: how their rows are joined and cut, what rate control and weights make of them,
// and what the firmware refuses.

#include "arch/round_up.h"
#include "encoder/registers.h"
#include "encoder/target/test/firmware.h"
#include "encoder/test/judge.h"

#include <random>

namespace {

using chip::SessionSettings;
using chip::video_of;
using testing::Each;
using testing::ElementsAre;

constexpr std::uint32_t kSuccess = MIREL_STATUS_SUCCESS, kInvalid = MIREL_STATUS_INVALID_PARAMETERS;

// The settings come by value, so a test can pass a braced list that names just the fields it cares
// about. A codec set in that list is overwritten.
SessionSettings hevc(SessionSettings settings) {
    settings.codec = MIREL_CODEC_HEVC;
    return settings;
}

// Hands the joining of rows to the task. It is a plain function because the tests below choose
// between it and nullptr when they fill adjust_init.
void stitchByTask(uCMirelCmd& init) { video_of(init).PipeFlags.concurrentStitching = 1; }

// Tests here work in two ways: they compare whole streams that alone returns for different
// settings, or they keep a Recording and look at the status, type and size of its frames. What
// goes on beneath is seen through the counters and register writes of the simulated hardware.
class HevcSessions : public EncoderFirmware {
  protected:
    // Keeps the order of recording.frames(), so an ElementsAre on the result checks the number of
    // frames as well as each status.
    static std::vector<std::uint32_t> answersOf(const Recording& recording) {
        std::vector<std::uint32_t> answers;
        for (const auto& frame : recording.frames())
            answers.push_back(frame.status);
        return answers;
    }

    // One board serves all the sessions of a test, so counters such as pio_dma().transfers() run
    // on from one session to the next. Tests take differences or reset their own counts.
    chip::EncoderHardware& hardware = system.board.hardware();
};

// --- stitching ---

TEST_F(HevcSessions, EveryWayOfStitchingGivesTheSameBytes) {
    constexpr unsigned pictures = 4, rows = 23;
    // A row here is 32 lines, while context_rows counts rows of 16 lines: 16 of those make a run
    // of at most eight rows. With 23 rows the runs can't all be equally long.
    SessionSettings settings =
        hevc({.width = 64, .height = 32 * rows, .slices = 2, .context_rows = 16});
    // The capture makes expected once, from the settings as they are here. The body sees settings
    // by reference, so each later call codes with whatever has been changed since, compares with
    // those first bytes and returns only the transfers of its own session.
    const auto transfersOf = [&, expected = alone(settings, pictures)] {
        const unsigned before = hardware.pio_dma().transfers();
        EXPECT_TRUE(alone(settings, pictures) == expected);
        return hardware.pio_dma().transfers() - before;
    };
    EXPECT_EQ(transfersOf(), pictures * rows);
    settings.no_mcpu_mode = true;
    // In this mode the rows are joined without the DMA, yet the bytes inside transfersOf must
    // still agree.
    EXPECT_EQ(transfersOf(), 0u);
    settings.no_mcpu_mode = false;
    settings.adjust_init = stitchByTask;
    EXPECT_EQ(transfersOf(), pictures * rows);

    // The processor joins the run of eight rows that the task has given up.
    hardware.pio_dma().fail_after(rows + 3);
    // The 26 good transfers are the 23 rows of the first picture and three of the second. The
    // other five rows of that run of eight never go through the DMA, which leaves 92 - 5 = 87, and
    // the bytes are still the same.
    EXPECT_EQ(transfersOf(), pictures * rows - 5);
}

TEST_F(HevcSessions, ADmaErrorThatNobodyMakesGoodIsAnswered) {
    Recording recording(system, hevc({.width = 64, .height = 96}));
    // Three rows a frame make three transfers, so the fourth belongs to the second frame and the
    // failure falls there, not in the first. Unlike the test above, this one doesn't ask for
    // stitching by the task.
    hardware.pio_dma().fail_after(4);
    ASSERT_TRUE(recording.record(3));
    EXPECT_THAT(answersOf(recording), ElementsAre(kSuccess, MIREL_STATUS_TRANSCODE_ERROR, kInvalid))
        << "the third frame refers to the second";
}

TEST_F(HevcSessions, TheFastPathGivesTheSameBytesWithFewerWrites) {
    SessionSettings settings = hevc({.width = 96,
                                     .height = 64,
                                     .rate_control = MIREL_RC_ON,
                                     .bitrate = 200'000,
                                     .idr_period = 9,
                                     .references = 2});
    unsigned writes = 0;
    // The watcher stays in place for both sessions below and counts writes to every register,
    // including those that set a session up.
    hardware.watch([&](std::uint32_t, std::uint32_t) { ++writes; });
    const auto expected = alone(settings, 14);
    // Takes the count of the first session and starts again from zero for the second, so that the
    // two can be compared.
    const unsigned usual = std::exchange(writes, 0);
    settings.adjust_encode = [](uCMirelCmd& it) { it.hevcEncode.picture.bAllowPipe4PFrame = 1; };
    EXPECT_TRUE(alone(settings, 14) == expected);
    EXPECT_LT(writes, usual - 8 * 1000) << usual;
}

TEST_F(HevcSessions, NineRowsInOneSliceHaveEightEntryPoints) {
    Recording recording(system, hevc({.width = 64}));
    ASSERT_TRUE(recording.record(1));
    // The first row starts right behind the slice header and needs no offset, so nine rows give 9
    // - 1 = 8. The slice is the last thing in a stream of one picture, hence back().
    EXPECT_EQ(judge::trace(judge::Codec::H265, recording.stream())
                  .back()
                  .value("num_entry_point_offsets"),
              8);
}

TEST_F(HevcSessions, WithContextRowsEachSliceIsARunAndIsReported) {
    std::vector<std::uint32_t> startRows;
    // startRow is read at the very moment that the pipe starts, when it holds the first row of the
    // run that begins. Writes to pipeStart without the run bit start nothing and are passed over.
    hardware.watch([&](std::uint32_t address, std::uint32_t value) {
        if (address == encoder_reg::common::pipeStart &&
            encoder_reg::common::pipe_start::run.of(value))
            startRows.push_back(hardware.peek(encoder_reg::common::startRow));
    });
    Recording recording(system,
                        hevc({.width = 64, .height = 720, .adjust_init = [](uCMirelCmd& init) {
                                  video_of(init).bContextRows = 1;
                              }}));
    ASSERT_TRUE(recording.record(2));
    recording.expectRight();
    // These are rows of 16 lines: 720 lines make 45 of them, so the runs cover 20, 20 and 5 rows.
    // The sequence appears twice because two frames are recorded.
    EXPECT_THAT(startRows, ElementsAre(0, 20, 40, 0, 20, 40));
    for (const auto& frame : recording.frames()) {
        // Of the three slices the first two are reported by index; the last has no report of its
        // own, though its size is in frame.slices.
        EXPECT_THAT(frame.reported_slices, ElementsAre(0, 1));
        EXPECT_EQ(frame.slices.size(), 3u);
    }
}

// --- rate control and weights ---

class HevcRate : public HevcSessions, public testing::WithParamInterface<std::tuple<int, bool>> {};

// A fixed QP first shows what the clip costs, and that cost becomes the target, so the rate asked
// for is one that the content can really use. Rate control then has ten seconds to come within a
// tenth of it.
TEST_P(HevcRate, IsThatOfAFixedQpAfterTenSeconds) {
    const auto [qp, useCavlcBits] = GetParam();
    constexpr unsigned seconds = 10, steadySeconds = 2;
    // A frame has two runs, and must count once.
    SessionSettings settings =
        hevc({.width = 96, .height = 256, .qp = qp, .idr_period = 60, .context_rows = 8});
    const std::size_t steady = alone(settings, steadySeconds * settings.frame_rate).size();

    settings.rate_control = MIREL_RC_ON;
    // Bytes become bits per second: 50'000 bytes in the two seconds would ask for 8 * 50'000 / 2 =
    // 200'000.
    settings.bitrate = static_cast<std::uint32_t>(8 * steady / steadySeconds);
    settings.adjust_init = [use = useCavlcBits](uCMirelCmd& init) {
        video_of(init).rc.bUseCAVLCBits = use;
    };
    const double rate = 8.0 * alone(settings, seconds * settings.frame_rate).size() / seconds;
    // Put into the test report even when the test passes, so that a drift within the allowed tenth
    // can be seen.
    RecordProperty("share", std::to_string(rate / settings.bitrate));
    EXPECT_NEAR(rate / settings.bitrate, 1, 0.1) << settings.bitrate;
}

INSTANTIATE_TEST_SUITE_P(, HevcRate, testing::Combine(testing::Values(24, 36), testing::Bool()));

/// The parameter is the number of B frames.
class HevcDrops : public HevcSessions, public testing::WithParamInterface<unsigned> {
  protected:
    static constexpr unsigned width = 96, height = 64, bitrate = 60'000;

    /// A limit that a burst of noise would break.
    SessionSettings limited(bool usesFrameDrop, bool usesCavlcBits) const {
        // Search goes along with B frames, so the parameter 0 also covers a session without
        // search.
        return hevc({.width = width,
                     .height = height,
                     .rate_control = MIREL_RC_ON,
                     .bitrate = bitrate,
                     .b_frames = GetParam(),
                     .search = GetParam() != 0,
                     .adjust_init =
                         [=](uCMirelCmd& init) {
                             video_of(init).bDataRateLimit = 1;
                             video_of(init).rc.bUseFrameDrop = usesFrameDrop;
                             video_of(init).rc.bUseCAVLCBits = usesCavlcBits;
                         },
                     .adjust_encode =
                         [](uCMirelCmd& it) {
                             // 60'000 * 3 / 16 = 11'250 bytes, which is what the bitrate yields in
                             // one and a half seconds.
                             it.hevcEncode.picture.limitBytes[0] = bitrate * 3 / 16;
                             it.hevcEncode.picture.limitDuration[0] = 10'000;
                         }});
    }

    // Pictures 30 to 59 are noise, which prediction can't make smaller. The generator is seeded
    // with the picture's number, so every session gets the same noise, and streams from two
    // sessions may be compared byte for byte.
    static chip::VideoPicture burst(unsigned number) {
        chip::VideoPicture picture = chip::numbered_picture(width, height, number);
        std::mt19937 random(number);
        if (number >= 30 && number < 60)
            std::ranges::generate(picture.samples, [&] { return std::uint8_t(random()); });
        return picture;
    }
};

TEST_P(HevcDrops, FramesOfABurstOfNoiseButNeverSixInARow) {
    Recording recording(system, limited(true, false));
    recording.clip = burst;
    // The burst ends with picture 59, which leaves forty ordinary pictures for the rate to recover
    // in.
    ASSERT_TRUE(recording.record(100));

    // One character for each frame turns rules about neighbours into searches for substrings: six
    // dashes found anywhere mean a run of six or more, and the five x at the end show that
    // dropping has stopped.
    std::string types;
    for (const auto& frame : recording.frames())
        types += frame.type == FRAME_TYPE_DROPPED ? '-' : 'x';
    EXPECT_THAT(types, testing::HasSubstr("-"));
    EXPECT_THAT(types, testing::Not(testing::HasSubstr("------")));
    EXPECT_THAT(types, testing::EndsWith("xxxxx"));
    // The last of the B frames that have lost their reference becomes a P frame.
    const auto& frames = recording.frames();
    // A lower number right behind a drop marks a frame that is shown before the dropped one but
    // coded after it. If 33 is dropped and 32 is coded next, 32 has lost the picture it would have
    // referred to ahead of it, and must be a P frame.
    for (std::size_t i = 1; i < frames.size(); ++i)
        if (types[i - 1] == '-' && types[i] == 'x' && frames[i].number < frames[i - 1].number) {
            EXPECT_EQ(frames[i].type, FRAME_TYPE_P) << frames[i].number;
        }
    recording.expectRight(51);
}

/// The next frame refers to this one by the time that its bits are counted.
TEST_P(HevcDrops, NothingThatIsCountedAfterThePipe) {
    // Indexed by usesFrameDrop. Equal streams show that the flag has no effect once bUseCAVLCBits
    // is set: a single dropped frame would make them differ.
    std::vector<std::uint8_t> streams[2];
    for (const bool usesFrameDrop : {false, true}) {
        Recording recording(system, limited(usesFrameDrop, true));
        recording.clip = burst;
        // Seventy pictures take in the whole burst and ten pictures after it.
        ASSERT_TRUE(recording.record(70));
        streams[usesFrameDrop] = recording.stream();
        ASSERT_EQ(recording.stop(), kSuccess);
    }
    EXPECT_TRUE(streams[false] == streams[true])
        << streams[false].size() << " " << streams[true].size();
}

INSTANTIATE_TEST_SUITE_P(, HevcDrops, testing::Values(0, 1, 2));

TEST_F(HevcSessions, AFadeIsSmallerWithWeights) {
    for (const unsigned bFrames : {0, 1}) {
        std::size_t bytes[2];
        for (const bool isWeighted : {false, true}) {
            Recording recording(system, hevc({.width = 176,
                                              .height = 144,
                                              .b_frames = bFrames,
                                              .search = true,
                                              .weighted_prediction = isWeighted}));
            // Every picture is picture 0 with its luma scaled, so nothing moves and brightness is
            // all that changes, from 12/12 in the first to 4/12 in the ninth. The factor must stay
            // above zero, which nine pictures ensure. Chroma lies behind the first 176 * 144
            // samples and is left alone.
            recording.clip = [](unsigned number) {
                chip::VideoPicture picture = chip::numbered_picture(176, 144, 0);
                for (std::uint8_t& luma : std::span(picture.samples).first(176 * 144))
                    luma = static_cast<std::uint8_t>(luma * (12 - number) / 12);
                return picture;
            };
            ASSERT_TRUE(recording.record(9));
            recording.expectRight();
            // The first frame refers to nothing and gains nothing from weights, so its bytes are
            // taken out lest they hide the difference.
            bytes[isWeighted] = recording.stream().size() - recording.frames()[0].bytes;
            ASSERT_EQ(recording.stop(), kSuccess);
        }
        // Weights must save more than a quarter: where 8000 bytes are needed without them, fewer
        // than 6000 are allowed.
        EXPECT_LT(bytes[true], bytes[false] * 3 / 4) << bFrames << " " << bytes[false];
    }
}

/// The first pass has seen the next scene before the second is through with this one.
TEST_F(HevcSessions, WhatFollowsAnIdrFrameChangesNothingBeforeIt) {
    constexpr unsigned idr = 20;
    std::vector<std::uint8_t> scenes[2];
    for (const bool isNextBright : {false, true}) {
        Recording recording(system, hevc({.width = 96,
                                          .height = 64,
                                          .idr_period = idr,
                                          .look_ahead = 3,
                                          .search = true,
                                          .weighted_prediction = true}));
        // Both clips are the same up to picture 19; from 20 on one of them is brighter by 150.
        // Luma is first cut to at most 63, so the sum is at most 213 and can't wrap.
        recording.clip = [=](unsigned number) {
            chip::VideoPicture picture = chip::numbered_picture(96, 64, number);
            for (std::uint8_t& luma : std::span(picture.samples).first(96 * 64))
                luma = static_cast<std::uint8_t>(luma / 4 + (number >= idr && isNextBright) * 150);
            return picture;
        };
        // With a look-ahead of three, picture 20 is already known while 17 to 19 are still to be
        // finished, so a leak from the next scene would show in those.
        ASSERT_TRUE(recording.record(idr + 4));
        recording.expectRight();
        // Without B frames, the frames from index 20 on are exactly the next scene. Their bytes
        // may differ between the two clips, so they are cut from the end of the stream and only
        // the part before them is compared.
        std::size_t later = 0;
        for (const auto& frame : std::span(recording.frames()).subspan(idr))
            later += frame.bytes;
        scenes[isNextBright] = recording.stream();
        scenes[isNextBright].resize(recording.stream().size() - later);
        ASSERT_EQ(recording.stop(), kSuccess);
    }
    EXPECT_TRUE(scenes[false] == scenes[true])
        << scenes[false].size() << " " << scenes[true].size();
}

// --- what is refused ---

TEST_F(HevcSessions, NothingIsWrittenBeyondTooSmallAnOutput) {
    SessionSettings settings = hevc({.width = 32, .height = 256, .context_rows = 8});
    Recording measured(system, settings);
    ASSERT_TRUE(measured.record(1) && measured.stop());
    const std::vector<std::uint32_t> runs = measured.frames()[0].slices;
    // The second run starts at a multiple of 64, so the gap behind the first counts too. Runs of
    // 130 and 100 bytes would need 192 + 100 = 292.
    const std::uint32_t needed = arch::round_up(runs.at(0), 64) + runs.at(1);

    // The ways are the default, no_mcpu_mode and stitching by the task. The sizes are an exact
    // fit, one that is a byte short for the second run, one that is a byte short for the first,
    // and a single byte.
    for (const int way : {0, 1, 2})
        for (const std::uint32_t size : {needed, needed - 1, runs[0] - 1, 1u}) {
            SCOPED_TRACE(testing::Message() << "way " << way << ", size " << size);
            settings.no_mcpu_mode = way == 1;
            settings.adjust_init = way == 2 ? stitchByTask : nullptr;
            std::span<std::byte> beyond;
            // The place of the output is known only once the command is filled in, so the guard is
            // laid here. It is as long as the whole frame, so even a frame written with no regard
            // for the limit would end inside it and be noticed.
            settings.adjust_encode = [&](uCMirelCmd& it) {
                PICMGMT_OUTPUT& output = it.hevcEncode.picture.sOutput;
                output.bSizeGiven = 1;
                output.size = size;
                std::ranges::fill(beyond = machine.memory(output.Coded + size, needed),
                                  std::byte{0xA5});
            };
            Recording recording(system, settings);
            ASSERT_TRUE(recording.record(1));
            EXPECT_EQ(recording.frames()[0].status,
                      size == needed ? kSuccess : MIREL_STATUS_OUTPUT_BUFFER_TOO_SMALL);
            // Holds for the exact fit as well: a frame that succeeds may fill its output but must
            // not touch the byte behind it.
            EXPECT_EQ(std::ranges::count(beyond, std::byte{0xA5}), needed);
            ASSERT_EQ(recording.stop(), kSuccess);
        }
}

TEST_F(HevcSessions, AUnitHasHalfOfTheOutput) {
    SessionSettings settings = hevc({.width = 64, .height = 32}); // all goes to the first unit
    Recording measured(system, settings);
    ASSERT_TRUE(measured.record(1) && measured.stop());
    // Half of this, rounded down, is one byte less than the slice: a slice of 101 bytes gives 201,
    // and half of that is 100. The frame is refused although the output as a whole is nearly twice
    // as large as needed.
    settings.output_size = 2 * measured.frames()[0].slices.at(0) - 1;
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(1));
    EXPECT_EQ(recording.frames()[0].status, MIREL_STATUS_OUTPUT_BUFFER_TOO_SMALL);
}

// One change to a frame's command and the answer expected for it; a row that names no status
// expects a refusal as invalid. Values sit just past a limit where there is one: from a base QP of
// 26, deltas of 26 and -27 give 52 and -1, outside 0 to 51. Rows with kSuccess are oddities that
// the firmware must put up with.
struct HevcDamage {
    const char* name;
    void (*toFrame)(sCMirelCmdHevcEncode&) = nullptr; ///< done to the second of three
    std::uint32_t status = kInvalid;
    RateControlMode mode = MIREL_RC_OFF;
};

// clang-format off
const HevcDamage kHevcDamages[] = {
    {"eleven regions", [](auto& c) { c.picture.regionCount = 11; }},
    {"a region without a base", [](auto& c) { c.picture.regionCount = 10; }, kSuccess},
    {"five references", [](auto& c) { c.slice.num_ref_idx_l0_active_minus1 = 4; }},
    {"temporal id", [](auto& c) { c.slice.temporal_id = 7; }},
    {"QP", [](auto& c) { c.slice.slice_qp_delta = 26; }},
    {"negative QP", [](auto& c) { c.slice.slice_qp_delta = -27; }},
    {"frame type", [](auto& c) { c.picture.sFrameInfo.frameType = 7; }, kInvalid, MIREL_RC_FIXQP},
    {"a header without a place", [](auto& c) { c.slice.header_addresses[1] = 0; }},
    {"a header that can't be coded", [](auto& c) { c.rps.own.num_negative_pics = 17; }},
    {"deblocking that the parameter set has off",
     [](auto& c) { c.slice.slice_deblocking_filter_disabled_flag = 0; }, kSuccess},
    {"a slice that ends inside a row", [](auto& c) { c.slice.sliceInsertionCtuNum = 3; },
     MIREL_STATUS_TRANSCODE_ERROR},
};
// clang-format on

TEST_F(HevcSessions, ADamagedFrameIsRefusedAndTheNextIsCoded) {
    for (const HevcDamage& damage : kHevcDamages)
        for (const bool isBusy : {false, true}) {
            SCOPED_TRACE(testing::Message()
                         << damage.name << (isBusy ? ", with search and task" : ""));
            // A row of this picture has two units of 32 samples, so a slice of three ends in the
            // middle of the second row. The eight context rows split the picture into two runs,
            // which brings the second header address into use.
            Recording recording(system,
                                hevc({.width = 64,
                                      .height = 256,
                                      .rate_control = damage.mode,
                                      .search = isBusy,
                                      .context_rows = 8,
                                      .adjust_init = isBusy ? stitchByTask : nullptr,
                                      .adjust_encode = [&](uCMirelCmd& it) {
                                          // Runs for each frame, so the damage must be limited to
                                          // the second; the first shows that the session works and
                                          // the third that it still does.
                                          if (it.hevcEncode.picture.sFrameInfo.frameNumber == 1)
                                              damage.toFrame(it.hevcEncode);
                                      }}));
            ASSERT_TRUE(recording.record(3));
            EXPECT_THAT(answersOf(recording), ElementsAre(kSuccess, damage.status, kSuccess));
            ASSERT_EQ(recording.stop(), kSuccess);
        }
}

/// The frames on their way behind it count from it: a decoder would have two pictures of one count.
/// The next IDR frame passes B frames that wait.
TEST_F(HevcSessions, BehindARefusedIdrFrameAHierarchyBeginsAnew) {
    constexpr unsigned pictures = 12;
    // In the strings D is an IDR frame, x any other coded frame and - a refused one. Without B
    // frames, frame 2 takes the three behind it along, and the next frame coded is an IDR. With
    // one B frame, a dash also follows the new D: the B frame that it has passed, which can no
    // longer be coded.
    const struct {
        unsigned b_frames, refused;
        const char* frames;
    } cases[] = {{0, 2, "Dx----Dxxxxx"}, {1, 3, "Dxx---D-xxxx"}};
    for (const auto& it : cases)
        for (const bool isSearched : {false, true}) {
            Recording recording(system, hevc({.width = 64,
                                              .height = 64,
                                              .b_frames = it.b_frames,
                                              .search = isSearched,
                                              .temporal_layers = 2,
                                              .adjust_encode = [&](uCMirelCmd& encode) {
                                                  MIREL_PICMGMT_PARAMS& picture =
                                                      chip::picture_of(encode);
                                                  if (picture.sFrameInfo.frameNumber != it.refused)
                                                      return;
                                                  // The request makes this an IDR frame, and one
                                                  // region too many gets it refused, so the new
                                                  // hierarchy that it should have begun never exists.
                                                  picture.keyRequest = KEY_REQUEST_IDR;
                                                  picture.regionCount = picture.kMaxRegions + 1;
                                              }}));
            ASSERT_TRUE(recording.record(pictures));
            std::string frames;
            for (const auto& frame : recording.frames())
                frames += frame.status != kSuccess ? '-' : frame.type == FRAME_TYPE_IDR ? 'D' : 'x';
            EXPECT_EQ(frames, it.frames);
            // The decoder must find one picture for each frame that was answered with success,
            // eight of the twelve in either case.
            EXPECT_EQ(judge::pictures(judge::Codec::H265, recording.stream()).size(),
                      pictures - std::ranges::count(frames, '-'));
            ASSERT_EQ(recording.stop(), kSuccess);
        }
}

TEST_F(HevcSessions, APictureHasAtMost256Segments) {
    for (const unsigned rows : {256, 257}) {
        // With one row to a segment the number of rows is the number of segments, so the two
        // heights lie on either side of the limit.
        Recording recording(system, hevc({.width = 32, .height = 32 * rows, .segment_rows = 1}));
        ASSERT_TRUE(recording.record(1));
        EXPECT_THAT(answersOf(recording), ElementsAre(rows == 256 ? kSuccess : kInvalid));
        if (rows == 256) recording.expectRight();
        ASSERT_EQ(recording.stop(), kSuccess);
    }
}

TEST_F(HevcSessions, APictureTooLargeToReconstructIsCodedWithoutSearch) {
    unsigned searched = 0, reconstructed = 0;
    // Any write to lrmeStart counts as a search, but a reconstruction only counts when its address
    // isn't zero, since writing zero there merely leaves the channel without a place.
    hardware.watch([&](std::uint32_t address, std::uint32_t value) {
        searched += address == encoder_reg::common::lrmeStart;
        reconstructed += address == encoder_reg::dma::reconLuma && value != 0;
    });
    for (const auto codec : {MIREL_CODEC_AVC, MIREL_CODEC_HEVC}) {
        // A period of one makes every frame an IDR frame, which needs no reference, so the session
        // can do without reconstructed pictures.
        Recording recording(
            system, {.codec = codec, .width = 4128, .height = 32, .idr_period = 1, .search = true});
        recording.on_frame = nullptr;
        ASSERT_TRUE(recording.record(2));
        EXPECT_THAT(answersOf(recording), Each(kSuccess));
        const auto judged = codec == MIREL_CODEC_HEVC ? judge::Codec::H265 : judge::Codec::H264;
        EXPECT_EQ(judge::pictures(judged, recording.stream()).size(), 2u);
        ASSERT_EQ(recording.stop(), kSuccess);
    }
    EXPECT_EQ(searched + reconstructed, 0u);
}

TEST_F(HevcSessions, IntraFramesAloneAreNotWrittenWhereTheHostHasLentNoPlace) {
    for (const auto codec : {MIREL_CODEC_AVC, MIREL_CODEC_HEVC}) {
        // The host's addresses for both planes and for the small pictures are zeroed at init. That
        // is acceptable only because, with a period of one, no frame is ever referred to.
        Recording recording(system, {.codec = codec,
                                     .width = 48,
                                     .height = 48,
                                     .idr_period = 1,
                                     .adjust_init = [](uCMirelCmd& init) {
                                         for (auto& picture : video_of(init).p_apsReconPictures[0])
                                             picture[0] = picture[1] = 0;
                                         std::ranges::fill(video_of(init).lowResolutionPictures[0],
                                                           0);
                                     }});
        recording.on_frame = nullptr;
        ASSERT_TRUE(recording.record(2));
        EXPECT_THAT(answersOf(recording), Each(kSuccess));
        // The registers keep what was last written, so zero after two frames means that no address
        // was left in any of the three channels.
        for (const std::uint32_t channel :
             {encoder_reg::dma::reconLuma, encoder_reg::dma::reconChroma,
              encoder_reg::dma::lrmeScaled})
            EXPECT_EQ(hardware.peek(channel), 0u);
        ASSERT_EQ(recording.stop(), kSuccess);
    }
}

// Each row spoils an init that is otherwise good. Where a row sets two fields, it is their
// combination that is refused. The last row is the exception: a period of zero is accepted.
TEST_F(HevcSessions, DamagedInitsAreRefused) {
    // clang-format off
    const std::pair<void (*)(sCMirelCmdHevcInit&), std::uint32_t> damages[] = {
        {[](auto& c) { c.sps.pic_width_in_luma_samples = 0; }, kInvalid},
        {[](auto& c) { c.sps.bit_depth_luma_minus8 = 4; }, kInvalid},
        {[](auto& c) { c.pps.tiles_enabled_flag = 1; }, kInvalid},
        {[](auto& c) { c.video.rc.ui32InitialQpB = 52; }, kInvalid},
        {[](auto& c) { c.video.max_num_ref_frames = 5; }, kInvalid},
        {[](auto& c) { c.pps.bFWCreatesHeader = 0; }, kInvalid},
        {[](auto& c) { c.video.HeaderBufferSize = 8; }, MIREL_STATUS_HEADER_BUFFER_TOO_SMALL},
        {[](auto& c) { c.video.rc.bFlatAreaLowQpEn = c.video.rc.bEnableQPMod = 1; }, kInvalid},
        {[](auto& c) { c.video.rc.eStaticAreasLowQpSel = 1; }, kInvalid},
        {[](auto& c) { c.video.rc.eStaticAreasLowQpSel = c.video.rc.bEnableQPMod = 1;
                       // Here bEnableQPMod is set, which the row before lacks, so it is the width,
                       // 16 more than 4096, that gets this init refused.
                       c.sps.pic_width_in_luma_samples = 4112; }, kInvalid},
        {[](auto& c) { c.video.rc.ui32IdrPeriod = 0; }, kSuccess},
    };
    // clang-format on
    for (int row = 0; const auto& [damage, status] : damages) {
        Recording recording(system,
                            hevc({.width = 32, .height = 32, .adjust_init = [&](uCMirelCmd& init) {
                                      damage(init.hevcInit);
                                  }}));
        // The damage touches only the init command, so configuring must succeed first; otherwise a
        // refusal could come from the wrong step.
        ASSERT_EQ(recording.configure(), kSuccess);
        EXPECT_EQ(recording.initialise(), status) << "row " << row++;
    }
}

} // namespace
