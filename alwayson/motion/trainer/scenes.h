/*
 * Builds a synthetic world for a class code and reads it as a stream of acceleration chunks.
 * VQ_scene stows the device at second 0 and lays the activity over it from second 1, with the seed
 * varying the result. VQIdealAccelerometer then steps through that world, and its chunks are in
 * the form that VQAccelWindows takes. It only refers to the world, which therefore has to outlive
 * it.
 */
#pragma once
// For each of the classifier's classes, the synthetic motion that stands for it.

#include "alwayson/motion/activity/VQAccelWindows.h"
#include "alwayson/motion/activity/VQMotionClassifierUmbel2.h"
#include "chip/surroundings/activities.h"
#include "chip/surroundings/noise.h"

/// The model is trained on seeds from here on, and tested on those below.
inline constexpr std::uint64_t VQ_first_training_seed = 1000;

/// From second 1 on.
inline chip::Surroundings VQ_scene(std::uint32_t code, double duration, std::uint64_t seed) {
    using Types = VQMotionClassifierUmbel2;
    using chip::Carried;
    chip::Surroundings world;
    chip::stow(world, 0, seed);
    // Gaits are given a count instead of a duration: 40 seconds at a cadence of 1.76 make 70,
    // rounded down.
    const auto go = [&](const chip::Gait& gait) {
        chip::go(world, 1, static_cast<unsigned>(duration * gait.cadence), gait);
    };
    // A code that matches none of these leaves the world with the stowed device only.
    if (code == vq::word::walking_slowly) go(chip::Gait::strolling(seed));
    if (code == vq::word::walking) go(chip::Gait::walking(seed));
    if (code == vq::word::running) go(chip::Gait::running(seed));
    if (code == Types::kTypeCyclingMounted) cycle(world, 1, duration, Carried::mounted, seed);
    if (code == Types::kTypeCyclingCarried) cycle(world, 1, duration, Carried::on_the_body, seed);
    if (code == Types::kTypeDrivingStowed) drive(world, 1, duration, Carried::mounted, seed);
    if (code == Types::kTypeDrivingArm) drive(world, 1, duration, Carried::on_the_body, seed);
    if (code == Types::kTypeOtherMoving) fidget(world, 1, duration, seed);
    if (code == Types::kTypeSemiStationary) hold(world, 1, duration, seed);
    return world;
}

/// An accelerometer at 100 Hz, without the chip and its driver.
class VQIdealAccelerometer {
  public:
    explicit VQIdealAccelerometer(const chip::Surroundings& world) : world_(world) {}

    double now() const { return static_cast<double>(time_) * 1e-6; }
    VQAccelWindows::Chunk next() {
        VQAccelWindows::Chunk chunk;
        for (VQSample& sample : chunk) {
            // Time advances before the reading, so the first sample is at 0.01 seconds, and after
            // a chunk now() is the time of its last sample.
            time_ += 10'000;
            const auto [x, y, z] = world_.acceleration(now()) + noise_.vector(0.0005);
            sample = {{static_cast<float>(x), static_cast<float>(y), static_cast<float>(z)}, time_};
        }
        return chunk;
    }

  private:
    const chip::Surroundings& world_;
    // The same start for every sensor, so a scene gives the same readings each time.
    chip::Noise noise_{1};
    // Whole microseconds, so that no rounding error builds up over many steps.
    std::uint64_t time_ = 0;
};
