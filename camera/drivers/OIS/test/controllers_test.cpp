// The stabiliser's controllers on a lens that swings on its spring.

#include "camera/drivers/APS/test/driven_lens.h"
#include "camera/drivers/OIS/COisModelDrv.h"
#include "camera/records/lens/stabiliser_calibration.h"

#include <cstring>
#include <random>
#include <span>

namespace {

constexpr double drive_delay = 0.0003;

sOisCalData usual_module() {
    sOisCalData data = {};
    for (const unsigned axis : {0, 1}) {
        data.oisResFreq[axis] = 75;
        data.oisResQ[axis] = 6;
        data.apsResFreq[axis] = 210;
        data.apsResQ[axis] = 25;
    }
    data.hardStop[OIS_STOP_PX] = data.hardStop[OIS_STOP_PY] = 120 << 8;
    data.hardStop[OIS_STOP_NX] = data.hardStop[OIS_STOP_NY] = -120 << 8;
    data.controllerVersion = 9;
    data.controllerVersionIL = COisModelDrv::none;
    return data;
}

struct Model : COisModelDrv {
    explicit Model(const sOisCalData& data = usual_module()) : COisModelDrv("OisModel0", nullptr) {
        SetCalibrationData(&data);
    }
    /// µm
    std::pair<double, double> step(double target, double x, double y) {
        const auto fixed = [](double value) { return static_cast<int>(std::lround(value * 256)); };
        int driveX, driveY;
        Step(fixed(target), fixed(target), fixed(x), fixed(y), driveX, driveY);
        return {driveX / 256.0, driveY / 256.0};
    }
};

TEST(StabiliserController, BringsItsLensThereAndHoldsIt) {
    constexpr chip::Spring free = {75, 6}, looped = {75, 0.6};
    for (unsigned version = 0; version < COisModelDrv::none; ++version)
        for (const bool isY : {false, true}) {
            SCOPED_TRACE(testing::Message() << version << (isY ? " Y" : " X"));
            Model model;
            model.SelectController(version);
            const auto drive = [&](double target) {
                return [&model, target, isY](double place) {
                    const auto [x, y] = model.step(target, isY ? 0 : place, isY ? place : 0);
                    return isY ? y : x;
                };
            };
            const DrivenLens lens(model.QueryUseWithInnerLoop() ? looped : free, drive_delay);
            const Course step = course(lens, 50, drive(50));
            EXPECT_LE(step.settled, version == 4 ? 60 : 40);
            EXPECT_LE(step.overshoot, 15);
            model.ResetController();
            EXPECT_LE(course(lens, 0, drive(0), 30).settled, version == 4 ? 90 : 60);
        }
}

TEST(StabiliserController, EstimatesTheLensInWhateverStates) {
    std::mt19937 dice{7};
    const auto any = [&](double low, double high) {
        return static_cast<float>(std::uniform_real_distribution(low, high)(dice));
    };
    for (int i = 0; i < 200; ++i) {
        const float hertz = any(30, 250), quality = any(0.6, 40), gain = any(-2, 2);
        sGaldrinLQIGainParams gains = {};
        gains.modeGain[0] = gain;
        gains.modeInputGain[0] = 1;
        gains.modeOutputCoef[0][0] = any(0.2, 1);
        gains.modeOutputCoef[0][1] = any(-1, 1);
        const ois::AxisMatrices made(gains, {{hertz}, {quality}}, nullptr);
        ASSERT_EQ(made.modes, 1u);
        const ois::TurningStates& it = made.mode[0];

        DrivenLens lens({hertz, quality}, 0);
        double x = 0, y = 0;
        for (int k = 0; k < 50; ++k) {
            const double drive = any(-100, 100);
            lens.step(drive);
            const double turned = it.keep * x + it.turn * y + it.input[0] * drive;
            y = it.keep * y - it.turn * x + it.input[1] * drive;
            x = turned;
            ASSERT_NEAR(it.output[0] * x + it.output[1] * y, gain * lens.place(), 0.01);
        }
    }
}

TEST(StabiliserController, StepsAlikeInOnePieceAndInBlocks) {
    std::mt19937 dice{8};
    for (const unsigned slot : {0, 2, 22}) {
        COisControllerLoad whole("ControllerLoadX", nullptr), blocks("ControllerLoadY", nullptr);
        whole.setDefaultControlParams(slot, nullptr);
        blocks.setDefaultControlParams(slot, nullptr);
        for (int k = 0; k < 300; ++k) {
            const auto target = static_cast<float>(dice() % 20000), place = 0.8f * target;
            ASSERT_NEAR(whole.run(target, place), blocks.runBlocks(target, place), 5) << slot;
        }
        EXPECT_EQ(whole.runBlocks(1, 2), 0);
        EXPECT_EQ(whole.ErrorFlags(), COisControllerLoad::otherStepRunning);
        whole.setDefaultControlParams(1, nullptr);
        EXPECT_EQ(whole.StatusFlags(), COisControllerLoad::loadWhileRunning);
    }
}

TEST(StabiliserController, TakesFromTheModuleWhatCanBeTrue) {
    using C = COisControllerLoad;
    const struct {
        unsigned slot;
        float hertz, quality, coupledQuality;
        float f0, Q0, Q1;
        std::uint32_t flags;
    } cases[] = {
        {0, 77, 5, 20, 77, 5, 20, 0},
        {0, 80, 9, 25, 80, 9, 25, 0},
        {0, 81, 5, 20, 75, 5, 20, C::f0Rejected},
        {0, 77, 0, 20, 77, 6, 20, C::QRejected},
        {0, 77, 5, NAN, 77, 5, 25, C::Q1Rejected},
        {22, 70, 4, 0, 73.5f, 1, 0, 0},
        {22, 73, 4, 0, 68.7655f, 1, 0, C::f0Rejected}, // 76.65 is beyond the band
        {24, 59, 3, 0, 63.8377f, 1, 0, 0},             // of the lower band
        {24, 59.1f, 3, 0, 63.9551f, 1, 0, 0},
        {24, 80, 3, 0, 74, 1, 0, C::f0Rejected},
    };
    for (const auto& it : cases) {
        SCOPED_TRACE(testing::Message() << "slot " << it.slot << ", " << it.hertz << " Hz");
        sNVMUpdateParams module = {};
        module.resFreq = it.hertz;
        module.resQ = it.quality;
        module.apsResQOwn = it.coupledQuality;
        C controller("ControllerLoadX", nullptr);
        controller.setDefaultControlParams(it.slot, &module);
        controller.updateControlParamsWithNVM(&module);
        EXPECT_NEAR(controller.ObserverModal().hertz[0], it.f0, 0.001);
        EXPECT_EQ(controller.ObserverModal().quality[0], it.Q0);
        EXPECT_EQ(controller.ObserverModal().quality[1], it.Q1);
        EXPECT_EQ(controller.StatusFlags() & ~C::plantImplausible, it.flags);
    }
}

TEST(StabiliserController, ForgetsTheFiltersOfThePreviousSet) {
    Model model;
    model.SelectController(22);
    model.step(40, 0, 0);
    model.SelectController(9);
    Model fresh;
    for (int k = 0; k < 50; ++k)
        EXPECT_EQ(model.step(40, k, k), fresh.step(40, k, k));
}

TEST(StabiliserController, FindsWhatDisturbsItsLensByEitherInverse) {
    for (const bool separates : {false, true}) {
        OisParameterSet set = ois_parameter_set(24);
        set.observer.separatesLoop = separates;
        sNVMUpdateParams module = {};
        module.resFreq = 62;
        module.resQ = 3;
        DisturbanceObserver observer;
        observer.Design(module, set, set.bands[1]);
        DrivenLens lens({66, 0.9}, drive_delay);
        constexpr float drive = 20, force = 7;
        float found = 0;
        for (int k = 0; k < 300; ++k) {
            found = drive - observer.Step(static_cast<float>(lens.place()), drive);
            lens.step(drive + force);
        }
        EXPECT_NEAR(found, force, 0.1) << separates;
    }
}

// --- feed-forward --------------------------------------------------------------------------------

sNVMUpdateParams gelled_module() {
    sNVMUpdateParams module = {};
    module.resFreq = 62;
    module.resQ = 3;
    module.viscoOrder = 1;
    module.viscoRho1 = 0.03f;
    module.viscoTau1 = 0.04f;
    module.viscoTemp = 25;
    return module;
}

struct FeedForward : TargetFeedForward {
    explicit FeedForward(const sNVMUpdateParams& module = gelled_module()) {
        const OisParameterSet& set = ois_parameter_set(24);
        Design(module, set, set.bands[1]);
    }
    /// What it answers to a target that grows, which shows all of its terms.
    std::vector<float> answers() {
        Reset();
        std::vector<float> drives;
        for (int k = 0; k < 40; ++k) {
            Smooth(static_cast<float>(k * k));
            drives.push_back(Drive());
        }
        return drives;
    }
};

TEST(StabiliserFeedForward, KeepsToItsSlewLimit) {
    FeedForward limited, step;
    limited.Smooth(0);
    step.Smooth(0);
    float target = 0;
    for (int k = 1; k <= 30; ++k) {
        target = std::min(target + 15 * 256, 100.0f * 256);
        EXPECT_EQ(target == 100 * 256, k >= 7);
        EXPECT_EQ(limited.Smooth(100 * 256), step.Smooth(target)) << k;
    }
}

TEST(StabiliserFeedForward, FollowsTheTemperatureAsFarAsItsModelGoes) {
    FeedForward it;
    const auto measured = it.answers();
    const auto at = [&](float celsius) {
        it.TemperatureChanged(celsius);
        return it.answers();
    };
    EXPECT_EQ(at(25.9f), measured); // hardly a change
    const auto hot = at(70), cold = at(0);
    EXPECT_NE(hot, cold);
    EXPECT_EQ(at(95), hot);
    EXPECT_EQ(at(-20), cold);
    EXPECT_EQ(at(25), measured);
}

TEST(StabiliserFeedForward, MovesTheLensAlongItsTarget) {
    // The lens with the chip's loop around it, as the module's gel leaves it.
    sOisCalData data = usual_module();
    data.controllerVersion = 22;
    for (const unsigned axis : {0, 1}) {
        data.oisResFreq[axis] = 66;
        data.oisResQ[axis] = 2;
    }
    const auto error = [&](bool feeds) {
        Model model(data);
        model.SetUseFFWOverride(feeds);
        DrivenLens lens({66, 0.9}, drive_delay);
        double worst = 0;
        for (int k = 0; k < 1000; ++k) {
            const auto target = [](int at) { return 40 * std::sin(at * 0.001 * 2 * M_PI * 5); };
            if (k > 300) worst = std::max(worst, std::abs(lens.place() - target(k)));
            lens.step(model.step(target(k), lens.place(), 0).first);
        }
        return worst;
    };
    EXPECT_LT(error(true), 0.6 * error(false));
}

// --- without sensors -----------------------------------------------------------------------------

TEST(StabiliserModel, LetsTheDriveFadeWithoutSensors) {
    Model model;
    for (int k = 0; k < 100; ++k)
        model.step(50, 0.9 * 50, 0);
    const double before = model.step(50, 45, 0).first;
    model.LoadSafeStateParams({0.99f, 0, 45 << 8, 0, 5 << 8, 0});
    int placeX = 0, placeY = 0, driveX = 0, driveY = 0;
    for (int k = 1; k <= 2500; ++k) {
        model.SafeStateStep(placeX, placeY, driveX, driveY);
        EXPECT_NEAR(driveX / 256.0, before * std::pow(0.99, k), 0.02 + before * 1e-3);
        if (k > 1) continue;
        EXPECT_EQ(placeX, 45 << 8);
    }
    EXPECT_EQ(placeX, 5 << 8);
    EXPECT_EQ(driveX, 0);
    model.ResetController();
    EXPECT_EQ(model.step(50, 45, 0).first, 0);
}

// --- oscillation ---------------------------------------------------------------------------------

struct Swing {
    double hertz, amplitude = 45, centre = 104, target = 104;
};
struct Watched {
    int detectedAfter = 0; ///< samples; 0: never
    sLCDynamicEsBuffer buffer = {};
    std::uint32_t occurrences = 0, sections = 0;
};
Watched watch(const Swing& it, bool withBuffer, int samples = 3000) {
    Model model;
    Watched result;
    for (int k = 1; k <= samples; ++k) {
        const double place = it.centre + it.amplitude * std::sin(2 * M_PI * it.hertz * k * 0.001);
        const int x = static_cast<int>(256 * place), target = static_cast<int>(256 * it.target);
        const int state = model.EsDetection(target, 0, target, 0, x - target, 0, x, 0,
                                            withBuffer ? &result.buffer : nullptr);
        if (state == sLCOisEsDetection::detected && result.detectedAfter == 0)
            result.detectedAfter = k;
    }
    model.GetEsDetectionCounters(nullptr, &result.sections);
    model.GetEsDetectionCounters(&result.occurrences, nullptr);
    model.GetEsDetectionCounters(nullptr, &result.sections);
    return result;
}

TEST(OscillationDetector, ReportsALensThatSwingsAtItsStops) {
    const Watched fast = watch({30}, false);
    EXPECT_GE(fast.detectedAfter, 440);
    EXPECT_LE(fast.detectedAfter, 470);
    EXPECT_GE(fast.occurrences, 1u);
    EXPECT_EQ(fast.sections, 0u); // had been asked for before
    EXPECT_EQ(watch({10}, false).detectedAfter, 0);
    EXPECT_EQ(watch({.hertz = 30, .centre = 50, .target = 50}, false).detectedAfter, 0);
}

TEST(OscillationDetector, PullsInTheStopAtWhichTheLensSwings) {
    const Watched upper = watch({30}, true, 470);
    EXPECT_EQ(upper.buffer.xPositive % 2560, 0);
    EXPECT_GT(upper.buffer.xPositive, 0);
    EXPECT_EQ(upper.buffer.xNegative, 0);
    EXPECT_EQ(watch({30}, true, 10000).buffer.xPositive, 7680);
    const Watched lower = watch({.hertz = 30, .centre = -104, .target = -104}, true, 10000);
    EXPECT_EQ(lower.buffer.xNegative, 7680);
    EXPECT_EQ(lower.buffer.xPositive, 0);

    // Likewise where it only comes near, which isn't reported.
    const Watched near = watch({.hertz = 30, .amplitude = 26, .centre = 82}, true);
    EXPECT_GT(near.buffer.xPositive, 0);
    EXPECT_EQ(near.buffer.xNegative, 0);
    EXPECT_EQ(near.occurrences, 0u);
}

TEST(OscillationDetector, EndsTheSwingWithARamp) {
    Model model;
    model.SetOisEsdRecoveryMode(100 << 8, 0, 0, 0);
    DrivenLens lens({75, 6}, drive_delay);
    double furthest = 0;
    for (int k = 0; k < 600; ++k) {
        lens.step(model.step(110, lens.place(), 0).first);
        if (k > 400) furthest = std::max(furthest, std::abs(lens.place()));
    }
    EXPECT_LT(furthest, 2);
    model.ResetEsDetection();
    for (int k = 0; k < 100; ++k)
        lens.step(model.step(60, lens.place(), 0).first);
    EXPECT_NEAR(lens.place(), 60, 1);
}

// --- whatever a memory holds ---------------------------------------------------------------------

TEST(StabiliserModel, GoesOnWhateverAMemoryHolds) {
    std::mt19937 dice{9};
    for (int i = 0; i < 1500; ++i) {
        sOisCalData data;
        std::ranges::generate(std::span(reinterpret_cast<std::uint8_t*>(&data), sizeof(data)),
                              [&] { return static_cast<std::uint8_t>(dice()); });
        data.controllerVersion = dice() % 28;
        data.controllerVersionIL = dice() % 28;
        data.viscoElasticOrder = dice() % 4;
        Model model(data);
        sLCDynamicEsBuffer buffer = {};
        for (int k = 0; k < 20; ++k) {
            const auto any = [&] { return static_cast<int>(dice()); };
            int driveX, driveY;
            if (k % 5 == 0) model.SelectController(dice() % 28);
            model.UpdateTemperatureModel(static_cast<float>(dice() % 100));
            model.EsDetection(any(), any(), any(), any(), any(), any(), any(), any(), &buffer);
            model.Step(any(), any(), any(), any(), driveX, driveY);
        }
    }
}

} // namespace
