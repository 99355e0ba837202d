#pragma once
// How a lens swings on its spring between two changes of the force, in closed form.

#include "camera/numerics/CComplex.h"

#include <array>
#include <span>

namespace chip {

struct Spring {
    /// Gel resists with this share of the spring's force, and gives way in so many seconds.
    struct Gel {
        double share = 0, seconds = 0.03;
    };

    double hertz = 75, quality = 6; ///< without the gel
    std::array<Gel, 2> gels = {};
};

/// The way of a lens that was left alone. Lengths count from the place where it will rest, times
/// are seconds since then.
class Swing {
  public:
    double place(double time) const;
    double speed(double time) const;
    /// Where a gel that gives way so fast holds it.
    double grip(double time, double seconds) const;
    /// From then on it won't be further away.
    double reach(double time) const;

  private:
    friend class Suspension;
    /// Fades and turns at this rate. One that turns stands for its conjugate, too.
    struct Part {
        CComplex rate, amplitude;
    };
    std::span<const Part> parts() const { return std::span(parts_).first(count_); }
    /// The parts then, added up.
    double sum(double time, auto weight) const;

    std::array<Part, 4> parts_ = {};
    unsigned count_ = 0;
};

class Suspension {
  public:
    struct State {
        double place = 0, speed = 0;
        std::array<double, 2> grips = {}; ///< by gel
    };

    explicit Suspension(const Spring& spring = {});

    Swing release(const State& state) const;
    State state(const Swing& swing, double time) const;

    double period() const { return 1 / spring_.hertz; }

  private:
    /// How much the lens resists a movement at this rate, over its inertia, and how that grows.
    CComplex resistance(CComplex rate) const;
    CComplex slope(CComplex rate) const;

    Spring spring_;
    double stiffness_, damping_;
    std::array<CComplex, 4> rates_; ///< at which it resists nothing
    unsigned count_ = 0;
};

} // namespace chip
