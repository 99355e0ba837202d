// Exposure in closed loop: the light reaches the firmware only through the sensor and the
// statistics, and the results act only through the sensor's registers.

#include "camera/common/services/CROIService.h"
#include "camera/controller/test/whole_camera.h"
#include "camera/demo/ExposureWatch.h"
#include "camera/wire/properties.h"
#include "chip/devices/scene/scene.h"

namespace camera::test {
namespace {

using demo::ExposureWatch;
using Reading = ExposureWatch::Reading;

// These are configuration numbers for configure(), not rates. Number 8 runs at 1/60 s a frame, as
// the checks of period_seconds below expect.
constexpr std::uint32_t at_60 = 8, at_240 = 3, from_memory = small_configuration;

// Each test changes the light through `lux` and then looks at the outcome from two sides: `watch`
// gives what the stream's pictures report, sensor() what the sensor itself is doing. The members
// are initialised before SetUp() runs, so `watch` exists before the camera has been started.
struct Exposure : WholeCamera {
    void SetUp() override {
        WholeCamera::SetUp();
        system.board.scene().surfaces = chip::subjects::grey_card();
        // The mask has one bit for each camera. Only these two run, so a test that needs the tele
        // has to stop the camera and start it with another mask.
        ASSERT_TRUE(camera.start(1 << wide | 1 << front));
    }
    /// A change of light takes two frames to show.
    testing::AssertionResult settles(ExposureWatch& it, unsigned frames = 40) {
        // Without these three pictures a reading from before the change, still stable and level,
        // could end the wait at once. The verdict then rests on the level of the last reading
        // alone, and its brightness goes into the failure message.
        if (it.watch(3).empty()) return testing::AssertionFailure() << "no pictures";
        it.watch(frames, [](const Reading& r) { return r.stable && ExposureWatch::is_level(r); });
        return testing::AssertionResult(ExposureWatch::is_level(it.last))
               << "brightness " << it.last.brightness;
    }
    // The steps short-circuit: nothing starts unless the configuration was accepted. It returns
    // only when the loop has settled, so the caller may take watch.last as its baseline.
    bool begin(std::uint32_t configuration = at_60) {
        return watch.configure(configuration) && watch.stream.start() && settles(watch);
    }
    // Returns the status instead of asserting, because some tests expect `failed` and not `done`.
    // It fits the commands whose record carries its setting in `value`; others are asked directly.
    template <eCIspCmdID id>
    auto set(auto value) {
        wire::RecordOf<id> record;
        record.value = value;
        return camera.ask<id>(wide, record).status;
    }
    template <eCIspCmdID id>
    auto get() {
        const auto answer = camera.ask<id>(wide);
        EXPECT_TRUE(answer);
        return answer->value;
    }
    const auto& sensor() { return system.cameras[wide].frame(); }

