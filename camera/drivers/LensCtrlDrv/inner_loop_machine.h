/*
 * Builds the transition table of a switch with five states, in which the power and the wish for a
 * closed loop change independently. Two states are for the time without power and keep the wish:
 * from one, power leads to the open loop, from the other straight to settling. A loop that is
 * wanted passes through settling until a CLOSE event makes it closed.
 */
#pragma once
// How a loop that the chip closes by itself is switched: for the focus, and for the stabiliser.

#include "camera/drivers/LensCtrlDrv/CLensCtrlApsDrv.h"
#include "pellum/objects/machine_rows.h"

#include <array>

// `enable` runs on the way into settling, `close` from settling to closed, `disable` from either
// of these to open. Losing power runs none of them. A CLOSE that comes when the loop is open again
// changes nothing.
template <auto enable, auto disable, auto close>
constexpr auto inner_loop_machine(const char* name) {
    using enum CLensCtrlApsDrv::InnerLoop;
    using enum CLensCtrlApsDrv::InnerLoopEvent;
    using fsm::on, fsm::state;
    // clang-format off
    return std::to_array({
        sCFSMElem::Header(name),
        state<INNER_LOOP_STOPPED_OPEN>,
            on<INNER_LOOP_POWERON, INNER_LOOP_OPEN>,
            on<INNER_LOOP_ENABLE,  INNER_LOOP_STOPPED_CLOSED>,
            on<INNER_LOOP_DISABLE, INNER_LOOP_STOPPED_OPEN>,
        state<INNER_LOOP_STOPPED_CLOSED>,
            on<INNER_LOOP_POWERON, INNER_LOOP_SETTLING, enable>,
            on<INNER_LOOP_ENABLE,  INNER_LOOP_STOPPED_CLOSED>,
            on<INNER_LOOP_CLOSE,   INNER_LOOP_STOPPED_CLOSED>,
            on<INNER_LOOP_DISABLE, INNER_LOOP_STOPPED_OPEN>,
        state<INNER_LOOP_OPEN>,
            on<INNER_LOOP_POWEROFF, INNER_LOOP_STOPPED_OPEN>,
            on<INNER_LOOP_ENABLE,   INNER_LOOP_SETTLING, enable>,
            on<INNER_LOOP_CLOSE,    INNER_LOOP_OPEN>,
            on<INNER_LOOP_DISABLE,  INNER_LOOP_OPEN>,
        state<INNER_LOOP_SETTLING>,
            on<INNER_LOOP_POWEROFF, INNER_LOOP_STOPPED_CLOSED>,
            on<INNER_LOOP_ENABLE,   INNER_LOOP_SETTLING>,
            on<INNER_LOOP_CLOSE,    INNER_LOOP_CLOSED, close>,
            on<INNER_LOOP_DISABLE,  INNER_LOOP_OPEN, disable>,
        state<INNER_LOOP_CLOSED>,
            on<INNER_LOOP_POWEROFF, INNER_LOOP_STOPPED_CLOSED>,
            on<INNER_LOOP_ENABLE,   INNER_LOOP_CLOSED>,
            on<INNER_LOOP_DISABLE,  INNER_LOOP_OPEN, disable>,
        sCFSMElem::End(),
    });
    // clang-format on
}
