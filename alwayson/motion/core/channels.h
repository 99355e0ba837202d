#pragma once
// All that the motion modules and services know of each other.

#include "alwayson/motion/core/VQEventChannel.h"
#include "alwayson/motion/core/records.h"

struct VQChannels {
    // The name, and who publishes.
    VQEventChannel<VQBiasRecord> gyroBias;                 ///< 0: the bias estimation
    VQSampleChannel<VQPressureSample, 32> pressure;        ///< 1: the barometer, at 25 Hz or 1 Hz
    VQEventChannel<vq::PressureBiasFit> pressureFit;       ///< 2: the host
    VQEventChannel<VQActivityRecord> activity;             ///< 3: the activity module
    VQEventChannel<VQActivityRecord> relayedActivity;      ///< 4: its relay
    VQEventChannel<std::uint32_t> gyroInterval;            ///< 5: the gyroscope; 0: it has stopped
    VQSampleChannel<VQSample, 128> accel;                  ///< 6: the accelerometer, at 100 Hz
    VQEventChannel<vq::Configure> configuration;           ///< 7: the host
    VQEventChannel<vq::VisionCompassBias> visionBias;      ///< 8: the host
    VQEventChannel<vq::OnBodyDetectionParams> onBodyModel; ///< 9: the host
    VQEventChannel<vq::SpeedPacket> basebandSpeed;         ///< 10: the modem
    VQEventChannel<VQCameraWish> camera;                   ///< 11: the host, for the camera
    VQEventChannel<vq::Charger> charger;                   ///< 12: the host
    VQEventChannel<VQOnBodyRecord> onBody;                 ///< 13: the on-body detection
    VQEventChannel<VQCalibrationRecord> calibration;       ///< 14: the compass calibration
    VQEventChannel<VQVector> accelVariances;               ///< 15: the activity module
    VQEventChannel<VQElevationRecord> elevation;           ///< 16: the elevation tracker
    VQEventChannel<VQStepState> stepState;                 ///< 17: the activity module
    VQEventChannel<VQStepRecord> relayedSteps;             ///< 18: the step relay
    VQEventChannel<VQActivityState> activityState;         ///< 19: the activity module
    VQSampleChannel<VQSample, 128> compass;                ///< 20: the magnetometer, at 100 Hz
    VQEventChannel<vq::Gps> gps;                           ///< 21: the host
    VQSampleChannel<VQTimedValue, 16> filteredPressure;    ///< 22: the elevation tracker
    VQEventChannel<VQStepRecord> steps;                    ///< 23: the activity module
    VQSampleChannel<VQGyroSample, 64> slowGyro;            ///< 24: the gyroscope, at 50 Hz
    VQSampleChannel<VQGyroSample, 128> gyro;               ///< 25: the gyroscope, at 200 Hz
    VQEventChannel<VQNotice> classifying;                  ///< 26: the activity module
    VQEventChannel<VQNotice> auxiliaryActivity;            ///< 27: nobody
    VQEventChannel<VQNotice> auxiliaryMotion;              ///< 28: nobody
};
extern VQChannels VQ_channels;

using VQSampleReader = VQRingReader<VQSample, 128>;
using VQGyroReader = VQRingReader<VQGyroSample, 128>;
using VQPressureReader = VQRingReader<VQPressureSample, 32>;
