/*
 * Ties one optional calibrator to three channel clients, whose handlers pass it what they read.
 * The handlers use the calibrator without a check, which holds because start creates it before it
 * subscribes them.
 */
#pragma once
// Connects the compass's calibration to the sensors and to the host.

#include "alwayson/motion/compass/VQCompassCalibrator.h"
#include "alwayson/motion/core/VQServiceModule.h"

class VQGeomagneticModule final : public VQServiceModule {
    void start(RunLoop* loop, VQModuleHost& service) override;
    void processCommand(const VQCommand& command) override;
    void seed(const vq::SeedCompass& seed);

    void processCompassSamples();
    void processAccelSamples();
    // One read is enough here: the client keeps just the latest activity, while the sample readers
    // have to be drained.
    void contextChanged() { fCalibrator->contextChanged(fActivity.read()); }
    static void publishResult(void* service, VQCalibrationRecord record);

    VQSampleReader fCompass{VQ_channels.compass}, fAccel{VQ_channels.accel};
    VQEventClient<VQActivityRecord> fActivity{VQ_channels.activity};
    std::optional<VQCompassCalibrator> fCalibrator; ///< none without a compass
};
