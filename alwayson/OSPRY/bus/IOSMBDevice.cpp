#include "alwayson/OSPRY/bus/bus_operation.h"
#include "alwayson/kernel/i2c_registers.h"
#include "alwayson/kernel/log.h"

void IOSMBDevice::encodeValue(std::uint32_t value, std::size_t width, CommandWriter& out) const {
    for (std::size_t i = 0; i < width; ++i)
        out.put(value >> 8 * (bigEndian ? width - 1 - i : i) & i2c_word::byte);
}

void IOSMBDevice::buildCommands(BusOperations operations, CommandWriter& out) const {
    const std::uint32_t start = ((address & 0x7fu) << 1) | i2c_word::start;
    bool is_reading = false, ends_raw = false;
    for (const BusOperation& operation : operations) {
        switch (operation.type) {
        case BusOperation::read:
            if (operation.length != 0 && !is_reading) out.put(start | i2c_word::for_reading);
            // A word holds at most 255; the next one goes on where it ends.
            for (std::uint32_t left = operation.length; left != 0; is_reading = true) {
                const std::uint32_t taken = std::min(left, i2c_word::byte);
                out.put(taken | i2c_word::read);
                left -= taken;
            }
            break;
        case BusOperation::write:
            for (OSPRYBytes rest = operation.bytes(); !rest.empty();) {
                const std::size_t width = std::min<std::size_t>(dataWidth, rest.size());
                std::uint32_t value = 0;
                std::memcpy(&value, rest.data(), width);
                encodeValue(value, width, out);
                rest = rest.subspan(width);
            }
            is_reading = false;
            break;
        case BusOperation::address_to_read:
        case BusOperation::address_to_write:
            out.markLast(i2c_word::stop);
            out.put(start);
            encodeValue(registerOf(operation), registerWidth, out);
            is_reading = false;
            break;
        case BusOperation::i2c_word:
            out.put(operation.value());
            break;
        case BusOperation::nothing:
        case BusOperation::reserved:
            continue;
        default:
            OSPRY_abort("IOSMBDevice", 243, operation.type);
        }
        ends_raw = operation.type == BusOperation::i2c_word;
    }
    if (!ends_raw) out.markLast(i2c_word::stop);
}

void IOSMBDevice::dumpCommands(std::span<const std::uint32_t> words) {
    constexpr std::uint32_t level = OSPRY_level::information;
    OSPRY_log(level, "IOSMBDevice", 265, "+---------------------\\");
    for (const std::uint32_t word : words)
        OSPRY_log(level, "IOSMBDevice", 274, "| %08x %s%s%s | %#04x |", word,
                  word & i2c_word::read ? "R" : " ", word & i2c_word::stop ? "P" : " ",
                  word & i2c_word::start ? "S" : " ", word & i2c_word::byte);
    OSPRY_log(level, "IOSMBDevice", 276, "\\---------------------+");
}
