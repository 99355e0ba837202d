// Several clients, and the order in which their frames are served.

#include "encoder/records/coded_data.h"
#include "encoder/registers.h"
#include "encoder/target/test/firmware.h"
#include "kernel/memory/malloc.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CSignalPool.h"
#include "pellum/tasks/CTaskPool.h"

#include <cctype>
#include <deque>
#include <list>
#include <map>

namespace {

using testing::ElementsAre;

void withStaticAreaTask(uCMirelCmd& init) {
    chip::video_of(init).rc.bEnableQPMod = 1;
    chip::video_of(init).rc.eStaticAreasLowQpSel = 2;
}

// In the order in which the frames came back, which with B frames isn't the order of their
// numbers.
std::vector<std::pair<unsigned, unsigned>> numbersAndTypes(const Recording& recording) {
    std::vector<std::pair<unsigned, unsigned>> all;
    for (const auto& frame : recording.frames())
        all.push_back({frame.number, frame.type});
    return all;
}

// Each client's stream is first recorded with no other of the twelve open, then all twelve run at
// once with the same settings and must give the same bytes.
TEST_F(EncoderFirmware, TwelveClientsEachGetTheBytesThatTheyGetAlone) {
    constexpr unsigned pictures = 7;
    std::vector<chip::SessionSettings> all;
    std::vector<std::vector<std::uint8_t>> expected;
    for (std::uint32_t i = 0; i < MIREL_MAX_CLIENTS; ++i) {
        // The settings go round with different periods, so that they meet in many combinations.
        // Client 4 gets H.264, 48x48, QP 24, one B frame, CABAC and one slice; client 5 gets
        // H.265, 64x240, QP 25, one B frame, search and two slices. The codec uses i % 7 % 2
        // rather than i % 2, since H.264 would otherwise fall on even numbers only and never go
        // without CABAC: now 7, 9 and 11 are H.264 too.
        all.push_back({.client = 100 + i,
                       .codec = i % 7 % 2 ? MIREL_CODEC_HEVC : MIREL_CODEC_AVC,
                       .width = 32 + 16 * (i % 3),
                       .height = i % 4 == 1 ? 240u : 48u,
                       .rate_control = RateControlMode(i % 3),
                       .qp = 20 + int(i),
                       .bitrate = 100'000,
                       .b_frames = i / 4,
                       .search = i % 5 < 2,
                       .slices = 1 + i % 2,
                       .context_rows = 8,
                       .cabac = i % 2 == 0});
        // These are 4 and 10, one for each codec.
        if (i % 6 == 4) all.back().adjust_init = withStaticAreaTask;
        expected.push_back(alone(all.back(), pictures));
    }

    // A list, because its elements stay where they are while it grows; a Recording needn't be
    // movable.
    std::list<Recording> clients;
    for (const chip::SessionSettings& settings : all)
        ASSERT_TRUE(clients.emplace_back(system, settings).open());
    // All places are taken now, so one more client is refused, whether it comes with CONFIG or
    // with START.
    EXPECT_EQ(Recording(system, small(13)).configure(), MIREL_STATUS_NOT_QUEUED);
    EXPECT_EQ(ask(bare(CMIREL_CMD_START, 13)), MIREL_STATUS_NOT_QUEUED);
    // Every client sends picture n before one of them sends n + 1, which mixes their frames in the
    // firmware.
    for (unsigned n = 0; n < pictures; ++n)
        for (Recording& client : clients)
            ASSERT_TRUE(client.encodeNext());
    for (std::size_t i = 0; Recording & client : clients) {
        ASSERT_TRUE(client.finish());
        // Compared inside EXPECT_TRUE, so that a failure names the client and doesn't print two
        // whole streams.
        EXPECT_TRUE(client.stream() == expected[i++]) << "client " << client.settings().client;
    }
    clients.back().expectRight();
}

TEST_F(EncoderFirmware, Priority7Overtakes5) {
    chip::SessionSettings settings = small(5);
    settings.priority = 5;
    Recording low(system, settings);
    // The client gets the number of its priority, which makes the digits below readable as both.
    settings.priority = settings.client = 7;
    Recording high(system, settings);
    ASSERT_TRUE(low.open() && high.open());
    // Drops the answers to the opening, so that the ten counted below belong to frames.
    host.answers().clear();
    // All ten are in the channel before the firmware sees the first.
    ASSERT_TRUE(low.encodeNext(5) && high.encodeNext(5));
    ASSERT_TRUE(host.wait([&] { return host.answers().size() == 10; }));

    std::string order;
    for (const auto& answer : host.answers())
        order += char('0' + answer.client);
    // The first frame of 5 is taken before the choice falls on 7, and isn't given up for it. Then
    // come the five of 7, and after them the four of 5 that are left: 1 + 5 + 4 = 10.
    EXPECT_EQ(order, "5777775555");
}

/// Its frames wait for a pause, but it comes and goes.
TEST_F(EncoderFirmware, ABusyClientOfHigherPriorityKeepsNoOtherFromOpeningAndClosing) {
    chip::SessionSettings settings = small(7);
    settings.priority = 7;
    Recording busy(system, settings);
    settings = small(1);
    uCMirelCmd init;
    // Keeps a copy of the last INIT, to be sent again below without waiting for its answer.
    settings.adjust_init = [&](uCMirelCmd& it) { init = it; };
    Recording other(system, settings);
    ASSERT_TRUE(busy.open());
    constexpr unsigned pictures = 300;
    unsigned coded = 0;
    // Each finished frame sends the next, so the two sent at the start keep a frame of higher
    // priority at hand until 300 are coded.
    busy.on_frame = [&](const auto&, const auto&) {
        if (++coded < pictures) busy.encodeNext();
    };
    ASSERT_TRUE(busy.encodeNext(2));
    for (const bool isChanging : {false, true}) {
        ASSERT_TRUE(other.open());
        // In the second round the STOP comes right behind an INIT that is still unanswered.
        if (isChanging) host.send(init.avcInit);
        EXPECT_EQ(other.stop(), MIREL_STATUS_SUCCESS);
    }
    // If the other client had been held up until the busy one ran dry, coded would have reached
    // 300.
    EXPECT_LT(coded, pictures);
    ASSERT_TRUE(busy.finish());
}

TEST_F(EncoderFirmware, BFramesFollowTheFrameBehindThemAndCompleteEndsTheirWait) {
    chip::SessionSettings settings = small();
    settings.b_frames = 2;
    Recording recording(system, settings);
    ASSERT_TRUE(recording.open() && recording.encodeNext(6));
    // With two B frames, 1 and 2 wait for 3, so 0, 3, 1 and 2 come back. 4 and 5 go on waiting for
    // 6, which isn't sent.
    ASSERT_TRUE(host.wait([&] { return recording.frames().size() == 4; }));
    // Its answer shows that the firmware has gone on to later commands, and the two frames still
    // wait.
    ASSERT_EQ(ask(bare(CMIREL_CMD_START, 1)), MIREL_STATUS_SUCCESS);
    EXPECT_EQ(recording.frames_on_their_way(), 2u);

    // Ends the wait: with no frame 6 to come, 5 becomes the P frame and 4 the B frame that follows
    // it.
    ASSERT_TRUE(recording.finish());
    using F = std::pair<unsigned, unsigned>;
    EXPECT_THAT(numbersAndTypes(recording),
                ElementsAre(F{0, FRAME_TYPE_IDR}, F{3, FRAME_TYPE_P}, F{1, FRAME_TYPE_B},
                            F{2, FRAME_TYPE_B}, F{5, FRAME_TYPE_P}, F{4, FRAME_TYPE_B}));
    // Frame 4 is coded last, yet the last answer bears the highest number.
    EXPECT_EQ(host.answers().back().number, 5u);
    recording.expectRight();
}

TEST_F(EncoderFirmware, ASecondInitKeepsTheStreamUnlessItsBuffersAreOthers) {
    Recording first(system, small());
    ASSERT_TRUE(first.record(3));
    // Sent with unchanged settings, so frame 3, the first behind it, still refers to the frames
    // before.
    ASSERT_EQ(first.initialise(), MIREL_STATUS_SUCCESS);
    ASSERT_TRUE(first.encodeNext(2) && first.finish());
    EXPECT_EQ(first.frames()[3].type, FRAME_TYPE_P);
    first.expectRight();

    // Another size needs other buffers, so this recording starts a new stream, without a STOP in
    // between.
    Recording second(system, {.width = 96, .height = 64});
    ASSERT_TRUE(second.record(3));
    second.expectRight();
}

TEST_F(EncoderFirmware, ASecondInitMayChangeThePatternOfFrames) {
    for (const MIREL_VIDEO_CODEC_TYPE codec : {MIREL_CODEC_AVC, MIREL_CODEC_HEVC}) {
        SCOPED_TRACE(codec);
        // The lambda below holds it by reference, so a new value takes effect with the next INIT.
        // A period of 300 gives no second IDR frame among the first five, while a period of 1
        // makes each of the frames 5 to 7 one.
        std::uint32_t idrPeriod = 300;
        chip::SessionSettings settings = small();
        settings.codec = codec;
        settings.adjust_init = [&](uCMirelCmd& it) {
            chip::video_of(it).rc.ui32IdrPeriod = idrPeriod;
        };
        Recording recording(system, settings);
        ASSERT_TRUE(recording.record(5));
        idrPeriod = 1;
        ASSERT_EQ(recording.initialise(), MIREL_STATUS_SUCCESS);
        ASSERT_TRUE(recording.encodeNext(3) && recording.finish());
        for (std::size_t i = 5; i < 8; ++i)
            EXPECT_EQ(recording.frames()[i].type, FRAME_TYPE_IDR);
        recording.expectRight();
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

/// Decoders take them with an IDR frame only.
TEST_F(EncoderFirmware, OtherSequenceParametersBeginAnotherStream) {
    for (const MIREL_VIDEO_CODEC_TYPE codec : {MIREL_CODEC_AVC, MIREL_CODEC_HEVC}) {
        SCOPED_TRACE(codec);
        bool hasFullRange = false;
        // Generic, because the two codecs have VUI structures of different types.
        const auto describe = [&](auto& vui) {
            vui.vui_parameters_present_flag = vui.video_signal_type_present_flag = 1;
            vui.video_full_range_flag = hasFullRange;
        };
        chip::SessionSettings settings = small();
        settings.codec = codec;
        settings.adjust_init = [&](uCMirelCmd& it) {
            codec == MIREL_CODEC_AVC ? describe(it.avcInit.sps.VUI) : describe(it.hevcInit.sps.VUI);
        };
        Recording recording(system, settings);
        ASSERT_TRUE(recording.record(3));
        hasFullRange = true;
        ASSERT_EQ(recording.initialise(), MIREL_STATUS_SUCCESS);
        ASSERT_TRUE(recording.encodeNext(2) && recording.finish());
        // The numbers run on over the second INIT, but frame 3 is an IDR frame. With unchanged
        // parameters it would be a P frame, as in
        // ASecondInitKeepsTheStreamUnlessItsBuffersAreOthers.
        EXPECT_THAT(numbersAndTypes(recording),
                    ElementsAre(testing::Pair(0, FRAME_TYPE_IDR), testing::Pair(1, FRAME_TYPE_P),
                                testing::Pair(2, FRAME_TYPE_P), testing::Pair(3, FRAME_TYPE_IDR),
                                testing::Pair(4, FRAME_TYPE_P)));
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

/// Numbers may go on from another session.
TEST_F(EncoderFirmware, EachStreamBeginsWithAnIdrFrameWhateverItsNumber) {
    for (const MIREL_VIDEO_CODEC_TYPE codec : {MIREL_CODEC_AVC, MIREL_CODEC_HEVC}) {
        SCOPED_TRACE(codec);
        // Added to the frame numbers through a reference. The first recording has 5, 6 and 7, and
        // the second goes on with 8, 9 and 10, though its other width begins a new stream.
        unsigned coded = 5;
        for (const unsigned width : {48, 96}) {
            chip::SessionSettings settings{.codec = codec, .width = width, .height = 48};
            settings.adjust_encode = [&](uCMirelCmd& it) {
                chip::picture_of(it).sFrameInfo.frameNumber += coded;
            };
            Recording recording(system, settings);
            ASSERT_TRUE(recording.record(3));
            recording.expectRight();
            coded += 3;
        }
        // Both recordings belong to the same client, so one STOP serves for the two.
        ASSERT_EQ(ask(bare(CMIREL_CMD_STOP, 1, codec)), MIREL_STATUS_SUCCESS);
    }
}

/// The host expects another frame rate than the time stamps tell.
TEST_F(EncoderFirmware, AStreamKeepsItsBitrateWhateverItsFirstNumber) {
    chip::SessionSettings settings = small();
    settings.rate_control = MIREL_RC_ON;
    settings.bitrate = 200'000;
    settings.frame_rate = 120;
    settings.adjust_init = [](uCMirelCmd& it) { chip::video_of(it).rc.ui32ExpectedFrameRate = 30; };
    for (unsigned first = 0; first < 8; ++first) {
        settings.adjust_encode = [=](uCMirelCmd& it) {
            chip::picture_of(it).sFrameInfo.frameNumber += first;
        };
        // 60 frames at 120 a second last half a second, so the bits are doubled and divided by the
        // wanted rate. 12,500 bytes would give exactly 8 * 12,500 * 2 / 200,000 = 1; a deviation
        // of 15 percent is allowed.
        EXPECT_NEAR(8. * alone(settings, 60).size() * 120 / 60 / settings.bitrate, 1, 0.15)
            << first;
    }
    // Whoever names the types.
    settings.adjust_encode = [](uCMirelCmd& it) {
        auto& frame = chip::picture_of(it).sFrameInfo;
        frame.frameType = frame.frameNumber ? FRAME_TYPE_P : FRAME_TYPE_IDR;
    };
    EXPECT_NEAR(8. * alone(settings, 60).size() * 120 / 60 / settings.bitrate, 1, 0.15);
}

TEST_F(EncoderFirmware, ASecondInitMayLeaveTheReferencesToTheFirmware) {
    // Read by both lambdas, so one switch changes the INIT and the frames together. It must be set
    // while no frame is on its way, hence the finish() before it.
    bool isLeft = false;
    chip::SessionSettings settings = small();
    settings.rate_control = MIREL_RC_OFF;
    settings.adjust_init = [&](uCMirelCmd& it) {
        if (isLeft) chip::video_of(it).rc.ui32RCFlag = MIREL_RC_FIXQP;
    };
    settings.adjust_encode = [&](uCMirelCmd& it) {
        if (isLeft) chip::picture_of(it).sFrameInfo.frameType = FRAME_TYPE_UNDECIDED;
    };
    Recording recording(system, settings);
    ASSERT_TRUE(recording.open());
    ASSERT_TRUE(recording.encodeNext(3) && recording.finish());
    isLeft = true;
    ASSERT_EQ(recording.initialise(), MIREL_STATUS_SUCCESS);
    ASSERT_TRUE(recording.encodeNext(3) && recording.finish());
    recording.expectRight();
}

TEST_F(EncoderFirmware, SamplesOfAnotherDepthReferToNoPictureBefore) {
    std::uint32_t moreBits = 0;
    chip::SessionSettings settings = small();
    settings.codec = MIREL_CODEC_HEVC;
    settings.adjust_init = [&](uCMirelCmd& it) {
        it.hevcInit.sps.bit_depth_luma_minus8 = it.hevcInit.sps.bit_depth_chroma_minus8 = moreBits;
    };
    Recording recording(system, settings);
    ASSERT_TRUE(recording.record(2));
    // Two more than 8 makes 10 bits. The pictures kept from before have 8, so frame 2 can't refer
    // to them and has to be an IDR frame.
    moreBits = 2;
    ASSERT_EQ(recording.initialise(), MIREL_STATUS_SUCCESS);
    ASSERT_TRUE(recording.encodeNext() && recording.finish());
    EXPECT_EQ(recording.frames()[2].type, FRAME_TYPE_IDR);
}

TEST_F(EncoderFirmware, WithLowDelayNoFrameWaits) {
    for (const MIREL_VIDEO_CODEC_TYPE codec : {MIREL_CODEC_AVC, MIREL_CODEC_HEVC}) {
        SCOPED_TRACE(codec);
        chip::SessionSettings settings = small();
        settings.codec = codec;
        settings.adjust_init = [](uCMirelCmd& it) { chip::video_of(it).LowDelay = 1; };
        Recording recording(system, settings);
        ASSERT_TRUE(recording.record(12));
        recording.expectRight();
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
    }
}

/// CONFIG, START, INIT, a Frame, fLush and STOP (X) of a client, in small letters for H.265. Among
/// the answers "F-" is a dropped frame, and "?" stands behind what is refused.
constexpr std::pair<const char*, const char*> kSequences[] = {
    {"S I F F I F", "S I F F I F"},
    {"C I F I C F F", "C I F I C F F"},
    {"s i f f l i f", "s i f- f- l i f"},
    {"S I F F I L F", "S I F- F- I L F"},
    {"S I F X S I F", "S I F- X S I F"},
    {"S I F X s i f i X c i f", "S I F- X s i f i X c i f"},
    {"S I X F I X S F I F", "S I X F? I? X? S F? I F"},
    {"S I F L X L S S I F", "S I F- L X L? S S I F"},
};

/// Each does what it would do if the host had waited for the INIT or the STOP before it, and these
/// have to wait for frames.
TEST_F(EncoderFirmware, AHostNeedntWaitForAnswers) {
    // Real commands, caught while the lenders record, to be sent again in any order. inits is
    // filled in the order of the loop and frames is indexed by the codec's value; both rely on
    // H.264 being 0 and H.265 being 1.
    std::deque<uCMirelCmd> inits, frames[2];
    std::list<Recording> lenders; // of buffers
    for (const MIREL_VIDEO_CODEC_TYPE codec : {MIREL_CODEC_AVC, MIREL_CODEC_HEVC}) {
        chip::SessionSettings settings = small(1);
        settings.codec = codec;
        settings.adjust_init = [&](uCMirelCmd& it) { inits.push_back(it); };
        // The codec is captured by value, since the lenders outlive this turn of the loop.
        settings.adjust_encode = [&, codec](uCMirelCmd& it) { frames[codec].push_back(it); };
        ASSERT_TRUE(lenders.emplace_back(system, settings).record(5));
        ASSERT_EQ(lenders.back().stop(), MIREL_STATUS_SUCCESS);
    }
    Recording busy(system, small(2));
    ASSERT_TRUE(busy.open());

    const auto command = std::make_unique<uCMirelCmd>();
    const auto prepare = [&](char letter, std::size_t number) {
        const std::uint32_t codec = std::islower(letter) != 0;
        constexpr std::pair<char, MirelCommandId> ids[] = {{'C', CMIREL_CMD_CONFIG},
                                                           {'S', CMIREL_CMD_START},
                                                           {'L', CMIREL_CMD_FLUSH},
                                                           {'X', CMIREL_CMD_STOP}};
        letter = static_cast<char>(std::toupper(letter));
        if (letter == 'I') *command = inits[codec];
        if (letter == 'F') *command = frames[codec][number];
        for (const auto& [name, id] : ids)
            if (name == letter) command->config = {bare(id, 1, codec), 0, 1, 1, 1, 0, 0, 0, 0, 0};
    };
    for (const auto& [sent, expected] : kSequences) {
        SCOPED_TRACE(sent);
        // Gives the encoder work from another client, so that client 1's commands pile up instead
        // of being served one by one.
        ASSERT_TRUE(busy.encodeNext(4));
        host.answers().clear();
        // Answers are matched to letters by tag, and so the string below shows the order of the
        // answers, not that of the sending.
        std::map<std::uint32_t, std::pair<char, CODED_DATA_HDR*>> sentByTag;
        for (std::size_t number = 0; const char letter : std::string_view(sent)) {
            if (letter == ' ') continue;
            prepare(letter, number);
            CODED_DATA_HDR* coded = nullptr;
            if (std::toupper(letter) == 'F') {
                ++number;
                const auto bytes = machine.memory(
                    chip::picture_of(*command).sOutput.CodedDataHeader, sizeof(CODED_DATA_HDR));
                coded = reinterpret_cast<CODED_DATA_HDR*>(bytes.data());
                // The buffer still holds the type from the lender's recording or an earlier
                // sequence. Reset, it can show FRAME_TYPE_DROPPED only if this frame was dropped.
                coded->frameType = FRAME_TYPE_UNDECIDED;
            }
            sentByTag[host.send(*command)] = {letter, coded};
        }
        ASSERT_TRUE(busy.encodeNext());
        std::string answered;
        std::size_t count = 0;
        // May run many times: it takes the answers that have arrived off the list, and count and
        // answered carry over to the next call. The busy client's answers are taken off too, but
        // not counted.
        EXPECT_TRUE(host.wait([&] {
            for (; !host.answers().empty(); host.answers().erase(host.answers().begin())) {
                const auto& answer = host.answers().front();
                if (answer.client != 1) continue;
                const auto [letter, coded] = sentByTag.at(answer.tag);
                answered += count++ ? " " : "";
                answered += letter;
                // A refusal is looked at first, because the header of a refused frame tells
                // nothing.
                if (answer.error != MIREL_STATUS_SUCCESS)
                    answered += '?';
                else if (coded && coded->frameType == FRAME_TYPE_DROPPED)
                    answered += '-';
            }
            return count == sentByTag.size();
        }));
        // An X right behind a waiting frame drops it, as in "S I F X", which gives "S I F- X". An
        // INIT between the two has the frame coded first, as "s i f i X" shows.
        EXPECT_EQ(answered, expected);
        // The next sequence must find client 1 without a session.
        ask(bare(CMIREL_CMD_STOP, 1));
    }
    ASSERT_TRUE(busy.finish());
    busy.expectRight();
}

TEST_F(EncoderFirmware, AStopFindsAPlaceBehindAnyNumberOfCommands) {
    uCMirelCmd init;
    chip::SessionSettings settings = small();
    settings.adjust_init = [&](uCMirelCmd& it) { init = it; };
    Recording recording(system, settings);
    ASSERT_TRUE(recording.open() && recording.encodeNext(4));
    host.send(init.avcInit); // waits for the frames
    sCMirelCmdHeader start = bare(CMIREL_CMD_START, 1);
    std::uint32_t last = 0;
    // These line up behind the waiting INIT until there is no room. The last one's refusal below
    // proves that 40 were enough to fill the queue, without which the STOP's success would mean
    // little.
    for (int n = 0; n < 40; ++n)
        last = host.send(start);
    EXPECT_EQ(ask(bare(CMIREL_CMD_STOP, 1)), MIREL_STATUS_SUCCESS);
    EXPECT_EQ(host.wait_for(last)->error, MIREL_STATUS_NOT_QUEUED) << "there was room for all";
}

/// The first session's B frames wait for the frame behind them, the second's come after it.
TEST_F(EncoderFirmware, FramesBehindAnInitKeepTheOrderOfTheirSession) {
    // inits[0] and frames[0] come from byFirmware, inits[1] and frames[1] to frames[4] from
    // byHost, so the order of the two recordings matters.
    std::deque<uCMirelCmd> inits, frames;
    chip::SessionSettings settings = small();
    settings.b_frames = 2;
    settings.adjust_init = [&](uCMirelCmd& it) { inits.push_back(it); };
    settings.adjust_encode = [&](uCMirelCmd& it) { frames.push_back(it); };
    Recording byFirmware(system, settings); // both lend their buffers to the hasty client
    ASSERT_TRUE(byFirmware.record(1));
    ASSERT_EQ(byFirmware.stop(), MIREL_STATUS_SUCCESS);
    settings.rate_control = MIREL_RC_OFF;
    Recording byHost(system, settings);
    ASSERT_TRUE(byHost.record(4)); // IDR 0, P 3, B 1, B 2
    ASSERT_EQ(byHost.stop(), MIREL_STATUS_SUCCESS);

    sCMirelCmdHeader start = bare(CMIREL_CMD_START, 1);
    ASSERT_EQ(ask(start), MIREL_STATUS_SUCCESS);
    ASSERT_TRUE(host.wait_for(host.send(inits[0].avcInit)));
    // Only the first INIT was waited for. The second follows a frame directly, and its four frames
    // are sent before its answer is known. They must be coded as they come, P 3 ahead of B 1 and B
    // 2, and not sorted by the rule of the session before.
    std::vector<std::uint32_t> tags = {host.send(frames[0].avcEncode), host.send(inits[1].avcInit)};
    for (std::size_t i = 1; i < 5; ++i)
        tags.push_back(host.send(frames[i].avcEncode));
    for (const std::uint32_t tag : tags) {
        const auto answer = host.wait_for(tag);
        // On a failure this prints which of the six commands got no answer, counted from 0.
        ASSERT_TRUE(answer) << tag - tags.front();
        EXPECT_EQ(answer->error, MIREL_STATUS_SUCCESS);
    }
}

/// With CAVLC's bits a search runs beside the pipe's work on the frame before.
TEST_F(EncoderFirmware, ARefusedInitSlowsNoOtherClient) {
    std::string starts; // of searches and of pipe runs, and their ends
    // Work that overlaps shows in the string: "ps" is a search begun while the pipe still runs,
    // "p.s" one that waited for its end. Only a write with bit 0 set counts as a start of the
    // pipe.
    system.board.hardware().watch([&](std::uint32_t address, std::uint32_t value) {
        if (address == encoder_reg::common::lrmeStart) starts += 's';
        if (address == encoder_reg::common::pipeStart && value & 1) starts += 'p';
        if (address == encoder_reg::common::interruptStatus) starts += '.';
    });
    chip::SessionSettings settings = {.width = 272, .height = 256, .search = true};
    settings.adjust_init = [](uCMirelCmd& it) { chip::video_of(it).rc.bUseCAVLCBits = 1; };
    Recording recording(system, settings);
    ASSERT_TRUE(recording.open());
    const auto startsForFive = [&] {
        starts.clear();
        EXPECT_TRUE(recording.encodeNext(5) && recording.finish());
        return starts;
    };
    // The pattern of the undisturbed client, taken before the second one appears.
    const std::string expected = startsForFive();
    settings.client = 2;
    // A width of 0 has the INIT refused. The START before it succeeds, so the refusal comes from
    // the parameters and not from an unknown client.
    settings.adjust_init = [](uCMirelCmd& it) { chip::video_of(it).ui32Width = 0; };
    ASSERT_EQ(ask(bare(CMIREL_CMD_START, 2)), MIREL_STATUS_SUCCESS);
    ASSERT_EQ(Recording(system, settings).initialise(), MIREL_STATUS_INVALID_PARAMETERS);
    // The same string means the same overlaps: the refused INIT has left no lasting change in how
    // the first client's work is arranged.
    EXPECT_EQ(startsForFive(), expected);
}

/// The kernel has 128 mappings: one left behind by each session would fail the last ones.
TEST_F(EncoderFirmware, AHundredSessionsLeaveNothingBehind) {
    const auto session = [&](std::uint32_t number) {
        chip::SessionSettings settings = {.client = number, .width = 16, .height = 16};
        // Remainders by 2 and by 3 bring every pair of codec and rate control within six sessions.
        settings.codec = MIREL_VIDEO_CODEC_TYPE(number % 2);
        settings.rate_control = RateControlMode(number % 3);
        settings.adjust_init = withStaticAreaTask;
        Recording recording(system, settings);
        ASSERT_TRUE(recording.open());
        ASSERT_EQ(recording.initialise(), MIREL_STATUS_SUCCESS);
        // The second frame isn't waited for, so the STOP may meet it on its way. That is why only
        // frame 0 has to succeed below.
        ASSERT_TRUE(recording.encodeNext() && recording.finish() && recording.encodeNext());
        ASSERT_EQ(recording.stop(), MIREL_STATUS_SUCCESS);
        ASSERT_EQ(recording.frames().at(0).status, MIREL_STATUS_SUCCESS);
    };
    const auto resources = [&] {
        // A command that must fail, asked for its answer alone: once it is there, the firmware has
        // got through the commands before it, and the counts can be read.
        EXPECT_EQ(ask(bare(CMIREL_CMD_STOP, 0)), MIREL_STATUS_NOT_REGISTERED);
        return std::array{KOR_heap_free(), CTaskPool::Instance()->Running(),
                          CSemaphorePool::Instance()->Available(),
                          CSignalPool::Instance()->Available()};
    };
    // One session for each codec before the first count, so that what the firmware sets up once
    // and keeps isn't taken for a loss.
    session(0), session(1);
    const auto before = resources();
    // 2 to 130 are 129 sessions, one more than there are mappings. HasFailure() ends the loop,
    // since a failed ASSERT inside the lambda leaves only the lambda.
    for (std::uint32_t number = 2; number <= 130 && !HasFailure(); ++number)
        session(number);
    EXPECT_EQ(resources(), before);
}

} // namespace
