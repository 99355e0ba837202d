#pragma once
// Runs a bias estimator while somebody wants the bias, and for a moment now and then while the
// device rests. There is one for each kind of temperature model; only one that has been given its
// model publishes.

#include "alwayson/motion/bias/temperature_models.h"
#include "alwayson/motion/core/VQLowPass.h"
#include "alwayson/motion/core/VQServiceModule.h"

class VQEmbeddedBiasEstimation : public VQServiceModule {
  protected:
    ~VQEmbeddedBiasEstimation() = default;
    void processCommand(const VQCommand& command) override;

    /// Nothing without a model.
    virtual std::optional<VQTemperatureBias> modelAt(float temperature) const = 0;
    /// Calls `store`, which replaces the model, and keeps the total bias as it is.
    template <typename Store>
    void changeModel(Store store) {
        const auto before = fTemperature ? modelAt(*fTemperature) : std::nullopt;
        store();
        if (!fTemperature) return;
        const VQTemperatureBias after = *modelAt(*fTemperature);
        if (before) fCore->applyBiasCorrection(after.bias - before->bias);
        fCore->updateTemperatureBias(after);
    }

    std::optional<VQGyroBiasEstimator> fCore; ///< from the start on

  private:
    void start(RunLoop* loop, VQModuleHost& service) override;

    void processAccel();
    void processGyro();
    void startRun(std::uint64_t time);
    void learn(const VQGyroSample& sample);
    void publishRecord();

    void gyroRateChanged();
    void motionStateChanged();
    void runProactively(const VQActivityRecord& activity);
    void relaxMean(const VQActivityRecord& activity);
    void chargingChanged();
    void subscribersChanged();
    void idleTimerFired();

    VQModuleHost* fService = nullptr;
    VQSampleReader fAccel{VQ_channels.accel};
    VQRingReader<VQGyroSample, 64> fGyro{VQ_channels.slowGyro};
    VQEventClient<std::uint32_t> fRate{VQ_channels.gyroInterval};
    VQEventClient<VQActivityRecord> fActivity{VQ_channels.activity};
    VQEventClient<vq::Charger> fCharger{VQ_channels.charger};
    VQEventSubscriber fSubscribers;
    TimerRunLoopEventSource fIdleTimer;

    // The run of samples without a gap.
    std::uint64_t fRunStart = 0, fLastSample = 0, fReadinessStart = 0;
    bool fToldNotReady = false, fUpdated = false;
    VQVector fBiasAtStart{};
    std::optional<float> fTemperature;
    float fLeastTemperature = FLT_MAX, fMostTemperature = -FLT_MAX;
    std::uint16_t fGyroInterval = 0;
    vq::BiasRunEnd fRunEnd = vq::BiasRunEnd::none;

    VQLowPass<VQVector> fGravity{1, 0.01f};
    unsigned fGravitySamples = 0;

    bool fProactive = false;
    std::uint64_t fProactiveStart = 0;
    std::optional<std::uint64_t> fRestingSince;

    // A wireless charger disturbs the gyroscope unless it is cloaked.
    bool fCoexEnabled = false, fCoexPossible = false, fCloaked = false, fChargerKnown = false;
};

class VQBiasFitModule final : public VQEmbeddedBiasEstimation {
    void processCommand(const VQCommand& command) override;
    std::optional<VQTemperatureBias> modelAt(float temperature) const override {
        return fFit ? std::optional(VQ_bias_at(*fFit, temperature)) : std::nullopt;
    }
    std::optional<vq::BiasFit> fFit;
};

class VQBiasTableModule final : public VQEmbeddedBiasEstimation {
    void processCommand(const VQCommand& command) override;
    std::optional<VQTemperatureBias> modelAt(float temperature) const override {
        return fTable ? std::optional(VQ_bias_at(*fTable, temperature)) : std::nullopt;
    }
    std::optional<vq::BiasTable> fTable;
};