    // A reference into the scene: writing to it changes the light itself. It also stays valid when
    // a test assigns the whole `light`, since that overwrites the same object.
    double& lux = system.board.scene().light.lux;
    ExposureWatch watch{system, wide};
};

struct ExposureInEveryMode : Exposure, testing::WithParamInterface<std::uint32_t> {};
INSTANTIATE_TEST_SUITE_P(, ExposureInEveryMode, testing::Values(at_60, from_memory));

TEST_P(ExposureInEveryMode, FollowsTheLightAndThenRests) {
    ASSERT_TRUE(begin(GetParam()));
    // A copy, because watch.last moves on with the pictures.
    const Reading before = watch.last;
    lux *= 4;
    ASSERT_TRUE(settles(watch));
    // Four times the light needs a quarter of the exposure: 8000 before should become about 2000,
    // and 2000 * 4 / 8000 is 1. The estimate of the light has to rise by the same factor of four.
    EXPECT_NEAR(watch.last.exposure() * 4 / before.exposure(), 1, 0.09);
    EXPECT_NEAR(double(watch.last.lux) / before.lux, 4, 0.4);
    watch.watch(2);
    // The init-statement takes the settled value before watch(5) replaces watch.last. The
    // comparison is exact on purpose: under constant light the loop must stand still, not hover
    // around its target.
    for (const double settled = watch.last.exposure(); const Reading& it : watch.watch(5))
        EXPECT_EQ(it.exposure(), settled);
}

TEST_P(ExposureInEveryMode, StreamsThatBeginAgainStillFollowFaces) {
    // The number of the window that is configured for faces is also the number that the metadata
    // must name while a face is followed.
    constexpr std::uint16_t window = 3, same_size = 0x1000;
    constexpr std::uint32_t with_faces = 2;
    ASSERT_TRUE(begin(GetParam()));
    EXPECT_TRUE(camera.ask<CISP_CMD_VEMRA_CH_AF_WINDOW_FD_CONFIG>(
        wide, {.first = window, .second = same_size}));
    EXPECT_TRUE(camera.ask<CISP_CMD_VEMRA_CH_AF_FOCUS_NOW>(
        wide, {.value = {.strictness = with_faces, .secFocus = AF_CONTINUOUS_PEAK_TRACKING}}));
    std::uint32_t followed = 0;
    // The watch has its own handler here, so it is kept and called at the end of the new one.
    // Without that call the watch would get no more readings.
    const auto take = watch.stream.on_picture;
    watch.stream.on_picture = [&](const chip::PreviewStream::Picture& it) {
        constexpr std::size_t face_window = 156;
        const HostBlock block(it.metadata.data(), it.metadata.size());
        // A picture without this section leaves `followed` as it was. The bytes are copied out
        // because nothing promises that they are aligned for a 32-bit value.
        if (const std::span section = block.bytes(CISP_META_DATA_AF); !section.empty())
            std::memcpy(&followed, &section[face_window], sizeof(followed));
        take(it);
    };
    // The second time another engine makes the statistics.
    for (const bool elsewhere : {false, true}) {
        // The first round keeps the configuration and changes only the size of the output. The
        // second moves to the other parameter's configuration, so at_60 goes to from_memory and
        // the reverse.
        ASSERT_TRUE(watch.stream.stop() &&
                    (elsewhere ? watch.configure(GetParam() == at_60 ? from_memory : at_60)
                               : watch.stream.set_output(watch.stream.preview, 528, 378)) &&
                    watch.stream.start());
        // Each round hands in a new face with the current time, after the stream has started
        // again.
        _sROIInfoNode face = {};
        face.timeStamp = machine.now();
        face.numWindows = 1;
        face.windows[0].rect = {0.3f, 0.3f, 0.4f, 0.4f};
        EXPECT_EQ(CROIService::instance->AddROI(eROIIndex_Face, &face), 0);
        // Cleared so that the window seen in the previous round cannot satisfy the check in this
        // one.
        followed = 0;
        EXPECT_EQ(watch.watch(8).size(), 8);
        EXPECT_EQ(followed, window);
    }
}

TEST_F(Exposure, AStageIsOneUntilTheHostSeesAnotherScene) {
    constexpr std::size_t stage = 1; // of the classes
    lux = 300;
    // A nearly black background with a bright patch in the middle. Exposing for the whole picture
    // and exposing for the patch give clearly different results, which makes the switch between
    // them measurable.
    system.board.scene().surfaces = {{.colour = chip::grey(0.05f)},
                                     {chip::Area::around(0, 0, 0.8f, 0.6f), chip::grey(1), 1}};
    // Sixty frames pass before each reading, so that it shows where the loop ends up and not a
    // point on its way.
    const auto exposure = [&] {
        watch.watch(60);
        return watch.last.exposure();
    };
    EXPECT_EQ(set<CISP_CMD_VEMRA_CH_AE_METERING_MODE_SET>(METERING_MODE_FACES), done);
    ASSERT_TRUE(watch.configure(at_60) && watch.stream.start());
    const double usual = exposure();
    // Value-initialised, so the other classes have no confidence and only the stage stands out.
    sCIspSceneClasses scene = {};
    scene.confidences[stage] = 0.9f;
    EXPECT_EQ(set<CISP_CMD_SCENE_CLASSIFIER_SET>(scene), done);
    EXPECT_LT(exposure() / usual, 0.8);
    const auto next_stream = [&] {
        EXPECT_TRUE(watch.stream.stop() && watch.configure(at_60) && watch.stream.start());
        return exposure();
    };
    // The classification must outlast a stop, a new configuration and a start, without the host
    // sending it again.
    EXPECT_LT(next_stream() / usual, 0.8);
    // Classes without any confidence take the stage back. The next stream has to return to within
    // 5% of the usual exposure.
    EXPECT_EQ(set<CISP_CMD_SCENE_CLASSIFIER_SET>(sCIspSceneClasses()), done);
    EXPECT_NEAR(next_stream() / usual, 1, 0.05);
    EXPECT_TRUE(watch.stream.stop());
}

TEST_F(Exposure, ANewPixelClockKeepsTheFrameRate) {
    ASSERT_TRUE(watch.configure(at_60));
    EXPECT_EQ(set<CISP_CMD_CH_CAMERA_PIX_FREQ_SELECT>(1u), done);
    // With the lowest and the highest rate both at 30, the loop has no freedom to change the
    // period, so a deviation can only come from how the period is worked out for the chosen clock.
    // Rates are in 256ths of a frame: 30 << 8 is 7680.
    EXPECT_EQ(set<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET>(30u << 8), done);
    EXPECT_EQ(set<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(30u << 8), done);
    ASSERT_TRUE(watch.stream.start());
    const auto keeps_rate = [&] {
        watch.watch(16);
        // Within a thousandth of 1/30 s, that is from about 33.30 to 33.37 ms.
        return std::abs(sensor().period_seconds * 30 - 1) < 0.001;
    };
    EXPECT_TRUE(keeps_rate());
    EXPECT_EQ(set<CISP_CMD_CH_CAMERA_PIX_FREQ_SELECT>(0u), done); // counts from the next start on
    EXPECT_TRUE(keeps_rate());
    // The output is set again in place of a new configuration, and the 30 frames a second set
    // above must still apply under the clock that now takes effect.
    ASSERT_TRUE(watch.stream.stop() && watch.stream.set_output(watch.stream.preview, 528, 378) &&
                watch.stream.start());
    EXPECT_TRUE(keeps_rate());
}

TEST_F(Exposure, WhatIsSetByHandCountsWithTheNewPixelClock) {
    ASSERT_TRUE(watch.configure(at_60));
    EXPECT_EQ(set<CISP_CMD_CH_CAMERA_PIX_FREQ_SELECT>(1u), done);
    ASSERT_TRUE(watch.stream.start());
    watch.watch(16);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    // Time is in microseconds and a gain of 256 is one, so this asks for 10 ms at a gain of 2. The
    // order also names the rate: at_60 would otherwise give 1/60 s, and the check below wants 1/30
    // s.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(
        wide, {.time = 10'000, .analogGain = 512, .frameRate = 30 << 8}));
    watch.watch(8);
    EXPECT_NEAR(sensor().period_seconds * 30, 1, 0.001);
}

/// Only every fourth frame is metered.
TEST_F(Exposure, FollowsTheLightAt240FramesASecond) {
    lux = 8000;
    ASSERT_TRUE(begin(at_240));
    const double before = watch.last.exposure();
    lux *= 2;
    // Of thirty frames only seven or eight are metered, and the loop has to halve the exposure
    // within those.
    watch.watch(30);
    EXPECT_NEAR(watch.last.exposure() * 2 / before, 1, 0.09);
}

TEST_F(Exposure, TheDarkSlowsTheFramesDownToTheHostsLimit) {
    ASSERT_TRUE(watch.configure(at_60));
    // This permits frames of up to 1/30 s. The dark then drives the loop to that limit, where it
    // must stop.
    EXPECT_EQ(set<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET>(30u << 8), done);
    lux = 2;
    ASSERT_TRUE(watch.stream.start());
    watch.watch(16);
    EXPECT_NEAR(sensor().period_seconds, 1 / 30.0, 2e-4);
    lux = 2000;
    // A frame of 1/60 s lasts 16,667 microseconds, so the exposure has to fall below that before
    // the frames can be short again.
    watch.watch(30, [](const Reading& it) { return it.microseconds < 16'000; });
    EXPECT_NEAR(sensor().period_seconds, 1 / 60.0, 2e-4);
}

TEST_F(Exposure, TellsThatAGlareIsTooBright) {
    ASSERT_TRUE(begin());
    lux = 1e8;
    // settles() would not do here, since the point is that the level cannot be reached. The loop
    // gets the same forty frames and must then report `over` alone.
    watch.watch(40);
    const sCIspAEStability glare = camera.ask<CISP_CMD_CH_AE_STABLE_GET>(wide)->value;
    EXPECT_TRUE(!glare.stable && !glare.under && glare.over)
        << int(glare.stable) << int(glare.under) << int(glare.over);
}

TEST_F(Exposure, TheDarkSlowsTheFramesDownWithAnotherPixelClockToo) {
    lux = 2;
    // No lowest rate is set in this test, so the limit of 1/30 s has to hold without an order from
    // the host. Each clock is chosen after configure() and before the start, because a choice
    // counts from the next start on.
    for (const std::uint32_t clock : {0u, 1u}) {
        ASSERT_TRUE(watch.configure(at_60));
        EXPECT_EQ(set<CISP_CMD_CH_CAMERA_PIX_FREQ_SELECT>(clock), done);
        ASSERT_TRUE(watch.stream.start());
        watch.watch(16);
        EXPECT_NEAR(sensor().period_seconds, 1 / 30.0, 2e-4) << clock;
        ASSERT_TRUE(watch.stream.stop());
    }
}

struct ExposureUnderFlicker : Exposure, testing::WithParamInterface<std::uint32_t> {};
/// The second has more lines than the statistics measure.
INSTANTIATE_TEST_SUITE_P(, ExposureUnderFlicker, testing::Values(from_memory, 0));

TEST_P(ExposureUnderFlicker, TimesBecomeItsMultiples) {
    // Mains of 50 Hz make the light pulse 100 times a second. An exposure of whole 10 ms periods
    // gathers the same light on every line, which keeps bands out of the picture.
    system.board.scene().light.mains_hertz = 50;
    lux = 2500;
    ASSERT_TRUE(watch.configure(GetParam()) && watch.stream.start()); // slow enough for bands
    watch.watch(60, [](const Reading& it) { return it.flickerHertz == 50; });
    // A few more frames, since the exposure can follow only after the frequency has been found.
    watch.watch(4);
    EXPECT_EQ(watch.last.flickerHertz, 50);
    // std::remainder gives the signed distance to the nearest multiple: 20.1 ms gives 0.1 ms and
    // 19.9 ms gives -0.1 ms. With fmod the second would come out as 9.9 ms and fail.
    EXPECT_NEAR(std::remainder(sensor().exposure.seconds, 0.010), 0, 1e-4);
}

/// Its frames are as long as they may be, and exposures fill them.
TEST_F(Exposure, AFilmInADimRoomLearnsTheMains) {
    system.board.scene().light = {.lux = 100, .mains_hertz = 50};
    ASSERT_TRUE(watch.configure(from_memory));
    // Both limits at 30 fix the frames at 33.3 ms, so 10, 20 and 30 ms are the multiples that fit.
    EXPECT_EQ(set<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(30u << 8), done);
    EXPECT_EQ(set<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET>(30u << 8), done);
    ASSERT_TRUE(watch.stream.start());
    watch.watch(60, [](const Reading& it) { return it.flickerHertz == 50; });
    watch.watch(4);
    EXPECT_NEAR(std::remainder(sensor().exposure.seconds, 0.010), 0, 1e-4);
}

TEST_F(Exposure, ATableOfTheHostsKeepsItsTimesUnderSteadyLight) {
    // begin() configures a second time, so the table is sent between two configurations. The light
    // is reported as steady only once the stream has settled, and from then on a reading must not
    // name 60 Hz.
    ASSERT_TRUE(watch.configure(at_60) &&
                camera.ask<CISP_CMD_CH_AE_INTEGRATION_TABLE_SET>(
                    wide, {.type = 4, .count = 1, .format = 1, .entries = {{20'000'000, 1024}}}) &&
                begin() &&
                camera.ask<CISP_CMD_VEMRA_CH_AE_FLICKER_FREQ_SET>(
                    wide, {.dataStatus = AE_PHOTOMETER_STEADY}));
    watch.watch(3);
    EXPECT_NE(watch.last.flickerHertz, 60);
}

TEST_F(Exposure, ALockHoldsAndTakesABias) {
    ASSERT_TRUE(begin());
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    watch.watch(3);
    const double held = watch.last.exposure();
    lux /= 3;
    watch.watch(5);
    EXPECT_TRUE(watch.last.locked);
    // Exact, since a lock may not drift at all, even with a third of the light.
    EXPECT_EQ(watch.last.exposure(), held);

    // A bias counts in 256ths: 512 doubles the held exposure and 256 leaves it as it is. It acts
    // although the loop itself is suspended.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(wide, {.bias = 512}));
    watch.watch(5);
    EXPECT_NEAR(watch.last.exposure() / held, 2, 0.05);

    // The bias goes back to one before the loop resumes, so that settling is judged without it.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(wide, {.bias = 256}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_RESUME>(wide));
    EXPECT_TRUE(settles(watch));
}

TEST_F(Exposure, AnotherFrameRateWaitsForTheLocksEnd) {
    ASSERT_TRUE(begin());
    const double period = sensor().period_seconds;
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    // The order is accepted at once, but the period may change only after the lock has been
    // released. That is why the period is checked both before and after the resume.
    EXPECT_EQ(set<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(30u << 8), done);
    watch.watch(8);
    EXPECT_NEAR(sensor().period_seconds, period, 2e-4);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_RESUME>(wide));
    watch.watch(8);
    EXPECT_NEAR(sensor().period_seconds, 1 / 30.0, 2e-4);
}

TEST_F(Exposure, ACameraThatRestsCanBeLocked) {
    ASSERT_TRUE(begin());
    lux /= 6;
    // Two frames are just enough for the new light to show, so the camera goes to rest while the
    // loop is still on its way. The held exposure is therefore read after waking and not taken
    // from the settled state.
    watch.watch(2);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}));
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0}));
    watch.watch(5);
    EXPECT_TRUE(watch.last.locked);
    // What its frames show is what it holds: no bias changes nothing.
    const double held = watch.last.exposure();
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(wide, {.bias = 256}));
    watch.watch(5);
    EXPECT_NEAR(watch.last.exposure() / held, 1, 0.02);
}

