#pragma once
// Makes the motion service's reports of the modules' records, on the main loop.

#include "alwayson/motion/core/VQServiceModule.h"

class VQReporter {
  public:
    /// The notification by which all services hear how much the device shakes. Its data are the
    /// variances of the accelerometer's axes.
    static constexpr std::uint32_t variances_notification = 4;

    explicit VQReporter(VQModuleHost& service) : fService(service) {}
    void start(RunLoop* loop, const OSPRYServiceRecord* sender);

    // On the motion thread.
    void configure(const vq::Configure& before, const vq::Configure& wanted);
    void keepProfile(const vq::UserProfile& profile) { fStateRecord = profile; }
    /// Repeats the reports that have been made since their kind was enabled.
    void sendState();

    std::uint8_t fEpisodeOrientation = 0;

  private:
    void reportActivity();
    void followEpisode(bool stationary, std::uint64_t now);
    void reportSteps();
    void stepStateChanged();
    void reportStepState();
    void keepFloors();
    void reportOnBody();
    void reportCalibration();
    void broadcastVariances();

    VQModuleHost& fService;
    const OSPRYServiceRecord* fSender = nullptr;
    kor_lock fLock{}; ///< of all that follows the clients

    VQEventClient<VQActivityRecord> fActivity{VQ_channels.relayedActivity};
    VQEventClient<VQStepRecord> fSteps{VQ_channels.relayedSteps};
    VQEventClient<VQStepState> fStepState{VQ_channels.stepState};
    VQEventClient<VQElevationRecord> fFloors{VQ_channels.elevation};
    VQEventClient<VQOnBodyRecord> fOnBody{VQ_channels.onBody};
    VQEventClient<VQCalibrationRecord> fCalibration{VQ_channels.calibration};
    VQEventClient<VQVector> fVariances{VQ_channels.accelVariances};

    struct {
        bool activity, steps, onBody;
    } fReported{};
    std::optional<vq::UserProfile> fStateRecord;
    VQElevationRecord fFloorSnapshot;
    std::uint32_t fActivitySeq = 0, fStepSeq = 0;
    std::uint8_t fLastStepState = 0;

    bool fStationary = false;
    std::uint8_t fEpisodeStartOrientation = 0;
    std::uint64_t fEpisodeStart = 0;
};
