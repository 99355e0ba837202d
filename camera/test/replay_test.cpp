// Recorded frames in the sensor's place, through the whole firmware and the models' input DMA.

#include "camera/controller/test/whole_camera.h"
#include "camera/demo/Cinema.h"
#include "camera/wire/properties.h"
#include "chip/devices/scene/scene.h"
#include "chip/host/camera/shading.h"

#include <random>

namespace camera::test {
namespace {

// Records a film of three frames from the sensor, then has the firmware read those files in place
// of the sensor's frames. Tests compare cinema.shown, what came out, with cinema.filmed, what was
// recorded, and may alter the files in between. A frame's origin tells the two sources apart: 0 is
// the sensor, 2 is a film.
struct Replay : WholeCamera {
    void SetUp() override {
        WholeCamera::SetUp();
        chip::Scene& scene = system.board.scene();
        scene.surfaces = chip::subjects::wall();
        ASSERT_TRUE(camera.start(1 << wide));
        // Halving the light gives the frames different levels, by which a test can tell which file
        // it is being shown.
        ASSERT_TRUE(cinema.record("film", 3, [&] { scene.light.lux /= 2; }));
    }
    // Points into the file's own bytes instead of copying them, so a change through it changes the
    // film that is ordered next. Resizing or replacing the file leaves an earlier block dangling;
    // fetch a new one after that.
    HostBlock block(const char* name) { return {files[name].data(), files[name].size()}; }
    // Waits by the coprocessor's clock, which has 24'000 ticks to the millisecond: 50 ms are
    // 1'200'000 ticks. It gives frames that mustn't come the time to come.
    void let_pass(std::uint64_t milliseconds) {
        chip::Coprocessor& core = camera.host().coprocessor();
        const std::uint64_t end = core.now() + milliseconds * 24'000;
        camera.host().wait([&] { return core.now() >= end; });
    }
    // Begins with a stop that has to succeed, so the stream must be running when this is called.
    // The second frame after the new start must be the sensor's and not black, which shows that no
    // film has outlived the stop.
    void expect_the_sensor_streams() {
        ASSERT_TRUE(cinema.stop() && cinema.start() && cinema.wait_for(2));
        EXPECT_EQ(cinema.shown[1].origin, 0);
        EXPECT_NE(cinema.shown[1].level, 0);
        EXPECT_TRUE(cinema.stop());
    }

