#pragma once
// How fast the stabiliser brings its lens to the middle, measured on request: in fifteen samples.

#include <array>
#include <cstdint>

class SettlingMeasurement {
  public:
    /// What one run gives: samples until the lens stays near the middle, the way it had to go, and
    /// what was left of it. Of each, the larger of both axes counts.
    enum Quantity : unsigned { time, step, error, quantities };
    struct Statistics {
        std::uint32_t last[quantities], max[quantities];
        float mean[quantities];
    };

    void Start(int stepX, int stepY);
    bool IsRunning() const { return isRunning_; }
    /// With the lens's place in each sample.
    void Add(int x, int y);
    Statistics Result() const;

  private:
    static constexpr std::uint32_t length = 15;
    static constexpr int near = 640; ///< 2.5 µm
    struct Axis {
        std::uint32_t last[quantities] = {length, 0, 0};
        std::uint32_t sum[quantities] = {}, max[quantities] = {};
        int arrived = -1; ///< in which sample
    };
    std::array<Axis, 2> axes_;
    std::uint32_t samples_ = 0, runs_ = 0;
    bool isRunning_ = false;
};
