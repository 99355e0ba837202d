#include "chip/devices/i2c/smbus.h"

#include "camera/drivers/I2C/smb_registers.h"
#include "chip/devices/core/refuse.h"

#include <algorithm>
#include <utility>

namespace chip {

namespace {

using namespace smb;

constexpr std::uint32_t bus_jammed = JAM | MTO;
constexpr std::uint32_t being_sent = 1 << 28; ///< one of the transferring states

constexpr std::uint64_t ticks_a_bit = 16; // times the divider
constexpr std::uint64_t bits_a_byte = 9;
constexpr std::uint8_t general_call = 0, general_reset = 6;

bool stops(std::uint16_t word) { return word & stop; }

} // namespace

std::uint64_t Smbus::read(std::uint64_t offset, unsigned) {
    switch (offset) {
    case receive: {
        if (received_.empty()) return receive_empty;
        const std::uint8_t byte = received_.front();
        received_.pop_front();
        return byte;
    }
    case fifo_status:
        return to_send_.size() << 8 |
               static_cast<std::size_t>(std::ranges::count_if(to_send_, stops));
    case XFSTA:
        return state_ == State::idle ? 0 : being_sent;
    case SMSTA:
        return events_ | ((SDA | SCL) & ~low_lines_) | (received_.empty() ? 0 : MRNE) |
               (jam_ == Jam::none ? 0 : bus_jammed);
    default:
        return settings_[offset / 4];
    }
}

void Smbus::write(std::uint64_t offset, unsigned, std::uint64_t value) {
    if (offset == transmit) {
        if (to_send_.size() == transmit_capacity) refuse("I2C", offset, "the FIFO is full");
        to_send_.push_back(static_cast<std::uint16_t>(value));
    } else if (offset == SMSTA) {
        events_ &= ~static_cast<std::uint32_t>(value);
    } else if (offset == control && (value & flush)) {
        flush_fifos();
        settings_[control / 4] = static_cast<std::uint32_t>(value) & ~flush;
    } else {
        settings_[offset / 4] = static_cast<std::uint32_t>(value);
    }
    update();
}

void Smbus::hold_low(bool scl, bool sda) {
    low_lines_ = (scl ? SCL : 0) | (sda ? SDA : 0);
    update();
}

void Smbus::flush_fifos() {
    to_send_.clear();
    received_.clear();
    state_ = State::idle;
    clock_.set_alarm(*this, Clock::never);
}

void Smbus::update() {
    const auto interrupts = [this] { return events_ & settings_[interrupt_mask / 4]; };
    if (state_ == State::sent && low_lines_ == 0 && !(interrupts() & XEN)) {
        state_ = State::idle;
        Transfer transfer = take_transfer();
        finish(transfer);
    }
    interrupt_.set(interrupts() != 0);
    if (state_ == State::idle) start_next();
}

/// After an error the bus rests until firmware has seen it.
void Smbus::start_next() {
    const std::uint32_t setting = settings_[control / 4];
    const auto last = std::ranges::find_if(to_send_, stops);
    if (!(setting & enable) || (events_ & (NACK | MTO)) || last == to_send_.end()) return;
    const std::uint64_t bytes = static_cast<std::uint64_t>(last - to_send_.begin()) +
                                (*last & smb::read ? *last & 0xff : 1);
    const std::uint64_t ticks = bytes * bits_a_byte * ticks_a_bit * (setting & divider_field);
    state_ = State::sending;
    clock_.set_alarm(*this, clock_.now() + ticks + std::exchange(delay_, 0));
}

Smbus::Transfer Smbus::take_transfer() {
    if (!(to_send_.front() & start)) refuse("I2C", transmit, "a transfer begins with a start");
    Transfer transfer{.address = static_cast<std::uint8_t>(to_send_.front() >> 1 & 0x7f)};
    for (std::uint16_t word = 0; !stops(word); to_send_.pop_front()) {
        word = to_send_.front();
        if (word & smb::read)
            transfer.read.resize(word & 0xff);
        else if (!(word & start))
            transfer.written.push_back(static_cast<std::uint8_t>(word));
    }
    return transfer;
}

void Smbus::finish(Transfer& transfer) {
    if (transfer.address == general_call && transfer.written == std::vector{general_reset}) {
        // Nobody answers the general call, and the controller doesn't report its end.
        if (jam_ == Jam::passing) jam_ = Jam::none;
        return;
    }
    if (jam_ != Jam::none) {
        events_ |= bus_jammed | XEN;
        return;
    }
    carry(transfer);
    if (!transfer.read.empty()) {
        const std::size_t missing = std::min(std::exchange(missing_, 0), transfer.read.size());
        transfer.read.resize(transfer.read.size() - missing);
        received_.insert(received_.end(), transfer.read.begin(), transfer.read.end());
    }
    if (lost_interrupts_ > 0)
        --lost_interrupts_;
    else
        events_ |= XEN | (transfer.acknowledged ? 0 : NACK);
}

void Smbus::ring() {
    state_ = State::sent;
    update();
}

} // namespace chip
