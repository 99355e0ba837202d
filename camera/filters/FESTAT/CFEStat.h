#pragma once
// What other tasks ask of a channel's front-end statistics.

#include "camera/bases/command.h"
#include "camera/records/capture.h"
#include "camera/records/phase_detection.h"
#include "camera/records/statistics_config.h"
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
};

/// Of one buffer of statistics.
struct sCFEStatConfig {
    std::uint64_t size, alignment;
};

namespace festat_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::NowHead, Arguments...>;

inline constexpr Command<> Reset{0};
inline constexpr Command<eStreamingMode> ModeSet{1};
inline constexpr Command<int, sBTRect> AEWindowSet{2};
inline constexpr Command<int, bool> AEWindowEnable{4};
inline constexpr Command<int, sBTRect> AFWindowSet{6};
inline constexpr Command<int, bool> AFWindowEnable{8};
inline constexpr Command<int, sBTRect> AWBWindowSet{11};
inline constexpr Command<int, bool> AWBWindowEnable{13};
inline constexpr Command<eCFEStatComponent, bool> ComponentEnable{15};
inline constexpr Command<eCFEStatComponent, sBTRect> ComponentRegionSet{16};
inline constexpr Command<std::uint32_t, sCFEStatPixelFilterSelect> AWBAEPixelFilterSel{18};
inline constexpr Command<sCFEStatPixelFilterSelect> TilePixelFilterSel{19};
inline constexpr Command<Answer<sCFEStatConfig>> ConfigGet{21};
inline constexpr Command<sCFEStatPixelFilterConfig> PixelFilterConfig{23};
inline constexpr Command<eColorChannel, std::uint16_t, std::uint32_t, std::uint32_t, std::uint32_t,
                         std::uint32_t, std::uint32_t, std::uint16_t>
    BLCConfig{24};
inline constexpr Command<eColorChannel, std::uint16_t, std::uint32_t, std::uint32_t, std::uint32_t,
                         std::uint32_t>
    IBLCConfig{25};
inline constexpr Command<eColorChannel, std::uint16_t, std::uint32_t, std::uint32_t, std::uint32_t,
                         std::uint32_t>
    AFIBLCConfig{26};
inline constexpr Command<sFEStatCSCConfig> CSCConfigSet{27};
inline constexpr Command<sFEStatCSC2Config> CSC2ConfigSet{29};
inline constexpr Command<sFEStatColorHistConfig> ColorHistConfigSet{31};
inline constexpr Command<const std::uint16_t*, std::uint16_t> CSCGammaSet{33};
inline constexpr Command<sCFEStatHist1Config> Hist1ConfigSet{36};
inline constexpr Command<std::uint32_t, std::uint32_t> StatPixelOutputConfig{38};
inline constexpr Command<std::uint32_t, std::uint32_t> InputSizeConfig{39};
inline constexpr Command<std::uint16_t, std::uint16_t, sBTRect> CropScaleWindowSet{42};
inline constexpr Command<sThumbnailConfig> ThumbnailConfigSet{46};
inline constexpr Command<std::uint16_t, std::uint16_t> ThumbnailDownsampleSet{47};
inline constexpr Command<sLocalhistConfig> LocalhistConfigSet{48};
inline constexpr Command<Answer<eStreamingMode>> ModeGet{49};
inline constexpr Command<sBTRect, sCFEStatFPNSSize> FPNSSizeSet{56};
inline constexpr Command<eBankOpMode> RegisterBankOpModeSet{57};
inline constexpr Command<const std::uint32_t*, std::uint16_t, std::uint16_t> SlinMemSet{59};
inline constexpr Command<sCFEStatsOutConfig> OutputStatsConfig{61};
inline constexpr Command<std::uint8_t, std::uint8_t> DecimationConfig{62};
inline constexpr Command<bool> DecimationClipPreserveSet{64};
inline constexpr Command<std::uint16_t, bool, bool> AFBayerYSumModeSet{65};
inline constexpr Command<bool> AFSumEnableSet{66};
inline constexpr Command<bool> AFSum2EnableSet{67};
inline constexpr Command<bool> AFCountValidPixEnableSet{68};
inline constexpr Command<std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t>
    AFCamYOutputFunctionSet{70};
inline constexpr Command<PDAF::Sensor> PDPInfoSet{73};
inline constexpr Command<std::uint32_t, std::uint32_t, std::uint16_t, std::uint16_t> PreScaleSet{
    78};
inline constexpr Command<std::uint16_t, std::uint16_t, sBTRect> TileSetup{79};
inline constexpr Command<sBTRect> AFTileSetup{80};

} // namespace festat_command

class CFEStat : public CFilter {
  public:
    CFEStat(const char* name, CObject* parent, int priority)
        : CFilter(name, parent, priority, 1, 7, 2) {}

    virtual int ConfigGet(sCFEStatConfig* config) {
        return festat_command::ConfigGet.send(*this, {true}, config);
    }
    virtual int RegisterBankOpModeSet(eBankOpMode mode) {
        return festat_command::RegisterBankOpModeSet.send(*this, {true}, mode);
    }

