/*
 * Gives each command to a statistics channel a number and ties that number to the types of its
 * arguments, all at compile time. The structs ahead of the list bundle long argument lists and
 * arrays, so that each travels as one argument. Most getters name what they bring back inside
 * Answer, while a few take a plain pointer to fill. The numbers run from 0 to 80 without a gap or
 * a repeat and count closes the range, so a new command takes the next number and moves count
 * along.
 */
#pragma once
// The commands of a channel's statistics. Places and sizes are in the sensor's pixels.

#include "camera/bases/command.h"
#include "camera/records/capture/messages.h"
#include "camera/records/focus_pixels/sensor.h"
#include "camera/records/statistics/config.h"

/// What one buffer of statistics holds.
struct sCFEStatConfig {
    // Meter::Start() asks for both before it makes its pool, since together with the number of
    // buffers they decide how much memory the pool takes.
    std::uint64_t size, alignment;
};

/// With 14 fraction bits.
struct sAF2DFilterTaps {
    // 0x4000 stands for 1.0, so a tap reaches from -2.0 to just below 2.0. The array sits in a
    // struct because a bare array as a function's parameter would decay to a pointer.
    std::int16_t tap[9];
};
/// Four for each eColorChannel.
struct sAFHorzFilterTaps {
    std::int16_t tap[16];
};

/// All that moves with the zoom.
struct sCFEStatZoom {
    // Sixteen bits hold at most 65535, which bounds the scaled size and that of a tile.
    std::uint16_t scaledWidth, scaledHeight, tileWidth, tileHeight;
    sRect16 crop, tiles, afTiles, histogram, thumbnail;
    std::uint16_t thumbnailStepX, thumbnailStepY;
};

