#pragma once
// A chip that drives the LEDs of a flash. A torch shines at once; an armed flash only under a
// sensor's pulse, and at most until its time-out. The LEDs' light is a placeholder.

#include "chip/device.h"
#include "chip/devices/i2c/powered_chip.h"
#include "chip/devices/scene/scene.h"

#include <deque>

namespace chip {

class FlashChip : public PoweredChip {
  public:
    enum class Kind { lm3566, lm3567 };
    /// The current of all its LEDs of a colour, in mA.
    struct Currents {
        double cool = 0, warm = 0;
    };
    struct Pulse {
        std::uint64_t from = 0, until = 0;
    };

    /// Its light goes into the scene. `pulse` answers the latest at its strobe input.
    FlashChip(Clock& clock, Kind kind, Scene& scene, std::function<Pulse()> pulse);
    ~FlashChip() override;

    /// What flows now without a pulse, and what a pulse would add.
    Currents torch() const { return states_.front().torch; }
    Currents armed() const { return states_.front().armed; }
    /// In mA s, between these ticks.
    Currents charge(std::uint64_t from, std::uint64_t until) const;

    /// The fault registers from the first on. Reading clears them.
    void set_faults(std::initializer_list<std::uint8_t> flags);

    std::uint8_t revision = 3;
    /// A bit for each output that has a warm LED.
    unsigned warm_outputs;

  private:
    struct State {
        std::uint64_t start = 0;
        Currents torch = {}, armed = {};
    };
    struct Led final : Lamp {
        Led(const FlashChip& chip, bool warm) : chip(chip), warm(warm) {}
        Dose dose(std::uint64_t from, std::uint64_t until) const override;

        const FlashChip& chip;
        const bool warm;
    };

    void restart() override;
    void store(std::uint16_t address, std::uint8_t value) override;
    std::uint8_t fetch(std::uint16_t address) override;
    void follow_registers();
    /// The sum over time of what `effect` makes of the currents.
    double integral(std::uint64_t from, std::uint64_t until, auto effect) const;

    Clock& clock_;
    const Kind kind_;
    Scene& scene_;
    const std::function<Pulse()> pulse_;
    const Led cool_{*this, false}, warm_{*this, true};
    std::deque<State> states_ = {State{}}; ///< the newest first
};

} // namespace chip
