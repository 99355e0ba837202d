/*
 * Declares the calls by which the colour block is controlled, nearly all pure, for a derived
 * driver to carry out. Most stages follow one pattern: a switch, setters that read the caller's
 * arrays, getters that fill them, and memory calls that move part of a table. The switches come in
 * two senses: true turns a stage off in a `Bypass` call and on in an `Enable` call. The class
 * itself keeps no settings, so whatever has to be remembered belongs to the derived driver.
 */
#pragma once
// The colour block: the merge of bands, tone mapping and its statistics, colour stages and
// sharpening. Arrays have three values, and matrices nine; a `write` of false reads.

#include "camera/IspEngine/driver/CISPDriver.h"
#include "camera/records/geometry.h"

// A declaration is enough, as only a pointer to it is passed on here.
struct sCIspMetaDataShared;
struct sMetaData;

// The hardware's own numbers.
using eCLRProcLTMConfigSelMix = std::uint32_t;
using eCLRProcHistLocation = std::uint32_t;
using eCLRProcHITHLocalHistInputSel = std::uint32_t;
using eCLRProcHITHThumbnailGenSel = std::uint32_t;
using eCLRProcHITHThumbnailInputSel = std::uint32_t;
inline constexpr std::uint32_t HITH_THUMBNAIL_GEN_TOTAL = 4, HITH_THUMBNAIL_INPUT_TOTAL = 7;
// From 1; 0 writes all.
using eClrProcCLUT_CLUTMemConfig_Component = std::uint32_t;
using eClrProcCLUT_PreGammaMemConfig_Component = std::uint32_t;

/// The sharpening's switches, from bit 7 of its control register down. The third has no bit.
struct sCLRProcSHConfiguration {
    // `flags[0]` is bit 7 and `flags[1]` bit 6, while setting `flags[2]` changes nothing in the
    // register.
    bool flags[8];
};

class CISPCLRProcDrv : public CISPDriver {
  public:
    virtual int Standby(bool) = 0;
    // This and the next call do nothing unless overridden, because the interface holds no DMA
    // channels. The scalers' interface has calls of the same names that walk through its channels.
    virtual void DMAInfo() {}
    virtual void HostMetaDataDMAConfigInfoSet(std::uint64_t, sCIspMetaDataShared*) {}
    virtual void CPPBypass(bool bypass) = 0;
    virtual void CPPHueSatLutEnable(bool on) = 0;
    virtual void HDECBypass(bool bypass) = 0;
    virtual void TileBypass(bool bypass) = 0;
    virtual void TileConfig(std::uint32_t mode, bool is420) = 0;

    // --- two gain stages; 4096 is 1 ---
    virtual void GOC1Bypass(bool bypass) = 0;
    // Fills three values of 16 bits, although the setter reads three of 32, so the two can't share
    // an array. At 4096 for 1, what can be read back stays just below 16.
    virtual void GOC1GainsGet(std::uint16_t* gains) = 0;
    // A gain of 1.5 is 1.5 * 4096 = 6144. Zero isn't neutral here: a stage that should leave the
    // colours as they are needs 4096 in all three places.
    virtual void GOC1GainsSet(const std::uint32_t* gains) = 0;
    // Two separate sets of three, both signed, so either can lower a channel as well as raise it.
    virtual void GOC1OffsetSet(const std::int32_t* preGain, const std::int32_t* postGain) = 0;
    virtual void GOC1OffsetGet(std::int32_t* preGain, std::int32_t* postGain) = 0;
    // The lower limits are signed and the upper ones aren't, so a range may begin below zero but
    // can't end there.
    virtual void GOC1ClipSet(const std::int32_t* min, const std::uint32_t* max) = 0;
    virtual void GOC1ClipGet(std::int32_t* min, std::uint32_t* max) = 0;
    virtual void GOC1ClipCountGet(std::uint32_t* low, std::uint32_t* high) = 0;
    virtual void GOC2Bypass(bool bypass) = 0;
    virtual void GOC2GainsGet(std::uint16_t* gains) = 0;
    virtual void GOC2GainsSet(const std::uint32_t* gains) = 0;
    virtual void GOC2OffsetSet(const std::int32_t* preGain, const std::int32_t* postGain) = 0;
    virtual void GOC2OffsetGet(std::int32_t* preGain, std::int32_t* postGain) = 0;
    virtual void GOC2ClipSet(const std::int32_t* min, const std::uint32_t* max) = 0;
    virtual void GOC2ClipGet(std::int32_t* min, std::uint32_t* max) = 0;
    virtual void GOC2ClipCountGet(std::uint32_t* low, std::uint32_t* high) = 0;

