#pragma once
// What the controller of one axis is told. Places have 8 fraction bits of a µm, frequencies are Hz,
// times seconds, temperatures °C.

#include <cstdint>

/// What the factory has measured of the axis.
struct sNVMUpdateParams {
    float resFreq, resQ;
    // The focus's resonance, as this axis and the other one see it.
    float apsResFreqOwn, apsResQOwn;
    float apsResFreqOther, apsResQOther;
    std::int32_t hardStopPos, hardStopNeg;
    std::uint32_t viscoOrder;      ///< terms of the gel: 0 to 2
    std::uint32_t useViscoResFreq; ///< the low byte: the gel's resonance replaces the first
    float viscoRho1, viscoTau1, viscoRho2, viscoTau2;
    float viscoResFreqHz, viscoResFreqQ; ///< measured with the gel; 0: not at all
    float viscoTemp;
};
static_assert(sizeof(sNVMUpdateParams) == 17 * 4);

/// How the drive fades when the sensors can't be believed any more.
struct sControllerSafeModeParams {
    float decay;
    std::int32_t mode;
    std::int32_t start, end; ///< where the lens was, and where it will rest
};
