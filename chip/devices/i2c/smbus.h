#pragma once
// One of the camera's I2C masters with its bus. Firmware puts whole transfers into a FIFO; each
// takes the time of its bits, and ends with an interrupt.

#include "chip/device.h"

#include <array>
#include <deque>
#include <functional>
#include <map>
#include <span>
#include <vector>

namespace chip {

/// Somebody on a bus.
class SmbusTarget {
  public:
    virtual ~SmbusTarget() = default;
    /// All that follows its address, up to the next start or the stop.
    virtual void receive(std::span<const std::uint8_t> bytes) = 0;
    virtual std::uint8_t send() = 0;
};

/// The usual kind: byte registers behind an address, high byte first, that counts on by itself.
class SmbusRegisters : public SmbusTarget {
  public:
    explicit SmbusRegisters(std::size_t address_bytes = 2) : address_bytes_(address_bytes) {}
    void receive(std::span<const std::uint8_t> bytes) override;
    std::uint8_t send() override { return values_[next_++]; }
    std::uint8_t& operator[](std::uint16_t address) { return values_[address]; }

  private:
    const std::size_t address_bytes_;
    std::uint16_t next_ = 0;
    std::map<std::uint16_t, std::uint8_t> values_;
};

class Smbus final : public Device, private Alarm {
  public:
    static constexpr std::uint64_t size = 0x40;

    Smbus(Clock& clock, Line& interrupt) : clock_(clock), interrupt_(interrupt) {}

    /// Null: nobody answers there any more.
    void connect(std::uint8_t address, SmbusTarget* target) { targets_[address & 0x7f] = target; }

    /// From a start to its stop.
    struct Transfer {
        std::uint8_t address = 0;
        std::vector<std::uint8_t> written = {};
        std::vector<std::uint8_t> read = {};
        bool acknowledged = true;
    };
    void listen(std::function<void(const Transfer&)> listener) { listener_ = std::move(listener); }

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  private:
    void ring() override;
    Transfer take_transfer();
    void update();

    Clock& clock_;
    Line& interrupt_;
    std::array<SmbusTarget*, 128> targets_ = {};
    std::function<void(const Transfer&)> listener_;
    std::array<std::uint32_t, size / 4> settings_ = {}; ///< what only reads back
    std::deque<std::uint16_t> to_send_;
    std::deque<std::uint8_t> received_;
    std::uint32_t events_ = 0;
    bool busy_ = false;
};

} // namespace chip