    // --- the colour matrix, and the conversion to YCbCr ---
    virtual void CCMBypass(bool bypass) = 0;
    // Nine signed values, so a channel can be subtracted from another. The array must hold all
    // nine, since the pointer carries no length.
    virtual void CCMCoefficientsSet(const std::int16_t* coeffs) = 0;
    virtual void CCMCoefficientsGet(std::int16_t* coeffs) = 0;
    virtual void CCMOffsetSet(const std::int32_t* in, const std::int32_t* out) = 0;
    virtual void CCMOffsetGet(std::int32_t* in, std::int32_t* out) = 0;
    virtual void CCMClipSet(const std::int32_t* min, const std::uint32_t* max) = 0;
    virtual void CCMClipGet(std::int32_t* min, std::uint32_t* max) = 0;
    virtual void CCMClipCountGet(std::uint32_t* low, std::uint32_t* high) = 0;
    virtual void CSCBypass(bool bypass) = 0;
    // It has the same form as the colour matrix, but the two are set and bypassed separately.
    virtual void CSCCoefficientsSet(const std::int16_t* coeffs) = 0;
    virtual void CSCCoefficientsGet(std::int16_t* coeffs) = 0;
    virtual void CSCOffsetSet(const std::int32_t* in, const std::int32_t* out) = 0;
    virtual void CSCOffsetGet(std::int32_t* in, std::int32_t* out) = 0;
    virtual void CSCClipSet(const std::int32_t* min, const std::uint32_t* max) = 0;
    virtual void CSCClipGet(std::int32_t* min, std::uint32_t* max) = 0;
    virtual void CSCClipCountGet(std::uint32_t* low, std::uint32_t* high) = 0;

