#pragma once
// Tuskin, the dot projector's capacitance chip, with the module's OTP. Its registers have 32 bits.
// In mode 0 it obeys only after the arm code; in modes 4 to 7 two trigger codes start a scan.

#include "chip/devices/i2c/powered_chip.h"

namespace chip {

class Tuskin final : public PoweredChip {
  public:
    static constexpr std::uint8_t bus_address = 0x66;

    /// It starts without power: connect it to the supplies, or `set(true)`.
    explicit Tuskin(Clock& clock) : clock_(clock) {}

    bool is_armed() const { return mode != 0 || number(arm_register, 4) == arm_code; }
    /// By its control registers; in modes other than 0, always.
    bool is_on() const;

    unsigned mode = 0;
    std::uint32_t well = 0x11; ///< what its status has beside the mode, once it is armed
    std::uint32_t identity = 0x0159'52a0;
    std::vector<std::uint8_t> otp = {}; ///< zeros follow
    bool scan_never_ends = false;

    // Placeholders.
    std::uint32_t arm_code = 0x4152'4d21;
    std::array<std::uint32_t, 2> trigger_codes = {0x5452'4731, 0x5452'4732};
    std::uint32_t raw_capacitance = 1000, gain_200 = 500, gain_800 = 520;
    std::array<std::uint32_t, 4> thresholds = {0x00100, 0x00200, 0x00800, 0x01000};

  private:
    static constexpr std::uint16_t arm_register = 0x8880;

    void restart() override { scan_end_ = Clock::never; }
    void store(std::uint16_t address, std::uint8_t value) override;
    std::uint8_t fetch(std::uint16_t address) override;
    std::uint32_t word(std::uint16_t address);

    Clock& clock_;
    std::uint64_t scan_end_ = Clock::never;
};

} // namespace chip
