#pragma once

#include <utility>

namespace pellum {

/// What is done when the firmware stops for good, wherever it is then: it takes no lock and waits
/// for nothing. An application puts its own here.
using Act = void (*)();
inline constinit Act last_act = [] {};

/// If that fails in turn, there are still last words.
inline void act_last() {
    const Act act = std::exchange(last_act, [] {});
    act();
    last_act = act;
}

} // namespace pellum
