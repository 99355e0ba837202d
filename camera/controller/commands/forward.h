#pragma once
// Handlers that only hand a command's values to a filter, and wrappers that add to a handler:
//
//     on<CISP_CMD_CH_FOCUS_STEP_SIZE_SET,
//        echoed<"  Focus Step size Set [%u] %s\n", passed<&CICBase::FocusStepSizeSet, true>>>
//
// They work on the shapes of camera/wire/payloads.h.

#include "camera/bases/CICBase.h"
#include "camera/controller/commands/tables.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/wire/properties.h"

#include <tuple>

namespace camera {

namespace detail {

inline auto values_of(const wire::Bare&) { return std::tuple(); }
template <typename T>
auto values_of(const wire::Value<T>& it) {
    return std::tuple(it.value);
}
template <typename T>
auto values_of(const wire::Pair<T>& it) {
    return std::tuple(it.first, it.second);
}
template <typename T>
auto values_of(const wire::Answer<T>& it) {
    return std::tuple(it.value);
}

auto arguments_of(auto& record) { return values_of(record); }
template <typename T>
auto arguments_of(wire::Answer<T>& it) {
    return std::tuple(&it.value);
}

/// The filter of the channel, or of the camera, that has the method.
template <typename Filter, typename... Parameters>
Filter& filter_with(int (Filter::*)(Parameters...), const auto& call) {
    const auto filters = std::tuple(call.channel.hIC, call.controller.hLensController,
                                    call.controller.hTimeMachine, call.controller.hAlgoControl,
                                    call.channel.hAE, call.channel.hAWB, call.channel.hAF);
    Filter* found = nullptr;
    const auto consider = [&](auto* filter) {
        if constexpr (std::is_convertible_v<decltype(filter), Filter*>)
            if (found == nullptr) found = filter;
    };
    std::apply([&](auto*... each) { (consider(each), ...); }, filters);
    if constexpr (requires { call.controller.hBayerProc; }) {
        consider(call.controller.hBayerProc);
        consider(call.controller.hNoiClrProc);
        consider(call.controller.hBESProc);
    }
    PELLUM_CHECK(ASSERT, found != nullptr);
    return *found;
}

template <std::size_t size>
struct Text {
    char chars[size];
    constexpr Text(const char (&text)[size]) { std::copy_n(text, size, chars); }
};

} // namespace detail

/// Calls a filter's method with the channel, the command's values and `more`. An answer is passed
/// by its address.
template <auto method, auto... more>
inline constexpr auto passed = [](auto& call, auto& record) -> int {
    return std::apply(
        [&](auto... arguments) {
            return (detail::filter_with(method, call).*method)(call.channel.id, arguments...,
                                                               more...);
        },
        detail::arguments_of(record));
};

/// Writes the command's value to a filter's property.
template <auto write, std::uint32_t property>
inline constexpr auto written = [](auto& call, auto& record) -> int {
    return (detail::filter_with(write, call).*write)(call.channel.id, property, record.value);
};

/// The echo has the command's values, then its verdict.
template <detail::Text text, auto handler>
inline constexpr auto echoed = [](auto& call, auto& record) -> int {
    const int rc = handler(call, record);
    std::apply([&](auto... values) { call.Echo(text.chars, values..., verdict(rc)); },
               detail::values_of(record));
    return rc;
};

/// Fails, without a word, in a channel that hasn't what `has` asks for.
template <auto has, auto handler>
inline constexpr auto only_if =
    [](auto& call, auto& record) -> int { return has(call.channel) ? handler(call, record) : -1; };

/// The rails that are off are on for the handler's time.
template <auto handler, ePowerRail... rails>
inline constexpr auto powered = [](auto& call, auto& record) -> int {
    CPowerSupply* const supply = CPowerSupply::instance;
    std::uint32_t borrowed = 0;
    for (const ePowerRail rail : {rails...}) {
        if (supply == nullptr || supply->IsPowerOn(call.channel.id, rail)) continue;
        supply->TurnOnPower(call.channel.id, rail);
        borrowed |= 1u << rail;
    }
    const int rc = handler(call, record);
    for (const ePowerRail rail : {rails...})
        if ((borrowed >> rail & 1) != 0) supply->TurnOffPower(call.channel.id, rail);
    return rc;
};

/// Of cameras in step, only one has an exposure of its own: the others follow it.
inline bool exposes_itself(const sDSCChannelInfo& chDescr) {
    auto metered = static_cast<std::uint32_t>(chDescr.id);
    chDescr.hIC->PropertyRead(chDescr.id, property::statistics_master, &metered);
    return metered == chDescr.id && chDescr.aeEnabled;
}

/// From the order to its photograph, also before it has any light.
inline bool flash_is_under_way(const sDSCChannelInfo& chDescr) {
    std::uint32_t inProgress = 0;
    chDescr.hIC->PropertyRead(chDescr.id, property::flash_in_progress, &inProgress);
    return inProgress != 0;
}

/// What the middle layer knows of the call's channel.
auto& cresk_of(const auto& call) { return call.controller.channelInfoCresk[call.channel.id]; }

/// Takes a value with 8 fraction bits, for an echo.
constexpr double real(double value) { return value / 256; }

} // namespace camera
