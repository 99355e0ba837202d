#pragma once

#include "alwayson/motion/core/log.h"

/// Steps through a table whose guards and actions are member functions of the owner, which keeps
/// an event's data for them. An action may post further events.
template <typename Owner, typename State, typename Event>
class VQStateMachine {
  public:
    using Guard = bool (Owner::*)() const;
    using Action = void (Owner::*)();
    static constexpr Guard always = nullptr;
    /// Transitions of machines with lower numbers are logged.
    static constexpr std::uint8_t silent = 8;

    struct Transition {
        State from;
        Event event;
        State to;
        Guard guard = always;
        Action action = nullptr;
    };

    explicit VQStateMachine(std::span<const Transition> table, std::uint8_t id = silent)
        : fTable(table), fId(id) {}

    State state() const { return fState; }
    void restart() { fState = State{}; }

    /// Takes the first row that applies. False when there is none.
    bool postEvent(Owner& owner, Event event) {
        for (const Transition& row : fTable) {
            if (row.from != fState || row.event != event) continue;
            if (row.guard != always && !(owner.*row.guard)()) continue;
            if (fId < silent && row.to != fState) {
                VQ_log("[FSM] %u,event,%u,transition,from,%u,to,%u", fId, event, fState, row.to);
                VQ_trace(fId, event, fState, row.to);
            }
            fState = row.to;
            if (row.action) (owner.*row.action)();
            return true;
        }
        return false;
    }

  private:
    std::span<const Transition> fTable;
    State fState{};
    std::uint8_t fId;
};
