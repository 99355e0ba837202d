#include "alwayson/audio/keyword/MeanNormaliser.h"

#include <algorithm>

namespace nde {

bool MeanNormaliser::setup(const NormParameters& parameters, std::size_t dimension, Arena& arena) {
    parameters_ = parameters;
    return parameters.window != 0 && arena.take(ring_, parameters.window * dimension) &&
           arena.take(sum_, dimension) && arena.take(out_, dimension);
}

std::span<const float> MeanNormaliser::normalise(std::span<const float> frame) {
    const std::uint32_t window = parameters_.window;
    std::ranges::copy(frame, slot(write_));
    write_ = (write_ + 1) % window;
    for (std::size_t i = 0; i < sum_.size(); ++i)
        sum_[i] += frame[i];
    ++summed_;
    if (waiting_ < window / 2) return ++waiting_, std::span<const float>{};

    // In an even window this is the frame after the middle one, and models are trained so.
    const float* const middle = slot(write_ + window / 2);
    for (std::size_t i = 0; i < sum_.size(); ++i)
        out_[i] = middle[i] - sum_[i] / static_cast<float>(summed_);
    if (summed_ < window) return out_;

    const float* const oldest = slot(write_);
    for (std::size_t i = 0; i < sum_.size(); ++i) {
        if (parameters_.decay < 1) sum_[i] += (1.0 - parameters_.decay) * summed_ * out_[i];
        sum_[i] -= oldest[i];
    }
    --summed_;
    return out_;
}

void MeanNormaliser::reset() {
    write_ = waiting_ = summed_ = 0;
    std::ranges::fill(sum_, 0);
}

void MeanNormaliser::rebuildSum() {
    std::ranges::fill(sum_, 0);
    for (std::uint32_t age = summed_; age > 0; --age) {
        const float* const frame = slot(write_ + parameters_.window - age);
        for (std::size_t i = 0; i < sum_.size(); ++i)
            sum_[i] += frame[i];
    }
}

} // namespace nde
