#include "camera/filters/IC/algorithms/NoGelDetector.h"

#include <algorithm>
#include <cmath>

void NoGelDetector::Add(std::int16_t x, std::int16_t y) {
    const std::int16_t values[] = {x, y};
    for (std::size_t i = 0; i < axes_.size(); ++i) {
        axes_[i].sum += values[i] - axes_[i].samples[oldest_];
        axes_[i].samples[oldest_] = values[i];
    }
    oldest_ = (oldest_ + 1) % window;
}

float NoGelDetector::Deviation(std::size_t axis, int sample) const {
    const Axis& it = axes_[axis];
    return it.samples[(oldest_ + sample) % window] - static_cast<float>(it.sum) / window;
}

bool NoGelDetector::Swings(std::uint32_t least) const {
    const auto strong = static_cast<float>(least);
    constexpr int shortest = 3;           // samples of half a swing
    constexpr int fewest = 23, most = 54; // half swings in the window, at the lens's own frequency
    int last[2] = {}, swings[2] = {};
    for (int i = 1; i < window; ++i) {
        int skip = 0;
        for (std::size_t axis = 0; axis < 2; ++axis) {
            if (Deviation(axis, i - 1) * Deviation(axis, i) >= 0) continue;
            const int middle = last[axis] + (i - last[axis]) / 2;
            swings[axis] += std::abs(Deviation(axis, middle)) > strong;
            last[axis] = i;
            skip = last[1 - axis] + shortest - i;
        }
        i += std::max(skip, 0);
        if (swings[0] < 5 && swings[1] < 5 && i > window / 2) return false;
    }
    return std::ranges::any_of(swings, [](int count) { return count >= fewest && count <= most; });
}
