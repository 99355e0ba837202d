#pragma once
// Two cards side by side, as two aligned cameras see them: far things have the same place in both
// pictures, and near ones lie further right in the wide camera's.

#include <algorithm>
#include <cmath>
#include <cstddef>
#include <cstdint>

struct PairedCards {
    static constexpr int wide_columns = 672, tele_columns = 640, rows = 480;
    static constexpr double pixels_at_one_metre = 13.05;

    int left = 500, right = 2000; ///< millimetres away
    double low = 0, large = 0;    ///< the tele camera's picture is so much lower, and larger

    /// Ten bits a pixel, without gaps.
    void draw(bool wide, void* picture, std::size_t stride) const {
        constexpr int bits = 10;
        for (int y = 0; y < rows; ++y) {
            const int columns = wide ? wide_columns : tele_columns;
            auto* const row =
                static_cast<std::uint8_t*>(picture) + static_cast<std::size_t>(y) * stride;
            std::fill_n(row, columns * bits / 8, std::uint8_t{0});
            const double from = wide ? y : y - low - large * (y - rows / 2);
            for (int x = 0; x < columns; ++x) {
                const auto pixel = static_cast<unsigned>(seen(wide, x, from)) << x * bits % 8;
                row[x * bits / 8] |= static_cast<std::uint8_t>(pixel);
                row[x * bits / 8 + 1] |= static_cast<std::uint8_t>(pixel >> 8);
            }
        }
    }

  private:
    static double grain(int x, int y) {
        std::uint32_t hash =
            static_cast<std::uint32_t>(x) * 0x9E3779B1 ^ static_cast<std::uint32_t>(y) * 0x85EBCA77;
        hash = (hash ^ hash >> 15) * 0x2C1B3C6D;
        return hash >> 24;
    }
    static double surface(double x, double y) {
        constexpr double size = 2.5; // pixels
        const double column = std::floor(x / size), row = std::floor(y / size);
        const double along = x / size - column, down = y / size - row;
        const auto line = [&](int below) {
            const int i = static_cast<int>(column), j = static_cast<int>(row) + below;
            return std::lerp(grain(i, j), grain(i + 1, j), along);
        };
        return 200 + 2 * std::lerp(line(0), line(1), down);
    }
    double seen(bool wide, double x, double y) const {
        constexpr double middle = tele_columns / 2, another_part = 5000;
        const double near = wide ? 1000 * pixels_at_one_metre / left : 0;
        const double far = wide ? 1000 * pixels_at_one_metre / right : 0;
        return x < middle + near ? surface(x - near, y) : surface(x - far + another_part, y);
    }
};