    demo::Cinema cinema{camera, wide, binned};
    decltype(chip::RpcServer::files)& files = camera.rpc().files;
};

TEST_F(Replay, ALoopRepeatsItsFilesAtTheRecordedRate) {
    // The rate is stored in 256ths of a frame per second, so this is 30 frames per second.
    for (const char* const name : {"film-0.meta", "film-1.meta", "film-2.meta"})
        block(name).section<sCIspMetaDataSharedInput>()->frameRate = 30 * 256;
    ASSERT_TRUE(cinema.play("film", 3, true) && cinema.wait_for(5));
    // Without different levels the comparison below would also pass if one file were shown over
    // and over.
    EXPECT_NE(cinema.filmed[0].level, cinema.filmed[1].level);
    EXPECT_NE(cinema.filmed[1].level, cinema.filmed[2].level);
    // The film has three files, so the fourth and fifth frame shown are the first and second
    // again. The time goes on across the seam: it is 600'000 for the last file and 800'000 when
    // the first one returns.
    for (std::size_t i = 0; i < 5; ++i) {
        const auto &shown = cinema.shown[i], &filmed = cinema.filmed[i % 3];
        EXPECT_EQ(shown.level, filmed.level) << i;
        EXPECT_NEAR(shown.luma, filmed.luma, 1) << i;
        EXPECT_EQ(shown.time, 200'000 * (i + 1));
        EXPECT_EQ(shown.origin, 2);
    }
    expect_the_sensor_streams();
}

TEST_F(Replay, AChannelWithCompressedFramesShowsItsFilmsToo) {
    chip::PreviewStream stream(camera, wide);
    std::vector<unsigned> lumas;
    stream.on_picture = [&](const chip::PreviewStream::Picture& it) {
        lumas.push_back(it.ycc(it.width / 2, it.height / 2)[0]);
    };
    // The film is only ordered here; it begins when the preview stream starts. The compressed
    // format has to be chosen between the configuration and the start, so that the channel already
    // runs with it when the film arrives.
    ASSERT_TRUE(cinema.order("film", 3, true) && stream.configure(binned, 640, 360) &&
                camera.ask<CISP_CMD_CH_SIF_PIXEL_FORMAT_SET>(
                    wide, {.format = FE_PIXEL_FORMAT_RAW10, .compress = 1}) &&
                stream.start() && stream.wait_for_pictures(3) && stream.stop());
    for (std::size_t i = 0; i < 3; ++i)
        EXPECT_NEAR(lumas[i], cinema.filmed[i].luma, 2) << i;
}

/// The sensor interface leaves out rows that such a picture doesn't show.
TEST_F(Replay, AZoomedFilmShowsWhatItsPreviewShowed) {
    constexpr std::uint32_t full_size = 1;
    // A pale bar across the middle gives the zoomed picture another brightness than the wall
    // around it, so a picture of the wrong rows would show in the luma.
    system.board.scene().surfaces.push_back(
        {.area = chip::Area::around(0, 0, 0.5f, 0.05f), .colour = chip::grey(0.9f)});
    demo::Cinema near(camera, wide, full_size);
    // Waits for five more frames because a zoom needs some to take effect. It can therefore be
    // called only while the stream runs.
    const auto zoom = [&] {
        return camera.ask<CISP_CMD_CH_ZOOM_FACTOR_SET>(wide, {.value = 0x800}) && near.wait_for(5);
    };
    ASSERT_TRUE(near.record("near", 2, [&] { EXPECT_TRUE(zoom()); }));
    // Makes sure that the sensor interface really has left out rows at the top; otherwise the test
    // would prove nothing.
    EXPECT_GT(block("near-0.meta").section<sCIspMetaDataSharedInput>()->sensorReadOutCropRect.y, 0);
    ASSERT_TRUE(near.play("near", 2, true) && zoom());
    // The last frame is taken, as the first ones may have been shown before the zoom was reached.
    EXPECT_NEAR(near.shown.back().luma, near.filmed[0].luma, 3);
    EXPECT_TRUE(near.stop());
}

TEST_F(Replay, TheHostCanChooseAnotherRate) {
    // Measures from the first frame to the fifth, which makes four intervals and leaves out the
    // time that the start takes. The rate is written before the film is ordered.
    const auto time_of_four = [&](std::uint32_t rate) {
        constexpr std::uint32_t replay_rate = 0x573;
        chip::Coprocessor& core = camera.host().coprocessor();
        EXPECT_TRUE(
            camera.ask<CISP_CMD_CH_PROPERTY_WRITE>(wide, {.property = replay_rate, .value = rate}));
        EXPECT_TRUE(cinema.play("film", 3, true) && cinema.wait_for(1));
        const std::uint64_t begin = core.now();
        EXPECT_TRUE(cinema.wait_for(5));
        const std::uint64_t milliseconds = (core.now() - begin) / 24'000;
        EXPECT_TRUE(cinema.stop());
        return milliseconds;
    };
    // Five frames per second are 200 ms for each, so four intervals take about 800 ms at the
    // recorded rate. The check below asks for more than 600.
    for (const char* const name : {"film-0.meta", "film-1.meta", "film-2.meta"})
        block(name).section<sCIspMetaDataSharedInput>()->frameRate = 5 * 256;
    const std::uint64_t recorded = time_of_four(0);
    EXPECT_GT(recorded, 4 * 150);
    // Neither value counts as a rate. If 1 were taken for one frame per second, the four intervals
    // would last 4000 ms instead of the recorded 800.
    for (const std::uint32_t bit_of_manual_control : {1u, 1u << 31})
        EXPECT_NEAR(time_of_four(bit_of_manual_control), recorded, 60);
    EXPECT_NEAR(time_of_four(30), 4 * 33, 60);
    EXPECT_GT(time_of_four(2), 4 * 500 - 60);
}

TEST_F(Replay, AFilmEndsAndTheNextOrderIsAnsweredWhenItHasRun) {
    // A film that isn't repeated leaves the stream running behind its last frame. That is why a
    // further order can be given below without a new start.
    ASSERT_TRUE(cinema.play("film", 2, false) && cinema.wait_for(2));
    let_pass(100);
    EXPECT_EQ(cinema.shown.size(), 2);
    const std::uint64_t asked = system.wrapper.isp_config().bandwidth_override().read(0, 4);
    EXPECT_EQ(asked & 0x80008000, 0) << "the memory may slow down";
    // An order for a single frame names its files without a number, unlike the "film-2" that they
    // are copied from.
    files["one.raw"] = files["film-2.raw"];
    files["one.meta"] = files["film-2.meta"];
    // The count goes on from the first film: two frames have been shown, so the new film's is the
    // third, at shown[2].
    ASSERT_TRUE(cinema.order("one", 1, false) && cinema.wait_for(3));
    EXPECT_EQ(cinema.shown[2].level, cinema.filmed[2].level);
    // There are no files of this name, so the order itself is refused.
    EXPECT_FALSE(cinema.order("none", 1, false));
    expect_the_sensor_streams();
}

/// Its sender holds up every other command.
TEST_F(Replay, AnOrderWhoseFilmFindsNoBuffersFailsAndTheCameraCanBeStopped) {
    ASSERT_TRUE(cinema.play("film", 2, false) && cinema.wait_for(2));
    // With no listener, nobody hands in again the buffers that the next command makes the channel
    // return. The film that is ordered then has nothing to be written to, and its order must be
    // answered with a failure instead of waiting for ever.
    camera.listen(wide, nullptr);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_BUFFER_RETURN>(wide));
    EXPECT_FALSE(cinema.order("film", 2, false));
    EXPECT_THAT(log, testing::HasSubstr("the replay ends at frame 0"));
    expect_the_sensor_streams();
}

TEST_F(Replay, AFilmThatIsOrderedAtRestIsShownWhenTheCameraWakes) {
    ASSERT_TRUE(cinema.play("film", 2, false) && cinema.wait_for(2));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}));
    // The order is accepted while the camera rests, and its two frames come after waking: two from
    // before and two new ones make the four that are waited for.
    ASSERT_TRUE(cinema.order("film", 2, false));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0}) && cinema.wait_for(4));
    expect_the_sensor_streams();
}

