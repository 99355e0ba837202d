#pragma once
// A driver chip for a cool and a warm LED, as formulas and tables.

#include <algorithm>
#include <cstdint>
#include <span>

namespace led {

/// Codes, currents or luminances.
struct Both {
    unsigned cool = 0, warm = 0;

    constexpr unsigned sum() const { return cool + warm; }
    constexpr Both each(auto change) const { return {change(cool), change(warm)}; }
    /// Two codes as the callers know them.
    constexpr std::uint16_t pair() const { return static_cast<std::uint16_t>(cool << 8 | warm); }
    bool operator==(const Both&) const = default;
};

/// From a code to the current of one output, and back.
struct Scale {
    unsigned slope, offset; ///< µA
    unsigned mask;          ///< the highest code

    constexpr Both codes(unsigned pair) const { return {pair >> 8 & mask, pair & mask}; }
    constexpr unsigned current(unsigned code) const { return (slope * code + offset + 500) / 1000; }
    constexpr Both currents(unsigned pair) const {
        return codes(pair).each([&](unsigned code) { return current(code); });
    }
    /// The highest code that gives no more, and the one that comes nearest.
    constexpr unsigned below(double milliamperes) const { return code(milliamperes, 0); }
    constexpr unsigned nearest(double milliamperes) const { return code(milliamperes, 0.5); }
    constexpr Both nearest(Both currents) const {
        return currents.each([&](unsigned current) { return nearest(current); });
    }

  private:
    constexpr unsigned code(double milliamperes, double rounding) const {
        const double steps = std::max(milliamperes * 1000 - offset, 0.0) / slope;
        return static_cast<unsigned>(std::min<double>(steps + rounding, mask));
    }
};

enum Mode : unsigned { flash, torch };

// The host may send tables of these rows.

struct ColourRow {
    std::uint16_t cct; ///< K; rising by a constant step
    struct {
        std::uint16_t colour[2];
        std::uint16_t pair; ///< 0: this colour can't be had
    } mix[2];               ///< by mode
};
static_assert(sizeof(ColourRow) == 14);

/// In thousandths of the nominal flash current, and of the luminance that it gives.
struct LumaRow {
    std::uint16_t current, cool, warm;
};

struct Chip {
    Scale scale[2]; ///< by mode
    std::span<const ColourRow> colours;
    std::span<const LumaRow> luminances;
    std::uint16_t luminanceRatio; ///< of the warm LED to the cool one, in thousandths
};

extern const Chip lm3566, lm3567;

} // namespace led
