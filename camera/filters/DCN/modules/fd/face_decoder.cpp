#include "camera/filters/DCN/modules/fd/face_decoder.h"

#include "camera/filters/DCN/modules/fd/images.h"
#include "camera/filters/DCN/modules/fd/matrices.h"
#include "camera/filters/DCN/modules/fd/refuse.h"
#include "camera/numerics/exponential.h"
#include "camera/numerics/heapsort.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float half_turn = 3.1415927f;

/// An anchor's centre, in pixels of the network's input.
struct AnchorAxis {
    float first, step;
    constexpr float at(std::uint32_t n) const { return first + step * static_cast<float>(n); }
};
constexpr AnchorAxis anchor_columns{15, 30}, anchor_rows{16, 32};

eCIspFwDetectorFaceOrientation orientation_of(float angle) {
    if (angle < -135 || angle > 135) return CISP_FW_DETECTOR_FACE_ORIENTATION_DOWN;
    if (angle > 45) return CISP_FW_DETECTOR_FACE_ORIENTATION_LEFT;
    return angle >= -45 ? CISP_FW_DETECTOR_FACE_ORIENTATION_UP
                        : CISP_FW_DETECTOR_FACE_ORIENTATION_RIGHT;
}

std::int32_t is_less_sure(const void* a, const void* b) {
    const auto score = [](const void* it) {
        return static_cast<const sCIspFwDetectorFace*>(it)->boundingBox.score;
    };
    return score(b) > score(a);
}

} // namespace

bool FwDetectorFdDecoder::start(const FwDetectorFdDecoderConfig& config,
                                const FwDetectorBuffer (&bins)[4],
                                const FwDetectorBuffer& scratchBuffer, bool singleFrameMode,
                                const sCIspFwDetectorFdFov& fov) {
    PELLUM_CHECK_TEXT(ASSERT, "Invalid image size!", config.imgWidth && config.imgHeight);
    PELLUM_CHECK_TEXT(ASSERT, "FwDetectorFdDecoder already started!", isStopped());
    if (scratchBuffer.Size() < sizeof(Scratch))
        return fwDetectorRefuse("scratchBuffer too small (%d < %d)!\n",
                                static_cast<int>(scratchBuffer.Size()),
                                static_cast<int>(sizeof(Scratch)));
    config_ = config;
    total_ = 0;
    for (std::uint32_t group = 0; group < FD_GROUPS; ++group) {
        first_[group] = total_;
        total_ += config.groupSize[group];
    }
    std::ranges::copy(bins, bins_);
    const FwDetectorBuffer& angles = bins_[FD_GROUP_ANGLE - FD_GROUP_POSE0];
    for (std::uint32_t i = 0; i < config.groupSize[FD_GROUP_ANGLE]; ++i) {
        const float angle = angles.At<float>(i, 0) * half_turn / 180;
        cosTable_[i] = std::cos(angle);
        sinTable_[i] = std::sin(angle);
    }
    auto* const scratch = static_cast<Scratch*>(scratchBuffer.data);
    m_sortBuf = scratch->candidates;
    m_selectBuf = scratch->kept;
    singleFrameMode_ = singleFrameMode;
    fov_ = fov;
    ForgetTrack();
    return true;
}

bool FwDetectorFdDecoder::process(const FwDetectorBuffer& input, std::uint64_t timestamp,
                                  eCIspFwDetectorFdSensitivity sensitivity,
                                  sCIspFwDetectorFDResults& results, float& threshold) {
    const bool isSensitive = sensitivity == CISP_FW_DETECTOR_FD_SENSITIVITY_HIGH;
    PELLUM_CHECK_TEXT(ASSERT, "Invalid sensitivity!",
                      isSensitive || sensitivity == CISP_FW_DETECTOR_FD_SENSITIVITY_DEFAULT);
    fwDetectorCopyVersion(results.libVersion);
    results.numResults = results.numResultsInFov = 0;

    const float detectScore = isSensitive
                                  ? std::min(config_.detectScore, config_.highSensitivityScore)
                                  : config_.detectScore;
    std::uint32_t candidates = 0;
    if (!FindCandidates(input, detectScore, candidates)) return false;
    if (candidates == 0) return true;
    KeepApart(candidates, results);

    const auto select = [&](float score) {
        threshold = score;
        return selectFace(results.faces, results.numResults, score, results.numResultsInFov);
    };
    std::uint32_t selected = select(config_.selectScore);
    if (selected == results.numResults && isSensitive)
        selected = select(config_.highSensitivityScore);
    if (selected == results.numResults) {
        ForgetTrack();
        return true;
    }
    sCIspFwDetectorFace& face = results.faces[selected];
    face.boundingBox.isFaceDetected = 1;
    if (singleFrameMode_)
        face.newTrack = 1;
    else
        Follow(face, timestamp);
    return true;
}

