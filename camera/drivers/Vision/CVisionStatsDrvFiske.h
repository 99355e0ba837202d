#pragma once
// One of the two vision pipes, for frames on their way from a sensor: it makes luma of raw pixels,
// subsamples and resizes it. Written straight into a bank.

#include "camera/drivers/FE/CDMADrvFiske.h"
#include "camera/drivers/PDP/CPDPDrvFiske.h"
#include "camera/drivers/Vision/CVisionResDrvFiske.h"

#include <array>

struct sVisionInputConfig {
    std::uint16_t width, height;
    eFEPixelFormat pixelFormat; ///< raw
    eFEPixelPackType packType;
};

class CVisionStatsDrvFiske final : public CDeviceDriver {
  public:
    CVisionStatsDrvFiske(const char* name, CObject* parent, unsigned int unit);

    int Reset() override;
    int Standby(bool) override { return 0; }
    void RegisterBankSelect(eRegisterBankSelection bank) override;

    /// `source` is the configuration block's number for a sensor interface.
    void InputConfig(const sVisionInputConfig& config, std::uint32_t source);
    void PreProcessingConfig(std::uint32_t pixelType, std::uint32_t downSize);
    /// Powers of two; `wide` halves the width once more.
    void PreProcessingSubsampleFactorSet(std::uint32_t x, std::uint32_t y, bool wide);
    void PreProcessingLumaCoeffSet(std::uint8_t red, std::uint8_t green, std::uint8_t blue);
    void GlobalLutConfig(bool on);
    void VNFEnable(bool on);
    void PDPEnable(bool on) { hProcPDP.PDPBypass(!on); }

    // --- minimum, maximum and sum ---
    void MMSEnable(bool on);
    void MMSConfig(std::uint32_t xStart, std::uint32_t yStart, std::uint32_t xSize,
                   std::uint32_t ySize, std::uint16_t validValMin, std::uint16_t validValMax,
                   std::uint32_t inputWidth);
    /// The control word, then the six results.
    std::array<std::uint32_t, 7> MMSReadBack() const;

    CDMADrvFiskeSrc hProcDMAIn;
    CDMADrvFiskeDst hProcPipe0ResDMA;
    CVisionResDrvFiske hProcRes;
    CPDPDrvFiske hProcPDP;

  private:
    const unsigned int unit_;
};
