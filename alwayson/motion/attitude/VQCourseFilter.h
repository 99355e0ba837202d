#pragma once
// The attitude filter with a heading: from the compass, or in a vehicle from the course.

#include "alwayson/motion/attitude/VQAttitudeFilter.h"
#include "alwayson/motion/core/records.h"

/// What the filters know of the compass.
struct VQCompassInput {
    VQCalibration calibration;
    VQStatWindow<VQVector, 8> samples; ///< as measured
    float magnitudeError = 0;          ///< relative, of the newest sample
    bool isReliable = false;           ///< undisturbed, and not blurred by a fast turn
};

class VQCourseFilter : public VQAttitudeFilter {
  public:
    struct Heading {
        float degrees = -1, accuracy = 180;
    };

    VQCourseFilter(const VQMotionSource& source, const VQCompassInput& compass)
        : VQAttitudeFilter(source), fCompass(&compass) {}
    void reset() { *this = VQCourseFilter(*fSource, *fCompass); }

    /// After each compass sample. True when it has corrected the heading.
    bool updateHeading();
    /// In radians east of north. True when it has corrected the heading.
    bool updateCourse(float course, float accuracy);
    /// The next course is a first one again.
    void leaveCourse() { fCourseInitialized = false, fMayJump = true; }

    /// Turns what is reported by so much about the vertical.
    void setReference(VQQuaternion reference) { fReferenceQuaternion = reference; }
    VQQuaternion reportedQuaternion() const {
        return conjugate(fReferenceQuaternion) * fQuaternion;
    }
    bool hasNorth() const { return fNorthInitialized; }
    vq::CalibrationLevel calibrationLevel() const { return fLastCalibrationLevel; }
    /// In radians.
    float headingDeviation() const { return std::sqrt(fCovariance.along(down_of(fQuaternion))); }
    Heading getCourseAccuracy();

  private:
    bool compassUsable();
    void initializeNorth();
    float calibrationVariance() const;
    float headingVariance(float magnitudeError) const;
    void applyHeadingCorrection(VQVector correction);

    const VQCompassInput* fCompass;
    VQQuaternion fReferenceQuaternion = vq::no_rotation;
    bool fNorthInitialized = false, fHeadingAccepted = false;
    bool fCourseInitialized = false, fMayJump = true;
    float fHeadingPenalty = 0;
    vq::CalibrationLevel fLastCalibrationLevel = vq::CalibrationLevel::none;
    // Kept, since it is needed for every sample and its argument rarely changes.
    mutable float fKnownConfidence = -1, fCalibrationVariance = 0;
};
