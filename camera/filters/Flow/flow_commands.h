#pragma once
// A flow's commands. Each is for one channel, and runs at once.

#include "camera/bases/command.h"
#include "camera/filters/Flow/flow_settings.h"

namespace flow_command {

struct Head {
    std::uint64_t channel;
};
using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<Head, Arguments...>;
using u16 = std::uint16_t;
using u32 = std::uint32_t;

struct Streams {
    sFlowBaseOutStrmConfig config[MAX_OUTPUT_STREAMS];
    u32 numOfStrms;
};

inline constexpr Command<sFlowBaseSetupInfo> SetupFlow{0};
inline constexpr Command<const sFlowBaseStartInfo*> StartFlow{1};
inline constexpr Command<> StopFlow{2};
inline constexpr Command<> ExitFlow{3};
inline constexpr Command<const sFlowBaseAlgDataInfo*, Answer<u32>> UpdateAlgData{4};
inline constexpr Command<u16, u32, Answer<u32>> UpdateIspConfigId{5};
inline constexpr Command<sFlowBaseInputConfig> UpdateInputConfig{6};
inline constexpr Command<u32> IspEngJobDone{7};
inline constexpr Command<u32, u32, bool> EnableDma{8};
inline constexpr Command<u32, sFlowBaseStatsBufferInfo> StatsBufferConfig{9};
inline constexpr Command<eFlowBaseOutStrmSelect, u32, bool, bool> ConfigOutStreamSelect{10};
inline constexpr Command<eFlowBaseOutStrmSelect, Streams> ConfigOutStream{11};
inline constexpr Command<bool> EnableSyncOutput{12};
inline constexpr Command<u32, u32> PropertyWrite{13};
inline constexpr Command<sFlowCTFConfig> StartCTF{14};
inline constexpr Command<bool> StopCTF{15};
inline constexpr Command<u32> EnableOptionalPipeDst{16};
inline constexpr Command<bool> EnableBEIF{17};
inline constexpr Command<eMultiPassMode, u32, eMultiStepMode, u32> ConfigureMultiPassMultiStep{18};
inline constexpr Command<sMsMbnrM$ConfigInfo> SetMsMBNRM$Config{19};
inline constexpr Command<sFlowBasePyramidConfig> SetPyramidConfig{20};
inline constexpr Command<u16> SetVIODownScaleFactor{21};
// 22 to 24 are taken and do nothing.
inline constexpr std::size_t FLOWBASE_CMD_TOT = 25;

inline constexpr Command<sFlowBaseFDProcBufferInfo> FDProcBufferConfig{25};
inline constexpr Command<sFlowBaseVisProcDmaDstConfigInfo> SetVisProcDmaDstConfig{26};
inline constexpr Command<sFlowBaseHueMapDmaDstConfigInfo> SetHueMapDmaDstConfig{27};
inline constexpr Command<bool> Rest{28};
inline constexpr std::size_t FLOWFISKE_CMD_TOT = 29;

} // namespace flow_command
