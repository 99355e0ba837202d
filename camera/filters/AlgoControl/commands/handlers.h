#pragma once
// A command's handler is a function of the channel's descriptor and the command's arguments:
//
//     void RNFKnobSet(Descr& d, u8 knob) { ... }
//     constinit const Handlers raw_handlers{row<RNFKnobSet>(algo_command::RNFKnobSet), ...};
//
// One that programs a block at once takes the drivers as well, behind the descriptor; it is refused
// while the channel has none. An Answer<T> comes as a T&.

#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/AlgoControl/Drivers.h"
#include "camera/filters/AlgoControl/descriptor.h"

/// For a handler: the sender's method answers -1.
#define ALGO_REFUSE(d, ...)                                                                        \
    (PELLUM_ALGO_ERROR((d).owner->DbgLevelGet(), __VA_ARGS__), (d).owner->CmdRefuse())

template <auto handler, typename... Values>
void CAlgoControl::OnChannel(const camera::ChannelHead& head, Values&... values) {
    Descr& d = DescrOf(head);
    if constexpr (std::is_invocable_v<decltype(handler), Descr&, Values&...>)
        handler(d, values...);
    else if (d.drivers != nullptr)
        handler(d, *d.drivers, values...);
    else
        ALGO_REFUSE(d, "ch=%ld has no drivers yet", d.channel);
}

namespace algo {

using Descr = sAlgoControlChDescr;
using Handlers = camera::Handlers<algo_command::ALGOCTRL_CMD_TOT>;

template <auto handler, typename... Arguments>
constexpr camera::Handler row(const algo_command::Command<Arguments...>& command) {
    return command
        .template on<&CAlgoControl::OnChannel<handler, camera::detail::Value<Arguments>...>>();
}

// A table for each file.
extern const Handlers general_handlers, raw_handlers, noise_colour_handlers, back_end_handlers,
    shading_handlers, statistics_handlers;

// components.cpp: blocks by their numbers.
void EnableComponent(Descr& d, Drivers& drv, int component, bool enable);
void SetComponentRegion(Descr& d, Drivers& drv, int component, const sBTRect& rect);
sBTRect GetComponentRegion(Drivers& drv, int component);

} // namespace algo
