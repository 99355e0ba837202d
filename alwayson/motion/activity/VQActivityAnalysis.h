#pragma once
// From chunks of accelerometer samples to the user's activity and steps. It knows no channels, so
// that it also runs by itself.

#include "alwayson/motion/activity/VQAccelWindows.h"
#include "alwayson/motion/activity/VQActivityMachine.h"
#include "alwayson/motion/activity/VQMotionClassifierUmbel2.h"
#include "alwayson/motion/activity/VQRestStateMachine.h"
#include "alwayson/motion/pedometer/VQPedometer.h"

class VQActivityAnalysis {
  public:
    /// What the host and the modem have told. Times are 0 for what has never come.
    struct Context {
        float fGpsSpeed = 0, fGpsLowerBound = 0; ///< metres a second
        std::uint64_t fGpsSpeedTime = 0, fGpsLowerBoundTime = 0;
        bool modemIsFast = false, consumeBasebandSpeedInActivity = false, bluetooth = false;
        std::uint64_t modemTime = 0;
    } context;

    VQActivityAnalysis();

    /// True when it has led to a pass.
    bool processChunk(const VQAccelWindows::Chunk& chunk);
    /// Keeps passes out of the driving sums, and the one after them too.
    void suppressDriving(bool suppresses) { fSuppressing |= fSuppressionWanted = suppresses; }

    VQActivityRecord activityRecord() const;
    VQActivityState activityState(const VQActivityRecord& record) const;

    VQAccelWindows windows;
    VQPedometer pedometer{windows.at50, fPeaks, fEnergy};

  private:
    float recentSpeed() const; ///< metres a second, by GPS
    void classify();
    VQActivityMachine::Input machineInput();
    void addToDrivingSums(VQDrivingSums likelihoods);

    VQSpectralFeatures fFeatures;
    VQSpectralPeaks fPeaks;
    VQBandEnergyFeature fEnergy;
    VQRestStateMachine fRest{windows.at50};
    VQMotionClassifierUmbel2 fClassifier;
    VQActivityMachine fFirst, fSecond;

    std::uint32_t fLastClass = 0, fStepCountAtPass = 0, fBandPeriod = 20'000;
    std::uint64_t fStepTime = 0;
    std::uint8_t fContextFlags = 0;
    bool fSuppressing = false, fWasSuppressing = false, fSuppressionWanted = false;
    VQRing<VQDrivingSums, VQActivityMachine::driving_passes> fDrivingHistory;
    VQDrivingSums fSums;
};