TEST_F(Exposure, ACameraThatHasRestedForAWhileCanBeLocked) {
    ASSERT_TRUE(begin(from_memory));
    lux /= 6;
    watch.watch(2);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}));
    // Unlike in the test before, time passes at rest before the lock is ordered, and the lock must
    // still be accepted and be in force after waking.
    pass(200);
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0}));
    watch.watch(5);
    EXPECT_TRUE(watch.last.locked);
}

TEST_F(Exposure, AGainThatIsSetAtRestLeavesTheTimeAlone) {
    ASSERT_TRUE(begin() && camera.ask<CISP_CMD_CH_AE_STOP>(wide));
    watch.watch(3);
    // A copy of the sensor's state, to compare with what sensor() shows after the rest.
    const auto before = sensor();
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}));
    // 384 is a gain of 1.5. Neither the time, the analog gain nor the period may move because of
    // it; the time has a tolerance of four sensor lines.
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_SDGC_PARAM_SET>(wide, {.value = 384}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0}));
    watch.watch(8);
    EXPECT_NEAR(sensor().exposure.seconds, before.exposure.seconds, 4 * before.line_seconds);
    EXPECT_NEAR(sensor().exposure.analog_gain, before.exposure.analog_gain, 0.02);
    EXPECT_NEAR(sensor().period_seconds, before.period_seconds, 2e-4);
}

