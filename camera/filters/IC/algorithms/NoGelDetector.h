#pragma once
// A stabilised lens whose damping gel is lost swings at its own frequency. This finds such swings
// in the last 250 positions of the two axes.

#include <array>
#include <cstdint>

class NoGelDetector {
  public:
    static constexpr int window = 250;

    NoGelDetector() {
        for (Axis& axis : axes_)
            axis.samples.fill(1);
    }

    void Add(std::int16_t x, std::int16_t y); ///< µm
    bool Swings(std::uint32_t least) const;   ///< by more than that from the middle, µm

  private:
    struct Axis {
        std::array<std::int16_t, window> samples;
        std::int32_t sum = window;
    };
    /// From the axis's mean; sample 0 is the oldest.
    float Deviation(std::size_t axis, int sample) const;

    std::array<Axis, 2> axes_;
    int oldest_ = 0;
};
