#pragma once
// How a stabiliser's two Hall sensors are mounted relative to its coils, found from their measured
// angles, and the lens's stops from the sensors' readings there.

#include "camera/drivers/NVMParser/blocks/stabiliser.h"

namespace nvm::galdrin {

struct AlignmentDetectParams {
    float angleH0, angleH1, angleB1, angleB2; ///< degrees
    Pair couplingDirect;                      ///< of H0 with B1, and of H1 with B2
    Pair couplingCrossed;                     ///< of H1 with B1, and of H0 with B2
};

using QuadParams = std::array<float, OIS_STOPS>;

struct StopRule {
    std::uint8_t iterations; ///< of the quadratic correction
    bool limitCorrection;
    int minStop = nearest_stop;
};

struct HallAlignment {
    bool swapHx;               ///< H1 measures X, H0 measures Y
    std::array<int, 2> signHx; ///< by axis
    Pair couplingHx;

    /// Values by sensor in the order of the axes, with or without the axes' signs.
    template <typename Value>
    constexpr std::array<Value, 2> CheckHxSignFlip(Value h0, Value h1, bool applySign) const {
        std::array<Value, 2> by_axis = {swapHx ? h1 : h0, swapHx ? h0 : h1};
        for (unsigned axis = 0; axis < 2 && applySign; ++axis)
            if (signHx[axis] < 0) by_axis[axis] = -by_axis[axis];
        return by_axis;
    }

    /// In 1/256 µm. `drive` is by coil, `hall` by sensor.
    std::array<std::int32_t, OIS_STOPS> ComputeHardStop(const sOisCalData& cal, StopRule rule,
                                                        Pair centre, const QuadParams (&drive)[2],
                                                        const QuadParams (&hall)[2]) const;
};

HallAlignment DetectHxBxAlignment(const AlignmentDetectParams& params);

} // namespace nvm::galdrin