bool FwDetectorFdDecoder::FindCandidates(const FwDetectorBuffer& input, float threshold,
                                         std::uint32_t& count) {
    const std::uint32_t columns = input.width / total_;
    PELLUM_CHECK_TEXT(ASSERT, "Incorrect FW_DETECTOR_FD_MAX_CANDIDATES value!",
                      input.height * columns == FW_DETECTOR_FD_MAX_CANDIDATES);
    for (std::uint32_t row = 0; row < input.height; ++row)
        for (std::uint32_t column = 0; column < columns; ++column) {
            float* const anchor = input.Row<float>(row) + std::size_t{column} * total_;
            const float* const logits = anchor + first_[FD_GROUP_CLASS];
            const float most = std::max(logits[0], logits[1]);
            const float face = std::exp(logits[1] - most);
            const float score = face / (std::exp(logits[0] - most) + face);
            if (score < threshold) continue;
            if (count == FW_DETECTOR_FD_MAX_CANDIDATES)
                return fwDetectorRefuse("FD decoder: too many candidates!\n");
            Decode(anchor, column, row, score, m_sortBuf[count++]);
        }
    return true;
}

void FwDetectorFdDecoder::Decode(float* anchor, std::uint32_t column, std::uint32_t row,
                                 float score, sCIspFwDetectorFace& face) {
    const auto probabilities = [&](eFwDetectorFdGroup group) {
        return FwDetectorBuffer::Floats(Probabilities(anchor, group), 1, config_.groupSize[group]);
    };
    const auto expected = [&](eFwDetectorFdGroup group) {
        return fwDetectorVectorDot(probabilities(group), bins_[group - FD_GROUP_POSE0]);
    };
    const std::uint32_t angles = config_.groupSize[FD_GROUP_ANGLE];
    const FwDetectorBuffer ofAngle = probabilities(FD_GROUP_ANGLE);
    const float across =
        fwDetectorVectorDot(ofAngle, FwDetectorBuffer::Floats(cosTable_, 1, angles));
    const float along =
        fwDetectorVectorDot(ofAngle, FwDetectorBuffer::Floats(sinTable_, 1, angles));
    const float angle = std::atan2(along, across) * 180 / half_turn;

    const auto ratio = [](std::uint32_t net, std::uint32_t image) {
        return static_cast<float>(net) / static_cast<float>(image);
    };
    const float scale = std::min(ratio(config_.netWidth, config_.imgWidth),
                                 ratio(config_.netHeight, config_.imgHeight));
    const float* const box = anchor + first_[FD_GROUP_BOX]; // its centre from the anchor, its size
    face = {};
    face.boundingBox = {0,
                        (anchor_columns.at(column) + box[0] - 0.5f * box[2]) / scale,
                        (anchor_rows.at(row) + box[1] - 0.5f * box[3]) / scale,
                        box[2] / scale,
                        box[3] / scale,
                        score};
    face.orientation = orientation_of(angle);
    face.pose[0] = expected(FD_GROUP_POSE0);
    face.pose[1] = expected(FD_GROUP_POSE1);
    face.pose[2] = angle;
    face.distance = expected(FD_GROUP_DISTANCE);
}

/// In the place of the logits.
float* FwDetectorFdDecoder::Probabilities(float* anchor, eFwDetectorFdGroup group) const {
    const std::uint32_t count = config_.groupSize[group];
    float* const values = anchor + first_[group];
    const float most = *std::max_element(values, values + count);
    numerics::by_fours(
        count, values, [most](numerics::Four it) { return numerics::exponential(it - most); },
        values);
    float sum = 0;
    for (std::uint32_t i = 0; i < count; ++i)
        sum += values[i];
    for (std::uint32_t i = 0; i < count; ++i)
        values[i] /= sum;
    return values;
}