TEST_F(Exposure, APanoramaEndsWithItsStream) {
    ASSERT_TRUE(begin());
    EXPECT_EQ(set<CISP_CMD_CH_AE_MODE_SET>(std::uint16_t{AE_MODE_EV_LOCK}), done);
    watch.watch(5);
    ASSERT_TRUE(watch.stream.stop());
    // If the mode outlived its stream, the old exposure would leave the picture at an eighth of
    // its brightness and settles() would fail. A lock by AE_UPDATE_SUSPEND behaves the other way
    // and carries over into the next stream.
    lux /= 8;
    ASSERT_TRUE(watch.configure(at_60) && watch.stream.start());
    EXPECT_TRUE(settles(watch));
    for (const std::uint32_t tones : {property::panorama_tones, property::panorama_pipeline})
        EXPECT_EQ(camera.ask<CISP_CMD_CH_PROPERTY_READ>(wide, {.property = tones})->value, 0u)
            << tones;
}

TEST_F(Exposure, ALockOutlivesItsStreamAndASecondLock) {
    ASSERT_TRUE(begin());
    // What was set by hand before it makes no difference.
    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_AE_STOP>(wide) &&
        camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(wide, {.time = 4000, .analogGain = 512}) &&
        camera.ask<CISP_CMD_CH_AE_START>(wide));
    watch.watch(40);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    watch.watch(5);
    const double held = watch.last.exposure();
    ASSERT_TRUE(watch.stream.stop() && watch.configure(at_60) && watch.stream.start());
    watch.watch(20);
    EXPECT_NEAR(watch.last.exposure() / held, 1, 0.02);

    // The bias always applies to the exposure that was first held. If the second suspend took the
    // biased exposure as its new base, the second round would show four times `held` and not
    // twice.
    for (int lock = 0; lock < 2; ++lock) {
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(wide, {.bias = 512}));
        watch.watch(6);
        EXPECT_NEAR(watch.last.exposure() / held, 2, 0.05);
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
        watch.watch(3);
    }
}

