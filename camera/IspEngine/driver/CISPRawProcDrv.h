#pragma once
// The raw part of the pipeline: from the raw scalers to the full-resolution scaler and the split
// into bands. Gains have 8 fraction bits unless they are a stage's; a `write` of false reads.

#include "camera/IspEngine/driver/CISPGOCDrv.h"
#include "camera/IspEngine/driver/CISPLSCDrv.h"
#include "camera/IspEngine/driver/CISPRawScaleDrv.h"
#include "camera/IspEngine/driver/raw_settings.h"
#include "camera/records/tuning.h"

struct sCIspMetaDataShared;
struct sHRMetaData;
struct sMetaData;

class CISPRawProcDrv : public CISPDriver {
  public:
    CISPGOCDrv* WBGDrvGet() const { return hWBG; }
    CISPLSCDrv* LSCDrvGet() const { return hLSC; }
    /// Every index but 0 means the second raw scaler.
    virtual CISPRawScaleDrv* RawScaleGet(std::uint32_t index) = 0;
    virtual CISPGOCDrv* BLCGet(std::uint32_t index) = 0;

    virtual void BlockInit() = 0;
    virtual int Standby(bool) = 0;
    virtual void SetFirstPixel(eFEFirstPixelType type) = 0;
    /// Gives the first pixel to the raw scalers and the demosaic only.
    virtual void IOConfig(const sRawProcIOConfig* input, const sRawProcIOConfig* output) = 0;
    /// What enters one raw scaler, and what leaves the two.
    virtual void SrcFrameSizeSet(std::uint16_t inWidth, std::uint16_t inHeight,
                                 std::uint16_t outWidth, std::uint16_t outHeight,
                                 std::uint32_t rsclId) = 0;
    virtual void DualRsclMergeConfig(bool enable, const sDualRsclMergeConfigInfo* pConfig) = 0;

