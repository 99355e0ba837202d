#pragma once
// The commands of the white-balance filter, besides what all algorithms know.

#include "camera/bases/algorithm_commands.h"
#include "camera/records/white_balance/messages.h"

namespace awb_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr Command<sCAWBManualCCT> ManualCCTSet{6};
inline constexpr Command<Answer<std::uint32_t>> CurrentCCTGet{7};
inline constexpr Command<Answer<std::uint32_t>, Answer<std::uint32_t>> ManualCCTRangeGet{8};
inline constexpr Command<sCAWBManualWBGain> ManualWBGainSet{9};
inline constexpr Command<sCAWBManualColorCalGain> ManualColorCalGainSet{10};
inline constexpr Command<std::uint8_t, std::uint8_t> PreflashRunCntSet{19};
inline constexpr Command<sBTRGB16> GainsUnderFlashSet{20};
inline constexpr Command<sAWBBracketingParams> BracketingParamsSet{22};
inline constexpr Command<sCAWBManual2ndGain> Manual2ndGainSet{24};
inline constexpr Command<Answer<std::uint32_t>, Answer<std::uint32_t>, Answer<std::uint32_t>>
    Current2ndGainGet{25};
inline constexpr Command<> HRUpdateSuspend{26};
inline constexpr Command<> HRUpdateResume{27};
inline constexpr Command<void*> HRParamSet{28};
inline constexpr Command<MultiCamSession> MultiCamSessionSet{29};

} // namespace awb_command
