#pragma once
// From the output of the network that finds faces to the faces.

#include "camera/filters/DCN/modules/fd/face_decoder.h"
#include "camera/filters/DCN/modules/fd/platforms.h"
#include "camera/filters/DCN/modules/fd/recurrent_stage.h"
#include "camera/wire/detection_commands.h"

inline constexpr std::uint32_t kFwDetectorFdInputs = 128, kFwDetectorFdHidden = 250;
inline constexpr std::uint32_t kFwDetectorFdColumns = 7, kFwDetectorFdRows = 8;
inline constexpr std::uint32_t kFwDetectorFdMaxTotal = 294; ///< channels of an anchor

/// In the order of camera/numerics/packed_products.h.
struct FwDetectorFdWeights {
    float W[FwDetectorGru::gate_count][kFwDetectorFdInputs * kFwDetectorFdHidden];
    float U[FwDetectorGru::gate_count][kFwDetectorFdHidden * kFwDetectorFdHidden];
    float b[FwDetectorGru::gate_count][kFwDetectorFdHidden];
    float outWeights[kFwDetectorFdMaxTotal * kFwDetectorFdHidden];
    float outBias[kFwDetectorFdMaxTotal];
};

struct FwDetectorFdPostProcConfig {
    char version[8];
    std::uint32_t imgHeight, imgWidth;
    std::uint32_t disableOnlineCustomization, unused;
    std::uint32_t netOutputPixelFormat;
    float selectScore, highSensitivityScore, detectScore;
    char inputName[64], outputName[64];
    float netOutputMin, netOutputMax;
    FwDetectorFdWeights weights;
    std::uint32_t groupSize[FD_GROUPS];
    float bins[4][kFwDetectorFdMaxBins]; ///< of the poses, the angle and the distance
};
static_assert(offsetof(FwDetectorFdPostProcConfig, weights) == 176 &&
              offsetof(FwDetectorFdPostProcConfig, groupSize) == 1'432'352 &&
              sizeof(FwDetectorFdPostProcConfig) == 1'433'528);

/// The caller's working memory.
struct FwDetectorFdPostProcState {
    FwDetectorFdWeights weights;
    float bins[4][kFwDetectorFdMaxBins];
    FwDetectorGru::Gate gates[FwDetectorGru::gate_count];
    FwDetectorBuffer outWeights, outBias, binViews[4], scratch;
    std::byte scratchBytes[405'296];
};
static_assert(sizeof(FwDetectorFdPostProcState) == 1'839'136);

/// For one task. Between start() and stop(), process() for each frame.
class FwDetectorFdPostProc {
  public:
    FwDetectorFdPostProc() = default;
    ~FwDetectorFdPostProc();
    FwDetectorFdPostProc(const FwDetectorFdPostProc&) = delete;
    FwDetectorFdPostProc& operator=(const FwDetectorFdPostProc&) = delete;

    /// The configuration is copied; the state has to stay.
    bool start(const FwDetectorFdPostProcConfig& config, const FwDetectorOcStorage& oc,
               FwDetectorFdPostProcState& state, bool singleFrameMode,
               const sCIspFwDetectorFdFov& fov, SysPlatformId id);
    void stop();

    /// `input`: 128 planes of 8 rows of 7 bytes. After a failure there are no results.
    bool process(FwDetectorBuffer input, std::uint64_t timestamp,
                 eCIspFwDetectorFdSensitivity sensitivity, sCIspFwDetectorFDResults& results);

    // --- between frames ---
    /// Corrects distances. A storage of another version: not at all.
    void setOnlineCustomization(const FwDetectorOcStorage& oc);
    void setSingleFrameMode(bool on) { decoder_.setSingleFrameMode(on); }
    void setFov(const sCIspFwDetectorFdFov& fov) { decoder_.setFov(fov); }
    /// With a frame's checkpoint, that frame gives the same result again.
    void resumeFromCheckpoint(const sCIspFwDetectorFdPostProcCheckpoint& from) {
        decoder_.resume(from);
    }

  private:
    char version_[8] = {};
    std::uint32_t disableOnlineCustomization_ = 0, netOutputPixelFormat_ = 0;
    float netOutputMin_ = 0, netOutputMax_ = 0, selectScore_ = 0, detectScore_ = 0;
    FwDetectorGru gru_;
    FwDetectorFdDecoder decoder_;
    std::uint32_t total_ = 0;
    FwDetectorBuffer outWeights_, outBias_;
    FwDetectorBuffer X_, H_, Y_; ///< the network's features, the hidden values, the logits
    float ocScale_ = 1, ocOffset_ = 0;
};
