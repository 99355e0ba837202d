#pragma once
// Whether the device is carried on the body, by the power in two bands of its vibration and a model
// from the host.

#include "alwayson/motion/activity/VQActivityModule.h"

class VQOnBodyDetection final : public VQServiceModule, private VQSpectrumConsumer {
  public:
    explicit VQOnBodyDetection(VQActivityModule& activity) : fActivity(activity) {}

  private:
    void start(RunLoop* loop, VQModuleHost&) override;
    void consume(const VQWindowSet& source, const VQSpectra& spectra) override;
    void configure();
    void passed() { VQ_channels.onBody.publish(fEnabled ? decide() : VQOnBodyRecord{}); }
    float score() const;
    VQOnBodyRecord decide();

    VQActivityModule& fActivity;
    VQEventClient<vq::OnBodyDetectionParams> fParameters{VQ_channels.onBodyModel};
    VQEventClient<VQNotice> fPass{VQ_channels.classifying};

    vq::OnBodyDetectionParams fModel;
    bool fEnabled = false;
    float fPowerA = 0, fPowerB = 0, fVariability = 0;
    VQRing<bool, 29> fVotes;
    std::size_t fVoteLength = 0, fWarmUp = 0;
    VQStatWindow<float, 30> fVariabilities;
};
