#pragma once
// The recent past of accelerometer and gyroscope, which any number of attitude filters read.

#include "alwayson/motion/core/VQLowPass.h"
#include "alwayson/motion/core/VQStatWindow.h"

class VQMotionSource {
  public:
    static constexpr float gravity_time_constant = 1.5915494f, accel_period = 0.01f;

    /// The gyroscope's interval in microseconds. The rates' window holds 200 values a second.
    explicit VQMotionSource(std::uint32_t gyroInterval) { setGyroInterval(gyroInterval); }
    void setGyroInterval(std::uint32_t interval) {
        fAveragingPeriod = std::max(5000 / std::max(interval, 1u), 1u);
    }

    void reset() {
        fAccel.clear();
        fAverage.restart();
        fAccelCount = 0;
        restart();
    }
    /// The gyroscope stops, or starts again.
    void restart() {
        fRates.clear();
        fGyroTime = 0;
        fAveraged = 0;
    }

    /// In g.
    void addAccel(VQVector sample) {
        fAccel.push(sample);
        fAverage.feed(sample);
        ++fAccelCount;
    }
    /// In radians a second. After the filters have had the sample.
    void addGyro(VQVector rate, std::uint64_t time) {
        fGyro = rate;
        fGyroTime = time;
        if (++fAveraged < fAveragingPeriod) return;
        fAveraged = 0;
        fRates.push(length(rotationRate()));
    }

    /// The turn since the sample before, by the trapezoid of the two.
    struct Step {
        VQQuaternion rotation;
        float seconds;
    };
    /// Nothing for the first sample, and unless time has gone on.
    std::optional<Step> stepTo(VQVector rate, std::uint64_t time) const {
        if (isRestartPending() || time <= fGyroTime) return std::nullopt;
        const float seconds = vq::seconds_in(time - fGyroTime);
        return Step{rotation_by(mad(rate + fGyro, 0.5f, -fBias) * seconds), seconds};
    }

    /// No gyroscope sample has come since.
    bool isRestartPending() const { return fGyroTime == 0; }
    VQVector rotationRate() const { return fGyro - fBias; }
    VQVector average() const { return fAverage.value(); }
    /// The long average is the better gravity while it agrees with the short one.
    bool isAverageUsable() const {
        return fAccelCount > gravity_time_constant / accel_period &&
               length(average() - fAccel.mean()) < 0.02f;
    }
    /// Lies somewhere: a hand can turn the device slowly, but trembles by more than this. The
    /// accelerometer's own noise is half as much.
    bool isStill() const {
        return std::fabs(length(fAccel.mean()) - 1) < 0.05f && fAccel.totalVariance() < 1.5e-6f;
    }

    VQStatWindow<VQVector, 16> fAccel;
    VQStatWindow<float, 32> fRates; ///< their magnitudes
    VQVector fBias{};

  private:
    VQLowPass<VQVector> fAverage{gravity_time_constant, accel_period};
    std::uint64_t fAccelCount = 0;
    VQVector fGyro{};
    std::uint64_t fGyroTime = 0;
    std::uint32_t fAveragingPeriod = 1, fAveraged = 0;
};
