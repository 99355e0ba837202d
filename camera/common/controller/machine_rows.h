#pragma once
// Short forms for the rows of the controller's state machines, whose labels are their enumerators.

#include "pellum/objects/CFSM.h"

#define FSM_STATE(state) sCFSMElem::State(state, #state)
#define FSM_ON(event, next, action) sCFSMElem::Transition(event, #event, next, #next, action)

namespace camera {

template <typename Owner>
Owner* owner_of(int (Owner::*)());

/// A method of the machine's context as an action.
template <auto method>
int member_action(void* context) {
    return (static_cast<decltype(owner_of(method))>(context)->*method)();
}

} // namespace camera
