#pragma once
// The commands of the autofocus filter, besides what all algorithms know.

#include "camera/bases/algorithm_commands.h"
#include "camera/records/focus/messages.h"

struct sCIspAFScoreHistory;
struct sFocusPeakTrackingSpeedTable;

/// What each window counts in which sharpness is measured.
struct sAFWindowWeights {
    std::uint8_t weights[CAF_WINDOWS];
};
/// Its list of positions is the sender's.
template <>
inline constexpr bool camera::has_address<sAFSearchPos> = true;

namespace af_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr Command<sAFWindowWeights> WindowWeightSet{5};
inline constexpr Command<Answer<sAFWindowWeights>> WindowWeightGet{6};
inline constexpr Command<sAFSearchPos> SearchPositionSet{7};
inline constexpr Command<sAFSearchPos*> SearchPositionGet{8};
inline constexpr Command<sAFEarlyOutParams> EarlyOutParamSet{9};
inline constexpr Command<Answer<sAFEarlyOutParams>> EarlyOutParamGet{10};
inline constexpr Command<> OneShot{11};
inline constexpr Command<bool> PeakPredictEnable{12};
inline constexpr Command<std::uint16_t, std::uint32_t> ManualPositionSet{13};
inline constexpr Command<sAFFocusNowHintFWParams> FocusNowHintFWParamsSet{14};
inline constexpr Command<Answer<sAFFocusNowHintFWParams>> FocusNowHintFWParamsGet{15};
inline constexpr Command<sAFNewCBAFStatsParams> NewCBAFStatsParamsSet{16};
inline constexpr Command<Answer<sAFNewCBAFStatsParams>> NewCBAFStatsParamsGet{17};
inline constexpr Command<sAFNewCBAFSearchParams> NewCBAFSearchParamsSet{18};
inline constexpr Command<Answer<sAFNewCBAFSearchParams>> NewCBAFSearchParamsGet{19};
inline constexpr Command<sAFPlintorParams> PlintorParamsSet{20};
inline constexpr Command<Answer<sAFPlintorParams>> PlintorParamsGet{21};
inline constexpr Command<sAFFocusRangeRestrictionModeParams> FocusRangeRestrictionModeSet{22};
inline constexpr Command<Answer<sAFFocusRangeRestrictionModeParams>> FocusRangeRestrictionModeGet{
    23};
inline constexpr Command<Answer<sAFFocusNowHintPreFlashFWParams>> FocusNowHintPreFlashFWGet{24};
inline constexpr Command<std::uint32_t> AllocateAFHistoryBuffers{25};

// CAFVemra has these besides.
inline constexpr Command<std::uint16_t> FocusPosOverride{26};
inline constexpr Command<bool> PeakTrackingEnable{27};
inline constexpr Command<std::uint32_t, std::uint32_t> PeakTrackingStart{28};
inline constexpr Command<std::uint16_t> FocusModeSet{29};
inline constexpr Command<Answer<std::uint16_t>> FocusModeGet{30};
inline constexpr Command<sAFMatrixModeConfig> MatrixModeConfigSet{31};
inline constexpr Command<Answer<sAFMatrixModeConfig>> MatrixModeConfigGet{32};
inline constexpr Command<sAFMatrixModeDebug*> MatrixModeDebugGet{33};
inline constexpr Command<std::uint32_t*, std::uint16_t*, sCIspAFScoreHistory*> ScanHistoryGet{34};
inline constexpr Command<bool, std::uint8_t> ContinuousFocusEnable{35};
inline constexpr Command<bool> PDAFEnable{36};
inline constexpr Command<> FocusHint{37};
inline constexpr Command<std::uint32_t> FocusAndSuspendForBracket{38};
inline constexpr Command<std::uint32_t> FocusAndSuspendForBracketParams{39};
inline constexpr Command<sAFFocusNow> FocusNow{40};
inline constexpr Command<Answer<std::uint32_t>> FocusSlavePosGet{41};
inline constexpr Command<Answer<std::uint32_t>> FocusSlaveDistGet{42};
inline constexpr Command<eCAF_FOCUS_MULTICAM_BEHAVIOR> FocusMultiCamBehaviorSet{43};
inline constexpr Command<const sFocusPeakTrackingSpeedTable*> FocusPeakTrackingSpeedTableSet{44};
inline constexpr Command<> StreamEnded{45};
inline constexpr std::size_t opcodes = 46;

} // namespace af_command
