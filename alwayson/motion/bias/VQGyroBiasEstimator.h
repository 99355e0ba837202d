#pragma once
// The gyroscope's bias, in radians a second: what the host's model predicts for the temperature,
// and a rest that a Kalman filter for each axis learns while the device is still.

#include "alwayson/motion/core/VQStatWindow.h"

/// What a temperature model says.
struct VQTemperatureBias {
    VQVector bias{};
    bool worstCase = false;
    float uncertainty = 0;
};

class VQGyroBiasEstimator {
  public:
    /// After a pause of so many microseconds nothing is kept.
    static constexpr std::uint64_t cold_pause = 1800 * vq::one_second;

    VQGyroBiasEstimator();
    void reset(std::uint64_t elapsed);
    void biasFitReset();
    void updateTemperatureBias(const VQTemperatureBias& model);
    /// For a change of the model, so that the sum stays as it is.
    void applyBiasCorrection(VQVector delta) { fDynamicBias = fDynamicBias - delta; }

    /// A sample, of about 50 a second. True when something has been learnt from it.
    bool learn(VQVector rate, std::uint64_t time);

    VQVector totalBias() const { return fModel.bias + fDynamicBias; }
    VQVector variance() const { return fBiasVariance; }
    /// Degrees a second.
    float biasUncertainty() const;
    bool hasModel() const { return fTempBiasValid; }

    bool fReady = false, fConverged = false, fWorstCase = false;
    /// After a long rest, a mean far from the model's can be nothing but bias.
    bool fAllowRelaxedMean = false;
    std::uint64_t fLastTimestamp = 0;

  private:
    static constexpr VQVector initial_variance{0.004f, 0.004f, 0.004f};

    void feedGyro(std::uint64_t time);
    bool zeroVelocityUpdate(unsigned axis, bool allStill);
    void logState(const char* format) const;

    VQStatWindow<VQVector, 30> fWindow;
    VQVector fPreviousMean{};
    VQVector fDynamicBias{}, fBiasVariance = initial_variance;
    VQTemperatureBias fModel;
    bool fTempBiasValid = false;
};
