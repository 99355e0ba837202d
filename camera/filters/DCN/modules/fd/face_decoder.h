#pragma once
// From the logits of 56 anchors to faces. One of them is selected for those who judge attention,
// and followed from frame to frame.

#include "camera/filters/DCN/modules/fd/buffers.h"
#include "camera/filters/DCN/modules/fd/temporal_filters.h"

enum eCIspFwDetectorFdSensitivity : std::uint32_t {
    CISP_FW_DETECTOR_FD_SENSITIVITY_DEFAULT,
    CISP_FW_DETECTOR_FD_SENSITIVITY_HIGH,
};

inline constexpr std::uint32_t FW_DETECTOR_FD_MAX_CANDIDATES = 56;

/// What an anchor's channels are, in their order. Poses, angle and distance are probabilities of
/// bins.
enum eFwDetectorFdGroup : std::uint32_t {
    FD_GROUP_BOX,
    FD_GROUP_CLASS, ///< nothing, a face
    FD_GROUP_POSE0,
    FD_GROUP_POSE1,
    FD_GROUP_ANGLE,
    FD_GROUP_DISTANCE,
    FD_GROUPS
};
inline constexpr std::uint32_t kFwDetectorFdMaxBins = 72;

struct FwDetectorFdDecoderConfig {
    std::uint32_t imgWidth, imgHeight; ///< of the picture that boxes are in
    std::uint32_t netWidth, netHeight;
    float selectScore, highSensitivityScore, detectScore;
    std::uint32_t groupSize[FD_GROUPS];
};

class FwDetectorFdDecoder {
  public:
    /// The caller's working memory.
    struct Scratch {
        sCIspFwDetectorFace candidates[FW_DETECTOR_FD_MAX_CANDIDATES];
        std::uint32_t kept[CISP_FWDETECTOR_FD_MAX_RESULTS];
    };

    /// `bins`: those of the poses, the angle and the distance. Everything has to stay.
    bool start(const FwDetectorFdDecoderConfig& config, const FwDetectorBuffer (&bins)[4],
               const FwDetectorBuffer& scratchBuffer, bool singleFrameMode,
               const sCIspFwDetectorFdFov& fov);
    void stop() { m_sortBuf = nullptr, m_selectBuf = nullptr; }
    bool isStopped() const { return !m_sortBuf && !m_selectBuf; }

    /// A row of `input` has the anchors of one row of the grid. `threshold`: what the selected face
    /// had to reach.
    bool process(const FwDetectorBuffer& input, std::uint64_t timestamp,
                 eCIspFwDetectorFdSensitivity sensitivity, sCIspFwDetectorFDResults& results,
                 float& threshold);
    /// The first face that qualifies, of those that do. `count` when there is none.
    std::uint32_t selectFace(const sCIspFwDetectorFace* faces, std::uint32_t count, float minScore,
                             std::uint32_t& qualifying) const;

    bool singleFrameMode() const { return singleFrameMode_; }
    void setSingleFrameMode(bool on);
    void setFov(const sCIspFwDetectorFdFov& fov) { fov_ = fov; }
    sCIspFwDetectorFdPostProcCheckpoint checkpoint() const;
    void resume(const sCIspFwDetectorFdPostProcCheckpoint& from);

  private:
    bool FindCandidates(const FwDetectorBuffer& input, float threshold, std::uint32_t& count);
    void Decode(float* anchor, std::uint32_t column, std::uint32_t row, float score,
                sCIspFwDetectorFace& face);
    float* Probabilities(float* anchor, eFwDetectorFdGroup group) const;
    void KeepApart(std::uint32_t candidates, sCIspFwDetectorFDResults& results);
    void Follow(sCIspFwDetectorFace& face, std::uint64_t timestamp);
    void ForgetTrack();

    FwDetectorFdDecoderConfig config_ = {};
    std::uint32_t total_ = 0, first_[FD_GROUPS] = {}; ///< channels of an anchor
    FwDetectorBuffer bins_[4];
    float cosTable_[kFwDetectorFdMaxBins] = {}, sinTable_[kFwDetectorFdMaxBins] = {};
    sCIspFwDetectorFace* m_sortBuf = nullptr;
    std::uint32_t* m_selectBuf = nullptr;
    bool singleFrameMode_ = false;
    sCIspFwDetectorFdFov fov_ = {};

    bool hasPrevious_ = false;
    sCIspFwDetectorFaceBox previousFace_ = {};
    std::uint64_t lastTimestamp_ = 0, timeSinceLast_ = 0;
    FwDetectorDblExpTemporalFilter pose_[2], distance_;
    FwDetectorDblExpTemporalDegreeAngleFilter angle_;
};
static_assert(sizeof(FwDetectorFdDecoder::Scratch) == 4768);
