/*
 * Carries the always-on bus's messages over a modelled SMBus wire. Both message calls become a
 * transfer with a single register byte and go through carry, which turns the acknowledgement into
 * 0 or -1.
 */
#pragma once

#include "camera/drivers/CAPACITY/AlwaysOnBus.h"
#include "chip/devices/i2c/smbus_wire.h"

namespace camera::test {

/// Stands in for the always-on processor.
struct HubBus final : AlwaysOnBus {
    using Bytes = std::vector<std::uint8_t>;

    // The destination needs room for all bytes of the transfer's read part. For a write it may be
    // null, as that part is empty then.
    int carry(chip::SmbusWire::Transfer transfer, std::uint8_t* read) {
        wire.carry(transfer);
        for (const std::uint8_t byte : transfer.read)
            *read++ = byte;
        return transfer.acknowledged ? 0 : -1;
    }
    int SendI2CReadMsgToZeph(std::uint32_t, std::uint8_t, std::uint8_t device, std::uint16_t reg,
                             std::uint8_t count, std::uint8_t* data) override {
        // Just the low byte of the register number goes out: 0x0112 becomes 0x12.
        return carry({device, {std::uint8_t(reg)}, Bytes(count)}, data);
    }
    int SendI2CWriteMsgToZeph(std::uint32_t, std::uint8_t, std::uint8_t device, std::uint16_t reg,
                              std::uint8_t, const std::uint8_t* data) override {
        return carry({device, {std::uint8_t(reg), *data}}, nullptr);
    }
    chip::SmbusWire wire;
};

} // namespace camera::test
