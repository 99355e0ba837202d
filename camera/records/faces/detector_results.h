#pragma once
// What the infrared camera's detectors make of a frame. The host's sections 35 and 40 have parts of
// these records. A checkpoint is the state from before the frame: with it, the frame can be judged
// again.

#include "camera/records/host/two_words.h"

#include <cstddef>

/// In pixels of the infrared frame.
struct sCIspFwDetectorBoundingBox {
    std::uint8_t isFaceDetected; ///< it is the one that was selected
    float x, y, width, height;
    float score; ///< 0 to 1
};
static_assert(sizeof(sCIspFwDetectorBoundingBox) == 24);

/// Where the face's top points.
enum eCIspFwDetectorFaceOrientation : std::uint32_t {
    CISP_FW_DETECTOR_FACE_ORIENTATION_UNKNOWN,
    CISP_FW_DETECTOR_FACE_ORIENTATION_UP,
    CISP_FW_DETECTOR_FACE_ORIENTATION_LEFT,
    CISP_FW_DETECTOR_FACE_ORIENTATION_RIGHT,
    CISP_FW_DETECTOR_FACE_ORIENTATION_DOWN,
};

struct sCIspFwDetectorFaceBox {
    sCIspFwDetectorBoundingBox boundingBox;
    eCIspFwDetectorFaceOrientation orientation;
};
static_assert(sizeof(sCIspFwDetectorFaceBox) == 28);

struct sCIspFwDetectorFace {
    sCIspFwDetectorBoundingBox boundingBox;
    eCIspFwDetectorFaceOrientation orientation;
    float pose[3]; ///< degrees; the last turns the face in the picture
    std::uint32_t unused;
    float distance;
    std::uint32_t unused2;
    std::uint8_t newTrack;              ///< smoothing has begun anew
    sCIspFwDetectorFaceBox detectedBox; ///< before the landmarks refined it

    constexpr sCIspFwDetectorFaceBox Box() const { return {boundingBox, orientation}; }
};
static_assert(offsetof(sCIspFwDetectorFace, pose) == 28 &&
              offsetof(sCIspFwDetectorFace, detectedBox) == 56 &&
              sizeof(sCIspFwDetectorFace) == 84);

/// A radius of 0: anywhere.
struct sCIspFwDetectorFdFov {
    float centerX, centerY, radius;
};

struct sCIspFwDetectorTemporalFilterCheckpoint {
    std::uint32_t state;
    float level, trend;
};

struct sCIspFwDetectorFdPostProcCheckpoint {
    std::uint8_t hasPrevious;
    sCIspFwDetectorFaceBox previousFace;
    TwoWords<std::uint64_t> lastTimestamp, timeSinceLast;
    sCIspFwDetectorTemporalFilterCheckpoint pose[2], angle, distance;
};
static_assert(sizeof(sCIspFwDetectorFdPostProcCheckpoint) == 96);

inline constexpr std::uint32_t CISP_FWDETECTOR_FD_MAX_RESULTS = 16;

struct sCIspFwDetectorFDResults {
    char version[8], libVersion[8]; ///< of the network's model and of the library
    sCIspFwDetectorFace faces[CISP_FWDETECTOR_FD_MAX_RESULTS]; ///< the surest first
    std::uint32_t numResults;
    std::uint32_t numResultsInFov; ///< those that could have been selected
    float selectThreshold, detectThreshold;
    std::uint8_t singleFrameMode;
    float ocScale, ocOffset;
    sCIspFwDetectorFdPostProcCheckpoint checkpoint;
};
static_assert(offsetof(sCIspFwDetectorFDResults, selectThreshold) == 1368 &&
              offsetof(sCIspFwDetectorFDResults, checkpoint) == 1388 &&
              sizeof(sCIspFwDetectorFDResults) == 1484);

/// The inner and outer corners of the eyes, the nose, and the corners of the mouth.
struct sCIspFwDetectorFacialLandmarks {
    struct Point {
        float x, y, score;
    } points[7];
};

struct sCIspFwDetectorAdPostProcCheckpoint {
    std::uint32_t unused[3];
    sCIspFwDetectorTemporalFilterCheckpoint eyesClosed;
    std::uint32_t unused2[3];
};

