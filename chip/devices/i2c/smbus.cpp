#include "chip/devices/i2c/smbus.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>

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

constexpr std::uint32_t lines_high = 3 << 3, has_received = 1 << 19;
constexpr std::uint32_t no_acknowledge = 1 << 21, transfer_end = 1 << 27;
constexpr std::uint32_t transferring = 1 << 28;
constexpr std::uint32_t divider_field = 0xff, flush = 0x700, enabled = 0x800;

constexpr std::uint64_t ticks_a_bit = 16; // times the divider
constexpr std::uint64_t bits_a_byte = 9;

bool stops(std::uint16_t word) { return word & stop_bit; }

} // namespace

void SmbusRegisters::receive(std::span<const std::uint8_t> bytes) {
    if (bytes.size() < address_bytes_) return;
    next_ = 0;
    for (const std::uint8_t byte : bytes.first(address_bytes_))
        next_ = static_cast<std::uint16_t>(next_ << 8 | byte);
    for (const std::uint8_t byte : bytes.subspan(address_bytes_))
        values_[next_++] = byte;
}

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
        return busy_ ? transferring : 0;
    case status:
        return events_ | lines_high | (received_.empty() ? 0 : has_received);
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
        to_send_.clear();
        received_.clear();
        busy_ = false;
        clock_.set_alarm(*this, Clock::never);
        settings_[control / 4] = static_cast<std::uint32_t>(value) & ~flush;
    } else {
        settings_[offset / 4] = static_cast<std::uint32_t>(value);
    }
    update();
}

/// After a refusal the bus rests until firmware has seen it.
void Smbus::update() {
    interrupt_.set((events_ & settings_[interrupt_mask / 4]) != 0);
    const std::uint32_t setting = settings_[control / 4];
    const auto last = std::ranges::find_if(to_send_, stops);
    if (busy_ || !(setting & enabled) || (events_ & no_acknowledge) || last == to_send_.end())
        return;
    const std::uint64_t bytes =
        static_cast<std::uint64_t>(last - to_send_.begin()) + (*last & read_bit ? *last & 0xff : 1);
    busy_ = true;
    clock_.set_alarm(*this,
                     clock_.now() + bytes * bits_a_byte * ticks_a_bit * (setting & divider_field));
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

void Smbus::ring() {
    Transfer transfer = take_transfer();
    if (SmbusTarget* const target = targets_[transfer.address]) {
        target->receive(transfer.written);
        for (std::uint8_t& byte : transfer.read)
            received_.push_back(byte = target->send());
    } else {
        transfer.acknowledged = false;
        transfer.read.clear();
        events_ |= no_acknowledge;
    }
    events_ |= transfer_end;
    busy_ = false;
    if (listener_) listener_(transfer);
    update();
}

} // namespace chip
