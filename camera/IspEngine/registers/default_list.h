#pragma once
// The lists of {offset, value} with which a driver brings its block back to its reset values,
// computed from the block's description:
//
//   constexpr auto defaults = isp::default_list<842>([](auto& list) {
//       list.registers(isp::bayer::section, {0x38004, 0x386C0});
//       list.table(isp::bayer::section, 56);
//   });
//   image->LoadRegisterSettings(defaults.data(), sizeof(defaults));

#include "camera/IspEngine/registers/map.h"

#include <cstdlib>

namespace isp {

/// Of several rows for one register the last holds.
constexpr std::uint32_t reset_value(const Section& section, std::uint32_t offset) {
    std::uint32_t value = 0;
    for (const Reset& row : section.resets) {
        const std::uint32_t distance = offset - section.base - row.offset;
        if (distance % row.stride == 0 && distance / row.stride < row.count) value = row.value;
    }
    return value;
}

template <std::size_t size>
struct DefaultList {
    constexpr void add(std::uint32_t offset, std::uint32_t value) {
        pairs[count++] = {offset, value};
    }

    /// The section's registers in the range, without its tables' ports.
    constexpr void registers(const Section& section, Range range) {
        for (std::uint32_t offset = range.first; offset <= range.last; offset += 4) {
            const auto has = [&](const Piece& piece) { return piece.range.contains(offset); };
            const auto is_port = [&](const Table& it) {
                return offset - section.base - it.port <= port::data;
            };
            if (std::ranges::any_of(section.pieces, has) &&
                std::ranges::none_of(section.tables, is_port))
                add(offset, reset_value(section, offset));
        }
    }

    /// For each component a word for the port, then the entries.
    constexpr void table(const Section& section, int id) {
        const Table& it = *std::ranges::find(section.tables, id, &Table::id);
        for (std::uint32_t component = 0; component < it.components; ++component) {
            add(section.base + it.port, port::start(component, it.components));
            for (std::uint32_t index = 0; index < it.entries; ++index)
                add(section.base + it.port + port::data, it.initial(component, index));
        }
    }

    /// A word for the port, then entries of the first component until the list is so long.
    constexpr void table_until(const Section& section, int id, std::size_t length) {
        const Table& it = *std::ranges::find(section.tables, id, &Table::id);
        add(section.base + it.port, port::start(0, it.components));
        for (std::uint32_t index = 0; count < length; ++index)
            add(section.base + it.port + port::data, it.initial(0, index));
    }

    std::array<_sRegActionPair, size> pairs = {};
    std::size_t count = 0;
};

/// Doesn't compile unless `fill` adds exactly so many pairs.
template <std::size_t size>
consteval std::array<_sRegActionPair, size> default_list(auto fill) {
    DefaultList<size> list;
    fill(list);
    if (list.count != size) std::abort();
    return list.pairs;
}

} // namespace isp
