#pragma once
// An I2C bus and the chips on it. The master is one of the camera's controllers, or a bridge.

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <vector>

namespace chip {

/// Somebody on a bus.
class SmbusTarget {
  public:
    virtual ~SmbusTarget() = default;
    /// Asked once a transfer: whether it answers to its address.
    virtual bool acknowledges() { return true; }
    /// All that follows its address, up to the next start or the stop.
    virtual void receive(std::span<const std::uint8_t> bytes) = 0;
    virtual std::uint8_t send() = 0;
};

/// The usual kind: byte registers behind an address, high byte first, that counts on by itself.
class SmbusRegisters : public SmbusTarget {
  public:
    explicit SmbusRegisters(std::size_t address_bytes = 2) : address_bytes_(address_bytes) {}
    void receive(std::span<const std::uint8_t> bytes) override;
    std::uint8_t send() override { return fetch(next_++); }

    /// The value as the chip itself sees and changes it.
    std::uint8_t& operator[](std::uint16_t address) { return values_[address]; }
    /// A number in several registers, high byte first.
    std::uint32_t number(std::uint16_t address, unsigned bytes = 1) const;
    void set_number(std::uint16_t address, unsigned bytes, std::uint32_t value);

  protected:
    /// What the bus does to a register. A chip with a behaviour overrides these.
    virtual void store(std::uint16_t address, std::uint8_t value) { values_[address] = value; }
    virtual std::uint8_t fetch(std::uint16_t address) {
        return static_cast<std::uint8_t>(number(address));
    }
    void forget() { values_.clear(); }

  private:
    const std::size_t address_bytes_;
    std::uint16_t next_ = 0;
    std::map<std::uint16_t, std::uint8_t> values_;
};

class SmbusWire {
  public:
    /// From a start to its stop.
    struct Transfer {
        std::uint8_t address = 0;
        std::vector<std::uint8_t> written = {};
        std::vector<std::uint8_t> read = {};
        bool acknowledged = true;
    };

    /// Null: nobody answers there any more.
    void connect(std::uint8_t address, SmbusTarget* target) { targets_[address & 0x7f] = target; }
    void listen(std::function<void(const Transfer&)> listener) { listener_ = std::move(listener); }
    /// So far, refused ones too.
    std::size_t transfers() const { return transfers_; }

    /// Asked for each transfer on any wire, so that a test can lose one: nobody answers it.
    static inline std::function<bool(const Transfer&)> loses;

    /// For the master: `read` comes with the wanted size, and is empty after a refusal.
    void carry(Transfer& transfer);

  private:
    std::array<SmbusTarget*, 128> targets_ = {};
    std::function<void(const Transfer&)> listener_;
    std::size_t transfers_ = 0;
};

} // namespace chip