TEST_F(Replay, OneThatIsCalledOffLeavesTheNextStreamsBurstsTheirFocus) {
    // An order for 0 frames calls off the one before it. The start that follows must then bring
    // the sensor's frames, and a burst must be able to hold its focus, which a pending film would
    // have prevented.
    ASSERT_TRUE(cinema.order("film", 3, false) && cinema.order("film", 0, false) &&
                cinema.start() && cinema.wait_for(2));
    EXPECT_EQ(cinema.shown[1].origin, 0);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(wide, {.count = 2}));
    EXPECT_EQ(
        camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {.property = property::focus_hold})->value, 1u);
    EXPECT_TRUE(cinema.stop());
}

/// The host has memory for one block more at each try.
TEST_F(Replay, OneWhoseStartFailsIsOverAndBurstsHaveTheirFocus) {
    unsigned granted = 0, tries = 0;
    chip::PreviewStream stream(camera, wide);
    ASSERT_TRUE(stream.configure(binned, 528, 378) && cinema.order("film", 3, false));
    // Only requests for new memory are counted: those have no address yet and a size. Others go
    // through even when nothing is granted, so that a failed start can give back what it had got.
    // An answer with address 0 tells the firmware that there is no memory.
    system.host.serve("SHAREDMALLOC", [&](const chip::RingMessage& request) {
        const bool asks = request.address == 0 && request.size != 0;
        if (asks && granted == 0) return chip::RingMessage{0, 0, request.argument};
        granted -= asks;
        return system.host.memory().answer(request);
    });
    // The first start gets no block, the second one, the third two, and so on. Each failure thus
    // comes one allocation later than the last, until a start succeeds; the limit keeps a start
    // that never does from running for ever.
    while (camera.ask<CISP_CMD_CH_START>(wide).status != done && tries < 100)
        granted = ++tries;
    // Enough for what the stream still needs, as the loop may have used up its last grant.
    granted = 100;
    ASSERT_TRUE(stream.start() && stream.wait_for_pictures(2) &&
                camera.ask<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>(wide, {.count = 2}));
    EXPECT_EQ(
        camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {.property = property::focus_hold})->value, 1u);
    EXPECT_TRUE(stream.stop());
}

// A wide camera with another sensor, fitted in the constructor because that has to happen before
// the firmware starts. The camera isn't started here: the tests do it themselves, one of them
// after arranging its scene.
struct ReplayOfTwoExposures : WholeCamera {
    static constexpr std::uint32_t two_exposures = 4;
    ReplayOfTwoExposures() { system.cameras.fit(wide, chip::imx414); }
    HostBlock block(const std::string& name) {
        auto& file = camera.rpc().files[name];
        return {file.data(), file.size()};
    }

