#pragma once

#include "camera/IspEngine/driver/CISPHueMapDrv.h"
#include "camera/IspEngine/driver/ImageRegisters.h"

class CISPHueMapDrvFiske final : public CISPHueMapDrv {
  public:
    /// `registers` begin at the block's first word, isp::hue_map::base.
    CISPHueMapDrvFiske(const char* name, CObject* parent, ImageRegisters registers)
        : CISPHueMapDrv(name, parent), regs_(registers) {}

    int Reset() override;
    void Enable(bool on) override;
    void SetSrcSize(std::uint32_t width, std::uint32_t height) override;
    void Config(float ratio, const float* clips, std::int32_t offset, std::int32_t gain, std::int32_t firstPixel) override;
    void MCConfig(bool on) override;

  private:
    const ImageRegisters regs_;
};
