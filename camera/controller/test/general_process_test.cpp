/*
 * Sends pictures that lie in the host's memory through the camera's general processing and checks
 * the answers, the pixels and the return of the buffers. A test starts a session, builds a request
 * that carries the session's number, sends it and waits, and only then looks at the output. An
 * answer of 0 means no more than that the request was taken; what became of it shows in the pixels
 * and in the log. The raw fixtures build on the one for warps and share its pair of pictures, `in`
 * and `out`. Several tests end a stream, session or camera while requests still wait, since the
 * memory has to come back then too.
 */
#include "camera/IspEngine/demo/DotChart.h"
#include "camera/controller/test/whole_camera.h"
#include "chip/devices/calibration/images.h"
#include "chip/host/camera/host_jobs.h"

#include <random>

namespace camera::test {
namespace {

namespace gp = chip::general_process;
using testing::Each, testing::HasSubstr, testing::Pair, testing::_;
using Request = sCIspCmdChGeneralProcess;

// `jobs` speaks for the wide camera. The tests that need a second camera start it themselves and
// ask it through `camera`.
struct HostPictures : WholeCamera {
    static constexpr std::uint16_t width = 256, height = 128;
    static constexpr gp::Warp::Rect all = {0, 0, width, height};

    void SetUp() override {
        WholeCamera::SetUp();
        // The number is a mask of channels, so 1 starts channel 0 alone.
        ASSERT_TRUE(camera.start(1));
        // A ramp from left to right: column x holds x, up to 255 in the last one. A picture that
        // is shifted sideways thus tells by its first pixel how far.
        for (std::size_t i = 0; i < std::size_t{in.stride} * height; ++i)
            in.luma[i] = std::byte(i % in.stride);
    }
    // Moves the whole picture by 8 columns, so that the first pixel of `out` gets what column 8 of
    // the ramp holds, which is 8. `warps` relies on that number.
    Request shifted(std::uint16_t session,
                    std::optional<sCIspGeneralProcessParamImage> image = {}) {
        const gp::Warp warp = gp::Warp().add(all, all, gp::shift(8, 0));
        const sCIspGeneralProcessParamSensor none = {}; // which a warp has no use for
        return jobs.request(
            session, in, gp::parameter_block({.sensor = none, .image = image, .warp = warp}), out);
    }
    /// Many tiles make a strip last longer than the host takes to send the others.
    Request slow(std::uint16_t session) {
        // The same picture is source and target, as nobody looks at what comes out.
        const auto large = jobs.picture(1024, 1024, CISP_INPUT_FORMAT_YCC420);
        gp::Warp warp;
        // As many tiles as a warp may have, each over the whole picture, so the work is that many
        // times 1024 by 1024 pixels.
        for (unsigned i = 0; i < SCBESWARPCMD_MAXIMUM_NBR; ++i)
            warp.add({0, 0, 1024, 1024}, {0, 0, 1024, 1024}, {});
        return jobs.request(session, large, gp::parameter_block({.warp = warp}), large);
    }
    /// Whether the request has been carried out, once its memory is back.
    bool warps(const Request& request) {
        // Without this the 8 of an earlier warp would pass for a new one. A request that is taken
        // but not carried out leaves 0, which is further from 8 than the 2 allowed. One that is
        // refused gives false without waiting.
        out.luma[0] = {};
        return jobs.send(request) == 0 && jobs.wait() && std::abs(int(out.luma[0]) - 8) <= 2;
    }

