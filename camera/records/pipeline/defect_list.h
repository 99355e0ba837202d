#pragma once
// The ISP's lists of defective pixels, row by row. A word has 13 bits of column and 11 of row. Rows
// behind the separator count from 2048 on.

#include <cstdint>
#include <span>

namespace defect_list {

inline constexpr std::uint32_t separator = 0xFFFFFF, column_bits = 13, rows_in_part = 2048;

constexpr std::uint32_t word(std::uint32_t column, std::uint32_t row) {
    return row % rows_in_part << column_bits | column;
}

/// Calls `visit(column, row)`, which may write to words that have been visited.
constexpr void for_each(std::span<const std::uint32_t> list, auto visit) {
    std::uint32_t first_row = 0;
    for (const std::uint32_t it : list) {
        const std::uint32_t place = it & separator;
        if (place == separator)
            first_row = rows_in_part;
        else
            visit(place % (1 << column_bits), (place >> column_bits) + first_row);
    }
}

} // namespace defect_list
