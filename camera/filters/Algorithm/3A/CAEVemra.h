#pragma once
// Auto-exposure for a group of channels.

#include "camera/bases/CAEBase.h"
#include "camera/bases/command.h"
#include "camera/standins/StandIn.h"

enum eCAEOutput : std::uint32_t {
    CAE_OUTPUT_0,
};
enum eCAEPool : std::uint32_t {
    CAE_POOL_0,
};

/// Which channels a filter serves.
enum eAEMultiChUseCase : std::uint32_t {
    AE_MULTICH_DEFAULT,
    AE_MULTICH_IR,
    AE_MULTICH_FRONT,
    AE_MULTICH_BACK_SINGLE,
    AE_MULTICH_BACK_DUAL,
    AE_MULTICH_BACK_ALL,
    AE_MULTICH_TOTAL,
};

namespace ae_vemra_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr Command<std::uint32_t> MaxDGSet{96};
inline constexpr Command<sFlickerDetectionTuningParams> FlickerDetectionTuningParamsConfigure{97};
inline constexpr Command<std::uint32_t> ContextSwitchTransitionPointSet{98};

} // namespace ae_vemra_command

class CAEVemra : public camera::StandIn<CAEBase> {
  public:
    CAEVemra(const char* name, CObject* parent, int priority, eAEMultiChUseCase useCase);

    int MaxDGSet(std::size_t channel, std::uint32_t gain) {
        return ae_vemra_command::MaxDGSet.send(*this, {channel, true}, gain);
    }
    int FlickerDetectionTuningParamsConfigure(std::size_t channel,
                                              const sFlickerDetectionTuningParams& params) {
        return ae_vemra_command::FlickerDetectionTuningParamsConfigure.send(*this, {channel, true},
                                                                            params);
    }
    int ContextSwitchTransitionPointSet(std::size_t channel, std::uint32_t point) {
        return ae_vemra_command::ContextSwitchTransitionPointSet.send(*this, {channel, true},
                                                                      point);
    }
};
