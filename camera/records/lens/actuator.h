#pragma once
// What a lens's actuator and those who steer it tell each other.

#include <cstdint>

/// How the lens is steered.
enum eLCAbsolutePositionSystemMode : std::uint32_t {
    LC_APS_MODE_OFF = 0,
    LC_APS_MODE_CLOSED_LOOP = 1,
    LC_APS_MODE_CODE = 2,     ///< the host chooses what the coil gets
    LC_APS_MODE_DISTANCE = 3, ///< closed loop, to where an object is sharp
    LC_APS_MODE_CODE_TOO = 4,
    LC_APS_MODE_IDLE = 5,
    LC_APS_MODE_GCOL = 6,     ///< open loop, with its gain corrected
    LC_APS_MODE_VELOCITY = 7, ///< open loop, with a limited speed
    LC_APS_MODE_AUTO = 8,     ///< closed loop while the sensors can be believed
    LC_APS_MODE_HELD = 9,     ///< with the code that it has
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

/// What the lens's control and the driver of a chip with position sensors tell each other. Heights
/// have 8 fraction bits.
struct sApsControl {
    // The control's decisions.
    bool apsGravityLimitEnable = false;  ///< moves to a height keep to gravity's window of codes
    bool endStopGravityTracking = false; ///< the coil's field follows the measured stops' codes
    bool useOffsetEstimate = false;
    float offsetEstimate = 0, offsetEstimateExtra = 0; ///< counts of the sensor; µm

    // What the driver knows from the module's calibration.
    bool apsSumPolarity = true; ///< West and East are added, not subtracted
    float endstopOffset = 0;    ///< counts, by which the sensor has shifted since the factory
    std::int32_t bottomEndstop = 0;
    std::int32_t dualHeightN = 0, dualHeightM = 0; ///< where the stabiliser's field was measured
};

/// A measurement of the focus position, and how it came about: the stabiliser's influence, that of
/// its drives, the object's distance, the optical position, the height on the linear scale, the one
/// that the code stands for, gravity, three steps of the sensor's counts, two offsets, the focus
/// coil's influence, and 0. Each has 8 fraction bits but the optical position, which has 16.
struct CAutoFocusApsMetaDataSample {
    std::int32_t words[14];
};

/// The focus coil's influence on the stabiliser's two sensors, then the matrices from sensors and
/// from codes to places, column after column; 8 fraction bits.
struct COisMetaDataSample {
    std::int32_t words[10];
};

struct sInnerLoopNotchParams {
    std::uint8_t enable;
    float coefficient[4];
};

/// A control loop that the actuator's chip closes by itself, for one axis.
struct sInnerLoopParams {
    std::uint8_t used;
    float gain, highPass;
    sInnerLoopNotchParams notch[2];
};
static_assert(sizeof(sInnerLoopParams) == 52);
