#pragma once
// How a face becomes the input of the networks that judge it: cut out, turned upright and brought
// to the same mean and contrast.

#include "camera/filters/DCN/modules/fd/buffers.h"
#include "camera/filters/DCN/modules/fd/crops.h"
#include "camera/records/faces/detector_results.h"

/// The networks' inputs and outputs.
struct FwDetectorAdPreProcParams {
    std::uint32_t numBuffers;
    char inputNames[7][64];
    FwDetectorNetBufferDesc inputs[7];
    std::uint32_t numAttnOutputs;
    char attnOutputNames[2][64];
    FwDetectorNetBufferDesc attnOutputs[2];
    char loInputName[64];
    FwDetectorNetBufferDesc loInput;
    std::uint32_t numLoOutputs;
    char loOutputNames[2][64];
    FwDetectorNetBufferDesc loOutputs[2];
};
static_assert(sizeof(FwDetectorAdPreProcParams) == 1068);

struct FwDetectorMtPreProcConfig {
    char version[8];
    std::uint8_t allowAspectRatioChange; ///< faces at a border are stretched, else cut off
    std::uint8_t rotateToUpright;
    std::uint32_t origImgHeight, origImgWidth;
    std::uint32_t downImgHeight, downImgWidth; ///< of the small copy, for large faces
    std::uint32_t dstImgHeight, dstImgWidth;
    float netInputMinValue, netInputMaxValue; ///< standard deviations from the mean
    float unused[14];
    FwDetectorAdPreProcParams params;
};
static_assert(sizeof(FwDetectorMtPreProcConfig) == 1168);

/// Where the image pipe measures the crop, and which values it counts.
struct FwDetectorAdPreProcMmsCfg {
    std::uint32_t x, y, width, height;
    std::uint16_t minValue, maxValue;
};

/// offsetOut + (offsetIn + value) gain, between the clips. The gain has 12 fraction bits.
struct FwDetectorAdPreProcGocCfg {
    std::uint16_t gain, unused;
    std::int32_t offsetIn, offsetOut;
    std::uint16_t clipMin, clipMax;
};

class FwDetectorMtPreProc {
  public:
    virtual ~FwDetectorMtPreProc() = default;

    bool start(const FwDetectorMtPreProcConfig& config, SysPlatformId id);
    bool getParams(FwDetectorAdPreProcParams& out) const;

    /// False for a face that is too small, or isn't in the picture. `useOriginal`: the crop is cut
    /// from the full picture, not from its small copy.
    bool generateCropResizeMmsCfgs(const sCIspFwDetectorBoundingBox& box, bool& useOriginal,
                                   FwDetectorCropResizeCfg& crop,
                                   FwDetectorAdPreProcMmsCfg& mms) const;
    /// From what the image pipe has measured, which sees a quarter of each value.
    static void computeMeanStddev(std::uint32_t count, std::uint64_t sum, std::uint64_t sumSq,
                                  float& mean, float& stddev);
    void generateGocParam(float mean, float stddev, FwDetectorBufferPixelFormatType outputFormat,
                          FwDetectorAdPreProcGocCfg& goc) const;
    /// Turns 16-bit values. An orientation that is none writes nothing.
    void rotateUpright(const FwDetectorBuffer& src, eCIspFwDetectorFaceOrientation orientation,
                       const FwDetectorBuffer& dst) const;

    virtual bool processBuffers(const sCIspFwDetectorFace& face, FwDetectorBuffer* buffers,
                                std::uint32_t count) const = 0;

  private:
    bool generateCropResizeCfg(const sCIspFwDetectorBoundingBox& box, bool& useOriginal,
                               FwDetectorCropResizeCfg& crop) const;
    bool generateCropResizeCfgNoAspectRatioChange(const sCIspFwDetectorBoundingBox& box,
                                                  bool& useOriginal,
                                                  FwDetectorCropResizeCfg& crop) const;
    float ShareOfSmallCopy() const;

    FwDetectorMtPreProcConfig m_cfg = {};
};

/// For networks that take the crop as it is.
class FwDetectorMtPreProcAdSimple final : public FwDetectorMtPreProc {
  public:
    bool processBuffers(const sCIspFwDetectorFace&, FwDetectorBuffer*,
                        std::uint32_t) const override {
        return true;
    }
};
