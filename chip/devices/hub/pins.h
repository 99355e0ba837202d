#pragma once
// A GPIO controller of the hub, with the far ends of its pins.

#include "alwayson/board.h"
#include "alwayson/kernel/gpio_registers.h"
#include "chip/devices/core/wrapper.h"

namespace chip::hub {

class Pins final : public Device {
  public:
    Pins(Coprocessor& coprocessor, Wrapper& wrapper, const zeph::board::GpioBlock& block);

    /// For whoever drives the pin from outside.
    Line& input(std::uint32_t number) { return pins_.at(number); }
    /// Hears the pin's level while it is an output.
    void connect_output(std::uint32_t number, Line& line) { pins_.at(number).listener = &line; }
    /// Hears it while a block has the pin; otherwise that sees it low.
    void connect_function(std::uint32_t number, Line& line) { pins_.at(number).function = &line; }
    bool level(std::uint32_t number) const { return pins_.at(number).level(); }
    /// Which block has the pin; 0: none.
    std::uint32_t function(std::uint32_t number) const {
        return (pins_.at(number).word & gpio_registers::function) >> gpio_registers::function_shift;
    }

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  private:
    struct Pin final : Line {
        void set(bool to) override;
        std::uint32_t mode() const {
            return (word & gpio_registers::mode) >> gpio_registers::mode_shift;
        }
        bool level() const {
            return mode() == gpio_registers::output ? word & gpio_registers::level : outside;
        }

        Pins* owner = nullptr;
        std::uint32_t word = gpio_registers::group;
        bool outside = false;
        Line *listener = nullptr, *function = nullptr;
    };
    static constexpr std::uint32_t banks = gpio_registers::pins / gpio_registers::pins_per_bank;

    std::uint32_t& status_at(std::uint64_t offset);
    void changed(const Pin& pin, bool hasEdge);
    void report();

    Wrapper& wrapper_;
    const std::uint32_t first_interrupt_;
    std::array<Pin, gpio_registers::pins> pins_;
    std::uint32_t status_[gpio_registers::groups][banks] = {};
    std::uint32_t enabled_ = 0;
};

} // namespace chip::hub
