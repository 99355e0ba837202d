#pragma once
// Tells the core what a frame's metadata mean for it, and completes the header of its tables.
// Not thread-safe: it runs on its filter's task.

#include "camera/drivers/Algorithm/LTM/CLTMDrv.h"
#include "camera/drivers/Algorithm/LTM/LTM51/CLTMCoreLTM51.h"

struct sMetaData;

class CLTMDrvLTM51 final : public CLTMDrv {
  public:
    using CLTMDrv::CLTMDrv;

    void InitParamsSet(std::uint16_t width, std::uint16_t height, eLTMMode mode);
    void ResetParams(std::uint16_t width, std::uint16_t height);
    /// A panorama ends with its stream.
    void DeInit() {
        core_.DeInit();
        settings_.resetSmoothing = false;
    }
    void SetMode(eLTMMode mode) { core_.SetMode(mode); }
    /// All settings, too.
    void Reset();

    /// False: the core has no grid, and the tables are marked as not valid.
    bool Process(const sMetaData& meta, const ltm::Statistics& statistics, sLTMMetaDataBuffer& out);

  private:
    /// What spans frames.
    struct History {
        bool flashBefore = false, flashBeforeThat = false;
        float baseBrightness = 1, exposureBias = 1; ///< of the last frame without a flash
        ltm::Smoothed faceExposureRatio{1};
    };

    const void* Core() const override { return &core_; }
    void TakeLight(const sMetaData& meta);
    void TakeExposure(const sMetaData& meta);
    void TakeColours(const sMetaData& meta);
    std::uint16_t StrengthFor(const sMetaData& meta) const;
    void CompleteHeader(const sMetaData& meta, sLTMMetaData& header) const;

    CLTMCoreLTM51 core_;
    History history_;
    std::uint16_t strengthInUse_ = 0;
    sImageMetaData frame_;
};
