/*
 * Binds each request to its opcode and to the types of its arguments, as compile-time constants
 * through which a sender and the filter agree on the payload. The opcodes run without a gap from
 * 30 to 77, beside the lone 21, and opcode_count stands one past the highest. A new command
 * therefore takes the next number and raises that count with it. Small settings travel by value,
 * larger or variable ones by pointer or span, and requests that bring something back wrap its type
 * in Answer.
 */
#pragma once
// The white-balance filter's commands beyond those of its base. A table travels as its address.

#include "camera/bases/awb_commands.h"
#include "camera/records/statistics/config.h"
#include "camera/records/tuning.h"
#include "camera/records/white_balance/tables.h"

#include <span>

/// What the photometer has seen; the values and the ratio have 16 fraction bits.
struct sAWBFlickerResult {
    eAWBFlickerDetectionStatus status;
    // With 16 fraction bits, 65536 stands for 1.0 and 98304 for 1.5.
    std::array<std::int32_t, 2> values;
    std::int32_t irRatio;
    std::uint32_t freqConf, waveConf, reserved;
};

// A specialisation must be declared before the first use that would instantiate the trait for a
// span, hence its place ahead of the commands.
template <typename T>
inline constexpr bool camera::has_address<std::span<T>> = true;

namespace awb_command {

// The span carries the number of entries along with the pointer, so a host may send fewer than the
// largest table holds. The entries must stay readable until the command has been handled.
template <typename Entry>
using Table = Command<std::span<const Entry>>;
// The count is part of the type, so a sender with the wrong number of values doesn't compile.
template <std::size_t count>
using Words = std::array<std::uint16_t, count>;

// clang-format off
inline constexpr Command<> GainBiasSet{21};
inline constexpr Command<sCIspColorCalRatios> SensorCalBiasSet{30};
inline constexpr Command<eAWBScheme> SchemeSet{31};
// The caller names a variable of the type inside Answer and finds the result there after the call.
inline constexpr Command<Answer<eAWBScheme>> SchemeGet{32};
inline constexpr Table<sCIspCmdVemraChAWBHistogramWeightEntry> HistogramWeightSet{33};
inline constexpr Command<sFEStatCSCConfig> CSCConfigUpdate{34};
inline constexpr Command<sFEStatCSC2Config> CSC2ConfigUpdate{35};
inline constexpr Command<sFEStatColorHistConfig> ColorHistConfigUpdate{36};
// Opcodes 38 and 72 take the same entry type, so the compiler can't tell a mix-up of the three
// tables.
inline constexpr Table<sCIspCmdVemraChAWBProjectionPointEntry> ProjectionPointSet{37};
inline constexpr Table<sCIspCmdVemraChAWBProjectionPointEntry> DaylightProjectionPointSet{38};
inline constexpr Table<sCIspCmdVemraChAWBHistogramXToCCTLutEntry> HistogramXToCCTLutSet{39};
inline constexpr Command<const AWBMatrixCoefficients*> CCM2DCoefficientSet{40};
inline constexpr Command<Answer<std::array<std::uint32_t, 3>>> PreCCMGainGet{41};
inline constexpr Command<Answer<AWBMatrix>> CCMGet{42};
inline constexpr Command<bool> TemporalCoherenceFilterSet{43};
inline constexpr Table<sCIspCmdVemraChAWBPostTintParamEntry> PostTintParamSet{44};
inline constexpr Command<Words<3>> MixLightingXLocSet{45};
inline constexpr Command<std::array<std::int16_t, 9>> MixLightingCCMSet{46};
inline constexpr Command<Words<2>> TileStatsYThresholdSet{47};
inline constexpr Command<Words<2>> RatioSpace2ndGainThresholdSet{48};
inline constexpr Command<Words<13>> HistogramTrimFilterVSet{49};
inline constexpr Command<Words<3>> HistogramTrimFilterHSet{50};
// These 32 words make 64 bytes and go by pointer, unlike the shorter word lists around them.
inline constexpr Command<const Words<32>*> HistogramTrimScaleProfileSet{51};
inline constexpr Command<std::uint32_t> SensorClockFreqSet{52};
inline constexpr Command<std::uint16_t> CCMLuxClipSet{53};
inline constexpr Command<Words<3>> CCMDesatThresholdSet{54};
inline constexpr Command<Words<2>> PFMixThresholdSet{55};
inline constexpr Command<bool> FDAWBEnableSet{56};
inline constexpr Table<sCIspCmdVemraChAWBSkinToWhiteLUTEntry> SkinToWhiteLutSet{57};
inline constexpr Command<Answer<sAWBCalibrationMatrices>> CalibrationMatrixGet{58};
inline constexpr Command<sTuningCurvePoint> LowLightWPBlendingSet{59};
inline constexpr Command<bool> UnlockWPEnableSet{60};
inline constexpr Command<const sCIspCmdVemraChAWBFlashProjectionConfigSetEntry*> FlashProjectionConfigSet{61};
inline constexpr Command<eAWBColorspace> RgbColorspaceSet{62};
inline constexpr Command<Answer<eAWBColorspace>> RgbColorspaceGet{63};
inline constexpr Command<const sCIspCmdVemraChAWBSlaveCameraColorMatchingModelSetEntry*> SlaveCameraColorMatchingModelSet{64};
// The pointer is untyped, so nothing checks at compile time that it leads to what the receiver
// reads.
inline constexpr Command<std::uint32_t, const void*> SlaveCameraListColorMatchingModelSet{65};
inline constexpr Command<const sCIspCmdVemraChAWBSlaveCameraColorConfigSetEntry*> SlaveCameraColorConfigSet{66};
// Shares its payload type with opcodes 30, 73 and 75; the opcode alone tells them apart.
inline constexpr Command<sCIspColorCalRatios> SensorCalBiasChannelSet{67};
inline constexpr Command<sAWBFlickerResult> FlickerDetectionResultSet{68};
inline constexpr Command<std::uint32_t, std::uint32_t> SetFileVersionUpdate{69};
inline constexpr Command<bool> SpatialCCMEnableSet{70};
inline constexpr Command<bool> FlickerAWBEnableSet{71};
inline constexpr Table<sCIspCmdVemraChAWBProjectionPointEntry> SnowSceneProjectionPointSet{72};
inline constexpr Command<sCIspColorCalRatios> MultiSensorColorCalAbsSet{73};
inline constexpr Command<Answer<bool>> StableGet{74};
inline constexpr Command<sCIspColorCalRatios> SensorCalIdealChannelSet{75};
inline constexpr Command<sTuningCurvePoint> CCMStrengthTuningTableSet{76};
inline constexpr Command<bool, std::uint16_t> CCMDesatForSkinEnableSet{77};
// clang-format on

inline constexpr std::size_t opcode_count = 78;

} // namespace awb_command
