#pragma once
// Runs the sensors for the device-motion services, and their attitude filters on the samples.

#include "alwayson/motion/compass/VQFieldDisturbance.h"
#include "alwayson/motion/core/VQServiceModule.h"
#include "alwayson/motion/device_motion/VQOspryDMProviderClient.h"

class VQOspryDMProvider final : public VQServiceModule {
  public:
    using Client = VQOspryDMProviderClient;

    /// Held by each handler, and by the services whenever they are called from the main loop.
    kor_lock lock{};

    // With the lock held.
    void attach(Client& client);
    void resetClient(Client& client);
    void setRequested(Client& client, bool requested);

  private:
    enum class State : std::uint8_t { off, accelerometer, gyroscope };
    /// The gyroscope can rest when the device has been quiet for so many accelerometer samples.
    static constexpr unsigned quiescence_samples = 100;

    void start(RunLoop* loop, VQModuleHost&) override;
    template <auto handler>
    void locked() {
        const kor_lock_guard guard(lock);
        (this->*handler)();
    }
    template <typename Function>
    static void forEachAttached(Function function) {
        for (Client* client = Client::first; client; client = client->next)
            if (client->attached) function(*client, *client->attached);
    }

    void updateState();
    void runGyro(bool runs);
    void processAccel();
    void followQuiescence();
    void processGyro();
    void publish(Client& client, std::uint64_t time);
    void processCompass();
    void biasChanged();
    void calibrationChanged();
    void markCalibration(Client::Attachment& state) const;

    // course_mode.cpp
    void visionBiasChanged();
    void gpsChanged();
    void takeCourse(Client::Attachment& state, const vq::Gps& gps, std::uint64_t now) const;
    static void steer(Client::Attachment& state, std::uint64_t time);
    void activityChanged();

    VQSampleReader fAccel{VQ_channels.accel}, fCompass{VQ_channels.compass};
    VQGyroReader fGyro{VQ_channels.gyro};
    VQEventClient<VQBiasRecord> fBias{VQ_channels.gyroBias};
    VQEventClient<VQCalibrationRecord> fCalibration{VQ_channels.calibration};
    VQEventClient<vq::VisionCompassBias> fVisionBias{VQ_channels.visionBias};
    VQEventClient<VQActivityRecord> fActivity{VQ_channels.activity};
    VQEventClient<vq::Gps> fGps{VQ_channels.gps};

    State fState = State::off;
    VQMotionSource fSource{5000};
    unsigned fQuiescenceCounter = 0;
    bool fHasBias = false;

    VQCompassInput fCompassInput;
    bool fCalibratedInVehicle = false;
    float fCompassLimit = 0;
    VQQuaternion fIntegrated = vq::no_rotation; ///< by the gyroscope alone
    VQFieldDisturbance fDisturbance;

    bool fMounted = false;
    std::uint64_t fMountedAt = 0;
};
