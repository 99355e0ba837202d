#pragma once
// The modules that bring the sensors' samples into the channels. Their data callbacks run on the
// main loop.

#include "alwayson/motion/core/VQLowPass.h"
#include "alwayson/motion/core/VQOspryServiceInterface.h"
#include "alwayson/motion/core/VQServiceModule.h"

/// Runs the barometer on demand, and slowly while the device is stationary.
class VQPressureModule final : public VQServiceModule {
    enum class Rate { off, slow, fast };

    void start(RunLoop* loop, VQModuleHost&) override;
    void dataCallback(const OSPRYReport& report);
    void demandChanged();
    void activityChanged();
    void setRate(Rate rate, std::uint64_t since);

    VQOspryServiceInterface fPressure;
    VQEventSubscriber fDemand;
    VQEventClient<VQActivityRecord> fActivity{VQ_channels.activity};
    VQEventClient<vq::PressureBiasFit> fFit{VQ_channels.pressureFit};
    Rate fRateState = Rate::off;
    std::uint64_t fRateSince = 0;
    bool fRateControl = true;
};

/// Runs the compass all the time, and now and then tells the host how strong the field has been.
class VQCompassModule final : public VQServiceModule {
    void start(RunLoop*, VQModuleHost& service) override;
    void processCommand(const VQCommand& command) override;
    void dataCallback(const OSPRYReport& report);

    VQOspryServiceInterface fCompass;
    VQModuleHost* fService = nullptr;
    kor_lock fLock{};
    struct Extremes {
        float least = FLT_MAX, most = -1;
        std::uint32_t samples = 0;
    } fExtremes;
};

/// The gyroscope at 50 Hz, at whatever rate its samples come.
class VQGyroHub final : public VQServiceModule {
    static constexpr float period = 0.02f, time_constant = 0.016f;

    void start(RunLoop* loop, VQModuleHost& service) override;
    void processCommand(const VQCommand& command) override;
    void dataCallback(const OSPRYReport& report);
    void demandChanged();
    void rateRequested();
    void selectInterval(std::uint32_t measured);

    VQOspryServiceInterface fGyro;
    VQModuleHost* fService = nullptr;
    VQEventSubscriber fDemand;
    VQEventClient<std::uint32_t> fRate{VQ_channels.gyroInterval};

    kor_lock fLock{};
    std::uint32_t fInterval = 0, fShortest = 0, fLongest = 0;
    std::uint64_t fLastTime = 0, fIntervalSum = 0;
    float fPeakRate = -1;
    VQDecimatingLowPass fFilter{period, period, 0};
};

/// The gyroscope at 200 Hz.
class VQGyroRawHub final : public VQServiceModule {
    void start(RunLoop* loop, VQModuleHost&) override;
    void dataCallback(const OSPRYReport& report);
    void demandChanged();

    VQOspryServiceInterface fGyro;
    VQEventSubscriber fDemand;
};