    // It has to stand before `in` and `out`: members are initialized in the order of their
    // declaration, and those two are made by it.
    chip::HostJobs jobs{camera, wide};
    const chip::HostJobs::Picture in = jobs.picture(width, height, CISP_INPUT_FORMAT_YCC420),
                                  out = jobs.picture(width, height, CISP_INPUT_FORMAT_YCC420);
};

TEST_F(HostPictures, AreWarpedAndSearchedBesideAStream) {
    // Room for 64 points, well above the 25 that the chart yields, so the count below isn't cut
    // off by the room.
    constexpr std::uint16_t w = DotChart::width, h = DotChart::height, most = 64;
    // `found` is no picture but a row of memory for the key points. At 16 bits a pixel, a width of
    // `key_bytes(most)` is more than enough bytes.
    const auto chart = jobs.picture(w, h, CISP_INPUT_FORMAT_YCC420),
               found = jobs.picture(gp::key_bytes(most), 1, CISP_INPUT_FORMAT_RAW16);
    DotChart::draw(chart.luma, chart.chroma, chart.stride);
    const gp::Operation operations[] = {{DotChart::search(most)}};
    const gp::Action actions[] = {{gp::local(0), gp::key_slots({0, 0, w, h, w}, 1, 0, most)}};
    const auto search =
        jobs.request(gp::operation_list(operations), gp::action_list(actions), {chart, found});
    // No session has been started yet. The very same request is taken further down, once one runs.
    EXPECT_EQ(jobs.send(search), GENERAL_PROCESS_ERROR_REQUEST) << "nobody would run it";

    chip::PreviewStream stream(camera, wide);
    const auto session = jobs.start(GENERAL_PROCESSING_STRIP);
    // Waiting for a picture makes sure that the stream really runs when the requests come.
    ASSERT_TRUE(session && stream.configure(small_configuration, 256, 128) && stream.start() &&
                stream.wait_for_pictures(1));
    EXPECT_TRUE(warps(shifted(*session)));
    EXPECT_TRUE(jobs.send(search) == 0 && jobs.wait());
    EXPECT_EQ(gp::key_points_in({found.luma, gp::key_bytes(most)}).points.size(), 25u);
    EXPECT_TRUE(stream.wait_for_pictures(1) && stream.stop());
    EXPECT_TRUE(warps(shifted(*session))) << "the session outlives the stream";
    EXPECT_TRUE(jobs.stop(*session));
    // The second number counts how often a buffer came back: once, so neither lost nor given
    // twice.
    EXPECT_THAT(jobs.returns(), Each(Pair(_, 1u)));
}

// Starting and stopping a session between a stream's configuration and its start must not undo
// what the host has set for that stream.
TEST_F(HostPictures, LeaveTheNextStreamWhatIsSetForIt) {
    chip::PreviewStream stream(camera, wide);
    ASSERT_TRUE(
        stream.configure(small_configuration, 1008, 756) &&
        stream.set_output(stream.still, 1008, 756) && // with a history
        camera.ask<CISP_CMD_CH_MBNR_ENABLE>(wide, {.mbnrMode = CISP_MBNR_MODE_MULTI_SCALE}));
    // The session lives and ends before `stream.start()`. The mode that is read back afterwards
    // must still be the one set above.
    const auto session = jobs.start(GENERAL_PROCESSING_STRIP);
    ASSERT_TRUE(session && jobs.stop(*session) && stream.start());
    EXPECT_EQ(camera.ask<CISP_CMD_CH_MBNR_CONFIG_GET>(wide)->value[0].mode,
              CISP_MBNR_MODE_MULTI_SCALE);
    EXPECT_TRUE(stream.wait_for_pictures(2) && stream.take_still() && stream.stop());
}

TEST_F(HostPictures, SevenStripsMayWaitAndStopGivesAllBack) {
    // No pixel matters while strips are only counted. The detail goes back to coarse before
    // `warps` reads one.
    system.board.isp().set_detail(chip::Detail::none);
    // The first round ends by the session's stop, the second by the whole camera's.
    for (int round = 0; round < 2; ++round) {
        const auto session = jobs.start(GENERAL_PROCESSING_STRIP);
        ASSERT_TRUE(session);
        const Request request = slow(*session);
        // This counts on `slow`: had a strip ended meanwhile, there would be room for the eighth,
        // and the refusal below wouldn't come.
        for (int i = 0; i < 7; ++i)
            ASSERT_EQ(jobs.send(request), 0) << i;
        // The request is as good as the seven before it, hence the error for lack of room and not
        // the one for a bad request.
        EXPECT_EQ(jobs.send(request), GENERAL_PROCESS_ERROR_RESOURCE);
        EXPECT_TRUE(round == 0 ? jobs.stop(*session) : camera.stop());
        // What waited must come back even though its session, or its camera, is gone.
        EXPECT_TRUE(jobs.wait());
    }
    // Leaves time for late complaints before the log is read.
    pass(20);
    EXPECT_THAT(log, testing::Not(HasSubstr("refuses")));
    // Two rounds of seven strips with three buffers each make 42. The refused eighth strip of a
    // round adds none.
    EXPECT_THAT(jobs.returns(), testing::AllOf(testing::SizeIs(2 * 7 * 3), Each(Pair(_, 1u))));
    ASSERT_TRUE(camera.start(1));
    system.board.isp().set_detail(chip::Detail::coarse);
    // The result is an optional, so this fails both when there is no session and when it has
    // another number. Had the old session survived, its number would still be in use.
    EXPECT_EQ(jobs.start(GENERAL_PROCESSING_STRIP), 0) << "the camera's stop has ended the session";
    EXPECT_TRUE(warps(shifted(0)));
}

/// The engine serves the first camera first, so the other's strip is the last.
TEST_F(HostPictures, StripsThatAnotherCamerasHaveOvertakenBlockNobody) {
    system.board.isp().set_detail(chip::Detail::none);
    ASSERT_TRUE(camera.start(1 << tele));
    const auto session = jobs.start(GENERAL_PROCESSING_STRIP);
    // Each camera has a session of its own, and both get the very same request.
    ASSERT_TRUE(session && camera.ask<CISP_CMD_CH_GENERAL_PROCESS_START>(
                               tele, {.type = GENERAL_PROCESSING_STRIP}));
    const Request strip = slow(*session);
    for (int i = 0; i < 12; ++i) {
        // Two strips of the wide camera are sent before the other camera's and ten more behind it.
        if (i == 2) {
            ASSERT_TRUE(camera.ask<CISP_CMD_CH_GENERAL_PROCESS>(tele, strip));
        }
        // Twelve are more than may wait at once, so a refusal is expected now and then; it is
        // tried again a millisecond later. Only the 500th refusal of the same strip counts as
        // being blocked.
        for (int tries = 0; jobs.send(strip) != 0; pass(1))
            ASSERT_LT(++tries, 500) << i;
    }
    ASSERT_TRUE(jobs.wait());
    pass(50);
    // With all strips done there must be room at the first try.
    EXPECT_EQ(jobs.send(strip), 0);
}

TEST_F(HostPictures, ASessionEndsWithASleep) {
    // The second life shows that the number 0 is free again after the sleep and that a new session
    // works without another start of the camera.
    for (int life = 0; life < 2; ++life) {
        ASSERT_EQ(jobs.start(GENERAL_PROCESSING_STRIP), 0);
        EXPECT_TRUE(warps(shifted(0)));
        system.board.isp().set_detail(chip::Detail::none);
        const Request strip = slow(0);
        // These are to be under way when the sleep begins; their memory must come back all the
        // same.
        for (int i = 0; i < 3; ++i)
            ASSERT_EQ(jobs.send(strip), 0);
        ASSERT_TRUE(system.sleep());
        EXPECT_TRUE(jobs.wait());
        system.board.isp().set_detail(chip::Detail::coarse);
        EXPECT_EQ(jobs.send(shifted(0)), GENERAL_PROCESS_ERROR_REQUEST) << "nobody would run it";
    }
}

// `own` stays open throughout. If the sessions of the stopped camera were kept, they and `own`
// would be one more than `MAX_GENERAL_PROCESS_SESSIONS` by the last turn.
TEST_F(HostPictures, ASessionEndsWithTheCameraOfItsClient) {
    const auto own = jobs.start(GENERAL_PROCESSING_STRIP);
    for (std::size_t client = 0; client < MAX_GENERAL_PROCESS_SESSIONS; ++client) {
        ASSERT_TRUE(camera.start(1 << tele));
        EXPECT_TRUE(
            camera.ask<CISP_CMD_CH_GENERAL_PROCESS_START>(tele, {.type = GENERAL_PROCESSING_STRIP}))
            << client;
        // Mode 1 stops just the channels in the mask, so the wide camera and its session go on.
        ASSERT_TRUE(camera.ask<CISP_CMD_STOP>({.mode = 1, .channelMask = 1 << tele}));
    }
    EXPECT_TRUE(own && warps(shifted(*own)));
}

TEST_F(HostPictures, InvalidRequestsAreFlaggedAndTheNextOneRuns) {
    // Makes a spoiler from an edit of a warp. The edit comes before the parameter block is built,
    // and the whole request is replaced by the new one. The inner function copies `edit`, because
    // it is called long after `tile` has returned.
    const auto tile = [&](auto edit) {
        return [=, this](Request& it) {
            gp::Warp warp = gp::Warp().add(all, all, gp::shift(0, 0));
            edit(warp.info);
            it = jobs.request(0, in, gp::parameter_block({.warp = warp}), out);
        };
    };
    // Each of them spoils one thing in a request that is good otherwise, so a refusal can be laid
    // to that one thing.
    const std::function<void(Request&)> spoilers[] = {
        [](Request& it) { it.sessionId = 1; },
        [](Request& it) { it.sessionId = 12; },
        [](Request& it) { it.outputTot = 6; },
        [](Request& it) { it.inputImage.picture.format = 9; },
        [](Request& it) { it.outputData[0].picture.format = 2; },
        [](Request& it) { it.outputData[0].planes.second.buffer = 64; },
        [](Request& it) { it.inputParameter.size = 100; },
        tile([](auto& it) { it.tileCount = 33; }),
        tile([](auto& it) { it.tiles[0].warpSliceCount = 49; }),
        tile([](auto& it) { it.tiles[0].warpSliceHeight = 48; }),
        tile([](auto& it) { it.tiles[0].warpSliceHeight = 256; }),
    };
    // Not a type of session but their count. The refusal must not use up a number either: the next
    // session is expected to be 0.
    EXPECT_FALSE(jobs.start(GENERAL_PROCESSING_TOT));
    ASSERT_EQ(jobs.start(GENERAL_PROCESSING_STRIP), 0);
    for (int row = 0; const auto& spoil : spoilers) {
        // A fresh request each time, or the faults would add up and hide one another.
        Request request = shifted(0);
        spoil(request);
        EXPECT_EQ(jobs.send(request), GENERAL_PROCESS_ERROR_REQUEST) << row++;
    }
    auto generic = jobs.request(gp::operation_list({}), gp::action_list({}), {in});
    generic.buffers[0].type = 2;
    EXPECT_EQ(jobs.send(generic), GENERAL_PROCESS_ERROR_REQUEST);
    generic.bufferTot = 17;
    EXPECT_EQ(jobs.send(generic), GENERAL_PROCESS_ERROR_REQUEST);

    // These pass the controller. They mustn't count as waiting for ever.
    sCIspGeneralProcessParamImage image = {};
    // `shifted` passes these settings along with a good warp. The complaint in the log shows that
    // the request was looked at behind the controller.
    image.ltmMode = GENERAL_PROCESS_MODE_MANUAL;
    // Nine are more than the seven that may wait. If these stayed in the count, the good request
    // on session 0 at the end would be refused.
    for (int i = 0; i < 9; ++i)
        EXPECT_FALSE(warps(shifted(0, image)));
    pass(20);
    EXPECT_THAT(log, HasSubstr("Manual LTM setting not supported."));

    // Session 0 is still open, so this one gets the next number.
    EXPECT_EQ(jobs.start(GENERAL_PROCESSING_VISION), 1);
    // A session for vision doesn't carry out a warp.
    EXPECT_FALSE(warps(shifted(1)));
    EXPECT_TRUE(jobs.stop(1));
    EXPECT_TRUE(warps(shifted(0))) << "another session's stop leaves this one running";
    EXPECT_THAT(jobs.returns(), Each(Pair(_, 1u)));
}

// Its pictures and its settings belong together: 10 bits, and a black level of 64 that `raw` adds
// and `settings` names. Change both or neither.
struct HostRawPictures : HostPictures {
    /// Grey, at that level above a black of 64.
    chip::HostJobs::Picture raw(std::uint16_t w, std::uint16_t h, std::uint16_t level) {
        const auto it = jobs.picture(w, h, CISP_INPUT_FORMAT_RAW10);
        // The stride counts bytes and a pixel takes two, hence the half. Whole rows are filled,
        // along with what lies beyond the width.
        std::fill_n(reinterpret_cast<std::uint16_t*>(it.luma), it.stride / 2 * h, 64 + level);
        return it;
    }
    // Gives a new set at each call, so a test may change its own without touching another's. There
    // is no warp in it.
    static gp::Parameters settings() {
        gp::Parameters it = {sCIspGeneralProcessParamSensor{}, sCIspGeneralProcessParamImage{}};
        it.sensor->bitDepth = 10;
        it.sensor->blackLevel = 64;
        it.image->totalGain = 273; // all of it goes into stretching the range
        it.image->blcEnable = 1;
        return it;
    }
};

TEST_F(HostRawPictures, AreDevelopedWithTheHostsGainAndMatrix) {
    const auto session = jobs.start(GENERAL_PROCESSING_RAW);
    ASSERT_TRUE(session);
    const auto developed = [&](std::uint16_t level, const gp::Parameters& parameters) {
        // A 1 that is still there afterwards means that nothing was written. The chroma lies
        // behind the luma and has half its size, hence three halves.
        std::fill_n(out.luma, out.stride * height * 3 / 2, std::byte{1});
        const Request request =
            jobs.request(*session, raw(512, 256, level), gp::parameter_block(parameters), out);
        EXPECT_TRUE(jobs.send(request) == 0 && jobs.wait());
        // One offset serves both planes. Row 32 is the middle of the chroma's 64 rows and a
        // quarter down the luma's 128, which is as good in an even picture. Column 128 is even, so
        // it meets the first byte of a chroma pair and the next byte is the second.
        const std::size_t middle = out.stride * (height / 4) + width / 2;
        return std::array{int(out.luma[middle]), int(out.chroma[middle]),
                          int(out.chroma[middle + 1])};
    };
    gp::Parameters parameters = settings();
    const auto dark = developed(50, parameters), bright = developed(200, parameters);
    EXPECT_GT(bright[0], dark[0] + 30);
    // Grey has no colour, which is 128 in both chroma values.
    EXPECT_NEAR(bright[1], 128, 2);
    EXPECT_NEAR(bright[2], 128, 2);
    gp::Parameters expanded = settings();
    // Naming the white level and expanding the range must leave the brightness as it was.
    expanded.sensor->whiteLevel = 1023;
    expanded.sensor->rangeExpansion = 1;
    EXPECT_NEAR(developed(50, expanded)[0], dark[0], 2);
    // Four times the gain on a level of 50 has to look like the plain gain on 200.
    parameters.image->totalGain *= 4;
    EXPECT_NEAR(developed(50, parameters)[0], bright[0], 2);
    parameters.image->awbMode = GENERAL_PROCESS_MODE_MANUAL;
    parameters.image->ccm[0] = 4096;
    EXPECT_GT(developed(50, parameters)[2], 160) << "only red is left";
    parameters.sensor->firstPixel = 4;
    // The filler of 1 has survived: the request was taken and its buffers came back, but no
    // picture was made.
    EXPECT_EQ(developed(50, parameters)[0], 1);

    chip::PreviewStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(small_configuration, 256, 128) && stream.start() &&
                stream.wait_for_pictures(1) && stream.stop());
    EXPECT_NEAR(developed(200, settings())[0], bright[0], 2) << "the session outlives a stream";

