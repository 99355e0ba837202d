#include "camera/filters/DCN/modules/fd/user_feedback.h"

#include "arch/saturate.h"
#include "camera/filters/DCN/modules/fd/images.h"
#include "camera/filters/DCN/modules/fd/refuse.h"
#include "camera/numerics/heapsort.h"

#include <cmath>

namespace {

constexpr std::uint64_t longest_use = 3'000'000; ///< of a distance or a status
constexpr float too_close = 200, too_far = 600;

std::int32_t is_deeper(const void* a, const void* b) {
    return *static_cast<const std::uint16_t*>(a) > *static_cast<const std::uint16_t*>(b);
}

constexpr bool is_between(float value, float low, float high) {
    return low < value && value < high;
}

/// So little that the user can correct it.
bool is_slightly_turned(const float (&pose)[3]) {
    return (is_between(pose[1], -50, 50) &&
            (is_between(pose[0], -70, -45) || is_between(pose[0], 5, 20))) ||
           (is_between(pose[0], -60, 20) &&
            (is_between(pose[1], -50, -25) || is_between(pose[1], 25, 50)));
}

} // namespace

bool FwDetectorUxFeedbackProc::start(const FwDetectorUxFeedbackProcConfig& config,
                                     bool singleFrameMode, SysPlatformId id) {
    if (!fwDetectorIsKnown(id)) return false;
    if (config.imgWidth == 0 || config.imgHeight == 0)
        return fwDetectorRefuse("Invalid original image width or height!\n");
    if (config.maxDepth < config.minDepth) return fwDetectorRefuse("Invalid depth value range!\n");
    config_ = config;
    singleFrameMode_ = singleFrameMode;
    hasPrevious_ = false;
    previousTimestamp_ = lastDistanceTimestamp_ = fpdTimestamp_ = 0;
    distanceFilter_.Restart();
    lastDistance_ = -1;
    lastFpdStatus_ = kFwDetectorFpdStatusUnknown;
    return true;
}

float FwDetectorUxFeedbackProc::computeDepthDistance(const FwDetectorBuffer& depth,
                                                     const sCIspFwDetectorBoundingBox& box) {
    constexpr float inset = 0.3578125f; // on each side
    struct Axis {
        float first, step;
        Axis(float from, float size, float scale)
            : first(scale * from + scale * size * inset),
              step((scale * (from + size) - scale * size * inset - first) / (samples_a_side - 1)) {}
        std::uint32_t at(std::uint32_t n) const {
            return arch::saturate<std::uint32_t>(std::round(first + step * static_cast<float>(n)));
        }
    };
    const auto ratio = [](std::uint32_t part, std::uint32_t whole) {
        return static_cast<float>(part) / static_cast<float>(whole);
    };
    const Axis x(box.x, box.width, ratio(depth.width, config_.imgWidth));
    const Axis y(box.y, box.height, ratio(depth.height, config_.imgHeight));

    std::uint32_t count = 0;
    for (std::uint32_t row = 0; row < samples_a_side; ++row) {
        if (y.at(row) >= depth.height) continue;
        const auto* const depths = depth.Row<const std::uint16_t>(y.at(row));
        for (std::uint32_t column = 0; column < samples_a_side; ++column) {
            if (x.at(column) >= depth.width) continue;
            const auto sample = static_cast<std::uint16_t>(depths[x.at(column)] >> 3);
            if (sample >= config_.minDepth && sample <= config_.maxDepth)
                samples_[count++] = sample;
        }
    }
    if (count == 0 || ratio(count, std::size(samples_)) < config_.minValidFraction) return 0;
    bmHeapsort(samples_, count, sizeof(*samples_), is_deeper);
    return static_cast<float>(samples_[(count - 1) / 2] + samples_[count / 2]) / 2;
}

/// What is too old is forgotten.
void FwDetectorUxFeedbackProc::Age(std::uint64_t frameTimestamp) {
    if (singleFrameMode_ || frameTimestamp - lastDistanceTimestamp_ > longest_use)
        lastDistance_ = -1;
    if (singleFrameMode_ || frameTimestamp - fpdTimestamp_ > longest_use)
        lastFpdStatus_ = kFwDetectorFpdStatusUnknown;
}

