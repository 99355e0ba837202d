#pragma once
// The serial EEPROM of older modules. Page size and write time are our choice.

#include "chip/device.h"
#include "chip/devices/i2c/smbus_wire.h"

#include <utility>

namespace chip {

class Eeprom final : public SmbusTarget {
  public:
    static constexpr std::uint8_t bus_address = 0x51;
    static constexpr std::size_t page_size = 64;

    explicit Eeprom(Clock& clock) : clock_(clock) {}

    /// It doesn't answer while it stores a page.
    bool acknowledges() override { return clock_.now() >= busy_until_; }
    /// Two bytes of address, high byte first; data behind them wrap at their page's end.
    void receive(std::span<const std::uint8_t> bytes) override {
        if (bytes.size() < 2) return;
        next_ = (bytes[0] << 8 | bytes[1]) % memory.size();
        for (const std::uint8_t byte : bytes.subspan(2)) {
            memory[next_] = byte;
            next_ = next_ - next_ % page_size + (next_ + 1) % page_size;
            busy_until_ = clock_.now() + write_ticks;
        }
    }
    std::uint8_t send() override {
        return memory[std::exchange(next_, (next_ + 1) % memory.size())];
    }

    std::vector<std::uint8_t> memory = std::vector<std::uint8_t>(16384, 0xFF);
    std::uint64_t write_ticks = 4 * 24'000; ///< 4 ms

  private:
    Clock& clock_;
    std::size_t next_ = 0;
    std::uint64_t busy_until_ = 0;
};

} // namespace chip
