#pragma once
// The ROHM64293: command words move a floating lens along its optical axis, and nobody measures
// where it is.

#include "chip/devices/actuator/floating_lens.h"
#include "chip/devices/i2c/powered_chip.h"

namespace chip {

class WordActuator : public PoweredChip {
  public:
    static constexpr std::uint8_t bus_address = 0x0C;
    static constexpr double codes_a_milliampere = 8.525;
    static constexpr int zero_code = 512;

    explicit WordActuator(Clock& clock, const LensModule& module = {})
        : PoweredChip(1), lens_(clock, module) {}

    const FloatingLens& lens() const { return lens_; }
    int code() const { return code_; }
    /// In g; z is 1 when the lens looks up.
    void set_gravity(const Vector3& gravity);

    void receive(std::span<const std::uint8_t> bytes) override;
    std::uint8_t send() override;

  private:
    void restart() override;
    void take(unsigned word);
    void drive();

    FloatingLens lens_;
    int code_ = zero_code;
    bool is_awake_ = false;
    bool is_identifying_ = false; ///< and sends nothing else
    unsigned next_ = 0;
};

} // namespace chip
