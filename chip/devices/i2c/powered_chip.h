#pragma once

#include "chip/device.h"
#include "chip/devices/i2c/smbus_wire.h"

namespace chip {

/// A chip that answers only while it has power, and forgets its registers without. As a `Line` it
/// is its own supply's input.
class PoweredChip : public SmbusRegisters, public Line {
  public:
    using SmbusRegisters::SmbusRegisters;

    bool has_power() const { return has_power_; }
    void set(bool power) final {
        if (power == has_power_) return;
        has_power_ = power;
        forget();
        restart();
    }

    /// It answers so many more transfers, and then no other until it is told to `speak_again`.
    void fall_silent(std::size_t after = 0) { answers_left_ = after; }
    void speak_again() { answers_left_ = ~std::size_t{0}; }
    /// It misses the transfer with that number only.
    void miss(std::size_t transfer) { missed_ = transfer; }
    /// How many it has been sent so far.
    std::size_t transfers() const { return transfers_; }

    bool acknowledges() override {
        if (!has_power_ || answers_left_ == 0) return false;
        --answers_left_;
        return transfers_++ != missed_;
    }

  protected:
    /// When power has come or gone. All registers are 0.
    virtual void restart() {}

  private:
    bool has_power_ = false;
    std::size_t answers_left_ = ~std::size_t{0};
    std::size_t transfers_ = 0, missed_ = ~std::size_t{0};
};

} // namespace chip
