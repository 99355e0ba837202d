#pragma once
// The loops that a chip closes by itself: one holds the lens's height, one its place across the
// axis. They know the sensors and coils only by the words that the firmware has sent, and
// integrate, so at rest they see what they were asked for.

#include "chip/devices/actuator/floating_lens.h"

#include <functional>

namespace chip {

class PositionLoops {
  public:
    /// In the units of a coil's code.
    using Pair = std::array<double, 2>;
    using Registers = std::function<std::uint16_t(std::uint8_t)>;

    /// What the module's sensors would read for these currents.
    using Trial = std::function<LensReadings(const CoilCurrents&)>;

    explicit PositionLoops(const Registers& word, bool is_difference, double codes_a_milliampere);

    /// From then on the second address takes a place to hold, and no longer the coils' codes.
    bool is_sideways_enabled() const { return sideways_.is_enabled; }
    bool holds_focus() const { return focus_.is_closed; }
    bool holds_sideways() const { return sideways_.is_closed; }
    const Spring& focus_spring() const { return focus_.spring; }
    const Spring& sideways_spring() const { return sideways_.spring; }

    /// The sensors as the loops see them, which is also what the chip reports.
    double height(const LensReadings& readings, const CoilCurrents& currents) const;
    Pair halls(const LensReadings& readings, const CoilCurrents& currents) const;

    /// The currents in which the closed loops come to rest; the others stay as they are.
    CoilCurrents balance(const CoilCurrents& asked, double height, const Pair& place,
                         const Trial& trial) const;

  private:
    struct Loop {
        bool is_enabled, is_closed;
        double gain;
        Spring spring;
    };
    static Loop loop(std::uint16_t mode, bool is_open, double gain);

    Pair place(const LensReadings& readings, const CoilCurrents& currents) const;
    void balance_sideways(CoilCurrents& currents, const Pair& target, const Trial& trial) const;
    void balance_focus(CoilCurrents& currents, double target, const Trial& trial) const;

    const double codes_a_milliampere_;
    const bool is_difference_;
    Loop focus_, sideways_;
    // For each Hall sensor, codes a count, and the share of its coil's code in that.
    Pair hall_scale_, hall_field_;
    unsigned first_coil_;                     ///< the one beside the first Hall sensor
    std::array<Pair, 2> to_place_, to_coils_; ///< by sensor, and by direction
    double scale_, own_field_;                ///< of the focus sensor
    Pair place_field_;
};

} // namespace chip
