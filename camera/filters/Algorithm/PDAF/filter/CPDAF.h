#pragma once
// Finds from the focus pixels how far the lens is out of focus.

#include "camera/bases/command.h"
#include "camera/records/geometry.h"
#include "camera/records/phase_detection.h"
#include "camera/standins/StandIn.h"
#include "camera/standins/TakesProperties.h"
#include "pellum/filters/CMultiFilter.h"

enum eCPDAFOutputPin : std::uint32_t {
    CPDAF_OUTPUT_PIN_TO_CAF,
};
enum eCPDAFBufferPool : std::uint32_t {
    CPDAF_BUFFERPOOL_PDAFMETADATA,
};

namespace pdaf_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr camera::NowCommand<> rpcSetupChanged{2};
inline constexpr Command<PDAF::Sensor> configure{4};
inline constexpr Command<sCIspRectNormalized> setVisibleRect{6};
inline constexpr Command<std::uint32_t, bool> setDebug{10};

} // namespace pdaf_command

class CPDAF final : public camera::StandIn<CMultiFilter>, public camera::TakesProperties<CPDAF> {
  public:
    CPDAF(const char* name, CObject* parent, int priority, std::size_t channels);

    int rpcSetupChanged() { return pdaf_command::rpcSetupChanged.send(*this, {true}); }

    int configure(std::size_t channel, const PDAF::Sensor& sensor) {
        return pdaf_command::configure.send(*this, {channel, true}, sensor);
    }
    int setVisibleRect(std::size_t channel, const sCIspRectNormalized& rect) {
        return pdaf_command::setVisibleRect.send(*this, {channel, true}, rect);
    }
    int setDebug(std::size_t channel, std::uint32_t what, bool enable) {
        return pdaf_command::setDebug.send(*this, {channel, true}, what, enable);
    }
};