void FwDetectorUxFeedbackProc::Measure(const FwDetectorBuffer& depth, std::uint64_t depthTimestamp,
                                       const sCIspFwDetectorFace& face) {
    lastDistance_ = computeDepthDistance(depth, face.boundingBox);
    if (singleFrameMode_ || !(lastDistance_ > 0)) return;
    if (hasPrevious_ && (depthTimestamp - previousTimestamp_ > fwDetectorLongestGap ||
                         !fwDetectorSameFace(previousFace_.boundingBox, face.boundingBox)))
        distanceFilter_.Restart();
    lastDistance_ = distanceFilter_.filter(lastDistance_);
    previousFace_ = face.Box();
    previousTimestamp_ = depthTimestamp;
    hasPrevious_ = true;
}

bool FwDetectorUxFeedbackProc::process(const FwDetectorBuffer& depth, std::uint64_t depthTimestamp,
                                       std::uint64_t frameTimestamp, FwDetectorFpdStatus fpdStatus,
                                       const sCIspFwDetectorFace& face,
                                       const sCIspFwDetectorOdResults& od,
                                       sCIspFwDetectorADResults& ad) {
    sCIspFwDetectorUxFeedbackMetaData& ux = ad.ux = {};
    ux.singleFrameMode = singleFrameMode_;
    ux.minValidFraction = config_.minValidFraction;
    ux.depthDist = -1;
    ux.depthTimestamp = depthTimestamp, ux.frameTimestamp = frameTimestamp;
    ux.fpdStatus = fpdStatus;
    ux.checkpoint.hasPrevious = hasPrevious_;
    ux.checkpoint.previousFace = previousFace_;
    ux.checkpoint.previousTimestamp = previousTimestamp_;
    ux.checkpoint.distanceFilter = distanceFilter_.Checkpoint();
    ux.checkpoint.lastDistance = lastDistance_;
    ux.checkpoint.lastFpdStatus = lastFpdStatus_;
    ux.checkpoint.lastDistanceTimestamp = lastDistanceTimestamp_;
    ux.checkpoint.fpdTimestamp = fpdTimestamp_;

    Age(frameTimestamp);
    if (fpdStatus != kFwDetectorFpdStatusUnknown)
        lastFpdStatus_ = fpdStatus, fpdTimestamp_ = frameTimestamp;

    // A face without results is one that couldn't be judged.
    const bool hasFace = face.boundingBox.isFaceDetected != 0 && ad.numResults != 0;
    if (!hasFace) {
        hasPrevious_ = false;
        previousTimestamp_ = 0;
        distanceFilter_.Restart();
    } else if (depth.data != nullptr && depth.width != 0 && depth.height != 0 &&
               frameTimestamp - depthTimestamp <= fwDetectorLongestGap) {
        Measure(depth, depthTimestamp, face);
        lastDistanceTimestamp_ = frameTimestamp;
        ux.depthDist = lastDistance_;
    }

    const bool isObstructed = !hasFace && od.isCameraObstructed != 0;
    const bool isDepthObstructed = lastDistance_ == 0;
    const bool hasFailed = lastFpdStatus_ == kFwDetectorFpdStatusFailed;
    if (isObstructed) ad.engagementStatus |= CISP_FW_DETECTOR_CAMERA_OBSTRUCTED;
    if (isDepthObstructed) ad.engagementStatus |= CISP_FW_DETECTOR_DEPTH_OBSTRUCTED;
    if (hasFailed) ad.engagementStatus |= CISP_FW_DETECTOR_FPD_FAILED;
    if (isDepthObstructed || hasFailed) ad.isUserEngaged = 0;

    if (isDepthObstructed || hasFailed || isObstructed)
        ad.uxFeedback = kFwDetectorUxFeedbackObstructed;
    else if (lastDistance_ > 0 && lastDistance_ < too_close)
        ad.uxFeedback = kFwDetectorUxFeedbackTooClose;
    else if (hasFace && face.distance > too_far)
        ad.uxFeedback = kFwDetectorUxFeedbackTooFar;
    else if (hasFace && (ad.engagementStatus & CISP_FW_DETECTOR_POSE_OUT_OF_RANGE) != 0 &&
             ad.results[0].hasEyesClosed == 0 && is_slightly_turned(face.pose))
        ad.uxFeedback = kFwDetectorUxFeedbackPose;
    else
        ad.uxFeedback = kFwDetectorUxFeedbackNone;
    return true;
}
