#pragma once
// A Kalman filter of the attitude's error: the gyroscope turns the attitude, and gravity corrects
// it whenever the accelerometer can be believed. Its heading is arbitrary.

#include "alwayson/motion/attitude/VQCovariance.h"
#include "alwayson/motion/attitude/VQMotionSource.h"

class VQAttitudeFilter {
  public:
    explicit VQAttitudeFilter(const VQMotionSource& source) : fSource(&source) {}
    void reset() { *this = VQAttitudeFilter(*fSource); }

    /// For each gyroscope sample.
    void propagate(const VQMotionSource::Step& step);
    /// While the gyroscope is off: the device may have turned unnoticed by so much, in rad^2.
    void addUncertainty(float variance) { fCovariance.propagate(vq::no_rotation, variance); }
    /// After each accelerometer sample. True when gravity has corrected the attitude.
    bool updateGravity();

    bool isInitialized() const { return fInitialized; }
    VQQuaternion quaternion() const { return fQuaternion; }
    /// Where the device's y axis points when that is levelled, in degrees east of north.
    static float heading(VQQuaternion attitude);

  protected:
    struct Solution {
        VQQuaternion attitude;
        vq::Matrix covariance;
    };
    /// The attitude at which `direction` points to the horizontal `reference`, and gravity down.
    static std::optional<Solution> solveTwoVectors(float directionWeight, float gravityWeight,
                                                   VQVector direction, VQVector gravity,
                                                   VQVector reference);
    static VQVector levelledHeadingAxis(VQQuaternion attitude);

    void initializeDown();
    bool initializeState(VQVector direction, VQVector reference, float headingVariance);

    static constexpr VQCovariance default_covariance{0.0109f, 0.0109f, 0.0005f, 0, 0, 0};

    const VQMotionSource* fSource;
    bool fInitialized = false;
    VQQuaternion fQuaternion = vq::no_rotation;
    VQCovariance fCovariance = default_covariance;

  private:
    struct NoiseTable;
    static const NoiseTable usual_noise;

    VQVector measuredGravity() const;
    /// Negative when the accelerometer's latest samples don't show gravity.
    float dynamicVariance() const;
    bool compareAverages();
    bool updateByAverages();
    void correct(VQVector measured, VQVector predicted, VQVector down, float variance);

    const NoiseTable* fNoiseTable = &usual_noise;

    // Under lasting vibration single samples are never believed, and long averages take over.
    VQLowPass<VQVector> fGravityLowPass{VQMotionSource::gravity_time_constant,
                                        VQMotionSource::accel_period};
    VQLowPass<float> fAcceptLowPass{4.774648f, VQMotionSource::accel_period};
    std::uint32_t fStaticCounter = 0;
    struct Disagreement {
        float distance, change;
    };
    VQStatWindow<Disagreement, 8> fDisagreements;
    VQVector fLastDifference{};
};