namespace festat_command {

using camera::Answer;
// Fixes the head for the whole list, so that a line below names only the arguments of its own
// command.
template <typename... Arguments>
using Command = camera::Command<camera::NowHead, Arguments...>;

inline constexpr Command<bool> Reset{0};
inline constexpr Command<eStreamingMode> ModeSet{1};
inline constexpr Command<int, sBTRect> AEWindowSet{2};
inline constexpr Command<int, Answer<sBTRect>> AEWindowGet{3};
inline constexpr Command<int, bool> AEWindowEnable{4};
inline constexpr Command<std::uint32_t, std::uint32_t> AEPixelThresholdSet{5};
inline constexpr Command<int, sBTRect> AFWindowSet{6};
inline constexpr Command<int, Answer<sBTRect>> AFWindowGet{7};
inline constexpr Command<int, bool> AFWindowEnable{8};
// The argument is the address of the set and not the set itself, unlike AFWindowSet, which takes
// one window by value.
inline constexpr Command<const sCFEStatAFWindowsSet*> AFWindowsSet{9};
inline constexpr Command<std::uint32_t, std::uint32_t> AFPixelThresholdSet{10};
inline constexpr Command<int, sBTRect> AWBWindowSet{11};
inline constexpr Command<int, Answer<sBTRect>> AWBWindowGet{12};
inline constexpr Command<int, bool> AWBWindowEnable{13};
inline constexpr Command<eFEStatsChannel, std::uint32_t, std::uint32_t> DPRConfig{14};
inline constexpr Command<eCFEStatComponent, bool> ComponentEnable{15};
inline constexpr Command<eCFEStatComponent, sBTRect> ComponentRegionSet{16};
inline constexpr Command<eCFEStatComponent, Answer<sBTRect>> ComponentRegionGet{17};
// The window comes first, so each window has a selection of its own. TilePixelFilterSel has no
// index: one selection serves the tiles.
inline constexpr Command<std::uint32_t, sCFEStatPixelFilterSelect> AWBAEPixelFilterSel{18};
inline constexpr Command<sCFEStatPixelFilterSelect> TilePixelFilterSel{19};
inline constexpr Command<std::uint16_t, std::uint16_t> TileIntervalSet{20};
// The answer depends on what has been configured, so ask after the last setting that changes the
// record and before the buffers are made.
inline constexpr Command<Answer<sCFEStatConfig>> ConfigGet{21};
inline constexpr Command<sCLSCConfig> LSCConfig{22};
inline constexpr Command<sCFEStatPixelFilterConfig> PixelFilterConfig{23};
// One call sets one colour channel. It takes two arguments more than IBLCConfig and AFIBLCConfig,
// whose lists are equal to each other, so the compiler can't tell those two apart by their
// arguments.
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
inline constexpr Command<Answer<sFEStatCSCConfig>> CSCConfigGet{28};
inline constexpr Command<sFEStatCSC2Config> CSC2ConfigSet{29};
inline constexpr Command<Answer<sFEStatCSC2Config>> CSC2ConfigGet{30};
inline constexpr Command<sFEStatColorHistConfig> ColorHistConfigSet{31};
inline constexpr Command<Answer<sFEStatColorHistConfig>> ColorHistConfigGet{32};
// A pointer and the number of points behind it: the two must agree, as the type carries no length.
inline constexpr Command<const std::uint16_t*, std::uint16_t> CSCGammaSet{33};
inline constexpr Command<sCFEStatHist0Config> Hist0ConfigSet{34};
// Takes a plain pointer and no Answer, as does Hist1ConfigGet.
inline constexpr Command<sCFEStatHist0Config*> Hist0ConfigGet{35};
inline constexpr Command<sCFEStatHist1Config> Hist1ConfigSet{36};
inline constexpr Command<sCFEStatHist1Config*> Hist1ConfigGet{37};
inline constexpr Command<std::uint32_t, std::uint32_t> StatPixelOutputConfig{38};
inline constexpr Command<std::uint32_t, std::uint32_t> InputSizeConfig{39};
inline constexpr Command<std::uint32_t*> ColorHistCapture{40};
inline constexpr Command<std::uint16_t, std::uint16_t> AF4FDWindowSet{41};
inline constexpr Command<std::uint16_t, std::uint16_t, sBTRect> CropScaleWindowSet{42};
inline constexpr Command<eFEAF2DFitlerColorSpace, std::uint16_t, sAF2DFilterTaps> AF2DFilterCoefSet{
    43};
inline constexpr Command<eFEAF2DFitlerColorSpace, std::uint16_t, Answer<sAF2DFilterTaps>>
    AF2DFilterCoefGet{44};
inline constexpr Command<> StatInDMAGo{45};
inline constexpr Command<sThumbnailConfig> ThumbnailConfigSet{46};
inline constexpr Command<std::uint16_t, std::uint16_t> ThumbnailDownsampleSet{47};
inline constexpr Command<sLocalhistConfig> LocalhistConfigSet{48};
inline constexpr Command<Answer<eStreamingMode>> ModeGet{49};
inline constexpr Command<sAFHorzFilterTaps> AFHorzFiltCoefSet{50};
inline constexpr Command<bool, bool, bool, bool> AFHorzFiltEnableSet{51};
inline constexpr Command<std::uint16_t, bool, bool, bool, bool> AFHorzFiltSumModeSet{52};
inline constexpr Command<std::uint16_t, std::uint16_t, std::uint16_t, std::uint16_t>
    AFHorzFiltThdSet{53};
inline constexpr Command<int, sBTRect> AFWindow4BracketCaptureSet{54};
inline constexpr Command<sCFEStatFPNSConfig> FPNSConfigSet{55};
inline constexpr Command<sBTRect, sCFEStatFPNSSize> FPNSSizeSet{56};
// Meter::Start() gives the same mode to the capture filter when the camera's own engine is in use.
inline constexpr Command<eBankOpMode> RegisterBankOpModeSet{57};
inline constexpr Command<bool> LocalHistMetaDataEnable{58};
inline constexpr Command<const std::uint32_t*, std::uint16_t, std::uint16_t> SlinMemSet{59};
inline constexpr Command<std::uint16_t> AFFloatingWindowSet{60};
inline constexpr Command<sCFEStatsOutConfig> OutputStatsConfig{61};
inline constexpr Command<std::uint8_t, std::uint8_t> DecimationConfig{62};
inline constexpr Command<bool> AF4FDEnableSet{63};
inline constexpr Command<bool> DecimationClipPreserveSet{64};
inline constexpr Command<std::uint16_t, std::uint8_t, std::uint8_t> AFBayerYSumModeSet{65};
inline constexpr Command<bool> AFSumEnableSet{66};
inline constexpr Command<bool> AFSum2EnableSet{67};
inline constexpr Command<bool> AFCountValidPixEnableSet{68};
inline constexpr Command<std::uint16_t, std::uint8_t, std::uint8_t> AFCamYSumModeSet{69};
inline constexpr Command<std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t>
    AFCamYOutputFunctionSet{70};
inline constexpr Command<std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t, std::uint8_t,
                         std::uint8_t>
    AFBayerYOutputFunctionSet{71};
inline constexpr Command<> AFWindow4BracketCaptureConfigured{72};
inline constexpr Command<PDAF::Sensor> PDPInfoSet{73};
inline constexpr Command<sCFEStatZoom> StatZoomUpdate{74};
inline constexpr Command<bool> RawAvgModeEnable{75};
inline constexpr Command<bool, std::uint64_t> AF4FDSourceSet{76};
inline constexpr Command<Answer<std::uint64_t>> AF4FDSourceGet{77};
// Two factors with 16 fraction bits, then the size that results. Halving 4032 x 3024 both ways is
// 0x8000, 0x8000, 2016, 1512.
inline constexpr Command<std::uint32_t, std::uint32_t, std::uint16_t, std::uint16_t> PreScaleSet{
    78};
// The size of a single tile, then the area of the whole grid. For 16 x 16 tiles of 252 x 188 the
// area is 4032 x 3008.
inline constexpr Command<std::uint16_t, std::uint16_t, sBTRect> TileSetup{79};
inline constexpr Command<sBTRect> AFTileSetup{80};

// One more than the highest number, 80. A table indexed by command needs this many places, and a
// command numbered at or above it would fall outside.
inline constexpr std::size_t count = 81;

} // namespace festat_command
