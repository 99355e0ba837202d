#pragma once
// The history of recent frames, from which stills are taken. Previews pass through it.

#include "camera/bases/command.h"
#include "camera/records/capture.h"
#include "camera/records/channels.h"
#include "pellum/filters/CMultiFilter.h"

enum eCTimeMachineOutput : std::uint32_t {
    CTIMEMACHINE_OUTPUT_FRAME,
    CTIMEMACHINE_OUTPUT_SINK,
    CTIMEMACHINE_OUTPUT_LTM,
    CTIMEMACHINE_OUTPUT_TONECURVE,
    CTIMEMACHINE_OUTPUT_BES_STRIP_PROCESS,
    CTIMEMACHINE_OUTPUT_PDE,
    CTIMEMACHINE_OUTPUT_VISION_RESIZE,
    CTIMEMACHINE_OUTPUT_PCE,
};
enum eCTimeMachinePool : std::uint32_t {
    CTIMEMACHINE_POOL_HOST_META,
    CTIMEMACHINE_POOL_META,
    CTIMEMACHINE_POOL_HUEMAP,
};

namespace tm_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr Command<> Reset{0};
inline constexpr Command<eBankOpMode> RegisterBankOpModeSet{3};
inline constexpr Command<> FlushCapturedFrames{8};
inline constexpr Command<> FlushMasterSlaveSyncFrames{10};
inline constexpr Command<> CmdReleaseInternalBuffers{15};

} // namespace tm_command

class CTimeMachine : public CMultiFilter {
  public:
    CTimeMachine(const char* name, CObject* parent, int priority)
        : CMultiFilter(name, parent, priority, ISP_CAMERA_CHANNEL_TOT, ISP_CAMERA_CHANNEL_TOT, 1, 1,
                       6, 8, 3) {}

    int Reset(std::size_t channel) { return tm_command::Reset.send(*this, {channel, true}); }
    int RegisterBankOpModeSet(std::size_t channel, eBankOpMode mode) {
        return tm_command::RegisterBankOpModeSet.send(*this, {channel, true}, mode);
    }
    int FlushCapturedFrames(std::size_t channel) {
        return tm_command::FlushCapturedFrames.send(*this, {channel, true});
    }
    int FlushMasterSlaveSyncFrames(std::size_t channel) {
        return tm_command::FlushMasterSlaveSyncFrames.send(*this, {channel, true});
    }
    int CmdReleaseInternalBuffers(std::size_t channel) {
        return tm_command::CmdReleaseInternalBuffers.send(*this, {channel, true});
    }
};