TEST_F(Exposure, ALockHoldsTheLastStreamsExposureAlsoWhenItIsSwitchedOnBetweenTwo) {
    lux /= 8;
    ASSERT_TRUE(begin());
    const double held = watch.last.exposure();
    // The lock arrives while no stream runs, so there is no current frame to hold. It has to fall
    // back on the exposure with which the last stream ended.
    ASSERT_TRUE(watch.stream.stop() && camera.ask<CISP_CMD_CH_AE_START>(wide) &&
                camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    for (const bool byHand : {false, true}) {
        ASSERT_TRUE(watch.configure(at_60) && watch.stream.start());
        watch.watch(20);
        // exposure() counts a gain of 256 as one, so 4000 microseconds set by hand read as 4000.
        // In the first round nothing has been set by hand and the earlier exposure is expected.
        EXPECT_NEAR(watch.last.exposure() / (byHand ? 4000 : held), 1, 0.02) << byHand;
        ASSERT_TRUE(watch.stream.stop() && camera.ask<CISP_CMD_CH_AE_START>(wide) &&
                    camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(
                        wide, {.time = 4000, .analogGain = 256}));
    }
}

TEST_F(Exposure, WhatTheHostHasSetByHandEndsWithTheLock) {
    ASSERT_TRUE(begin());
    const double before = watch.last.exposure();
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    ASSERT_TRUE(
        camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(wide, {.time = 1000, .analogGain = 256}));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_RESUME>(wide));
    watch.watch(40);
    // The second lock must hold what the loop has found since the resume. Had the manual time
    // survived, the exposure would be back at 1000.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    watch.watch(10);
    EXPECT_NEAR(watch.last.exposure() / before, 1, 0.1);
}

TEST_F(Exposure, TheHostSetsItByHandOnlyWhileItIsLocked) {
    const sCIspCmdChAEIntegrationGainSet manual = {.time = 10'000, .analogGain = 512};
    ASSERT_TRUE(begin());
    // While the loop is running the order has to be refused. The same record is accepted a moment
    // later, under the lock.
    EXPECT_EQ(camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(wide, manual).status, failed);
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(wide, manual));
    watch.watch(5);
    EXPECT_NEAR(sensor().exposure.seconds, 0.010, 4 * sensor().line_seconds);
    EXPECT_NEAR(sensor().exposure.analog_gain, 2, 0.02);
}

