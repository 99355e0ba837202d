// FLUSH, STOP and CONFIG while frames are in the hardware.

#include "encoder/registers.h"
#include "encoder/target/test/firmware.h"

#include <set>

namespace {

// Sends FLUSH, STOP or CONFIG at chosen moments and checks that each frame is answered and that
// what remains is a right stream. The moments come from watching the register writes that start a
// stage; host.wait lets the system run until the watched count or flag is reached. The
// parameterised test tries every such moment with a second client beside the first, and the tests
// after it each pick one situation.
struct Interruption {
    MirelCommandId command;
    bool search;
    // 0 leaves the picture in one piece, 8 cuts the 256 lines of the test into two runs.
    unsigned contextRows;
};

void PrintTo(const Interruption& it, std::ostream* out) {
    *out << (it.command == CMIREL_CMD_FLUSH  ? "Flush"
             : it.command == CMIREL_CMD_STOP ? "Stop"
                                             : "Config")
         << (it.search ? "WithSearch" : "") << (it.contextRows ? "InTwoRuns" : "");
}

class EncoderInterrupted : public EncoderFirmware,
                           public testing::WithParamInterface<Interruption> {
  protected:
    // The watch is added after the base's SetUp, so that nothing which happens there is counted.
    void SetUp() override {
        EncoderFirmware::SetUp();
        system.board.hardware().watch([this](std::uint32_t address, std::uint32_t value) {
            namespace reg = encoder_reg;
            // Adds 1 for a write that starts a stage and 0 for others. The pipe's register counts
            // only with bit 0 set, since it is also written without starting anything.
            starts += address == reg::common::lrmeStart ||
                      address == reg::avc_transcode::sourceGo ||
                      (address == reg::common::pipeStart && value & 1);
        });
    }

    std::uint32_t interrupt(Recording& recording) const {
        if (GetParam().command == CMIREL_CMD_CONFIG) return recording.configure();
        return GetParam().command == CMIREL_CMD_FLUSH ? recording.flush() : recording.stop();
    }

    unsigned starts = 0; // of stages
};

/// The command comes after each start of a stage in turn, the other client's too.
TEST_P(EncoderInterrupted, EachTagIsAnsweredOnceAndTheOtherClientStaysRight) {
    const auto [command, search, contextRows] = GetParam();
    chip::SessionSettings settings = {
        .width = 16, .height = 256, .search = search, .context_rows = contextRows};
    // Its searches then run beside the pipe.
    settings.adjust_init = [](uCMirelCmd& init) { chip::video_of(init).rc.bUseCAVLCBits = 1; };
    // Both clients' streams are first made undisturbed, as the measure for every round below.
    const auto own = alone(settings, 2);
    chip::SessionSettings others = settings;
    others.client = 2;
    const auto expected = alone(others, 2);

    std::set<unsigned> droppedCounts;
    // Two clients with two frames each, and three starts for each run of a frame: 4 * 3 = 12, or
    // 24 with two runs. The loop includes this last number, when everything has been started, and
    // 0, when the command doesn't wait for any start.
    const unsigned startsInAll = 4 * 3 * (contextRows ? 2 : 1);
    for (unsigned moment = 0; moment <= startsInAll; ++moment) {
        SCOPED_TRACE(moment);
        Recording victim(system, settings), other(system, others);
        ASSERT_TRUE(victim.open() && other.open());
        // Counting begins anew after both sessions are open, so `moment` refers to this round's
        // four frames.
        starts = 0;
        ASSERT_TRUE(victim.encodeNext() && other.encodeNext() && victim.encodeNext() &&
                    other.encodeNext());
        ASSERT_TRUE(host.wait([&] { return starts >= moment; }));
        ASSERT_EQ(interrupt(victim), MIREL_STATUS_SUCCESS);
        if (command != CMIREL_CMD_CONFIG) {
            // The answer to FLUSH or STOP comes after those of the client's frames. CONFIG doesn't
            // end them, so they may still be on their way then.
            ASSERT_EQ(victim.frames_on_their_way(), 0u);
        }
        ASSERT_TRUE(other.finish());
        ASSERT_TRUE(host.wait([&] { return victim.frames().size() == 2; }));
        ASSERT_TRUE(other.stream() == expected);

        unsigned dropped = 0;
        for (const auto& frame : victim.frames()) {
            // A dropped frame is no error: its status is success, and only its type tells.
            ASSERT_EQ(frame.status, MIREL_STATUS_SUCCESS);
            dropped += frame.type == FRAME_TYPE_DROPPED;
        }
        droppedCounts.insert(dropped);
        // If nothing was dropped, the interruption came too late to matter and the stream must be
        // the undisturbed one, byte for byte.
        ASSERT_TRUE(dropped != 0 || victim.stream() == own);
        // After a STOP the client is gone, so a second one finds nobody; after the other commands
        // this is its first.
        ASSERT_EQ(victim.stop(),
                  command == CMIREL_CMD_STOP ? MIREL_STATUS_NOT_REGISTERED : MIREL_STATUS_SUCCESS);
        ASSERT_EQ(other.stop(), MIREL_STATUS_SUCCESS);
    }
    expectEachAnsweredOnce(host.answers().back().tag);
    // With FLUSH and STOP the number of dropped frames must vary with the moment, which shows that
    // the moments really fell at different stages. With CONFIG it must be the same throughout.
    EXPECT_EQ(droppedCounts.size() > 1, command != CMIREL_CMD_CONFIG);
}

// Three commands, with and without search, in one run or two: twelve cases.
std::vector<Interruption> interruptions() {
    std::vector<Interruption> all;
    for (const auto command : {CMIREL_CMD_FLUSH, CMIREL_CMD_STOP, CMIREL_CMD_CONFIG})
        for (const bool search : {false, true})
            for (const unsigned rows : {0, 8})
                all.push_back({command, search, rows});
    return all;
}

INSTANTIATE_TEST_SUITE_P(, EncoderInterrupted, testing::ValuesIn(interruptions()));

/// Of five frames two are in flight then: one in the pipe, one behind its search.
TEST_F(EncoderFirmware, AFlushIsAnsweredAfterAllOfTheClientsFrames) {
    bool isPiped = false;
    system.board.hardware().watch([&](std::uint32_t address, std::uint32_t value) {
        isPiped |= address == encoder_reg::common::pipeStart && value & 1;
    });
    chip::SessionSettings settings = small();
    settings.search = true;
    Recording recording(system, settings);
    ASSERT_TRUE(recording.open() && recording.encodeNext(5));
    ASSERT_TRUE(host.wait([&] { return isPiped; }));
    EXPECT_EQ(recording.flush(), MIREL_STATUS_SUCCESS);
    // There is no wait between the FLUSH's answer and this count, so all five answers must have
    // come before it.
    EXPECT_EQ(recording.frames().size(), 5u);
}

/// What a FLUSH drops others may refer to: a frame in the pipe, or B frames that wait.
TEST_F(EncoderFirmware, TheStreamIsRightAfterAFlush) {
    for (const MIREL_VIDEO_CODEC_TYPE codec : {MIREL_CODEC_AVC, MIREL_CODEC_HEVC})
        for (const unsigned bFrames : {0, 2}) {
            SCOPED_TRACE(codec);
            chip::SessionSettings settings = small();
            settings.codec = codec;
            settings.b_frames = bFrames;
            Recording recording(system, settings);
            ASSERT_TRUE(recording.open() && recording.encodeNext(5));
            // The first frame is out by then, so the stream has a beginning that the later
            // pictures could wrongly build on.
            ASSERT_TRUE(host.wait([&] { return !recording.frames().empty(); }));
            ASSERT_EQ(recording.flush(), MIREL_STATUS_SUCCESS);
            ASSERT_TRUE(recording.encodeNext(6) && recording.finish());
            recording.expectRight();
            ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
        }
}

/// A host needn't wait for the FLUSH's answer. What it sends meanwhile is coded or dropped.
TEST_F(EncoderFirmware, AFrameBehindAFlushDoesNotReferToWhatThatDrops) {
    bool isPiped = false;
    system.board.hardware().watch([&](std::uint32_t address, std::uint32_t value) {
        isPiped |= address == encoder_reg::common::pipeStart && value & 1;
    });
    for (const MIREL_VIDEO_CODEC_TYPE codec : {MIREL_CODEC_AVC, MIREL_CODEC_HEVC}) {
        SCOPED_TRACE(codec);
        chip::SessionSettings settings = small();
        settings.codec = codec;
        Recording recording(system, settings);
        ASSERT_TRUE(recording.open() && recording.encodeNext(2) && recording.finish());
        // The first two frames have set the flag already; without this the wait would end before
        // the third frame is in the pipe.
        isPiped = false;
        ASSERT_TRUE(recording.encodeNext() && host.wait([&] { return isPiped; }));
        sCMirelCmdFlush flush{recording.header(CMIREL_CMD_FLUSH), 0};
        // Sent directly, as Recording's own flush would wait for the answer and the next frame
        // could not come right behind it.
        ASSERT_NE(host.send(flush), 0u);
        ASSERT_TRUE(recording.encodeNext() && recording.finish() && recording.encodeNext() &&
                    recording.finish());
        std::vector<std::uint32_t> types;
        for (const auto& frame : recording.frames())
            types.push_back(frame.type);
        // The third frame is dropped in the pipe. The fourth was sent behind the FLUSH and must
        // not refer to it, so it starts afresh as an IDR picture, and the fifth can be a P frame
        // again.
        EXPECT_THAT(types, testing::ElementsAre(FRAME_TYPE_IDR, FRAME_TYPE_P, FRAME_TYPE_DROPPED,
                                                FRAME_TYPE_IDR, FRAME_TYPE_P));
        recording.expectRight();
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

/// The pipe leaves the second frame out between its two searches, and has no other to look at.
TEST_F(EncoderFirmware, AStopEndsAClientsFirstFrames) {
    unsigned searches = 0;
    system.board.hardware().watch([&](std::uint32_t address, std::uint32_t) {
        searches += address == encoder_reg::common::lrmeStart;
    });
    chip::SessionSettings settings = {
        .width = 512, .height = 256, .search = true, .context_rows = 8};
    settings.adjust_init = [](uCMirelCmd& init) { chip::video_of(init).rc.bUseCAVLCBits = 1; };
    Recording recording(system, settings);
    ASSERT_TRUE(recording.open() && recording.encodeNext(2));
    // Each frame has two runs and so two searches: the third start is the first search of the
    // second frame.
    ASSERT_TRUE(host.wait([&] { return searches == 3; }));
    EXPECT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    EXPECT_EQ(recording.frames().size(), 2u);
}

TEST_F(EncoderFirmware, AStopIsNotHeldUpByWaitingBFrames) {
    chip::SessionSettings settings = small();
    settings.b_frames = 3;
    Recording recording(system, settings);
    // With three B frames, pictures 1 and 2 wait for picture 4, which is never sent. The STOP has
    // to answer them without it.
    ASSERT_TRUE(recording.open() && recording.encodeNext(3));
    EXPECT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    EXPECT_EQ(recording.frames().size(), 3u);
}

} // namespace
