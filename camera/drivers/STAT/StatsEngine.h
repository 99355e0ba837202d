#pragma once
// What can be set in a statistics engine, and read from it. Two drivers have these operations:
// CFEStatsDrv writes a bank of the hardware, CISPFEStatsDrv a register image for a later job.
//
// Regions end behind their last pixel. Most are rounded down to multiples of 4.

#include "camera/records/statistics/config.h"
#include "camera/records/statistics/statistics.h"

class StatsEngine {
  public:
    using u8 = std::uint8_t;
    using u16 = std::uint16_t;
    using u32 = std::uint32_t;
    using s16 = std::int16_t;
    using s32 = std::int32_t;

    /// A setting, by its offset from the engine's base.
    virtual u32 read(u32 offset) const = 0;
    virtual void write(u32 offset, u32 value) = 0;

    // --- the frame ---
    void Config(u16 frameWidth, u16 frameHeight, eFEFirstPixelType firstPixel, u16 width,
                u16 height);
    void StatBESrcFrameSizeSet(u16 width, u16 height); ///< behind the decimation
    void SlinEnable(bool on);
    void SLinMemAccess(eFEStatsChannel channel, u32* addr, u32 offset, u32 size, bool write);
    void DPREnable(bool on);
    u32 DefectivePixelsGet(eFEStatsChannel channel) const;
    /// Halves what isn't 0. The region must be set, and be made of whole pairs of quads.
    void DecimationConfig(u8 horizontal, u8 vertical);
    void DecimationGet(u8* horizontal, u8* vertical) const;
    void SDECRegionSet(u16 startX, u16 startY, u16 endX, u16 endY);
    void DecimationClipPreserveSet(bool on);

    // The stages that have drivers of their own. FESTAT_IBLC is both inverse black levels.
    enum class GainStage { BLC, IBLC, AFIBLC };
    virtual void StageEnable(eCFEStatComponent stage, bool on) = 0;
    virtual void StageRegionSet(eCFEStatComponent stage, const sBTRegion& region) = 0;
    virtual void StageGainSet(GainStage stage, eColorChannel color, u16 gain) = 0;
    virtual void StageOffsetsSet(GainStage stage, eColorChannel color, u32 first, u32 second) = 0;
    virtual void StageClipsSet(GainStage stage, eColorChannel color, u32 low, u32 high) = 0;
    /// In the engine's own pixels; the offsets count cells, with 16 fraction bits.
    struct ShadingGrid {
        u16 intervalX, intervalY, spacingX, spacingY;
        u32 offsetX, offsetY;
    };
    virtual void ShadingGridSet(const ShadingGrid& grid) = 0;
    virtual void ShadingTableSet(eFEFirstPixelType firstPixel, void* table, u32 stride) = 0;

    // --- results ---
    void AWBAEStatsGet(_AEAWB_Stat_Elem* element, u16 winNumber) const;
    void AFStatsGet(_AF_Stat_Elem_Esko* element, u16 winNumber) const;
    void AFStatsGet_8Bit(_AF_Stat_Elem_8Bit_Esko* element, u16 winNumber) const;
    /// Writes what the settings say of windows, tiles, histograms and sums.
    void StatsHdrGet(_FE_3A_Stats_Fiske* pHdr) const;
    void StatsAFHdrUpdate(_FE_3A_Stats_Fiske* pHdr) const;
    void RegionGet(eCFEStatComponent component, sBTRect* rect) const;
    void ColorHistMemAccess(u32* addr, u32 offset, u32 size, bool write);
    void ComponentHistMemAccess(u32* addr, u32 offset, u32 size, bool write);

    // --- colour spaces ---
    void CCMCoefficientsSet(const s16* nine);
    void CCMCoefficientsGet(s16* nine) const;
    /// Offsets and gains keep 16 bits, and come back without a sign.
    void CCMOffsetSet(const s32* in, const s32* out);
    void CCMOffsetGet(s32* in, s32* out) const;
    void SetCSCGamma(const u16* table, u16 count);
    void CSCSet(const sFEStatCSCConfig* config);
    void CSCGet(sFEStatCSCConfig* config) const;
    void csc2CoefficientsSet(const s16* nine);
    void csc2CoefficientsGet(s16* nine) const;
    void CSC2OffsetSet(const s32* in, const s32* out);
    void CSC2OffsetGet(s32* in, s32* out) const;
    void CSC2Set(const sFEStatCSC2Config* config);
    void CSC2Get(sFEStatCSC2Config* config) const;
    // Six rows, by eFEStatsColor.
    void AWBAEStatsDBOffsetSet(const s32 (*offsets)[3]);
    void AWBAEStatsDBOffsetGet(s32 (*offsets)[3]) const;
    void AWBAEStatsDBGainSet(const s32 (*gains)[3]);
    void AWBAEStatsDBGainGet(s32 (*gains)[3]) const;

