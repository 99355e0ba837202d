#pragma once

#include "camera/IspEngine/driver/CISPGOCDrv.h"
#include "camera/IspEngine/driver/ImageRegisters.h"
#include "camera/IspEngine/registers/stages.h"

class CISPGOCDrvFiske final : public CISPGOCDrv {
  public:
    /// `registers` begin at the stage's first word.
    CISPGOCDrvFiske(const char* name, CObject* parent, ImageRegisters registers,
                    const isp::GainStage& stage = isp::GainStage::raw(0))
        : CISPGOCDrv(name, parent), regs_(registers), stage_(stage) {}

    void Enable(bool on) override;
    void RegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX, std::uint16_t endY) override;
    void RegionGet(sBTRect* rect) override;
    void GainSet(eColorChannel channel, std::uint16_t gain) override;
    void GainShiftSet(eColorChannel channel, std::uint16_t shift) override;
    void GainGet(std::uint16_t* gains) override;
    void OffsetsSet(eColorChannel channel, std::uint32_t first, std::uint32_t second) override;
    void ClipsSet(eColorChannel channel, std::uint32_t low, std::uint32_t high) override;
    std::uint32_t GetLowCount(eColorChannel channel) override;
    std::uint32_t GetHighCount(eColorChannel channel) override;

  private:
    /// Calls `change` with the colour, or with each.
    void ForColours(eColorChannel channel, auto change) const;

    const ImageRegisters regs_;
    const isp::GainStage stage_;
};
