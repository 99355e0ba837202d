/*
 * Simulates an I2C controller with a command queue and a receive queue. Written words wait until a
 * stop is among them; update() then puts everything up to that stop on the wire and sets an alarm
 * for its duration. ring() carries the transfer out, records events and calls update() again,
 * which starts the next one or raises the interrupt.
 */
#include "chip/devices/hub/i2c_controller.h"

#include <algorithm>

namespace chip::hub {

namespace i2c = i2c_registers;

std::uint64_t I2cController::read(std::uint64_t offset, unsigned) {
    // Three commands and two bytes read as 0x203.
    if (offset == i2c::levels)
        return std::min<std::size_t>(commands_.size(), 0xff) | received_.size() << 8;
    if (offset == i2c::status) return events_ | (on_wire_ != 0 ? i2c::in_progress : 0);
    if (offset != i2c::receive_fifo) return setting(offset);
    if (received_.empty()) return 0;
    const std::uint8_t byte = received_.front();
    received_.pop_front();
    return byte;
}

void I2cController::write(std::uint64_t offset, unsigned, std::uint64_t wide) {
    auto value = static_cast<std::uint32_t>(wide);
    if (offset == i2c::command_fifo) commands_.push_back(value);
    // Writing ones clears those events. Once the errors are gone, update() below can start a
    // waiting transfer.
    if (offset == i2c::status) events_ &= ~value;
    if (offset == i2c::control && (value & i2c::reset_fifos)) {
        commands_.clear();
        received_.clear();
        on_wire_ = 0;
        // Without this, the alarm of the dropped transfer would still ring.
        clock_.set_alarm(*this, Clock::never);
        value &= ~i2c::reset_fifos;
    }
    setting(offset) = value;
    update();
}

/// After a failure nothing more goes out until that has been cleared.
void I2cController::update() {
    const auto stop =
        std::ranges::find_if(commands_, [](auto word) { return word & i2c_word::stop; });
    if (on_wire_ == 0 && stop != commands_.end() && !(events_ & i2c::errors)) {
        // The words stay in the queue until the alarm, and later writes only append, so a count is
        // enough to mark them.
        on_wire_ = static_cast<std::size_t>(stop - commands_.begin()) + 1;
        clock_.set_alarm(*this, clock_.now() + i2c_ticks({commands_.data(), on_wire_}));
    }
    interrupt_.set(!loses_interrupts && (events_ & setting(i2c::interrupt_enable)));
}

void I2cController::ring() {
    const auto bytes =
        is_jammed ? std::nullopt : run_i2c_words(*this, {commands_.data(), on_wire_});
    // The words leave the queue even after a failure, so they are never sent again.
    commands_.erase(commands_.begin(), commands_.begin() + static_cast<std::ptrdiff_t>(on_wire_));
    on_wire_ = 0;
    events_ |= i2c::ended | (is_jammed ? i2c::jammed : bytes ? 0 : i2c::no_acknowledge);
    if (bytes) received_.insert(received_.end(), bytes->begin(), bytes->end());

    // The lowest byte is the level for commands left, the next one for bytes received. Both are
    // compared only when a transfer ends.
    const std::uint32_t thresholds = setting(i2c::configuration);
    if (commands_.size() <= (thresholds & 0xff)) events_ |= i2c::commands_taken;
    if (received_.size() >= (thresholds >> 8 & 0xff)) events_ |= i2c::bytes_arrived;
    update();
}

} // namespace chip::hub
