#pragma once
// The parts of a white-balance result that concern another camera.

#include <cstddef>
#include <cstdint>

/// The colours of a slave camera, derived from its master's. The host gets them in this form.
struct sSlaveCameraColors {
    std::uint16_t ccGain[2];  ///< the module's calibration of red and blue; 14 fraction bits
    std::uint32_t cct;        ///< kelvin
    std::uint32_t awbGain[3]; ///< red, green, blue; 12 fraction bits, as have the next two
    std::uint32_t combo[3];   ///< with the calibration
    std::int32_t ccm[9];
};
static_assert(sizeof(sSlaveCameraColors) == 68);

struct sSlaveCameraAWBParam {
    sSlaveCameraColors colors;
    std::uint8_t valid;
    std::uint64_t channel;
    float rgLogRatio, bgLogRatio; ///< the white point, in the bins of the slave's chroma plane
    float daylightScore;
};
static_assert(sizeof(sSlaveCameraAWBParam) == 96);

/// A white point that a frame brings along, from which its camera can go on without converging.
struct sCarriedWB {
    std::uint8_t isDefault;
    std::uint8_t isBypassConv;   ///< white balance is to take the point over
    std::uint8_t isMatchedSlave; ///< the frame's gains are matched to the master camera's
    std::uint8_t bForTele;
    float x, y; ///< bins
    float daylightScore;
};
static_assert(sizeof(sCarriedWB) == 16);
