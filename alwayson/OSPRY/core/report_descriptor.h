#pragma once

#include <array>
#include <cstdint>

/// In the items of USB's HID class: a usage, and an input report of so many bytes.
constexpr std::array<std::uint8_t, 20>
OSPRY_report_descriptor(std::uint16_t page, std::uint8_t usage, std::uint8_t size) {
    const auto low = static_cast<std::uint8_t>(page), high = static_cast<std::uint8_t>(page >> 8);
    return {0x06, low,  high, 0x0a, usage, 0x00, 0xa1, 0x01, 0x15, 0x00,
            0x26, 0xff, 0x00, 0x75, 0x08,  0x95, size, 0x81, 0x02, 0xc0};
}
