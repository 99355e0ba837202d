#pragma once
// A lens that swings on its spring, by the closed form of the chip's model, and is driven a
// thousand times a second. Lengths are µm.

#include "chip/devices/actuator/suspension.h"

#include <algorithm>
#include <cmath>
#include <functional>

class DrivenLens {
  public:
    /// Each drive arrives `delay` seconds after its sample.
    explicit DrivenLens(const chip::Spring& spring, double delay = 0.0004)
        : suspension_(spring), delay_(delay) {}
    double place() const { return state_.place; }
    void step(double drive, double push = 0) {
        go(drive_ + push, delay_);
        drive_ = drive;
        go(drive_ + push, 0.001 - delay_);
    }

  private:
    void go(double target, double time) {
        state_.place -= target;
        state_ = suspension_.state(suspension_.release(state_), time);
        state_.place += target;
    }
    chip::Suspension suspension_;
    chip::Suspension::State state_;
    double delay_, drive_ = 0;
};

struct Course {
    int settled = 0; ///< samples until the lens stays within 2 µm
    double overshoot = 0;
};
inline Course course(DrivenLens lens, double target, const std::function<double(double)>& drive,
                     double push = 0) {
    Course result;
    for (int k = 1; k <= 400; ++k) {
        lens.step(drive(lens.place()), push);
        if (!(std::abs(lens.place() - target) <= 2)) result.settled = k + 1;
        result.overshoot = std::max(result.overshoot, lens.place() - target);
    }
    return result;
}
