#pragma once
// The ladder of power states, which nodes climb a step at a time, and the trace of their steps.

#include "alwayson/OSPRY/profile.h"
#include "alwayson/audio/wire.h"

namespace audio {

using namespace AudioNodeStates;

inline constexpr Code ladder[] = {kError,         kInit,    kReady,  kStatePreWarm0,
                                  kStatePreWarm1, kPowered, kRunning};

/// -1 for a code that isn't on the ladder.
constexpr int ord(Code state) {
    const Code* const found = std::ranges::find(ladder, state);
    return found == std::end(ladder) ? -1 : static_cast<int>(found - ladder);
}
/// Whether a client may ask for it.
constexpr bool is_client_state(Code state) { return ord(state) >= ord(kReady); }

enum class Transition : std::uint32_t {
    none,
    up_to_pw0,
    up_to_pw1,
    up_to_powered,
    up_to_running,
    down_to_powered = 104,
    down_to_pw1,
    down_to_pw0,
    down_to_idle,
};

struct Step {
    Transition type;
    Code from, to;
};
inline constexpr Step steps[] = {
    {Transition::up_to_pw0, kReady, kStatePreWarm0},
    {Transition::up_to_pw1, kStatePreWarm0, kStatePreWarm1},
    {Transition::up_to_powered, kStatePreWarm1, kPowered},
    {Transition::up_to_running, kPowered, kRunning},
    {Transition::down_to_powered, kRunning, kPowered},
    {Transition::down_to_pw1, kPowered, kStatePreWarm1},
    {Transition::down_to_pw0, kStatePreWarm1, kStatePreWarm0},
    {Transition::down_to_idle, kStatePreWarm0, kReady},
};

constexpr Step step_of(Transition type) {
    const Step* const found = std::ranges::find(steps, type, &Step::type);
    return found == std::end(steps) ? Step{type, kStateUndefined, kStateUndefined} : *found;
}

/// The ends of the ladder are reached from one side only, whatever `up` says.
constexpr Transition transition_to(Code state, bool up) {
    for (const Step& step : steps)
        if (step.to == state &&
            (state == kReady || state == kRunning || (ord(step.from) < ord(step.to)) == up))
            return step.type;
    return Transition::none;
}

enum class TraceEvent : std::uint32_t {
    transition_failed = 11,
    callback = 16,
    change_begins = 22,
    change_ends = 23,
    second_completion = 25,
    wake_hint_begins = 32,
    wake_hint_ends = 33,
};
inline void trace(TraceEvent event, Code node, std::uint32_t a = 0, std::uint32_t b = 0,
                  std::uint32_t c = 0) {
    OSPRY_profile_audio_event(OSPRY_profile_get(zeph::profile::audio),
                              static_cast<std::uint32_t>(event), node, a, b, c);
}

} // namespace audio
