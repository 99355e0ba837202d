#pragma once

#include "chip/devices/scene/optics.h"

namespace chip {

/// Its height over the image sensor makes a distance sharp, by the thin-lens equation.
class ThinLens : public Lens {
  public:
    /// Micrometres above the place that is sharp at infinity.
    virtual double height(std::uint64_t time) const = 0;
    virtual double focal_millimetres() const = 0;

    double dioptres(std::uint64_t from, std::uint64_t until) const final {
        constexpr unsigned samples = 16;
        double mean = 0;
        for (unsigned i = 0; i < samples; ++i)
            mean += height(from + (until - from) * (2 * i + 1) / (2 * samples)) / samples;
        // 1 / f = 1 / object + 1 / image.
        return 1000 * (1 / focal_millimetres() - 1 / (focal_millimetres() + mean / 1000));
    }
};

} // namespace chip
