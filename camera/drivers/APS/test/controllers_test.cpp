// The controllers on a lens that swings on its spring, by the closed form of the chip's model.

#include "camera/drivers/APS/CApsControllerPARVO.h"
#include "camera/drivers/APS/CApsControllerPositionStabilization.h"
#include "camera/drivers/APS/CApsControllerPositionStabilizationQ8X.h"
#include "camera/drivers/APS/CApsModelDrv.h"
#include "camera/drivers/APS/test/driven_lens.h"
#include "camera/numerics/plant.h"
#include "camera/records/lens/focus_calibration.h"

#include <cstring>

namespace {

using Controller = std::unique_ptr<CApsController>;

// Looks the version up in both tables in turn and answers null if neither has it. The creep
// controller is not made here; its own test drives it directly.
Controller controller(eAbsolutePositionSystemController version) {
    if (const auto* const row = CApsControllerPositionStabilization::Find(version))
        return std::make_unique<CApsControllerPositionStabilization>(*row);
    if (const auto* const row = CApsControllerPositionStabilizationQ8X::Find(version))
        return std::make_unique<CApsControllerPositionStabilizationQ8X>(*row);
    return nullptr;
}

Course controlled(CApsController& it, const chip::Spring& spring, double target, double push = 0) {
    // Several runs share one controller, so what the last run left in it must go before a new lens
    // starts at rest.
    it.reset();
    const auto drive = [&](double place) {
        // The controllers count in 1/256 µm and the lens in µm: a target of 100 goes in as 25600,
        // and the drive is divided back.
        return it.run(static_cast<float>(256 * target), static_cast<float>(256 * place)) / 256;
    };
    return course(DrivenLens(spring), target, drive, push);
}

TEST(FocusController, BringsItsLensThereAndHoldsIt) {
    // This drive ignores the place, so it shows the bare lens as a yardstick. A quality of 6 means
    // zeta = 1/12, and exp(-pi * zeta / sqrt(1 - zeta²)) is about 0.77, hence 77 µm of overshoot
    // on a step of 100.
    const Course alone = course(DrivenLens({75, 6}), 100, [](double) { return 100; });
    EXPECT_NEAR(alone.overshoot, 77, 1);
    EXPECT_NEAR(alone.settled, 96, 5);

    const struct {
        eAbsolutePositionSystemController version;
        chip::Spring spring;
    } cases[] = {{0, {75, 6}},   {3, {75, 6}},   {4, {75, 6}},    {5, {85, 6}},    {6, {75, 6}},
                 {7, {85, 6}},   {8, {75, 6}},   {8, {112, 6}},   {11, {52, 6}},   {12, {75, 0.9}},
                 {13, {68, .6}}, {14, {75, 6}},  {15, {75, 6}},   {16, {75, 0.6}}, {17, {75, 0.6}},
                 {17, {61, 1}},  {21, {75, .9}}, {21, {120, .6}}, {22, {75, 0.9}}, {22, {120, .6}}};
    for (const auto& [version, spring] : cases) {
        SCOPED_TRACE(testing::Message() << version << " at " << spring.hertz << " Hz");
        const Controller it = controller(version);
        // Ends the whole test, with the cases still to come, because the next line would
        // dereference null.
        ASSERT_NE(it, nullptr);
        it->setF0(static_cast<float>(spring.hertz));
        const Course step = controlled(*it, spring, 100);
        // `settled` is one more than the last sample outside 2 µm, so at a thousand samples a
        // second this allows 40 ms; a lens that stays outside to the end would report 401.
        EXPECT_LE(step.settled, 40);
        EXPECT_LE(step.overshoot, 15);
        // Now the target is 0 and a constant push of 40 µm is added to the drive. Without a
        // counteracting drive the lens would come to rest at 40, far outside the 2 µm.
        EXPECT_LE(controlled(*it, spring, 0, 40).settled, 50);
    }
}

// Compares the lens model that setF0 puts into the matrices with reference values from outside.
// The tolerances differ because the entries do, from below 0.001 for phi12 to several hundred for
// gamma2.
TEST(FocusController, KnowsItsLensAsSciPyDoes) {
    const struct {
        eAbsolutePositionSystemController version;
        float hertz;
        double phi12, phi22, gamma1, gamma2;
    } cases[] = {
        {8, 134.650f, 0.000866450703, 0.630952708, 0.332395091, 620.177878},
        {8, 135.032f, 0.000865781884, 0.629115829, 0.334156359, 623.220336},
        {12, 96.992f, 0.000682677759, 0.392091974, 0.145645154, 253.54047},
        {12, 67.154f, 0.000774908174, 0.561203374, 0.0755015736, 137.960177},
        {13, 37.011f, 0.00082156465, 0.657824201, 0.023755167, 44.4286541},
        {13, 79.838f, 0.000649937702, 0.361499844, 0.0951122309, 163.550071},
        {17, 83.102f, 0.000744243192, 0.498509616, 0.112887337, 202.907235},
        {17, 35.886f, 0.00088771693, 0.776324653, 0.0235143556, 45.1319796},
    };
    for (const auto& it : cases) {
        CApsControllerPositionStabilization made(
            *CApsControllerPositionStabilization::Find(it.version));
        made.setF0(it.hertz);
        const float* const a = made.Matrices().a;
        EXPECT_NEAR(a[4], it.phi12, 1e-9);
        EXPECT_NEAR(a[5], it.phi22, 1e-6);
        EXPECT_NEAR(a[8], it.gamma1, 1e-6);
        EXPECT_NEAR(a[9], it.gamma2, 1e-3);
    }
}

TEST(FocusController, BeginsWithoutADriveWhereTheLensIs) {
    const Controller it = controller(7);
    // The place, the reference and the measurement all disagree, so a drive taken straight from
    // their differences would not be 0.
    it->init(30000);
    EXPECT_EQ(it->run(12345, -999), 0);
}

TEST(FocusController, TakesTheNearestGainsForALensWithoutAResonance) {
    const auto& row = *CApsControllerPositionStabilization::Find(8);
    CApsControllerPositionStabilization without(row), slowest(row);
    slowest.setF0(50);
    for (const float hertz : {0.0f, -3.0f, NAN}) {
        // One object takes all three values in turn. Comparing bytes demands the very same gains
        // as at 50 Hz, not merely close ones.
        without.setF0(hertz);
        EXPECT_EQ(std::memcmp(&without.Matrices(), &slowest.Matrices(), sizeof(StateSpace)), 0);
    }
    // An overshoot above 0 proves that the lens got past its target. A lens that stood still, or a
    // drive of NaN, would leave it at 0.
    EXPECT_GT(controlled(without, {75, 6}, 100).overshoot, 0);
}

TEST(FocusController, KeepsItsSagUntilItLearnsOne) {
    const auto sag = [](const CApsControllerPositionStabilization& it) {
        // b[8] carries the sag multiplied by a[8], so the quotient gives the sag back in its own
        // unit.
        return it.Matrices().b[8] / it.Matrices().a[8];
    };
    CApsControllerPositionStabilization it(*CApsControllerPositionStabilization::Find(12));
    EXPECT_FLOAT_EQ(sag(it), 40);
    // The sign is dropped, and the 0 further down counts as nothing learnt, so 30 remains.
    it.setGravitySag(-30);
    EXPECT_FLOAT_EQ(sag(it), 30);
    it.setGravitySag(0);
    EXPECT_FLOAT_EQ(sag(it), 30);
}

// --- creep ---------------------------------------------------------------------------------------

/// y of x' = x behind a resonance that holds its input for a sample.
class Resonance {
  public:
    Resonance(float hertz, float damping) { C2dReso2ndOrderModel(hertz, damping, 0.001f, &m_); }
    double step(double drive) {
        // The old place is needed for both lines, as x_ is overwritten first; v_ may still be read
        // there because it changes last. Returning the old place means that a drive shows one step
        // later.
        const double now = x_;
        x_ = m_.a11 * now + m_.a12 * v_ + m_.b1 * drive;
        v_ = m_.a21 * now + m_.a22 * v_ + m_.b2 * drive;
        return now;
    }

