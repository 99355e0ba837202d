#pragma once
// A plain I2C controller with its bus. The hub's own board has none; test boards do.

#include "alwayson/kernel/i2c_registers.h"
#include "chip/device.h"
#include "chip/devices/hub/buses.h"

#include <deque>

namespace chip::hub {

class I2cController final : public Device, public SmbusWire, private Alarm {
  public:
    I2cController(Clock& clock, Line& interrupt) : clock_(clock), interrupt_(interrupt) {}

    // What can go wrong.
    bool is_jammed = false, loses_interrupts = false;

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  private:
    std::uint32_t& setting(std::uint64_t offset) { return settings_.at(offset / 4); }
    void ring() override;
    void update();

    Clock& clock_;
    Line& interrupt_;
    std::array<std::uint32_t, i2c_registers::size / 4> settings_{};
    std::vector<std::uint32_t> commands_;
    std::size_t on_wire_ = 0; ///< the first so many of them
    std::deque<std::uint8_t> received_;
    std::uint32_t events_ = 0;
};

} // namespace chip::hub