    // --- windows of exposure and white balance, and tiles ---
    void AWBAECongfig(u32 id, bool on);
    bool IsAWBAEWindowEnable(u32 id) const;
    void AWBAEWindowCongfig(u32 id, u16 x0, u16 y0, u16 x1, u16 y1);
    void AWBAEWindowGet(u32 id, sBTRect* rect) const;
    /// The filters of the four sums, the last sum's first.
    void AWBAEPixelFilterSel(u32 id, u8 a, u8 b, u8 c, u8 d);
    void TilePixelFilterSel(u8 a, u8 b, u8 c, u8 d);
    void TileRegisonSet(u16 x0, u16 y0, u16 x1, u16 y1);
    void TileIntervalSet(u16 down, u16 across);
    void PixelFilterConfig(u32 filter, eFEStatsColor color, u32 condition, bool on);
    void PixelFilterWinConfig(u32 filter, u32 a, u32 b, u32 c, u32 d, s32 e, s32 f, s32 g, s32 h);
    void PixelFilterLumaMinMaxConfig(u32 filter, u16 minimum, u16 maximum);

    // --- histograms and sums ---
    void HistogramEnable(bool on);
    void HistogramConfig(eFEStatsColor color);
    void HistogramConfigGet(eFEStatsColor* color) const;
    void HistogramScaleOffsetSet(u32 comp, u32 scale, u16 offset);
    void HistogramScaleOffsetGet(u32 comp, u32* scale, u16* offset) const;
    void HistogramRegionSet(u16 x0, u16 y0, u16 x1, u16 y1);
    void Histogram0BEnable(bool on);
    void Histogram0BConfig(eFEStatsColor color);
    void Histogram0BConfigGet(eFEStatsColor* color) const;
    void Histogram0BScaleOffsetSet(u32 comp, u32 scale, u16 offset);
    void Histogram0BScaleOffsetGet(u32 comp, u32* scale, u16* offset) const;
    void Histogram0BRegionSet(u16 x0, u16 y0, u16 x1, u16 y1);
    void ColorHistogramEnable(bool on);
    void ColorHistogramConfig(eFEStatsColor color);
    void ColorHistogramRegionSet(u16 x0, u16 y0, u16 x1, u16 y1);
    void ColorHistograLumaThresholdSet(int index, u16 value);
    void ColorHistograZoomPanControl(u16 offsetX, u16 scaleX, u16 offsetY, u16 scaleY);
    void SetColorHistConfig(const sFEStatColorHistConfig* config);
    void GetColorHistConfig(sFEStatColorHistConfig* config) const;
    void LumaRowSumEnable(bool on);
    void LumaColSumEnable(bool on);
    void LumaRowSumRegionSet(u16 x0, u16 y0, u16 x1, u16 y1);

    // --- thumbnails and local histograms ---
    void LocalStatCCMSet(const s32* nine);
    void LocalStatOffsetSet(const s32* in, const s32* out);
    void LTMCoeffAvgYSet(const s16* three);
    void ThumbnailEnable(u32 index, bool on);
    void ThumbnailConfig(u32 index, u32 genMode, u32 inputSel);
    void ThumbnailRegionSet(u16 x0, u16 y0, u16 x1, u16 y1);
    void ThumbnailDownsampleFactorSet(u16 x, u16 y);
    void LocalHistogramEnable(bool on);
    void LocalHistogramConfig(u32 inputSel);
    void LocalHistRegionSet(u16 x0, u16 y0, u16 x1, u16 y1);
    void LocalHistogramBlockSizeSet(u16 x, u16 y);

    // --- focus windows ---
    void AFCongfig(u32 id, bool on); ///< also stops the window's counting of valid pixels
    bool IsAFWindowEnable(u32 id) const;
    void AFWindowCongfig(u32 id, u16 x0, u16 y0, u16 x1, u16 y1);
    void AFWindowGet(u32 id, sBTRect* rect) const;
    void AFHorzFiltSumModeSet(u16 windows, bool a, bool b, bool c, bool d);
    void AFBayerYSumModeSet(u32 id, u8 a, u8 b);
    void AFCamYSumModeSet(u32 id, u8 a, u8 b);
    void AFBayerY_FIRBP_HIIR_VIIR_SumModeSet(u32 id, u8 a, u8 b, u8 c, u8 d);
    // For all windows.
    void AFSumEnableSet(bool on);
    void AFSum2EnableSet(bool on);
    void AFCountValidPixEnableSet(bool on);
    void AFCountCamYValidPixEnableSet(bool on);

