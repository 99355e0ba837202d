#pragma once
// Decides which way up the device is held. The accelerometer alone has to wait until the device is
// calm; the gyroscope lets a turn about the screen's axis count before that.

#include "alwayson/motion/core/VQStatWindow.h"

#include <optional>

class VQOrientationDetector {
  public:
    using Orientation = vq::Orientation;

    /// In g, 25 a second. True when the orientation has changed.
    bool addAccel(VQVector sample, std::uint64_t time);
    /// In degrees a second, 20 a second.
    void addGyro(VQVector rate, std::uint64_t time);

    Orientation orientation() const { return fOrientation; }
    bool isInMotion() const { return accelVariance() > 1e-4f; }
    /// The gyroscope has been switched on, or off.
    void startFollowing() { fFollowing = true, fLastGyroTime = 0; }
    void stopFollowing();

    // From the host.
    std::uint8_t fFormFactor = 0;
    bool fSeenCover = false, fKeyboard = false;

  private:
    // As tuned, in g^2 and in g: 0.45 is a tilt of 27 degrees.
    static constexpr float fStillVariance = 0.008f, fMotionVariance = 0.0325f;
    static constexpr float base_threshold = 0.45f;

    /// The accelerometer's window in short.
    struct Felt {
        VQVector mean;
        float variance;
        float excess; ///< how far the square of the mean's length is from 1
    };
    /// A gyroscope window's mean during a turn.
    struct Turning {
        float z, lead, other; ///< `lead` is by how much z exceeds the other axes
    };

    float accelVariance() const;
    float newestRateZ() const { return fGyroWindow.empty() ? 0 : fGyroWindow.newest().z; }
    void checkRotation(const Felt& felt);
    bool isStable(const Felt& felt);
    bool earnsRotationBonus(const Felt& felt) const;
    Orientation decide(const Felt& felt, std::uint64_t time);
    bool isMagicAngle(const Felt& felt, float ay, std::uint64_t time);
    void settle(const Felt& felt, Orientation candidate);

    // rotation_following.cpp
    void followRotation(float rate);
    bool isTransient(float rate);
    bool isRotationAroundZ(float rate, float excess);
    void restartRotation();
    void endRotation() { restartRotation(), fRotating = false; }

    VQStatWindow<VQVector, 5> fAccelWindow, fGyroWindow;
    VQStatWindow<VQVector, 3> fGyroMeanHistory;
    VQStatWindow<Turning, 5> fRotationWindow;
    std::uint64_t fLastAccelTime = 0, fLastGyroTime = 0;
    std::uint32_t fAccelCount = 0, fGyroCount = 0;
    std::optional<std::uint64_t> fMagicAngleSince;

    bool fFollowing = false, fRotating = false, rotationAroundZ = false, fFastRotation = false;
    bool fUnsteady = false, fDynamic = false;
    bool fWasOnEdge = false; ///< only then does a turn about z change the orientation
    int fRotationCount = 0, fRotationHits = 0, fUnstableCount = 0, fSidewaysCount = 0;
    float fRotationAngle = 0, fThreshold = base_threshold;
    Orientation fOrientation = Orientation::undetermined;
};