    demo::Cinema cinema{camera, wide, two_exposures};
};

/// The sensor sends the rows of both, one behind the other.
TEST_F(ReplayOfTwoExposures, ItsFramesAreAsHighAsTheirPicture) {
    // The copy is recorded while the film is being played in a loop, so its block describes a
    // replayed frame. Its origin of 2 proves that, and its readout time can be compared with the
    // film's.
    ASSERT_TRUE(camera.start(1 << wide) && cinema.record("film", 2, [] {}) &&
                cinema.order("film", 2, true) && cinema.record("copy", 1, [] {}));
    const auto input = [&](const char* name) {
        return *block(name).section<sCIspMetaDataSharedInput>();
    };
    EXPECT_EQ(input("copy-0.meta").origin, 2);
    EXPECT_EQ(input("copy-0.meta").readoutTime, input("film-0.meta").readoutTime);
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("pellumSemaWait"))) << "each is measured";
}

TEST_F(ReplayOfTwoExposures, TellsWhereTheLensWasInEach) {
    ASSERT_TRUE(camera.start(1 << wide) &&
                camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
                    wide, {.section = CISP_META_DATA_SIFR, .enable = 1}) &&
                cinema.record("film", 2, [] {}));
    // Two different values show whether the exposures are mixed up, and both files get them
    // because either may be the one that is copied.
    for (const char* const name : {"film-0.meta", "film-1.meta"}) {
        block(name).section<sCIspMetaDataSharedRawProc>()->lensShift[0] = 3;
        block(name).section<sCIspMetaDataSharedSifr>()->lensShift[0] = 4;
    }
    ASSERT_TRUE(cinema.order("film", 2, true) && cinema.record("copy", 1, [] {}));
    EXPECT_EQ(block("copy-0.meta").section<sCIspMetaDataSharedRawProc>()->lensShift[0], 3);
    EXPECT_EQ(block("copy-0.meta").section<sCIspMetaDataSharedSifr>()->lensShift[0], 4);
}

/// In the light a card clips in the first exposure alone. In the dark there is no second one.
TEST_F(ReplayOfTwoExposures, HasTheHighlightsOfItsPreview) {
    chip::Scene& scene = system.board.scene();
    scene.surfaces = chip::subjects::grey_card(3);
    scene.surfaces.push_back( // where the picture's middle is: it shows a corner of the frame
        {.area = chip::Area::around(-0.172f, -0.18f, 0.12f, 0.12f), .colour = chip::grey(0.9f)});
    ASSERT_TRUE(camera.start(1 << wide) &&
                camera.ask<CISP_CMD_CH_META_DATA_ENABLE>(
                    wide, {.section = CISP_META_DATA_SIFR, .enable = 1}));
    constexpr std::pair<const char*, double> films[] = {{"light", 2000}, {"dark", 5}};
    for (const auto& [name, lux] : films) {
        scene.light.lux = lux;
        // The exposure gets 15 frames to follow the new light before a frame is recorded.
        ASSERT_TRUE(cinema.record(name, 2, [&] { cinema.wait_for(15); }));
    }
    // The round with the sections has to come first, as the second one removes them from the files
    // for good by setting their offset to 0.
    for (const bool told : {true, false})
        for (std::size_t i = 0; i < std::size(films); ++i) {
            const std::string name = films[i].first;
            for (const char* const end : {"-0.meta", "-1.meta"})
                if (!told) block(name + end).header()->offsets[CISP_META_DATA_SIFR] = 0;
            ASSERT_TRUE(cinema.play(name, 2, true) && cinema.wait_for(4) && cinema.stop());
            // Each film has two frames, and filmed goes on counting across films: "light" ends at
            // filmed[1], "dark" at filmed[3]. In the loop shown[3] is the second file again, so
            // the same frame is compared with itself.
            EXPECT_NEAR(cinema.shown[3].luma, cinema.filmed[2 * i + 1].luma, 3) << name << told;
        }
}

struct ReplayThatIsReadAtOnce : Replay {
    // The word has to be in the offer before the base class starts the system. The words before it
    // keep their values, or are 0 if there were none.
    void SetUp() override {
        constexpr std::size_t switches = 16;
        system.offer.words.resize(switches + 1);
        system.offer.words[switches] = 1 << 2;
        Replay::SetUp();
    }
};

