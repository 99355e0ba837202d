#pragma once
// Brell, the dot projector's thermometer. It sits on a bus of the always-on processor, and its
// registers have addresses of one byte.

#include "chip/devices/i2c/powered_chip.h"

namespace chip {

class Brell final : public PoweredChip {
  public:
    static constexpr std::uint8_t bus_address = 0x33;

    /// It starts without power: connect it to the supplies, or `set(true)`.
    explicit Brell(Clock& clock) : PoweredChip(1), clock_(clock) {}

    double celsius = 30;
    std::uint8_t offset = 10; ///< what it reads at 30 degrees
    std::uint8_t status = 0;
    std::uint64_t conversion_ticks = 3 * 24'000; ///< a placeholder

  private:
    void restart() override { result_ = converting_ = 0, conversion_end_ = 0; }
    void store(std::uint16_t address, std::uint8_t value) override;
    std::uint8_t fetch(std::uint16_t address) override;
    bool is_busy() { return clock_.now() < conversion_end_; }

    Clock& clock_;
    std::uint8_t result_ = 0, converting_ = 0;
    std::uint64_t conversion_end_ = 0;
};

} // namespace chip
