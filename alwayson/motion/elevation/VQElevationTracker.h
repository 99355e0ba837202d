/*
 * Declares a service module that is active while the elevation channel has active subscribers. It
 * reads pressure, activity and steps through its own channel clients, and keeps elevations and
 * step records in two histories beside the pressure filter. The floor episode reads both histories
 * by time, so both have to reach a moment before the episode is updated for it.
 */
#pragma once
// Elevation and floors, from the barometer and the steps, while somebody wants them.

#include "alwayson/motion/activity/VQActivityModule.h"
#include "alwayson/motion/elevation/VQElevationGain.h"
#include "alwayson/motion/elevation/VQFloorEpisode.h"
#include "alwayson/motion/elevation/VQPressureFilter.h"

class VQElevationTracker final : public VQServiceModule {
  public:
    // Just a reference to the windows is kept, so the activity module has to outlive this one.
    explicit VQElevationTracker(VQActivityModule& activity) : fAccel(activity.windows()) {}

  private:
    void start(RunLoop* loop, VQModuleHost& service) override;
    void processCommand(const VQCommand& command) override;
    void subscribersChanged() { setActive(VQ_channels.elevation.countActive() != 0); }
    void setActive(bool on);
    void motionStateChanged();

    void processPressure();
    std::optional<float> accelerationError(std::uint64_t time) const;

    void processSteps();
    void remember(const VQStepRecord& steps, VQTimedValue elevation);
    void reportState();

    const VQAccelWindows& fAccel;
    VQModuleHost* fService = nullptr;
    VQPressureReader fPressure{VQ_channels.pressure};
    VQEventClient<VQActivityRecord> fActivity{VQ_channels.activity};
    VQEventClient<VQStepRecord> fStepClient{VQ_channels.steps};
    VQEventSubscriber fSubscribers;

    VQVector fPascalPerG{};
    std::int32_t fActivityClass = 0;
    bool fSuspended = false; ///< in a vehicle
    std::optional<std::uint64_t> fRestingSince;

    VQPressureFilter fFilter;
    VQElevationRecord fRecord; ///< gathers what happens between two passes
    VQStatistics<float> fPressures;

    // Elevations count from the first altitude.
    std::optional<float> fLastAltitude;
    double fAscended = 0, fDescended = 0;
    VQRing<VQTimedValue, 5> fElevationBuffer;
    VQHistory fSmoothed;
    VQStepHistory fStepHistory;
    VQRing<std::uint64_t, 8> fPendingTimes; ///< that the smoothed elevation hasn't reached yet
    // Refers to the two histories above and owns neither; declared after them, it is built later
    // and destroyed earlier.
    VQFloorEpisode fEpisode{fSmoothed, fStepHistory};
    VQElevationGain fGain;

    int fReportedDirection = 0;
    std::uint64_t fLastWake = 0;
};
