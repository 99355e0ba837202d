#pragma once
// The commands of the auto-exposure filter.

#include "camera/bases/algorithm_commands.h"
#include "camera/records/exposure/plans.h"

namespace ae_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr Command<std::uint8_t, std::uint8_t> ConvergenceSpeedSet{6};
inline constexpr Command<Answer<std::uint8_t>, Answer<std::uint8_t>> ConvergenceSpeedGet{7};
inline constexpr Command<> FlashDrop{8};
inline constexpr Command<std::uint32_t> StabilityToUnstableSet{10};
inline constexpr Command<Answer<std::uint32_t>> StabilityToUnstableGet{11};
inline constexpr Command<std::uint32_t> StabilityToStableSet{12};
inline constexpr Command<Answer<std::uint32_t>> StabilityToStableGet{13};
inline constexpr Command<std::uint32_t> OutlierClipCountSet{14};
inline constexpr Command<Answer<std::uint32_t>> OutlierClipCountGet{15};
inline constexpr Command<std::uint16_t, std::uint32_t> ExposureBiasSet{16};
inline constexpr Command<Answer<std::uint16_t>> ExposureBiasGet{17};
inline constexpr Command<std::uint32_t> PreFrameSet{18};
inline constexpr Command<Answer<std::uint32_t>> PreFrameGet{19};
inline constexpr Command<std::uint32_t> MaxIntegrationTimeSet{20};
inline constexpr Command<Answer<std::uint32_t>> MaxIntegrationTimeGet{21};
inline constexpr Command<std::uint32_t> GainCapSet{22};
inline constexpr Command<Answer<std::uint32_t>> GainCapGet{23};
inline constexpr Command<std::uint32_t> AGCSet{24};
inline constexpr Command<Answer<std::uint32_t>> AGCGet{25};
inline constexpr Command<std::uint32_t> InitialEITSet{26};
inline constexpr Command<std::uint32_t> TargetBrightnessSet{27};
inline constexpr Command<std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t> ConvSpeedSet{
    28};
inline constexpr Command<std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t>
    VirtualFrameSizeSet{29};
inline constexpr Command<std::uint32_t, std::uint32_t> AGCsSet{30};
inline constexpr Command<std::uint32_t, std::uint32_t> VirtualFrameOffsetsSet{31};
inline constexpr Command<std::uint32_t> MinimumEITSet{32};
inline constexpr Command<std::uint32_t, std::uint32_t> FlickerDetectionDataSet{33};
inline constexpr Command<sAEMainFlashParams> MainFlashParamsSet{34};
inline constexpr Command<> Configure{35};
inline constexpr Command<eContextSwitchConfiguration, sEITParams> EITBoundariesSet{36};
inline constexpr Command<eContextSwitchConfiguration> EITBoundariesUpdate{37};
inline constexpr Command<sAEControlParam*> ControlParamGet{38};
inline constexpr Command<sLuxCalcParams> LuxCalcParamsSet{39};
inline constexpr Command<sAEBracketingParams::Plan, const sAEBracketingParams::Exposures*,
                         const sAEBracketingParams::Focus*, const sAEBracketingParams::Infrared*>
    BracketingParamsSet{40};
inline constexpr Command<Answer<std::uint32_t>> TargetBrightnessGet{41};
inline constexpr Command<sAEFlashManualExposure> ManualFlashExposureSet{42};
inline constexpr Command<Answer<sAEMainFlashParams>> MainFlashParamsGet{43};
inline constexpr Command<eContextSwitchMode> ContextSwitchConfig{44};
inline constexpr Command<bool> ConvergeAndSaveAEParams{45};
inline constexpr Command<std::uint32_t> IntegrationTimeSet{46};
inline constexpr Command<std::uint16_t> GainSet{47};
inline constexpr Command<eAEManualMode> ManualModeSet{48};
inline constexpr Command<std::uint32_t> GainCapMinSet{49};
inline constexpr Command<Answer<std::uint32_t>> GainCapMinGet{50};
inline constexpr Command<std::uint32_t> GainCapInIntegrationSet{51};
inline constexpr Command<Answer<std::uint32_t>> GainCapInIntegrationGet{52};
inline constexpr Command<std::uint32_t> GainCapMinOffExpTimeSet{53};
inline constexpr Command<Answer<std::uint32_t>> GainCapMinOffExpTimeGet{54};
inline constexpr Command<eAEMode> OperationModeSet{55};
inline constexpr Command<Answer<eAEMode>> OperationModeGet{56};
inline constexpr Command<std::int16_t, std::int16_t> PanoAELimitSet{57};
inline constexpr Command<std::uint16_t, std::uint16_t> EVMinusMinMaxSet{58};
inline constexpr Command<Answer<std::uint16_t>, Answer<std::uint16_t>> EVMinusMinMaxGet{59};
inline constexpr Command<eCAETableType, std::uint16_t, std::uint8_t, const sCAEExpGainEntry*>
    ExpGainTableSet{60};
inline constexpr Command<eCAETableType, Answer<std::uint16_t>, Answer<std::uint8_t>,
                         sCAEExpGainEntry*>
    ExpGainTableGet{61};
inline constexpr Command<std::uint8_t, std::uint32_t, std::uint32_t, std::uint32_t> KVZStart{62};
inline constexpr Command<> KVZStop{63};
inline constexpr Command<> BracketingDrop{64};
inline constexpr Command<> StreamEnded{65};
inline constexpr Command<Answer<std::uint8_t>, Answer<std::uint8_t>, Answer<std::uint8_t>>
    StableGet{66};
inline constexpr Command<bool> SlowSyncFlashSet{67};
inline constexpr Command<Answer<bool>> SlowSyncFlashGet{68};
inline constexpr Command<bool> StageDetectEnableSet{69};
inline constexpr Command<Answer<std::uint8_t>> StageDetectEnableGet{70};
inline constexpr Command<std::int32_t> FdaeWeightMultiplierSet{71};
inline constexpr Command<const sAEProjectorRepeatSequenceParams*> ProjectorRepeatParamsSet{72};
inline constexpr Command<sAEUnifiedBracketingParams*> UnifiedBracketingParamsSet{73};
inline constexpr Command<std::uint16_t, bool> ConfigurationInfoSet{74};
inline constexpr Command<MultiCamSession> MultiCamSessionSet{75};
inline constexpr Command<sAEMultiChUnifiedBracketingParams*> MultiChUnifiedBracketingParamsSet{76};
inline constexpr Command<std::size_t, std::size_t> UpdateSuspendAutoResume{77};
inline constexpr Command<Answer<std::uint8_t>> suspendMaskGet{78};
inline constexpr Command<std::uint32_t, std::uint16_t, std::uint16_t, std::uint16_t, std::uint32_t,
                         std::uint32_t>
    ManualExposureGainSet{79};

} // namespace ae_command
