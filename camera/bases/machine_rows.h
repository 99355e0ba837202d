#pragma once
// Short forms for the rows of state machines, whose labels are their enumerators.

#include "pellum/objects/CFSM.h"

#define FSM_STATE(state) sCFSMElem::State(state, #state)
#define FSM_STATE_ENTERED(state, enter) sCFSMElem::State(state, #state, enter)
#define FSM_ON(event, next, action) sCFSMElem::Transition(event, #event, next, #next, action)

namespace camera {

template <typename Owner>
Owner* owner_of(int (Owner::*)());

/// A method of the machine's context as an action.
template <auto method>
int member_action(void* context) {
    return (static_cast<decltype(owner_of(method))>(context)->*method)();
}

/// The same when a state is entered: also from itself, or only from another.
template <auto method>
int on_each_entry(void* context, int) {
    return member_action<method>(context);
}
template <auto method>
int on_first_entry(void* context, int repeat) {
    return repeat == 0 ? member_action<method>(context) : 0;
}

} // namespace camera