    // --- see CISPRawScaleDrv; without an index, of the first one ---
    virtual void SLINBypass(bool bypass) = 0;
    virtual void SlinEnable(bool on) = 0;
    virtual void FPNRBypass(bool bypass) = 0;
    virtual void ZeroBiasSet(std::uint16_t bias) = 0;
    virtual bool IsPDCBypass() = 0;
    virtual void DPCDisable() = 0;
    virtual bool IsDPCEnabled() = 0;
    virtual void DPCOutputConfig(std::uint32_t size) = 0;
    virtual void PDCSetFP(const PDAF::ISP::PDC& pdc) = 0;
    virtual void PDCSetConfigFP(const PDAF::ISP::PDC& pdc) = 0;
    virtual void PDPSetBlackLevel(std::int16_t level) = 0;
    virtual int SLinMemAccess(eColorChannel channel, std::uint32_t* addr, std::uint32_t offset,
                              std::uint32_t size, bool write) = 0;
    virtual void SLinOffsetInSet(eColorChannel channel, std::int32_t offset) = 0;
    virtual void PDCBypass(bool bypass, std::uint32_t index) = 0;
    virtual void DPCInputStaticTableConfig(std::uint32_t size) = 0;
    virtual void DynamicDPCOutputConfig(bool enable, std::uint32_t size) = 0;
    virtual void DPCDefectivePixelCountGet(std::uint32_t* c0, std::uint32_t* c1, std::uint32_t* c2,
                                           std::uint32_t* c3) = 0;
    virtual void DPCConfigSettings(const sRawProcDPCCreskSettings* settings) = 0;
    virtual void DPCConfig(const sRawProcDPCCreskConfig* config) = 0;
    virtual bool IsFPCEnabled(std::uint32_t index) = 0;
    virtual void PDPBypass(bool bypass, std::uint32_t rsclId) = 0;
    virtual bool IsPDPBypass(std::uint32_t index) = 0;
    virtual int PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) = 0;
    virtual int PDPSetParams(const PDAF::ISP::PDP& params, std::int32_t offsetX,
                             std::int32_t offsetY) = 0;
    virtual void FHSBypass(bool bypass, std::uint32_t index) = 0;
    virtual void FHSConfig(std::uint16_t inWidth, std::uint16_t outWidth, std::uint32_t index) = 0;

    // --- the raw noise filter ---
    virtual void RNFBypass(bool bypass) = 0;
    virtual bool IsRNFBypass() = 0;
    virtual void RNFConfig(bool a, bool b, bool c, bool d) = 0;
    virtual void RNFBypassThresholdSet(std::uint16_t r, std::uint16_t gr, std::uint16_t gb,
                                       std::uint16_t b) = 0;
    virtual void RNFBinningModeSet(std::uint8_t binH, std::uint8_t binV) = 0;
    virtual void RNFOptCenterSet(std::uint16_t x, std::uint16_t y) = 0;
    /// Takes the binning back, too.
    virtual void RNFRadiusScaleSet(std::uint16_t radScale) = 0;
    // 257 gains over the radius; 4096 is 1. Those of Init are what RNFApply() starts from.
    virtual int RNFRadialGainsSet(const std::uint16_t* gains) = 0;
    virtual int RNFRadialGainsGet(std::uint16_t* gains) = 0;
    virtual void RNFRadialGainsInit(const std::uint16_t* gains) = 0;
    /// A colour's 3 x 3, which add up to 16384. They come back in 17 bits, their sign not extended.
    virtual void RNFCoefficientsSet(std::uint8_t colour, const std::int32_t* coeffs) = 0;
    virtual void RNFCoefficientsGet(std::uint8_t colour, std::int32_t* coeffs) = 0;
    /// 33 entries. Colour 4 writes all and reads the first.
    virtual int RNFInverseNoiseDevSet(std::uint8_t colour, const std::uint32_t* entries) = 0;
    virtual int RNFInverseNoiseDevGet(std::uint8_t colour, std::uint32_t* entries) = 0;
    /// Computes, and writes no register. A strength of 128 is usual, 0 filters nothing. `wbGains`
    /// are red, green and blue; what else has no meaning here goes to the noise model.
    virtual void RNFProcess(std::uint32_t sensorId, bool secondModel, std::uint8_t strength,
                            std::uint16_t stsGain, std::uint16_t analogGain,
                            std::uint16_t digitalGain, std::uint32_t ispGain, std::uint16_t modeAux,
                            const std::uint16_t* wbGains, std::uint32_t levelScale,
                            bool useGainTables, bool binned, std::uint16_t sensorMode,
                            bool plainBlack) = 0;
    /// Writes what RNFProcess() computed. `boost` takes the radial gains further from 1.
    virtual void RNFApply(bool boost, std::uint8_t) = 0;
    virtual void GetSTSParam(sRNFSTSParam* param) = 0;

    // --- multi-band noise reduction, and the split into bands ---
    virtual void MBNRBypass(bool bypass) = 0;
    /// Ends the bypass.
    virtual void MBNRSetup(std::uint16_t radiusScale, bool, bool) = 0;
    virtual void MBNRBinningModeSet(std::uint8_t binH, std::uint8_t binV) = 0;
    virtual void MBNROptCenterSet(std::uint16_t x, std::uint16_t y) = 0;
    /// Three coefficients of luma.
    virtual void MBNRNFCoeffSet(const std::int8_t* luma, const std::int8_t* /*chroma*/) = 0;
    /// `wbGains` are by eColorChannel. The radial gains become those of the raw noise filter.
    virtual void MBNRConfig(const sMetaData* md, std::uint8_t strength, std::uint8_t keepControl,
                            const std::uint16_t* wbGains, const std::int16_t* cscCoeffs,
                            float stdScale, float gainDivisor, std::uint16_t ratio0,
                            std::uint16_t ratio1, bool) = 0;
    virtual void SBSBypass(bool bypass) = 0;
    /// Ends the bypass.
    virtual int SBSSetup(bool, bool, bool sbsMode) = 0;

    // --- the vertical filter; highlight recovery and its demosaic ---
    virtual void RVFBypass(bool bypass) = 0;
    virtual void RVFConfig(const sRVFConfig* config) = 0;
    virtual void HRDBypass(bool bypass) = 0;
    virtual void HRDConfig(const sHRDConfig* config, const sBCFPurpleFringeCoeff* pfCoeff,
                           eFEFirstPixelType firstPixel, bool fixedTables, bool, bool) = 0;
    /// Thresholds from the frame's noise; a strength of 128 is usual.
    virtual int HRDProcess(const sMetaData* md, std::uint8_t strength) = 0;
    virtual void HRBypass(bool bypass) = 0;
    virtual bool IsHRBypass() = 0;
    virtual void HRConfigSet(const sHRMetaData*) = 0;
    /// Loads the usual curves.
    virtual int HRBlockInit() = 0;
    // Curves of 289, 129 and 325 entries.
    virtual int HRrcvLUTSet(const std::uint16_t* red, const std::uint16_t* green,
                            const std::uint16_t* blue) = 0;
    virtual int HRInBlendLUTSet(const std::uint16_t* curve) = 0;
    virtual int HRSoftClipLUTSet(const std::uint16_t* curve) = 0;
    /// `clips`: where red, green and blue clip, as fractions of the white level.
    virtual void HRParamSet(sHRout* out, float ratio, const float* clips, float gain,
                            std::uint16_t whiteLevel, float blendRatio, std::uint32_t cellsAcross,
                            std::uint32_t cellsDown) = 0;

    // --- demosaic, gamma and matrix ---
    virtual void DemosaicBypass(bool bypass) = 0;
    virtual void DemosaicSetInputSel(std::uint8_t sel) = 0;
    /// Ends the bypass, and chooses input 0.
    virtual void DemosaicInit() = 0;
    virtual void DemosaicGNUMode2Config(const sRGBProcGNUMode2Settings* pGNUMode2Settings) = 0;
    /// The threshold and the three tables.
    virtual void DemosaicGetSettings(sRGBProcDemosaicRegSettings* settings) = 0;
    virtual int DemosaicRadialGainsSet(const std::uint16_t* gains) = 0;
    virtual void DemosaicOptCenterSet(std::uint16_t x, std::uint16_t y) = 0;
    virtual void DemosaicRadiusScaleSet(std::uint16_t radScale) = 0;
    /// This generation has one setting for all gains.
    virtual void DemosaicGainAdaptiveSet(std::uint32_t, bool, std::uint32_t, std::uint32_t,
                                         std::uint32_t, std::uint16_t, std::uint32_t, std::uint32_t,
                                         std::uint32_t, bool, bool, bool, std::uint16_t,
                                         const sBTRGGB16*) = 0;
    /// Three of each.
    virtual void DemosaicNoiseStdGet(std::uint32_t* level, std::uint16_t* levelLow,
                                     std::uint8_t* levelHigh) = 0;
    virtual void GammaBypass(bool bypass) = 0;
    // There is one matrix, by two names.
    virtual void CSCBypass(bool bypass) = 0;
    virtual void CSC2Bypass(bool bypass) = 0;
    virtual void CSCCoefficientsSet(const std::int16_t* coeffs) = 0;
    virtual void RsmProcCSC2Get(std::int16_t* coeffs) = 0;

    // --- the full-resolution scaler ---
    virtual void FsclBlockInit() = 0;
    /// The crop and what it becomes, with coefficients to match. It shrinks by 4 at most: of a
    /// larger crop the rest is left out.
    virtual void SetPictureSize(std::uint32_t x, std::uint32_t y, std::uint16_t inWidth,
                                std::uint16_t inHeight, std::uint16_t outWidth,
                                std::uint16_t outHeight, std::uint16_t /*gain*/,
                                bool forceScaling) = 0;
    /// Computes from the sensor's tuning what FsclApply() writes.
    virtual void FsclProcess(std::uint32_t tuningId, std::uint32_t sensorMode, std::uint16_t,
                             std::uint16_t, std::uint32_t, std::uint16_t level,
                             std::uint32_t gain) = 0;
    /// After SetPictureSize(): a picture that isn't scaled can have its own chroma suppression.
    virtual void FsclApply(bool unscaledDefaults) = 0;
    virtual void FSCLBypass(bool bypass) = 0;
    virtual void FSCLModeSet(eFSCLMode mode) = 0;
    virtual void FSCLDotFixEnable(bool on) = 0;
    virtual void FSCLChromaSuppressEnable(bool on) = 0;
    // Banks of 9 taps by 16 phases, tap by tap.
    virtual void ScalerCoeffYHorzAccess(std::int16_t* coeffs, bool write) = 0;
    virtual void ScalerCoeffCHHorzAccess(std::int16_t* coeffs, bool write) = 0;
    virtual void ScalerCoeffYVertAccess(std::int16_t* coeffs, bool write) = 0;
    virtual void ScalerCoeffCHVertAccess(std::int16_t* coeffs, bool write) = 0;
    /// Six taps, from the centre outward.
    virtual void SetFsclHDecCoeff(const std::int16_t* coeffs) = 0;
    /// 33 entries.
    virtual void FsclDotDetectLUTAccess(std::uint16_t* lut, bool write) = 0;
    virtual void FsclCSCoeffAccess(std::uint8_t (*coeffs)[4], bool write) = 0;
    virtual void SetFsclCCGray(std::uint16_t first, std::uint16_t second) = 0;
    virtual void FsclHFCoeffAccess(std::int8_t (*coeffs)[3], bool write) = 0;
    // Tables of 129 entries, the last of 32. The setting is written in both directions.
    virtual int FsclTargetMixMemAccess(std::uint8_t* data, std::uint16_t setting, bool write) = 0;
    virtual int FsclHFMemAccess(std::uint16_t* data, std::uint16_t setting, bool write) = 0;
    virtual int FsclLumMemAccess(std::uint16_t* data, std::uint16_t setting, bool write) = 0;
    virtual int FsclOriMemAccess(std::uint16_t* data, bool write) = 0;

    // --- what a generation ignores when it hasn't the stage ---
    virtual void DMAInfo() {}
    virtual void HostMetaDataDMAConfigInfoSet(std::uint64_t, sCIspMetaDataShared*) {}
    virtual void CheckProcessingStart() {}
    virtual void DualRsclCropConfig(std::uint8_t, const sDualRsclCropConfigInfo*) {}
    virtual void DPCRegionSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) {}
    virtual void DPCRegionGet(sBTRect*) {}
    virtual void RNFRegionSet(std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t) {}
    virtual void RNFRegionGet(sBTRect*) {}
    virtual void HRLutAccess(std::uint16_t, std::uint16_t*, std::uint16_t, std::uint16_t, bool) {}
    virtual void HFFBypass(bool) {}
    virtual void HFFConfig(const sMetaData*, std::uint32_t, std::uint16_t*, std::uint16_t,
                           std::uint16_t, std::uint32_t, std::uint32_t, std::uint8_t) {}
    virtual void MBNRCSC1CoeffSet(const std::int16_t*) {}
    virtual void MBNRCSC2CoeffSet(const std::int16_t*) {}
    virtual void SBSConfig(const sMetaData*) {}
    virtual void LTMCompCoeffAvgYSet(const std::int16_t*) {}
    virtual void LTMCompCoeffMaxYSet(const std::uint16_t*) {}
    virtual void LTMCompWMixLutMemAccess(std::uint16_t*, std::uint32_t, std::uint16_t, bool) {}
    virtual void PostLTMLutMemAccess(std::uint32_t*, std::uint32_t, std::uint16_t, std::uint16_t,
                                     bool) {}
    virtual void PostLTMCSC1CoefficientsSet(const std::int16_t*) {}
    virtual void CCFBypass(bool) {}
    virtual void CCFBlockInit() {}
    virtual void CCFProcess(std::uint32_t, bool, std::uint8_t, std::uint16_t, std::uint16_t,
                            std::uint16_t, std::uint16_t, std::uint16_t*, std::uint32_t, bool, bool,
                            std::uint16_t, std::int16_t*, bool, std::uint16_t) {}
    virtual void CCFCoeffGet(std::int16_t*) {}
    virtual void CCFInvStdMemAccess(std::uint8_t, std::uint32_t*, bool) {}
    virtual void CCFOptCenterSet(std::uint16_t, std::uint16_t) {}
    virtual void CCFRadiusScaleSet(std::uint16_t) {}
    virtual void CCFRadialGainsSet(std::uint16_t*) {}
    virtual void CCFBinningModeSet(std::uint8_t, std::uint8_t) {}

  protected:
    using CISPDriver::CISPDriver;

    CISPGOCDrv* hWBG = nullptr;
    CISPLSCDrv* hLSC = nullptr;
};