    // A burst's raw copies are only for photographs.
    sCIspBracketingTuningInfo burst = {};
    // Sets the wide camera to make raw copies in a burst, then develops a picture whose settings
    // speak of a bracket. It must come out as bright as without.
    burst.bracketCount = 1;
    burst.brackets[0].pdcRawEnable = 1;
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_BRACKETING_TUNING_SET>(wide, {.value = burst}));
    parameters = settings();
    parameters.image->bracketMode = AE_BRACKET_MODE_UNIFIED;
    EXPECT_NEAR(developed(200, parameters)[0], bright[0], 2);
    EXPECT_TRUE(jobs.stop(*session));
    EXPECT_THAT(jobs.returns(), Each(Pair(_, 1u)));
}

/// Each as it would be alone. Raw pixels have lost their black level.
TEST_F(HostRawPictures, SeveralOutputsOfAnyFormat) {
    constexpr std::uint16_t w = 512, h = 256;
    const auto session = jobs.start(GENERAL_PROCESSING_RAW);
    ASSERT_TRUE(session);
    const auto small = jobs.picture(w / 4, h / 4, GENERAL_PROCESS_OUTPUT_YCC420),
               in_one_plane = jobs.picture(w, h, GENERAL_PROCESS_OUTPUT_YCC422),
               pixels = jobs.picture(w, h, GENERAL_PROCESS_OUTPUT_RAW);
    // `bytes` is the distance from one pixel to the next in the plane: 1 for plain luma, 2 where
    // luma and chroma alternate or a pixel has 16 bits. The local `width` and `height` hide the
    // fixture's, as these pictures differ in size.
    const auto middle = [](const chip::HostJobs::Picture& it, unsigned bytes) {
        const auto& [width, height] = std::pair(it.image.picture.width, it.image.picture.height);
        return it.luma + it.stride * (height / 2) + bytes * (width / 2);
    };
    Request request = jobs.request(*session, raw(w, h, 200), gp::parameter_block(settings()), out);
    // The first output is `out`, which `jobs.request` has put there. The other three follow it.
    request.outputTot = 4;
    request.outputData[1] = in_one_plane.image;
    request.outputData[2] = pixels.image;
    request.outputData[3] = small.image;
    ASSERT_TRUE(jobs.send(request) == 0 && jobs.wait());
    const int luma = int(*middle(out, 1));
    EXPECT_GT(luma, 60);
    // All are made from the same even grey, so size and format must not change the brightness.
    EXPECT_NEAR(int(*middle(small, 1)), luma, 1);
    EXPECT_NEAR(int(middle(in_one_plane, 2)[0]), luma, 1);
    EXPECT_NEAR(int(middle(in_one_plane, 2)[1]), 128, 2);
    // From 10 to 14 bits is a shift by 4: 200 becomes 3200. A black level left in would add 64 <<
    // 4, which is 1024 and far beyond the 300 allowed.
    EXPECT_NEAR(*reinterpret_cast<std::uint16_t*>(middle(pixels, 2)), 200 << 4, 300) << "14 bits";

    // One whose memory is too small is left out.
    *middle(small, 1) = {};
    // 1024 bytes for a picture that needs 512 * 256 * 2. The small picture stands behind this one
    // in the list, so finding it made again shows that the rest went on.
    const auto size = std::exchange(request.outputData[2].planes.first.size, 1 << 10);
    ASSERT_TRUE(jobs.send(request) == 0 && jobs.wait());
    EXPECT_NEAR(int(*middle(small, 1)), luma, 1);
    request.outputData[2].planes.first.size = size;

    // One that can't be made leaves all of them undone.
    *middle(out, 1) = {};
    // The last output is the one that can't be made, yet the first stays empty as well. The
    // request is still taken and its memory returned.
    request.outputData[3].picture.format = GENERAL_PROCESS_OUTPUT_FACE_MAPS;
    EXPECT_TRUE(jobs.send(request) == 0 && jobs.wait());
    EXPECT_EQ(int(*middle(out, 1)), 0);
    EXPECT_THAT(jobs.returns(), Each(Pair(_, 1u)));
}