// Here an order is answered before the stream runs. A refused one must neither keep the sensor
// from streaming nor replace a film that was accepted before it, so the film's second frame is
// still expected at the end.
TEST_F(ReplayThatIsReadAtOnce, AndRefusedChangesNothing) {
    EXPECT_FALSE(cinema.order("none", 1, false));
    ASSERT_TRUE(cinema.start() && cinema.wait_for(2) && cinema.stop());
    ASSERT_TRUE(cinema.order("film", 3, false));
    EXPECT_FALSE(cinema.order("none", 1, false));
    ASSERT_TRUE(cinema.start() && cinema.wait_for(2));
    EXPECT_EQ(cinema.shown[1].level, cinema.filmed[1].level);
    EXPECT_TRUE(cinema.stop());
}

TEST_F(ReplayThatIsReadAtOnce, CanBeOrderedTwice) {
    ASSERT_TRUE(cinema.order("film", 3, false) && cinema.order("film", 3, false));
    ASSERT_TRUE(cinema.start() && cinema.wait_for(2) && cinema.stop());
}

TEST_F(Replay, AFrameThatCannotBeReadEndsIt) {
    using Input = sCIspMetaDataSharedInput;
    // Looks the block up at each call, because the file is replaced in each round and its bytes
    // may have moved.
    const auto input = [&]() -> Input& { return *block("film-1.meta").section<Input>(); };
    const auto metadata = files["film-1.meta"], raw = files["film-1.raw"];
    // Missing files, files that are too short, and sizes or formats in the block that don't fit
    // the raw file. The frame before is sound in each case, so exactly one is shown.
    const std::function<void()> faults[] = {
        [&] { files.erase("film-1.meta"); },       [&] { files.erase("film-1.raw"); },
        [&] { files["film-1.raw"].resize(4096); }, [&] { files["film-1.meta"].resize(300); },
        [&] { input().size.height += 2; },         [&] { input().rawStride = 64; },
        [&] { input().pixelFormat = 200; },
    };
    for (int number = 0; const auto& fault : faults) {
        SCOPED_TRACE(number++);
        // Both files are restored before each fault, which also brings back one that was erased.
        files["film-1.meta"] = metadata;
        files["film-1.raw"] = raw;
        fault();
        log.clear();
        ASSERT_TRUE(cinema.play("film", 3, true) && cinema.wait_for(1));
        let_pass(50);
        EXPECT_EQ(cinema.shown.size(), 1);
        EXPECT_THAT(log, testing::HasSubstr("the replay ends at frame 1"));
        // The last round leaves its stream running, since the check behind the loop begins by
        // stopping it.
        if (&fault != std::end(faults) - 1) {
            ASSERT_TRUE(cinema.stop());
        }
    }
    expect_the_sensor_streams();
}

TEST_F(Replay, DamagedBlocksAndStopsAtAnyMomentDoNoHarm) {
    const char* const asked = std::getenv("REPLAY_ROUNDS");
    // A fixed seed makes the rounds the same in each run, so a failure can be repeated by its
    // round number. REPLAY_ROUNDS asks for more than the usual eight.
    std::mt19937 random(1);
    // Records the film again with shading and tones switched on, so that their data in the block
    // can be damaged too.
    ASSERT_TRUE(chip::start_shading_and_tones(camera, wide) && cinema.record("film", 3, [] {}));
    const auto sound = files["film-1.meta"];
    for (int round = 0; round < (asked ? std::atoi(asked) : 8); ++round) {
        auto& damaged = files["film-1.meta"] = sound;
        // Up to 199 bytes are overwritten. Every eighth goes into the first 1024, which would
        // rarely be hit in a large block; the others may fall anywhere.
        for (int count = random() % 200; count > 0; --count)
            damaged[random() % (count % 8 != 0 ? damaged.size() : 1024)] = std::byte(random());
        ASSERT_TRUE(cinema.play("film", 3, true)) << round;
        // Stops after 0 to 39 ms, at whatever step the replay has then reached.
        let_pass(random() % 40);
        ASSERT_TRUE(cinema.stop()) << round;
    }
    // The last round has stopped the stream, and the check that follows needs one to stop.
    ASSERT_TRUE(cinema.start());
    expect_the_sensor_streams();
}

} // namespace
} // namespace camera::test
