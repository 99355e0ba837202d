#pragma once

#include <cstdint>

/// 2 ^ (n / 6): the quantiser step doubles with every six QPs.
constexpr double sixthPower(std::uint32_t n) {
    constexpr double roots[] = {1,
                                1.122462048309373,
                                1.2599210498948732,
                                1.4142135623730951,
                                1.5874010519681994,
                                1.7817974362806785};
    return roots[n % 6] * static_cast<double>(std::uint64_t{1} << n / 6);
}

/// The quantiser's step sizes. Six QPs double the step, and the bits of a frame are taken to be
/// inversely proportional to it. Steps of a deeper picture start below QP 0: its QPs are offset.
class QScale {
  public:
    static constexpr std::int32_t highestOffset = 12; ///< 10 bits of depth

    explicit QScale(std::int32_t qpOffset) : first(highestOffset - qpOffset) {}

    float OfQp(std::int32_t qp) const;
    std::int32_t ToQp(double step) const; ///< the QP with the nearest step

  private:
    std::int32_t first; ///< the table's entry for QP 0
};

/// complexity ^ 0.75 for complexities from 1 on: how much the bits of a frame follow its
/// complexity.
float ComplexityPower(float complexity);

inline constexpr float calmComplexity = 5; // bits don't follow the complexity below it