TEST_F(Exposure, WhatTheHostHasSetByHandUnderALockStays) {
    ASSERT_TRUE(begin());
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    // Three ways to set exposure by hand: time and analog gain in separate orders, the digital
    // gain alone, and both in one order while the camera rests. They run one after the other on
    // the same stream and under the same lock.
    const std::function<bool()> orders[] = {
        [&] {
            return set<CISP_CMD_CH_AE_INTEGRATION_TIME_SET>(1000u) == done &&
                   set<CISP_CMD_CH_AE_AGC_PARAM_SET>(std::uint16_t{1024}) == done;
        },
        [&] { return set<CISP_CMD_CH_AE_DGC_PARAM_SET>(std::uint16_t{384}) == done; },
        [&] {
            return camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 1}) &&
                   camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(
                       wide, {.time = 2000, .analogGain = 512}) &&
                   camera.ask<CISP_CMD_CH_STANDBY>(wide, {.enter = 0});
        }};
    for (const auto& order : orders) {
        SCOPED_TRACE(&order - orders);
        ASSERT_TRUE(order());
        watch.watch(8);
        const Reading byHand = watch.last;
        // Preparing a capture must not let the loop replace what was set by hand, so time and gain
        // are compared separately.
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_COMMAND_CAPTURE_PREPARE>(wide, {.type = 1}));
        watch.watch(8);
        EXPECT_NEAR(watch.last.microseconds, byHand.microseconds, 20);
        EXPECT_NEAR(watch.last.gain / byHand.gain, 1, 0.02);
        // 128 is half, counted from the manual exposure: 4000 would become 2000, and 2000 * 2 /
        // 4000 is 1. The bias is taken back below so that the next order starts without it.
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(wide, {.bias = 128}));
        watch.watch(8);
        EXPECT_NEAR(watch.last.exposure() * 2 / byHand.exposure(), 1, 0.02);
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(wide, {.bias = 256}));
        watch.watch(8);
    }
    const double held = watch.last.exposure();
    ASSERT_TRUE(watch.stream.stop() && watch.configure(at_60) && watch.stream.start());
    watch.watch(8);
    EXPECT_NEAR(watch.last.exposure() / held, 1, 0.02);
}

TEST_F(Exposure, GainsThatTheHostSetsBetweenTwoStreamsAreForTheNextOneOnly) {
    ASSERT_TRUE(begin() && watch.stream.stop() && camera.ask<CISP_CMD_CH_AE_STOP>(wide));
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(
        wide, {.time = 4000, .analogGain = 512, .digitalGain = 384}));
    // Nothing is sent between the two streams. The time of 4 ms holds for both, while the gains of
    // 2 and 1.5 apply to the first and are back at one in the second.
    for (const bool next : {true, false}) {
        ASSERT_TRUE(watch.configure(at_60) && watch.stream.start());
        watch.watch(8);
        EXPECT_NEAR(sensor().exposure.seconds, 0.004, 4 * sensor().line_seconds);
        EXPECT_NEAR(sensor().exposure.analog_gain, next ? 2 : 1, 0.02);
        EXPECT_NEAR(sensor().exposure.digital_gain, next ? 1.5 : 1, 0.02);
        ASSERT_TRUE(watch.stream.stop());
    }
    // What was set and taken back between two streams leaves nothing.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(
                    wide, {.time = 100, .analogGain = 256, .frameRate = 10 << 8}) &&
                camera.ask<CISP_CMD_CH_AE_START>(wide) && watch.configure(at_60) &&
                watch.stream.start());
    // The very first picture is checked, because the loop would soon hide a leftover of 100
    // microseconds. The rate of 10 must not survive AE_START either, hence the check for 1/60 s at
    // the end.
    watch.watch(1);
    EXPECT_GT(watch.last.microseconds, 1000);
    EXPECT_TRUE(settles(watch));
    EXPECT_NEAR(sensor().period_seconds, 1 / 60.0, 2e-4);
}

