// The device-motion services, the bias and the compass, through the chips' models.

#include "alwayson/motion/core/channels.h"
#include "alwayson/motion/test/motion_rig.h"
#include "chip/files.h"
#include "chip/host/hub/camera_peer.h"
#include "chip/host/hub/ping_pong.h"
#include "chip/surroundings/recording.h"

namespace {

using namespace chip::hub;
using chip::x_axis, chip::y_axis, chip::z_axis;
using zeph::property::interval;

// Intervals are in microseconds: 20'000 gives 50 samples a second, which the count and the spacing
// of the samples below both rely on.
TEST_F(MotionHub, TheAttitudeFollowsAQuarterTurnAtTheHostsInterval) {
    ASSERT_TRUE(hub.set("devmotion6", interval, 20'000) && wait(0.6));
    EXPECT_EQ(hub.get("devmotion6", interval).word(), 20'000u);
    const auto before = motion.attitudes.back();
    EXPECT_TRUE(before.flags & vq::status::attitude_valid);
    motion.attitudes.clear();
    // The turn ends after 0.8 of the 1 s that follows, so the last sample is of a device at rest
    // again. Its attitude then holds the whole 90 degrees and its userAcceleration is close to
    // zero.
    world.turn(now(), 0.8, {1, 0, 1}, 90);
    ASSERT_TRUE(wait(1));

    EXPECT_NEAR(degrees_between(before.attitude, motion.attitudes.back().attitude), 90, 1);
    EXPECT_LT(length(motion.attitudes.back().userAcceleration), 0.01);
    ASSERT_NEAR(motion.attitudes.size(), 50, 1);
    for (std::size_t i = 1; i < motion.attitudes.size(); ++i)
        EXPECT_NEAR(motion.attitudes[i].time - motion.attitudes[i - 1].time, 20'000, 100);

    // A divider of 256, and then none at all.
    ASSERT_TRUE(hub.set("devmotion6", interval, 1'280'000));
    // The interval is 256 times 5000 microseconds. One such sample fits into 1.3 s, and the count
    // allows for none or two, since the beat needn't start with the wait.
    motion.attitudes.clear();
    ASSERT_TRUE(wait(1.3) && hub.set("devmotion6", interval, 5000) &&
                hub.set("devmotion6", interval, 0));
    EXPECT_NEAR(motion.attitudes.size(), 1, 1);
    // Cleared only after the interval is 0, so that one late sample is enough to fail the next
    // check.
    motion.attitudes.clear();
    ASSERT_TRUE(wait(0.1));
    EXPECT_EQ(motion.attitudes.size(), 0u);

    // The filter waits ten seconds for the next user. No bias run keeps the gyroscope on meanwhile.
    ASSERT_TRUE(motion.send(vq::Configure{.proactiveBiasInterval = vq::Configure::never}) &&
                wait(9.7));
    // About 9.8 s after the last user left the gyroscope must still run, and at about 10.2 s it
    // must be off. The two checks lie on either side of the ten seconds.
    EXPECT_NE(hub.get("gyro", interval).word(), 0u);
    ASSERT_TRUE(wait(0.4));
    EXPECT_EQ(hub.get("gyro", interval).word(), 0u);
}

TEST_F(MotionHub, WhatIsWantedOfALockedSensorHoldsOnceItIsUnlocked) {
    using zeph::property::locked;
    // The client asks while the gyroscope is locked, so the request can't take effect at once and
    // has to be made good after the unlocking.
    ASSERT_TRUE(motion.send(vq::Configure{.proactiveBiasInterval = vq::Configure::never}) &&
                hub.set("gyro", locked, 1) && hub.set("devmotion6", interval, 5000) && wait(1) &&
                hub.set("gyro", locked, 0) && wait(1.5));
    // now() counts seconds and a sample's time microseconds. Being at most 10'000 behind means
    // that samples come right up to the present, at two intervals' distance or less.
    EXPECT_NEAR(motion.attitudes.back().time, now() * 1e6, 10'000);
    // The opposite case: the last client leaves during the lock. Eleven seconds outlast the
    // filter's ten, so the wish to stop the gyroscope also falls into the lock, and it must be off
    // once unlocked.
    ASSERT_TRUE(hub.set("gyro", locked, 1) && hub.set("devmotion6", interval, 0) && wait(11) &&
                hub.set("gyro", locked, 0) && wait(1.5));
    EXPECT_EQ(hub.get("gyro", interval).word(), 0u);
    EXPECT_EQ(logged("AssertMacros"), 0u) << "nobody asks it in vain";
}

TEST_F(MotionHub, FastPathClientsGetSamplesWhileTheDeviceMoves) {
    // A deque doesn't move its elements when it grows at the end, so each client stays where it
    // was opened.
    std::deque<PingPongClient> clients;
    for (std::uint64_t id = 1; id <= 16; ++id)
        ASSERT_TRUE(clients.emplace_back(machine, hub, "devmotion6", id).open(128));
    // Sixteen clients fill the service and the seventeenth is told that it is busy. After the
    // first one closes, the state text must end with the 15 that remain.
    EXPECT_EQ(PingPongClient(machine, hub, "devmotion6", 17).open(128).status, OSPRY_ERR_BUSY);
    ASSERT_TRUE(clients.front().close() && wait(0.5));
    EXPECT_FALSE(clients.back().latest()) << "the gyroscope rests with the device";
    EXPECT_THAT(state_text(hub.get("devmotion6", zeph::property::state_text).reply),
                testing::EndsWith("-15"));

    // The device lay still until here, so the gyroscope starts only with the turn and may miss its
    // beginning. That is why the tilt may be 8 degrees off the 60.
    world.turn(now(), 0.5, x_axis, 60);
    ASSERT_TRUE(wait(0.6));
    const auto sample = unpack<vq::AttitudeSample>(clients.back().latest().value().payload);
    EXPECT_NEAR(vq::tilt_of(down_of(sample.attitude)) / chip::degree, 60, 8);
    // The closed client gets nothing although the others do, and the host, which has set no
    // interval here, gets no attitudes from the clients' use of the service.
    EXPECT_FALSE(clients.front().latest());
    EXPECT_TRUE(motion.attitudes.empty());
}

TEST_F(MotionHub, ATurnTooSlowToWakeTheGyroscopeIsFoundByGravityAndCompass) {
    // The field {20, 0, -40} is 44.7 microtesla long. Multiplied by 1 / 44.7 it gets the length 1
    // that a calibrated field should have.
    const float scale = 1 / std::hypot(20.f, 40.f);
    PingPongClient client(machine, hub, "devmotion", 1);
    ASSERT_TRUE(motion.introduce() &&
                motion.send(vq::SeedCompass{.scale{scale, scale, scale}, .confidence = 0.9f}) &&
                motion.send(vq::Configure{.proactiveBiasInterval = vq::Configure::never}) &&
                client.open(128));
    chip::tremble(world, now(), 100, 1);
    // A client gets no samples while the gyroscope rests. The shaking wakes it, so that the sample
    // returned shows what the filter believes now and not what it last said before the rest.
    const auto shaken = [&] {
        world.shake(now(), 5, {0.03, 0, 0.03}, 3);
        EXPECT_TRUE(wait(5));
        return unpack<vq::DeviceMotionSample>(client.latest().value().payload);
    };
    EXPECT_LT(degrees_apart(shaken().heading, 270), 5);
    ASSERT_TRUE(wait(5));
    EXPECT_EQ(hub.get("gyro", interval).word(), 0u);
    // At 80 degrees in 7 s, about 11 a second, the turn leaves the gyroscope off, as the check
    // after it proves. A negative turn about z adds to the heading: 270 + 80 = 350.
    world.turn(now(), 7, z_axis, -80);
    ASSERT_TRUE(wait(8));
    EXPECT_EQ(hub.get("gyro", interval).word(), 0u);
    EXPECT_LT(degrees_apart(shaken().heading, 270 + 80), 5);

    ASSERT_TRUE(wait(5));
    // The field's level part swings by 45 degrees, from {20, 0} to {20, 20}. Taken for a turn,
    // that would move the heading as far. But the length also grows from 44.7 to 49 and the field
    // dips less steeply, which no turn can do.
    world.world_field.set(now(), {20, 20, -40}); // a magnet is no turn
    ASSERT_TRUE(wait(5));
    EXPECT_LT(degrees_apart(shaken().heading, 270 + 80), 5);
    // The old field must be back before the next part, which expects the same heading from an
    // undisturbed compass.
    world.world_field.set(now(), {20, 0, -40});

    ASSERT_TRUE(wait(5));
    // This time the slow turn tips the device, so gravity shows it. The tilt has to follow to 40
    // degrees while the heading stays at 350.
    world.turn(now(), 7, x_axis, 40);
    ASSERT_TRUE(wait(8));
    const auto tilted = shaken();
    EXPECT_NEAR(vq::tilt_of(down_of(tilted.attitude)) / chip::degree, 40, 3);
    EXPECT_LT(degrees_apart(tilted.heading, 270 + 80), 5);
}

TEST_F(MotionHub, RestTeachesTheBiasOnceTheHostHasSentAFit) {
    board.inertial->gyro_bias = {0.5, -0.5, 0.5};
    ASSERT_TRUE(motion.send(vq::Opcode::bias_reports, std::uint8_t{1}) && wait(1.5));
    // Without a fit from the host there is no report at all, though the device has been at rest
    // and reports were asked for.
    EXPECT_TRUE(motion.reports<vq::BiasReport>().empty());

    // One slope is NAN, and the bias must still be learnt to within 0.02 degrees per second.
    ASSERT_TRUE(motion.introduce() &&
                motion.send(vq::BiasFit{.line{.slope{NAN, 0, 0}, .intercept{}}}));
    ASSERT_TRUE(hub.set("devmotion6", interval, 100'000) && wait(5));
    // The board's bias is in degrees per second and the reports' in radians per second.
    const VQVector truth = VQVector{0.5, -0.5, 0.5} * vq::radians_per_degree;
    const float tolerance = 0.02f * vq::radians_per_degree;
    EXPECT_LT(largest_magnitude(motion.latest<vq::BiasReport>().bias - truth), tolerance);
    // About one report comes per second of rest.
    EXPECT_NEAR(motion.reports<vq::BiasReport>().size(), 5, 1);
    // Element -31 is 30 samples before the last, or 3 s at this interval. Left in, a bias of 0.5
    // on each axis, 0.87 degrees per second in all, would turn the attitude by 2.6 degrees in that
    // time.
    EXPECT_LT(
        degrees_between(motion.attitudes.end()[-31].attitude, motion.attitudes.back().attitude),
        0.1);

    // Another model leaves what has been learnt.
    ASSERT_TRUE(motion.send(vq::BiasFit{.line{.slope{}, .intercept{2, 2, 2}}}) && wait(1));
    // The new model alone would say 2 on each axis, so a bias still near 0.5 shows that learning
    // outranks the model.
    EXPECT_LT(largest_magnitude(motion.latest<vq::BiasReport>().bias - truth), tolerance);
}

TEST_F(MotionHub, AfterALongRestALargeBiasIsLearntBesideAShakingAxis) {
    board.inertial->gyro_bias = {5, 0, 0};
    // The swing of 0.0003 radians at 30 radians per second peaks at 0.009 radians per second,
    // about half a degree per second. It shakes y, while the bias to be learnt lies on x.
    world.add([](double time) {
        return chip::Pose{chip::Rotation::about(y_axis, 0.0003 * std::sin(30 * time))};
    });
    ASSERT_TRUE(motion.introduce() && motion.send(vq::Opcode::bias_reports, std::uint8_t{1}) &&
                wait_until(10));
    EXPECT_EQ(motion.latest<vq::BiasReport>().bias.x, 0) << "it could be a slow turn";
    // As if it had lain there for a quarter of an hour.
    ASSERT_TRUE(inside([] {
                    // The time published is 900 s ahead of the hub's clock, which spares the test
                    // from simulating them.
                    VQ_channels.activity.publish(
                        {.word = vq::word::at_rest,
                         .time = OSPRY_get_current_timestamp() + 900 * vq::one_second});
                }) &&
                wait(3));
    EXPECT_NEAR(motion.latest<vq::BiasReport>().bias.x / vq::radians_per_degree, 5, 0.1);
}

TEST_F(MotionHub, NothingIsLearntBesideAWirelessChargerUntilItIsCloaked) {
    board.inertial->gyro_bias = {0.5, 0, 0};
    // Sets the power while the charger's state stays at transferring, gives the estimator 2.5 s of
    // rest and returns the bias on x in degrees per second.
    const auto bias_with = [this](std::int32_t power) {
        EXPECT_TRUE(hub.set("vqa", vq::charger,
                            vq::Charger{.state = vq::Charger::transferring, .value = power}) &&
                    wait(2.5));
        return motion.latest<vq::BiasReport>().bias.x / vq::radians_per_degree;
    };
    ASSERT_TRUE(motion.send(vq::ChargeState{.connected = 1, .wireless = 1}) && motion.introduce() &&
                motion.send(vq::Opcode::bias_reports, std::uint8_t{1}));
    EXPECT_EQ(bias_with(5), 0) << "the model's alone";
    // The report is ready even though nothing has been learnt, so whoever uses the bias needn't
    // wait for the charger to go.
    EXPECT_TRUE(motion.latest<vq::BiasReport>().ready);
    EXPECT_NEAR(bias_with(0), 0.5, 0.05);
    board.inertial->gyro_bias = {-0.5, 0, 0};
    // The true bias is now -0.5, but with power flowing the earlier 0.5 has to stand.
    EXPECT_NEAR(bias_with(5), 0.5, 0.05);
    // An average with the earlier estimate would lie near 0. Only a fresh start gets to -0.5
    // within 2.5 s.
    EXPECT_NEAR(bias_with(0), -0.5, 0.05) << "what was learnt before is forgotten";
}

TEST_F(MotionHub, TheChargerMayBeThereBeforeItsKindIsKnown) {
    board.inertial->gyro_bias = {0.5, 0, 0};
    ASSERT_TRUE(motion.introduce() && motion.send(vq::Opcode::bias_reports, std::uint8_t{1}));
    // Here the charger's power comes first and the news that it is wireless 0.1 s later. The order
    // must not matter: the bias stays at 0 as if the kind had been known from the start.
    ASSERT_TRUE(
        hub.set("vqa", vq::charger, vq::Charger{.state = vq::Charger::transferring, .value = 5}) &&
        wait(0.1));
    ASSERT_TRUE(motion.send(vq::ChargeState{.connected = 1, .wireless = 1}) && wait(3));
    EXPECT_EQ(motion.latest<vq::BiasReport>().bias.x, 0);
}

TEST_F(MotionHub, TumblingFindsTheHardIronAndNorth) {
    // The iron's field is 106 microtesla long, more than twice the 48 of the world's. Unless the
    // offset is found, the compass shows the device's own iron and not north.
    world.hard_iron = {100, -20, 30};
    world.world_field.set(0, {24, 0, -41.57});
    chip::tumble(world, 0.5, 30, 1);
    // It starts when the tumbling is over and is done a second before the check. The -40 degrees
    // add 40 to the heading.
    world.turn(30, 1, z_axis, -40);
    ASSERT_TRUE(motion.introduce() && hub.set("devmotion", interval, 100'000) && wait_until(32));

    const auto found = motion.latest<vq::CompassReport>();
    EXPECT_LT(length(found.offset - VQVector{100, -20, 30}), 1);
    EXPECT_EQ(found.level, vq::CalibrationLevel::selected);
    const auto sample = motion.device_motions["devmotion"].back();
    EXPECT_LT(degrees_apart(sample.heading, 270 + 40), 3); // at first y points west
    EXPECT_LT(sample.headingAccuracy, 20);

    // Two samples fit into the 0.2 s, so the last one was made after the reset and must carry
    // neither a level nor an offset.
    ASSERT_TRUE(motion.send(vq::Opcode::reset_compass) && wait(0.2));
    EXPECT_TRUE(motion.latest<vq::CompassReport>().wasReset);
    EXPECT_EQ(motion.device_motions["devmotion"].back().level, vq::CalibrationLevel::none);
    EXPECT_EQ(length(motion.device_motions["devmotion"].back().hardIron), 0);
}

TEST_F(MotionHub, TheCamerasBiasTurnsTheHeadingOfThoseWhoAskForIt) {
    const float scale = 1 / std::hypot(20.f, 40.f);
    // Two services ask for the camera's correction. The third, devmotion10, doesn't, and its
    // heading has to stay at 270 throughout.
    ASSERT_TRUE(motion.send(vq::SeedCompass{.scale{scale, scale, scale}, .confidence = 0.9f}) &&
                motion.send_to("devmotion",
                               vq::DeviceMotionConfiguration{.VisionCompassBiasCorrection = 1}) &&
                motion.send_to("devmotion6",
                               vq::DeviceMotionConfiguration{.VisionCompassBiasCorrection = 1}) &&
                hub.set("devmotion", interval, 20'000) && hub.set("devmotion6", interval, 20'000) &&
                hub.set("devmotion10", interval, 20'000) && wait(0.6));
    const VQQuaternion attitude = motion.attitudes.back().attitude;
    // A bias of 10 turns 270 into 280 and one of -30 gives 240. A value of 200 or NAN isn't
    // applied, and it also ends the bias before it: after the 10 the heading goes back to 270 and
    // doesn't stay at 280.
    const struct {
        double bias, heading;
    } cases[] = {{10, 280}, {200, 270}, {-30, 240}, {NAN, 270}};
    for (const auto& [bias, heading] : cases) {
        ASSERT_TRUE(motion.send(vq::VisionCompassBias{.CompassBias = bias}) && wait(0.05));
        EXPECT_NEAR(motion.device_motions["devmotion"].back().heading, heading, 1) << bias;
        EXPECT_NEAR(motion.device_motions["devmotion10"].back().heading, 270, 1);
        // The six-axis service asked for the correction too, but its attitude must not turn with
        // it.
        EXPECT_LT(degrees_between(motion.attitudes.back().attitude, attitude), 1)
            << "without a compass";
    }
}

TEST_F(MotionHub, AfterAGapTheCompassSaysHowFarTheDeviceHasTurned) {
    using zeph::property::locked;
    const float scale = 1 / std::hypot(20.f, 40.f);
    ASSERT_TRUE(motion.send(vq::SeedCompass{.scale{scale, scale, scale}, .confidence = 0.9f}) &&
                hub.set("devmotion", interval, 20'000) && wait(1));
    // The turn takes 2 s and the sensors are locked after one, so the gyroscope misses its second
    // half.
    world.turn(now(), 2, z_axis, 90);
    ASSERT_TRUE(wait(1));
    // First both sensors are locked for 60 s, then both are free for 3 s. What the gyroscope
    // missed can only come from the compass, which has to bring the heading to 270 - 90 = 180.
    for (const std::uint32_t on : {1, 0}) {
        ASSERT_TRUE(hub.set("gyro", locked, on) && hub.set("compass", locked, on));
        ASSERT_TRUE(wait(on ? 60 : 3));
    }
    EXPECT_LT(degrees_apart(motion.device_motions["devmotion"].back().heading, 180), 5);
}

TEST_F(MotionHub, ATurnIsNoMagnetWhileTheHostBatchesTheCompass) {
    const float scale = 1 / std::hypot(20.f, 40.f);
    // With a latency of 1'000'000 and an interval of 10'000, up to 100 fields arrive together, the
    // oldest about a second late. At 30 degrees a second, such a field held against the present
    // attitude would seem 30 degrees off.
    ASSERT_TRUE(motion.send(vq::SeedCompass{.scale{scale, scale, scale}, .confidence = 0.9f}) &&
                hub.set("compass", zeph::property::latency, 1'000'000) &&
                hub.set("compass", interval, 10'000) && hub.set("devmotion", interval, 20'000) &&
                wait(2));
    auto& samples = motion.device_motions["devmotion"];
    // Emptied so that the loop at the end judges only samples from the turn on.
    samples.clear();
    world.turn(now(), 3, z_axis, 90);
    ASSERT_TRUE(wait(4));
    EXPECT_LT(degrees_apart(samples.back().heading, 180), 1);
    for (const auto& sample : samples)
        ASSERT_FALSE(sample.flags & vq::status::field_disturbed);
}

TEST_F(MotionHub, NorthIsFoundBehindATurnThatTheGyroscopeHasSeenOnlyInPart) {
    const float scale = 1 / std::hypot(20.f, 40.f);
    ASSERT_TRUE(motion.send(vq::SeedCompass{.scale{scale, scale, scale}, .confidence = 0.9f}));
    // A failed ASSERT in here leaves the lambda and not the test, so the second case still runs
    // after the first has failed.
    const auto expect_heading = [this](double truth, const char* why) {
        ASSERT_TRUE(wait(3));
        const auto sample = motion.device_motions["devmotion"].back();
        EXPECT_LT(degrees_apart(sample.heading, truth), 8) << why;
        EXPECT_LT(sample.headingAccuracy + 0, 30) << why;
    };
    // The flip about x takes 1.2 s and the host asks after 0.65, so the gyroscope sees less than
    // half of it. Afterwards y points the other way: 90 in place of 270.
    world.turn(now(), 1.2, x_axis, 180);
    ASSERT_TRUE(wait(0.65) && hub.set("devmotion", interval, 20'000));
    expect_heading(90, "the host wakes while the device is turned");
    // That is nearly 1400 degrees a second on average. The device now lies on its face, so a
    // positive turn about z adds to the heading.
    world.turn(now(), 0.7, z_axis, 970);
    expect_heading(90 + 970, "it spins faster than the gyroscope can tell");
}

TEST_F(MotionHub, AHeldDeviceGivesItsOrientationsAndAMagnetDoesNotTurnTheHeading) {
    const auto file = chip::read_file(MOTION_RECORDING);
    const auto recording = file ? chip::Recording::parse(*file) : chip::Recording::modelled();
    // The replay reads this by reference each time it is asked for a pose, so a new value makes
    // the recording jump.
    double skipped = 0;
    world.replay([&](double time) { return recording.at(time + skipped); });
    ASSERT_TRUE(
        motion.introduce() &&
        motion.send_to("orientation", vq::orientation_command::form_factor, std::uint16_t{7}) &&
        hub.set("orientation", interval, 1));
    std::vector<int> seen;
    for (const double second : {12, 19, 24, 29, 34, 39, 44}) {
        // Waiting is up to the hub's clock, which equals the recording's as long as nothing is
        // skipped.
        ASSERT_TRUE(wait_until(second));
        seen.push_back(static_cast<int>(motion.orientations.back().orientation));
    }
    EXPECT_THAT(seen, testing::ElementsAre(5, 1, 2, 5, 4, 3, 5));

    // From now on the recording runs from its second 90. If now() is 44, skipped becomes 46 and
    // the recording's second 100 comes at 54 on the hub's clock, hence the subtractions below.
    skipped = 90 - now();
    constexpr float scale = 1 / 43.5f;
    ASSERT_TRUE(wait(1) &&
                motion.send(vq::SeedCompass{.scale{scale, scale, scale}, .confidence = 0.9f}) &&
                hub.set("devmotion", interval, 100'000) && wait_until(100 - skipped));
    auto& samples = motion.device_motions["devmotion"];
    const float before = samples.back().heading;
    ASSERT_TRUE(samples.back().flags & vq::status::has_heading);
    samples.clear();
    ASSERT_TRUE(wait_until(120 - skipped));
    double worst = 0;
    for (const auto& sample : samples)
        worst = std::max(worst, degrees_apart(sample.heading, before));
    EXPECT_LT(worst, 2);
    // At ten samples a second, number 80 is about 8 s behind the clearing, near the recording's
    // second 108. The field must be marked as disturbed there and be in use again by second 120.
    EXPECT_TRUE(samples[80].flags & vq::status::field_disturbed);
    EXPECT_TRUE(samples.back().flags & vq::status::field_fused);
}

TEST_F(MotionHub, TheStabilisersTimingModeTellsWhenASampleWasHandled) {
    ASSERT_TRUE(motion.introduce() &&
                motion.send(vq::Configure{.ISPEnable = 1, .ISPMode = vq::Configure::isp_timing}) &&
                // While the override is on, its mode can't be lowered.
                motion.send(vq::Configure{.stickyISP = 1, .ISPMode = 1, .ISPInterval = 0.001f}) &&
                wait(1.3));
    // A copy for the host has the kind in front of the record. The struct is packed so that no
    // padding comes between them.
    struct [[gnu::packed]] Copy {
        vq::Kind kind = vq::Kind::stabilisation;
        vq::StabilisationRecord record;
    };
    const vq::StabilisationRecord record = motion.latest<Copy>().record;
    const Bytes bytes = pack(record);
    // In this mode three 64-bit times lie at bytes 26, 34 and 42 of the record, so they are read
    // from its bytes and not through its fields.
    const std::array times{record.time + 0, unpack<std::uint64_t>(bytes, 26),
                           unpack<std::uint64_t>(bytes, 34), unpack<std::uint64_t>(bytes, 42)};
    // Four zeros would be in order too, so the first time has to be a real one, more than a second
    // after the start.
    EXPECT_GT(times.front(), 1'000'000u);
    EXPECT_TRUE(std::ranges::is_sorted(times)) << "measured, received, made, sent";
    EXPECT_LT(times.back() - times.front(), 5000u);
    EXPECT_EQ(record.state, record.converged);
    EXPECT_TRUE(record.flags & record.every_sample);
}

// The base class is built first, so the machine, the board and the hub exist when the camera's
// side takes them.
struct MotionForTheCamera : MotionHub {
    CameraPeer camera{machine, board.wrapper, hub};
};

TEST_F(MotionForTheCamera, ItGetsARecordEveryFiveMillisecondsWithAPrediction) {
    namespace isp = zeph::link;
    ASSERT_TRUE(motion.introduce() && camera.open(isp::motion) &&
                hub.set("galdrincontrol", isp::motion_option, isp::motion, 1) && wait(1.5));
    const double start = now();
    // From start on, the device turns about x at a steady 100 degrees a second. The maximum with 0
    // keeps it still for times before that.
    world.add([start](double time) {
        return chip::Pose{
            chip::Rotation::about(x_axis, 100 * chip::degree * std::max(time - start, 0.0))};
    });
    ASSERT_TRUE(wait(0.1));
    auto& packets = camera.received(isp::motion);
    packets.clear();
    ASSERT_TRUE(wait(0.2));

    ASSERT_NEAR(packets.size(), 40, 1);
    std::uint64_t last_time = 0;
    for (const CameraPeer::Packet& packet : packets) {
        ASSERT_EQ(packet.payload.size(), 94u);
        const auto record = unpack<vq::StabilisationRecord>(packet.payload);
        // At 100 degrees a second, 1.5 degrees are 15 ms of prediction. The angle has no sign, so
        // the comparison of x after it makes sure that the prediction lies ahead and not behind.
        EXPECT_NEAR(degrees_between(record.attitude, record.predicted), 1.5, 0.05);
        EXPECT_GT(record.predicted.x, record.attitude.x);
        EXPECT_EQ(record.state, record.converged);
        // The first packet has none before it and is measured against a time made up to be 5000
        // earlier, so it passes.
        EXPECT_NEAR(record.time - (last_time ? last_time : record.time - 5000), 5000, 50);
        last_time = record.time;
    }

    // The host's override keeps it running, and gets copies.
    ASSERT_TRUE(motion.send(vq::Configure{.stickyISP = 1, .ISPMode = 1, .ISPInterval = 0.02f}) &&
                hub.set("vqa", vq::camera_enabled, 0) && wait(0.2));
    // An interval of 0.02 s gives 10 copies in 0.2 s, with the camera itself switched off.
    EXPECT_NEAR(motion.reports<vq::ShortReport>(vq::Kind::stabilisation).size(), 10, 1);
    // An empty configuration ends the override. The short wait lets a packet that is under way
    // arrive before the list is emptied.
    ASSERT_TRUE(motion.send(vq::Configure{}) && wait(0.01));
    packets.clear();
    ASSERT_TRUE(wait(0.1));
    EXPECT_TRUE(packets.empty());
}

} // namespace