/// More than the engine takes at once, and than end with a stream's last frame.
struct ManyHostRawPictures : HostRawPictures {
    static constexpr std::uint16_t size = 1024;
    // Sends three requests of four outputs each, twelve pictures from a source of 4096 by 4096,
    // and returns without waiting for them. It starts its own session, so it can be called again
    // after a sleep.
    void send() {
        const auto session = jobs.start(GENERAL_PROCESSING_RAW);
        ASSERT_TRUE(session);
        const auto source = raw(4 * size, 4 * size, 200);
        const gp::Bytes parameters = gp::parameter_block(settings());
        for (int i = 0; i < 3; ++i) {
            Request request = jobs.request(*session, source, parameters, out);
            request.outputTot = 4;
            // Replaces all outputs, also the `out` that the request was built with. `made` keeps
            // the pictures for `complete`.
            for (auto& output : std::span(request.outputData).first(request.outputTot))
                output = made.emplace_back(jobs.picture(size, size, GENERAL_PROCESS_OUTPUT_YCC420))
                             .image;
            ASSERT_EQ(jobs.send(request), 0);
        }
    }
    std::vector<bool> complete() const {
        std::vector<bool> them;
        // Looks at one pixel in the last row: if the end of a picture has been written, it counts
        // as whole. This takes new memory to be zero and the grey to be anything else.
        for (const chip::HostJobs::Picture& it : made)
            them.push_back(it.luma[it.stride * (size - 1) + size / 2] != std::byte{});
        return them;
    }
    std::vector<chip::HostJobs::Picture> made;
};

