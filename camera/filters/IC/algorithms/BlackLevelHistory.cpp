#include "camera/filters/IC/algorithms/BlackLevelHistory.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>

void BlackLevelHistory::WindowSet(std::uint32_t frames) {
    const std::uint32_t window = std::clamp(frames, 1u, longestWindow);
    if (window != blcWindow) count_ = index_ = 0; // the ring would hold frames of unknown age
    blcWindow = window;
}

void BlackLevelHistory::Add(const Levels& levels, std::uint32_t analogGain) {
    const auto [low, high] = std::minmax(analogGain, lastAnalogGain_);
    if (2 * high > 3 * low) count_ = index_ = 0;
    lastAnalogGain_ = analogGain;
    blcHistory[index_] = levels;
    index_ = (index_ + 1) % blcWindow;
    count_ = std::min(count_ + 1, blcWindow);
}

BlackLevelHistory::Levels BlackLevelHistory::Average(int bits) const {
    Levels result = {};
    if (count_ == 0) return result;
    const float scale = std::ldexp(1.0f, referenceBits - bits);
    for (std::size_t value = 0; value < result.size(); ++value) {
        std::int64_t sum = 0;
        for (std::uint32_t frame = 0; frame < count_; ++frame)
            sum += blcHistory[frame][value];
        const auto average = static_cast<float>(sum * 256 / count_);
        result[value] =
            arch::saturate<std::int32_t>(scale * average / 256 + std::copysign(0.5f, average));
    }
    return result;
}

BlackLevelHistory::Levels BlackLevelHistory::Scaled(const Levels& levels, int bits) {
    Levels result = levels;
    for (std::int32_t& level : result)
        level = bits <= referenceBits ? level << (referenceBits - bits)
                                      : level >> (bits - referenceBits);
    return result;
}
