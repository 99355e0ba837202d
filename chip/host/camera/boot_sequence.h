#pragma once

#include "chip/devices/sensor/boot_rom.h"

namespace chip {

/// A sensor's signed lists as a host sends them: a header of eight words with their sizes from the
/// second on, then three bytes for a write.
inline std::vector<std::uint8_t> boot_sequence(std::initializer_list<WriteList> sections) {
    std::vector<std::uint8_t> file(32);
    std::size_t word = 4;
    for (const WriteList& section : sections) {
        const std::size_t size = 3 * section.size();
        for (unsigned i = 0; i < 4; ++i)
            file[word++] = static_cast<std::uint8_t>(size >> 8 * i);
        for (const auto& [address, value] : section)
            file.insert(file.end(), {static_cast<std::uint8_t>(address >> 8),
                                     static_cast<std::uint8_t>(address), value});
    }
    return file;
}

/// Stands in for a vendor's list, which would be signed for one sensor.
inline WriteList signed_list(std::uint16_t window, std::size_t count) {
    WriteList list;
    for (std::size_t i = 0; i < count; ++i)
        list.push_back({static_cast<std::uint16_t>(window + i), static_cast<std::uint8_t>(i * 7)});
    return list;
}

} // namespace chip
