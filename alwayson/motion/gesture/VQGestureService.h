#pragma once
// The service "gesture": wakes the host when the device is raised. It runs on the main loop.

#include "alwayson/motion/core/VQLowPass.h"
#include "alwayson/motion/core/VQOspryServiceInterface.h"
#include "alwayson/motion/gesture/VQGestureDetector.h"

class VQGestureService final : public OSPRYService {
  public:
    void start(RunLoop*) override;
    OSPRYResult getReportDescriptor(OSPRYRequest& request) override;
    OSPRYResult processCommand(std::uint32_t code, OSPRYRequest& request) override;
    void powerStateChanged(SharedMemoryEndpoint*, bool hostRuns) override { fHostAwake = hostRuns; }

  private:
    void dataCallback(const OSPRYReport& report);
    void control(const vq::GestureControl& wanted);
    bool schedule(const vq::ScheduleGesture& wanted);
    void reportGesture(VQGestureDetector::Notification gesture, std::uint64_t time);

    VQOspryServiceInterface fAccel;
    VQDecimatingLowPass fFilter{0.01f, 0.02f, 0};
    VQDecimatingLowPass fSlowFilter{0.01f, 0.1f, 1 / (2 * vq::pi * 2)};
    VQGestureDetector fDetector{
        [](void* self, VQGestureDetector::Notification gesture, std::uint64_t time) {
            static_cast<VQGestureService*>(self)->reportGesture(gesture, time);
        },
        this};
    std::uint64_t fLastSampleTime = 0;
    vq::Gesture fLastGesture = vq::Gesture::none;
    bool fHostAwake = true;

    /// Gestures that the host has asked for, to test its own side.
    struct Scheduled {
        vq::Gesture code;
        std::uint64_t time;
    };
    VQRing<Scheduled, 15> fSchedule;
};
