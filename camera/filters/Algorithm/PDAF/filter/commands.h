#pragma once
// What the phase-detection filter can be asked; camera/bases/command.h has the form.

#include "camera/bases/command.h"
#include "camera/records/focus/messages.h"
#include "camera/records/focus_pixels/sensor.h"
#include "camera/records/geometry.h"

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

using u8 = std::uint8_t;
using u32 = std::uint32_t;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

inline constexpr Command<u32, u32> PropertyWrite{0};
inline constexpr Command<u32, camera::Answer<u32>> PropertyRead{1};
inline constexpr camera::NowCommand<> rpcSetupChanged{2};
inline constexpr camera::NowCommand<PDAFMultiCamBehavior> setMultiCamBehavior{3};
inline constexpr Command<PDAF::Sensor> configure{4};
/// What the windows with a weight cover together, and a PDAF::RoiType.
inline constexpr Command<sBTRect, u8> setUserDefinedROI{5};
inline constexpr Command<sBTRect> setVisibleRect{6};
inline constexpr Command<> focusHint{7};
inline constexpr Command<sAFFocusNow> focusNow{8};
inline constexpr Command<std::array<u8, 36>> control{9};
inline constexpr Command<u32, bool> setDebug{10};
inline constexpr std::size_t opcodes = 11;

} // namespace pdaf_command