TEST_F(Exposure, ABracketComesInOrderAndLeavesNoTrace) {
    // The third time of 30 ms does not fit into a frame of 1/60 s, so the bracket has to lengthen
    // that frame.
    const sCIspCmdChAEBracketingManualSet bracket = {
        .count = 3, .times = {1000, 4000, 30'000}, .gains = {256, 256, 256}};
    ASSERT_TRUE(begin());
    const Reading before = watch.last;
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_BRACKETING_MANUAL_SET>(wide, bracket));
    std::vector<double> times;
    for (const Reading& it : watch.watch(10))
        if (it.inBracket) times.push_back(it.microseconds);
    // Pointwise compares number and order as well as the values, so a missing, repeated or swapped
    // frame fails too.
    EXPECT_THAT(times, testing::Pointwise(testing::DoubleNear(80), {1000, 4000, 30'000}));
    EXPECT_NEAR(watch.last.exposure() / before.exposure(), 1, 0.05);
    // A lock taken after the bracket must hold the usual frame and not the lengthened one.
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    watch.watch(4);
    EXPECT_NEAR(sensor().period_seconds, 1 / 60.0, 2e-4);
}

TEST_F(Exposure, LimitsSetBetweenTwoStreamsHold) {
    lux = 30;
    ASSERT_TRUE(watch.configure(at_60) && watch.stream.start() && !watch.watch(3).empty());
    ASSERT_TRUE(watch.stream.stop());
    // The limits are set without a new configuration before the start, so they have to carry over.
    // In the light of 1 lux the loop would go beyond them if it could: the frames must stay at
    // 1/24 s and the analog gain at 512 / 256, that is 2.
    EXPECT_EQ(set<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET>(24u << 8), done);
    EXPECT_EQ(set<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(24u << 8), done);
    EXPECT_EQ(set<CISP_CMD_CH_AE_GAIN_CAP_SET>(512u), done);
    EXPECT_NEAR(get<CISP_CMD_CH_AE_FRAME_RATE_MAX_GET>(), 24 << 8, 8);
    ASSERT_TRUE(watch.stream.start());
    lux = 1;
    watch.watch(10);
    EXPECT_NEAR(sensor().period_seconds, 1 / 24.0, 2e-4);
    EXPECT_LE(sensor().exposure.analog_gain, 2.01);
}

TEST_F(Exposure, ALongestTimeHoldsUntilTheNextConfiguration) {
    constexpr std::uint32_t longest = 10'000;
    lux = 5;
    ASSERT_TRUE(watch.configure(at_60));
    EXPECT_EQ(set<CISP_CMD_CH_AE_INTEGRATION_TIME_MAX_SET>(longest), done);
    const auto time = [&] {
        watch.watch(12);
        return watch.last.microseconds;
    };
    ASSERT_TRUE(watch.stream.start());
    EXPECT_LE(time(), longest);
    ASSERT_TRUE(watch.stream.stop() && watch.stream.set_output(watch.stream.preview, 528, 378) &&
                watch.stream.start());
    // Longer frames would leave room for up to 33.3 ms, but the limit of 10 ms has to hold in them
    // as well. Only the new configuration below lifts it.
    EXPECT_EQ(set<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(30u << 8), done);
    EXPECT_LE(time(), longest);
    ASSERT_TRUE(watch.stream.stop() && watch.configure(at_60) && watch.stream.start());
    EXPECT_GT(time(), longest);
}

struct TwoExposures : Exposure {
    // The sensor is fitted in the constructor because SetUp(), which runs after it, already starts
    // the camera.
    TwoExposures() { system.cameras.fit(wide, chip::imx414); }
};

/// The second one makes these frames twice as long as the sensor's usual ones.
TEST_F(TwoExposures, FollowTheLightAtSixtyFramesASecond) {
    constexpr std::uint32_t two_at_60 = 6;
    ASSERT_TRUE(begin(two_at_60));
    const unsigned luma = watch.last.luma;
    for (int step = 0; step < 3; ++step) {
        lux /= 2;
        EXPECT_TRUE(settles(watch));
        watch.watch(8);
        // The light falls to an eighth in three steps, and after each one the picture has to be as
        // bright as at the start.
        EXPECT_NEAR(watch.last.luma, luma, 10);
    }

    // Set by hand, the two fit into the usual ones.
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_STOP>(wide));
    EXPECT_EQ(set<CISP_CMD_CH_AE_INTEGRATION_TIME_SET>(8000u), done);
    watch.watch(8);
    // 15344 / 256 is about 59.94 frames a second, or 16.68 ms each. Two exposures of 8 ms take 16
    // ms and just fit, so the second one has to stay on.
    EXPECT_EQ(set<CISP_CMD_CH_SENSOR_FRAME_RATE_SET>(std::uint16_t{15344}), done);
    watch.watch(8);
    EXPECT_NEAR(sensor().exposure.seconds, 0.008, 1e-4);
    EXPECT_NEAR(sensor().period_seconds, 1 / 59.94, 1e-4);
    EXPECT_TRUE(sensor().second);
    EXPECT_TRUE(watch.stream.stop());
}

/// The tele and the front camera share a statistics engine, which only one can use at a time.
TEST_F(Exposure, ACameraMetersItsOwnFrameAfterAnotherHasUsedItsEngine) {
    ASSERT_TRUE(camera.stop() && camera.start(1 << tele | 1 << front));
    ExposureWatch one{system, tele}, other{system, front};
    ASSERT_TRUE(one.configure(0) && one.stream.start());
    one.watch(40);
    const double before = one.last.exposure();
    // The tele gives up the engine in two ways, first by resting with its stream kept and then by
    // stopping the stream. The light never changes, so a different exposure afterwards would come
    // from settings that the front camera left in the engine.
    for (const bool rests : {true, false}) {
        ASSERT_TRUE(rests ? bool(camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 1}))
                          : one.stream.stop());
        ASSERT_TRUE(other.configure(0) && other.stream.start());
        other.watch(4);
        ASSERT_TRUE(other.stream.stop());
        ASSERT_TRUE(rests ? bool(camera.ask<CISP_CMD_CH_STANDBY>(tele, {.enter = 0}))
                          : one.stream.set_output(one.stream.preview, 528, 378) &&
                                one.stream.start());
        one.watch(40);
        // Exposure rests within a band around its target.
        EXPECT_NEAR(one.last.exposure() / before, 1, 0.1) << rests;
    }
    EXPECT_TRUE(one.stream.stop());
}

TEST_F(Exposure, TheFrontCameraHasALoopOfItsOwn) {
    ExposureWatch other{system, front};
    ASSERT_TRUE(begin());
    ASSERT_TRUE(camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    ASSERT_TRUE(other.configure(0) && other.stream.start());
    lux *= 2;
    EXPECT_TRUE(settles(other));
    // The locked wide camera keeps its exposure, so twice the light has to show as a brighter
    // picture, while the front camera settles on its own. A shared loop would fail one of the two
    // checks.
    EXPECT_GT(watch.last.brightness, 350);
}

TEST_F(Exposure, SettingsComeBackAsTheyWereSet) {
    ASSERT_TRUE(watch.configure(at_60));
// A macro, because the names of the two commands are pasted together and then serve as template
// arguments. The value is evaluated twice, so pass constants. Its type is spelled out where the
// record's field is narrower.
#define ROUND_TRIP(name, value)                                                                    \
    EXPECT_EQ(set<CISP_CMD_##name##_SET>(value), done);                                            \
    EXPECT_EQ(get<CISP_CMD_##name##_GET>(), value)
    ROUND_TRIP(CH_AE_TARGET, 150u);
    ROUND_TRIP(CH_AE_SPEED, std::uint8_t{9});
    ROUND_TRIP(CH_AE_STABILITY, 30u);
    ROUND_TRIP(CH_AE_STABILITY_TO_STABLE, 7u);
    ROUND_TRIP(CH_AE_CLIP, 3u);
    ROUND_TRIP(CH_AE_GAIN_CAP, 1024u);
    ROUND_TRIP(CH_AE_GAIN_CAP_MIN, 300u);
    ROUND_TRIP(CH_AE_INTEGRATION_TIME_MAX, 12u);
    ROUND_TRIP(CH_AE_SLOW_SYNC_FLASH, std::uint8_t{1});
    ROUND_TRIP(VEMRA_CH_AE_METERING_MODE, std::uint8_t{2});
#undef ROUND_TRIP

    sCIspCmdChAEIntegrationTable table = {
        .type = 4, .count = 2, .format = 1, .entries = {{1'000'000, 256}, {20'000'000, 1024}}};
    EXPECT_TRUE(camera.ask<CISP_CMD_CH_AE_INTEGRATION_TABLE_SET>(wide, table));
    // The table is read back by its type, which must match the one it was stored under.
    const auto kept = camera.ask<CISP_CMD_CH_AE_INTEGRATION_TABLE_GET>(wide, {.type = 4});
    EXPECT_EQ(kept->count, 2);
    EXPECT_EQ(kept->entries[1].gain, 1024);
    // A refused table is reported by its status. Both a count that is too large and an entry
    // without a time within the count must be refused, not cut short.
    table.count = 17;
    EXPECT_EQ(camera.ask<CISP_CMD_CH_AE_INTEGRATION_TABLE_SET>(wide, table).status, failed);
    table.count = 3; // the last has no time
    EXPECT_EQ(camera.ask<CISP_CMD_CH_AE_INTEGRATION_TABLE_SET>(wide, table).status, failed);
    EXPECT_EQ(camera.ask<CISP_CMD_VEMRA_CH_AE_PSEUDO_Y_WEIGHT_SET>(wide).status, failed);

    sCIspCmdVemraChAEWindowParam window = {.winID = 1, .window = {100, 200, 300, 400}};
    EXPECT_TRUE(camera.ask<CISP_CMD_VEMRA_CH_AE_WINDOW_PARAM_SET>(wide, window));
    EXPECT_EQ(camera.ask<CISP_CMD_VEMRA_CH_AE_WINDOW_PARAM_GET>(wide, {.winID = 1})->window.y, 200);
    // Window 1 is accepted above, while 4 is out of range and must be refused.
    window.winID = 4;
    EXPECT_EQ(camera.ask<CISP_CMD_VEMRA_CH_AE_WINDOW_PARAM_SET>(wide, window).status, failed);
}

} // namespace
} // namespace camera::test
