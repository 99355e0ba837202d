#pragma once
// What a lens's actuator and those who steer it tell each other.

#include <cstdint>

/// How the lens is steered where its position can be measured.
enum eLCAbsolutePositionSystemMode : std::uint32_t {
    LC_APS_MODE_CLOSED_LOOP = 1,
    LC_APS_MODE_GCOL = 6, ///< open loop, with its gain corrected
    LC_APS_MODE_TOT = 10
};

/// How the lens lands softly at one end of its travel. Limits and steps are logical positions.
struct CAutoFocusSoftwareSlewRateConfigGet {
    std::uint16_t vcmSoftLandingLimit; ///< where it begins
    std::uint16_t vcmStepSize;
    std::uint32_t vcmStepDelay; ///< µs
    std::uint16_t slrLandingLimit;
    std::uint16_t slrStepSize;
    std::uint32_t slrStepDelay; ///< µs
    std::uint8_t stepControl;
    std::uint16_t rate;
    std::uint16_t maxStep;
    std::uint32_t buffer;
};

struct CAutoFocusDeviceInfoGet {
    std::int16_t rawDrive; ///< the code that the coil has now
};
static_assert(sizeof(CAutoFocusDeviceInfoGet) == 2);

/// How the stabiliser's position disturbs the measurement of the focus position.
struct sApsGaldrinCalData {
    std::int16_t coefficient[8];
};
static_assert(sizeof(sApsGaldrinCalData) == 16);
