#pragma once
// From values on one rectangular grid to those on another, bilinearly. Beyond its ends the source
// goes on straight.

#include "arch/saturate.h"
#include "camera/records/pipeline/shading_grid.h"

#include <algorithm>
#include <span>

namespace lsc {

/// Positions along one direction of a grid.
struct Axis {
    std::uint32_t first = 0, step = 0;
    std::size_t count = 0;

    constexpr std::uint32_t operator[](std::size_t i) const {
        return first + std::uint32_t(i) * step;
    }
    constexpr std::size_t size() const { return count; }
    bool operator==(const Axis&) const = default;
};

class Resampler {
  public:
    /// A source has at least two positions, which rise.
    void Prepare(const auto& sourceX, const auto& sourceY, Axis x, Axis y) {
        width_ = sourceX.size();
        columns_ = Place(sourceX, x, x_);
        rows_ = Place(sourceY, y, y_);
    }

    /// `value_at` takes an index into the source, row after row. Integers are rounded at each step.
    template <typename Value>
    void Run(auto value_at, Value* out) const {
        const auto between = [](float a, float b, float weight) {
            const float value = a + weight * (b - a);
            if constexpr (std::is_integral_v<Value>)
                return arch::saturate<Value>(value + 0.5f);
            else
                return value;
        };
        for (const Tap& y : std::span(y_, rows_))
            for (const Tap& x : std::span(x_, columns_)) {
                const auto along = [&](std::size_t i) {
                    return between(value_at(i), value_at(i + 1), x.weight);
                };
                const std::size_t corner = y.lower * width_ + x.lower;
                *out++ = between(along(corner), along(corner + width_), y.weight);
            }
    }

  private:
    struct Tap {
        std::uint32_t lower;
        float weight; ///< of the next
    };

    static std::size_t Place(const auto& source, Axis wanted, Tap* taps) {
        std::uint32_t lower = 0;
        for (std::size_t i = 0; i < wanted.count; ++i) {
            while (lower + 2 < source.size() && source[lower + 1] <= wanted[i])
                ++lower;
            const auto from = float(source[lower]);
            taps[i] = {lower, (float(wanted[i]) - from) / (float(source[lower + 1]) - from)};
        }
        return wanted.count;
    }

    Tap x_[LENS_SHADING_MAX_GRID_POINTS_X] = {}, y_[LENS_SHADING_MAX_GRID_POINTS_Y] = {};
    std::size_t width_ = 0, columns_ = 0, rows_ = 0;
};

} // namespace lsc
