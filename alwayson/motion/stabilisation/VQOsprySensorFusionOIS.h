#pragma once
// Feeds the camera's image stabiliser: the attitude by the gyroscope at its full rate, and where it
// will be a moment later.

#include "alwayson/motion/attitude/VQAttitudeFilter.h"
#include "alwayson/motion/core/VQOspryServiceInterface.h"
#include "alwayson/motion/core/VQServiceModule.h"

class VQOsprySensorFusionOIS final : public VQServiceModule {
    static constexpr std::uint32_t gyro_interval = 1000;

    /// Never corrected by gravity: the stabiliser needs an attitude without jumps.
    struct Prediction {
        void advance(VQVector newRate, std::uint64_t time);
        VQQuaternion ahead(float horizon) const;

        VQQuaternion attitude = vq::no_rotation;
        VQVector rate{}, mixedRate{}, mixedChange{};
        std::uint64_t lastTime = 0;
        float step = vq::seconds_in(gyro_interval);
    };

    void start(RunLoop* loop, VQModuleHost& service) override;

    // On the main loop.
    void dataCallback(const OSPRYReport& report);
    void processGyro(VQVector rate, std::uint64_t time);
    vq::StabilisationRecord makeRecord(std::uint64_t time, std::uint64_t receivedAt);
    void send(vq::StabilisationRecord record);

    // On the motion thread.
    void configurationChanged();
    void galdrinChanged();
    void biasChanged();
    void configureRates();
    void updateClients(bool ap, bool galdrin);
    void startStop(bool on);

    VQModuleHost* fMotionService = nullptr;
    OSPRYServiceRecord* fGaldrinService = nullptr;
    VQOspryServiceInterface fGyroService, fAccelService;
    RunLoopEventSource fRateApplied;
    VQEventClient<vq::Configure> fConfigurationClient{VQ_channels.configuration};
    VQEventClient<VQCameraWish> fGaldrinWish{VQ_channels.camera};
    VQEventClient<VQBiasRecord> fBiasClient{VQ_channels.gyroBias};

    kor_lock fLock{}; ///< of all that follows
    vq::Configure fConfiguration;
    bool fClientsEnabled = false, fApClient = false, fGaldrinClient = false;
    bool fRunning = false; ///< once the bias is known
    std::uint8_t fOverrideMode = 0;
    std::uint32_t fGaldrinInterval = VQCameraWish{}.interval;
    std::uint32_t fRecordDivider = 1, fRecordCountdown = 1;
    float fPredictInterval = 0;

    VQBiasRecord fBias;
    VQRing<VQSample, 8> fAccelQueue;
    VQMotionSource fSource{gyro_interval};
    VQAttitudeFilter fFilter{fSource};
    Prediction fPrediction;
};
