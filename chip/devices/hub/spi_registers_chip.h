#pragma once
// The usual chip on SPI: a selection starts with a register's address, whose top bit asks to read.

#include "chip/devices/hub/buses.h"

#include <utility>

namespace chip::hub {

class SpiRegistersChip : public SpiTarget {
  public:
    void exchange(std::span<std::uint32_t> words) final {
        if (words.empty()) return;
        const std::uint32_t first = std::exchange(words[0], 0);
        for (std::size_t i = 0; i + 1 < words.size(); ++i) {
            const auto sent = static_cast<std::uint8_t>(std::exchange(words[i + 1], 0));
            if (first & 0x80)
                words[i + 1] = fetch(first & 0x7f, i);
            else
                store(static_cast<std::uint8_t>((first + i) & 0x7f), sent);
        }
    }

  protected:
    /// The byte with that index of a read that began at `first`.
    virtual std::uint8_t fetch(std::uint8_t first, std::size_t index) = 0;
    virtual void store(std::uint8_t address, std::uint8_t value) = 0;
    std::uint8_t& at(std::size_t address) { return registers_[address % registers_.size()]; }
    template <typename T>
    void place(std::size_t address, const T& value) {
        for (const std::byte byte : std::as_bytes(std::span(&value, 1)))
            at(address++) = static_cast<std::uint8_t>(byte);
    }

  private:
    std::array<std::uint8_t, 128> registers_{};
};

} // namespace chip::hub
