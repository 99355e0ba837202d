#pragma once

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace camera::test {

/// A property's number from the groups that have some, but for those that stage faults, halt for a
/// debugger or take seconds to print registers. `below(limit)` throws the dice.
std::uint32_t any_property(const auto& below) {
    constexpr std::uint32_t groups[] = {0x00, 0x01, 0x02, 0x03, 0x04, 0x05, 0x05, 0x07, 0x08,
                                        0x09, 0x0A, 0x0C, 0x0D, 0x0E, 0x0F, 0x10, 0x11, 0x13,
                                        0x14, 0x16, 0x18, 0x19, 0x1A, 0x1B, 0x20, 0x21, 0x30,
                                        0x31, 0x40, 0x50, 0x52, 0x60, 0x62, 0x63, 0x67};
    constexpr std::uint32_t spared[] = {0x501,  0x50C,  0x2002, 0x2006,
                                        0x2007, 0x2102, 0x2106, 0x2107};
    for (;;) {
        const std::uint32_t id =
            groups[below(std::uint32_t{std::size(groups)})] << 8 | below(below(2) ? 0x28u : 0x100u);
        if (std::ranges::count(spared, id) == 0) return id;
    }
}

} // namespace camera::test
