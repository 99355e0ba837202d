#pragma once
// What measuring a lens on the finished device brings. Hosts keep these records, and may hand them
// back. Names that end in Q8 or Q16 have so many fraction bits, as have places and heights (8);
// lengths are µm, temperatures °C.

#include <cstddef>
#include <cstdint>

/// Bits of every record's `flags`. The third and fourth say which result is far from the factory's.
enum : std::uint32_t {
    LC_CAL_SHIFT_A = 1 << 2,
    LC_CAL_SHIFT_B = 1 << 3,
    LC_CAL_TEMPERATURE = 1 << 4,
    LC_CAL_MOTION = 1 << 7, ///< the device was moved; nothing else is filled
    LC_CAL_SENSORS = 1 << 8 ///< the focus's two sensors disagree
};

/// The focus's lower stop, and a fit of how far gravity draws the lens over all runs so far.
struct sLCApsFieldCalibration {
    std::uint16_t recordVersion;
    std::int16_t apsEastRaw, apsWestRaw, endStopDac; ///< at the stop
    std::int16_t sensorTempQ8;
    std::uint16_t reserved10;
    std::int32_t oisPosX, oisPosY;
    std::int32_t reserved20;
    std::int32_t endStopPosUncorrected, endStopPosFactory, endStopPosNew;
    std::int32_t reserved36;
    char moduleSerial[18];
    std::uint8_t reserved58[2];
    std::uint32_t flags; ///< A: the sensors' codes; B: the height
    std::int32_t gravityZQ16;
    float fitMatrix[4], fitVector[2]; ///< means of the normal equations
    std::int32_t fitCount;
    float sagEstimateQ8, neutralEstimateQ8, neutralShiftQ8;
    std::int32_t endStopPosStored;
    float apsCrossHalf, sagShiftQ8;
};
static_assert(sizeof(sLCApsFieldCalibration) == 120);
static_assert(offsetof(sLCApsFieldCalibration, flags) == 60);

/// The focus's resonance and sensitivity.
struct sLCAfIdentCalibration {
    std::uint16_t gelModel;
    std::uint16_t reserved2;
    float resFreqQ8, resQQ8, sensitivityRatioQ8;
    float resFreqShiftQ8, resQShiftQ8;
    float gelParams[4]; ///< 9999 each: there is no fit
    char moduleSerial[18];
    std::uint8_t reserved58[2];
    std::uint32_t flags; ///< A: the quality; B: the frequency
};
static_assert(sizeof(sLCAfIdentCalibration) == 64);

/// The stabiliser's.
struct sLCGldIdentCalibration {
    std::uint16_t recordVersion;
    std::uint16_t reserved2;
    float resFreqXQ8, resQXQ8, trackingGainXQ8;
    float resFreqYQ8, resQYQ8, trackingGainYQ8;
    float resFreqShiftXQ8, resQShiftXQ8, resFreqShiftYQ8, resQShiftYQ8;
    char moduleSerial[18];
    std::uint8_t reserved62[2];
    std::uint32_t flags; ///< A: a quality; B: a frequency
};
static_assert(sizeof(sLCGldIdentCalibration) == 68);

/// What the focus's sensors see of the stabiliser, by x, x², y, xy and y², at two heights.
struct sLCApsGldIntrCalibration {
    std::uint16_t recordVersion;
    std::uint16_t reserved2;
    float interCoefN[5], interCoefM[5];
    float heightPass1Q8, heightPass2Q8;
    float spreadPass1Q8, spreadPass2Q8;
    char moduleSerial[18];
    std::uint8_t reserved78[2];
    std::uint32_t flags; ///< A: the second pass's spread; B: the first's
};
static_assert(sizeof(sLCApsGldIntrCalibration) == 84);

/// The stabiliser's four stops.
struct sLCGldEndStopCalibration {
    std::uint16_t recordVersion;
    std::uint16_t reserved2;
    std::int32_t endStopPX, endStopNX, endStopPY, endStopNY;
    std::int32_t endStopShiftPX, endStopShiftNX, endStopShiftPY, endStopShiftNY;
    char moduleSerial[18];
    std::uint8_t reserved54[2];
    std::uint32_t flags; ///< B: a stop
};
static_assert(sizeof(sLCGldEndStopCalibration) == 60);