  private:
    sStateSpace2nd m_;
    double x_ = 0, v_ = 0;
};

// The creep gains stay 0 here, so the plant is a bare resonance. Whatever its frequency and
// damping, the drive must make it move like one reference of 70 Hz with damping 0.9. The
// measurement is 0 throughout, so the drive can come from the reference and the model alone.
TEST(CreepController, MakesTheLensFollowItsReferenceASampleLate) {
    for (const auto& [hertz, damping] : {std::pair(55.0f, 0.2f), {75.0f, 0.083f}, {92.0f, 0.7f}}) {
        CApsControllerPARVO it;
        parvoModel_t model;
        model.f0 = hertz;
        model.zeta = damping;
        it.setPlantModel(model);
        Resonance lens(hertz, damping), wanted(70, 0.9f);
        double late = 0;
        for (int k = 0; k < 300; ++k) {
            EXPECT_NEAR(lens.step(it.run(100, 0)), late, 0.01) << k;
            // Keeps the wanted place of this sample for the comparison in the next one, which
            // makes the lag exactly one sample.
            late = wanted.step(100);
        }
    }
}

sApsCalData creeping_module() {
    sApsCalData data = {};
    data.AFResFrequency = data.AFResFrequencyHTemp = 70;
    data.AFResFrequencyQ = data.AFResFrequencyQHTemp = 1.5f;
    data.ViscoElasticLowTemp = {0.002f, 0.03f, 1.7f, 0.15f, 30};
    data.ViscoElasticHighTemp = {0.0015f, 0.025f, 1.2f, 0.1f, 55};
    data.ApsViscoElasticEnable = data.ApsViscoElasticValid = 1;
    // Code 1024 means no current. The first height adds 20 mA, which at 1 µm per mA gives 20 µm,
    // and the second adds nothing.
    data.infUpPeak = data.mcupPeak = 1024;
    data.aps_vcm_c_ummA[1] = 1; // the two sets belong to 20 µm and to 0
    return data;
}

// The gain that the bilinear transform gives weight * time * s / (time * s + 1) at 1 ms: a weight
// of 1.7 and a time of 0.002 give 0.0068 / 0.005 = 1.36.
double creep_gain(double weight, double time) { return 2 * weight * time / (0.001 + 2 * time); }

TEST(CreepModel, GuessesTheGelFromTheQualityAtTheSaddle) {
    // Both saddles lie outside the range the model accepts, so the weights are those of its ends,
    // 0.65 and 1.1.
    for (const auto& [saddle, weight1, weight2] :
         {std::tuple(0.5f, 1.6725341, 0.05662763), {1.5f, 0.21356066, -0.07705462}}) {
        sApsCalData data = creeping_module();
        data.ApsViscoElasticEnable = 0;
        data.AFResFrequencyQSaddle = saddle;
        CApsPARVOModel it(*CApsPARVOModel::Find(18));
        it.setCalibration(data);
        // No temperature has been set, so the model is still at the 30 °C of its single set and
        // the slopes change nothing.
        const parvoModel_t model = it.useTemperature(150);
        EXPECT_NEAR(model.creepGain1, creep_gain(weight1, 0.0016649445), 1e-5);
        EXPECT_NEAR(model.creepGain2, creep_gain(weight2, 0.04386676), 1e-5);
        EXPECT_EQ(model.gainRatio, 1);
    }
}

TEST(CreepModel, LiesBetweenWhatWasMeasuredColdAndWarm) {
    const sApsCalData data = creeping_module();
    const double cold = creep_gain(1.7, 0.002);
    CApsPARVOModel it(*CApsPARVOModel::Find(18));
    it.setCalibration(data);
    // This is the cold set's own temperature, so its gains are exactly the calibrated ones, while
    // the warm set is carried down by 25 degrees.
    it.setTemperature(30);
    EXPECT_NEAR(it.useTemperature(25).creepGain1, cold, 1e-5); // beyond the first height
    const double at_second = it.useTemperature(0).creepGain1;
    // Height -20 lies as far beyond the second height as that lies from the first, so the line
    // through both gains simply goes on.
    EXPECT_NEAR(it.useTemperature(-20).creepGain1, 2 * at_second - cold, 1e-4);

    // The cold set stops changing where its first parabola turns.
    it.setTemperature(69.43895f);
    const float warmest = it.useTemperature(25).creepGain1;
    it.setTemperature(65);
    // Below the turn the gain must still differ, or the equality at 90 °C would prove nothing.
    EXPECT_NE(it.useTemperature(25).creepGain1, warmest);
    it.setTemperature(90);
    EXPECT_NEAR(it.useTemperature(25).creepGain1, warmest, 1e-6);
}

// --- the module's choice -------------------------------------------------------------------------

TEST(FocusModel, TakesWhatTheModuleNames) {
    CApsModelDrv model("ApsModel0", nullptr);
    sApsCalData data = creeping_module();
    data.ApsControllerVersion = 8;
    data.ApsControllerVersionIL = 21;
    data.ApsControllerVersionParvo = 18;
    model.SetCalibrationData(&data);
    EXPECT_EQ(model.SelectedControllerVer(), 8u);
    EXPECT_FALSE(model.QueryFFWDEnabled());
    EXPECT_EQ(model.QueryInnerLoopParam().used, 1);
    model.SetControlArch(3);
    model.SelectController(21);
    EXPECT_TRUE(model.QueryFFWDEnabled());
    EXPECT_TRUE(model.QueryUseWithInnerLoop());

    model.SetControlArch(5);
    // Starts at 1 so that a 0 afterwards must have been written by Step. With this architecture
    // the reference is expected unchanged at the second output.
    int drive = 1, second = 0;
    model.Step(4321, 77, &drive, &second);
    EXPECT_EQ(drive, 0);
    EXPECT_EQ(second, 4321);
}

TEST(FocusModel, LearnsHowItsGelYieldsWhenItHasBecomeWarmer) {
    CApsModelDrv model("ApsModel0", nullptr);
    sApsCalData data = creeping_module();
    data.ApsControllerVersion = 8;
    // 23 is CApsModelDrv::none, so this module has no controller for the inner loop.
    data.ApsControllerVersionIL = 23;
    data.ApsControllerVersionParvo = 18;
    model.SetCalibrationData(&data);
    const auto answers = [&](float celsius) {
        model.SelectController(8); // the other one learns it, too
        model.SetTemperature(celsius);
        model.ModifyControllerForTemperture(10);
        model.SelectController(18);
        // Without the reset, the state left by the previous 40 steps would change the drives, and
        // the exact comparisons below would fail.
        model.ResetController();
        std::vector<int> drives(40);
        for (int& drive : drives)
            model.Step(25600, 0, &drive, nullptr);
        return drives;
    };
    const auto cool = answers(30), warm = answers(60);
    EXPECT_NE(warm, cool);
    // The order matters: 63 follows 60, and three degrees are too few to change the model. Going
    // back to 30 does change it and must bring back the first drives exactly.
    EXPECT_EQ(answers(63), warm);
    EXPECT_EQ(answers(30), cool);
}

TEST(FocusModel, GoesOnWithAModuleThatNamesNothing) {
    // 23 is the value for no controller, and the largest number lies far beyond the versions in
    // use.
    for (const std::uint32_t version : {1u, 2u, 23u, 0xFFFFFFFFu}) {
        CApsModelDrv model("ApsModel0", nullptr);
        sApsCalData data = creeping_module();
        data.ApsControllerVersion = data.ApsControllerVersionIL = data.ApsControllerVersionParvo =
            version;
        model.SetCalibrationData(&data);
        EXPECT_FALSE(model.HasController(version));
        int drive = 1;
        model.Step(25600, 0, &drive, nullptr);
        EXPECT_EQ(drive, 0);
    }
}

// There are no expected values: the test passes if 3000 records of random bytes, NaN and
// infinities among them, go through all calls without a trap. The fixed seed makes a failure
// repeatable.
TEST(FocusModel, DrivesWithinReasonWhateverAMemoryHolds) {
    std::mt19937 dice{3};
    for (int i = 0; i < 3000; ++i) {
        sApsCalData data;
        std::ranges::generate(std::span(reinterpret_cast<std::uint8_t*>(&data), sizeof(data)),
                              [&] { return static_cast<std::uint8_t>(dice()); });
        // Random 32-bit versions would hardly ever name a controller, so these are drawn from 0 to
        // 23, which includes the value for none.
        data.ApsControllerVersion = dice() % 24;
        data.ApsControllerVersionIL = dice() % 24;
        data.ApsControllerVersionParvo = dice() % 24;
        CApsModelDrv model("ApsModel0", nullptr);
        model.SetCalibrationData(&data);
        for (int k = 0; k < 5; ++k) {
            model.SelectController(dice() % 24);
            model.SetTemperature(static_cast<float>(dice() % 100));
            model.ModifyControllerForTemperture(static_cast<float>(dice() % 500));
            int drive, second;
            model.Step(25600, static_cast<int>(dice()), &drive, &second);
            model.StepPARVO(static_cast<int>(dice()));
        }
    }
}

} // namespace
