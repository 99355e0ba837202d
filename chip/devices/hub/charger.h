#pragma once
// The wireless charger: it keeps the feature reports that it is given, and holds its pin high while
// it has input reports.

#include "alwayson/wireless/wire.h"
#include "chip/device.h"
#include "chip/devices/i2c/smbus_wire.h"

#include <deque>
#include <optional>

namespace chip::hub {

class Charger final : public SmbusTarget {
  public:
    using Bytes = std::vector<std::uint8_t>;
    // Placeholders, like its descriptor: an input report 1 and a feature report 2, of four bytes
    // each.
    static constexpr std::uint16_t vendor = 0x1209, product = 0x0001;

    explicit Charger(Line& interrupt) : interrupt_(interrupt) {}

    /// Its number comes first.
    void report(const Bytes& input);

    Bytes descriptor{0x06, 0x00, 0xff, 0x09, 0x36, 0xa1, 0x01, 0x75, 8, 0x95, 4,    0x85,
                     1,    0x09, 1,    0x81, 0x02, 0x85, 2,    0x09, 2, 0xb1, 0x02, 0xc0};
    std::map<std::uint8_t, Bytes> features; ///< without their numbers
    std::vector<Bytes> received;            ///< every report that has been set, with its number

    // What can go wrong. A chip that is late holds the bus: see ScriptController::stall.
    bool is_silent = false;
    std::uint8_t status = 0;
    std::optional<std::uint16_t> claimed_length;

  private:
    bool acknowledges() override { return !is_silent; }
    void receive(std::span<const std::uint8_t> bytes) override;
    std::uint8_t send() override;
    void command(std::span<const std::uint8_t> bytes);
    void answer_number(std::size_t value);

    Line& interrupt_;
    std::deque<Bytes> inputs_;
    std::deque<std::uint8_t> answer_;
};

} // namespace chip::hub
