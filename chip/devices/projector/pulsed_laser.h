#pragma once
// What both projectors have in common: lasers that shine only under a sensor's pulse, and warm
// their module.

#include "chip/device.h"

#include <array>
#include <deque>
#include <functional>

namespace chip {

class PulsedLaser : private Alarm {
  public:
    static constexpr std::size_t channels = 5;
    using Currents = std::array<double, channels>; ///< mA

    struct Light {
        std::uint64_t from, until;
        Currents charges; ///< mA s
        Currents peaks;   ///< mA
        Currents widths;  ///< µs in which it has shone
        double charge;    ///< of all channels

        /// As a mean over the pulse.
        double milliamperes(std::size_t channel) const {
            return charges[channel] * 24e6 / static_cast<double>(until - from);
        }
    };

    using Judge = std::function<void(const Light&)>;

    /// The judge sees each pulse that gave light, when it has ended. Its chip sets it for good: it
    /// ends the run when somebody's eyes were in danger.
    explicit PulsedLaser(Clock& clock, Judge judge = {})
        : clock_(clock), judge_(std::move(judge)) {}

    /// At the strobe input. A sensor tells of the next pulse when a frame starts. If the one before
    /// hasn't ended by then, its exposure was given up, and it lasts no longer.
    void strobe(std::uint64_t from, std::uint64_t until);
    /// What flows from now on while a pulse lasts.
    void drive(const Currents& currents);
    const Currents& currents() const { return states_.front().currents; }

    /// What has flowed in the latest two pulses between these ticks, in mA s by channel. A frame's
    /// pixels are wanted when the next one's pulse is known already.
    Currents charge(std::uint64_t from, std::uint64_t until) const;

    /// How much warmer than its surroundings the module is.
    double warmth() const;
    void set_warmth(double degrees);

    /// For a test, after the judge.
    Judge on_light;
    unsigned pulses = 0; ///< such ones

    // Stand-ins: at 30 pulses of 1,529 mA and 2,940 µs a second it gets 60 degrees warmer.
    double degrees_a_charge = 0.022, cooling_seconds = 20;

  private:
    struct State {
        std::uint64_t start = 0;
        Currents currents = {};
    };

    struct Pulse {
        std::uint64_t from = 0, until = 0;
    };

    void ring() override;
    /// `take` gets each state in which the pulse found the lasers, and for how many seconds.
    void look_back(const Pulse& pulse,
                   const std::function<void(const Currents&, double)>& take) const;

    Clock& clock_;
    const Judge judge_;
    std::deque<State> states_ = {State{}}; ///< the newest first
    Pulse latest_, former_;
    double warmth_ = 0;
    std::uint64_t warmed_ = 0;
};

} // namespace chip
