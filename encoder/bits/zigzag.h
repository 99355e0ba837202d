/*
 * Builds the zigzag scan of a square block at compile time, walking its diagonals of constant x +
 * y.
 */
#pragma once

#include <array>
#include <cstdint>

struct ScanPosition {
    std::uint8_t x, y;
};

/// The order in which the coefficients of a block are coded: (0,0) (1,0) (0,1) (0,2) (1,1) (2,0)
/// ...
template <std::uint32_t Size>
constexpr std::array<ScanPosition, Size * Size> zigzag() {
    std::array<ScanPosition, Size * Size> scan{};
    std::uint32_t next = 0;
    for (std::uint32_t sum = 0; sum <= 2 * (Size - 1); ++sum)
        for (std::uint32_t i = 0; i <= sum; ++i) {
            // Odd diagonals run with falling x, even ones with rising x.
            const std::uint32_t x = sum % 2 == 1 ? sum - i : i;
            const std::uint32_t y = sum - x;
            // Beyond the middle, diagonals stick out of the block; those positions are skipped.
            if (x < Size && y < Size) scan[next++] = {std::uint8_t(x), std::uint8_t(y)};
        }
    return scan;
}
