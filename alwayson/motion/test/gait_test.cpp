// Activities and steps, on people who weren't in the training. Without the rest of the hub, since
// these take minutes of motion. MOTION_PEOPLE says how many of them there are.

#include "alwayson/motion/activity/VQActivityAnalysis.h"
#include "alwayson/motion/trainer/scenes.h"

#include <gmock/gmock.h>

namespace {

namespace word = vq::word;
using Types = VQMotionClassifierUmbel2;

// Without the variable there are four people. Text that isn't a number is read as 0, and then the
// loops over people have nobody to test.
std::uint64_t people() {
    const char* const wanted = std::getenv("MOTION_PEOPLE");
    return wanted ? std::strtoull(wanted, nullptr, 10) : 4;
}

// Couples a world, an ideal sensor in it and the analysis. The sensor refers to the world, so the
// world is declared first, and motion may still be added for times that haven't been read yet.
struct Wearer {
    explicit Wearer(chip::Surroundings scene = {}) : world(std::move(scene)) {}
    // Time only goes forward: the chunks up to the given time are analysed, and an earlier time
    // just returns the present word.
    std::uint32_t word_at(double time) {
        while (sensor.now() < time)
            analysis->processChunk(sensor.next());
        return analysis->activityRecord().word;
    }

    chip::Surroundings world;
    VQIdealAccelerometer sensor{world};
    std::unique_ptr<VQActivityAnalysis> analysis = std::make_unique<VQActivityAnalysis>();
};

void expect_200_steps(const chip::Gait& gait, std::uint32_t expected_word) {
    SCOPED_TRACE(testing::Message()
                 << "seed " << gait.seed << ", " << gait.cadence << " Hz, " << gait.bounce << " g");
    Wearer user;
    chip::stow(user.world, 0, gait.seed);
    // The start moves by 0.37 s with the seed, from 6 to 8.22, so that the gaits begin at
    // different points of the analysis.
    const double start = 6 + 0.37 * static_cast<double>(gait.seed % 7);
    const double end = chip::go(user.world, start, 200, gait);
    EXPECT_EQ(user.word_at(start + 15), expected_word);
    EXPECT_EQ(user.word_at(end - 5), expected_word);
    const VQStepRecord record = user.analysis->pedometer.record();
    EXPECT_NEAR(record.cadence, gait.cadence, 0.05);
    EXPECT_NEAR(record.stepLength, 80, 20);
    // Ten seconds after the last step the word must be back at rest. The count is read only then,
    // when the late steps are in.
    EXPECT_EQ(user.word_at(end + 10), word::at_rest);
    EXPECT_NEAR(user.analysis->pedometer.count(), 200, 6);
}

TEST(MotionGaits, WalkingIsNamedAndCounted) {
    for (std::uint64_t seed = 1; seed <= people(); ++seed)
        expect_200_steps(chip::Gait::walking(seed), word::walking);
}

TEST(MotionGaits, RunningIsNamedAndCounted) {
    for (std::uint64_t seed = 1; seed <= people(); ++seed)
        expect_200_steps(chip::Gait::running(seed), word::running);
}

TEST(MotionGaits, AWalkRightAfterARunIsCounted) {
    for (std::uint64_t seed = 1; seed <= people(); ++seed) {
        Wearer user;
        chip::stow(user.world, 0, seed);
        const double start = chip::go(user.world, 6, 300, chip::Gait::running(seed));
        user.word_at(start);
        // Read at the moment the run ends, so steps of the run that are counted late fall into the
        // walk's 600. The 20 have to cover them.
        const std::uint32_t before = user.analysis->pedometer.count();
        user.word_at(chip::go(user.world, start, 600, {1.8, 0.3, seed}) + 10);
        EXPECT_NEAR(user.analysis->pedometer.count() - before, 600, 20) << seed;
    }
}

TEST(MotionGaits, TheLastStepsOfARunCountWheneverAWalkBegins) {
    // Ten starts, from 6 to 8.25 s, shift the change of gait against the analysis. Each time all
    // 40 steps of the run and 40 of the walk must be there, give or take one.
    for (double start = 6; start < 8.5; start += 0.25) { // all over a pass
        Wearer user;
        chip::stow(user.world, 0, 2);
        const double turn = chip::go(user.world, start, 40, chip::Gait::running(2));
        user.word_at(chip::go(user.world, turn, 40, {1.8, 0.3, 2}) + 10);
        EXPECT_NEAR(user.analysis->pedometer.count(), 80, 1) << start;
    }
}

TEST(MotionGaits, ASlowWalkIsCountedOnce) {
    // Counted at twice its cadence, such a walk would come to 400. Both types of activity are
    // tried because the pedometer is set up differently for each.
    for (const int type : {VQPedometer::usual_type, VQPedometer::session_type})
        for (const double cadence : {1.0, 1.2, 1.4}) {
            Wearer user;
            chip::stow(user.world, 0, 1);
            user.analysis->pedometer.setActivityType(type);
            user.word_at(chip::go(user.world, 6, 200, {cadence, 0.15, 1}) + 10);
            EXPECT_NEAR(user.analysis->pedometer.count(), 200, 5) << type << ", " << cadence;
        }
}

TEST(MotionGaits, OnlyADriveIsOneAndNoneOfTheseHasSteps) {
    for (const std::uint32_t code :
         {Types::kTypeDrivingStowed, Types::kTypeDrivingArm, Types::kTypeSemiStationary})
        for (std::uint64_t seed = 1; seed <= (people() + 1) / 2; ++seed) {
            SCOPED_TRACE(testing::Message() << std::hex << code << std::dec << ", seed " << seed);
            Wearer user(VQ_scene(code, 120, seed));
            // A whole group of words stands for vehicles, so any of its bits counts. The third
            // scene must show none of them, and not one of the three may yield a step.
            EXPECT_EQ((user.word_at(90) & word::vehicle_group) != 0,
                      code != Types::kTypeSemiStationary);
            EXPECT_EQ(user.analysis->pedometer.count(), 0u);
        }
}

TEST(MotionGaits, InASessionStartsAndStopsAreToldAtOnce) {
    Wearer user;
    user.analysis->pedometer.setActivityType(VQPedometer::session_type);
    const double end = chip::go(user.world, 8, 40, chip::Gait::walking(5));
    std::vector<int> codes{0};
    // The code is looked at once a second and noted only when it changes. The list therefore shows
    // the order of the states, here 6 for the walk and 5 after its end, and not how long they
    // lasted.
    for (double time = 0; time < end + 8; ++time) {
        user.word_at(time);
        if (const int code = user.analysis->pedometer.state().walkingCode; code != codes.back())
            codes.push_back(code);
    }
    EXPECT_THAT(codes, testing::ElementsAre(0, 6, 5));
    EXPECT_NEAR(user.analysis->pedometer.count(), 40, 3);
}

/// Who handles the device amid a walk shows no gait for a moment.
TEST(MotionGaits, StepsFromBeforeAFidgetArentCountedAgain) {
    for (const std::uint64_t seed : {4, 9, 17}) {
        Wearer user;
        chip::stow(user.world, 0, seed);
        const chip::Gait gait = {1.2, 0.15, seed};
        const double halt = chip::go(user.world, 6, 30, gait);
        // The fidgeting fills the 4 s between two walks of 30 steps. If the first walk were
        // counted again afterwards, the sum would be near 90 and not 60.
        chip::fidget(user.world, halt, 4, seed + 50);
        user.word_at(chip::go(user.world, halt + 4, 30, gait) + 10);
        EXPECT_NEAR(user.analysis->pedometer.count(), 60, 4) << seed;
    }
}

TEST(MotionGaits, OnATreadmillAFewStepsAreEnoughAndARunIsNotCutToAWalk) {
    // The first two rows differ only in the treadmill: four steps count for nothing without it and
    // in full with it. The last two are runs, whose steps must not be lost.
    const struct {
        bool treadmill;
        chip::Gait gait;
        unsigned steps, counted;
    } cases[] = {{false, {1.8, 0.4, 1}, 4, 0},  {true, {1.8, 0.4, 1}, 4, 4},
                 {true, {1.8, 0.4, 1}, 60, 60}, {true, {2.3, 0.6, 4}, 150, 150},
                 {true, {2.7, 1.5, 1}, 60, 60}, {true, {3.1, 1.6, 1}, 150, 150}};
    for (const auto& [treadmill, gait, steps, counted] : cases) {
        Wearer user;
        chip::stow(user.world, 0, gait.seed);
        VQPedometer& pedometer = user.analysis->pedometer;
        pedometer.setProfile({.treadmill = treadmill});
        // The flag is looked at when a session ends.
        pedometer.setActivityType(pedometer.session_type);
        // Going into a session and out again makes the pedometer take up the profile set above.
        pedometer.setActivityType(pedometer.usual_type);
        user.word_at(chip::go(user.world, 12, steps, gait) + 8);
        // The division is one of whole numbers: 4 steps may be off by 1, 60 by 4 and 150 by 8.
        EXPECT_NEAR(pedometer.count(), counted, 1 + steps / 20) << steps << ", " << gait.cadence;
    }
}

TEST(MotionGaits, ADriveOutlastsAStopButNotAWalk) {
    Wearer user(VQ_scene(Types::kTypeDrivingStowed, 70, 1));
    chip::go(user.world, 100, 40, chip::Gait::walking(1));
    // The drive ended at 70 s, yet 25 s later the word is still that of a vehicle at rest. Fifteen
    // seconds of walking are enough to end it.
    EXPECT_EQ(user.word_at(95), word::vehicle_at_rest);
    EXPECT_EQ(user.word_at(115), word::walking);
}

/// After the turn another axis shows the steps best.
TEST(MotionGaits, AWalkIsCountedOnWhenTheDeviceIsTurned) {
    for (std::uint64_t seed = 1; seed <= people(); ++seed) {
        Wearer user;
        const double end = chip::go(user.world, 6, 200, chip::Gait::walking(seed));
        // The turn comes halfway through the walk, so a pedometer that kept to its first axis
        // would have about 100 steps at stake.
        user.world.turn((6 + end) / 2, 1, chip::x_axis, 90);
        user.word_at(end + 10);
        EXPECT_NEAR(user.analysis->pedometer.count(), 200, 6) << seed;
    }
}

TEST(MotionGaits, SpeedAndBluetoothTellOfAVehicleOnlyToTheSecondMachine) {
    Wearer user;
    ASSERT_EQ(user.word_at(6), word::at_rest);
    // In the first seconds "no steps for ten seconds" has to hold as well.
    user.analysis->context = {.fGpsSpeed = 20, .fGpsSpeedTime = 6'000'000};
    EXPECT_TRUE(user.word_at(8) & word::vehicle_group);
    EXPECT_EQ(user.analysis->activityRecord().vehicleKind, 2u);
    // The speed alone gives kind 2, and Bluetooth on top of it gives 4. The first machine must not
    // have seen a vehicle in either case, as the device hasn't moved.
    user.analysis->context.bluetooth = true;
    user.word_at(11);
    EXPECT_EQ(user.analysis->activityRecord().vehicleKind, 4u);
    EXPECT_FALSE(user.analysis->activityRecord().firstInVehicle);
}

TEST(MotionGaits, TheLastSpeedTellsOfCyclingHoweverOldItIs) {
    Wearer user;
    // The speed was measured at 1 s and the walk begins at 90. By 110 s it is 109 s old and still
    // turns what would be walking into cycling.
    user.analysis->context = {.fGpsSpeed = 4, .fGpsSpeedTime = 1'000'000};
    chip::go(user.world, 90, 60, chip::Gait::walking(1));
    EXPECT_EQ(user.word_at(110), word::cycling);
}

} // namespace
