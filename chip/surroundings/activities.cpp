/*
 * Adds synthetic movement to a Surroundings as functions of time. Most activities fill a Rhythm
 * with sine waves, whose sizes and rates are drawn from the seed, and then hand a copy of it to
 * the world through add_to; waves added after that have no effect. Others turn the world directly.
 * The draws come from one sequence per generator, so a draw that is added, removed or moved
 * changes the ones after it, and with them the movement that a seed stands for.
 */
#include "chip/surroundings/activities.h"

#include "chip/surroundings/noise.h"

namespace chip {

namespace {

constexpr double full_turn = 360 * degree;

/// Waves that swell and fade together, and whose common pace wanders a little.
class Rhythm {
  public:
    Rhythm(std::uint64_t seed, double wander = 0)
        : random(seed), wander_(wander), wander_phase_(random.between(0, full_turn)) {}

    /// Along a direction of the world, with a peak of so many g.
    void shake(const Vector3& peak, double hertz) {
        const double omega = full_turn * hertz;
        // A sine of displacement has a peak acceleration of omega squared times its size, so the
        // wanted acceleration is divided by that. With gravity at 9.8, a peak of 0.25 g at 2 Hz is
        // about 1.6 cm. The rate must not be zero.
        shakes_.push_back({peak * (Surroundings::gravity / (omega * omega)), omega,
                           random.between(0, full_turn)});
    }
    /// About an axis of the device, by so many degrees to either side.
    void rock(const Vector3& degrees, double hertz) {
        rocks_.push_back({degrees * degree, full_turn * hertz, random.between(0, full_turn)});
    }
    /// Several in a band, whose sum has that deviation on each axis.
    void rumble(const Vector3& deviation, double lowest, double highest, int count) {
        for (int i = 0; i < count; ++i)
            shake(share_of(deviation, count), pitch(lowest, highest, i, count));
    }
    void wobble(double deviation, double lowest, double highest, int count) {
        for (int i = 0; i < count; ++i)
            rock(share_of({deviation, deviation, deviation}, count),
                 pitch(lowest, highest, i, count));
    }

    void add_to(Surroundings& world, double start, double duration, double swell) const {
        // The copy of this object lets the function outlive the Rhythm, which is a local variable
        // of each activity.
        world.add([*this, start, duration, swell](double time) {
            // Rises during the first swell seconds and falls during the last: 60 seconds with a
            // swell of 2 fade out from 58 on. If the duration is less than twice the swell, the
            // fall begins before the rise is complete.
            const double envelope =
                ease(time, start, swell) - ease(time, start + duration - swell, swell);
            if (envelope == 0) return Pose{};
            constexpr double wander_omega = 0.4;
            // The derivative of this time is 1 + wander_ * cos(...), so a wander of 0.3 lets the
            // pace vary between 0.7 and 1.3. All the waves share it, which keeps harmonics in step
            // with their base.
            const double own_time =
                time - start +
                wander_ / wander_omega * std::sin(wander_omega * time + wander_phase_);
            const Vector3 turn = sum_at(rocks_, own_time) * envelope;
            // The vector's length is the angle. Without an angle there is no axis either, and
            // Rotation::about would divide by zero.
            return Pose{turn.length() > 0 ? Rotation::about(turn, turn.length()) : Rotation{},
                        sum_at(shakes_, own_time) * envelope};
        });
    }

    // Declared before wander_phase_, whose initializer already draws from it.
    Noise random;

  private:
    struct Wave {
        Vector3 peak;
        double omega, phase;
    };
    static Vector3 sum_at(const std::vector<Wave>& waves, double time) {
        Vector3 sum;
        for (const Wave& wave : waves)
            sum = sum + wave.peak * std::sin(wave.omega * time + wave.phase);
        return sum;
    }
    // A sine of peak a has a variance of a * a / 2. Peaks drawn with a deviation of sqrt(2 /
    // count) thus give each wave 1 / count of the variance, and the whole sum a deviation of about
    // 1 before it is scaled. For four waves that is 0.71 each.
    Vector3 share_of(const Vector3& deviation, int count) {
        const Vector3 drawn = random.vector(std::sqrt(2.0 / count));
        return {drawn.x * deviation.x, drawn.y * deviation.y, drawn.z * deviation.z};
    }
    // Divides the band into parts of equal ratio and draws one rate in each, so that the waves
    // can't crowd together. For four waves from 2 to 20 Hz, the first lies between 2 and 3.6 and
    // the last between 11.2 and 20. The lowest rate must be above zero.
    double pitch(double lowest, double highest, int index, int count) {
        return lowest * std::pow(highest / lowest, (index + random.between(0, 1)) / count);
    }

