#pragma once
// The commands of the autofocus filter, besides what all algorithms know.

#include "camera/bases/algorithm_commands.h"
#include "camera/records/focus.h"

/// Of the windows in which sharpness is measured.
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

} // namespace af_command
