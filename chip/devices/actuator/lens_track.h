#pragma once
// A lens on its way along one axis. It swings about the place where the forces would let it rest,
// until a stop catches it. Places are micrometres, times are ticks of the chip's counter.

#include "chip/devices/actuator/suspension.h"

#include <cstdint>
#include <deque>

namespace chip {

struct LensStops {
    double low, high;
};

class LensTrack {
  public:
    explicit LensTrack(double place) : legs_{{0, {}, place}} {}

    /// From now on the forces draw it there.
    void draw(std::uint64_t now, double target, const Suspension& suspension, LensStops stops);
    /// Somebody puts it there, and holds it until it is drawn again.
    void hold(std::uint64_t now, double place);

    double place(std::uint64_t time) const;

  private:
    struct Leg {
        std::uint64_t start;
        Swing swing; ///< about the target
        double target;
    };

    const Leg& leg(std::uint64_t time) const;
    void forget_from(std::uint64_t now);

    std::deque<Leg> legs_; ///< the latest first; it may still lie ahead
};

} // namespace chip
