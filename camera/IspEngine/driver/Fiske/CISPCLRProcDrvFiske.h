/*
 * Controls the colour block of the image processor through one register handle, which the object
 * shares with its two gain stages. Construction builds the handle, then the stages, and ends in
 * Reset, which loads the defaults and then sets the switches that must differ from them. After
 * that callers adjust single stages: a setter for gains, matrices or tables goes to the registers,
 * and the matching getter reads them back into the caller's arrays. Arrays come as bare pointers,
 * so their lengths are the caller's duty.
 */
#pragma once

#include "camera/IspEngine/driver/CISPCLRProcDrv.h"
#include "camera/IspEngine/driver/Fiske/CISPGOCDrvFiske.h"

/* Most methods override the general interface. YSHInit, ConfigSH and BlendWeights carry no
   override and belong to this class's own side. */
class CISPCLRProcDrvFiske final : public CISPCLRProcDrv {
  public:
    /* Already writes registers, since it ends in Reset, so pCfgIn must be ready for use when the
       object is made. */
    CISPCLRProcDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn);

    /* Undoes earlier settings wherever the default list or the calls after it cover them, so
       callers should expect to configure the block again. */
    int Reset() override;
    int Standby(bool) override;
    void CPPBypass(bool bypass) override;
    void CPPHueSatLutEnable(bool on) override;
    void HDECBypass(bool bypass) override;
    void TileBypass(bool bypass) override;
    void TileConfig(std::uint32_t mode, bool is420) override;
    void GOC1Bypass(bool bypass) override;
    /* Gains come back as 16-bit values but are set as 32-bit ones, so one array can't serve both
       calls. */
    void GOC1GainsGet(std::uint16_t* gains) override;
    void GOC1GainsSet(const std::uint32_t* gains) override;
    /* Two pointers of the same type: swapping them compiles and exchanges the offsets before and
       after the gain. */
    void GOC1OffsetSet(const std::int32_t* preGain, const std::int32_t* postGain) override;
    void GOC1OffsetGet(std::int32_t* preGain, std::int32_t* postGain) override;
    /* Signed lower and unsigned upper limits, one of each per colour. */
    void GOC1ClipSet(const std::int32_t* min, const std::uint32_t* max) override;
    void GOC1ClipGet(std::int32_t* min, std::uint32_t* max) override;
    void GOC1ClipCountGet(std::uint32_t* low, std::uint32_t* high) override;
    void GOC2Bypass(bool bypass) override;
    void GOC2GainsGet(std::uint16_t* gains) override;
    void GOC2GainsSet(const std::uint32_t* gains) override;
    void GOC2OffsetSet(const std::int32_t* preGain, const std::int32_t* postGain) override;
    void GOC2OffsetGet(std::int32_t* preGain, std::int32_t* postGain) override;
    void GOC2ClipSet(const std::int32_t* min, const std::uint32_t* max) override;
    void GOC2ClipGet(std::int32_t* min, std::uint32_t* max) override;
    void GOC2ClipCountGet(std::uint32_t* low, std::uint32_t* high) override;
    void CCMBypass(bool bypass) override;
    /* Nine signed coefficients, as for the other matrix and for both getters. */
    void CCMCoefficientsSet(const std::int16_t* coeffs) override;
    void CCMCoefficientsGet(std::int16_t* coeffs) override;
    void CCMOffsetSet(const std::int32_t* in, const std::int32_t* out) override;
    void CCMOffsetGet(std::int32_t* in, std::int32_t* out) override;
    void CCMClipSet(const std::int32_t* min, const std::uint32_t* max) override;
    void CCMClipGet(std::int32_t* min, std::uint32_t* max) override;
    void CCMClipCountGet(std::uint32_t* low, std::uint32_t* high) override;
    void CSCBypass(bool bypass) override;
    void CSCCoefficientsSet(const std::int16_t* coeffs) override;
    void CSCCoefficientsGet(std::int16_t* coeffs) override;
    void CSCOffsetSet(const std::int32_t* in, const std::int32_t* out) override;
    void CSCOffsetGet(std::int32_t* in, std::int32_t* out) override;
    void CSCClipSet(const std::int32_t* min, const std::uint32_t* max) override;
    void CSCClipGet(std::int32_t* min, std::uint32_t* max) override;
    void CSCClipCountGet(std::uint32_t* low, std::uint32_t* high) override;
    void GammaBypass(bool bypass) override;
    bool IsGammaBypass() override;
    /* offset, component and size share one type, so the compiler won't notice a wrong order. Here
       component comes before size, while the CLut methods put it after. */
    int GammaMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t component,
                       std::uint16_t size, bool write) override;
    void CLUTBypass(bool bypass) override;
    bool IsCLUTBypass() override;
    void CLutConfig(bool first, bool second) override;
    void CLutOffsetSet(const std::int32_t* in, const std::int32_t* out) override;
    /* component has an enumeration type, so a plain integer in its place does not compile. */
    int CLutMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                      eClrProcCLUT_CLUTMemConfig_Component component, bool write) override;
    int CLutPreGammaAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                           eClrProcCLUT_PreGammaMemConfig_Component component, bool write) override;
    void LTMBypass(bool bypass) override;
    bool IsLTMBypass() override;
    void LTCEnable(bool on) override;
    bool IsLTCEnable() override;
    void LTMGTCEnable(bool on) override;
    void LTMCCMEnable(bool on) override;
    void LTMHorzFiltEnable(bool on) override;
    void LTMwMixLUTEnable(bool on) override;
    void LTMLumaShiftSet(std::uint8_t shift) override;
    void LTMPinWhiteEnable(bool) override;
    void LTMSelMixSet(eCLRProcLTMConfigSelMix sel) override;
    /* Takes start and end coordinates, while the getter fills an sBTRect, which has a width and a
       height. What was read has to be converted before it can be set again. */
    void LTMRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                      std::uint16_t endY) override;
    void LTMRegionGet(sBTRect* rect) override;
    /* The offsets are signed and may be negative, but the cell sizes are not. */
    void LTMGridConfig(std::int32_t offsetX, std::int32_t offsetY, std::uint16_t cellWidth,
                       std::uint16_t cellHeight) override;
    void LTMGridSizeSet(std::uint16_t x, std::uint16_t y) override;
    void LTMBorderReplicationEnable(bool on) override;
    void LTMCompGainConfig(std::uint16_t cellWidth, std::uint16_t cellHeight) override;
    void LTMLinFiltCoeffSet(const std::int16_t* coeffs) override;
    void LTMCoeffAvgYSet(const std::int16_t* coeffs) override;
    void LTMCoeffAvgYGet(std::int16_t* coeffs) override;
    /* Unsigned, unlike the signed coefficients of LTMCoeffAvgYSet, so the two arrays can't be
       exchanged by mistake. */
    void LTMCoeffMaxYSet(const std::uint16_t* coeffs) override;
    void LTMCoeffMaxYGet(std::uint16_t* coeffs) override;
    void BlendWeightWhiteLUTSet() override;
    /* Has no component argument, unlike the accesses to the CLut tables. */
    int CompGainMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                          bool write) override;
    int WMixMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                      bool write) override;
    void IOConfigSBM(std::uint16_t srcWidth, std::uint16_t srcHeight, std::uint16_t outWidth,
                     std::uint16_t outHeight) override;
    void BEConfig(bool fromMultiScale, bool fromRaw) override;
    void SBMBypass(bool bypass) override;
    /* Neighbouring arguments share their types, so the order needs care at the call. */
    int SBMConfig(std::uint16_t, std::uint16_t, std::uint32_t, std::uint32_t, bool, bool) override;
    void SBMwMixCSCOffsetSet(const std::int32_t* in, const std::int32_t* out) override;
    void SBMwMixCSCCoefficientsSet(const std::int16_t* coeffs) override;
    int SBMWMixMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                         bool write) override;
    void HPPBypass(bool bypass) override;
    void HPPConfig(std::uint8_t gridW, std::uint8_t gridH, const sBTRegion* region,
                   bool localMatrices) override;
    void HistBypass(bool bypass) override;
    bool IsHistBypass() override;
    void HistConfig(eCLRProcHistLocation) override;
    void HistRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                       std::uint16_t endY) override;
    void HistRegionGet(sBTRect* rect) override;
    /* Scale comes first here and offset second; LocalHistogramOffsetScaleSet has them the other
       way round. */
    void HistScaleOffsetSet(const std::uint32_t* scale, const std::int32_t* offset) override;
    void HistScaleOffsetGet(std::uint32_t* scale, std::int32_t* offset) override;
    /* Entries have 32 bits, and there is no write flag as in the 16-bit table accesses. */
    int HistMemAccess(std::uint32_t* addr, std::uint16_t offset, std::uint16_t size) override;
    void BHistBypass(bool bypass) override;
    void BHistRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                        std::uint16_t endY) override;
    void BHistRegionGet(sBTRect* rect) override;
    int BHistMemAccess(std::uint32_t* addr, std::uint16_t offset, std::uint16_t size) override;
    void LocalHistogramEnable(bool on) override;
    void LocalHistogramConfig(eCLRProcHITHLocalHistInputSel sel) override;
    void LocalHistogramShiftSet(std::uint8_t shift) override;
    /* The shorter overload leaves the stride out of the caller's hands; the one below takes it for
       each direction. */
    void LocalHistogramBlockSizeSet(std::uint16_t x, std::uint16_t y) override;
    void LocalHistogramBlockSizeSet(std::uint16_t x, std::uint16_t y, std::uint16_t strideX,
                                    std::uint16_t strideY) override;
    /* Both arguments are 16-bit numbers, so giving the scale first would compile without a
       warning. */
    void LocalHistogramOffsetScaleSet(std::uint16_t offset, std::uint16_t scale) override;
    void LocalHistogramOffsetScaleGet(std::uint16_t* offset, std::uint16_t* scale) override;
    void LocalHistRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                            std::uint16_t endY) override;
    void LocalHistRegionGet(sBTRect* rect) override;
    void GlobalHistogramEnable(bool on) override;
    /* offsets and scales are pointers of one type, again with the offsets first. */
    void GlobalHistogramOffsetScaleSet(const std::uint16_t* offsets,
                                       const std::uint16_t* scales) override;
    void GlobalHistRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                             std::uint16_t endY) override;
    void GlobalHistRegionGet(sBTRect* rect) override;
    /* index picks the thumbnail to switch, as it does in ThumbnailConfig. The region and the
       downsampling factors below take no index. */
    void ThumbnailEnable(std::uint16_t index, bool on) override;
    void ThumbnailConfig(std::uint16_t index, eCLRProcHITHThumbnailGenSel genMode,
                         eCLRProcHITHThumbnailInputSel inputSel) override;
    void ThumbnailRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                            std::uint16_t endY) override;
    void ThumbnailRegionGet(sBTRect* rect) override;
    void ThumbnailDownsampleFactorSet(std::uint16_t x, std::uint16_t y) override;
    /* Reset calls this right after loading the defaults, so it also runs during construction, and
       again on each later Reset. */
    void YSHInit();
    void ConfigSH(const sCLRProcSHConfiguration* config);
    void YSHBypass(bool bypass) override;
    /* noise comes with its own switch, useNoise, so a caller has to decide on both. */
    void YSHProcess(std::uint8_t strength, std::uint32_t gain, std::uint16_t sigma, float noise,
                    bool useNoise) override;
    void LCEBypass(bool bypass) override;
    void LCEProcess(std::uint8_t strength, std::uint16_t gain1, std::uint16_t gain2,
                    std::uint16_t gain3, float sigma, float, bool, bool, bool) override;
    /* A read-only view of this object's own array, without a copy. It always has 129 entries,
       shows later changes to them and must not outlive the object. */
    std::span<const std::uint32_t> BlendWeights() const { return blendWeights_; }

  private:
    /* Must stay declared ahead of the gain stages: members are built in the order of declaration,
       and both stages are made from this one. Being const, it also rules out assigning one driver
       to another. */
    const ImageRegisters regs_;
    /* Each stage is tied to its own part of the registers at construction. The bypass and
       gain-reading calls go through these objects, while gains, offsets and clips are written
       through regs_. */
    CISPGOCDrvFiske hGOC1, hGOC2;
    /* Starts as zeros, so BlendWeights gives a full-length span of zeros until something is
       stored. */
    std::uint32_t blendWeights_[129] = {};
};
