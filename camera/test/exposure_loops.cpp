// Exposure's loops with their figures, for the image; exposure_test.cpp has them natively.

#include "camera/demo/ExposureWatch.h"
#include "camera/demo/Photographer.h"
#include "camera/test/loop.h"

#include <cmath>
#include <cstdio>

namespace camera::test {

namespace {

using chip::CameraSystem, demo::ExposureWatch;
using Reading = ExposureWatch::Reading;
constexpr std::uint16_t wide = 0, front = 2;
constexpr std::uint32_t at_60 = 8, at_240 = 3, from_memory = 6, large = 0;

// Prints the line and leaves the calling function with false, through the comma operator; it
// therefore fits only functions that return a bool.
#define REQUIRE(condition)                                                                         \
    if (!(condition)) return std::printf("line %d fails\n", __LINE__), false

bool is_near(double ratio, double share) { return std::abs(ratio - 1) <= share; }

/// Counts the frames that have been metered until one is level again.
unsigned runs_to_settle(ExposureWatch& it, unsigned frames) {
    // Right after a change of light the readings are still level, so the first watch waits for one
    // that is off and the second for a stable one that is level. Without the first, the second
    // could end before the change has arrived. If the last reading isn't level the result is ~0u,
    // which is above any limit on runs.
    std::vector<Reading> seen =
        it.watch(frames, [](const Reading& r) { return r.metered && !ExposureWatch::is_level(r); });
    std::ranges::copy(it.watch(frames,
                               [](const Reading& r) {
                                   return r.metered && r.stable && ExposureWatch::is_level(r);
                               }),
                      std::back_inserter(seen));
    const auto off = std::ranges::count_if(
        seen, [](const Reading& r) { return r.metered && !ExposureWatch::is_level(r); });
    return ExposureWatch::is_level(it.last) ? static_cast<unsigned>(off) : ~0u;
}

// Settles once, then multiplies the light by 4 and by 0.25, which ends at the starting light.
// After each change the exposure must get level with at most `most_runs` metered frames off, and
// must have moved by the inverse of the light.
template <std::uint32_t configuration, int lux, unsigned most_runs = 15>
bool follows_the_light(CameraSystem& system) {
    chip::Scene& scene = system.board.scene();
    scene.surfaces = chip::subjects::grey_card();
    scene.light.lux = lux;
    ExposureWatch it(system, wide);
    REQUIRE(system.camera.start(1 << wide) && it.configure(configuration) && it.stream.start());
    REQUIRE(runs_to_settle(it, 80) != ~0u);
    for (const double factor : {4.0, 0.25}) {
        const double before = it.last.eit();
        scene.light.lux *= factor;
        const unsigned runs = runs_to_settle(it, 120);
        // The brightness is smoothed, so the exposure may still be moving.
        for (double last = 0; std::exchange(last, it.last.exposure()) != it.last.exposure();)
            REQUIRE(!it.watch(16).empty());
        // Ideally the product is 1: four times the light asks for a quarter of `eit`. The loop
        // above goes on until two readings 16 frames apart have the same exposure, so a movement
        // still under way is not measured.
        const double followed = it.last.eit() * factor / before;
        std::printf("%.2f times the light: level after %u runs, exposure off by %.3f\n", factor,
                    runs, followed);
        REQUIRE(runs <= most_runs && is_near(followed, 0.09));
    }
    // No tolerance here: an exposure that has settled must stay exactly the same for 100 frames.
    const double settled = it.last.exposure();
    REQUIRE(std::ranges::count(it.watch(100), settled, &Reading::exposure) == 100);
    return it.stream.stop();
}

bool slows_down_in_the_dark(CameraSystem& system) {
    chip::Scene& scene = system.board.scene();
    scene.surfaces = chip::subjects::grey_card();
    scene.light.lux = 2;
    const auto rate = [&] { return 1 / system.cameras[wide].frame().period_seconds; };
    ExposureWatch it(system, wide);
    REQUIRE(system.camera.start(1 << wide) && it.configure(at_60));
    // The rate counts in 1/256 of a frame per second, so 30 becomes 7680. At 2 lux the camera must
    // run at this floor, and with 2000 lux it must return to 60.
    REQUIRE(system.camera.ask<CISP_CMD_CH_AE_FRAME_RATE_MIN_SET>(wide, {.value = 30 << 8}));
    REQUIRE(it.stream.start() && !it.watch(16).empty() && is_near(rate() / 30, 0.01));
    scene.light.lux = 2000;
    REQUIRE(runs_to_settle(it, 60) != ~0u && is_near(rate() / 60, 0.01));
    return it.stream.stop();
}

template <std::uint32_t configuration>
bool learns_the_mains(CameraSystem& system) {
    chip::Scene& scene = system.board.scene();
    scene.surfaces = chip::subjects::grey_card();
    scene.light.lux = 2500;
    // The distance to the nearest multiple of the period, on either side. Light flickers at twice
    // the mains' frequency, hence 1/120 s for 60 Hz and 1/100 s for 50. An exposure of 16.67 ms is
    // two periods of the first but 3.33 ms off the second, far above the 0.1 ms allowed.
    const auto off_by = [&](double period) {
        return std::abs(std::remainder(system.cameras[wide].frame().exposure.seconds, period));
    };
    ExposureWatch it(system, wide);
    REQUIRE(system.camera.start(1 << wide) && it.configure(configuration) && it.stream.start());
    REQUIRE(runs_to_settle(it, 20) != ~0u && off_by(1 / 120.0) < 1e-4);
    scene.light.mains_hertz = 50;
    it.watch(60, [](const Reading& r) { return r.flickerHertz == 50; });
    REQUIRE(!it.watch(10).empty() && off_by(1 / 100.0) < 1e-4);
    REQUIRE(std::ranges::count(it.watch(80), 50u, &Reading::flickerHertz) == 80);
    const std::vector<Reading> calm = it.watch(10);
    const auto [darkest, brightest] = std::ranges::minmax(calm, {}, &Reading::luma);
    REQUIRE(brightest.luma - darkest.luma <= 2);
    return it.stream.stop();
}

bool holds_and_takes_a_bias(CameraSystem& system) {
    chip::Scene& scene = system.board.scene();
    scene.surfaces = chip::subjects::grey_card();
    ExposureWatch it(system, wide);
    REQUIRE(system.camera.start(1 << wide) && it.configure(at_60) && it.stream.start());
    REQUIRE(runs_to_settle(it, 20) != ~0u &&
            system.camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    const double held = it.watch(3).back().exposure();
    // With the loop suspended the exposure must stay exactly equal although the light drops to a
    // third.
    scene.light.lux /= 3;
    REQUIRE(it.watch(6).back().exposure() == held);
    REQUIRE(system.camera.ask<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(wide, {.bias = 512}));
    // 256 is a bias of one, so 512 doubles the held exposure even while the loop is suspended. It
    // goes back to 256 before the loop resumes, which then has only the light to follow.
    REQUIRE(is_near(it.watch(6).back().exposure() / held / 2, 0.05));
    REQUIRE(system.camera.ask<CISP_CMD_CH_AE_BIAS_EXPOSURE_SET>(wide, {.bias = 256}) &&
            system.camera.ask<CISP_CMD_CH_AE_UPDATE_RESUME>(wide));
    REQUIRE(runs_to_settle(it, 40) != ~0u);
    return it.stream.stop();
}

bool flashes_alike_at_two_distances(CameraSystem& system) {
    using Shot = demo::Photographer::Shot;
    constexpr unsigned first_preflash = 2;
    chip::Scene& scene = system.board.scene();
    scene.light.lux = 0.2f;
    demo::Photographer it(system.camera, wide);
    REQUIRE(system.camera.start(1 << wide) && it.start(at_60, 528, 378) && it.use_local_tones());
    double light[2];
    for (const int metres : {1, 2}) {
        scene.surfaces = chip::subjects::grey_card(float(metres));
        scene.surfaces[0].colour = chip::grey(0.8f); // a dark one at 2 m would need more light
        REQUIRE(it.stream.wait_for_pictures(14));
        const Shot before = it.shots.back();
        REQUIRE(it.flash() && it.stream.wait_for_pictures(6));
        const Shot still = it.stills()[0];
        const auto runs = std::ranges::count_if(it.shots, [](const Shot& shot) {
            return shot.metered && shot.flashPhase == first_preflash;
        });
        std::printf("%d m: a pre-flash of %ld runs; %u us x %.2f gives luma %u\n", metres, runs,
                    still.microseconds, still.gain, still.luma);
        // The flash's light falls with the square of the distance, so 2 m needs four times the
        // exposure of 1 m. Divided by that square the two should agree, and 0.5 in log2 allows a
        // factor of about 1.41.
        light[metres - 1] = still.exposure() / (metres * metres);
        REQUIRE(runs >= 4 && runs <= 10 && still.microseconds > 7900); // 8 ms is the longest
        REQUIRE(still.luma > 100 && still.luma < 160);
        REQUIRE(is_near(it.shots.back().exposure() / before.exposure(), 0.1));
    }
    REQUIRE(std::abs(std::log2(light[0] / light[1])) < 0.5);
    return it.stream.stop();
}

bool the_front_has_its_own(CameraSystem& system) {
    chip::Scene& scene = system.board.scene();
    scene.surfaces = chip::subjects::grey_card();
    ExposureWatch rear(system, wide), it(system, front);
    REQUIRE(system.camera.start(1 << wide | 1 << front) && rear.configure(at_60) &&
            rear.stream.start());
    REQUIRE(runs_to_settle(rear, 20) != ~0u &&
            system.camera.ask<CISP_CMD_CH_AE_UPDATE_SUSPEND>(wide));
    const unsigned held = rear.last.luma;
    REQUIRE(it.configure(0) && it.stream.start());
    scene.light.lux *= 2;
    // The rear camera is the control: its exposure is held, so twice the light raises its luma,
    // while the front one must get level by itself.
    REQUIRE(runs_to_settle(it, 40) != ~0u && rear.watch(8).back().luma > held + 30);
    return it.stream.stop() && rear.stream.stop();
}

#undef REQUIRE

constexpr Loop exposure_loops[] = {
    {"FollowsTheLight", follows_the_light<at_60, 1000>},
    {"FollowsBrightLight", follows_the_light<at_60, 2000>},
    // Only every fourth frame is metered, and each run leaves two thirds of its step to the next.
    {"FollowsTheLightAt240", follows_the_light<at_240, 4000, 19>},
    {"SlowsDownInTheDark", slows_down_in_the_dark},
    {"LearnsTheMains", learns_the_mains<from_memory>},
    {"LearnsTheMainsFromLargeFrames", learns_the_mains<large>},
    {"HoldsAndTakesABias", holds_and_takes_a_bias},
    {"FlashesAlikeAtTwoDistances", flashes_alike_at_two_distances},
    {"TheFrontHasItsOwn", the_front_has_its_own},
};

} // namespace

// The array is constexpr at namespace scope, so the span stays valid for the whole program.
const std::span<const Loop> loops = exposure_loops;

} // namespace camera::test
