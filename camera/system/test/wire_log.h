#pragma once
// What a driver writes to its chips: each transfer in hexadecimal, with blanks between them.

#include "chip/devices/i2c/smbus_wire.h"
#include "pellum/port/port.h"

#include <algorithm>
#include <string>
#include <utility>

namespace camera::test {

class WireLog {
  public:
    void watch(chip::SmbusWire& bus, std::vector<std::uint8_t> addresses) {
        bus.listen([this, addresses](const chip::SmbusWire::Transfer& transfer) {
            if (!transfer.read.empty() || !transfer.acknowledged ||
                std::ranges::count(addresses, transfer.address) == 0)
                return;
            std::string& text = written_[transfer.address];
            if (!text.empty()) text += ' ';
            for (const std::uint8_t byte : transfer.written)
                text += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
            ++transfers_;
        });
    }
    /// Until the buses are done.
    void settle() {
        for (std::size_t seen = ~0ul; seen != transfers_; pellum::port::sleep(2))
            seen = transfers_;
    }
    /// Since the last call.
    std::string take(std::uint8_t address) {
        return settle(), std::exchange(written_[address], "");
    }

  private:
    std::map<std::uint8_t, std::string> written_;
    std::size_t transfers_ = 0;
};

} // namespace camera::test
