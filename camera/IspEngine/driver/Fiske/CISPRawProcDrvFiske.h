#pragma once

#include "camera/IspEngine/driver/CISPRawProcDrv.h"
#include "camera/IspEngine/driver/Fiske/CISPLSCDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPRawScaleDrvFiske.h"

class CISPRawProcDrvFiske final : public CISPRawProcDrv {
  public:
    CISPRawProcDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn);

    int Reset() override;
    CISPRawScaleDrvFiske* RawScaleGet(std::uint32_t index) override;
    CISPGOCDrv* BLCGet(std::uint32_t index) override;
    void BlockInit() override;
    int Standby(bool) override;
    void SetFirstPixel(eFEFirstPixelType type) override;
    void IOConfig(const sRawProcIOConfig* input, const sRawProcIOConfig* output) override;
    void SrcFrameSizeSet(std::uint16_t inWidth, std::uint16_t inHeight, std::uint16_t outWidth,
                         std::uint16_t outHeight, std::uint32_t rsclId) override;
    void DualRsclMergeConfig(bool enable, const sDualRsclMergeConfigInfo* pConfig) override;
    void SLINBypass(bool bypass) override;
    void SlinEnable(bool on) override;
    void FPNRBypass(bool bypass) override;
    void ZeroBiasSet(std::uint16_t bias) override;
    bool IsPDCBypass() override;
    void DPCDisable() override;
    bool IsDPCEnabled() override;
    void DPCOutputConfig(std::uint32_t size) override;
    void PDCSetFP(const PDAF::ISP::PDC& pdc) override;
    void PDCSetConfigFP(const PDAF::ISP::PDC& pdc) override;
    void PDPSetBlackLevel(std::int16_t level) override;
    int SLinMemAccess(eColorChannel channel, std::uint32_t* addr, std::uint32_t offset,
                      std::uint32_t size, bool write) override;
    void SLinOffsetInSet(eColorChannel channel, std::int32_t offset) override;
    void PDCBypass(bool bypass, std::uint32_t index) override;
    void DPCInputStaticTableConfig(std::uint32_t size) override;
    void DynamicDPCOutputConfig(bool enable, std::uint32_t size) override;
    void DPCDefectivePixelCountGet(std::uint32_t* c0, std::uint32_t* c1, std::uint32_t* c2,
                                   std::uint32_t* c3) override;
    void DPCConfigSettings(const sRawProcDPCCreskSettings* settings) override;
    void DPCConfig(const sRawProcDPCCreskConfig* config) override;
    bool IsFPCEnabled(std::uint32_t index) override;
    void PDPBypass(bool bypass, std::uint32_t rsclId) override;
    bool IsPDPBypass(std::uint32_t index) override;
    int PDPSet(const PDAF::Sensor& sensor, const PDAF::ISP::PDP::Input& input) override;
    int PDPSetParams(const PDAF::ISP::PDP& params, std::int32_t offsetX,
                     std::int32_t offsetY) override;
    void FHSBypass(bool bypass, std::uint32_t index) override;
    void FHSConfig(std::uint16_t inWidth, std::uint16_t outWidth, std::uint32_t index) override;
    void RNFBypass(bool bypass) override;
    bool IsRNFBypass() override;
    void RNFConfig(bool a, bool b, bool c, bool d) override;
    void RNFBypassThresholdSet(std::uint16_t r, std::uint16_t gr, std::uint16_t gb,
                               std::uint16_t b) override;
    void RNFBinningModeSet(std::uint8_t binH, std::uint8_t binV) override;
    void RNFOptCenterSet(std::uint16_t x, std::uint16_t y) override;
    void RNFRadiusScaleSet(std::uint16_t radScale) override;
    int RNFRadialGainsSet(const std::uint16_t* gains) override;
    int RNFRadialGainsGet(std::uint16_t* gains) override;
    void RNFRadialGainsInit(const std::uint16_t* gains) override;
    void RNFCoefficientsSet(std::uint8_t colour, const std::int32_t* coeffs) override;
    void RNFCoefficientsGet(std::uint8_t colour, std::int32_t* coeffs) override;
    int RNFInverseNoiseDevSet(std::uint8_t colour, const std::uint32_t* entries) override;
    int RNFInverseNoiseDevGet(std::uint8_t colour, std::uint32_t* entries) override;
    void RNFProcess(std::uint32_t sensorId, bool secondModel, std::uint8_t strength,
                    std::uint16_t stsGain, std::uint16_t analogGain, std::uint16_t digitalGain,
                    std::uint32_t ispGain, std::uint16_t modeAux, const std::uint16_t* wbGains,
                    std::uint32_t levelScale, bool useGainTables, bool binned,
                    std::uint16_t sensorMode, bool plainBlack) override;
    void RNFApply(bool boost, std::uint8_t) override;
    void GetSTSParam(sRNFSTSParam* param) override;
    void MBNRBypass(bool bypass) override;
    void MBNRSetup(std::uint16_t radiusScale, bool, bool) override;
    void MBNRBinningModeSet(std::uint8_t binH, std::uint8_t binV) override;
    void MBNROptCenterSet(std::uint16_t x, std::uint16_t y) override;
    void MBNRNFCoeffSet(const std::int8_t* luma, const std::int8_t* /*chroma*/) override;
    void MBNRConfig(const sMetaData* md, std::uint8_t strength, std::uint8_t keepControl,
                    const std::uint16_t* wbGains, const std::int16_t* cscCoeffs, float stdScale,
                    float gainDivisor, std::uint16_t ratio0, std::uint16_t ratio1, bool) override;
    void SBSBypass(bool bypass) override;
    int SBSSetup(bool, bool, bool sbsMode) override;
    void RVFBypass(bool bypass) override;
    void RVFConfig(const sRVFConfig* config) override;
    void HRDBypass(bool bypass) override;
    void HRDConfig(const sHRDConfig* config, const sBCFPurpleFringeCoeff* pfCoeff,
                   eFEFirstPixelType firstPixel, bool fixedTables, bool, bool) override;
    int HRDProcess(const sMetaData* md, std::uint8_t strength) override;
    void HRBypass(bool bypass) override;
    bool IsHRBypass() override;
    void HRConfigSet(const sHRMetaData*) override;
    int HRBlockInit() override;
    int HRrcvLUTSet(const std::uint16_t* red, const std::uint16_t* green,
                    const std::uint16_t* blue) override;
    int HRInBlendLUTSet(const std::uint16_t* curve) override;
    int HRSoftClipLUTSet(const std::uint16_t* curve) override;
    void HRParamSet(sHRout* out, float ratio, const float* clips, float gain,
                    std::uint16_t whiteLevel, float blendRatio, std::uint32_t cellsAcross,
                    std::uint32_t cellsDown) override;
    void DemosaicBypass(bool bypass) override;
    void DemosaicSetInputSel(std::uint8_t sel) override;
    void DemosaicInit() override;
    void DemosaicGNUMode2Config(const sRGBProcGNUMode2Settings* pGNUMode2Settings) override;
    void DemosaicGetSettings(sRGBProcDemosaicRegSettings* settings) override;
    int DemosaicRadialGainsSet(const std::uint16_t* gains) override;
    void DemosaicOptCenterSet(std::uint16_t x, std::uint16_t y) override;
    void DemosaicRadiusScaleSet(std::uint16_t radScale) override;
    void DemosaicGainAdaptiveSet(std::uint32_t, bool, std::uint32_t, std::uint32_t, std::uint32_t,
                                 std::uint16_t, std::uint32_t, std::uint32_t, std::uint32_t, bool,
                                 bool, bool, std::uint16_t, const sBTRGGB16*) override;
    void DemosaicNoiseStdGet(std::uint32_t* level, std::uint16_t* levelLow,
                             std::uint8_t* levelHigh) override;
    void GammaBypass(bool bypass) override;
    void CSCBypass(bool bypass) override;
    void CSC2Bypass(bool bypass) override;
    void CSCCoefficientsSet(const std::int16_t* coeffs) override;
    void RsmProcCSC2Get(std::int16_t* coeffs) override;
    void FsclBlockInit() override;
    void SetPictureSize(std::uint32_t x, std::uint32_t y, std::uint16_t inWidth,
                        std::uint16_t inHeight, std::uint16_t outWidth, std::uint16_t outHeight,
                        std::uint16_t /*gain*/, bool forceScaling) override;
    void FsclProcess(std::uint32_t tuningId, std::uint32_t sensorMode, std::uint16_t, std::uint16_t,
                     std::uint32_t, std::uint16_t level, std::uint32_t gain) override;
    void FsclApply(bool unscaledDefaults) override;
    void FSCLBypass(bool bypass) override;
    void FSCLModeSet(eFSCLMode mode) override;
    void FSCLDotFixEnable(bool on) override;
    void FSCLChromaSuppressEnable(bool on) override;
    void ScalerCoeffYHorzAccess(std::int16_t* coeffs, bool write) override;
    void ScalerCoeffCHHorzAccess(std::int16_t* coeffs, bool write) override;
    void ScalerCoeffYVertAccess(std::int16_t* coeffs, bool write) override;
    void ScalerCoeffCHVertAccess(std::int16_t* coeffs, bool write) override;
    void SetFsclHDecCoeff(const std::int16_t* coeffs) override;
    void FsclDotDetectLUTAccess(std::uint16_t* lut, bool write) override;
    void FsclCSCoeffAccess(std::uint8_t (*coeffs)[4], bool write) override;
    void SetFsclCCGray(std::uint16_t first, std::uint16_t second) override;
    void FsclHFCoeffAccess(std::int8_t (*coeffs)[3], bool write) override;
    int FsclTargetMixMemAccess(std::uint8_t* data, std::uint16_t setting, bool write) override;
    int FsclHFMemAccess(std::uint16_t* data, std::uint16_t setting, bool write) override;
    int FsclLumMemAccess(std::uint16_t* data, std::uint16_t setting, bool write) override;
    int FsclOriMemAccess(std::uint16_t* data, bool write) override;

  private:
    void WriteSTSParam();

    const ImageRegisters regs_;
    CISPRawScaleDrvFiske hRScl0, hRScl1;
    CISPGOCDrvFiske wbg_;
    CISPLSCDrvFiske lsc_;

    // From RNFProcess() to RNFApply(); the first two by colour.
    std::int32_t rnfCoeffs[4][9] = {};
    std::uint32_t rnfInvNoiseDev[4][33] = {};
    std::uint16_t rnfRadialGains[257];
    sRNFSTSParam stsParam = {};
    // From FsclProcess() to FsclApply().
    std::uint16_t fsclDotDetectLut[33] = {};
    std::uint8_t fsclCSCoeff[4][4] = {};
    std::uint16_t fsclHFMem[129] = {};
};
