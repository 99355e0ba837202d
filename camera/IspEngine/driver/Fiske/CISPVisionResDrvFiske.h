#pragma once

#include "camera/IspEngine/driver/CISPVisionResDrv.h"
#include "camera/IspEngine/driver/ImageRegisters.h"

class CISPVisionResDrvFiske final : public CISPVisionResDrv {
  public:
    static constexpr float RES_SIZE_MAXIMUM = 8192, RES_STEP_MAXIMUM = 8;

    CISPVisionResDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn,
                          std::uint32_t blockOffset)
        : CISPVisionResDrv(name, parent), regs_(ImageRegisters::At(pCfgIn, blockOffset)) {}

    int Reset() override { return 0; }
    void Enable(bool on) override;
    void SetResMode(_eVisionResMode x, _eVisionResMode y) override;
    void SetSrcSize(std::uint32_t width, std::uint16_t height) override;
    /// From the crop, in the source's pixels.
    void SetupRes(float initXin, float initYin, float width, float height, std::uint32_t outWidth,
                  std::uint32_t outHeight) override;
    /// Starts are in eighths; steps have 16 fraction bits.
    void SetupRes(std::uint32_t initX, std::uint32_t initY, std::uint32_t stepX,
                  std::uint32_t stepY, std::uint32_t invStepX, std::uint32_t invStepY,
                  std::uint32_t outWidth, std::uint32_t outHeight) override;

  private:
    const ImageRegisters regs_;
};
