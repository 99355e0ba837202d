#pragma once
// A stabiliser that has only the gyroscope's rates to go by drifts away with their bias. This
// learns the bias while the stabiliser runs normally and the device is still, and corrects the
// lens's targets while it doesn't.

#include "pellum/objects/CObject.h"

#include <array>
#include <cstdint>

struct DegradedOISModeInputs {
    std::uint32_t mode; ///< of the lens control: 7 is normal, 1 and 8 are degraded
    float rateX, rateY, targetX, targetY;
};

struct DegradedOISModeIIRFilterConfigParams {
    std::uint32_t order = 1; ///< or 2
    float b[3] = {0.9953f, -0.9953f, 0}, a[3] = {1, -0.9906f, 0};
};

struct DegradedOISModeConfigParams {
    bool ratesGiven = true; ///< else positions
    /// Samples. The newest `delay` are left out of the window.
    std::uint32_t window = 200, delay = 60;
    std::uint32_t meansKept = 10;
    DegradedOISModeIIRFilterConfigParams correctionFilter;
    float sampleRate = 200;
    float stillVariance = 46655.39f, stillRange = 79.2f;
    std::uint32_t meanPeriod = 15; ///< samples between two means that are kept
    std::uint32_t driftMode = 0;   ///< bit 0: always integrate; bit 1: simulate a drift
    bool useBiasSlope = true, integrateFallback = true, filterCorrection = true, bestWindow = false;
    float fallbackVariance = 186621.56f;
    float driftRate[2] = {107.97f, 107.97f}; ///< a second
    bool filterInputs = true;                ///< where a drift is simulated
    DegradedOISModeIIRFilterConfigParams inputFilter;
};

/// The sum over a window that ends some samples ago.
class DegradedOISModeBuffer {
  public:
    bool setParams(std::uint32_t window, std::uint32_t delay);
    void reset() { seen_ = 0, sum_ = 0; }
    void exchange(float sample);

    double sum() const { return sum_; }
    std::uint32_t count() const;
    bool full() const { return count() == window_; }

  private:
    std::array<float, 300> samples_ = {};
    std::uint32_t window_ = 1, delay_ = 0;
    std::uint64_t seen_ = 0;
    double sum_ = 0; // in a float the rounding of hours would add up
};

class DegradedOISModeIIRFilter {
  public:
    bool setParams(const DegradedOISModeIIRFilterConfigParams& params);
    void reset() { x_ = y_ = {}; }
    float update(float x);

  private:
    std::array<float, 3> b_ = {}, a_ = {};
    std::array<float, 2> x_ = {}, y_ = {};
};

class DegradedOISMode final : public CObject {
  public:
    enum Status : std::uint32_t {
        inactive,
        normal,
        entered,
        withoutBias,
        residual,
        biasCorrection,
        filteredBiasCorrection,
        filteredWithoutBias,
        notConfigured,
    };
    enum Error : std::uint32_t {
        badWindow = 1,
        badHistory = 2,
        badFilter = 4,
        badLimits = 8,
        notReady = 0x80,
    };

    DegradedOISMode(const char* name, CObject* parent);

    void setParams(const DegradedOISModeConfigParams* params);
    void reset();
    /// Writes the targets, unless it is inactive or not configured.
    void update(const DegradedOISModeInputs* inputs, float* x, float* y);

    Status status() const { return status_; }
    std::uint32_t errors() const { return errors_; }

  private:
    struct Window {
        float mean, variance, range;
        float Score() const;
    };
    /// What a reset forgets of an axis.
    struct Running {
        float input, previous, sample, drift, base, bias, residual, integral, correction;
        Window now, best;
        std::array<float, 15> means;
    };
    struct Axis : Running {
        DegradedOISModeBuffer samples, squares;
        DegradedOISModeIIRFilter correctionFilter, inputFilter;
    };

    bool Measure(); ///< false: the window is still empty
    void Judge(Axis& axis) const;
    void Degraded(bool entry);
    void BiasSelect();
    float Correction(Axis& axis) const;

    DegradedOISModeConfigParams params_;
    std::array<Axis, 2> axes_ = {};
    bool ready_ = false, active_ = false, biasValid_ = false, fallback_ = false;
    std::uint32_t previousMode_ = 0, errors_ = 0;
    std::uint64_t sampleCount_ = 0, evaluations_ = 0, meanCount_ = 0;
    float dt_ = 0, elapsed_ = 0; ///< the second: in the degraded mode
    Status status_ = inactive;
};
