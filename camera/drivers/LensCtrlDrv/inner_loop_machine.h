#pragma once
// How a loop that the chip closes by itself is switched: for the focus, and for the stabiliser.

#include "camera/drivers/LensCtrlDrv/CLensCtrlApsDrv.h"
#include "pellum/objects/CFSM.h"

#include <array>

constexpr auto inner_loop_machine(const char* name, sCFSMElem::Action enable,
                                  sCFSMElem::Action disable, sCFSMElem::Action close) {
    using enum CLensCtrlApsDrv::InnerLoop;
    using enum CLensCtrlApsDrv::InnerLoopEvent;
#define STATE(name) sCFSMElem::State(name, #name)
#define ON(event, next, ...)                                                                       \
    sCFSMElem::Transition(event, "INNER_LOOP_" #event, next, #next __VA_OPT__(, ) __VA_ARGS__)
    // clang-format off
    return std::to_array({
        sCFSMElem::Header(name),
        STATE(INNER_LOOP_STOPPED_OPEN),
            ON(POWERON, INNER_LOOP_OPEN),
            ON(ENABLE,  INNER_LOOP_STOPPED_CLOSED),
            ON(DISABLE, INNER_LOOP_STOPPED_OPEN),
        STATE(INNER_LOOP_STOPPED_CLOSED),
            ON(POWERON, INNER_LOOP_SETTLING, enable),
            ON(ENABLE,  INNER_LOOP_STOPPED_CLOSED),
            ON(CLOSE,   INNER_LOOP_STOPPED_CLOSED),
            ON(DISABLE, INNER_LOOP_STOPPED_OPEN),
        STATE(INNER_LOOP_OPEN),
            ON(POWEROFF, INNER_LOOP_STOPPED_OPEN),
            ON(ENABLE,   INNER_LOOP_SETTLING, enable),
            ON(CLOSE,    INNER_LOOP_OPEN),
            ON(DISABLE,  INNER_LOOP_OPEN),
        STATE(INNER_LOOP_SETTLING),
            ON(POWEROFF, INNER_LOOP_STOPPED_CLOSED),
            ON(ENABLE,   INNER_LOOP_SETTLING),
            ON(CLOSE,    INNER_LOOP_CLOSED, close),
            ON(DISABLE,  INNER_LOOP_OPEN, disable),
        STATE(INNER_LOOP_CLOSED),
            ON(POWEROFF, INNER_LOOP_STOPPED_CLOSED),
            ON(ENABLE,   INNER_LOOP_CLOSED),
            ON(DISABLE,  INNER_LOOP_OPEN, disable),
        sCFSMElem::End(),
    });
    // clang-format on
#undef ON
#undef STATE
}
