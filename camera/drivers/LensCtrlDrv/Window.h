#pragma once

#include <cstddef>

/// The newest samples of a signal. Until it is full, the rest counts as 0.
template <std::size_t N>
class Window {
  public:
    void Push(float value) { values_[next_++ % N] = value; }
    float Mean() const {
        float sum = 0;
        for (const float value : values_)
            sum += value;
        return sum / N;
    }
    float Variance() const {
        const float mean = Mean();
        float sum = 0;
        for (const float value : values_)
            sum += (value - mean) * (value - mean);
        return sum / (N - 1);
    }

  private:
    float values_[N] = {};
    std::size_t next_ = 0;
};
