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

/// For values that come from the host.
#define ALGO_REQUIRE(d, condition)                                                                 \
    if (!(condition)) return ALGO_REFUSE(d, "ch=%ld: refused, needs %s", (d).channel, #condition)

/// Shown when the host has asked for the commands' topic.
#define ALGO_TRACE(d, ...) PELLUM_ALGO((d).shared->dbgTopicLevel[algo::TOPIC_CMD], __VA_ARGS__)
/// A member of the descriptor, for `stores` and `answers`.
#define ALGO_FIELD(member)                                                                         \
    [](auto& d) -> auto& { return d.member; }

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

/// For commands that only store a field, or answer it.
template <auto field>
inline constexpr auto stores = [](Descr& d, const auto& value) { field(d) = value; };
template <auto field>
inline constexpr auto answers = [](Descr& d, auto& value) { value = field(d); };
/// The same, of a field that has an element for each use case.
template <auto field>
inline constexpr auto stores_by_use = [](Descr& d, u32 useCase, const auto& value) {
    ALGO_REQUIRE(d, useCase < USE_CASE_TOT);
    field(d)[useCase] = value;
};
template <auto field>
inline constexpr auto answers_by_use = [](Descr& d, u32 useCase, auto& value) {
    ALGO_REQUIRE(d, useCase < USE_CASE_TOT);
    value = field(d)[useCase];
};

// A table for each file.
extern const Handlers general_handlers, raw_handlers, noise_colour_handlers, back_end_handlers,
    shading_handlers, statistics_handlers, manual_handlers, property_handlers, vision_handlers,
    face_handlers;
inline constexpr const Handlers* families[] = {
    &general_handlers, &raw_handlers,        &noise_colour_handlers, &back_end_handlers,
    &shading_handlers, &statistics_handlers, &manual_handlers,       &property_handlers,
    &vision_handlers,  &face_handlers};

// components.cpp: blocks by their numbers.
void EnableComponent(Descr& d, Drivers& drv, int component, bool enable);
void SetComponentRegion(Descr& d, Drivers& drv, int component, const sBTRect& rect);
sBTRect GetComponentRegion(Drivers& drv, int component);

// properties.cpp: a frame that was held between two steps goes on.
void HeldStepStart(Descr& d);

} // namespace algo
