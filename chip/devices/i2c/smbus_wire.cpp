#include "chip/devices/i2c/smbus_wire.h"

namespace chip {

void SmbusRegisters::receive(std::span<const std::uint8_t> bytes) {
    if (bytes.size() < address_bytes_) return;
    next_ = 0;
    for (const std::uint8_t byte : bytes.first(address_bytes_))
        next_ = static_cast<std::uint16_t>(next_ << 8 | byte);
    for (const std::uint8_t byte : bytes.subspan(address_bytes_))
        store(next_++, byte);
}

std::uint32_t SmbusRegisters::number(std::uint16_t address, unsigned bytes) const {
    std::uint32_t value = 0;
    for (; bytes > 0; --bytes) {
        const auto found = values_.find(address++);
        value = value << 8 | (found == values_.end() ? 0 : found->second);
    }
    return value;
}

void SmbusRegisters::set_number(std::uint16_t address, unsigned bytes, std::uint32_t value) {
    while (bytes-- > 0)
        values_[address++] = static_cast<std::uint8_t>(value >> 8 * bytes);
}

void SmbusWire::carry(Transfer& transfer) {
    const bool isLost = loses && loses(transfer);
    SmbusTarget* const target = isLost ? nullptr : targets_[transfer.address & 0x7f];
    transfer.acknowledged = target != nullptr && target->acknowledges();
    if (transfer.acknowledged) {
        target->receive(transfer.written);
        for (std::uint8_t& byte : transfer.read)
            byte = target->send();
    } else {
        transfer.read.clear();
    }
    ++transfers_;
    if (listener_) listener_(transfer);
}

} // namespace chip
