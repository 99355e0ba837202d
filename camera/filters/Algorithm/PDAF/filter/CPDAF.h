#pragma once
// Finds from the focus pixels how far the lens is out of focus.

#include "camera/bases/command.h"
#include "camera/records/focus.h"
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

/// Which of several cameras run phase detection.
enum class PDAFMultiCamBehavior : std::uint32_t {
    UNSET,
    MASTER_ONLY,
    WIDE_ONLY,
    TELE_ONLY,
    NONE,
    ANY,
    ALL,
    WIDE_MASTER,
};

namespace pdaf_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr camera::NowCommand<> rpcSetupChanged{2};
inline constexpr Command<PDAF::Sensor> configure{4};
inline constexpr Command<sCIspRectNormalized> setVisibleRect{6};
inline constexpr Command<std::uint32_t, bool> setDebug{10};

inline constexpr camera::NowCommand<PDAFMultiCamBehavior> setMultiCamBehavior{3};
inline constexpr Command<sBTRect, std::uint8_t> setUserDefinedROI{5};
inline constexpr Command<> focusHint{7};
inline constexpr Command<sAFFocusNow> focusNow{8};
inline constexpr Command<std::array<std::uint8_t, 36>> control{9};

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

    /// A stand-in never is.
    bool isEnabled(std::size_t /*channel*/) const { return false; }
    int setMultiCamBehavior(PDAFMultiCamBehavior behavior) {
        return pdaf_command::setMultiCamBehavior.send(*this, {true}, behavior);
    }
    /// Looks at what the windows with a weight cover together.
    int setUserDefinedROI(std::size_t channel, std::span<const sCIspRectNormalized> windows,
                          std::span<const bool> weighted, bool wait);
    int focusHint(std::size_t channel) {
        sCIOObjectCmd cmd = pdaf_command::focusHint.build(*this, {channel, true});
        return Cmd(&cmd, 0);
    }
    int focusNow(std::size_t channel, const sAFFocusNow& request) {
        return pdaf_command::focusNow.send(*this, {channel, true}, request);
    }
    int control(std::size_t channel, std::size_t, const std::array<std::uint8_t, 36>& data) {
        sCIOObjectCmd cmd = pdaf_command::control.build(*this, {channel, true}, data);
        return Cmd(&cmd, 0);
    }
};