TEST_F(ManyHostRawPictures, AreAllMadeHoweverManyWait) {
    send();
    ASSERT_TRUE(jobs.wait());
    EXPECT_THAT(complete(), Each(true));
}

TEST_F(ManyHostRawPictures, AreAllMadeThoughAPreviewEnds) {
    chip::PreviewStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(small_configuration, 256, 128) && stream.start() &&
                stream.wait_for_pictures(1));
    // Sent while the preview runs, so that its stop finds them waiting.
    send();
    ASSERT_TRUE(stream.stop() && jobs.wait());
    EXPECT_THAT(complete(), Each(true));
}

/// Previews wait before the picture then, and no frame comes that would push them out.
TEST_F(HostRawPictures, AreMadeThoughAPreviewEndsWhoseBuffersTheHostHasKept) {
    chip::PreviewStream stream(camera, wide);
    const auto session = jobs.start(GENERAL_PROCESSING_RAW);
    ASSERT_TRUE(session && stream.configure(small_configuration, 256, 128) && stream.start() &&
                stream.wait_for_pictures(1));
    // Nobody takes the previews any more, so their buffers don't return to the camera. The pause
    // lets the stream use up those it has.
    camera.listen(wide, nullptr);
    pass(300);
    // Clears the pixel and keeps a reference to it, so reading `last` at the end gives what the
    // request has written. It lies in the last row, so the picture must be complete.
    const std::byte& last = out.luma[out.stride * (height - 1) + width / 2] = {};
    ASSERT_EQ(
        jobs.send(jobs.request(*session, raw(512, 256, 200), gp::parameter_block(settings()), out)),
        0);
    ASSERT_TRUE(stream.stop() && jobs.wait());
    EXPECT_GT(int(last), 60);
}