    virtual int Reset(bool now) { return festat_command::Reset.send(*this, {now}); }
    virtual int ModeSet(eStreamingMode mode, bool now) {
        return festat_command::ModeSet.send(*this, {now}, mode);
    }
    virtual int AEWindowSet(int window, const sBTRect& region, bool now) {
        return festat_command::AEWindowSet.send(*this, {now}, window, region);
    }
    virtual int AEWindowEnable(int window, bool enable, bool now) {
        return festat_command::AEWindowEnable.send(*this, {now}, window, enable);
    }
    virtual int AFWindowSet(int window, const sBTRect& region, bool now) {
        return festat_command::AFWindowSet.send(*this, {now}, window, region);
    }
    virtual int AFWindowEnable(int window, bool enable, bool now) {
        return festat_command::AFWindowEnable.send(*this, {now}, window, enable);
    }
    virtual int AWBWindowSet(int window, const sBTRect& region, bool now) {
        return festat_command::AWBWindowSet.send(*this, {now}, window, region);
    }
    virtual int AWBWindowEnable(int window, bool enable, bool now) {
        return festat_command::AWBWindowEnable.send(*this, {now}, window, enable);
    }
    virtual int ComponentEnable(eCFEStatComponent component, bool enable, bool now) {
        return festat_command::ComponentEnable.send(*this, {now}, component, enable);
    }
    virtual int ComponentRegionSet(eCFEStatComponent component, const sBTRect& region, bool now) {
        return festat_command::ComponentRegionSet.send(*this, {now}, component, region);
    }
    virtual int AWBAEPixelFilterSel(std::uint32_t window, const sCFEStatPixelFilterSelect& select,
                                    bool now) {
        return festat_command::AWBAEPixelFilterSel.send(*this, {now}, window, select);
    }
    virtual int TilePixelFilterSel(const sCFEStatPixelFilterSelect& select, bool now) {
        return festat_command::TilePixelFilterSel.send(*this, {now}, select);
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
    virtual int CSC2ConfigSet(const sFEStatCSC2Config& config) {
        return festat_command::CSC2ConfigSet.send(*this, {true}, config);
    }
    virtual int ColorHistConfigSet(const sFEStatColorHistConfig& config) {
        return festat_command::ColorHistConfigSet.send(*this, {true}, config);
    }
    virtual int CSCGammaSet(const std::uint16_t* table, std::uint16_t count) {
        return festat_command::CSCGammaSet.send(*this, {true}, table, count);
    }
    virtual int Hist1ConfigSet(const sCFEStatHist1Config& config) {
        return festat_command::Hist1ConfigSet.send(*this, {true}, config);
    }
    virtual int StatPixelOutputConfig(std::uint32_t source, std::uint32_t destination) {
        return festat_command::StatPixelOutputConfig.send(*this, {true}, source, destination);
    }
    virtual int InputSizeConfig(std::uint32_t width, std::uint32_t height) {
        return festat_command::InputSizeConfig.send(*this, {true}, width, height);
    }
    virtual int CropScaleWindowSet(std::uint16_t width, std::uint16_t height, const sBTRect& crop,
                                   bool now) {
        return festat_command::CropScaleWindowSet.send(*this, {now}, width, height, crop);
    }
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
    virtual int FPNSSizeSet(const sBTRect& region, const sCFEStatFPNSSize& sizes, bool now) {
        return festat_command::FPNSSizeSet.send(*this, {now}, region, sizes);
    }
    virtual int SlinMemSet(const std::uint32_t* table, std::uint16_t count, std::uint16_t first) {
        return festat_command::SlinMemSet.send(*this, {true}, table, count, first);
    }
    virtual int OutputStatsConfig(const sCFEStatsOutConfig& config, bool now) {
        return festat_command::OutputStatsConfig.send(*this, {now}, config);
    }
    virtual int DecimationConfig(std::uint8_t horizontal, std::uint8_t vertical) {
        return festat_command::DecimationConfig.send(*this, {true}, horizontal, vertical);
    }
    virtual int DecimationClipPreserveSet(bool preserve) {
        return festat_command::DecimationClipPreserveSet.send(*this, {true}, preserve);
    }
    virtual int AFBayerYSumModeSet(std::uint16_t modes, bool first, bool second) {
        return festat_command::AFBayerYSumModeSet.send(*this, {true}, modes, first, second);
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
    virtual int AFCamYOutputFunctionSet(std::uint8_t first, std::uint8_t second, std::uint8_t third,
                                        std::uint8_t fourth) {
        return festat_command::AFCamYOutputFunctionSet.send(*this, {true}, first, second, third,
                                                            fourth);
    }
    virtual int PDPInfoSet(const PDAF::Sensor& sensor) {
        return festat_command::PDPInfoSet.send(*this, {true}, sensor);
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

    /// Prints the state of its DMA channels, where it has any.
    virtual void DMAInfo() const {}
};
