#pragma once
// The rows of a state machine's table. Messages call a state or an event by its enumerator.
//
//     constinit const sCFSMElem CLamp::definition[] = {
//         sCFSMElem::Header("LAMP"),
//         state<DARK>,
//             on<PRESS, SHINING, &CLamp::Light>,
//         state<SHINING, &CLamp::Measure>,
//             on<PRESS, DARK>,
//             on<TIMEOUT, DARK, &CLamp::Warn>,
//         sCFSMElem::End(),
//     };
//
// An action is a method of the machine's context, or a function that takes the context. If it
// answers anything but 0, the machine stays in its state.

#include "pellum/objects/CFSM.h"

#include <algorithm>
#include <array>
#include <functional>
#include <string_view>
#include <type_traits>

namespace fsm {
namespace detail {

/// The compiler spells the enumerator at the end of the function's name, after its scope.
template <auto enumerator>
constexpr auto spell() {
    constexpr std::string_view function = __PRETTY_FUNCTION__; // "... [enumerator = Lamp::DARK]"
    constexpr std::size_t first = function.find_last_of(" :") + 1;
    static_assert(function[first] != '(', "the enumeration has no such value");
    std::array<char, function.size() - first> text = {};
    std::copy(function.begin() + first, function.end() - 1, text.begin());
    return text;
}
template <auto enumerator>
inline constexpr auto label = spell<enumerator>();

template <typename Result, typename Context>
Context& context_of(Result (Context::*)());
template <typename Result, typename Context>
Context& context_of(Result (Context::*)() const);
template <typename Result, typename Context>
Context& context_of(Result (*)(Context&));

template <auto action>
int run(void* context) {
    using Context = std::remove_reference_t<decltype(context_of(action))>;
    auto& its = *static_cast<Context*>(context);
    if constexpr (std::is_void_v<std::invoke_result_t<decltype(action), Context&>>) {
        std::invoke(action, its);
        return 0;
    } else {
        return std::invoke(action, its);
    }
}
template <auto action>
int run_on_entry(void* context, int) {
    return run<action>(context);
}
template <auto action>
int run_on_first_entry(void* context, int repeat) {
    return repeat == 0 ? run<action>(context) : 0;
}

} // namespace detail

/// Its action, if any, runs with each transition that ends here, also with one from the state
/// itself.
template <auto id, auto... action>
inline constexpr sCFSMElem state = sCFSMElem::State(static_cast<int>(id), detail::label<id>.data(),
                                                    detail::run_on_entry<action>...);

/// A state whose action runs only when another has been left for it.
template <auto id, auto action>
inline constexpr sCFSMElem state_once = sCFSMElem::State(static_cast<int>(id),
                                                         detail::label<id>.data(),
                                                         detail::run_on_first_entry<action>);

template <auto event, auto next, auto... action>
inline constexpr sCFSMElem
    on = sCFSMElem::Transition(static_cast<int>(event), detail::label<event>.data(),
                               static_cast<int>(next), detail::label<next>.data(),
                               detail::run<action>...);

} // namespace fsm
