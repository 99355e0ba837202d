// The infrared camera's projector does what its host says, whatever has been before: it shines as a
// sequence has it, and goes out when that is cancelled.
//
// CAMERA_STORIES says how many hosts there are that order whatever comes to their mind, CAMERA_SEED
// which is the first.

#include "camera/controller/test/whole_camera.h"
#include "camera/drivers/STROBE/laser/fenwa.h"
#include "camera/filters/PDE/CPDEProc.h"
#include "camera/records/exposure/settings.h"
#include "camera/records/host/sections_3a.h"
#include "chip/devices/projector/light_meter.h"
#include "chip/host/camera/depth_camera.h"
#include "chip/host/camera/preview_stream.h"
#include "chip/host/camera/rpc_server.h"

#include <random>

namespace camera::test {
namespace {

using enum chip::DepthCamera::Pattern;

// The stage for all tests here: an infrared camera with its projector, already streaming when a
// test begins. Tests send orders with tell and set, let simulated time go by with pass, and judge
// by the laser's own pulse counter or by the frames that the depth engine measures.
struct ObedientProjector : WholeCamera {
    void SetUp() override {
        WholeCamera::SetUp();
        system.board.front_end().set_detail(chip::Detail::coarse);
        system.board.isp().set_detail(chip::Detail::none);
        meter.on_their_way = 6; // a projector may be too hot
        ASSERT_TRUE(begin());
    }
    void TearDown() override {
        EXPECT_TRUE(depth.stop());
        WholeCamera::TearDown();
    }
    // The whole way up, needed again after camera.stop. The steps build on each other and the
    // first failure ends them. When just the depth stream was stopped, start alone is enough.
    bool begin() {
        return camera.start(1 << infrared) && depth.calibrate_flood() && depth.configure({}) &&
               start();
    }
    bool start() {
        return depth.start([](const auto&) {});
    }
    /// How each frame is exposed.
    bool start_telling(const std::function<void(const sCIspMetaDataSharedAE&)>& told) {
        // The exposure section has to be asked for in configure, because the handler uses it
        // without looking whether it is there.
        return depth.configure({CISP_META_DATA_AE}) && depth.start([told](const auto& delivery) {
            const auto memory = delivery.of(CISP_POOL_META);
            const HostBlock block(memory.data(), memory.size());
            told(*block.template section<sCIspMetaDataSharedAE>());
        });
    }
    template <eCIspCmdID id>
    bool tell(wire::RecordOf<id> record = {}) {
        // True means that the camera accepted the order, not that the projector has followed it
        // yet; that is why tests let time pass before they count.
        return bool(camera.ask<id>(infrared, record));
    }
    template <eCIspCmdID id>
    bool set(auto value) {
        // For records whose argument is called value. The cast fits the number to that field's own
        // type, so callers need not know its width.
        wire::RecordOf<id> record;
        record.value = static_cast<decltype(record.value)>(value);
        return tell<id>(record);
    }
    // The same mode can go in as a property or as a command, and the tests expect the same of
    // both.
    bool set_exposure_mode(std::uint32_t mode, bool asProperty) {
        return asProperty ? tell<CISP_CMD_CH_PROPERTY_WRITE>({{}, AE_PROPERTY_MODE, mode})
                          : set<CISP_CMD_CH_AE_MODE_SET>(mode);
    }
    using Programme = wire::RecordOf<CISP_CMD_CH_PROJECTOR_PATTERN_SET>;
    bool play(const Programme& it) {
        // The pattern goes first, so that it is there when the projector is switched on.
        return tell<CISP_CMD_CH_PROJECTOR_PATTERN_SET>(it) && set<CISP_CMD_CH_PROJECTOR_ON>(1);
    }
    unsigned pulses_in(unsigned milliseconds) {
        // The laser's counter is never set back, so the pulses are the difference of two readings.
        const unsigned before = depth.projector.lasers.laser.pulses;
        pass(milliseconds);
        return depth.projector.lasers.laser.pulses - before;
    }
    /// In the dark everything seems too close.
    void find_nothing_close() {
        // The depth engine calls this for a measurement: it counts the frame and answers with
        // 30000 matches. Without this call measured stays at zero, so tests that use measured_in
        // need it first.
        system.board.depth_engine().told_matches = [this] { return ++measured, 30'000u; };
    }
    unsigned measured_in(unsigned milliseconds) {
        // Unlike the laser's counter this one begins at zero each time, so earlier frames do not
        // count.
        measured = 0;
        pass(milliseconds);
        return measured;
    }
    /// A burst may still be under way.
    bool in_time(const std::function<bool()>& order) {
        constexpr int attempts = 10;
        // Up to ten attempts with 100 milliseconds behind each failed one, so about a second in
        // all. The order may be sent several times and must bear that.
        for (int attempt = 0; attempt < attempts; ++attempt, pass(100))
            if (order()) return true;
        return false;
    }
    // The end of each story: the light must go out when ordered and come back when wanted. An
    // assertion that fails leaves just this method, not the test that called it.
    void expect_obedience(bool switchesOff) {
        constexpr unsigned two_bursts = 800, a_while = 400, longer = 100; // milliseconds
        ASSERT_TRUE(in_time([&] {
            return switchesOff ? tell<CISP_CMD_CH_PROJECTOR_OFF>()
                               : tell<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL>();
        }));
        // A story may have left the camera at rest, where darkness would prove nothing. It is
        // woken first, then has time for two bursts before the pulses are counted.
        tell<CISP_CMD_CH_STANDBY>({.enter = 0});
        pass(two_bursts);
        ASSERT_EQ(pulses_in(longer), 0u) << "behind its end";
        // A projector that was switched off must be allowed on again before a sequence can light
        // it; after a cancel that is not needed. Exposure is started in either case, since a story
        // may have stopped it.
        if (switchesOff) set<CISP_CMD_CH_PROJECTOR_ON>(1);
        tell<CISP_CMD_CH_AE_START>();
        ASSERT_TRUE(in_time([&] { return depth.light({flood, dark}); }));
        pass(a_while);
        ASSERT_GT(pulses_in(longer), 0u) << "in a new sequence";
    }

    chip::DepthCamera depth{system};
    // Holds on to the lasers inside depth, so it has to be declared behind it.
    chip::LightMeter meter{depth.projector.lasers};
    unsigned measured = 0; ///< frames, by the depth engine
    unsigned maps = 0;     ///< that have come to the host
    const Programme dark_and_flood = {.pattern = {1, 0, 0, 0, 0, 1}};
};

/// In a dim room exposure lights the frames by itself until then, as many in a row as may be.
TEST_F(ObedientProjector, ShinesHoweverLateItsSequenceComes) {
    // The camera itself stops, not just the stream, so that exposure control begins afresh in the
    // dim room that is set before begin.
    ASSERT_TRUE(depth.stop() && camera.stop());
    system.board.scene().light.lux = 300;
    ASSERT_TRUE(begin());
    pass(300);
    ASSERT_TRUE(depth.light({flood, dark}));
    pass(150);
    EXPECT_GT(pulses_in(200), 3u);
}

TEST_F(ObedientProjector, LetsABurstThroughAndGoesOn) {
    unsigned photographs = 0, shortest = 0; // microseconds
    // Adds up the frames marked as part of a burst and keeps the shortest exposure seen.
    ASSERT_TRUE(depth.stop() && start_telling([&](const sCIspMetaDataSharedAE& exposure) {
                    photographs += exposure.bracketingCapture;
                    shortest = std::min(shortest, exposure.exposureTime);
                }));
    const auto shortest_in = [&](unsigned milliseconds) {
        // Starts from the largest number, so the first frame replaces it. If no frame came it
        // would stay there, and the comparison at the end would fail.
        shortest = ~0u;
        pass(milliseconds);
        return shortest;
    };
    for (const bool repeats : {false, true}) {
        SCOPED_TRACE(repeats ? "beside a sequence" : "by itself");
        system.board.scene().light.lux = 2000;
        ASSERT_TRUE(!repeats || depth.light({flood, dark}));
        pass(300);
        photographs = 0;
        ASSERT_TRUE(tell<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>({.count = 3}));
        pass(300);
        // A burst of three must show up as exactly three marked frames. Afterwards the laser must
        // pulse if a sequence was running and stay dark if none was.
        EXPECT_EQ(photographs, 3u);
        EXPECT_EQ(pulses_in(200) > 3, repeats);
        const unsigned before = shortest_in(100);
        // Four times the light should need about a quarter of the exposure. Less than 60 percent
        // is asked for: from 8000 microseconds, say, to below 4800. This shows that exposure
        // control works again behind the burst.
        system.board.scene().light.lux *= 4;
        pass(200);
        EXPECT_LT(shortest_in(100), 0.6 * before) << "exposure stands still";
    }
}

/// The capture filter may be busy with the projector meanwhile.
TEST_F(ObedientProjector, TakesCancelsInARow) {
    for (unsigned attempt = 0; attempt < 60; ++attempt) {
        depth.light({sparse});
        // Pauses run from 0 to 39 milliseconds and then from 0 to 19, so the cancels meet the
        // pipeline at many different moments of a frame. Each of the 20 must be accepted, even
        // with nothing left to cancel.
        pass(attempt % 40);
        for (int cancels = 0; cancels < 20; ++cancels)
            ASSERT_TRUE(tell<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL>()) << attempt;
    }
}

/// Nobody would put it out again.
TEST_F(ObedientProjector, StaysDarkWhileExposureRests) {
    constexpr unsigned until_the_light = 40, a_while = 300; // milliseconds
    ASSERT_TRUE(tell<CISP_CMD_CH_KVZ_START>() && depth.stop() && start());
    // Goes to rest and comes back at once. The light must have returned within 40 milliseconds,
    // before exposure is stopped.
    for (const std::uint16_t rests : {1, 0})
        ASSERT_TRUE(tell<CISP_CMD_CH_STANDBY>({.enter = rests}));
    EXPECT_GT(pulses_in(until_the_light), 0u);
    ASSERT_TRUE(tell<CISP_CMD_CH_AE_STOP>());
    pass(a_while);
    EXPECT_EQ(pulses_in(a_while), 0u);
    // Exposure is still stopped in the new stream, so that must be dark as well.
    ASSERT_TRUE(depth.stop() && start());
    EXPECT_EQ(pulses_in(a_while), 0u) << "in the next stream";
}

TEST_F(ObedientProjector, GoesOnWithAnExposureByHandUnlessItIsOff) {
    constexpr unsigned a_while = 300;            // milliseconds
    constexpr std::uint32_t often_lit = 25 << 8; // frames a second, each with a flood
    // Sets time and rate together, while pulses_for below sets the time alone. They are different
    // commands, and neither may light a projector that is off.
    const auto expose = [&](std::uint32_t microseconds) {
        return tell<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>(
            {.time = microseconds, .frameRate = often_lit});
    };
    const auto pulses_at = [&](std::uint32_t microseconds) {
        EXPECT_TRUE(expose(microseconds));
        pass(a_while);
        return pulses_in(a_while);
    };
    const auto pulses_for = [&](std::uint32_t microseconds) {
        EXPECT_TRUE(set<CISP_CMD_CH_AE_INTEGRATION_TIME_SET>(microseconds));
        pass(a_while);
        return pulses_in(a_while);
    };
    // Nearly dark, so that exposure asks for the projector by itself before anything is set by
    // hand.
    system.board.scene().light.lux = 2;
    ASSERT_TRUE(set<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>(often_lit) && depth.stop() && start());
    pass(a_while);
    EXPECT_GT(pulses_in(a_while), 0u);
    ASSERT_TRUE(tell<CISP_CMD_CH_AE_UPDATE_SUSPEND>() &&
                tell<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>({.bias = 64}));
    pass(a_while);
    EXPECT_GT(pulses_at(3000), 0u) << "longer than before";
    // This record names no rate, and the light must go on without one.
    ASSERT_TRUE(tell<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>({.time = 5000}));
    pass(a_while);
    EXPECT_GT(pulses_in(a_while), 0u) << "without a rate";
    ASSERT_TRUE(depth.stop() && start());
    pass(a_while);
    EXPECT_GT(pulses_in(a_while), 0u) << "in the next stream";
    // From here the projector is off. The times that follow, 2500, 2000, 3500 and 3000, each
    // differ from the one before, so each is a real change that could wake it.
    ASSERT_TRUE(expose(1000) && tell<CISP_CMD_CH_PROJECTOR_OFF>());
    pass(a_while);
    for (const std::uint32_t microseconds : {2000, 3000}) {
        EXPECT_EQ(pulses_for(microseconds + 500), 0u) << "its time alone";
        EXPECT_EQ(pulses_at(microseconds), 0u);
    }
    ASSERT_TRUE(depth.stop() && start());
    pass(a_while);
    EXPECT_EQ(pulses_in(a_while), 0u) << "in the stream behind that";
}

TEST_F(ObedientProjector, LeavesTheExposureAloneWhileItsProgrammeIsOff) {
    constexpr unsigned a_while = 800; // milliseconds
    unsigned time = 0;                // microseconds
    system.board.scene().light.lux = 700;
    // Holds the exposure of the latest frame, so after a pause it is the one that control has
    // settled on.
    ASSERT_TRUE(depth.stop() && start_telling([&](const auto& it) { time = it.exposureTime; }));
    pass(a_while);
    const unsigned needed = time;
    EXPECT_GT(needed, 6000u);
    const Programme dots = {.pattern = {0, 1}};
    // In the first round the pattern is set but never switched on. In the second it plays while
    // exposure is held, then goes off before exposure is released.
    for (const bool wasOn : {false, true}) {
        ASSERT_TRUE(wasOn ? tell<CISP_CMD_CH_AE_UPDATE_SUSPEND>() && play(dots)
                          : tell<CISP_CMD_CH_PROJECTOR_PATTERN_SET>(dots));
        pass(a_while);
        ASSERT_TRUE(!wasOn ||
                    (tell<CISP_CMD_CH_PROJECTOR_OFF>() && tell<CISP_CMD_CH_AE_UPDATE_RESUME>()));
        pass(a_while);
        // Within a tenth of the time needed before: for 8000 microseconds, from 7200 to 8800. An
        // exposure still reckoning with the projector's light would lie outside.
        EXPECT_NEAR(time, needed, needed / 10) << wasOn;
    }
}

TEST_F(ObedientProjector, HasNoSlowFramesFromAnExposureByHandWhenThatIsAutomaticAgain) {
    constexpr std::uint32_t slow = 10 << 8; // frames a second
    unsigned frames = 0;
    ASSERT_TRUE(depth.stop() && tell<CISP_CMD_CH_AE_STOP>() &&
                tell<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>({.time = 1000, .frameRate = slow}) &&
                tell<CISP_CMD_CH_AE_START>() && depth.start([&](const auto&) { ++frames; }));
    pass(200);
    // At ten frames a second, 200 milliseconds would bring about two frames. More than three can
    // come only if the rate set by hand is gone.
    EXPECT_GT(frames, 3u);
}

/// Faces are looked for in those of its frames that had been lit for them.
TEST_F(ObedientProjector, StaysDarkInAFilmThatTellsOfItsLight) {
    constexpr unsigned a_while = 300; // milliseconds
    auto& files = camera.rpc().files;
    std::uint32_t light = 0;
    chip::CameraStream stream(camera, infrared);
    // Notes the light that each frame tells of, and keeps the first lit one as the film. Once
    // film.meta exists, later frames leave both files alone.
    stream.on_delivery = [&](const chip::CameraHost::Delivery& it) {
        const auto raw = it.of(CISP_POOL_RAW), block = it.of(CISP_POOL_META);
        light = HostBlock(block.data(), block.size()).section<sCIspMetaDataSharedAE>()->faceLight;
        if (light == 0 || files.contains("film.meta")) return;
        files["film.raw"].assign(raw.begin(), raw.end());
        files["film.meta"].assign(block.begin(), block.end());
    };
    const auto start_stream = [&] {
        return stream.configure(chip::DepthCamera::whole_sensor) && stream.start();
    };
    ASSERT_TRUE(depth.stop() && depth.configure({CISP_META_DATA_AE}) && start_stream() &&
                tell<CISP_CMD_CH_KVZ_START>({.mode = KVZ_FLOW_ATTENTION}));
    pass(a_while);
    // The film is that one frame over and over. Its metadata still tells of the flood light, which
    // must reach the host although the laser itself gives no pulse.
    ASSERT_TRUE(stream.stop() && camera.ask<CISP_CMD_RPC_ENABLE>({.enable = 1}) &&
                tell<CISP_CMD_CH_REPLAY>({.name = "film", .frames = 1, .loopback = 1}) &&
                start_stream());
    pass(a_while);
    EXPECT_EQ(light, STROBE_TYPE_FLOOD);
    EXPECT_EQ(pulses_in(a_while), 0u);
}

/// The sensor's exposure is the pulse, and its driver knows nothing of such a write.
TEST_F(ObedientProjector, StaysDarkUnderASensorThatItsHostHasWrittenTo) {
    constexpr unsigned a_while = 300; // milliseconds
    constexpr std::uint32_t line_length = 0x015A;
    ASSERT_TRUE(depth.light({flood, dark}));
    pass(a_while);
    EXPECT_GT(pulses_in(a_while), 0u);
    // Reads the line length from the sensor and writes back twice that, so 1000 would become 2000.
    // Each line then takes longer, and so would a pulse that follows the exposure. Darkness is
    // expected at once, without a pause before the count.
    ASSERT_TRUE(tell<CISP_CMD_CH_I2C_WRITE>({.address = depth.sensor.chip().bus_address,
                                             .subaddress = line_length,
                                             .subaddressLen = 2,
                                             .data = 2 * depth.sensor.number(line_length, 2),
                                             .dataLen = 2}));
    EXPECT_EQ(pulses_in(a_while), 0u);
    // A new stream must light again, so the write may not bar the projector for good.
    ASSERT_TRUE(depth.stop() && start() && depth.light({flood, dark}));
    pass(a_while);
    EXPECT_GT(pulses_in(a_while), 0u) << "in the next stream";
}

TEST_F(ObedientProjector, LightsAnIdentificationThoughExposureComesLater) {
    constexpr unsigned a_while = 400; // milliseconds
    constexpr std::uint8_t with_coaching = 3;
    // The identification is ordered while exposure is stopped, and the stream begins that way. It
    // must stay dark until exposure starts, and then be lit without a second order.
    ASSERT_TRUE(tell<CISP_CMD_CH_AE_STOP>() &&
                tell<CISP_CMD_CH_KVZ_START>({.mode = with_coaching}) && depth.stop() && start());
    EXPECT_EQ(pulses_in(a_while), 0u);
    ASSERT_TRUE(tell<CISP_CMD_CH_AE_START>());
    EXPECT_GT(pulses_in(a_while), 0u);
}

TEST_F(ObedientProjector, LightsAnIdentificationsFirstFramesAtSeventyASecondToo) {
    constexpr std::uint32_t at_70 = 1;
    constexpr unsigned before_its_rest = 100; // milliseconds
    // The configuration is chosen while the stream is stopped, and the identification is ordered
    // before the start, so that its first frames are the ones counted.
    ASSERT_TRUE(depth.stop() && tell<CISP_CMD_CH_CAMERA_CONFIG_SELECT>({.configuration = at_70}) &&
                tell<CISP_CMD_CH_KVZ_START>() && start());
    EXPECT_GT(pulses_in(before_its_rest), 3u);
}

TEST_F(ObedientProjector, LightsAnIdentificationBehindACancelThatExposureMissed) {
    constexpr unsigned a_while = 300; // milliseconds
    ASSERT_TRUE(depth.light({flood, dark}));
    pass(a_while);
    // No pause between the three orders: exposure is stopped and started right behind the cancel.
    // The identification that follows must be lit all the same.
    ASSERT_TRUE(tell<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL>() &&
                tell<CISP_CMD_CH_AE_STOP>() && tell<CISP_CMD_CH_AE_START>());
    pass(a_while);
    ASSERT_TRUE(tell<CISP_CMD_CH_KVZ_START>());
    EXPECT_GT(pulses_in(a_while), 0u);
}

TEST_F(ObedientProjector, IsOffUntilItsHostWantsLightAnew) {
    constexpr unsigned a_while = 400, longer = 100; // milliseconds
    const auto doublets = [&] {
        return tell<CISP_CMD_CH_KVZ_DOUBLET_BRACKETING_SET>({.pairCount = 4});
    };
    // Six cases in a row. Each begins by asking for light anew, which also shows that the off of
    // the case before did not last beyond that.
    for (const bool identifies : {false, true}) {
        for (const std::string_view amid : {"nothing", "doublets", "a rest"}) {
            SCOPED_TRACE(testing::Message() << "identifies: " << identifies << ", amid " << amid);
            ASSERT_TRUE(identifies ? tell<CISP_CMD_CH_KVZ_START>() : depth.light({flood, dark}));
            pass(a_while);
            EXPECT_GT(pulses_in(longer), 0u);
            if (amid == "doublets") doublets();
            // Sends the standby order just in the case of a rest and otherwise reports success, so
            // that one line serves all cases. There the off arrives while the camera rests, and
            // must still hold when it wakes.
            const auto rest = [&](std::uint16_t enter) {
                return amid != "a rest" || tell<CISP_CMD_CH_STANDBY>({.enter = enter});
            };
            ASSERT_TRUE(rest(1) && tell<CISP_CMD_CH_PROJECTOR_OFF>() && rest(0));
            pass(a_while);
            EXPECT_EQ(pulses_in(longer), 0u);
        }
    }
    // The projector is already off here. Another off and a set of doublets must be accepted
    // nevertheless.
    EXPECT_TRUE(tell<CISP_CMD_CH_PROJECTOR_OFF>() && doublets()) << "nothing was on";
}

TEST_F(ObedientProjector, GoesOutThoughItsHostHasExposureLightEachFrame) {
    constexpr unsigned before_there_are_too_many = 90, a_while = 400; // milliseconds
    constexpr unsigned unlit = 2, lit = 3;
    for (const bool asProperty : {false, true}) {
        SCOPED_TRACE(asProperty ? "by a property" : "by a command");
        // Counts in the first 90 milliseconds, while the laser still pulses for each frame.
        const auto light = [&] {
            return set_exposure_mode(lit, asProperty) && pulses_in(before_there_are_too_many) > 0;
        };
        system.board.scene().light = {};
        ASSERT_TRUE(depth.stop() && start());
        pass(a_while);
        ASSERT_TRUE(light() && tell<CISP_CMD_CH_PROJECTOR_OFF>());
        // 30 milliseconds for the frames still under way, then not a single pulse may follow.
        pass(before_there_are_too_many / 3);
        EXPECT_EQ(pulses_in(a_while), 0u);
        // The mode was lit when the stream stopped, yet the next stream begins dark in good light.
        // In near darkness it is then lit by need, so neither the off nor the mode has outlived
        // its stream.
        ASSERT_TRUE(light() && depth.stop() && start());
        EXPECT_EQ(pulses_in(a_while), 0u) << "in the next stream";
        system.board.scene().light.lux = 2;
        EXPECT_GT(pulses_in(a_while), 0u) << "by need";
    }
    for (const unsigned mode : {lit, unlit}) {
        // The room is chosen against the mode. With the lit mode it is bright, so just the mode
        // could cause light; with the unlit one it is dark, so just the need could. The off, sent
        // while no stream runs, must win over both.
        system.board.scene().light.lux = mode == lit ? 2000 : 2;
        ASSERT_TRUE(depth.stop() && set_exposure_mode(mode, true) &&
                    tell<CISP_CMD_CH_PROJECTOR_OFF>() && start());
        EXPECT_EQ(pulses_in(a_while), 0u) << "set at rest: " << mode;
    }
}

/// Exposure control has had light of its own before, and leaves it in the dark.
TEST_F(ObedientProjector, PlaysItsHostsOwnProgramme) {
    constexpr unsigned a_while = 300; // milliseconds
    ASSERT_TRUE(tell<CISP_CMD_CH_KVZ_START>());
    pass(a_while);
    ASSERT_TRUE(tell<CISP_CMD_CH_KVZ_STOP>());
    pass(a_while);
    // The programme plays while exposure is held. In the second half it plays with exposure
    // stopped, after a fresh start in a dim room where light had come by need.
    ASSERT_TRUE(tell<CISP_CMD_CH_AE_UPDATE_SUSPEND>() && play(dark_and_flood));
    pass(a_while);
    EXPECT_GT(pulses_in(a_while), 6u) << "under a lock";

    ASSERT_TRUE(depth.stop() && camera.stop());
    system.board.scene().light.lux = 300;
    ASSERT_TRUE(begin());
    EXPECT_GT(pulses_in(a_while), 0u) << "by need";
    ASSERT_TRUE(tell<CISP_CMD_CH_AE_STOP>() && play(dark_and_flood));
    pass(a_while);
    EXPECT_GT(pulses_in(a_while), 6u) << "without exposure control";
}

/// Until its host sets it anew.
TEST_F(ObedientProjector, HasEndedAProgrammeForGoodWhenExposureHasLitAFrame) {
    constexpr unsigned a_while = 300; // milliseconds
    ASSERT_TRUE(tell<CISP_CMD_CH_AE_UPDATE_SUSPEND>() && play(dark_and_flood));
    pass(a_while);
    EXPECT_GT(pulses_in(a_while), 0u);
    // Exposure is released and lights a sequence of its own, which takes the place of the
    // programme. When that is cancelled, the programme must not return.
    ASSERT_TRUE(tell<CISP_CMD_CH_AE_UPDATE_RESUME>() && depth.light({flood, dark}));
    pass(a_while);
    ASSERT_TRUE(tell<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL>());
    pass(a_while);
    EXPECT_EQ(pulses_in(a_while), 0u);
    // A new ratio changes the pace of the frames and might set things up again; the old programme
    // must not come back with it.
    ASSERT_TRUE(set<CISP_CMD_CH_FRAME_SKIPPING_RATIO>(2));
    EXPECT_EQ(pulses_in(a_while), 0u) << "at another pace";
}

/// At its third retry the projector may shine although something covers the camera.
TEST_F(ObedientProjector, IsGuardedAgainBehindAnIdentificationThatItsOffHasEnded) {
    // Looks into the filter itself, since what is checked here is its state and not the light. The
    // cast throws if the object of that name has another type.
    const auto& engine = dynamic_cast<const CPDEProc&>(*CObject::GetByName("PDE"));
    ASSERT_TRUE(tell<CISP_CMD_CH_KVZ_START>({.reTry = 3}));
    ASSERT_EQ(engine.properties.attentionRetry, 3u);
    ASSERT_TRUE(tell<CISP_CMD_CH_PROJECTOR_OFF>());
    // The off ends the identification, and the retry count has to go back to zero with it. Turning
    // the guard off is then refused, while leaving it on is accepted.
    EXPECT_EQ(engine.properties.attentionRetry, 0u);
    EXPECT_FALSE(set<CISP_CMD_CH_PROX_OFF>(1)) << "nobody would see an eye before it";
    EXPECT_TRUE(set<CISP_CMD_CH_PROX_OFF>(0));
}

/// Nobody else sees what is too close to them. The host has lent no buffers and wants no maps.
TEST_F(ObedientProjector, HasItsDotsMeasuredWhoeverWantsThem) {
    using chip::calibration::sparse_references;
    constexpr unsigned a_while = 200; // milliseconds
    constexpr unsigned fewest = 10;   // frames
    // An exposure that brings its own projector mode. The mode is copied byte by byte from the
    // driver's table, so the record's field must have room for a whole ProjectorMode.
    sCIspCmdChAEIntegrationGainProjectorSet exposure;
    exposure.time = 2940;
    exposure.analogGain = exposure.ispGain = exposure.digitalGain = 256;
    std::memcpy(&exposure.projectorMode, &fenwa::modes[1], sizeof(ProjectorMode));
    const auto programme = [&] { return play({.pattern = {0, 1}}); };
    const auto off = [&] { return tell<CISP_CMD_CH_PROJECTOR_OFF>(); };
    // Three ways to light the dots, each with its own way to end them. The second way ends not
    // with an off but with a pattern that has no entries.
    const struct {
        const char* who;
        std::function<bool()> light, end;
    } ways[] = {
        {"its host's programme", programme, off},
        {"one that an empty one ends", programme,
         [&] { return tell<CISP_CMD_CH_PROJECTOR_PATTERN_SET>(); }},
        {"its host's exposure",
         [&] { return tell<CISP_CMD_CH_AE_INTEGRATION_GAIN_PROJECTOR_SET>(exposure); }, off},
    };
    find_nothing_close();
    // The channel is started by the bare command instead of depth.start, and exposure control is
    // stopped, so that the light comes from the orders in the table alone.
    ASSERT_TRUE(depth.stop() && depth.load_references({sparse_references}) &&
                tell<CISP_CMD_CH_START>() && tell<CISP_CMD_CH_AE_STOP>());
    for (const auto& [who, light, end] : ways) {
        SCOPED_TRACE(who);
        ASSERT_TRUE(light());
        pass(a_while);
        EXPECT_GE(measured_in(a_while), fewest);
        ASSERT_TRUE(end());
        pass(a_while);
        EXPECT_EQ(measured_in(a_while), 0u) << "behind its end";
    }
}

TEST_F(ObedientProjector, HasItsDotsMeasuredHoweverLongItsHostKeepsTheirPictures) {
    constexpr unsigned a_while = 300, fewest = 15; // milliseconds, frames
    chip::PreviewStream pictures(camera, infrared);
    find_nothing_close();
    ASSERT_TRUE(depth.stop() && depth.load_references({chip::calibration::sparse_references}) &&
                pictures.configure(depth.whole_sensor, 552, 656) &&
                tell<CISP_CMD_CH_PROJECTOR_ALLOW_ON>() && pictures.start() &&
                depth.light({sparse}));
    // Half of 15 rounds down to 7: the stream and its sequence have only just begun.
    EXPECT_GE(measured_in(a_while), fewest / 2);
    // Without a listener nobody gives the pictures back, so the host soon holds all of them.
    // Measuring has to go on at full pace without free buffers.
    camera.listen(infrared, nullptr); // who lends them again
    pass(a_while);
    EXPECT_GE(measured_in(a_while), fewest);
}

/// For which he keeps the first of an enrolment's frames.
TEST_F(ObedientProjector, HasItsDotsMeasuredHoweverLongItsHostMendsTheirCalibration) {
    constexpr unsigned a_while = 300, fewest = 15; // milliseconds, frames
    constexpr std::uint8_t enrolment = 1;
    constexpr std::uint16_t pairs = 5;
    chip::RpcServer server{system.host};
    find_nothing_close();
    ASSERT_TRUE(depth.stop() && camera.ask<CISP_CMD_RPC_ENABLE>({.enable = 1}) &&
                depth.load_references({chip::calibration::sparse_references}) &&
                depth.configure({CISP_META_DATA_AE}, chip::DepthCamera::Maps{552, 656, 1152}) &&
                depth.start([this](const auto& delivery) {
                    // Counts the deliveries that carry a map. The count is compared twice, once
                    // while the host is silent and once after it has answered.
                    maps += delivery.pin && !delivery.of(depth.map_pool).empty();
                }) &&
                tell<CISP_CMD_CH_KVZ_START>({.mode = enrolment}));
    pass(a_while);
    // From here the host leaves the camera's calls unanswered, until the stall is lifted.
    server.stall(true);
    ASSERT_TRUE(tell<CISP_CMD_CH_KVZ_DOUBLET_BRACKETING_SET>({.pairCount = pairs}));
    // The enrolment's first frame and one frame of dots for each of the five pairs: 1 + 5 = 6.
    EXPECT_EQ(measured_in(a_while), 1u + pairs);
    EXPECT_TRUE(server.has_waiting());
    ASSERT_TRUE(tell<CISP_CMD_CH_KVZ_STOP>() && depth.light({sparse}));
    pass(a_while);
    EXPECT_GE(measured_in(a_while), fewest) << "behind it";
    // The maps wait for the host's answer, so none may have come yet, although the dots are being
    // measured.
    EXPECT_EQ(maps, 0u);
    ASSERT_TRUE(tell<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL>());
    pass(a_while);
    server.stall(false);
    pass(a_while);
    // When the host answers, the maps of the five pairs arrive and no others: neither the
    // enrolment's first frame nor the sequence in between adds one.
    EXPECT_EQ(maps, pairs);
}

/// At its third retry a coached identification asks for a calibration before its capture, whose
/// dots then wait for the host, too.
TEST_F(ObedientProjector, HasItsDotsMeasuredBehindACaptureAmidTheCallForTheirCalibration) {
    using namespace chip::calibration;
    constexpr unsigned a_while = 300, every_second = 8; // milliseconds, frames
    constexpr std::uint8_t with_coaching = 3;
    constexpr unsigned more_buffers = 4; // the detectors keep some frames meanwhile
    chip::RpcServer server{system.host};
    find_nothing_close();
    ASSERT_TRUE(depth.stop() && camera.ask<CISP_CMD_RPC_ENABLE>({.enable = 1}) &&
                depth.load_references({sparse_references, weak_references}) &&
                depth.configure({}, chip::DepthCamera::Maps{552, 656, 1152}) && start() &&
                tell<CISP_CMD_CH_KVZ_START>({.mode = with_coaching, .reTry = 3}));
    const auto info = camera.ask<CISP_CMD_CH_INFO_GET>(infrared);
    // The size of the additional metadata buffers is taken from the channel's own information, so
    // that it fits the configuration in use.
    ASSERT_TRUE(info && camera.lend(infrared, CISP_POOL_META, more_buffers, {info->metaData.size}));
    server.stall(true);
    // The capture must not be sent before the camera has asked the host for the calibration, so
    // the test waits until a call is pending.
    ASSERT_TRUE(in_time([&] { return server.has_waiting(); }));
    wire::RecordOf<CISP_CMD_CH_KVZ_DOUBLET_BRACKETING_SET> capture = {.pairCount = 5};
    // Index 4 is the last of the five pairs; the others keep their usual order.
    capture.pairs[4].order = 1; // dots first
    ASSERT_TRUE(tell<CISP_CMD_CH_KVZ_DOUBLET_BRACKETING_SET>(capture));
    pass(a_while);
    ASSERT_TRUE(tell<CISP_CMD_CH_KVZ_STOP>() && depth.light({sparse}));
    pass(a_while);
    EXPECT_GE(measured_in(a_while), every_second);
    server.stall(false);
}

/// The colour camera joins it amid the call, and from then on their frames go in pairs.
TEST_F(ObedientProjector, HasItsDotsMeasuredInAPairHoweverLongItsHostMendsTheirCalibration) {
    constexpr unsigned a_while = 300, fewest = 7; // milliseconds, frames
    constexpr std::uint8_t enrolment = 1;
    chip::RpcServer server{system.host};
    chip::PreviewStream colour(camera, front);
    find_nothing_close();
    // Both cameras are started here, but the colour stream begins later, when the call for the
    // calibration is already waiting.
    ASSERT_TRUE(depth.stop() && camera.start(1 << infrared | 1 << front) &&
                camera.ask<CISP_CMD_RPC_ENABLE>({.enable = 1}) &&
                depth.load_references({chip::calibration::sparse_references}) &&
                depth.configure({}, chip::DepthCamera::Maps{552, 656, 1152}) && start() &&
                tell<CISP_CMD_CH_KVZ_START>({.mode = enrolment}));
    pass(a_while);
    server.stall(true);
    ASSERT_TRUE(tell<CISP_CMD_CH_KVZ_DOUBLET_BRACKETING_SET>({.pairCount = 5}));
    pass(a_while);
    ASSERT_TRUE(server.has_waiting() && tell<CISP_CMD_CH_KVZ_STOP>());
    // Both channels are told to go together before the colour stream starts, so that it joins as
    // one of a pair.
    for (const std::uint16_t it : {front, infrared})
        ASSERT_TRUE(camera.ask<CISP_CMD_CH_MULTI_CAM_ENABLE>(it, {.value = 1}) &&
                    camera.ask<CISP_CMD_CH_MS_SYNC_SET>(it, {.value = 1}));
    ASSERT_TRUE(colour.configure(0, 528, 378) && colour.start() && depth.light({sparse}));
    pass(a_while);
    EXPECT_GE(measured_in(a_while), fewest);
    server.stall(false);
}

// Something a host may say, with its name. The functions capture nothing, so plain pointers do.
// Each brings the value into a range of its own or ignores it, so a story may give any small
// number.
struct Order {
    const char* name;
    void (*send)(ObedientProjector& it, unsigned value);
};

// Stories name these by their place: 0 is flood, sparse and dark, 1 is sparse alone, 3 is flood
// and dark. Another order here would change what the written stories test.
constexpr std::initializer_list<chip::DepthCamera::Pattern> sequences[] = {
    {flood, sparse, dark}, {sparse}, {sparse, dense}, {flood, dark}, {flood}, {dark, dense, flood}};

// Written stories find an order by its name, random ones by its place, so adding or moving an
// entry changes what a given seed plays. Most answers are dropped, because an order may be refused
// at a bad moment.
constexpr Order orders[] = {
    {"sequence", [](ObedientProjector& it,
                    unsigned value) { it.depth.light(sequences[value % std::size(sequences)]); }},
    {"cancel", [](ObedientProjector& it,
                  unsigned) { it.tell<CISP_CMD_CH_AE_PROJECTOR_REPEAT_SEQUENCE_CANCEL>(); }},
    {"identify",
     [](ObedientProjector& it, unsigned value) {
         it.tell<CISP_CMD_CH_KVZ_START>({.mode = std::uint8_t(value % 4)});
     }},
    {"give up", [](ObedientProjector& it, unsigned) { it.tell<CISP_CMD_CH_KVZ_STOP>(); }},
    {"doublets",
     [](ObedientProjector& it, unsigned value) {
         it.tell<CISP_CMD_CH_KVZ_DOUBLET_BRACKETING_SET>({.pairCount = std::uint16_t(value % 6)});
     }},
    {"probe",
     [](ObedientProjector& it, unsigned value) {
         it.tell<CISP_CMD_CH_KVZ_SECRET_VALIDATION>({.useDoublet = std::uint16_t(value % 2)});
     }},
    {"burst",
     [](ObedientProjector& it, unsigned value) {
         it.tell<CISP_CMD_CH_AE_BRACKETING_PARAMS_SET>({.count = std::uint16_t(value % 4)});
     }},
    {"hold", [](ObedientProjector& it, unsigned) { it.tell<CISP_CMD_CH_AE_UPDATE_SUSPEND>(); }},
    {"go on", [](ObedientProjector& it, unsigned) { it.tell<CISP_CMD_CH_AE_UPDATE_RESUME>(); }},
    {"stop exposure", [](ObedientProjector& it, unsigned) { it.tell<CISP_CMD_CH_AE_STOP>(); }},
    {"begin exposure anew",
     [](ObedientProjector& it, unsigned) {
         // Stop and start without a pause, so that exposure loses its state while light may still
         // be under way.
         it.tell<CISP_CMD_CH_AE_STOP>();
         it.tell<CISP_CMD_CH_AE_START>();
     }},
    {"expose",
     [](ObedientProjector& it, unsigned value) {
         // From 500 microseconds for 0 to 32000 for 63, the largest value that a random story
         // draws.
         it.tell<CISP_CMD_CH_AE_INTEGRATION_GAIN_SET>({.time = 500 * (1 + value)});
     }},
    {"expose by time alone",
     [](ObedientProjector& it, unsigned value) {
         it.set<CISP_CMD_CH_AE_INTEGRATION_TIME_SET>(500 * (1 + value));
     }},
    {"bias",
     [](ObedientProjector& it, unsigned value) {
         // The remainder is taken before the shift, so the bias is 128, 256 or 512.
         it.tell<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>({.bias = std::uint16_t(128 << value % 3)});
     }},
    {"light always",
     [](ObedientProjector& it, unsigned value) {
         constexpr unsigned modes[] = {3, 6, 7, 8};
         // The two lowest bits choose the mode and the next one the way it is sent: 5 gives
         // modes[1], which is 6, as a property.
         it.set_exposure_mode(modes[value % 4], value & 4);
     }},
    {"do without light", // which exposure otherwise uses by need
     [](ObedientProjector& it, unsigned) {
         constexpr unsigned unlit = 2;
         it.set<CISP_CMD_CH_AE_MODE_SET>(unlit);
     }},
    {"longest time",
     [](ObedientProjector& it, unsigned value) {
         // 0, 5000, 10000 or 15000 microseconds; the written stories use the 0.
         it.set<CISP_CMD_CH_AE_INTEGRATION_TIME_MAX_SET>(value % 4 * 5000);
     }},
    {"gain", [](ObedientProjector& it,
                unsigned value) { it.set<CISP_CMD_CH_AE_GAIN_CAP_SET>(value % 4 * 1024); }},
    {"rate",
     [](ObedientProjector& it, unsigned value) {
         // Between 30 and 59 frames a second, with eight fractional bits: 63 gives 33, sent as
         // 8448.
         it.set<CISP_CMD_CH_AE_FRAME_RATE_MAX_SET>((30 + value % 30) << 8);
     }},
    {"rest", [](ObedientProjector& it,
                unsigned value) { it.tell<CISP_CMD_CH_STANDBY>({.enter = value % 2}); }},
    {"start anew",
     [](ObedientProjector& it, unsigned) {
         // Unlike the others this one is checked, since a stream must stop, start and take a
         // sequence whatever came before.
         EXPECT_TRUE(it.depth.stop() && it.start() && it.depth.light({flood, dark}));
     }},
    {"light",
     [](ObedientProjector& it, unsigned value) {
         constexpr double lux[] = {2, 300, 1000, 20'000};
         it.system.board.scene().light.lux = lux[value % 4];
     }},
};

// One order of a story. The order must be the name of an entry in orders.
struct Step {
    std::string_view order;
    unsigned value = 0, pause = 100; ///< milliseconds behind it
};
using Story = std::vector<Step>;

// GoogleTest uses this to print a story. A step looks as it does in source, so a random story that
// failed can be copied into the written ones.
void PrintTo(const Step& it, std::ostream* out) {
    *out << "{\"" << it.order << "\", " << it.value << ", " << it.pause << "}";
}

struct ToldProjector : ObedientProjector {
    // Plays a story, brings the surroundings back to normal and then expects obedience, by an off
    // or by a cancel.
    void live(const Story& story, bool switchesOff) {
        SCOPED_TRACE(testing::PrintToString(story));
        for (const Step& it : story) {
            // The search compares the text of the names. Its result is used at once, so a misspelt
            // order would reach beyond the table.
            std::ranges::find(orders, it.order, &Order::name)->send(*this, it.value);
            pass(it.pause);
        }
        system.board.scene().light = {};
        tell<CISP_CMD_CH_AE_UPDATE_RESUME>();
        // A cancel ends a sequence but not an identification, so that is stopped here. An off has
        // to end it by itself, and so gets no help.
        if (!switchesOff) tell<CISP_CMD_CH_KVZ_STOP>();
        expect_obedience(switchesOff);
    }
};

TEST_F(ToldProjector, GoesOutAndOnAgain) {
    const Story stories[] = {
        {{"sequence", 0}, {"identify"}},
        {{"sequence", 1}},
        {{"sequence", 1}, {"doublets", 1}},
        {{"identify"}, {"longest time", 0}},
        {{"identify"}, {"gain", 0}},
        {{"sequence", 0}, {"do without light"}},
        {{"sequence", 0}, {"burst", 3, 500}},
        {{"sequence", 3}, {"begin exposure anew"}},
        {{"sequence", 1}, {"begin exposure anew"}},
        {{"identify", 3}, {"start anew"}},
        {{"sequence", 1}, {"begin exposure anew"}, {"doublets", 1}},
        {{"sequence", 1}, {"stop exposure"}},
        {{"sequence", 1}, {"cancel", 0, 0}, {"stop exposure"}},
    };
    for (const Story& it : stories) {
        live(it, false);
        // Each story gets a fresh stream, so that one cannot lean on what the last one left.
        ASSERT_TRUE(depth.stop() && start());
    }
}

TEST_F(ToldProjector, GoesOutAndOnAgainForAnyHost) {
    const unsigned first = count_from("CAMERA_SEED", 1), stories = count_from("CAMERA_STORIES", 3);
    ASSERT_TRUE(depth.light({flood, dark})); // until the first, light comes by need
    pass(100);
    // Ends at the first failure, so the last trace names the seed to repeat, together with its
    // story.
    for (unsigned seed = first; seed < first + stories && !HasFailure(); ++seed) {
        SCOPED_TRACE(testing::Message() << "CAMERA_SEED=" << seed);
        std::mt19937 random(seed);
        const auto below = [&](std::size_t limit) { return unsigned(random() % limit); };
        // Two to nine steps.
        Story story(2 + below(8));
        for (Step& it : story)
            it = {orders[below(std::size(orders))].name, below(64), below(4) * below(80)};
        live(story, below(2) != 0);
    }
}

} // namespace
} // namespace camera::test
