// "vqa" with its modules, "gesture" and "orientation", through the chips' models.

#include "alwayson/OSPRY/core/forwarding.h"
#include "alwayson/motion/core/channels.h"
#include "alwayson/motion/test/motion_rig.h"

namespace {

using namespace chip::hub;
using chip::x_axis, chip::y_axis, chip::z_axis;
using testing::ElementsAre;
using testing::Field;
using zeph::property::interval;
constexpr std::uint8_t yes = 1;

// --- commands and the log ---------------------------------------------------------------------

TEST_F(MotionHub, OnlyACommandOfItsOwnLengthIsTaken) {
    for (unsigned opcode = 0; opcode <= 65; ++opcode) {
        const std::size_t size = vq::command_sizes[opcode];
        // One byte too many and one too few: a size of 12 gives 13 and 11. An opcode without a
        // size gets 1 and 4 bytes, and both have to be refused.
        for (const std::size_t length : {size + 1, size == 0 ? 4 : size - 1}) {
            Bytes command(length, static_cast<std::byte>(opcode));
            EXPECT_EQ(motion.send(command).status, OSPRY_ERR_UNSUPPORTED)
                << opcode << ", " << length;
        }
    }
    EXPECT_EQ(hub.set("vqa", vq::charger, std::uint32_t{2}).status, OSPRY_ERR_BAD_ARGUMENT);
    EXPECT_TRUE(hub.set("vqa", vq::charger, vq::Charger{}) && motion.send(vq::BiasTable{}));

    // The main loop is the more urgent one, so these all come before the first is handled.
    std::vector<OSPRYResult> results;
    // The first wait lets the earlier commands drain, as any still queued would take up a place.
    // Then seven calls are made in one go: six find room and the seventh is told that the service
    // is busy.
    ASSERT_TRUE(wait(0.01) && inside([&] {
                    for (std::uint32_t value = 1; value <= 7; ++value) {
                        const vq::Ping ping{.value = value};
                        results.push_back(OSPRY_service_call(
                            OSPRY_service_named("vqa"), vq::service_command, &ping, sizeof ping));
                    }
                }));
    EXPECT_THAT(results, ElementsAre(0, 0, 0, 0, 0, 0, OSPRY_ERR_BUSY));
    ASSERT_TRUE(wait(0.01));
    const auto answers = motion.reports<vq::ShortReport>(vq::Kind::ping);
    ASSERT_EQ(answers.size(), 6u);
    // Adding 0 makes a temporary of the field. The macro takes its arguments by reference, which a
    // packed field doesn't allow. The value shows that the refused seventh ping has left no
    // answer.
    EXPECT_EQ(answers.back().value + 0, 6u);
}

TEST_F(MotionHub, TheLogReachesAHostThatHasAskedForIt) {
    ASSERT_TRUE(motion.send(vq::Ping{.value = 1}) && wait(0.01));
    EXPECT_TRUE(motion.log.empty());
    // The level has to be set first, because nothing is logged before that, as the ping above
    // shows. The bad trigger and the bad configuration are sent successfully all the same: the
    // complaint comes later, in the log.
    ASSERT_TRUE(motion.send(vq::Configure{.LogLevel = 1}) &&
                motion.send(vq::SetAlarm{.trigger = 19, .duration = 5'000'000'000}) &&
                motion.send(vq::GeomagneticModel{.fMagnitude = 45.5f}) &&
                motion.send(vq::Opcode::reset_compass) &&
                motion.send(vq::Configure{.enableThreshold = 1}) && motion.introduce() &&
                wait(0.01));
    for (const char* const line :
         {"SetAlarm clear=0, trigger=19, duration=5000000000", "Invalid trigger: 19",
          "fGeomagneticModelDataDispatcher,fMagnitude,45.500000", "Bad configuration.",
          "GyroBiasFit [",
          "VQOspryService::processCommand(32, ..., 1, ..., *228) [00000014 00000000]"})
        EXPECT_EQ(motion.logged(line), 1u) << line;
    // The log holds two complaints, about the trigger and about the configuration, but only one of
    // them also becomes a report.
    EXPECT_EQ(motion.reports<vq::ShortReport>(vq::Kind::refused).size(), 1u);
    EXPECT_EQ(motion.logged("SENSOR,"), 0u) << "details are for level 2";

    ASSERT_TRUE(motion.send(vq::Configure{.LogLevel = 2}) &&
                hub.set("devmotion6", interval, 5000) && wait(0.1));
    EXPECT_EQ(motion.logged("} setProperty 0 = 5000"), 1u);
    // At level 2 a second of sleep yields more lines than are kept. However many are dropped, a
    // single line stands for them after waking.
    ASSERT_TRUE(hub.sleep() && wait(1) && hub.wake() && wait(0.01));
    EXPECT_EQ(motion.logged("(records have been lost)"), 1u);
}

TEST_F(MotionHub, TheStateIsRepeatedOnRequestAndTheEndOfARestIsReported) {
    const vq::Configure wanted{.enableActivity = 1, .enableStepCounting = 1};
    vq::Configure again = wanted;
    again.sendState = 1;
    ASSERT_TRUE(motion.send(again) && wait(0.01));
    EXPECT_STREQ(motion.latest<vq::VersionReport>().version, "always-on-fw");
    EXPECT_EQ(motion.events.size(), 1u) << "there is nothing else to repeat";

    ASSERT_TRUE(motion.send(vq::UserProfile{.height = 1.85f}) && wait_until(6));
    EXPECT_EQ(motion.latest<vq::ActivityReport>().word + 0, vq::word::at_rest);
    EXPECT_LT(motion.reports<vq::ActivityReport>().size(), 7u) << "only changes, and passes";
    // Cleared so that the kinds listed below come from the second request alone, and their order
    // can be checked exactly.
    motion.events.clear();
    ASSERT_TRUE(motion.send(again) && wait(0.01));
    std::vector<int> kinds;
    for (const Bytes& event : motion.events)
        kinds.push_back(std::to_integer<int>(event[0]));
    EXPECT_THAT(kinds, ElementsAre(27, 3, 4, 28, 21));
    // The last event repeats the profile sent above, with the height at byte 4, so the repeated
    // state includes what the host itself has set.
    EXPECT_EQ(unpack<float>(motion.events.back(), 4), 1.85f);

    // Tilting the device ends the rest, and only then is the episode reported. Its duration is in
    // microseconds: a rest from soon after the start until this turn, a little after 6 s, gives
    // about 5.5e6.
    world.turn(now(), 1, x_axis, 20);
    ASSERT_TRUE(wait(1.2));
    EXPECT_EQ(motion.latest<vq::EpisodeReport>().orientation, 5);
    EXPECT_NEAR(motion.latest<vq::EpisodeReport>().duration, 5.5e6, 1e6);
}

TEST_F(MotionHub, AtRestTheBarometerSlowsDownAndASleepingHostIsSparedRepetitions) {
    ASSERT_TRUE(motion.send(vq::Configure{.enableActivity = 1, .enableStepCounting = 1}) &&
                wait_until(4));
    // At 4 s the device doesn't yet count as resting, so the barometer still samples every 40 ms.
    // After the rest is recognised, the same query below gives a whole second.
    EXPECT_EQ(hub.get("pressure", interval).word(), 40'000u);
    ASSERT_TRUE(wait_until(6) && hub.sleep());
    // Cleared after the host has gone to sleep, so whatever is found later was sent during the
    // sleep or just after it.
    motion.events.clear();
    ASSERT_TRUE(wait(5.5) && hub.wake() && wait(0.01));
    EXPECT_TRUE(motion.reports<vq::ActivityReport>().empty());
    EXPECT_TRUE(motion.reports<vq::StepReport>().empty());
    EXPECT_EQ(hub.get("pressure", interval).word(), 1'000'000u);
}

TEST_F(MotionHub, TheGyroscopeLearnsItsBiasByItselfWhileTheDeviceRests) {
    ASSERT_TRUE(motion.introduce() && motion.send(vq::BiasTable{}) && wait_until(9.5));
    // An interval of 0 means that the gyroscope is off. Nobody has asked for it here, so the runs
    // that learn the bias have started it themselves and let it go again.
    EXPECT_EQ(hub.get("gyro", interval).word(), 0u);
    EXPECT_THAT(motion.reports<vq::BiasRunReport>(),
                testing::AllOf(testing::SizeIs(2), testing::Each(Field(&vq::BiasRunReport::state,
                                                                       vq::BiasRunEnd::learnt))));
    EXPECT_GT(motion.latest<vq::GyroStatisticsReport>().runningTime + 0, 600'000u);
}

TEST_F(MotionHub, AHostWhoseAccelerometerMayBeLateStaysAsleep) {
    ASSERT_TRUE(hub.set("accel", zeph::property::latency, 100'000) &&
                hub.set("accel", interval, 10'000) && wait(12));
    // One round takes 0.333 + 0.1 s, so each sleep begins 33 ms further on within the
    // accelerometer's 100 ms of latency. A wake-up that depends on the moment of falling asleep is
    // thus likely to show.
    for (int night = 0; night < 5; ++night) {
        ASSERT_TRUE(wait(0.333) && hub.sleep() && wait(0.1));
        EXPECT_THAT(hub.wake_requests(), testing::IsEmpty()) << night;
        ASSERT_TRUE(hub.wake());
    }
}

// --- the modem --------------------------------------------------------------------------------

struct MotionForTheModem : MotionHub {
    // Static, so that the captureless lambda which publishes the modem's packets can reach it. The
    // tests of this fixture share the one object.
    static inline OSPRYPlainService modem;
    MotionForTheModem() { replace("baseband", modem); }

    /// The result, and the reply.
    std::pair<OSPRYResult, Bytes> configure(std::uint16_t config) {
        std::pair<OSPRYResult, Bytes> result;
        inside([&] {
            const vq::BasebandUartConfig message{.config = config};
            // The callback gets its target through the context pointer, as it captures nothing. It
            // copies the bytes into a local of configure(), so the reply has to arrive before
            // inside() returns.
            const auto keep = [](void* to, OSPRYResult, OSPRYBytes reply) {
                static_cast<Bytes*>(to)->assign(reply.begin(), reply.end());
            };
            result.first = OSPRY_service_send_message_with_reply(OSPRY_service_named("vqa"), 0,
                                                                 &message, sizeof message, &modem,
                                                                 {keep, &result.second});
        });
        return result;
    }
    std::vector<std::pair<int, int>> notices;
};

TEST_F(MotionForTheModem, ItHearsOfTheContextAndItsSpeedIsPassedOn) {
    ASSERT_TRUE(inside([this] {
        // Other reports come through the same callback. Only those whose header carries the type
        // that the notice names in its own payload are kept.
        const auto hear = [](void* to, const OSPRYReport& report) {
            const auto notice = unpack<vq::BasebandNotice>(report.payload);
            if (report.header->type == notice.type)
                static_cast<MotionForTheModem*>(to)->notices.emplace_back(notice.code,
                                                                          notice.value);
        };
        OSPRY_service_register_data_callback(OSPRY_service_named("vqa"), hear, this, &modem);
    }));
    // A refusal is told twice: as the result of the call, and in a reply made of the same error
    // and the byte 0x40.
    EXPECT_EQ(configure(4),
              std::pair(OSPRY_ERR_BAD_ARGUMENT, pack(OSPRY_ERR_BAD_ARGUMENT, std::uint8_t{0x40})));
    EXPECT_EQ(configure(3).first, OSPRY_OK);
    ASSERT_TRUE(motion.send(vq::SimulateMotionState{.enabled = 1, .value = vq::word::driving}) &&
                wait(0.5));
    for (const std::uint8_t value : {2, 6, 9})
        ASSERT_TRUE(motion.send(vq::OverrideGpio{.enabled = 1, .value = value}));
    ASSERT_TRUE(motion.send(vq::OverrideGpio{}) && wait(0.01));
    using N = std::pair<int, int>;
    // Notices with both codes are checked as one sequence, so one that is missing, repeated or out
    // of turn fails the test.
    EXPECT_THAT(notices, ElementsAre(N(0x41, 1), N(0x43, 0), N(0x41, 3), N(0x41, 2), N(0x43, 0x81),
                                     N(0x41, 3), N(0x43, 0)));

    ASSERT_TRUE(inside([] {
                    for (const std::string_view packet : {"A1234", "B1234", "A12345"})
                        OSPRY_service_publish_event(modem.record, 0, 0, packet.data(),
                                                    packet.size());
                }) &&
                wait(0.01));
    // Only the first packet counts: the second begins with another letter and the third is a byte
    // too long. The four characters after the A are passed on as they are, so "1234", bytes 0x31
    // to 0x34, reads as 0x34333231 in little-endian order.
    const auto speeds = motion.reports<vq::ShortReport>(vq::Kind::speed);
    ASSERT_EQ(speeds.size(), 1u);
    EXPECT_EQ(speeds[0].value + 0, 0x34333231u);
}

// --- steps, floors and alarms -----------------------------------------------------------------

TEST_F(MotionHub, StairsAreFloorsAndTheWayBackInALiftIsNot) {
    chip::stow(world, 0.2, 2);
    // The climb of 10.5 m starts at 20 s, and go() returns the time at which it ends. The lift
    // then leaves 22 s later and takes 12 s, so the wait until top + 56 leaves another 22 s for
    // the last reports.
    const double top = chip::go(world, 20, 62, chip::Gait::walking(2), 10.5);
    world.move(top + 22, 12, {0, 0, -10.5});
    ASSERT_TRUE(motion.send(vq::Configure{.enableStepCounting = 1, .reportElevationState = 1}) &&
                wait_until(top + 56));
    const auto report = motion.latest<vq::StepReport>();
    EXPECT_NEAR(report.count, 62, 3);
    EXPECT_EQ(report.floorsUp + 0, 3u);
    // The lift's descent does appear in the centimetres, about 1050, and as a change of direction
    // below. Without steps it just isn't counted as floors.
    EXPECT_EQ(report.floorsDown + 0, 0u);
    EXPECT_NEAR(report.centimetresUp, 950, 120);
    EXPECT_NEAR(report.centimetresDown, 1050, 50);
    // Back at the starting height, the pressure has to be that of the beginning again.
    EXPECT_NEAR(report.meanPressure, 101'325, 5);
    std::vector<int> directions;
    for (const auto& change : motion.reports<vq::ElevationStateReport>())
        directions.push_back(change.direction);
    // Up, level, down, level: the elevation state follows the lift as well as the stairs.
    EXPECT_THAT(directions, ElementsAre(1, 0, -1, 0));
}

TEST_F(MotionHub, TheHostCanForceThePedometersMode) {
    chip::go(world, 0.2, 60, {2.9, 1.5, 1});
    // The cases build on each other, as they run on one hub. The first forces mode 2 and the
    // second goes back to 4. The third asks for the force again, but with enableThreshold set the
    // whole configuration is refused and the mode stays 4.
    const struct {
        std::uint8_t forces, refused, mode;
    } cases[] = {{1, 0, 2}, {0, 0, 4}, {1, 1, 4}};
    for (const auto& [forces, refused, mode] : cases) {
        ASSERT_TRUE(motion.send(vq::Configure{.enableStepCounting = 1,
                                              .stepCountingForceCodeTransition = forces,
                                              .enableThreshold = refused}) &&
                    wait(5.5));
        EXPECT_EQ(motion.latest<vq::StepReport>().mode, mode);
    }
}

TEST_F(MotionHub, ADriveIsRecognisedAndItsCourseThenGivesTheHeading) {
    world.turn(0.2, 0.5, x_axis, 70);
    chip::drive(world, 1, 100, chip::Carried::mounted, 2);
    ASSERT_TRUE(motion.send(vq::Configure{.enableActivity = 1, .enableStepCounting = 1}));
    // Waits for any of the vehicle bits, a second at a time, and gives up at 70 s so that a drive
    // which isn't recognised fails instead of looping for ever.
    while (!(motion.latest<vq::ActivityReport>().word & vq::word::vehicle_group))
        ASSERT_TRUE(wait(1) && now() < 70);
    ASSERT_TRUE(hub.set("devmotion", interval, 50'000) &&
                hub.set("devmotion10", interval, 50'000) && wait(3));
    // The speed is scaled by 2^24, so this is 15; the unknown speed further down is -1 on the same
    // scale.
    vq::Gps fix{
        .source = vq::Gps::current, .speed = 15 << 24, .course = 45, .courseUncertainty = 3};
    ASSERT_TRUE(motion.send(fix) && wait(0.2));
    const auto& steered = motion.device_motions["devmotion10"];
    EXPECT_TRUE(steered.back().flags & vq::status::course_mode);
    EXPECT_NEAR(steered.back().heading, 45, 1);
    // The course steers devmotion10 alone. devmotion, running beside it, still reports an accuracy
    // of 180 degrees, which says nothing about the heading.
    EXPECT_EQ(motion.device_motions["devmotion"].back().headingAccuracy + 0, 180);
    EXPECT_EQ(motion.latest<vq::StepReport>().count + 0, 0u);
    // The course goes from 45 to 60 and then to 75, and the heading has to follow within five
    // fixes each time, even when the uncertainty is given as 0.
    for (const float uncertainty : {5, 0}) {
        fix.course += 15, fix.courseUncertainty = uncertainty;
        for (int second = 0; second < 5; ++second)
            ASSERT_TRUE(motion.send(fix) && wait(1));
        EXPECT_NEAR(steered.back().heading, fix.course, 1);
    }
    const vq::Gps stop{.source = vq::Gps::current};
    ASSERT_TRUE(wait_until(104) && motion.send(stop) && wait(1));
    EXPECT_NEAR(steered.back().heading, 75, 2) << "a stop keeps it";
    // The world's vertical in the device's own axes, since turn() takes its axis there. Turning
    // about it changes the heading but not the tilt.
    const chip::Vector3 up = world.pose(now()).attitude.inverse()(chip::z_axis);
    world.turn(now(), 4, up, 90);
    ASSERT_TRUE(wait(6) && motion.send(stop) && wait(1));
    // A positive turn about the vertical is anticlockwise and lowers a compass heading: 75 - 90 is
    // -15, that is 345.
    EXPECT_NEAR(steered.back().heading, 345, 3) << "the next stop, behind a tunnel, has its own";
    world.turn(now(), 30, up, -20);
    // The 31 rounds outlast the 30 s bend. Turning by -20 raises the heading from 345 to 365, that
    // is 5, so the attitude has followed the gyroscope and the fixes have not held it back.
    for (int second = 0; second < 31; ++second)
        ASSERT_TRUE(motion.send(vq::Gps{.source = vq::Gps::current, .speed = -(1 << 24)}) &&
                    wait(1));
    EXPECT_NEAR(steered.back().heading, 5, 3) << "a bend at an unknown speed doesn't";

    ASSERT_TRUE(motion.send(vq::SimulateMotionState{.enabled = 1, .value = vq::word::walking}) &&
                wait(0.5));
    EXPECT_FALSE(steered.back().flags & vq::status::course_mode);
}

TEST_F(MotionHub, ThePressureIsCorrectedForTemperatureAndForGravity) {
    ASSERT_TRUE(motion.send(vq::Configure{.enableStepCounting = 1}) &&
                motion.send(vq::PressureBiasFit{.fMedianTemperatureOffsetCoefficient = 2,
                                                .fPressureMedToc_FactoryTemp = 100,
                                                .temperatureLimit = 20}) &&
                motion.send(vq::PressureCompensation{.pascalPerG{0, 0, 7}}) &&
                motion.send(vq::PressureCompensation{.pascalPerG{INFINITY, 0, 0}}) &&
                wait_until(11));
    // The temperature counts only up to its limit of 20, so the sum is 101'325 + 100 - 40 + 7 =
    // 101'392. The 7 is for one g along z. It also shows that the later message, with an infinity
    // in it, has been dropped and the earlier one kept.
    EXPECT_NEAR(motion.latest<vq::StepReport>().meanPressure, 101'325 + 100 - 2 * 20 + 7, 2);
    EXPECT_NEAR(motion.latest<vq::StepReport>().temperature, 250, 1);
}

TEST_F(MotionHub, AlarmsKnowWhatCameBefore) {
    const auto simulate = [this](std::uint32_t word, double seconds) {
        return motion.send(vq::SimulateMotionState{.enabled = 1, .value = word}) && wait(seconds);
    };
    for (const std::uint32_t trigger :
         {vq::trigger_walking_after_vehicle, vq::trigger_walking_after_still,
          vq::trigger_running_after_walking})
        ASSERT_TRUE(motion.send(vq::SetAlarm{.trigger = trigger}));
    // Running comes first, with no walk before it, and so rings nothing. The drive and the short
    // rest only prepare for what follows.
    ASSERT_TRUE(simulate(vq::word::running, 1) && simulate(vq::word::driving, 11) &&
                simulate(vq::word::at_rest, 1));
    EXPECT_TRUE(motion.reports<vq::AlarmReport>().empty());
    // Now the walk has a past to match, and the run has a walk before it. Two of the three alarms
    // ring, 10 before 12.
    ASSERT_TRUE(simulate(vq::word::walking, 1) && simulate(vq::word::running, 1));
    EXPECT_THAT(
        motion.reports<vq::AlarmReport>(),
        ElementsAre(Field(&vq::AlarmReport::trigger, 10), Field(&vq::AlarmReport::trigger, 12)));
}

TEST_F(MotionHub, AWalkRingsTheSleepingHostOnce) {
    chip::go(world, 1, 60, chip::Gait::walking(3));
    for (const std::uint32_t trigger :
         {vq::trigger_walking, vq::trigger_on_foot, vq::trigger_running})
        ASSERT_TRUE(motion.send(vq::SetAlarm{.trigger = trigger, .duration = 10'000'000}));
    // The host goes to sleep before the walk has lasted the 10 s that the alarms ask for, so at 14
    // s nothing may have woken it yet.
    ASSERT_TRUE(motion.send(vq::Configure{.enableStepCounting = 1}) && hub.sleep() &&
                wait_until(14));
    EXPECT_TRUE(hub.wake_requests().empty());
    ASSERT_TRUE(wait_until(30));
    // Two alarms come due in this walk, as the reports below show, but together they make only one
    // request to wake up. The alarm for running stays silent.
    ASSERT_EQ(hub.wake_requests().size(), 1u);
    EXPECT_EQ(hub.wake_requests()[0].value, 5u);

    ASSERT_TRUE(hub.wake() && wait(0.1));
    EXPECT_THAT(motion.reports<vq::AlarmReport>(),
                ElementsAre(Field(&vq::AlarmReport::trigger, vq::trigger_walking),
                            Field(&vq::AlarmReport::trigger, vq::trigger_on_foot)));
    EXPECT_GT(motion.reports<vq::StepReport>().size(), 8u) << "they have been kept";
}

TEST_F(MotionHub, TheHostsModelDecidesWhetherTheDeviceIsOnTheBody) {
    // Each call starts from this valid model and applies one change, so an earlier change doesn't
    // carry over. It returns the low byte of the newest report; the 3 s wait before the first call
    // sees to it that there is one.
    const auto state_with = [this](auto change) {
        // So large an exponent has to count as certainty.
        vq::OnBodyDetectionParams model{.coefficients{-5, 1e6},
                                        .upperLimitA = 1e6,
                                        .voteThreshold = 0.5,
                                        .typeCode = 1,
                                        .voteLength = 1,
                                        .bandA{2, 10},
                                        .bandB{20, 30}};
        change(model);
        EXPECT_TRUE(motion.send(model) && wait(2.56));
        return motion.reports<vq::ShortReport>(vq::Kind::on_body).back().value & 0xff;
    };
    ASSERT_TRUE(motion.send(vq::Configure{.enableOnBodyDetection = 1}) && wait_until(3));
    EXPECT_EQ(state_with([](auto& model) { model.typeCode = 0; }), 3u) << "nothing of it is taken";
    EXPECT_EQ(state_with([](auto& model) { model.voteLength = 30; }), 3u) << "it has no length yet";
    EXPECT_EQ(state_with([](auto&) {}), 3u) << "warming up";
    EXPECT_EQ(state_with([](auto&) {}), 1u);
    // One vote of five is 0.2, which is below the threshold of 0.5, so the state falls to 0
    // although that vote is in favour.
    EXPECT_EQ(state_with([](auto& model) { model.voteLength = 5; }), 0u) << "one vote of five";
    EXPECT_EQ(state_with([](auto& model) { model.lowerLimitA = 1; }), 0u);
    // A model that is refused also ends the one in force: the state returns to 3, as it was before
    // any model was usable.
    EXPECT_EQ(state_with([](auto& model) { model.bandB.last = 128; }), 3u);
}

// --- batches ----------------------------------------------------------------------------------

TEST_F(MotionHub, BatchesOfAllThreeSensorsDecodeToTheirSamples) {
    // Keyed by the sample's time, so that the lookup with at() throws if a decoded time isn't
    // exactly that of a real sample. Values that a sensor lacks stay 0, and the batches have to
    // decode to 0 there too.
    static std::map<std::uint64_t, std::array<double, 4>> truth[3];
    // Readers that don't listen are left alone, so these can be drained from here.
    static VQSampleReader accel(VQ_channels.accel);
    static VQGyroReader gyro(VQ_channels.gyro);
    static VQPressureReader pressure(VQ_channels.pressure);
    const auto note = [] {
        while (const auto s = accel.readNext())
            truth[0][s->time] = {s->value.x, s->value.y, s->value.z};
        while (const auto s = gyro.readNext())
            truth[1][s->time] = {s->rate.x, s->rate.y, s->rate.z, s->temperature};
        // The batches hold the pressure in this form, in thousands above 90, so 95'000 becomes 5.
        while (const auto s = pressure.readNext())
            truth[2][s->time] = {s->pressure / 1000 - 90, s->temperature / 10};
    };
    chip::go(world, 3, 70, chip::Gait::running(1));
    world.ground_pressure.set(4, 95'000);
    // Without learning the bias stays the fit's, which is 0.
    ASSERT_TRUE(motion.send(vq::Configure{.disableDynamicBias = 1}) && motion.introduce() &&
                motion.send(vq::BatchRates{.accel = 50, .gyro = 200, .pressure = 25}));
    // 95 parts of 0.3 s. The batches stop at 6 s and start again at 6.9 s with other rates for two
    // sensors, so decoding has to survive both a gap and a change of rate.
    for (int part = 0; part < 95; ++part) {
        if (part == 20) {
            ASSERT_TRUE(motion.send(vq::BatchRates{.accel = 0, .gyro = 0, .pressure = 0}));
        }
        if (part == 23) {
            ASSERT_TRUE(motion.send(vq::BatchRates{.accel = 100, .gyro = 100, .pressure = 25}));
        }
        ASSERT_TRUE(wait(0.3) && inside(note));
    }
    const vq::BatchFormat formats[] = {vq::accel_batches, vq::gyro_batches, vq::pressure_batches};
    for (std::size_t sensor = 0; sensor < 3; ++sensor) {
        const auto& decoded = motion.batches[formats[sensor].sensor];
        ASSERT_GT(decoded.size(), 200u) << sensor;
        // The tolerance is one step of the format's scale and a little for rounding, so any larger
        // error in packing or unpacking shows.
        for (const BatchedSample& sample : decoded)
            for (std::size_t i = 0; i < 4; ++i)
                ASSERT_NEAR(sample.values[i], truth[sensor].at(sample.time)[i],
                            1.01 / formats[sensor].scale)
                    << sensor << " at " << sample.time;
    }
    const auto& accels = motion.batches[vq::BatchChunk::accel];
    // The first samples are spaced for 50 a second and the last for 100, which shows that the
    // second set of rates was taken up.
    EXPECT_NEAR(accels[1].time - accels[0].time, 20'000, 100);
    EXPECT_NEAR(accels.back().time - accels.end()[-2].time, 10'000, 100);
}

// --- gestures and orientation -----------------------------------------------------------------

TEST_F(MotionHub, RaisingTheDeviceIsAGestureAndSlidingItIsNone) {
    world.move(2, 0.8, {0.3, 0.1, 0});
    ASSERT_TRUE(wait_until(5));
    EXPECT_TRUE(motion.gestures.empty());

    world.turn(5, 0.5, x_axis, 70);
    ASSERT_TRUE(wait(1));
    using vq::Gesture;
    const auto is = [](Gesture code) { return Field(&vq::GestureReport::code, code); };
    ASSERT_THAT(motion.gestures, ElementsAre(is(Gesture::started), is(Gesture::raised)));
    EXPECT_EQ(motion.gestures[1].direction, 1);
    EXPECT_EQ(hints, 1u);

    // Put on its face; raised from there, it wakes the host, who hears of nothing else.
    world.turn(6, 0.6, x_axis, 110);
    // With the 70 degrees from before, the 110 make 180, and the device lies on its face.
    ASSERT_TRUE(wait(3));
    EXPECT_EQ(motion.gestures.back().code, Gesture::put_down);
    motion.gestures.clear();
    // The turn begins 0.2 s later, so that the host is asleep before it.
    world.turn(now() + 0.2, 0.6, y_axis, 120);
    ASSERT_TRUE(hub.sleep() && wait(1.5));
    EXPECT_THAT(hub.wake_requests(), ElementsAre(Field(&HubHost::Doorbell::value, 7)));
    ASSERT_TRUE(hub.wake());
    EXPECT_THAT(motion.gestures, ElementsAre(is(Gesture::raised)));
}

TEST_F(MotionHub, AnUnhurriedRaiseIsAGestureToo) {
    // 50 degrees in 1.5 s is about 33 a second, against 140 in the test above.
    world.turn(4, 1.5, x_axis, 50);
    ASSERT_TRUE(wait_until(6));
    EXPECT_EQ(hints, 1u);
}

TEST_F(MotionHub, ARaiseJustAfterTheScreenWasPutOutIsCancelled) {
    ASSERT_TRUE(
        wait_until(2) &&
        motion.send_to("gesture", vq::GestureControl{.mode = vq::GestureControl::dismissed}));
    // The raise begins 0.8 s after the dismissal. It still starts a gesture, so the cancellation
    // is the second report, and no hint to wake is given.
    world.turn(2.8, 0.5, x_axis, 80);
    ASSERT_TRUE(wait(2.5));
    EXPECT_EQ(motion.gestures.at(1).code, vq::Gesture::cancelled);
    EXPECT_EQ(hints, 0u);
}

TEST_F(MotionHub, ScheduledGesturesComeInTurnAndRepetitionsOnlyOnce) {
    const auto schedule = [this](int code) {
        return motion
            .send_to("gesture", vq::ScheduleGesture{.code = vq::Gesture(code), .delay = 50'000})
            .word();
    };
    // Fifteen entries are accepted, codes 4, 2, 2 and then twelve times 7. The next one is
    // answered with 0, as there is no room left.
    for (int i = 0; i < 15; ++i)
        ASSERT_EQ(schedule(i == 0 ? 4 : i < 3 ? 2 : 7), 1u);
    EXPECT_EQ(schedule(1), 0u);
    // By 0.18 s three delays of 50 ms have passed, so 4, 2 and 2 are through, and the repeated 2
    // is reported once. Code 0 then drops the rest; otherwise a 7 would follow at 0.2 s and make
    // three.
    ASSERT_TRUE(wait(0.18) && schedule(0) && wait(0.3));
    EXPECT_EQ(motion.gestures.size(), 2u);
    EXPECT_EQ(motion.send_to("gesture", std::uint32_t{4}).status, OSPRY_ERR_UNSUPPORTED);
}

TEST_F(MotionHub, ACoversSlopeIsAnOrientationAndTheGyroscopeRunsOnlyInMotion) {
    // Asks for the stored orientation by a command, so the checks don't depend on which reports
    // have been sent.
    const auto current = [this] {
        return unpack<vq::OrientationReport>(
                   motion.send_to("orientation", vq::orientation_command::cached).reply)
            .orientation;
    };
    world.turn(1, 0.5, y_axis, 12);
    // Learning the bias is switched off because it would start the gyroscope too. Its interval
    // then tells only what the orientation service wants.
    ASSERT_TRUE(motion.send(vq::Configure{.proactiveBiasInterval = vq::Configure::never}) &&
                hub.set("orientation", interval, 1) && wait_until(2.5));
    EXPECT_EQ(hub.get("gyro", interval).word(), 0u) << "no form factor is known";
    EXPECT_EQ(current(), vq::Orientation::face_up);

    ASSERT_TRUE(
        motion.send_to("orientation", vq::orientation_command::form_factor, std::uint8_t{7}, yes) &&
        wait(0.35));
    // The same slope of 12 degrees has a new meaning once the form factor is known, but the change
    // has to last: after 0.35 s the old orientation still stands, and after 0.55 s the new one
    // does.
    EXPECT_EQ(current(), vq::Orientation::face_up);
    ASSERT_TRUE(wait(0.2));
    EXPECT_EQ(current(), vq::Orientation::plus_x);

    // Upright, and then quickly on about the screen's axis.
    world.turn(now(), 0.8, y_axis, 78);
    // The first turn brings the slope of 12 degrees to 90. This one starts 1.2 s after that has
    // ended and is over at 2.8 s, just before the check at 3 s.
    world.turn(now() + 2, 0.8, z_axis, 90);
    ASSERT_TRUE(hub.set("orientation", interval, 1) && wait(3));
    EXPECT_EQ(current(), vq::Orientation::minus_y);
    EXPECT_NE(hub.get("gyro", interval).word(), 0u);
    // The gyroscope is still on right after the turn and is let go once the device has been still
    // for about ten seconds.
    ASSERT_TRUE(wait(10.2));
    EXPECT_EQ(hub.get("gyro", interval).word(), 0u);
}

} // namespace
