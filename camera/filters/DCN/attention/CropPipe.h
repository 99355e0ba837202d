#pragma once
// Cuts a face out of a frame and scales it, with the ISP's own pipe, which also measures the
// result.

#include "camera/IspEngine/Fiske/CIspOperationVisPipeFiske.h"
#include "camera/filters/DCN/modules/fd/attention_pre_processor.h"

#include <memory>

class CropPipe {
  public:
    static constexpr std::uint32_t size = 128; ///< of a crop, across and down
    static constexpr std::uint16_t packed = 1 << 6, raw10_packed = CISP_INPUT_FORMAT_RAW10 | packed;

    CropPipe() = default;
    ~CropPipe();
    CropPipe(const CropPipe&) = delete;
    CropPipe& operator=(const CropPipe&) = delete;

    /// The first time it takes its place in the engine. -1: the host has no memory for it.
    int Create(CObject* parent);
    /// For the next crops: how the sensor's focus pixels are evened out. Null: they aren't.
    void SetFocusPixels(const PDAF::ISP::PDP* params, std::int16_t blackLevel);
    /// Comes back when Crop() has the piece. With a window, `measured` tells of it.
    void Cut(const sCIspBuffer& from, const FwDetectorCropResizeCfg& piece,
             const FwDetectorAdPreProcMmsCfg* window = nullptr,
             sCIspVisPipeMMSResult* measured = nullptr);

    /// 14 bits in 16.
    FwDetectorBuffer Crop() const {
        return {crop_, size, size, 2 * size, kFwDetectorBufferPixelFormatTypeUInt14};
    }

    /// Takes a place in the engine and gives it back, and then runs the pipe as it is. Over memory
    /// of its own.
    static int SelfTest(CObject* parent, int level);

  private:
    void* memory_ = nullptr; ///< the operation's, and behind it the crop
    void* crop_ = nullptr;
    std::unique_ptr<CIspOperationVisPipeFiske> operation_;
    std::unique_ptr<CIspOperationVisPipeFiske::RunTimeResource> resource_;
    CIspOperationVisPipeFiske::Config config_ = {};
};
