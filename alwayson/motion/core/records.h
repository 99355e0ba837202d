#pragma once
// What the motion modules hand each other. Times are microseconds.

#include "alwayson/motion/core/geometry.h"

#include <cfloat>

/// In g, or in microtesla.
struct VQSample {
    VQVector value;
    std::uint64_t time;
};

struct VQGyroSample {
    VQVector rate; ///< degrees a second
    float temperature;
    std::uint64_t time;
};

struct VQPressureSample {
    float pressure; ///< pascal
    float temperature;
    std::uint64_t time;
};

struct VQTimedValue {
    float value;
    std::uint64_t time;
};

struct VQBiasRecord {
    VQVector bias{}; ///< radians a second
    std::uint64_t time = 0;
    float variance = 0;    ///< the largest of the axes'
    float uncertainty = 0; ///< degrees a second
    float temperature = 0;
    bool ready = false, converged = false, worstCase = false;
    bool updated = false; ///< something has been learnt since the record before
    VQVector gravity{};
};

/// The compass's hard-iron offset and the field's strength, with how well they are known.
struct VQCalibration {
    float confidence = 0, rawScore = 0;
    float magnitudeError = 0; ///< relative to the expected field; -1 when that isn't known
    float residual = FLT_MAX; ///< root mean square, microtesla
    float horizontalCoverage = 0, solidCoverage = 0, meanResidual = FLT_MAX, flatness = 0;
    bool supported = false; ///< by several fits that agree
    vq::CalibrationLevel level = vq::CalibrationLevel::none;
    VQVector gravity{}; ///< at rest, before the fit
    VQVector scale{1, 1, 1}, shift{};

    /// An undisturbed field has length 1.
    VQVector apply(VQVector raw) const { return raw * scale + shift; }
    VQVector offset() const { return {-shift.x / scale.x, -shift.y / scale.y, -shift.z / scale.z}; }
    /// 0 when a scale isn't positive.
    float radius() const {
        if (!(std::min({scale.x, scale.y, scale.z}) > 0)) return 0;
        return (1 / scale.x + 1 / scale.y + 1 / scale.z) / 3;
    }
};

struct VQCalibrationRecord {
    VQCalibration calibration{};
    bool wasReset = false, madeInVehicle = false, hostAwake = false;
};

struct VQDrivingSums {
    float stowed = 0, arm = 0, semiStationary = 0;
    bool operator==(const VQDrivingSums&) const = default;
};

struct VQActivityRecord {
    // The context flags.
    static constexpr std::uint8_t was_driving = 1 << 0, fast_gps = 1 << 1, vehicle_state = 1 << 2,
                                  fast_lower_bound = 1 << 3, bluetooth = 1 << 4;
    // The codes.
    static constexpr std::uint32_t doubtful = 1, usual = 2, certain = 3;

    std::uint32_t word = 0, code = 0;
    bool steady = false; ///< its tilt, as in a holder
    std::uint32_t steadyLevel = 0;
    bool inVehicle = false, moving = false;
    std::uint64_t time = 0;
    // By the machine that knows nothing but the classes.
    std::uint32_t firstWord = 0, firstCode = 0;
    bool firstInVehicle = false;
    std::uint8_t contextFlags = 0;
    std::uint32_t vehicleKind = 0; ///< 1: by the motion, 2: by the speed, 4: by Bluetooth
    VQDrivingSums sums{};
    std::uint32_t forcedValue = 0;

    bool isStationary() const { return word & vq::word::stationary_group; }
    bool operator==(const VQActivityRecord&) const = default;
};

/// Follows the device's motion faster than the classes do.
struct VQActivityState {
    std::uint64_t time = 0;
    std::uint32_t word = 0, code = 0;
    bool inVehicle = false, moving = false;
    std::uint32_t vehicleKind = 0, forcedValue = 0;
};

struct VQStepState {
    std::uint8_t walkingCode = 0; ///< the walking machine's output
    std::uint8_t walkState = 0;
};

/// After each pass of the pedometer. But for the count, the figures are those of the pass.
struct VQStepRecord {
    std::uint32_t count = 0;
    std::uint8_t stepLength = 0, updates = 0;
    float pace = 0;
    std::uint32_t centimetres = 0, steps = 0;
    std::uint8_t walkState = 0, mode = 0;
    std::uint64_t start = 0, end = 0, projectedEnd = 0, time = 0;
    float cadence = 0, gait = 0;
};

struct VQElevationRecord {
    static constexpr std::int16_t no_temperature = 0x7fff;

    std::uint32_t floorsUp = 0, floorsDown = 0, centimetresUp = 0, centimetresDown = 0;
    float pressureSpread = -1;
    std::int8_t direction = 0;
    std::uint16_t flags = 0;
    std::int16_t temperature = no_temperature;
    float meanPressure = 0;
};

struct VQOnBodyRecord {
    enum State : std::uint8_t { off_body, on_body, undecided = 3 };
    State state = undecided;
    bool confident = false;
};

struct VQCameraWish {
    bool enabled = false;
    std::uint32_t interval = 5000;
};

struct VQNotice {};