TEST_F(ManyHostRawPictures, LetTheLastCameraEnd) {
    send();
    // The stop comes while requests wait. It must neither keep their memory nor time out on the
    // engine, and the camera must start again.
    ASSERT_TRUE(camera.stop() && jobs.wait() && camera.start(1));
    EXPECT_THAT(log, testing::Not(HasSubstr("No response from ispEngine")));
}

TEST_F(ManyHostRawPictures, LetTheCameraSleep) {
    send();
    ASSERT_TRUE(system.sleep() && jobs.wait());
    // What the sleep has cut off may be unfinished; only the second batch is to be judged.
    made.clear();
    send();
    ASSERT_TRUE(jobs.wait());
    EXPECT_THAT(complete(), Each(true));
}

TEST_F(ManyHostRawPictures, AreAtRestWhenTheirCameraHasEnded) {
    constexpr std::uint32_t given_channels = 1;
    // Another camera goes on, so the stop below ends one channel and not the whole system.
    ASSERT_TRUE(camera.start(1 << front));
    send();
    ASSERT_TRUE(camera.ask<CISP_CMD_STOP>({.mode = given_channels, .channelMask = 1 << wide}) &&
                jobs.wait());
    // Some pictures may be whole and others not. What counts is that none is finished later, in
    // memory that the host has back already.
    const std::vector<bool> before = complete();
    pass(100);
    EXPECT_EQ(complete(), before);
    EXPECT_THAT(log, testing::Not(HasSubstr("No response from ispEngine")));
    EXPECT_TRUE(camera.start(1 << wide));
}

