#pragma once
// What the lens controller and the host exchange. Only the lens's drivers look inside.

#include "camera/records/lens/actuator.h"
#include "camera/records/lens/measurements.h"

#include <cstddef>
#include <cstdint>

enum eLCOpticalImageStabilizationMode : std::uint32_t {
    LC_OIS_MODE_DIRECT = 0, ///< the host moves the lens
    LC_OIS_MODE_STILL = 1,  ///< the picture stands still
    LC_OIS_MODE_REST = 2,   ///< at the host's place, or where gravity leaves the lens
    LC_OIS_MODE_CENTRED = 3,
    LC_OIS_MODE_OFF = 4,
    LC_OIS_MODE_VIDEO = 5, ///< the picture follows turns gently
    LC_OIS_MODE_HELD = 6,
    LC_OIS_MODE_GRAVITY = 7,  ///< where gravity leaves it, off the stops
    LC_OIS_MODE_DEGRADED = 8, ///< as for a still, by rates without their drift
    LC_OIS_MODE_VIDEO_LIMITED = 9,
    LC_OIS_MODE_TOT = 10
};
enum eLCOpticalImageStabilizationBoostMode : std::uint32_t { LC_OIS_BOOST_MODE_TOT = 2 };
enum eLCAPSClampingMode : std::uint32_t { LC_APS_CLAMPING_MODE_TOT = 3 };
enum eLCAPSOffsetCorrScheme : std::uint32_t { LC_APS_OFFSET_CORR_SCHEME_TOT = 5 };

template <std::size_t bytes>
struct sLCWords {
    std::uint32_t words[bytes / 4];
};
struct sLCPflDacGet : sLCWords<12> {};

struct sLCOisActuator {
    std::int16_t a, b;
};

// Places of the lens across its axis are µm with 8 fraction bits.
struct sLCOISPosition {
    std::int32_t x, y;
};
struct sLCOisPosition {
    std::int32_t x, y;
    std::uint16_t hall[2]; ///< codes
};
static_assert(sizeof(sLCOisPosition) == 12);
struct sLCOisEndstop {
    std::int32_t xMax, xMin, yMax, yMin;
};

/// Heights and the stabiliser's place are µm, the temperature °C, all with 8 fraction bits.
struct sLCApsPosition {
    std::int32_t position, endStopFeedback;
    std::int16_t east, west; ///< the sensors' codes
    std::uint32_t reserved[2];
    std::uint32_t status;
    std::int32_t temperature, oisX, oisY;
};
static_assert(sizeof(sLCApsPosition) == 36);

struct sLCApsDistance {
    std::int32_t objectDistance;
    std::int32_t focusPosition; ///< 16 fraction bits
};

/// How a focus finds out by how much its sensors have shifted. Durations are samples.
struct sLCApsOffsetEstCal {
    eLCAPSOffsetCorrScheme mode;
    std::uint8_t forceBackupMode, requestEndStop;
    std::uint8_t reserved[2];
    std::uint32_t timeout;
    std::int32_t offsetLimit;           ///< µm, 8 fraction bits; read back without them
    std::int32_t marginHigh, marginLow; ///< codes, from the sensors' ends
    std::uint32_t duration, firstCommand, wait;
    std::uint32_t coarseStep;
    std::uint32_t stillVariance; ///< 8 fraction bits; read back without them
};
static_assert(sizeof(sLCApsOffsetEstCal) == 44);

/// What the start of a focus has found.
struct sLCApsStartupCalStats {
    std::uint8_t reserved0[2];
    std::uint8_t done;
    std::uint8_t reserved1;
    eLCAbsolutePositionSystemMode runMode;
    std::uint8_t hardSaturation;
    std::uint8_t reserved2[3];
    float offset, sameOffset, offsetA, offsetB;   ///< µm
    float rotationVariance, accelerationVariance; ///< of the last 24 samples
    float accelerationMax, gravityRange;          ///< g
    std::uint32_t status;
    std::int32_t largestCode, largestEast, largestWest; ///< of the sensors
};
static_assert(sizeof(sLCApsStartupCalStats) == 60);
