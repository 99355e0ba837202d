#include "chip/devices/i2c/smbus.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>
#include <utility>

namespace chip {

namespace {

enum : std::uint64_t {
    transmit = 0x00,
    receive = 0x04,
    fifo_status = 0x08,
    transfer_status = 0x0c,
    status = 0x14,
    interrupt_mask = 0x18,
    control = 0x1c,
};

// With a byte in the transmit FIFO. For a read the byte is the count.
constexpr std::uint16_t start_bit = 0x100, stop_bit = 0x200, read_bit = 0x400;
constexpr std::size_t transmit_capacity = 120;
constexpr std::uint32_t nothing_received = 0x100;

constexpr std::uint32_t sda_high = 1 << 3, scl_high = 1 << 4, has_received = 1 << 19;
constexpr std::uint32_t no_acknowledge = 1 << 21, transfer_end = 1 << 27;
constexpr std::uint32_t timed_out = 1 << 23, bus_jammed = 1 << 24 | timed_out;
constexpr std::uint32_t transferring = 1 << 28;
constexpr std::uint32_t divider_field = 0xff, flush = 0x700, enabled = 0x800;

constexpr std::uint64_t ticks_a_bit = 16; // times the divider
constexpr std::uint64_t bits_a_byte = 9;
constexpr std::uint8_t general_call = 0, general_reset = 6;

bool stops(std::uint16_t word) { return word & stop_bit; }

} // namespace

std::uint64_t Smbus::read(std::uint64_t offset, unsigned) {
    switch (offset) {
    case receive: {
        if (received_.empty()) return nothing_received;
        const std::uint8_t byte = received_.front();
        received_.pop_front();
        return byte;
    }
    case fifo_status:
        return to_send_.size() << 8 |
               static_cast<std::size_t>(std::ranges::count_if(to_send_, stops));
    case transfer_status:
        return state_ == State::idle ? 0 : transferring;
    case status:
        return events_ | ((sda_high | scl_high) & ~low_lines_) |
               (received_.empty() ? 0 : has_received) | (jam_ == Jam::none ? 0 : bus_jammed);
    default:
        return settings_[offset / 4];
    }
}

void Smbus::write(std::uint64_t offset, unsigned, std::uint64_t value) {
    if (offset == transmit) {
        if (to_send_.size() == transmit_capacity) refuse("I2C", offset, "the FIFO is full");
        to_send_.push_back(static_cast<std::uint16_t>(value));
    } else if (offset == status) {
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
    low_lines_ = (scl ? scl_high : 0) | (sda ? sda_high : 0);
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
    if (state_ == State::sent && low_lines_ == 0 && !(interrupts() & transfer_end)) {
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
    if (!(setting & enabled) || (events_ & (no_acknowledge | timed_out)) || last == to_send_.end())
        return;
    const std::uint64_t bytes =
        static_cast<std::uint64_t>(last - to_send_.begin()) + (*last & read_bit ? *last & 0xff : 1);
    const std::uint64_t ticks = bytes * bits_a_byte * ticks_a_bit * (setting & divider_field);
    state_ = State::sending;
    clock_.set_alarm(*this, clock_.now() + ticks + std::exchange(delay_, 0));
}

Smbus::Transfer Smbus::take_transfer() {
    if (!(to_send_.front() & start_bit)) refuse("I2C", transmit, "a transfer begins with a start");
    Transfer transfer{.address = static_cast<std::uint8_t>(to_send_.front() >> 1 & 0x7f)};
    for (std::uint16_t word = 0; !stops(word); to_send_.pop_front()) {
        word = to_send_.front();
        if (word & read_bit)
            transfer.read.resize(word & 0xff);
        else if (!(word & start_bit))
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
        events_ |= bus_jammed | transfer_end;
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
        events_ |= transfer_end | (transfer.acknowledged ? 0 : no_acknowledge);
}

void Smbus::ring() {
    state_ = State::sent;
    update();
}

} // namespace chip
