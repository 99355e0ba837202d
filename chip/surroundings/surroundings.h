#pragma once
// Where the device is, how it lies and what is around it, for any time. Every sensor's model reads
// this one description, so that they all agree. Times are seconds, lengths metres.
//
// The world's x points north, y west and z up. The device's z points out of its screen, and at
// first it lies face up with its axes along the world's.

#include "chip/surroundings/geometry.h"
#include "chip/surroundings/sound.h"

#include <cstdint>
#include <functional>
#include <vector>

namespace chip {

/// A time of the chip's counter.
constexpr double seconds_of(std::uint64_t ticks) { return static_cast<double>(ticks) / 24e6; }

struct Pose {
    Rotation attitude{}; ///< from the device's axes to the world's
    Vector3 position{};
};

/// In the units and axes of the functions below.
struct Felt {
    Vector3 rotation_rate, acceleration, field;
};

/// From 0 to 1, with neither speed nor acceleration at its ends.
double ease(double time, double start, double duration);

/// A quantity that keeps its value until it is given another one, or a rule.
template <typename Value>
class Course {
  public:
    Course(const Value& value) { set(0, value); }

    /// From that time on. Times come in order.
    void set(double time, const Value& value) {
        follow(time, [value](double) { return value; });
    }
    void follow(double time, std::function<Value(double time)> rule) {
        parts_.push_back({time, std::move(rule)});
    }
    Value at(double time) const {
        auto part = parts_.end() - 1;
        while (part != parts_.begin() && part->from > time)
            --part;
        return part->rule(time);
    }

  private:
    struct Part {
        double from;
        std::function<Value(double)> rule;
    };
    std::vector<Part> parts_;
};

class Surroundings {
  public:
    static constexpr double gravity = 9.80665; ///< metres a second squared

    /// What a motion adds to the pose that the motions before it give: a rotation about the
    /// device's own axes, and a way in the world. It has to be smooth, as rates and accelerations
    /// are its derivatives.
    using Motion = std::function<Pose(double time)>;
    void add(Motion motion) { motions_.push_back(std::move(motion)); }

    // These begin and end at rest.
    void turn(double start, double duration, const Vector3& axis, double degrees);
    void move(double start, double duration, const Vector3& way);
    /// A sine along a direction of the world, whose peak is so many g. It takes ten periods to
    /// swell and ten to fade.
    void shake(double start, double duration, const Vector3& peak, double hertz);

    /// From now on the motion sensors feel this, whatever the pose is.
    void replay(std::function<Felt(double time)> felt) { replayed_ = std::move(felt); }

    Pose pose(double time) const;

    // --- as sensors feel it, in the device's axes ---
    /// In g: gravity less the device's acceleration. At rest and face up it is (0, 0, -1).
    Vector3 acceleration(double time) const;
    /// Degrees a second.
    Vector3 rotation_rate(double time) const;
    /// Microtesla.
    Vector3 magnetic_field(double time) const;
    /// Pascal, by the standard atmosphere above the place where the device starts.
    double pressure(double time) const;

    struct Object {
        double distance;    ///< from the screen
        double reflectance; ///< 0 to 1
    };
    Course<Vector3> world_field{{20, 0, -40}}; ///< microtesla
    Vector3 hard_iron{};                       ///< the device's own field, in its axes
    Course<double> ground_pressure{101'325};
    Course<double> temperature{25};     ///< degrees Celsius
    Course<double> charging_current{0}; ///< amperes
    Course<double> light{300};          ///< lux
    Course<Object> nearest_object{{2, 0.18}};
    Sound sound;

  private:
    std::vector<Motion> motions_;
    std::function<Felt(double)> replayed_;
};

} // namespace chip
