#pragma once
// An engine's focus filters, run with their real taps over a short strip of pixels. Of the two
// recursive filters only the three forward taps act, and all sums are plain ones.

#include "chip/devices/statistics/colour_path.h"

namespace chip::statistics {

/// What one quad adds to the sums of focus, on average; or the sums themselves.
struct FocusSums {
    /// In the order of a window's results.
    enum Filter { raw = 0, bayer = 4, camera = 6, iir = 8, band_pass = 10, filters = 12 };
    // Where each row starts in `values`.
    static constexpr std::size_t edges = filters, valid = edges + 4, levels = valid + 7,
                                 squares = levels + 6, count = squares + 6;

    std::array<double, count> values = {};

    void add(const FocusSums& it, double weight) {
        for (std::size_t i = 0; i < count; ++i)
            values[i] += it.values[i] * weight;
    }
    std::uint64_t operator[](std::size_t index) const {
        return static_cast<std::uint64_t>(values[index] + 0.5);
    }
};

class FocusFilters {
  public:
    FocusFilters(Settings settings, ColourPath& path);

    /// Around a place. The path's footprint must be one pixel.
    FocusSums at(std::int32_t x, std::int32_t y);

  private:
    static constexpr std::int32_t run = 8, furthest = 7;
    /// The four colours, then the two kinds of luma.
    static constexpr std::size_t planes = 6;

    struct Tap {
        std::int32_t x, y, weight;
    };
    struct Filter {
        std::size_t plane = 0;
        std::vector<Tap> taps = {}; ///< none: it is off
        std::uint32_t threshold = 0;
        bool squares = false;
    };
    void describe(Settings settings, std::size_t index, std::size_t plane, bool on, bool squares,
                  isp::Field<> threshold, const std::vector<Tap>& taps);

    ColourPath& path_;
    std::array<Filter, FocusSums::filters> filters_;
    std::int32_t reach_ = 0; ///< of the widest filter
    std::array<std::int32_t, planes> clip_;
    Pixel luma_weights_;
};

} // namespace chip::statistics
