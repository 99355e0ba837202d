#include "camera/filters/DCN/modules/fd/attention_post_processor.h"

#include "arch/saturate.h"
#include "camera/filters/DCN/modules/fd/refuse.h"
#include "camera/filters/DCN/modules/fd/turns.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

/// The middle of the landmarks' map is as large as the face; the rest of the crop lies around it.
constexpr std::uint32_t window_first = 2, window_size = 12;

FwDetectorMap occlusion_map(const FwDetectorBuffer& heatMap) {
    return {heatMap.Row<const float>(0) + kFwDetectorLoOcclusion,
            kFwDetectorLoChannels * std::uint32_t{sizeof(float)}, heatMap.rowBytes,
            kFwDetectorLoSize};
}

FwDetectorMap window_of(FwDetectorMap map) {
    map.data = &map.At(window_first, window_first);
    map.size = window_size;
    return map;
}

/// The grid is of the picture, the map upright.
void fwDetectorCopyOcclusionGrid(const FwDetectorMap& window,
                                 eCIspFwDetectorFaceOrientation orientation,
                                 float (&grid)[window_size][window_size]) {
    constexpr std::uint32_t last = window_size - 1;
    for (std::uint32_t y = 0; y < window_size; ++y)
        for (std::uint32_t x = 0; x < window_size; ++x) {
            const auto to =
                fwDetectorTurnBack(orientation, FwDetectorArea<std::uint32_t>{x, y}, last, last);
            grid[to.y][to.x] = window.At(x, y);
        }
}

} // namespace

bool FwDetectorMtPostProc::start(const FwDetectorMtPostProcConfig& config,
                                 const FwDetectorAdPreProcParams& params,
                                 FwDetectorMtPostProcState& state, SysPlatformId id) {
    if (!fwDetectorIsKnown(id)) return false;
    if (config.inputMax <= config.inputMin)
        return fwDetectorRefuse("Invalid FwDetectorMtPostProc input range!\n");
    PELLUM_CHECK_TEXT(ASSERT, "Invalid FD score threshold!",
                      0 < config.fdScoreThreshold && config.fdScoreThreshold < 1);
    platform_ = id;
    config_ = config;
    params_ = params;
    constexpr auto size = kFwDetectorLoSize;
    heatMap_ = FwDetectorBuffer::Floats(state.heatMap[0], size, size * kFwDetectorLoChannels);
    mask_ = FwDetectorBuffer::Floats(state.mask[0], size, size);
    dilated_ = FwDetectorBuffer::Floats(state.dilated[0], size, size);
    adStart(config);
    return true;
}

bool FwDetectorMtPostProc::process(const FwDetectorMetaBuffer& attn, const FwDetectorMetaBuffer& lo,
                                   std::uint32_t flags, std::uint32_t faceIndex,
                                   sCIspFwDetectorFace& face, sCIspFwDetectorADResults& results) {
    results.hasAttnOutput = attn.data != nullptr;
    results.hasLoOutput = lo.data != nullptr;
    recordAttentionCheckpoint(results.checkpoint);
    results.flags = flags;
    face.detectedBox = face.Box();
    fwDetectorCopyVersion(results.libVersion);
    std::memcpy(results.version, config_.version, sizeof(results.version));

    if (face.orientation == CISP_FW_DETECTOR_FACE_ORIENTATION_UNKNOWN ||
        face.orientation > CISP_FW_DETECTOR_FACE_ORIENTATION_DOWN)
        return fwDetectorRefuse("Invalid face orientation (%d)!\n", face.orientation);
    if (attn.numOffsets != params_.numAttnOutputs)
        return fwDetectorRefuse("Unexpected number of offsets: %d!\n", attn.numOffsets);
    FwDetectorBuffer buffers[2];
    if (!fwDetectorBuffersFromMetaBuffer(attn, params_.attnOutputs, params_.numAttnOutputs,
                                         buffers) ||
        !postProcessAttention(buffers, params_.numAttnOutputs, faceIndex, face, results) ||
        !fwDetectorBuffersFromMetaBuffer(lo, params_.loOutputs, params_.numLoOutputs, buffers) ||
        !postProcessLO(buffers, params_.numLoOutputs, face, results.results[0]))
        return false;
    setEngagementStatus(face, results, (flags & kStrict) != 0);
    return true;
}

