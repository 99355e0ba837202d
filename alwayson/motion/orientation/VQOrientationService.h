/*
 * Declares the orientation service with its readers, its filters and the state that its callbacks
 * share. Samples pass from a reader through the filter of the same sensor into fDetector, and the
 * results are kept in fCachedReport and fTouchState.
 */
#pragma once
// The service "orientation". It runs on the main loop, and the gyroscope only while the device
// moves.

#include "alwayson/OSPRY/core/OSPRYService.h"
#include "alwayson/motion/core/VQLowPass.h"
#include "alwayson/motion/core/channels.h"
#include "alwayson/motion/orientation/VQOrientationDetector.h"

class VQOrientationService final : public OSPRYService {
  public:
    void start(RunLoop* loop) override;
    OSPRYResult setProperty(std::uint32_t id, OSPRYRequest& request) override;
    OSPRYResult getReportDescriptor(OSPRYRequest& request) override;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;
    void powerStateChanged(SharedMemoryEndpoint*, bool hostRuns) override;

  private:
    void processAccel();
    void processGyro();
    void activityChanged();
    void orientationChanged(std::uint64_t time);
    void switchGyro(std::uint64_t time);
    void stopGyro();
    void publishCached();
    void notifyTTW();

    // Null when start() found no such service.
    OSPRYServiceRecord *fVqaService = nullptr, *fTtwService = nullptr;
    VQSampleReader fAccel{VQ_channels.accel};
    VQGyroReader fGyro{VQ_channels.gyro};
    VQEventClient<VQActivityRecord> fActivity{VQ_channels.activity};
    VQDecimatingLowPass fAccelFilter{0.01f, 0.04f, 1 / (2 * vq::pi * 25)};
    VQDecimatingLowPass fGyroFilter{0.005f, 0.05f, 1 / (2 * vq::pi * 20)};

    VQOrientationDetector fDetector;
    vq::OrientationReport fCachedReport;
    bool fEnabled = false; ///< the gyroscope may run
    // Time of the last accelerometer sample that found motion while fEnabled was set; its age
    // decides when the gyroscope stops.
    std::uint64_t fLastMotionTime = 0;
    /// For the touch sensor's service.
    struct {
        // After a definite orientation one of the two is none: face holds the flat ones, vertical
        // the others.
        vq::Orientation face, vertical;
        std::uint8_t gross; ///< 2 at rest
    } fTouchState{};
};
