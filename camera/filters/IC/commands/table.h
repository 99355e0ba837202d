#pragma once
// The rows of the capture filter's table of commands. A row joins a command of
// camera/bases/ic_commands.h with a function that gets the filter and the command's arguments:
//
//     now(FocusStepSizeSet, [](IC& ic, u16 step) { ... })
//
// `now` runs it as the command arrives. `queued` runs it between two frames, when its sender has
// gone; a second function may look at the arguments at once, and answers false after it has refused
// them. `held` is the same, but the sender waits until the handler answers him.

#include "camera/bases/command.h"

#include <functional>
#include <tuple>

class CImageCaptureAbrin;

namespace ic {

using IC = CImageCaptureAbrin;

struct CommandRow {
    enum Route : std::uint8_t { now, queued, held };

    std::int32_t opcode;
    Route route;
    std::size_t size; ///< of its arguments
    sEntry::Handler run;
    bool (*admit)(IC& filter, void* record);
};

namespace detail {

template <typename Function, typename Head, typename... Arguments>
bool call(IC& filter, void* record) {
    constexpr auto layout = camera::Command<Head, Arguments...>::layout;
    auto* const bytes = static_cast<std::byte*>(record);
    return [&]<std::size_t... i>(std::index_sequence<i...>) {
        std::tuple<camera::detail::Value<Arguments>...> values{
            camera::load<camera::detail::Value<Arguments>>(bytes + layout.place[i])...};
        if constexpr (std::is_void_v<decltype(Function{}(filter, std::get<i>(values)...))>) {
            Function{}(filter, std::get<i>(values)...);
            (std::memcpy(bytes + layout.place[i], &std::get<i>(values),
                         sizeof(std::get<i>(values))),
             ...);
            return true;
        } else {
            return Function{}(filter, std::get<i>(values)...);
        }
    }
    (std::index_sequence_for<Arguments...>());
}

template <typename Function, typename Head, typename... Arguments>
void run(void* filter, std::size_t, std::size_t, void* record) {
    call<Function, Head, Arguments...>(*static_cast<IC*>(filter), record);
}

struct Anything {
    bool operator()(IC&, const auto&...) const { return true; }
};

} // namespace detail

/// For a handler that is a method of the filter.
template <auto method>
struct Method {
    void operator()(auto& filter, auto&... arguments) const { (filter.*method)(arguments...); }
};
inline constexpr auto nothing = [](IC&, const auto&...) {};

template <typename Head, typename... Arguments, typename Function>
constexpr CommandRow now(camera::Command<Head, Arguments...> command, Function) {
    return {command.opcode, CommandRow::now, command.size,
            detail::run<Function, Head, Arguments...>, nullptr};
}

template <typename... Arguments, typename Function, typename Admit = detail::Anything>
constexpr CommandRow queued(camera::Command<camera::ChannelHead, Arguments...> command, Function,
                            Admit = {}) {
    static_assert(!(camera::has_address<Arguments> || ...), "an address outlives no sender");
    return {command.opcode, CommandRow::queued, command.size,
            detail::run<Function, camera::ChannelHead, Arguments...>,
            detail::call<Admit, camera::ChannelHead, Arguments...>};
}

constexpr CommandRow held(auto command, auto... functions) {
    CommandRow row = queued(command, functions...);
    row.route = CommandRow::held;
    return row;
}

} // namespace ic

/// CAMERA_REFUSE for the functions of a row, whose filter is called `ic`.
#define IC_REFUSE(...) (PELLUM_ERROR(ic.DbgLevelGet(), __VA_ARGS__), ic.CmdRefuse())
#define IC_MESSAGE(text, ...)                                                                      \
    PELLUM_MESSAGE(ic.DbgLevelGet(), "%s: " text, ic.NameGet(), __VA_ARGS__)
/// Whether the condition holds; if not, the command is refused.
#define IC_REQUIRE(condition, ...) ((condition) || (IC_REFUSE(__VA_ARGS__), false))