sCIspFwDetectorCrop FwDetectorMtPostProc::CropOf(const sCIspFwDetectorBoundingBox& face) const {
    struct Axis {
        std::int32_t first, last;
        Axis(float from, float side, std::uint32_t picture) {
            const auto end = static_cast<std::int32_t>(picture);
            const auto nearest = [](float at) {
                return arch::saturate<std::int32_t>(std::round(at));
            };
            first = std::clamp(nearest(from), 0, end - 1);
            last = std::clamp(nearest(from + side), first, end);
        }
    };
    const FwDetectorFaceSquare square(face);
    const Axis x(square.x, square.side, config_.imgWidth);
    const Axis y(square.y, square.side, config_.imgHeight);
    return {static_cast<std::int16_t>(x.first), static_cast<std::int16_t>(y.first),
            static_cast<std::uint16_t>(x.last - x.first),
            static_cast<std::uint16_t>(y.last - y.first)};
}

// --- landmarks -----------------------------------------------------------------------------------

bool FwDetectorMtPostProc::postProcessLO(const FwDetectorBuffer* buffers, std::uint32_t count,
                                         sCIspFwDetectorFace& face,
                                         sCIspFwDetectorADResult& result) {
    if (count != 1)
        return fwDetectorRefuse("Unexpected number of LO buffers provided(%u)!\n", count);
    if (buffers[0].data == nullptr) {
        result.hasOcclusion = 0;
        return true;
    }
    if (!(config_.loMax > config_.loMin))
        return fwDetectorRefuse("Landmark/occlusion disabled in FwDetectorMtPostProc!\n");

    FillHeatMap(buffers[0]);
    FwDetectorLandmark landmarks[kFwDetectorLandmarks];
    for (std::uint32_t channel = 0; channel < kFwDetectorLandmarks; ++channel)
        landmarks[channel] = fwDetectorLocateLandmark(heatMap_, channel);

    // Only what covers the face counts, not what lies around it.
    constexpr float any_landmark = 0.2f;
    fwDetectorSumLandmarks(heatMap_, kFwDetectorLoOcclusion, mask_);
    fwDetectorDilateBox3x3(mask_, dilated_);
    fwDetectorErodeBox3x3(dilated_, mask_);
    fwDetectorFilterOuterOcclusion(mask_, heatMap_, kFwDetectorLoOcclusion, any_landmark);
    FwDetectorMap window = window_of(occlusion_map(heatMap_));
    result.hasOcclusion = occlusionFlag(window, landmarks, config_.occlusionThreshold,
                                        result.occlusionFlags, result.occlusionValues);

    for (std::size_t i = 0; i < kFwDetectorLandmarks; ++i) {
        const auto at = fwDetectorTurnBack(
            face.orientation, FwDetectorArea<float>{landmarks[i].x, landmarks[i].y}, 1.0f, 1.0f);
        const bool isUpright = face.orientation == CISP_FW_DETECTOR_FACE_ORIENTATION_UP;
        result.landmarks.points[i] = {
            at.x * static_cast<float>(result.crop.width) + static_cast<float>(result.crop.x),
            at.y * static_cast<float>(result.crop.height) + static_cast<float>(result.crop.y),
            isUpright ? landmarks[i].score : 0};
    }
    if (config_.loRegressBox != 0 && RefineBox(face, result)) {
        CentreOnFace(face, result);
        window = window_of(
            {mask_.Row<const float>(0), sizeof(float), mask_.rowBytes, kFwDetectorLoSize});
    }
    fwDetectorCopyOcclusionGrid(window, face.orientation, result.occlusion);
    return true;
}

