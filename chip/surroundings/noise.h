#pragma once
// The errors of a sensor: the same for a seed in every run and on both processors.

#include "chip/surroundings/geometry.h"

#include <cstdint>

namespace chip {

class Noise {
  public:
    explicit Noise(std::uint64_t seed) : state_(seed) {}

    /// Close to a normal distribution, but never beyond 3.5 deviations.
    double value(double deviation) {
        const std::uint64_t bits = next();
        double sum = 0;
        for (unsigned shift = 0; shift < 64; shift += 16)
            sum += static_cast<double>(bits >> shift & 0xffff) / 0xffff - 0.5;
        return sum * std::sqrt(3.0) * deviation;
    }
    /// Evenly distributed.
    double between(double least, double most) {
        return least + (most - least) * static_cast<double>(next() >> 11) * 0x1p-53;
    }
    Vector3 vector(double deviation) {
        return {value(deviation), value(deviation), value(deviation)};
    }

  private:
    /// SplitMix64.
    std::uint64_t next() {
        std::uint64_t z = state_ += 0x9e3779b97f4a7c15;
        z = (z ^ z >> 30) * 0xbf58476d1ce4e5b9;
        z = (z ^ z >> 27) * 0x94d049bb133111eb;
        return z ^ z >> 31;
    }

    std::uint64_t state_;
};

} // namespace chip