struct sCIspFwDetectorUxFeedbackProcCheckpoint {
    std::uint8_t hasPrevious;
    sCIspFwDetectorFaceBox previousFace;
    TwoWords<std::uint64_t> previousTimestamp;
    sCIspFwDetectorTemporalFilterCheckpoint distanceFilter;
    float lastDistance;
    std::uint32_t lastFpdStatus;
    TwoWords<std::uint64_t> lastDistanceTimestamp, fpdTimestamp;
};

struct sCIspFwDetectorUxFeedbackMetaData {
    std::uint8_t singleFrameMode;
    float minValidFraction;
    float depthDist; ///< by this frame; -1: none
    TwoWords<std::uint64_t> depthTimestamp, frameTimestamp;
    std::uint32_t fpdStatus;
    sCIspFwDetectorUxFeedbackProcCheckpoint checkpoint;
};
static_assert(sizeof(sCIspFwDetectorUxFeedbackMetaData) == 108);

/// The lowest one names the reason.
enum eCIspFwDetectorEngagement : std::uint32_t {
    CISP_FW_DETECTOR_NO_FACE = 1 << 0,
    CISP_FW_DETECTOR_TOO_CLOSE = 1 << 1,
    CISP_FW_DETECTOR_TOO_FAR = 1 << 2,
    CISP_FW_DETECTOR_POSE_OUT_OF_RANGE = 1 << 3,
    CISP_FW_DETECTOR_NO_ATTENTION = 1 << 4,
    CISP_FW_DETECTOR_FACE_OCCLUDED = 1 << 5,
    CISP_FW_DETECTOR_CAMERA_OBSTRUCTED = 1 << 6,
    CISP_FW_DETECTOR_OUT_OF_FOV = 1 << 7,
    CISP_FW_DETECTOR_DEPTH_OBSTRUCTED = 1 << 8,
    CISP_FW_DETECTOR_FPD_FAILED = 1 << 9,
};

struct sCIspFwDetectorCrop {
    std::int16_t x, y;
    std::uint16_t width, height;
};

struct sCIspFwDetectorADResult {
    std::uint32_t faceId;     ///< among those of sCIspFwDetectorFDResults
    sCIspFwDetectorCrop crop; ///< what the networks saw
    // Scores are 0 to 1; -1: not measured.
    std::uint8_t hasAttn;
    float attnScore;
    std::uint8_t hasGlasses;
    float glassesScore;
    std::uint8_t hasEyesClosed;
    float eyesClosedScore;
    struct {
        float x, y, score;
    } gazePoint;
    float angles[4]; ///< only recorded test values have them
    sCIspFwDetectorFacialLandmarks landmarks;
    std::uint8_t hasOcclusion;
    float occlusion[12][12]; ///< of the crop, row by row
    std::uint32_t occlusionFlags;
    float occlusionValues[4]; ///< the eyes, the nose and the mouth
};
static_assert(offsetof(sCIspFwDetectorADResult, landmarks) == 64 &&
              sizeof(sCIspFwDetectorADResult) == 748);

struct sCIspFwDetectorADResults {
    char version[8], libVersion[8];
    sCIspFwDetectorADResult results[1];
    std::uint32_t numResults;
    std::uint8_t isUserEngaged;
    std::uint32_t engagementStatus; ///< of eCIspFwDetectorEngagement; 0: engaged
    std::uint32_t uxFeedback;
    std::uint8_t hasAttnOutput, hasLoOutput;
    float eyesOpenThreshold;
    sCIspFwDetectorAdPostProcCheckpoint checkpoint;
    std::uint32_t flags;
    sCIspFwDetectorUxFeedbackMetaData ux;
};
static_assert(offsetof(sCIspFwDetectorADResults, numResults) == 764 &&
              offsetof(sCIspFwDetectorADResults, checkpoint) == 788 &&
              sizeof(sCIspFwDetectorADResults) == 936);

struct sCIspFwDetectorOdPostProcCheckpoint {
    std::uint8_t hasInput;
    float pixelThreshold, obstructionThreshold;
    std::uint8_t singleFrameMode;
    TwoWords<std::uint64_t> lastTimestamp, timeSinceLast;
    sCIspFwDetectorTemporalFilterCheckpoint filter;
};

struct sCIspFwDetectorOdResults {
    char version[8], libVersion[8];
    std::uint8_t isCameraObstructed;
    float score; ///< the covered share; -1: nobody has looked
    sCIspFwDetectorOdPostProcCheckpoint checkpoint;
};
static_assert(sizeof(sCIspFwDetectorOdResults) == 68);