void FwDetectorMtPostProc::FillHeatMap(FwDetectorBuffer output) {
    if (config_.loPixelFormat != kFwDetectorBufferPixelFormatTypeFloat) {
        output.pixelFormat = kFwDetectorBufferPixelFormatTypeInt8;
        output.scale = (config_.loMax - config_.loMin) / 255;
        output.offset = 0;
        fwDetectorChwInt8ToHwcFloat(output, heatMap_, kFwDetectorLoChannels, kFwDetectorLoSize,
                                    kFwDetectorLoSize);
        output = heatMap_;
    }
    sigmoidFloatToFloat(output, heatMap_);
}

/// False when the box stays as it was detected.
bool FwDetectorMtPostProc::RefineBox(sCIspFwDetectorFace& face,
                                     const sCIspFwDetectorADResult& result) const {
    using Area = FwDetectorArea<float>;
    const auto upright = [&](const Area& it) {
        return fwDetectorTurnUpright(face.orientation, it, 0.0f, 0.0f);
    };
    FwDetectorLandmark points[kFwDetectorLandmarks];
    std::ranges::transform(result.landmarks.points, points, [&](const FwDetectorLandmark& it) {
        const Area at = upright({it.x, it.y});
        return FwDetectorLandmark{at.x, at.y, it.score};
    });
    sCIspFwDetectorBoundingBox box = face.boundingBox;
    Area area = upright({box.x, box.y, box.width, box.height});
    if (!fwDetectorFaceBBoxRegress(points, box.score, config_.fdScoreThreshold, area.x, area.y,
                                   area.width, area.height))
        return false;
    area = fwDetectorTurnBack(face.orientation, area, 0.0f, 0.0f);
    box.x = area.x, box.y = area.y, box.width = area.width, box.height = area.height;
    if (!fwDetectorIsVisible(box, config_.imgWidth, config_.imgHeight)) return false;
    face.boundingBox = box;
    return true;
}

/// The mask becomes the occlusion map of the crop that the face has now.
void FwDetectorMtPostProc::CentreOnFace(const sCIspFwDetectorFace& face,
                                        const sCIspFwDetectorADResult& result) {
    const sCIspFwDetectorCrop seen = result.crop, wanted = CropOf(face.boundingBox);
    const auto share = [](int part, int whole) {
        return static_cast<float>(part) / static_cast<float>(whole);
    };
    const FwDetectorArea<float> view = fwDetectorTurnUpright(
        face.orientation,
        {share(wanted.x - seen.x, seen.width), share(wanted.y - seen.y, seen.height),
         share(wanted.width, seen.width), share(wanted.height, seen.height)},
        1.0f, 1.0f);
    const auto centre = [](std::uint32_t pixel) {
        return (static_cast<float>(pixel) + 0.5f) / kFwDetectorLoSize;
    };
    const FwDetectorMap occlusion = occlusion_map(heatMap_);
    for (std::uint32_t y = 0; y < mask_.height; ++y)
        for (std::uint32_t x = 0; x < mask_.width; ++x)
            mask_.At<float>(x, y) =
                occlusion.Sample(view.x + centre(x) * view.width, view.y + centre(y) * view.height);
}

// --- attention -----------------------------------------------------------------------------------

