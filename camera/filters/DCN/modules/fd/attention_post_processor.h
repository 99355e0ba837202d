#pragma once
// What the networks that look at a face tell: whether its eyes are closed, where its landmarks are,
// what covers it, and so whether somebody is looking at the device.

#include "camera/filters/DCN/modules/fd/attention_pre_processor.h"
#include "camera/filters/DCN/modules/fd/landmarks.h"
#include "camera/filters/DCN/modules/fd/temporal_filters.h"

struct FwDetectorMtPostProcConfig {
    char version[8];
    std::uint32_t imgHeight, imgWidth;
    float fdScoreThreshold; ///< surer faces keep more of their box
    float unused[2];
    float inputMin, inputMax;
    float unused2[3];
    float eyesClosedThreshold;
    float attnRange[2];
    float occlusionThreshold;
    float loMin, loMax; ///< what the landmarks' smallest and largest 8-bit values are apart
    std::uint32_t loPixelFormat;
    std::uint8_t loRegressBox;
};
static_assert(offsetof(FwDetectorMtPostProcConfig, loRegressBox) == 76);

/// The caller's working memory.
struct FwDetectorMtPostProcState {
    float heatMap[kFwDetectorLoSize][kFwDetectorLoSize * kFwDetectorLoChannels];
    float mask[kFwDetectorLoSize][kFwDetectorLoSize], dilated[kFwDetectorLoSize][kFwDetectorLoSize];
};

/// Landmarks, and what follows from all. How attention is found is up to the variant.
class FwDetectorMtPostProc {
  public:
    enum Flags : std::uint32_t {
        kKeepAttention = 1 << 0, ///< also of a face that is turned away, on devices of group B
        kStrict = 1 << 1,
    };

    virtual ~FwDetectorMtPostProc() = default;

    /// `params` describe the networks' outputs. The state has to stay.
    bool start(const FwDetectorMtPostProcConfig& config, const FwDetectorAdPreProcParams& params,
               FwDetectorMtPostProcState& state, SysPlatformId id);
    /// The face gets a better box. After a failure there are no results.
    bool process(const FwDetectorMetaBuffer& attn, const FwDetectorMetaBuffer& lo,
                 std::uint32_t flags, std::uint32_t faceIndex, sCIspFwDetectorFace& face,
                 sCIspFwDetectorADResults& results);
    virtual void resumeAttentionFromCheckpoint(const sCIspFwDetectorAdPostProcCheckpoint& from) = 0;

  protected:
    virtual void adStart(const FwDetectorMtPostProcConfig& config) = 0;
    virtual bool postProcessAttention(const FwDetectorBuffer* buffers, std::uint32_t count,
                                      std::uint32_t faceIndex, const sCIspFwDetectorFace& face,
                                      sCIspFwDetectorADResults& results) = 0;
    virtual void
    recordAttentionCheckpoint(sCIspFwDetectorAdPostProcCheckpoint& checkpoint) const = 0;

    /// The part of the picture that the networks have seen.
    sCIspFwDetectorCrop CropOf(const sCIspFwDetectorBoundingBox& face) const;

  private:
    bool postProcessLO(const FwDetectorBuffer* buffers, std::uint32_t count,
                       sCIspFwDetectorFace& face, sCIspFwDetectorADResult& result);
    void FillHeatMap(FwDetectorBuffer output);
    bool RefineBox(sCIspFwDetectorFace& face, const sCIspFwDetectorADResult& result) const;
    void CentreOnFace(const sCIspFwDetectorFace& face, const sCIspFwDetectorADResult& result);
    void setEngagementStatus(const sCIspFwDetectorFace& face, sCIspFwDetectorADResults& results,
                             bool strict) const;

    FwDetectorMtPostProcConfig config_ = {};
    FwDetectorAdPreProcParams params_ = {};
    SysPlatformId platform_ = kSysPlatformIdUnknown;
    FwDetectorBuffer heatMap_, mask_, dilated_;
};

/// By closed eyes.
class FwDetectorMtPostProcAdEyes final : public FwDetectorMtPostProc {
  public:
    void resumeAttentionFromCheckpoint(const sCIspFwDetectorAdPostProcCheckpoint& from) override {
        eyesFilter_.Resume(from.eyesClosed);
    }

  private:
    void adStart(const FwDetectorMtPostProcConfig& config) override;
    bool postProcessAttention(const FwDetectorBuffer* buffers, std::uint32_t count,
                              std::uint32_t faceIndex, const sCIspFwDetectorFace& face,
                              sCIspFwDetectorADResults& results) override;
    void recordAttentionCheckpoint(sCIspFwDetectorAdPostProcCheckpoint& checkpoint) const override {
        checkpoint.eyesClosed = eyesFilter_.Checkpoint();
    }

    float computeEyesClosedScore(const FwDetectorBuffer& logits, bool reset);

    float eyesClosedThreshold_ = 0;
    FwDetectorDblExpTemporalFilter eyesFilter_;
};
