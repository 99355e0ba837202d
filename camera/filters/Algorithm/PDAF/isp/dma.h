#pragma once
// The description that goes to the host with each block's output.

#include "camera/records/focus_pixels/geometry.h"

#include <initializer_list>
#include <span>

namespace PDAF::ISP {

/// Writes 16-bit fields one after the other. What isn't written is 0.
class HalfWords {
  public:
    explicit HalfWords(std::span<std::uint16_t> to) : to_(to) { std::ranges::fill(to, 0); }

    HalfWords& at(std::size_t place) {
        next_ = place;
        return *this;
    }
    HalfWords& put(std::initializer_list<int> values) {
        for (const int value : values)
            to_[next_++] = static_cast<std::uint16_t>(value);
        return *this;
    }
    void put(const FocusLayout& layout) {
        for (const auto& [type, grid] : layout)
            put({static_cast<int>(type), grid.startX, grid.startY, grid.countX, grid.countY,
                 grid.spacingX, grid.spacingY});
    }

  private:
    const std::span<std::uint16_t> to_;
    std::size_t next_ = 0;
};

} // namespace PDAF::ISP
