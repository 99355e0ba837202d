#pragma once
// What other tasks ask of a channel's front-end statistics. Each method sends a command through
// Cmd(), and waits. While frames run, a setting takes effect with the next one; without `now` it is
// parked, and never does.

#include "camera/filters/FESTAT/commands.h"
#include "pellum/check.h"
#include "pellum/filters/CFilter.h"

enum eCFEStatOutput : std::uint32_t {
    CFESTAT_OUTPUT_AE,
    CFESTAT_OUTPUT_AF,
    CFESTAT_OUTPUT_AWB,
    CFESTAT_OUTPUT_HDR,
    CFESTAT_OUTPUT_LTM,
    CFESTAT_OUTPUT_LSC,
    CFESTAT_OUTPUT_FOD,
};
enum eCFEStatPool : std::uint32_t {
    CFESTAT_POOL_STATS,
    CFESTAT_POOL_RAW, ///< for the engine's own pixels
};

class CFEStat : public CFilter {
  public:
    CFEStat(const char* name, CObject* parent, int priority)
        : CFilter(name, parent, priority, 1, 7, 2) {}

    int Reset(bool keepRegisters) {
        return festat_command::Reset.send(*this, {true}, keepRegisters);
    }
    virtual int ModeSet(eStreamingMode mode, bool now) {
        return festat_command::ModeSet.send(*this, {now}, mode);
    }
    virtual int AEWindowSet(int window, const sBTRect& region, bool now) {
        return festat_command::AEWindowSet.send(*this, {now}, window, region);
    }
    virtual int AEWindowGet(int window, sBTRect* rect) {
        PELLUM_CHECK(PRE, rect != 0);
        return festat_command::AEWindowGet.send(*this, {true}, window, rect);
    }
    virtual int AEWindowEnable(int window, bool enable, bool now) {
        return festat_command::AEWindowEnable.send(*this, {now}, window, enable);
    }
    virtual int AEPixelThresholdSet(std::uint32_t min, std::uint32_t max, bool now) {
        PELLUM_CHECK(PRE, min < max);
        return festat_command::AEPixelThresholdSet.send(*this, {now}, min, max);
    }
    virtual int AFWindowSet(int window, const sBTRect& region, bool now) {
        return festat_command::AFWindowSet.send(*this, {now}, window, region);
    }
    virtual int AFWindowGet(int window, sBTRect* rect) {
        PELLUM_CHECK(PRE, rect != 0);
        return festat_command::AFWindowGet.send(*this, {true}, window, rect);
    }
    virtual int AFWindowEnable(int window, bool enable, bool now) {
        return festat_command::AFWindowEnable.send(*this, {now}, window, enable);
    }
    virtual int AFWindowsSet(const sCFEStatAFWindowsSet* windows, bool now) {
        return festat_command::AFWindowsSet.send(*this, {now}, windows);
    }
    virtual int AFPixelThresholdSet(std::uint32_t min, std::uint32_t max, bool now) {
        PELLUM_CHECK(PRE, min < max);
        return festat_command::AFPixelThresholdSet.send(*this, {now}, min, max);
    }
    virtual int AWBWindowSet(int window, const sBTRect& region, bool now) {
        return festat_command::AWBWindowSet.send(*this, {now}, window, region);
    }
    virtual int AWBWindowGet(int window, sBTRect* rect) {
        PELLUM_CHECK(PRE, rect != 0);
        return festat_command::AWBWindowGet.send(*this, {true}, window, rect);
    }
    virtual int AWBWindowEnable(int window, bool enable, bool now) {
        return festat_command::AWBWindowEnable.send(*this, {now}, window, enable);
    }
    virtual int DPRConfig(eFEStatsChannel channel, std::uint8_t threshold, std::uint16_t value,
                          bool now) {
        return festat_command::DPRConfig.send(*this, {now}, channel, threshold, value);
    }
    virtual int ComponentEnable(eCFEStatComponent component, bool enable, bool now) {
        return festat_command::ComponentEnable.send(*this, {now}, component, enable);
    }
    virtual int ComponentRegionSet(eCFEStatComponent component, const sBTRect& region, bool now) {
        return festat_command::ComponentRegionSet.send(*this, {now}, component, region);
    }
    virtual int ComponentRegionGet(eCFEStatComponent component, sBTRect* rect) {
        return festat_command::ComponentRegionGet.send(*this, {true}, component, rect);
    }
    virtual int AWBAEPixelFilterSel(std::uint32_t window, const sCFEStatPixelFilterSelect& select,
                                    bool now) {
        return festat_command::AWBAEPixelFilterSel.send(*this, {now}, window, select);
    }
    virtual int TilePixelFilterSel(const sCFEStatPixelFilterSelect& select, bool now) {
        return festat_command::TilePixelFilterSel.send(*this, {now}, select);
    }
    virtual int TileIntervalSet(std::uint16_t tileWidth, std::uint16_t tileHeight, bool now) {
        return festat_command::TileIntervalSet.send(*this, {now}, tileWidth, tileHeight);
    }
    virtual int ConfigGet(sCFEStatConfig* config) {
        return festat_command::ConfigGet.send(*this, {true}, config);
    }
    virtual int LSCConfig(const sCLSCConfig& config, bool now) {
        return festat_command::LSCConfig.send(*this, {now}, config);
    }
    virtual int PixelFilterConfig(const sCFEStatPixelFilterConfig& config) {
        return festat_command::PixelFilterConfig.send(*this, {true}, config);
    }
    virtual int BLCConfig(eColorChannel color, std::uint16_t gain, std::uint32_t offsetIn,
                          std::uint32_t offsetOut, std::uint32_t clipMin, std::uint32_t clipMax,
                          std::uint32_t white, std::uint16_t bits) {
        return festat_command::BLCConfig.send(*this, {true}, color, gain, offsetIn, offsetOut,
                                              clipMin, clipMax, white, bits);
    }
    virtual int IBLCConfig(eColorChannel color, std::uint16_t gain, std::uint32_t offsetIn,
                           std::uint32_t offsetOut, std::uint32_t clipMin, std::uint32_t clipMax) {
        return festat_command::IBLCConfig.send(*this, {true}, color, gain, offsetIn, offsetOut,
                                               clipMin, clipMax);
    }
    virtual int AFIBLCConfig(eColorChannel color, std::uint16_t gain, std::uint32_t offsetIn,
                             std::uint32_t offsetOut, std::uint32_t clipMin,
                             std::uint32_t clipMax) {
        return festat_command::AFIBLCConfig.send(*this, {true}, color, gain, offsetIn, offsetOut,
                                                 clipMin, clipMax);
    }
    virtual int CSCConfigSet(const sFEStatCSCConfig& config) {
        return festat_command::CSCConfigSet.send(*this, {true}, config);
    }
    virtual int CSCConfigGet(sFEStatCSCConfig* config) {
        return festat_command::CSCConfigGet.send(*this, {true}, config);
    }
    virtual int CSC2ConfigSet(const sFEStatCSC2Config& config) {
        return festat_command::CSC2ConfigSet.send(*this, {true}, config);
    }
    virtual int CSC2ConfigGet(sFEStatCSC2Config* config) {
        return festat_command::CSC2ConfigGet.send(*this, {true}, config);
    }
    virtual int ColorHistConfigSet(const sFEStatColorHistConfig& config) {
        return festat_command::ColorHistConfigSet.send(*this, {true}, config);
    }
    virtual int ColorHistConfigGet(sFEStatColorHistConfig* config) {
        return festat_command::ColorHistConfigGet.send(*this, {true}, config);
    }
    virtual int CSCGammaSet(const std::uint16_t* table, std::uint16_t count) {
        return festat_command::CSCGammaSet.send(*this, {true}, table, count);
    }
    virtual int Hist0ConfigSet(const sCFEStatHist0Config& config) {
        return festat_command::Hist0ConfigSet.send(*this, {true}, config);
    }
    virtual int Hist0ConfigGet(sCFEStatHist0Config* config) {
        return festat_command::Hist0ConfigGet.send(*this, {true}, config);
    }
    virtual int Hist1ConfigSet(const sCFEStatHist1Config& config) {
        return festat_command::Hist1ConfigSet.send(*this, {true}, config);
    }
    virtual int Hist1ConfigGet(sCFEStatHist1Config* config) {
        return festat_command::Hist1ConfigGet.send(*this, {true}, config);
    }
    virtual int StatPixelOutputConfig(std::uint32_t destination, std::uint32_t source) {
        return festat_command::StatPixelOutputConfig.send(*this, {true}, source, destination);
    }
    virtual int InputSizeConfig(std::uint32_t width, std::uint32_t height) {
        return festat_command::InputSizeConfig.send(*this, {true}, width, height);
    }
    virtual int ColorHistCapture(std::uint32_t* destination) {
        return festat_command::ColorHistCapture.send(*this, {true}, destination);
    }
    virtual int AF4FDWindowSet(std::uint16_t window, std::uint16_t scale, bool now) {
        return festat_command::AF4FDWindowSet.send(*this, {now}, window, scale);
    }
    virtual int CropScaleWindowSet(std::uint16_t width, std::uint16_t height, const sBTRect& crop,
                                   bool now) {
        return festat_command::CropScaleWindowSet.send(*this, {now}, width, height, crop);
    }
    virtual int AF2DFilterCoefSet(eFEAF2DFitlerColorSpace space, std::uint16_t index,
                                  const sAF2DFilterTaps& taps) {
        return festat_command::AF2DFilterCoefSet.send(*this, {true}, space, index, taps);
    }
    virtual int AF2DFilterCoefGet(eFEAF2DFitlerColorSpace space, std::uint16_t index,
                                  sAF2DFilterTaps* taps) {
        return festat_command::AF2DFilterCoefGet.send(*this, {true}, space, index, taps);
    }
    virtual int StatInDMAGo(bool now) { return festat_command::StatInDMAGo.send(*this, {now}); }
    virtual int ThumbnailConfigSet(const sThumbnailConfig& config, bool now) {
        return festat_command::ThumbnailConfigSet.send(*this, {now}, config);
    }
    virtual int ThumbnailDownsampleSet(std::uint16_t width, std::uint16_t height, bool now) {
        return festat_command::ThumbnailDownsampleSet.send(*this, {now}, width, height);
    }
    virtual int LocalhistConfigSet(const sLocalhistConfig& config, bool now) {
        return festat_command::LocalhistConfigSet.send(*this, {now}, config);
    }
    virtual int ModeGet(eStreamingMode* mode) {
        return festat_command::ModeGet.send(*this, {true}, mode);
    }
    virtual int AFHorzFiltCoefSet(const sAFHorzFilterTaps& taps) {
        return festat_command::AFHorzFiltCoefSet.send(*this, {true}, taps);
    }
    virtual int AFHorzFiltEnableSet(bool gr, bool r, bool b, bool gb) {
        return festat_command::AFHorzFiltEnableSet.send(*this, {true}, gr, r, b, gb);
    }
    virtual int AFHorzFiltSumModeSet(std::uint16_t windows, bool gr, bool r, bool b, bool gb) {
        return festat_command::AFHorzFiltSumModeSet.send(*this, {true}, windows, gr, r, b, gb);
    }
    virtual int AFHorzFiltThdSet(std::uint16_t gr, std::uint16_t r, std::uint16_t b,
                                 std::uint16_t gb) {
        return festat_command::AFHorzFiltThdSet.send(*this, {true}, gr, r, b, gb);
    }
    virtual int AFWindow4BracketCaptureSet(int window, const sBTRect& region, bool now) {
        return festat_command::AFWindow4BracketCaptureSet.send(*this, {now}, window, region);
    }
    virtual int FPNSConfigSet(const sCFEStatFPNSConfig& config, bool now) {
        return festat_command::FPNSConfigSet.send(*this, {now}, config);
    }
    virtual int FPNSSizeSet(const sBTRect& region, const sCFEStatFPNSSize& sizes, bool now) {
        return festat_command::FPNSSizeSet.send(*this, {now}, region, sizes);
    }
    virtual int RegisterBankOpModeSet(eBankOpMode mode) {
        return festat_command::RegisterBankOpModeSet.send(*this, {true}, mode);
    }
    virtual int LocalHistMetaDataEnable(bool enable) {
        return festat_command::LocalHistMetaDataEnable.send(*this, {true}, enable);
    }
    virtual int SlinMemSet(const std::uint32_t* table, std::uint16_t count, std::uint16_t first) {
        return festat_command::SlinMemSet.send(*this, {true}, table, count, first);
    }
    virtual int AFFloatingWindowSet(std::uint16_t windows, bool now) {
        return festat_command::AFFloatingWindowSet.send(*this, {now}, windows);
    }
    virtual int OutputStatsConfig(const sCFEStatsOutConfig& config, bool now) {
        return festat_command::OutputStatsConfig.send(*this, {now}, config);
    }
    virtual int DecimationConfig(std::uint8_t horizontal, std::uint8_t vertical) {
        return festat_command::DecimationConfig.send(*this, {true}, horizontal, vertical);
    }
    virtual int AF4FDEnableSet(bool enable, bool now) {
        return festat_command::AF4FDEnableSet.send(*this, {now}, enable);
    }
    virtual int DecimationClipPreserveSet(bool preserve) {
        return festat_command::DecimationClipPreserveSet.send(*this, {true}, preserve);
    }
    virtual int AFBayerYSumModeSet(std::uint16_t windows, std::uint8_t first, std::uint8_t second) {
        return festat_command::AFBayerYSumModeSet.send(*this, {true}, windows, first, second);
    }
    virtual int AFSumEnableSet(bool enable) {
        return festat_command::AFSumEnableSet.send(*this, {true}, enable);
    }
    virtual int AFSum2EnableSet(bool enable) {
        return festat_command::AFSum2EnableSet.send(*this, {true}, enable);
    }
    virtual int AFCountValidPixEnableSet(bool enable) {
        return festat_command::AFCountValidPixEnableSet.send(*this, {true}, enable);
    }
    virtual int AFCamYSumModeSet(std::uint16_t windows, std::uint8_t first, std::uint8_t second) {
        return festat_command::AFCamYSumModeSet.send(*this, {true}, windows, first, second);
    }
    virtual int AFCamYOutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c,
                                        std::uint8_t d) {
        return festat_command::AFCamYOutputFunctionSet.send(*this, {true}, a, b, c, d);
    }
    virtual int AFBayerYOutputFunctionSet(std::uint8_t a, std::uint8_t b, std::uint8_t c,
                                          std::uint8_t d, std::uint8_t e, std::uint8_t f) {
        return festat_command::AFBayerYOutputFunctionSet.send(*this, {true}, a, b, c, d, e, f);
    }
    virtual int AFWindow4BracketCaptureConfigured(bool now) {
        return festat_command::AFWindow4BracketCaptureConfigured.send(*this, {now});
    }
    virtual int PDPInfoSet(const PDAF::Sensor& sensor) {
        return festat_command::PDPInfoSet.send(*this, {true}, sensor);
    }
    virtual int StatZoomUpdate(const sCFEStatZoom& zoom) {
        return festat_command::StatZoomUpdate.send(*this, {true}, zoom);
    }
    virtual int RawAvgModeEnable(bool enable) {
        return festat_command::RawAvgModeEnable.send(*this, {true}, enable);
    }
    virtual int AF4FDSourceSet(bool enable, std::uint64_t source, bool now) {
        return festat_command::AF4FDSourceSet.send(*this, {now}, enable, source);
    }
    virtual int AF4FDSourceGet(std::uint64_t* source, bool now) {
        return festat_command::AF4FDSourceGet.send(*this, {now}, source);
    }
    virtual int PreScaleSet(std::uint32_t scaleX, std::uint32_t scaleY, std::uint16_t width,
                            std::uint16_t height) {
        return festat_command::PreScaleSet.send(*this, {true}, scaleX, scaleY, width, height);
    }
    virtual int TileSetup(std::uint16_t tileWidth, std::uint16_t tileHeight, const sBTRect& area,
                          bool now) {
        return festat_command::TileSetup.send(*this, {now}, tileWidth, tileHeight, area);
    }
    virtual int AFTileSetup(const sBTRect& area, bool now) {
        return festat_command::AFTileSetup.send(*this, {now}, area);
    }

    /// Statistics are taken without the black level. Focus gets it back, at the sensor's own scale.
    int BlackLevelSet(std::uint32_t black, std::uint32_t white, std::uint32_t bits) {
        const std::uint32_t shift = 16 - bits, black16 = black << shift;
        const std::uint32_t range = (white << shift | white >> (bits - shift)) + 1 - black16;
        const auto rangeGain = static_cast<std::uint16_t>(range != 0 ? (1u << 28) / range : 0);
        const auto inverse =
            static_cast<std::uint16_t>(rangeGain != 0 ? (1u << 24) / rangeGain : 0);
        int rc = 0;
        for (const eColorChannel color :
             {COLOR_CHANNEL_GR, COLOR_CHANNEL_R, COLOR_CHANNEL_B, COLOR_CHANNEL_GB}) {
            rc |= BLCConfig(color, 4096, black, 0, 130031, 65407, white,
                            static_cast<std::uint16_t>(bits));
            rc |= IBLCConfig(color, 4096, 0, 0, 0, 65535);
            rc |= AFIBLCConfig(color, inverse, 0, black16, 0, 65535);
        }
        const std::uint32_t scale = 0x10000 >> shift;
        return rc | Hist1ConfigSet({{scale, scale, scale, scale}, {}});
    }

    /// Prints the state of its DMA channels, where it has any.
    virtual void DMAInfo() const {}
};
