#pragma once
// What follows from the factory's calibration block.

#include "alwayson/proximity/wire.h"

namespace quenti {

/// `weight` is that of the block's gain mask. The block's header has been checked.
zeph::proximity::Calibration derive_calibration(const zeph::proximity::CalibrationBlock& block,
                                                float weight);

/// The share of its counts that a channel loses while it recovers from earlier ones, by its rate.
struct SaturationCurve {
    struct Point {
        float signal = 0;       ///< as it would be without the loss
        float scaled_total = 0; ///< likewise, as a share of the highest rate
        float saturation = 0;
    };

    /// A default curve unless the calibration's values yield one.
    static SaturationCurve fit(const zeph::proximity::Calibration& calibration);
    Point lookUp(float total, float signal) const;

    std::array<float, 10> x{}, y{};
    float fittedDelay = 0; ///< nanoseconds; at level 1 only
};

} // namespace quenti
