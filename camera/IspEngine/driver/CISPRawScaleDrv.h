#pragma once
// One of the two scalers at the head of the raw pipeline, with the stages before it.

#include "camera/IspEngine/driver/CISPDriver.h"
#include "camera/records/focus_pixels/settings.h"
#include "camera/records/geometry.h"
#include "camera/records/pipeline/defect_settings.h"
#include "camera/records/pixel_formats.h"

struct sRawProcIOConfig {
    std::uint16_t width, height;
    eFEFirstPixelType firstPixel;
};

class CISPRawScaleDrv : public CISPDriver {
  public:
    virtual int Standby(bool) = 0;
    virtual void BlockInit() {}
    virtual void CheckProcessingStart() {}

    // --- sizes ---
    virtual void IOConfig(const sRawProcIOConfig* input, const sRawProcIOConfig* /*output*/) = 0;
    /// The scaler's columns from `start` to before `end` go into the picture of both.
    virtual void MergeConfig(bool merge, std::uint32_t start, std::uint32_t end,
                             std::uint32_t width, std::uint32_t height, bool) = 0;
    virtual void FHSBypass(bool bypass) = 0;
    virtual void FHSConfig(std::uint16_t inWidth, std::uint16_t outWidth) = 0;

    // --- linearisation and fixed-pattern noise ---
    virtual void SLINBypass(bool bypass) = 0;
    virtual void SlinEnable(bool on) = 0;
    virtual int SLinMemAccess(eColorChannel channel, std::uint32_t* addr, std::uint32_t offset,
                              std::uint32_t size, bool write) = 0;
    virtual void SLinOffsetInSet(eColorChannel channel, std::int32_t offset) = 0;
    virtual void ZeroBiasSet(std::uint16_t bias) = 0;
    virtual void FPNRBypass(bool bypass) = 0;

    // --- the gains of focus pixels; see CISPPDPDrv ---
    virtual void PDPBypass(bool bypass) = 0;
    virtual bool IsPDPBypass() = 0;
    virtual int PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) = 0;
    virtual int PDPSetParams(const PDAF::ISP::PDP& params, std::int32_t offsetX,
                             std::int32_t offsetY) = 0;
    virtual void PDPSetBlackLevel(std::int16_t level) = 0;

    // --- defective pixels; the bypass is that of focus pixels too. Sizes are in bytes ---
    virtual void PDCBypass(bool bypass) = 0;
    virtual bool IsPDCBypass() = 0;
    virtual void DPCDisable() = 0;
    virtual bool IsDPCEnabled() = 0;
    virtual void DPCRegionSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) {}
    virtual void DPCRegionGet(sBTRect*) {}
    /// For these two a size of 0 switches off.
    virtual void DPCInputStaticTableConfig(std::uint32_t size) = 0;
    virtual void DPCOutputConfig(std::uint32_t size) = 0;
    virtual void DynamicDPCOutputConfig(bool enable, std::uint32_t size) = 0;
    virtual void DPCDefectivePixelCountGet(std::uint32_t* c0, std::uint32_t* c1, std::uint32_t* c2,
                                           std::uint32_t* c3) = 0;
    virtual void DPCConfigSettings(const sRawProcDPCCreskSettings* settings) = 0;
    virtual void DPCConfig(const sRawProcDPCCreskConfig* config) = 0;

    // --- focus pixels ---
    /// Only the record's switches.
    virtual void PDCSetConfigFP(const PDAF::ISP::PDC& pdc) = 0;
    virtual void PDCSetFP(const PDAF::ISP::PDC& pdc) = 0;
    virtual bool IsFPCEnabled() = 0;

  protected:
    using CISPDriver::CISPDriver;
};
