#include "camera/drivers/LensCtrlDrv/edge.h"

#include <algorithm>

namespace {

constexpr int margin = 10; ///< samples in which a movement begins

/// The difference between the three samples up to the third after `place` and the three before.
float slope(std::span<const float> samples, int place) {
    constexpr float kernel[] = {0.11873f, 0.11874f, 0.05936f, -0.05937f, -0.11873f, -0.11873f};
    float sum = 0;
    for (int k = 0; k < 6; ++k) {
        const int at = place + 3 - k;
        if (at >= 0 && at < static_cast<int>(samples.size())) sum += kernel[k] * samples[at];
    }
    return sum;
}

} // namespace

int lens::edge_of(std::span<const float> samples, float scale) {
    const int end = static_cast<int>(samples.size()) - 3;
    float highest = -2049, lowest = 2049;
    for (int i = margin; i < end; ++i) {
        const float value = slope(samples, i) / scale;
        highest = std::max(highest, value);
        lowest = std::min(lowest, value);
    }
    const float threshold = (highest + lowest) / 4;
    for (int i = margin; i < end; ++i) {
        const float value = slope(samples, i) / scale;
        if (threshold >= 0 ? value <= threshold : value >= threshold) return margin + i;
    }
    return margin;
}