/// The first request's outputs wait while the second is taken.
TEST_F(HostRawPictures, OfTwoSensorsHaveEachItsNoise) {
    constexpr std::uint16_t size = 1024;
    const auto session = jobs.start(GENERAL_PROCESSING_RAW);
    // One session serves both sensors; which one a picture is from is told by the id in its
    // parameters.
    const auto ids = std::array{camera.ask<CISP_CMD_CH_HW_INFO_GET>(wide)->value.sensorId,
                                camera.ask<CISP_CMD_CH_HW_INFO_GET>(tele)->value.sensorId};
    ASSERT_TRUE(session);
    const auto source = raw(size, size, 200);
    // A fixed seed, so each run has the same noise.
    std::mt19937 random(1);
    // Adds 0 to 31 to each pixel. Without noise in the picture, the two noise models would have
    // nothing to treat differently.
    for (std::size_t i = 0; i < source.stride / 2 * size; ++i)
        reinterpret_cast<std::uint16_t*>(source.luma)[i] += random() % 32;
    std::vector<chip::HostJobs::Picture> made;
    const auto request = [&](std::size_t sensor) {
        gp::Parameters parameters = settings();
        parameters.sensor->sensorId = ids[sensor];
        // Far apart on purpose, so the results can't come out equal by chance.
        std::ranges::fill(parameters.sensor->noiseModel, sensor == 0 ? 1 << 8 : 1 << 22);
        Request it = jobs.request(*session, source, gp::parameter_block(parameters), out);
        it.outputTot = 4;
        for (auto& output : std::span(it.outputData).first(it.outputTot))
            output =
                made.emplace_back(jobs.picture(size, size, GENERAL_PROCESS_OUTPUT_YCC420)).image;
        return it;
    };
    // Both are sent before any waiting, so the second request's settings arrive while outputs of
    // the first may still be due.
    ASSERT_EQ(jobs.send(request(0)), 0);
    ASSERT_EQ(jobs.send(request(1)), 0);
    ASSERT_TRUE(jobs.wait());
    const auto alike = [&](std::size_t a, std::size_t b) {
        return std::equal(made[a].luma, made[a].luma + made[a].stride * size, made[b].luma);
    };
    // 0 to 3 belong to the first request and 4 is the first of the second. If the later noise
    // model reached outputs that still waited, one of these would differ from 0.
    for (std::size_t i = 1; i < 4; ++i)
        EXPECT_TRUE(alike(0, i)) << i;
    EXPECT_FALSE(alike(0, 4));
}

TEST_F(HostRawPictures, StripsThatWaitedBehindThemAreForgottenWithTheirSession) {
    constexpr std::uint16_t size = 2048;
    const auto session = jobs.start(GENERAL_PROCESSING_RAW),
               strips = jobs.start(GENERAL_PROCESSING_STRIP);
    ASSERT_TRUE(session && strips);
    // Shows that the session works before anything stands in its way.
    ASSERT_TRUE(warps(shifted(*strips)));
    const auto made = jobs.picture(size, size, GENERAL_PROCESS_OUTPUT_RAW);
    Request request =
        jobs.request(*session, raw(size, size, 200), gp::parameter_block(settings()), made);
    // As many outputs as a request holds, all into the same memory, as only the time they take
    // matters.
    request.outputTot = std::size(request.outputData);
    std::ranges::fill(request.outputData, made.image);
    const Request strip = shifted(*strips);
    for (int i = 0; i < 3; ++i)
        ASSERT_EQ(jobs.send(request), 0);
    // Six, so they stay below the seven that may wait and none is refused.
    for (int i = 0; i < 6; ++i)
        ASSERT_EQ(jobs.send(strip), 0) << i;
    ASSERT_TRUE(jobs.stop(*strips) && jobs.wait());
    // If the six were still counted or still in line, the new session's strip would be refused or
    // stuck.
    const auto again = jobs.start(GENERAL_PROCESSING_STRIP);
    EXPECT_TRUE(again && warps(shifted(*again)));
}

struct HostRawPicturesWithADefect : HostRawPictures {
    // Done in the constructor because `SetUp` starts the camera, and the sensor with its
    // calibration has to be fitted before that.
    HostRawPicturesWithADefect() {
        chip::calibration::Module module;
        constexpr chip::StuckPixel defects[] = {{400, 300}};
        system.cameras.fit(wide, chip::imx414,
                           {.nvm = chip::calibration::imx414_image(module, defects)});
    }
};

/// It stands out too little to be found in a picture.
TEST_F(HostRawPicturesWithADefect, OnlyTheListOfTheSensorsModeMendsIt) {
    constexpr std::uint16_t mode = 0, w = 1024, h = 512, grey = 64 + 200, faint = grey + 20;
    chip::PreviewStream stream(camera, wide);
    const auto session = jobs.start(GENERAL_PROCESSING_RAW);
    // The list gives places in the picture of this mode, so they need not be the 400 and 300 of
    // the sensor.
    const auto listed =
        camera.ask<CISP_CMD_CH_SENSOR_STATIC_DPC_GET>(wide, {.configuration = mode});
    ASSERT_TRUE(session && listed && stream.configure(mode, 1056, 756) && stream.start());
    const auto [x, y, weights] = listed->defects[0];
    // The raw picture of this test is 1024 by 512, and the defect must fall inside it to be drawn.
    ASSERT_TRUE(x < w && y < h) << x << ' ' << y;

    // A single pixel decides here, so the engine has to be simulated exactly.
    system.board.isp().set_detail(chip::Detail::exact);
    const auto source = raw(w, h, 200), made = jobs.picture(w, h, GENERAL_PROCESS_OUTPUT_RAW);
    const auto pixel = [&](const chip::HostJobs::Picture& it, unsigned column) -> std::uint16_t& {
        return reinterpret_cast<std::uint16_t*>(it.luma + it.stride * y)[column];
    };
    // The defect is drawn by hand, 20 above the grey. The stream's own pictures play no part.
    pixel(source, x) = faint;
    const auto stands_out = [&](std::uint16_t itsMode, std::uint8_t mends) {
        gp::Parameters parameters = settings();
        std::ranges::fill(parameters.sensor->noiseModel, 1 << 20);
        parameters.sensor->sensorMode = itsMode;
        parameters.image->mendKnownDefects = mends;
        EXPECT_TRUE(
            jobs.send(jobs.request(*session, source, gp::parameter_block(parameters), made)) == 0 &&
            jobs.wait());
        // 20 levels of 10 bits are 320 of 14, so a pixel left alone clears the 100 easily. It is
        // compared with one eight columns on, which is plain grey.
        return pixel(made, x) > pixel(made, x + 8u) + 100;
    };
    EXPECT_TRUE(stands_out(mode, 0));
    // Mending is switched on, but by the list of another mode, which doesn't name this place.
    EXPECT_TRUE(stands_out(mode + 1, 1));
    EXPECT_FALSE(stands_out(mode, 1));
    EXPECT_TRUE(stream.stop());
}

