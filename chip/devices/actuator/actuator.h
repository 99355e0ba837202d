#pragma once
// A focus actuator: its chip turns the bus's bytes into a code for the coil, and the lens follows.

#include "chip/device.h"
#include "chip/devices/actuator/actuator_chips.h"
#include "chip/devices/actuator/thin_lens.h"
#include "chip/devices/i2c/powered_chip.h"

#include <deque>

namespace chip {

class Actuator : public PoweredChip, public ThinLens {
  public:
    Actuator(Clock& clock, const ActuatorChip& chip, double focal_millimetres);

    const ActuatorChip& chip() const { return chip_; }
    double focal_millimetres() const override { return focal_millimetres_; }
    /// 0 without power and when switched off.
    unsigned code() const { return code_; }
    /// In g along the optical axis; at 1 the lens faces up and sags towards the sensor.
    void set_gravity(double z);

    double height(std::uint64_t time) const override;

    void receive(std::span<const std::uint8_t> bytes) override;

    double settling_factor = 1; ///< for a lens that is slower than the usual one

  private:
    /// From its start on the lens closes in on `to`.
    struct Move {
        std::uint64_t start;
        double from, to;
        double ticks; ///< the time constant
    };

    void restart() override;
    std::uint8_t fetch(std::uint16_t address) override;
    void take(unsigned word);
    void pulse();
    void drive(unsigned code);

    Clock& clock_;
    const ActuatorChip chip_;
    const double focal_millimetres_;
    unsigned code_ = 0;
    double gravity_ = 0;
    bool tuned_ = false;     ///< it has had a setting since power came, and settles faster
    std::deque<Move> moves_; ///< the newest first
};

} // namespace chip
