/*
 * Simulates a block of GPIO pins, each with one control word. Levels arrive from outside through
 * Pin::set() and words through write(); both lead to changed(), which passes the level on and
 * records a met interrupt condition in the status bits of the pin's group. report() then derives
 * each group's interrupt line from those bits and the enable bit.
 */
#include "chip/devices/hub/pins.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>
#include <utility>

namespace chip::hub {

namespace gpio = gpio_registers;

Pins::Pins(Coprocessor& coprocessor, Wrapper& wrapper, const zeph::board::GpioBlock& block)
    : wrapper_(wrapper), first_interrupt_(block.first_interrupt) {
    // The pins keep this pointer, so the object must stay where it is.
    for (Pin& pin : pins_)
        pin.owner = this;
    coprocessor.attach(block.address, zeph::board::window_size, *this);
}

void Pins::Pin::set(bool to) {
    if (std::exchange(outside, to) != to) owner->changed(*this, true);
}

/// A level raises its interrupt when it comes, and when the pin is armed while it is there.
void Pins::changed(const Pin& pin, bool hasEdge) {
    const bool high = pin.level();
    if (pin.listener && pin.mode() == gpio::output) pin.listener->set(high);
    if (pin.function) pin.function->set(high && (pin.word & gpio::function));

    const std::uint32_t mode = pin.mode(), group = (pin.word & gpio::group) >> gpio::group_shift;
    const bool is_met =
        mode == (high ? gpio::high : gpio::low) ||
        (hasEdge && (mode == gpio::both_edges || mode == (high ? gpio::rising : gpio::falling)));
    if (!is_met || group >= gpio::groups || !(pin.word & gpio::input_enable)) return;
    const auto number = static_cast<std::uint32_t>(&pin - pins_.data());
    // With 32 pins to a bank, pin 37 would be bit 5 of bank 1.
    status_[group][number / gpio::pins_per_bank] |= 1u << number % gpio::pins_per_bank;
    report();
}

void Pins::report() {
    for (std::uint32_t group = 0; group < zeph::board::gpio_groups; ++group)
        wrapper_.interrupt(first_interrupt_ + group)
            .set(enabled_ &&
                 std::ranges::any_of(status_[group], [](auto bits) { return bits != 0; }));
}

std::uint32_t& Pins::status_at(std::uint64_t offset) {
    // An offset below the first status register wraps to a huge place and is refused too.
    const std::uint64_t place = offset - gpio::status(0, 0),
                        stride = gpio::status(1, 0) - gpio::status(0, 0);
    if (place / stride >= gpio::groups || place % stride / 4 >= banks)
        refuse("GPIO", offset, "there is no such register");
    return status_[place / stride][place % stride / 4];
}

std::uint64_t Pins::read(std::uint64_t offset, unsigned) {
    if (offset == gpio::enable) return enabled_;
    if (offset >= gpio::pin(gpio::pins)) return status_at(offset);
    const Pin& pin = pins_[offset / 4];
    return (pin.word & ~gpio::level) | (pin.level() ? gpio::level : 0);
}

void Pins::write(std::uint64_t offset, unsigned, std::uint64_t wide) {
    const auto value = static_cast<std::uint32_t>(wide);
    if (offset < gpio::pin(gpio::pins)) {
        pins_[offset / 4].word = value;
        return changed(pins_[offset / 4], false);
    }
    // Ones written to a status register clear those bits, so 0x20 clears bit 5 alone. A level that
    // is still there isn't recorded again until its pin changes or is written.
    if (offset == gpio::enable)
        enabled_ = value & 1;
    else
        status_at(offset) &= ~value;
    report();
}

} // namespace chip::hub