/// The surest candidates, and none that is the same face as a surer one.
void FwDetectorFdDecoder::KeepApart(std::uint32_t candidates, sCIspFwDetectorFDResults& results) {
    bmHeapsort(m_sortBuf, candidates, sizeof(*m_sortBuf), is_less_sure);
    const auto isKnown = [this](const sCIspFwDetectorFace& face) {
        return [this, &face](std::uint32_t kept) {
            return fwDetectorSameFace(face.boundingBox, m_sortBuf[kept].boundingBox);
        };
    };
    for (std::uint32_t i = 0; i < candidates && results.numResults < CISP_FWDETECTOR_FD_MAX_RESULTS;
         ++i) {
        if (std::any_of(m_selectBuf, m_selectBuf + results.numResults, isKnown(m_sortBuf[i])))
            continue;
        m_selectBuf[results.numResults] = i;
        results.faces[results.numResults++] = m_sortBuf[i];
    }
}

std::uint32_t FwDetectorFdDecoder::selectFace(const sCIspFwDetectorFace* faces, std::uint32_t count,
                                              float minScore, std::uint32_t& qualifying) const {
    const auto isInView = [this](const sCIspFwDetectorBoundingBox& it) {
        return !(fov_.radius > 0) || fwDetectorRectCircleIntersectArea(
                                         it.x, it.y, it.width, it.height, fov_.centerX,
                                         fov_.centerY, fov_.radius) >= 0.5f * it.width * it.height;
    };
    std::uint32_t first = count;
    qualifying = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        const sCIspFwDetectorBoundingBox& box = faces[i].boundingBox;
        PELLUM_CHECK_TEXT(ASSERT, "Faces not sorted!",
                          i == 0 || box.score <= faces[i - 1].boundingBox.score);
        if (box.score < minScore ||
            !fwDetectorIsVisible(box, config_.imgWidth, config_.imgHeight) || !isInView(box))
            continue;
        if (qualifying++ == 0) first = i;
    }
    return first;
}

void FwDetectorFdDecoder::Follow(sCIspFwDetectorFace& face, std::uint64_t timestamp) {
    timeSinceLast_ = hasPrevious_ ? timestamp - lastTimestamp_ : 0;
    if (!hasPrevious_ || timeSinceLast_ > fwDetectorLongestGap ||
        !fwDetectorSameFace(face.boundingBox, previousFace_.boundingBox)) {
        ForgetTrack();
        face.newTrack = 1;
    }
    face.pose[0] = pose_[0].filter(face.pose[0]);
    face.pose[1] = pose_[1].filter(face.pose[1]);
    face.pose[2] = angle_.filter(face.pose[2]);
    face.distance = distance_.filter(face.distance);
    face.orientation = orientation_of(face.pose[2]);
    previousFace_ = face.Box();
    hasPrevious_ = true;
    lastTimestamp_ = timestamp;
}

void FwDetectorFdDecoder::ForgetTrack() {
    hasPrevious_ = false;
    timeSinceLast_ = 0;
    pose_[0].Restart(), pose_[1].Restart(), angle_.Restart(), distance_.Restart();
}

void FwDetectorFdDecoder::setSingleFrameMode(bool on) {
    if (on == singleFrameMode_) return;
    singleFrameMode_ = on;
    ForgetTrack();
}

sCIspFwDetectorFdPostProcCheckpoint FwDetectorFdDecoder::checkpoint() const {
    sCIspFwDetectorFdPostProcCheckpoint it = {};
    it.hasPrevious = hasPrevious_;
    it.previousFace = previousFace_;
    it.lastTimestamp = lastTimestamp_;
    it.timeSinceLast = timeSinceLast_;
    it.pose[0] = pose_[0].Checkpoint();
    it.pose[1] = pose_[1].Checkpoint();
    it.angle = angle_.Checkpoint();
    it.distance = distance_.Checkpoint();
    return it;
}

void FwDetectorFdDecoder::resume(const sCIspFwDetectorFdPostProcCheckpoint& from) {
    hasPrevious_ = from.hasPrevious != 0;
    previousFace_ = from.previousFace;
    lastTimestamp_ = from.lastTimestamp;
    timeSinceLast_ = from.timeSinceLast;
    pose_[0].Resume(from.pose[0]);
    pose_[1].Resume(from.pose[1]);
    angle_.Resume(from.angle);
    distance_.Resume(from.distance);
}
