#pragma once
// The chip of a floating lens: it turns the bus's bytes into currents, and the sensors' voltages
// into bytes. Ringing control and pulse-width modulation keep their settings, and change nothing.

#include "chip/devices/actuator/floating_lens.h"
#include "chip/devices/actuator/position_chips.h"
#include "chip/devices/actuator/position_loops.h"
#include "chip/devices/i2c/powered_chip.h"
#include "chip/surroundings/noise.h"

#include <optional>

namespace chip {

class PositionActuator : public PoweredChip {
  public:
    /// `part` chooses one of the chip's addresses.
    PositionActuator(Clock& clock, const PositionChip& chip, const LensModule& module = {},
                     unsigned part = 0);

    /// Puts it on a bus, or takes it off.
    void connect(SmbusWire& wire);
    void disconnect(SmbusWire& wire);

    const PositionChip& chip() const { return chip_; }
    const FloatingLens& lens() const { return lens_; }
    const LensModule& module() const { return lens_.module(); }

    void set_module(const LensModule& module);
    /// In g; z is 1 when the lens looks up.
    void set_gravity(const Vector3& gravity);
    void set_temperature(double celsius);
    /// A fixture holds the lens there, whatever the coils do, or lets it go again.
    void hold(const Vector3& place) { lens_.hold(place); }
    void let_go();
    /// It switches itself off, and feels nothing more, until its control register is written.
    void overheat();

    void receive(std::span<const std::uint8_t> bytes) override;
    std::uint8_t send() override;

  private:
    /// The second address.
    class Port : public SmbusTarget {
      public:
        explicit Port(PositionActuator& chip) : chip_(chip) {}
        bool acknowledges() override { return chip_.acknowledges(); }
        void receive(std::span<const std::uint8_t> bytes) override;
        std::uint8_t send() override { return next_ < size ? block_[next_++] : 0xFF; }

      private:
        static constexpr std::size_t size = 14;
        PositionActuator& chip_;
        std::array<std::uint8_t, size> block_ = {};
        std::size_t next_ = 0;
    };

    void restart() override;
    /// A register has two bytes, and the bus counts on through them.
    std::uint16_t word(std::uint8_t address) const {
        return static_cast<std::uint16_t>(number(2 * address, 2));
    }
    void take_sideways(const std::array<int, 2>& codes);
    void read_loops();

    void drive();
    LensReadings sensed(const Vector3& place, const CoilCurrents& currents) const;
    void measure(std::span<std::uint8_t> block);

    const PositionChip chip_;
    const unsigned part_;
    FloatingLens lens_;
    Port port_{*this};
    double temperature_ = LensModule::calibrated_at;
    bool is_off_by_heat_ = false;
    std::optional<PositionLoops> loops_;
    std::array<int, 2> held_place_ = {}; ///< what the stabiliser's loop is asked for
    std::uint16_t next_ = 0;
    Noise noise_{17};
};

} // namespace chip
