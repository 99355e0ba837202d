#pragma once
// The first vision pipe with its resizer, and the drivers of the detector of key points and of the
// hue map.

#include "camera/IspEngine/driver/CISPVisionStatsDrv.h"
#include "camera/IspEngine/driver/Fiske/CISPHueMapDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPVisionDetKeyDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPVisionResDrvFiske.h"

class CISPVisionStatsDrvFiske final : public CISPVisionStatsDrv {
  public:
    CISPVisionStatsDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn);

    int Reset() override { return 0; }
    void InputConfig(sVisionDrvIOConfig* config) override;
    void SetPipe0SrcFrame(std::uint32_t width, std::uint32_t height) override;
    void PDPEnable(bool on) override;
    void VNFEnable(bool on) override;
    void MMSEnable(bool on) override;
    /// Both are shifts. Rows aren't subsampled without columns.
    void PreProcessingScaleFactorSet(std::uint8_t subFactPowH, std::uint8_t subFactPowV) override;
    void PreProcessingConfig(eVisionDrvPreInputPixType type, eVisionDrvPreDownSize size,
                             bool wide) override;
    void PreProcessingOffsetSet(std::uint16_t x, std::uint16_t y) override;
    void PreProcessingLumaCoeffSet(std::uint8_t red, std::uint8_t green,
                                   std::uint8_t blue) override;
    void GlobalLutConfig(bool on) override;
    int GlobalLutMemAccess(std::uint8_t* addr, std::uint8_t offset, std::uint8_t size,
                           bool write) override;

    CISPVisionResDrv& Pipe0ResGet() { return pipe0Res_; }
    CISPVisionDetKeyDrv& DetKeyGet() { return hDrvDetKey; }

  private:
    const ImageRegisters regs_;
    CISPVisionResDrvFiske pipe0Res_, keyRes_;
    CISPVisionDetKeyDrvFiske hDrvDetKey;
    CISPHueMapDrvFiske hDrvHueMap;
};
