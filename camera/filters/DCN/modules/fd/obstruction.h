#pragma once
// Whether something covers the camera, by the small picture of an infrared frame.

#include "camera/filters/DCN/modules/fd/buffers.h"
#include "camera/filters/DCN/modules/fd/crops.h"
#include "camera/filters/DCN/modules/fd/temporal_filters.h"

struct FwDetectorOdPreProcConfig {
    char version[8];
    std::uint32_t origImgHeight, origImgWidth;
    std::uint32_t downImgHeight, downImgWidth; ///< of the small picture
    char inputName[64];
    FwDetectorNetBufferDesc netInputBufferDesc;
};
static_assert(sizeof(FwDetectorOdPreProcConfig) == 112);

struct FwDetectorOdPostProcConfig {
    char version[8];
    std::uint32_t origImgHeight, origImgWidth;
    char outputName[64];
    FwDetectorNetBufferDesc netOutputBufferDesc;
    float pixelThreshold, obstructionThreshold; ///< of a cell's probability, and of covered cells
    float netOutputMin, netOutputMax;
};
static_assert(sizeof(FwDetectorOdPostProcConfig) == 120);

/// Scales the whole picture to the network's input.
class FwDetectorOdPreProc {
  public:
    bool start(const FwDetectorOdPreProcConfig& config, SysPlatformId id);
    bool process(FwDetectorCropResizeCfg& out) const;

  private:
    FwDetectorOdPreProcConfig m_config = {};
};

class FwDetectorOdPostProc {
  public:
    bool start(const FwDetectorOdPostProcConfig& config, bool singleFrameMode, SysPlatformId id);
    /// Without data, nobody has looked.
    bool process(const FwDetectorBuffer& networkOutput, std::uint64_t timestamp,
                 sCIspFwDetectorOdResults& results);
    /// The share of cells that are covered with this probability.
    float computeOdScore(FwDetectorBuffer input, float pixelThreshold);

  private:
    static constexpr std::uint32_t size = 32;

    FwDetectorOdPostProcConfig m_config = {};
    float probabilities_[size][size] = {};
    bool singleFrameMode_ = false;
    std::uint64_t lastTimestamp_ = 0, timeSinceLast_ = 0;
    FwDetectorDblExpTemporalFilter filter_;
};
