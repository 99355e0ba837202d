/*
 * Names the states and events of the capture filter's machines as scoped enumerations, and turns
 * those names into table rows. Machine joins one enumeration of states and one of events into a
 * camera::StateMachine. The row macros store an enumerator's number beside its name as text, so a
 * table holds plain integers while other code can work with the types. A last macro argument, if
 * there is one, names a method of CImageCaptureAbrin that becomes the row's action.
 */
#pragma once
// The capture filter's state machines: their states and events, and a typed handle for each.

#include "camera/common/StateMachine.h"

namespace ic {

// Table rows hold these by number, from OFF = 0 to SHORT_START_STOP_WAIT = 26. A state put in the
// middle renumbers those behind it.
enum class State {
    OFF,
    IDLE, ///< started, and waiting for the sensor to stream
    DEFAULT,
    CONFIGURED, ///< the next frame is being prepared
    WAITDMA,
    WAITIDLE, ///< nothing of this frame goes to memory
    FRAMEDONE,
    CONTEXT_SWITCHING,
    PROCESSING_RAW,
    PROCESSING_RAW_WAIT_GO,
    STOPPING,
    STOPPING_STREAMING,
    STOPPING_STREAMING_W_VSYNC,
    MIPI_RECOVERY_PHASE0,
    MIPI_RECOVERY_PHASE1,
    STOPPED,
    FRAME_UNARM_WAITIDLE,
    FRAME_UNARM_WAITDMA,
    WAIT_ACK,
    WAIT_ACK_DMA,
    STOPPING_W_FOCUS_VSYNC,
    STOPPING_W_ACK,
    STOPPING_W_VSYNC,
    WAIT_FOR_START,
    STOPPING_STREAMING_W_DMA,
    STOPPING_IR,
    SHORT_START_STOP_WAIT, ///< a stop has overtaken the task that starts the sensor
};
// clang-format off
enum class Event {
    START, STOP, RESET, CMD, CMDMORE, TRIGGER,
    // TRIGGER is 5 and this is 7, so 6 names no event. Counting on from here gives FVSYNC 19, and
    // DMADONE = 21 leaves out 20 in the same way.
    DROP_RAW_CAPTURE = 7, DROP_FRAME, GO_STANDBY, GO_DMA, GO_OTF, GO_DMA_OTF, GO_SIF_DMA,
    UNARM_WAITDMA, UNARM_WAITIDLE, PROCESS_RAW_PREPARE, PROCESS_RAW_GO, PROCESS_RAW_DONE, FVSYNC,
    DMADONE = 21, MIPI_ERR, FRAMEDONE_TIMEOUT, SETUP, NEXT, FOCUS_SETTLED, RESTART, CS_START, CS_STOP,
    TEARDOWN, ACK_READY, RVSYNC, OUTOFSYNC_ERR, REPLAY_STOP, STREAMING_STARTED, STREAMING_FAILED,
    GO_SDP_DMA, FVSYNC_STOP_IR, SHORT_STOP,
};

enum class OisState { OIS_IDLE, OIS_WAIT_HALL_POS, OIS_WAIT_NEXT };
enum class OisEvent { OIS_START, OIS_STOP, OIS_HALL_POS_AVAILABLE, OIS_NEXT };
enum class ApsState { APS_IDLE, APS_WAIT_APS_POS, APS_WAIT_NEXT };
enum class ApsEvent { APS_START, APS_STOP, APS_APS_POS_AVAILABLE, APS_NEXT };

enum class FlashState {
    STROBE_OFF, STROBE_IDLE, STROBE_CHARGING, STROBE_PENDING_ON_CHARGING, STROBE_PREFLASH1,
    STROBE_PREFLASH2, STROBE_MAINFLASH_DELAY, STROBE_MAINFLASH_W_AE_DONE,
    STROBE_MAINFLASH_W_AEUPDATE_SENT, STROBE_W_CONTEXT_SWITCH_DONE, STROBE_W_3A_APPLED,
    STROBE_W_FULLY_EXPOSED_FRAME_START, STROBE_MAINFLASH_AE, STROBE_MAINFLASH_AWB,
};
enum class FlashEvent {
    STROBE_START, STROBE_STOP, STROBE_RVSYNC, STROBE_FRAMEDONE, STROBE_DO_PREFLASH2,
    STROBE_AE_UPDATED, STROBE_AF_UPDATED, STROBE_AWB_UPDATED, STROBE_3A_SETTING_APPLIED,
    STROBE_PREFLASH_DONE, STROBE_DELAY_DONE, STROBE_MAINFLASH_AE_DONE, STROBE_RESET,
    STROBE_CONTEXT_SWITCH_DONE,
};

enum class SwitchState {
    CONTEXT_SWITCH_IDLE, CONTEXT_SWITCH, CONTEXT_SWITCH_WAIT_SENSOR, CONTEXT_SWITCH_WAIT_ISP,
    CONTEXT_SWITCH_ARMED,
};
enum class SwitchEvent {
    CONTEXT_SWITCH_START, CONTEXT_SWITCH_DONE, CONTEXT_SWITCH_STOP, CONTEXT_SWITCH_ABORT,
    ISP_CONFIGURED, CONTEXT_SWITCH_ARM,
    // The same number as Event::FVSYNC. Without a value of its own it would follow
    // CONTEXT_SWITCH_ARM and be 6.
    FVSYNC = 19,
};
enum class ContextState {
    CONTEXT_NORMAL, CONTEXT_LOWLIGHT_BINNING, CONTEXT_HIGHFPS_NONBINNING, CONTEXT_PENDING_HIGHFPS,
    CONTEXT_HIGHFPS, CONTEXT_PENDING_HIGHFPS_EXIT, CONTEXT_LOWLIGHT_HIGHFPS, CONTEXT_QUDRA_FULL_RES,
};
enum class ContextEvent {
    CONTEXT_SWITCH_TO_LOW_LIGHT, CONTEXT_SWITCH_EXIT_LOW_LIGHT, CONTEXT_SWITCH_PENDING_HIGH_FPS,
    CONTEXT_SWITCH_TO_HIGH_FPS, CONTEXT_SWITCH_PENDING_EXIT_HIGH_FPS, CONTEXT_SWITCH_EXIT_HIGH_FPS,
    CONTEXT_SWITCH_QUIT, CONTEXT_SWITCH_OFF, CONTEXT_SWITCH_AE_HIGHFPS,
    CONTEXT_SWITCH_TO_QUARD_FULL_RES, CONTEXT_SWITCH_EXIT_QUARD_FULL_RES,
};
// clang-format on

template <typename State, typename Event>
using Machine = camera::StateMachine<State, Event>;

} // namespace ic

// The rows of a capture filter's table; `States` and `Events` are the names of its enumerations.
#define IC_STATE(States, name, ...)                                                                \
    sCFSMElem::State(static_cast<int>(ic::States::name),                                           \
                     #name __VA_OPT__(, camera::machine_enter_action<IC_METHOD(__VA_ARGS__)>))
// For example, (State, Event, STOP, STOPPING) becomes Transition(1, "STOP", 10, "STOPPING").
// Without a further argument __VA_OPT__ drops the comma too, and the row has no action.
#define IC_TRANSITION(States, Events, event, next, ...)                                            \
    sCFSMElem::Transition(static_cast<int>(ic::Events::event), #event,                             \
                          static_cast<int>(ic::States::next),                                      \
                          #next __VA_OPT__(, camera::machine_action<IC_METHOD(__VA_ARGS__)>))
// Expands to two template arguments, the class and the pointer to its method, which is why the row
// macros can put it straight between angle brackets.
#define IC_METHOD(name) CImageCaptureAbrin, &CImageCaptureAbrin::name
