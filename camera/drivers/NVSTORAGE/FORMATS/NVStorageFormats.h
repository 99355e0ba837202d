#pragma once
// The layout of an older module's EEPROM: up to four copies of one bank of sections.

#include <cstdint>

inline constexpr std::uint32_t NVM_FORMAT_BLANK = 0, NVM_FORMAT_NEWEST = 4, NVM_FORMAT_OTHER = 255;
inline constexpr std::uint32_t NVM_BANK_SIZE = 1024, NVM_BANKS = 4;

/// From an image's first byte. Without a length only a blank image is told from the others.
constexpr std::uint32_t DetermineNVMFormat(const std::uint8_t* data, std::uint64_t length) {
    if (data[0] == 0 || data[0] == 0xFF) return NVM_FORMAT_BLANK;
    return length != 0 && data[0] <= NVM_FORMAT_NEWEST ? data[0] : NVM_FORMAT_OTHER;
}

struct sNVMBankLayout {
    struct Place {
        std::uint32_t offset, size;
    };
    Place serialNumber, colorCal, lscCal, displayAlsCal, dpc;
};

/// For formats 1 to 4. The last one has more room for the display, and less for defects.
constexpr sNVMBankLayout NVMBankLayout(std::uint32_t format) {
    const std::uint32_t display = format == NVM_FORMAT_NEWEST ? 128 : 32, defects = 526 + display;
    return {{0, 30}, {31, 18}, {49, 477}, {526, display}, {defects, NVM_BANK_SIZE - 1 - defects}};
}
