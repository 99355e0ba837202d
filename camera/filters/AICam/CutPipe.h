#pragma once
// Cuts pieces out of a frame's pyramid, scales them and turns them into the networks' colours, with
// the ISP's own pipe.

#include "camera/IspEngine/Fiske/CIspOperationCvPipeFiske.h"
#include "camera/filters/AICam/AcV1FrameInput.h"

#include <memory>

class CutPipe {
  public:
    ~CutPipe();

    /// The first time it takes its place in the engine. -1: there is no memory for it yet.
    int Create(CObject* parent);
    /// Comes back when `to` has the piece: four bytes to a pixel, rows in whole cache lines.
    void Cut(const AcV1FrameInput& input, const AcV1CropResizeCfg& piece, std::uint64_t to);

    static constexpr std::uint32_t Stride(std::uint32_t width) { return (4 * width + 63) & ~63u; }

  private:
    void* memory_ = nullptr;
    std::unique_ptr<CIspOperationCvPipeFiske> operation_;
    std::unique_ptr<CIspOperationCvPipeFiske::RunTimeResource> resource_;
    CIspOperationCvPipeFiske::Config config_ = {};
};
