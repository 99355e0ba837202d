#pragma once
// A Butterworth low-pass of the second order, with its cut-off at a sixteenth of the sample rate.

#include "arch/saturate.h"

#include <cstdint>

class LowPassFilter {
  public:
    void reset() { *this = {}; }
    bool hasSettled() const { return samples_ > settling_samples; }

    /// In 16.16.
    std::int32_t step(std::int32_t input) {
        if (!hasSettled()) ++samples_;
        const float x = static_cast<float>(input) / one;
        const float y = x * b[0] + x_[0] * b[1] + x_[1] * b[2] - y_[0] * a[0] - y_[1] * a[1];
        x_[1] = x_[0];
        x_[0] = x;
        y_[1] = y_[0];
        y_[0] = y;
        return arch::saturate<std::int32_t>(y * one);
    }

  private:
    static constexpr float one = 65536;
    static constexpr float b[] = {0.029954582f, 0.059909165f, 0.029954582f};
    static constexpr float a[] = {-1.454243541f, 0.57406193f};
    static constexpr std::uint32_t settling_samples = 8;

    float x_[2] = {}, y_[2] = {}; ///< earlier inputs and outputs, the newest first
    std::uint32_t samples_ = 0;
};
