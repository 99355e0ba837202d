#pragma once

#include <cstdint>

// The quantiser's step sizes. Six QPs double the step, and the bits of a frame are taken to be
// inversely proportional to it. Steps of a deeper picture start below QP 0: its QPs are offset.
class QScale {
  public:
    static constexpr int32_t highestOffset = 12; // 10 bits of depth

    explicit QScale(int32_t qpOffset) : first(highestOffset - qpOffset) {}

    float OfQp(int32_t qp) const;
    int32_t ToQp(double step) const; // the QP with the nearest step

  private:
    int32_t first; // the table's entry for QP 0
};

// complexity ^ 0.75 for complexities from 1 on: how much the bits of a frame follow its complexity.
float ComplexityPower(float complexity);

inline constexpr float calmComplexity = 5; // bits don't follow the complexity below it
