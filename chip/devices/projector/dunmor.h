#pragma once
// Dunmor, which drives the laser of a time-of-flight camera. It shines while the chip is enabled,
// has an intensity and is under a pulse. An armed chip that sees a fault keeps it dark by itself.

#include "chip/devices/i2c/powered_chip.h"
#include "chip/devices/projector/pulsed_laser.h"

namespace chip {

class Dunmor final : public PoweredChip {
  public:
    enum class Revision { a0, b0 };

    /// It starts without power: connect it to the supplies, or `set(true)`.
    Dunmor(Clock& clock, Revision revision)
        : PoweredChip(1), laser(clock), clock_(clock), revision_(revision) {}

    /// With what belongs to it: a B0 answers at another address, and both have a gate that lets the
    /// bus through.
    void connect(SmbusWire& wire);
    void disconnect(SmbusWire& wire);

    double celsius() const { return surroundings + laser.warmth(); }
    bool has_fault() const { return (faults[0] | faults[1] | faults[2]) != 0; }

    PulsedLaser laser;
    double surroundings = 30;
    double trace_ohms = 12'000; ///< of the trace that a broken lens would cut; 0: it is cut
    bool is_thermometer_silent = false;
    bool never_converts = false;
    bool is_fused = true; ///< it watches for faults
    std::uint8_t arming_type = 0x3F;
    std::array<std::uint8_t, 3> faults = {};
    std::uint8_t hard_faults = 0;    ///< of its fuses
    double milliamperes_a_code = 12; ///< a stand-in

    /// After a change of the faults above.
    void follow_registers();

  private:
    void restart() override { follow_registers(); }
    void store(std::uint16_t address, std::uint8_t value) override;
    std::uint8_t fetch(std::uint16_t address) override;
    void convert(unsigned channel);
    std::uint8_t address() const { return revision_ == Revision::a0 ? 0x30 : 0x33; }

    Clock& clock_;
    const Revision revision_;
    SmbusRegisters gate_{2}, second_port_{1};
    std::uint64_t converted_ = 0;
    unsigned result_ = 0;
};

} // namespace chip