    // --- the gamma, and the colour look-up; components count from 1, and 0 writes all ---
    virtual void GammaBypass(bool bypass) = 0;
    virtual bool IsGammaBypass() = 0;
    // Here `component` comes before `size`, while the look-up's calls below have `size` first.
    // Both are plain integers, so the compiler accepts them exchanged. `addr` is the source when
    // `write` is true and the destination otherwise.
    virtual int GammaMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t component,
                               std::uint16_t size, bool write) = 0;
    virtual void CLUTBypass(bool bypass) = 0;
    // Only a second spelling. It isn't virtual and passes on to `CLUTBypass`, so that is the one
    // to override.
    void CLutBypass(bool bypass) { CLUTBypass(bypass); }
    virtual bool IsCLUTBypass() = 0;
    virtual void CLutConfig(bool first, bool second) = 0;
    virtual void CLutOffsetSet(const std::int32_t* in, const std::int32_t* out) = 0;
    // The order is offset, size, component, unlike `GammaMemAccess`. The component's type is only
    // another name for a 32-bit integer and gives no protection against a mix-up.
    virtual int CLutMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                              eClrProcCLUT_CLUTMemConfig_Component component, bool write) = 0;
    virtual int CLutPreGammaAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                                   eClrProcCLUT_PreGammaMemConfig_Component component,
                                   bool write) = 0;

    // --- local tone mapping ---
    virtual void LTMBypass(bool bypass) = 0;
    virtual bool IsLTMBypass() = 0;
    // True turns this on, whereas true in `LTMBypass` turns its stage off. Code that handles both
    // has to invert one of them.
    virtual void LTCEnable(bool on) = 0;
    virtual bool IsLTCEnable() = 0;
    virtual void LTMGTCEnable(bool on) = 0;
    virtual void LTMCCMEnable(bool on) = 0;
    virtual void LTMHorzFiltEnable(bool on) = 0;
    virtual void LTMwMixLUTEnable(bool on) = 0;
    virtual void LTMLumaShiftSet(std::uint8_t shift) = 0;
    virtual void LTMPinWhiteEnable(bool) = 0;
    /// Takes 0 and 1.
    virtual void LTMSelMixSet(eCLRProcLTMConfigSelMix sel) = 0;
    virtual void LTMRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                              std::uint16_t endY) = 0;
    // Gives the region as one rectangle, though it is set as four separate edges.
    virtual void LTMRegionGet(sBTRect* rect) = 0;
    /// Offsets are in cells, with 16 fraction bits.
    virtual void LTMGridConfig(std::int32_t offsetX, std::int32_t offsetY, std::uint16_t cellWidth,
                               std::uint16_t cellHeight) = 0;
    virtual void LTMGridSizeSet(std::uint16_t x, std::uint16_t y) = 0;
    virtual void LTMBorderReplicationEnable(bool on) = 0;
    virtual void LTMCompGainConfig(std::uint16_t cellWidth, std::uint16_t cellHeight) = 0;
    virtual void LTMLinFiltCoeffSet(const std::int16_t* coeffs) = 0;
    // These weights are signed, but those of `LTMCoeffMaxYSet` aren't, so a negative weight is
    // possible only here.
    virtual void LTMCoeffAvgYSet(const std::int16_t* coeffs) = 0;
    virtual void LTMCoeffAvgYGet(std::int16_t* coeffs) = 0;
    virtual void LTMCoeffMaxYSet(const std::uint16_t* coeffs) = 0;
    virtual void LTMCoeffMaxYGet(std::uint16_t* coeffs) = 0;
    /// Fills a table of the driver's own, and writes no register.
    virtual void BlendWeightWhiteLUTSet() = 0;
    // `addr` isn't const because the same call reads: with `write` false, the caller's buffer is
    // overwritten and must have room for `size` entries from its start, whatever `offset` is.
    virtual int CompGainMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                                  bool write) = 0;
    virtual int WMixMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                              bool write) = 0;

    // --- the merge of a picture of half the size with its fine band ---
    virtual void IOConfigSBM(std::uint16_t srcWidth, std::uint16_t srcHeight,
                             std::uint16_t outWidth, std::uint16_t outHeight) = 0;
    /// Where the fine band comes from.
    virtual void BEConfig(bool fromMultiScale, bool fromRaw) = 0;
    virtual void SBMBypass(bool bypass) = 0;
    /// This generation has one setting for all frames.
    virtual int SBMConfig(std::uint16_t, std::uint16_t, std::uint32_t, std::uint32_t, bool,
                          bool) = 0;
    // The mix has a conversion of its own, with three offsets on either side and nine
    // coefficients. Setting the one for the output through `CSCOffsetSet` is a separate call.
    virtual void SBMwMixCSCOffsetSet(const std::int32_t* in, const std::int32_t* out) = 0;
    virtual void SBMwMixCSCCoefficientsSet(const std::int16_t* coeffs) = 0;
    virtual int SBMWMixMemAccess(std::uint16_t* addr, std::uint16_t offset, std::uint16_t size,
                                 bool write) = 0;
    virtual void HPPBypass(bool bypass) = 0;
    /// The grid of the fine band's gains. It mixes as tone mapping does now.
    virtual void HPPConfig(std::uint8_t gridW, std::uint8_t gridH, const sBTRegion* region,
                           bool localMatrices) = 0;

    // --- histograms of the output; their regions shrink to multiples of 4 ---
    virtual void HistBypass(bool bypass) = 0;
    virtual bool IsHistBypass() = 0;
    virtual void HistConfig(eCLRProcHistLocation) = 0;
    virtual void HistRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                               std::uint16_t endY) = 0;
    // Read the region back where its exact extent matters, for instance to count its pixels: a
    // width of 1918 can't stay as it was set, and shrinks to 1916.
    virtual void HistRegionGet(sBTRect* rect) = 0;
    virtual void HistScaleOffsetSet(const std::uint32_t* scale, const std::int32_t* offset) = 0;
    virtual void HistScaleOffsetGet(std::uint32_t* scale, std::int32_t* offset) = 0;
    // There is no `write` flag, as the counts can only be read. They need 32 bits: a plain picture
    // of 4032 x 3024 can put 12192768 pixels in one bin, far beyond 65535.
    virtual int HistMemAccess(std::uint32_t* addr, std::uint16_t offset, std::uint16_t size) = 0;
    virtual void BHistBypass(bool bypass) = 0;
    // This histogram has its own region and bypass, so changing those of the other one doesn't
    // move it.
    virtual void BHistRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                                std::uint16_t endY) = 0;
    virtual void BHistRegionGet(sBTRect* rect) = 0;
    virtual int BHistMemAccess(std::uint32_t* addr, std::uint16_t offset, std::uint16_t size) = 0;

    // --- what tone mapping is computed from ---
    virtual void LocalHistogramEnable(bool on) = 0;
    virtual void LocalHistogramConfig(eCLRProcHITHLocalHistInputSel sel) = 0;
    virtual void LocalHistogramShiftSet(std::uint8_t shift) = 0;
    // Takes no strides. For overlapping blocks use the other overload: blocks of 64 with strides
    // of 32 overlap by half.
    virtual void LocalHistogramBlockSizeSet(std::uint16_t x, std::uint16_t y) = 0;
    /// Blocks may overlap by half.
    virtual void LocalHistogramBlockSizeSet(std::uint16_t x, std::uint16_t y, std::uint16_t strideX,
                                            std::uint16_t strideY) = 0;
    // The offset comes first here, but the scale does in `HistScaleOffsetSet`. Both are 16-bit
    // numbers, so exchanged arguments would still compile.
    virtual void LocalHistogramOffsetScaleSet(std::uint16_t offset, std::uint16_t scale) = 0;
    virtual void LocalHistogramOffsetScaleGet(std::uint16_t* offset, std::uint16_t* scale) = 0;
    virtual void LocalHistRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                                    std::uint16_t endY) = 0;
    virtual void LocalHistRegionGet(sBTRect* rect) = 0;
    virtual void GlobalHistogramEnable(bool on) = 0;
    /// Four of each.
    virtual void GlobalHistogramOffsetScaleSet(const std::uint16_t* offsets,
                                               const std::uint16_t* scales) = 0;
    // The global and the local histogram have separate regions; one that should apply to both must
    // be set twice.
    virtual void GlobalHistRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                                     std::uint16_t endY) = 0;
    virtual void GlobalHistRegionGet(sBTRect* rect) = 0;
    /// There are six.
    virtual void ThumbnailEnable(std::uint16_t index, bool on) = 0;
    virtual void ThumbnailConfig(std::uint16_t index, eCLRProcHITHThumbnailGenSel genMode,
                                 eCLRProcHITHThumbnailInputSel inputSel) = 0;
    // Neither this nor the downsampling takes an index, so unlike the switch and the configuration
    // they can't be chosen for one thumbnail alone.
    virtual void ThumbnailRegionSet(std::uint16_t startX, std::uint16_t startY, std::uint16_t endX,
                                    std::uint16_t endY) = 0;
    virtual void ThumbnailRegionGet(sBTRect* rect) = 0;
    /// Rounded down to even numbers.
    virtual void ThumbnailDownsampleFactorSet(std::uint16_t x, std::uint16_t y) = 0;

    // --- sharpening and local contrast; processing ends the bypass. Gains have 8 fraction bits,
    // and a strength of 128 is usual ---
    virtual void YSHBypass(bool bypass) = 0;
    /// `sigma` has 8 fraction bits.
    virtual void YSHProcess(std::uint8_t strength, std::uint32_t gain, std::uint16_t sigma,
                            float noise, bool useNoise) = 0;
    // To keep the stage off, bypass it after `LCEProcess` and not before, since processing ends
    // the bypass. The same holds for `YSHBypass` and `YSHProcess`.
    virtual void LCEBypass(bool bypass) = 0;
    // With 8 fraction bits a gain of 1 is 256, and 16 bits keep each gain below 256 times. `sigma`
    // is an ordinary float here: 1.5 is passed as 1.5, while `YSHProcess` takes it as 384.
    virtual void LCEProcess(std::uint8_t strength, std::uint16_t gain1, std::uint16_t gain2,
                            std::uint16_t gain3, float sigma, float, bool, bool, bool) = 0;

  protected:
    using CISPDriver::CISPDriver;
};
