#pragma once
// The resizer of a vision pipe.

#include "camera/drivers/FE/BankedStage.h"

class CVisionResDrvFiske final : public BankedStage {
  public:
    static constexpr float RES_SIZE_MAXIMUM = 8192, RES_STEP_MAXIMUM = 8;
    using BankedStage::BankedStage;

    void Enable(bool on);
    /// In which directions it enlarges.
    void SetResMode(bool x, bool y);
    void SetSrcSize(std::uint32_t width, std::uint32_t height);
    /// A part of the source, in pixels, and its size in the output.
    void SetupRes(float initXin, float initYin, float inW, float inH, std::uint32_t outW,
                  std::uint32_t outH);
    /// The start in eighths of a pixel; steps with 16 fraction bits.
    void SetupRes(std::uint32_t initX, std::uint32_t initY, std::uint32_t stepX,
                  std::uint32_t stepY, std::uint32_t invStepX, std::uint32_t invStepY,
                  std::uint32_t outW, std::uint32_t outH);
};