TEST_F(HostRawPictures, RandomOnesComeBackAndLeaveTheStreamRunning) {
    std::mt19937 random(7);
    // Changes about one field in eight. The random shift by 0 to 31 bits makes small values as
    // likely as huge ones; the cast then cuts them to the field's size.
    const auto rarely = [&](auto& field) {
        if (random() % 8 == 0)
            field = std::remove_cvref_t<decltype(field)>(random() >> random() % 32);
    };
    chip::PreviewStream stream(camera, wide);
    const auto session = jobs.start(GENERAL_PROCESSING_RAW);
    ASSERT_TRUE(session && stream.configure(small_configuration, 640, 480) && stream.start());
    // Just as large as the largest input below: 256 + 32 * 4 is 384, and 128 + 16 * 4 is 192.
    const auto source = raw(384, 192, 100);
    for (unsigned round = count_from("RAW_JOB_ROUNDS", 40); round != 0; --round) {
        gp::Parameters it = settings();
        auto& sensor = *it.sensor;
        auto& image = *it.image;
        // Its parameter block still holds the plain settings. It is replaced below, once the
        // fields have been spoiled.
        Request request = jobs.request(*session, source, gp::parameter_block(it), out);
        auto &from = request.inputImage.picture, &to = request.outputData[0].picture;
        from = {.width = std::uint16_t(256 + random() % 33 * 4),
                .height = std::uint16_t(128 + random() % 17 * 4),
                .format = std::uint16_t(CISP_INPUT_FORMAT_RAW16 + random() % 5)};
        sensor.whiteLevel = 1023;
        // The fold goes through the fields from left to right, so the order of this list decides
        // which random number each gets. Moving one changes all later rounds of the same seed.
        [&](auto&... fields) {
            (rarely(fields), ...);
        }(sensor.sensorId, sensor.noiseModel[0], sensor.noiseModel[3], sensor.blackLevel,
          sensor.whiteLevel, sensor.rangeExpansion, sensor.sensorMode, image.frameNumber,
          image.totalGain, image.cnfEnable, image.nfLuxParam, image.nfKnob, image.mendKnownDefects,
          image.sharpnessKnob, image.colorRangeMode, image.bracketingCapture, image.bracketMode,
          to.width, to.height);
        constexpr std::uint16_t formats[] = {
            GENERAL_PROCESS_OUTPUT_YCC420,    GENERAL_PROCESS_OUTPUT_YCC422,
            GENERAL_PROCESS_OUTPUT_YCC420_10, GENERAL_PROCESS_OUTPUT_YCC422_10,
            GENERAL_PROCESS_OUTPUT_RAW,       GENERAL_PROCESS_OUTPUT_FACE_MAPS};
        to.format = formats[random() % std::size(formats)];
        // A raw output gets the size of its input, whatever was drawn for it above.
        if (to.format == GENERAL_PROCESS_OUTPUT_RAW)
            std::tie(to.width, to.height) = std::pair(from.width, from.height);
        // Builds a second request just for its parameter block, now with the changed settings.
        // Session 0 has no effect here, since nothing else of it is used.
        request.inputParameter =
            jobs.request(0, source, gp::parameter_block(it), out).inputParameter;
        // The pixels aren't judged. Whatever the settings say, the request must be taken and its
        // memory must come back.
        ASSERT_TRUE(jobs.send(request) == 0 && jobs.wait()) << round;
    }
    // Two more pictures show that none of the odd requests has brought the stream to a halt.
    EXPECT_TRUE(stream.wait_for_pictures(2) && stream.stop() && jobs.stop(*session));
    EXPECT_THAT(jobs.returns(), Each(Pair(_, 1u)));
}

} // namespace
} // namespace camera::test