    // --- focus tiles ---
    void AFTileRegisonSet(u16 x0, u16 y0, u16 x1, u16 y1);
    void AFTileIntervalSet(u16 down, u16 across);
    void AFTileOutSelectSet(eAFTileOutSelMode mode);
    void AFTileIntegralModeSet(eAFTileOutSelMode mode, bool on);
    void AFTileConfigHorizSumModeSet(bool a, bool b, bool c, bool d);
    void AFTileConfigBayerYSumModeSet(bool a, bool b, bool c, bool d, bool e, bool f);
    void AFTileConfigCamYSumModeSet(bool a, bool b);
    void AFTileCountValidPixEnableSet(bool on);
    void AFTileCountCamYValidPixEnableSet(bool on);

    // --- focus filters ---
    void AFInSelSet(u32 selection);
    void AFLutEnable(bool on);
    void AFLutMemAccess(u32* addr, u32 offset, u32 size, bool write);
    void AFThdModeSet(u8 a, u8 b, u8 c, u8 d, u8 e, u8 f);
    void AFHorzFiltEnableSet(bool a, bool b, bool c, bool d);
    void AFCamYFiltEnableSet(bool a, bool b);
    void AFBayerYFiltEnableSet(bool a, bool b);
    void AFBayerYBPFiltEnableSet(bool a, bool b);
    void AFBayerYHIIRFiltEnableSet(bool on);
    void AFBayerYVIIRFiltEnableSet(bool on);
    void AFFiltIIRBoundarySet(u8 mode);
    void AFYBPConfigSet(u8 a, u8 b, u8 c, u8 d);
    void AFCamYOutputFunctionSet(u8 a, u8 b, u8 c, u8 d);
    void AFBayerYOutputFunctionSet(u8 a, u8 b, u8 c, u8 d, u8 e, u8 f);
    void AFBayerY_FIRBP_VIIR_OutputFunctionSet(u8 a, u8 b, u8 c, u8 d, u8 e, u8 f);

    void AFHorzFiltCoefSet(const s16* sixteen);
    void AFHorzFiltCoefGet(s16* sixteen) const;
    void AFbayerYCSCCoeffSet(const s16* three);
    void AFbayerYCSCCoeffGet(s16* three) const;
    void SetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, u16 filter, const s16* nine);
    void GetAF2DFilterCoef(eFEAF2DFitlerColorSpace space, u16 filter, s16* nine) const;
    // Only Bayer luma has these.
    void SetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, u16 filter, const s16* eight);
    void GetAFYBPHorizCoeff(eFEAF2DFitlerColorSpace space, u16 filter, s16* eight) const;
    void SetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, u16 filter, const s16* three);
    void GetAFYBPVertCoeff(eFEAF2DFitlerColorSpace space, u16 filter, s16* three) const;
    void AFHIIRCoeffSet(eFEAF2DFitlerColorSpace space, u16 filter, const s16* six);
    void AFHIIRCoeffGet(eFEAF2DFitlerColorSpace space, u16 filter, s16* six) const;
    void AFVIIRCoeffSet(eFEAF2DFitlerColorSpace space, u16 filter, const s16* six);
    void AFVIIRCoeffGet(eFEAF2DFitlerColorSpace space, u16 filter, s16* six) const;

    void AFHorzFiltThdSet(u32 t0, u32 t1, u32 t2, u32 t3);
    void AFbayerYThdF0Set(u32 threshold);
    void AFbayerYThdF1Set(u32 threshold);
    void AFbayerYBPThdSet(u32 filter, u32 threshold);
    void AFcamYThdF0Set(u32 threshold);
    void AFcamYThdF1Set(u32 threshold);
    void AFhiirBayerYThdSet(u32 threshold);
    void AFviirBayerYThdSet(u32 threshold);
    void AFHorzClipThresSet(u16 red, u16 green, u16 blue);
    void AFCamYFiltClipThresSet(u16 level);
    void AFBayerYFiltClipThresSet(u16 level);

    // --- what this generation doesn't have ---
    void DPRThresholdSet(eFEStatsChannel, u8, u16) {}
    void Histogram1Enable(bool) {}
    void Histogram1ScaleOffsetSet(u32, u32, u16) {}
    void Histogram1ScaleOffsetGet(u32, u32* scale, u16* offset) const { *scale = *offset = 0; }
    void Histogram1RegionSet(u16, u16, u16, u16) {}
    void FPNSEnable(bool) {}
    void FPNSRegionSet(u16, u16, u16, u16) {}
    void FPNSConfigSet(const sCFEStatFPNSConfig*) {}
    void FPNSSizeSet(const sCFEStatFPNSSize*) {}

  protected:
    ~StatsEngine() = default;

    /// What follows the default values in a reset.
    void DefaultSwitchesSet();
    virtual u32 ResultRead(u32 offset) const = 0;
    /// Components count from 1; 0 is all of them.
    virtual void TableAccess(u32 table, u32 component, u32* data, u32 offset, u32 size,
                             bool write) = 0;
    /// One of the histograms' control registers has changed.
    virtual void HistogramControlChanged() {}
};
