/*
 * Turns a list of I2C command words into transfers on a wire, and works out how long such a list
 * occupies the bus. A start word opens a transfer, later words add bytes to write or room for
 * bytes to read, and a stop, another start or the end of the list carries it out.
 */
#include "chip/devices/hub/buses.h"

#include "alwayson/kernel/i2c_registers.h"

#include <utility>

namespace chip::hub {

std::optional<std::vector<std::uint8_t>> run_i2c_words(SmbusWire& wire,
                                                       std::span<const std::uint32_t> words) {
    std::vector<std::uint8_t> received;
    SmbusWire::Transfer transfer;
    bool is_open = false;
    const auto carry = [&] {
        if (!std::exchange(is_open, false)) return true;
        wire.carry(transfer);
        received.insert(received.end(), transfer.read.begin(), transfer.read.end());
        return transfer.acknowledged;
    };

    for (const std::uint32_t word : words) {
        const auto byte = static_cast<std::uint8_t>(word);
        if (word & i2c_word::start) {
            // A write followed by a start for reading at the same address stays one transfer.
            // Start 0x90, byte 0x00, start 0x91, read 2, stop becomes a single transfer to 0x48
            // that writes one byte and reads two.
            const bool turns_round = is_open && transfer.address == byte >> 1 &&
                                     transfer.read.empty() && (byte & i2c_word::for_reading);
            if (!turns_round && !carry()) return std::nullopt;
            if (!turns_round) transfer = {.address = static_cast<std::uint8_t>(byte >> 1)};
            is_open = true;
        } else if (!is_open) {
            return std::nullopt; // nobody has been addressed
        } else if (word & i2c_word::read) {
            transfer.read.resize(transfer.read.size() + byte);
        } else {
            transfer.written.push_back(byte);
        }
        if ((word & i2c_word::stop) && !carry()) return std::nullopt;
    }
    return carry() ? std::optional(received) : std::nullopt;
}

std::uint64_t i2c_ticks(std::span<const std::uint32_t> words) {
    // Nine bits for each byte, with its acknowledge, at 60 ticks a bit. The example above has five
    // bytes and takes 2700 ticks.
    constexpr std::uint64_t ticks_per_byte = 9 * 60;
    std::uint64_t bytes = 0;
    for (const std::uint32_t word : words)
        bytes += word & i2c_word::read ? word & i2c_word::byte : 1;
    return bytes * ticks_per_byte;
}

} // namespace chip::hub