void FwDetectorMtPostProc::setEngagementStatus(const sCIspFwDetectorFace& face,
                                               sCIspFwDetectorADResults& results,
                                               bool strict) const {
    const FwDetectorPlatformGroup group = fwDetectorGroupOf(platform_);
    const bool isA = group == FwDetectorPlatformGroup::A, isB = group == FwDetectorPlatformGroup::B;
    const bool hasStrictLimits = strict && (isA || isB);
    const float nearest = hasStrictLimits ? 250 : 200;
    const float farthest = hasStrictLimits ? 500 : isA ? 650 : 600;
    sCIspFwDetectorADResult& result = results.results[0];

    std::uint32_t status = 0;
    if (face.boundingBox.isFaceDetected == 0) status |= CISP_FW_DETECTOR_NO_FACE;
    if (face.distance < nearest)
        status |= CISP_FW_DETECTOR_TOO_CLOSE;
    else if (face.distance > farthest)
        status |= CISP_FW_DETECTOR_TOO_FAR;
    if (isA && face.orientation != CISP_FW_DETECTOR_FACE_ORIENTATION_UP)
        status |= CISP_FW_DETECTOR_POSE_OUT_OF_RANGE;
    if (result.hasAttn == 0) status |= CISP_FW_DETECTOR_NO_ATTENTION;

    const float lowest = strict || isB ? -45 : -55;
    if (!(std::abs(face.pose[1]) <= 25 && face.pose[0] >= lowest && face.pose[0] <= 5)) {
        status |= CISP_FW_DETECTOR_POSE_OUT_OF_RANGE;
        if (isB && (results.flags & kKeepAttention) == 0) result.hasAttn = 0;
    }
    if (result.hasOcclusion != 0) status |= CISP_FW_DETECTOR_FACE_OCCLUDED;

    results.uxFeedback = 0;
    results.isUserEngaged = status == 0 || (status == CISP_FW_DETECTOR_FACE_OCCLUDED && !strict);
    results.engagementStatus = status;
}

void FwDetectorMtPostProcAdEyes::adStart(const FwDetectorMtPostProcConfig& config) {
    eyesClosedThreshold_ = config.eyesClosedThreshold;
    eyesFilter_.Restart();
}

bool FwDetectorMtPostProcAdEyes::postProcessAttention(const FwDetectorBuffer* buffers,
                                                      std::uint32_t count, std::uint32_t faceIndex,
                                                      const sCIspFwDetectorFace& face,
                                                      sCIspFwDetectorADResults& results) {
    constexpr float not_measured = -1;
    sCIspFwDetectorADResult& result = results.results[0];
    result.crop = CropOf(face.boundingBox);
    results.numResults = 1;
    result.faceId = faceIndex;
    results.eyesOpenThreshold = 1 - eyesClosedThreshold_;
    if (count != 1)
        return fwDetectorRefuse("AD: Unexpected number of network outputs: %d\n", count);

    result.hasGlasses = 0, result.glassesScore = not_measured;
    result.gazePoint = {0, 0, not_measured};
    const FwDetectorBuffer& logits = buffers[0];
    if (logits.data == nullptr) {
        result.hasAttn = 1, result.attnScore = not_measured;
        result.hasEyesClosed = 0, result.eyesClosedScore = not_measured;
        if (face.newTrack != 0) eyesFilter_.Restart(); // only this frame says so
        return true;
    }
    if (logits.width != 1 || logits.height != 2)
        return fwDetectorRefuse("attnInput buffer size incorrect (expected w x h: %d x %d, actual "
                                "%d x %d)\n",
                                1, 2, logits.width, logits.height);

    const float score = computeEyesClosedScore(logits, face.newTrack != 0);
    result.eyesClosedScore = score;
    result.attnScore = 1 - score;
    result.hasEyesClosed = eyesClosedThreshold_ <= score;
    result.hasAttn = eyesClosedThreshold_ > score;
    return true;
}

/// `reset`: the face is another one.
float FwDetectorMtPostProcAdEyes::computeEyesClosedScore(const FwDetectorBuffer& logits,
                                                         bool reset) {
    const auto logit = [&](std::uint32_t row) {
        return logits.scale * logits.At<const std::int8_t>(0, row) + logits.offset;
    };
    const float open = logit(0), closed = logit(1), most = std::max(open, closed);
    const float odds = std::exp(closed - most);
    if (reset) eyesFilter_.Restart();
    return eyesFilter_.filter(odds / (std::exp(open - most) + odds));
}
