#pragma once
// Where a lens is, and how its module was calibrated.

#include <cstddef>
#include <cstdint>

enum eLensMoveType : std::uint32_t {
    LENS_MOVE_STARTED = 1,
    LENS_MOVE_DONE = 2, ///< the lens rests at startPos
    LENS_MOVE_PARK = 3, ///< also each further step of a move
    LENS_MOVE_NONE = 4, ///< the target was reached without a move
};

/// An event of the focus actuator.
struct _sLenPositionZ {
    std::uint16_t startPos, targetPos;
    eLensMoveType moveType;
    std::uint64_t ispTimeStamp;
    std::uint32_t moveTimeUs;
    // The focus control's own.
    std::uint8_t valid;
    std::uint32_t afMode;
    std::uint8_t focusState;
    std::uint16_t focusStatus;
    std::uint8_t lensMoving;
    std::uint32_t focusValue;
    std::uint8_t status[2];
};
static_assert(sizeof(_sLenPositionZ) == 48 && offsetof(_sLenPositionZ, moveTimeUs) == 16);

/// A sample of the optical stabiliser. The lens service keeps what stands from `x` on.
struct _sLenPositionXY {
    std::int32_t reference[2];
    std::int32_t position[2]; ///< 8 fraction bits
    std::uint16_t hall[2], drive[2];
    std::int32_t gravityOffset[2];
    std::int32_t trackingSum[2];
    std::uint32_t trackingCount;
    std::uint8_t boost;
    std::uint16_t status, meanCoilCurrent;
    std::uint8_t reserved[6];
    float x, y; ///< µm
    float xWithoutFudge, yWithoutFudge;
    std::uint64_t ispTimeStamp;
};
static_assert(sizeof(_sLenPositionXY) == 80 && offsetof(_sLenPositionXY, x) == 56);

inline constexpr std::size_t LENS_COEFFICIENT_TOT = 5;

/// A sample of a focus, for the loops of the modules beside it.
struct sApsPositionSample {
    float current; ///< mA, of the focus coil
    std::int16_t oisDrive1, oisDrive2;
    float oisInteraction;
    std::uint64_t ispTimeStamp;
    float focalLength, focusPosition; ///< mm
};

/// The video stabiliser shows it to the host as it is.
#pragma pack(push, 4)
struct sLensCharacterizationData {
    double centerX, centerY; ///< pixels of the stabiliser's input
    std::uint32_t sensorID;
    std::uint8_t integratorInfo;
    std::uint8_t lensCoefficientsValid;
    /// From lens code to position, two lines: the code at which they meet, then offset and slope
    /// below it, then offset and slope from it on.
    float lensCoefficients[LENS_COEFFICIENT_TOT];
    float lensPositionScalingFactor; ///< pixels of that input for one of the sensor
    float gravityFactor;             ///< codes per g
    std::uint8_t frontCamera;
    std::uint8_t reserved[3];
};
#pragma pack(pop)
static_assert(sizeof(sLensCharacterizationData) == 56);
static_assert(offsetof(sLensCharacterizationData, gravityFactor) == 48);

/// An identifier of 0 fits every module.
struct sLensCharacterizationEntry {
    std::uint32_t lensId, actuatorId;
    sLensCharacterizationData value;
};

/// A calibration as the host sends and gets it; numbers have 16 fraction bits.
struct sLensCalibrationWords {
    std::uint32_t lensId, actuatorId, sensorID, integratorInfo;
    std::int32_t lensCoefficients[LENS_COEFFICIENT_TOT];
    std::uint32_t gravityFactor;
};

struct sCIspCmdChSensorLensCalibrationDataSet {
    std::uint8_t head[12];
    sLensCalibrationWords data;
};
static_assert(sizeof(sCIspCmdChSensorLensCalibrationDataSet) == 52);

struct sCIspCmdChSensorLensCalibrationDataGet {
    std::uint8_t head[12];
    std::uint32_t valid;
    sLensCalibrationWords data;
};
static_assert(sizeof(sCIspCmdChSensorLensCalibrationDataGet) == 56);

/// A section of the host's metadata: the focus events since the last one.
struct sLensServiceDebugInfo {
    static constexpr std::uint32_t currentVersion = 0x10001;
    std::uint32_t version;
    std::uint16_t count;
    std::uint16_t calibrationValid; ///< the calibration is always channel 0's
    _sLenPositionZ records[32];
    float lensCoefficients[LENS_COEFFICIENT_TOT];
    float gravityFactor;
    std::uint8_t reserved[24];
};
static_assert(sizeof(sLensServiceDebugInfo) == 1592);
static_assert(offsetof(sLensServiceDebugInfo, lensCoefficients) == 1544);
