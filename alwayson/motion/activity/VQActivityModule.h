#pragma once
// Runs the analysis of the activity while somebody wants its results, and tells it what the host
// knows.

#include "alwayson/motion/activity/VQActivityAnalysis.h"
#include "alwayson/motion/core/VQServiceModule.h"

class VQActivityModule final : public VQServiceModule {
  public:
    /// For other modules, on the motion thread.
    VQAccelWindows& windows() { return fAnalysis.windows; }

  private:
    void start(RunLoop* loop, VQModuleHost&) override;
    void processCommand(const VQCommand& command) override;
    void takeGps(const vq::Gps& gps);
    void takeProfile(const vq::UserProfile& profile);
    void speedChanged();
    void demandChanged();
    void processChunks();
    void publishActivity(bool afterPass);

    VQSampleReader fChunks{VQ_channels.accel};
    VQEventClient<vq::SpeedPacket> fSpeed{VQ_channels.basebandSpeed};
    VQEventClient<VQNotice> fAuxiliary{VQ_channels.auxiliaryActivity};
    VQEventSubscriber fActivityDemand, fStepDemand;

    VQActivityAnalysis fAnalysis;
    VQActivityRecord fPublished;
    std::optional<std::uint32_t> fSimulatedWord;
    std::uint32_t fForcedValue = 0;
    bool fWantsAuxiliary = false;
};