    double wander_, wander_phase_;
    std::vector<Wave> shakes_, rocks_;
};

// One draw places both values between the two gaits, and the bounce then varies by 15 % of its
// own. Halfway through the walking range the cadence is 1.85 and the bounce 0.32 to 0.43. The
// seeds of the two limits aren't used.
Gait gait_between(std::uint64_t seed, const Gait& gentlest, const Gait& hardest) {
    Noise random(seed);
    const double effort = random.between(0, 1); // faster steps are harder ones
    return {std::lerp(gentlest.cadence, hardest.cadence, effort),
            std::lerp(gentlest.bounce, hardest.bounce, effort) * random.between(0.85, 1.15), seed};
}

} // namespace

Gait Gait::strolling(std::uint64_t seed) {
    return gait_between(seed, {1.1, 0.1, 0}, {1.45, 0.18, 0});
}
Gait Gait::walking(std::uint64_t seed) {
    return gait_between(seed, {1.55, 0.25, 0}, {2.15, 0.5, 0});
}
Gait Gait::running(std::uint64_t seed) { return gait_between(seed, {2.5, 1.2, 0}, {3.1, 1.6, 0}); }

double go(Surroundings& world, double start, unsigned steps, const Gait& gait, double rise) {
    // The inverted seed gives other numbers than those from which gait_between drew the gait
    // itself.
    Rhythm body(~gait.seed, 0.01);
    const auto share = [&](double least, double most) {
        return gait.bounce * body.random.between(least, most);
    };
    // Each step bounces and brakes, and the heel's strike adds harmonics. Each stride sways.
    body.shake(z_axis * gait.bounce, gait.cadence);
    body.shake(x_axis * share(0.3, 0.5), gait.cadence);
    body.shake({share(0.1, 0.2), 0, share(0.25, 0.45)}, 2 * gait.cadence);
    body.shake({share(0.03, 0.1), 0, share(0.1, 0.2)}, 3 * gait.cadence);
    body.shake(z_axis * share(0.03, 0.1), 4 * gait.cadence);
    body.shake(y_axis * share(0.15, 0.3), gait.cadence / 2);
    body.shake(y_axis * share(0.05, 0.15), 1.5 * gait.cadence);
    body.rock(body.random.vector(2), gait.cadence / 2);
    body.rumble(Vector3{1, 1, 1} * share(0.02, 0.05), 2, 20, 4);

    // The first and the last step are half ones.
    const double swell = 1 / gait.cadence, duration = (steps + 1) * swell;
    body.add_to(world, start, duration, swell);
    world.add([=](double time) {
        // At an even speed, but for the two ends.
        const auto soft = [swell](double t) {
            return t < 0       ? 0
                   : t > swell ? t - swell / 2
                               : t / 2 - std::sin(t / swell * 180 * degree) * swell / full_turn;
        };
        // Grows from 0 to duration - swell, and stays there. Divided by that, the climb is exactly
        // `rise`, and the height remains after the last step.
        const double climbed = soft(time - start) - soft(time - (start + duration - swell));
        return Pose{.position = z_axis * (rise * climbed / (duration - swell))};
    });
    return start + duration;
}

void cycle(Surroundings& world, double start, double duration, Carried carried,
           std::uint64_t seed) {
    Rhythm ride(seed, 0.03);
    const bool is_on_leg = carried == Carried::on_the_body;
    const double pedals = ride.random.between(1, 1.5), road = ride.random.between(0.06, 0.14);
    // On a leg, pedalling moves the device strongly and swings it by 12 to 20 degrees, while the
    // road reaches it softened. On the vehicle it is the other way round: at a road of 0.1, the
    // vertical rumble is 0.15 g against 0.05 g.
    const double push =
        is_on_leg ? ride.random.between(0.25, 0.45) : ride.random.between(0.03, 0.07);
    ride.shake({push, push / 3, push / 2}, pedals);
    ride.shake({push / 4, 0, push / 3}, 2 * pedals);
    ride.rock(is_on_leg ? Vector3{ride.random.between(12, 20), 2, 2} : Vector3{1, 1, 2}, pedals);
    ride.rumble(Vector3{0.5, 0.4, 1} * (is_on_leg ? road / 2 : road * 1.5), 6, 35, 14);
    ride.add_to(world, start, duration, 2);
}

void drive(Surroundings& world, double start, double duration, Carried carried,
           std::uint64_t seed) {
    Rhythm car(seed, 0.02);
    // The owner's body halves the shaking of wheels and engine, but lets the device wobble by 1.5
    // degrees in place of 0.1. The slow movements of the car itself reach both alike.
    const bool is_cushioned = carried == Carried::on_the_body;
    const double road = car.random.between(0.025, 0.045), engine = car.random.between(0.01, 0.025);
    car.rumble({0.03, 0.03, 0}, 0.1, 0.3, 3);                     // traffic and bends
    car.rumble(Vector3{0.3, 0.3, 1} * (road * 0.6), 0.9, 2.5, 5); // the body on its springs
    car.rumble(Vector3{0.4, 0.4, 1} * (is_cushioned ? road / 2 : road), 8, 18, 10); // the wheels
    car.shake(Vector3{0.5, 0.5, 1} * (is_cushioned ? engine / 2 : engine),
              car.random.between(22, 38));
    car.wobble(is_cushioned ? 1.5 : 0.1, 0.2, 1.5, 3);
    car.add_to(world, start, duration, 8);
}

void hold(Surroundings& world, double start, double duration, std::uint64_t seed) {
    Rhythm arm(seed);
    arm.wobble(arm.random.between(0.5, 3), 0.1, 0.8, 5);
    arm.rumble(Vector3{1, 1, 1} * arm.random.between(0.002, 0.01), 0.5, 4, 6);
    arm.add_to(world, start, duration, 2);
    // Another seed than the arm's, so that the tremor doesn't repeat the same draws.
    tremble(world, start, duration, ~seed);
}

void fidget(Surroundings& world, double start, double duration, std::uint64_t seed) {
    // So large a wander keeps the waves from settling into an even pace.
    Rhythm arm(seed, 0.3);
    arm.wobble(arm.random.between(10, 25), 0.1, 0.9, 6);
    arm.rumble(Vector3{1, 1, 1} * arm.random.between(0.04, 0.1), 0.4, 5, 12);
    arm.add_to(world, start, duration, 2);
}

void tumble(Surroundings& world, double start, double duration, std::uint64_t seed) {
    Noise random(seed);
    // Whole turns, so that it ends as it began.
    const auto turns = [&](double period) { return 360 * std::ceil(duration / period); };
    world.turn(start, duration, z_axis, turns(random.between(7, 9)));
    world.turn(start, duration, x_axis, turns(random.between(12, 16)));
    world.turn(start, duration, y_axis, turns(random.between(30, 40)));
    tremble(world, start, duration, seed);
}

void tremble(Surroundings& world, double start, double duration, std::uint64_t seed) {
    Rhythm hand(seed);
    hand.wobble(0.02, 4, 11, 5);
    hand.rumble({0.002, 0.002, 0.002}, 7, 11, 2);
    hand.add_to(world, start, duration, 0.2);
}

void stow(Surroundings& world, double start, std::uint64_t seed) {
    Noise random(seed);
    const Vector3 level = random.between(0, 1) < 0.5 ? x_axis : y_axis;
    world.turn(start, 0.5, z_axis, random.between(-180, 180));
    // The floor gives -1, 0 or 1 with equal chance, and so a quarter turn either way or none.
    world.turn(start, 0.5, level, 90 * std::floor(random.between(-1, 2)));
    world.turn(start, 0.5, random.vector(1), random.between(5, 20));
}

} // namespace chip
