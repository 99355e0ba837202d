#pragma once
// The two kinds of bus that the hub's controllers drive.

#include "chip/devices/i2c/smbus_wire.h"

#include <optional>

namespace chip::hub {

/// A chip at one select line.
class SpiTarget {
  public:
    virtual ~SpiTarget() = default;
    /// One selection: each word that is sent is replaced by the one that comes back meanwhile.
    virtual void exchange(std::span<std::uint32_t> words) = 0;
};

/// Carries I2C command words out. Answers the bytes that were read, or nothing when a chip didn't
/// acknowledge: what follows isn't sent then.
std::optional<std::vector<std::uint8_t>> run_i2c_words(SmbusWire& wire,
                                                       std::span<const std::uint32_t> words);
/// How long they take at 400 kHz.
std::uint64_t i2c_ticks(std::span<const std::uint32_t> words);

} // namespace chip::hub
