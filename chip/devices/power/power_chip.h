#pragma once
// The cameras' power-management chip, Pirol: regulators, load switches, and a converter that
// measures what is switched on. Its voltages and currents are placeholders.

#include "chip/devices/i2c/smbus_wire.h"

namespace chip {

class PowerChip final : public SmbusRegisters {
  public:
    PowerChip();

    /// A regulator (0x302 on) or a switch (0x900 on), by its register.
    bool is_on(std::uint16_t output) const { return (number(output) & 1) != 0; }
    /// Called after every write to one of them.
    void listen(std::function<void()> listener) { listener_ = std::move(listener); }

    /// The channel reads these 12 bits from now on, whatever is switched.
    void force(std::uint8_t channel, std::uint16_t reading) { forced_[channel] = reading; }

    enum class Converter { sound, never_ready, invalid, overflow };
    Converter converter = Converter::sound;
    /// Opens the test mode. A placeholder.
    std::array<std::uint8_t, 4> unlock_code = {0x50, 0x49, 0x52, 0x4c};

  private:
    void store(std::uint16_t address, std::uint8_t value) override;
    std::uint8_t fetch(std::uint16_t address) override;
    std::uint16_t measure(std::uint8_t channel) const;
    void convert(std::uint8_t channel);
    bool is_unlocked() const;

    std::map<std::uint8_t, std::uint16_t> forced_;
    std::function<void()> listener_;
};

} // namespace chip
