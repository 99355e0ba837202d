#pragma once
// What the user could do better, and how far away he is by a frame of depths.

#include "camera/filters/DCN/modules/fd/buffers.h"
#include "camera/filters/DCN/modules/fd/platforms.h"
#include "camera/filters/DCN/modules/fd/temporal_filters.h"

/// What a frame of depths says of itself.
enum FwDetectorFpdStatus : std::uint32_t {
    kFwDetectorFpdStatusUnknown,
    kFwDetectorFpdStatusPassed,
    kFwDetectorFpdStatusFailed,
};

enum eFwDetectorUxFeedback : std::uint32_t {
    kFwDetectorUxFeedbackNone = 0,
    kFwDetectorUxFeedbackTooClose = 2,
    kFwDetectorUxFeedbackTooFar = 4,
    kFwDetectorUxFeedbackObstructed = 64,
    kFwDetectorUxFeedbackPose = 1024, ///< the face is turned away, but not far
};

struct FwDetectorUxFeedbackProcConfig {
    std::uint32_t imgHeight, imgWidth; ///< of the picture that faces are in
    std::uint16_t minDepth, maxDepth;
    float minValidFraction; ///< so many samples have to have a depth
};
static_assert(sizeof(FwDetectorUxFeedbackProcConfig) == 16);

/// Timestamps are time codes.
class FwDetectorUxFeedbackProc {
  public:
    bool start(const FwDetectorUxFeedbackProcConfig& config, bool singleFrameMode,
               SysPlatformId id);
    /// The last of a frame's steps: completes `ad`. Depths have 3 fraction bits.
    bool process(const FwDetectorBuffer& depth, std::uint64_t depthTimestamp,
                 std::uint64_t frameTimestamp, FwDetectorFpdStatus fpdStatus,
                 const sCIspFwDetectorFace& face, const sCIspFwDetectorOdResults& od,
                 sCIspFwDetectorADResults& ad);
    /// The median in the middle of the face. 0: most of it has no depth.
    float computeDepthDistance(const FwDetectorBuffer& depth,
                               const sCIspFwDetectorBoundingBox& box);

  private:
    static constexpr std::uint32_t samples_a_side = 28;

    void Age(std::uint64_t frameTimestamp);
    void Measure(const FwDetectorBuffer& depth, std::uint64_t depthTimestamp,
                 const sCIspFwDetectorFace& face);

    FwDetectorUxFeedbackProcConfig config_ = {};
    bool singleFrameMode_ = false;
    bool hasPrevious_ = false;
    sCIspFwDetectorFaceBox previousFace_ = {};
    std::uint64_t previousTimestamp_ = 0;
    FwDetectorDblExpTemporalFilter distanceFilter_;
    float lastDistance_ = -1; ///< -1: none
    FwDetectorFpdStatus lastFpdStatus_ = kFwDetectorFpdStatusUnknown;
    std::uint64_t lastDistanceTimestamp_ = 0, fpdTimestamp_ = 0;
    std::uint16_t samples_[samples_a_side * samples_a_side] = {};
};
