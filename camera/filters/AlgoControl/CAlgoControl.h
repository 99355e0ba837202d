#pragma once
// Sets the ISP's blocks up for every frame, from the host's settings and the algorithms' results.

#include "camera/bases/command.h"
#include "camera/filters/FESTAT/CFEStat.h"
#include "camera/records/multi_pass.h"
#include "pellum/filters/CMultiFilter.h"

class CDistDrv;
class CFlowBase;
class CIspEngineClient;

enum eCAlgoControlOutput : std::uint32_t {
    CALGOCONTROL_OUTPUT_LTM,
    CALGOCONTROL_OUTPUT_FLOW,
    CALGOCONTROL_OUTPUT_DPC_STAT,
    CALGOCONTROL_OUTPUT_FPCAFE,
    CALGOCONTROL_OUTPUT_RGBHIST,
    CALGOCONTROL_OUTPUT_FLOW_STILL,
    CALGOCONTROL_OUTPUT_AE,
    CALGOCONTROL_OUTPUT_AF_STAT0,
    CALGOCONTROL_OUTPUT_AWB = 9,
    CALGOCONTROL_OUTPUT_LSC,
    CALGOCONTROL_OUTPUT_TME,
    CALGOCONTROL_OUTPUT_PDE,
    CALGOCONTROL_OUTPUT_DPM,
    CALGOCONTROL_OUTPUT_FD_SINK,
    CALGOCONTROL_OUTPUT_FOD,
    CALGOCONTROL_OUTPUT_VISION_RESIZE,
    CALGOCONTROL_OUTPUT_KEY,
};
enum eCAlgoControlPool : std::uint32_t {
    CALGOCONTROL_POOL_RGBHIST,
    CALGOCONTROL_POOL_STATIC_DPC,
    CALGOCONTROL_POOL_HPP = 3,
};

namespace algo_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr Command<CFlowBase*, CFlowBase*, CIspEngineClient*> DownstreamInit{0};
inline constexpr Command<std::uint32_t, std::uint32_t, std::uint32_t, Answer<sMsMbnrM$ConfigInfo>>
    MsMBNRM$ConfigGet{43};
inline constexpr Command<Answer<std::uint32_t>> HITHBufferSizeGet{74};
inline constexpr Command<Answer<sCFEStatConfig>, std::uint8_t> StatConfigGet{122};
inline constexpr Command<bool, std::uint8_t> StatEnable{172};
inline constexpr Command<std::uint32_t> FDEnable{178};
inline constexpr camera::NowCommand<bool> FDSuspend{184};
inline constexpr Command<bool> Reset{216};

} // namespace algo_command

class CAlgoControl : public CMultiFilter {
  public:
    CAlgoControl(const char* name, CObject* parent, int priority, std::size_t channels)
        : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 14, 18, 5) {}

    int DownstreamInit(std::size_t channel, CFlowBase* videoFlow, CFlowBase* stillFlow,
                       CIspEngineClient* client) {
        return algo_command::DownstreamInit.send(*this, {channel, true}, videoFlow, stillFlow,
                                                 client);
    }
    int MsMBNRM$ConfigGet(std::size_t channel, std::uint32_t width, std::uint32_t height,
                          std::uint32_t levels, sMsMbnrM$ConfigInfo* config) {
        return algo_command::MsMBNRM$ConfigGet.send(*this, {channel, true}, width, height, levels,
                                                    config);
    }
    int HITHBufferSizeGet(std::size_t channel, std::uint32_t* size) {
        return algo_command::HITHBufferSizeGet.send(*this, {channel, true}, size);
    }
    int StatConfigGet(std::size_t channel, std::uint8_t pipe, sCFEStatConfig* config) {
        return algo_command::StatConfigGet.send(*this, {channel, true}, config, pipe);
    }
    int StatEnable(std::size_t channel, std::uint8_t pipe, bool enable) {
        return algo_command::StatEnable.send(*this, {channel, true}, enable, pipe);
    }
    int FDEnable(std::size_t channel, bool enable) {
        return algo_command::FDEnable.send(*this, {channel, true}, enable);
    }
    int FDSuspend(bool suspend) { return algo_command::FDSuspend.send(*this, {true}, suspend); }
    int Reset(std::size_t channel) {
        return algo_command::Reset.send(*this, {channel, true}, true);
    }

    // On the caller's task.
    bool IsChannelStarted(std::size_t channel) const { return channelStarted_[channel]; }
    void DistortionDriverSet(CDistDrv* driver) { hDist_ = driver; }

  protected:
    CDistDrv* hDist_ = nullptr;
};
