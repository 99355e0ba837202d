#pragma once

#include "camera/IspEngine/driver/CISPRawScaleDrv.h"
#include "camera/IspEngine/driver/Fiske/CISPGOCDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPPDPDrvFiske.h"

class CISPRawScaleDrvFiske final : public CISPRawScaleDrv {
  public:
    CISPRawScaleDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn, std::uint32_t sectionId, std::uint32_t blockOffset);

    int Reset() override;
    int Standby(bool) override;
    void IOConfig(const sRawProcIOConfig* input, const sRawProcIOConfig* /*output*/) override;
    void SetSrcSize(std::uint32_t width, std::uint32_t height);
    void SetCropSrcSize(std::uint32_t width, std::uint32_t height);
    void MergeConfig(bool merge, std::uint32_t start, std::uint32_t end, std::uint32_t width, std::uint32_t height, bool) override;
    void FHSBypass(bool bypass) override;
    void FHSConfig(std::uint16_t inWidth, std::uint16_t outWidth) override;
    void SLINBypass(bool bypass) override;
    void SlinEnable(bool on) override;
    int SLinMemAccess(eColorChannel channel, std::uint32_t* addr, std::uint32_t offset, std::uint32_t size, bool write) override;
    void SLinOffsetInSet(eColorChannel channel, std::int32_t offset) override;
    void ZeroBiasSet(std::uint16_t bias) override;
    void FPNRBypass(bool bypass) override;
    void PDPBypass(bool bypass) override;
    bool IsPDPBypass() override;
    int PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) override;
    int PDPSetParams(const PDAF::ISP::PDP& params, std::int32_t offsetX, std::int32_t offsetY) override;
    void PDPSetBlackLevel(std::int16_t level) override;
    void PDCBypass(bool bypass) override;
    bool IsPDCBypass() override;
    void DPCDisable() override;
    bool IsDPCEnabled() override;
    void DPCInputStaticTableConfig(std::uint32_t size) override;
    void DPCOutputConfig(std::uint32_t size) override;
    void DynamicDPCOutputConfig(bool enable, std::uint32_t size) override;
    void DPCDefectivePixelCountGet(std::uint32_t* c0, std::uint32_t* c1, std::uint32_t* c2, std::uint32_t* c3) override;
    void DPCConfigSettings(const sRawProcDPCCreskSettings* settings) override;
    void DPCConfig(const sRawProcDPCCreskConfig* config) override;
    void PDCSetConfigFP(const PDAF::ISP::PDC& pdc) override;
    void PDCSetFP(const PDAF::ISP::PDC& pdc) override;
    bool IsFPCEnabled() override;
    CISPGOCDrv* BLCDrvGet() { return &hBLC; }
    void CropConfig(bool, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t) {}

  private:
    /// Stops unless the driver lies on one of the two scalers.
    int Unit(const char* check = "0") const;

    const ImageRegisters regs_;
    const ImageRegisters shared_; ///< from the image's start
    const std::uint32_t scalerIndex;
    CISPPDPDrvFiske hPDP;
    CISPGOCDrvFiske hBLC;
};
