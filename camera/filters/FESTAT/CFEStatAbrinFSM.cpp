// The state machine, and how the filter starts and stops.

#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/filters/FESTAT/CFEStatAbrin.h"

#define STATE(name, ...)                                                                           \
    sCFSMElem::State(                                                                              \
        static_cast<int>(State::name),                                                             \
        #name __VA_OPT__(,                                                                         \
                         camera::machine_enter_action<CFEStatAbrin, &CFEStatAbrin::__VA_ARGS__>))
#define ON(event, next, ...)                                                                       \
    sCFSMElem::Transition(                                                                         \
        static_cast<int>(Event::event), #event, static_cast<int>(State::next),                     \
        #next __VA_OPT__(, camera::machine_action<CFEStatAbrin, &CFEStatAbrin::__VA_ARGS__>))
#define COLLECTING(state)                                                                          \
    ON(CMD, state, EventCmd), ON(STAT_COLLECTED_AE, state, AEStatsProcess),                        \
        ON(STAT_COLLECTED_AWB, state, AWBStatsProcess),                                            \
        ON(STAT_COLLECTED_AF, state, AFStatsProcess),                                              \
        ON(STAT_COLLECTED_LTM, state, LTMStatsProcess),                                            \
        ON(STAT_COLLECTED_HR, state, HDRStatsProcess),                                             \
        ON(STAT_COLLECTED, state, EventAllStatCollected)
#define DRAINING(state)                                                                            \
    ON(BUFFER, state, InputQueueFlush), ON(STAT_COLLECTED_AE, state, EventCollectedStopping<AE>),  \
        ON(STAT_COLLECTED_AWB, state, EventCollectedStopping<AWB>),                                \
        ON(STAT_COLLECTED_AF, state, EventCollectedStopping<AF>),                                  \
        ON(STAT_COLLECTED_LTM, state, EventCollectedStopping<LTM>),                                \
        ON(STAT_COLLECTED_HR, state, EventCollectedStopping<HR>),                                  \
        ON(STAT_COLLECTED, state, EventAllStatCollected)

// clang-format off
constinit const sCFSMElem CFEStatAbrin::statsFSMDefinition[] = {
    sCFSMElem::Header("FESTATS"),
    STATE(OFF),
        ON(RESET, DEFAULT, EventReset),
    STATE(DEFAULT),
        ON(CMD, STOPPED, EventCmdStopped),
        ON(START, READY, EventStart),
        ON(RESET, DEFAULT),
        ON(TEARDOWN, OFF),
    STATE(STOPPED),
        ON(CMD, STOPPED, EventCmdStopped),
        ON(START, READY, EventStart),
        ON(HW_RESET, STOPPED, HwReset),
        ON(RESET, DEFAULT, EventReset),
        ON(TEARDOWN, OFF),
    STATE(READY, Ready),
        ON(CMD, READY, EventCmd),
        ON(STOP, STOPPED, EventStopInReady),
        ON(BUFFER, PROCESSING, InputProcess),
    STATE(PROCESSING, WaitForStats),
        COLLECTING(PROCESSING),
        ON(BUFFER, PROCESSING, EventInputQueue),
        ON(PROCESS_NEXT, PROCESSING_NEXT_READY, InputProcessNext),
        ON(STAT_COMPLETED, READY, ProcessCompleted),
        ON(STOP, STOPPING, EventStopping),
    STATE(PROCESSING_NEXT_READY, WaitForStats),
        COLLECTING(PROCESSING_NEXT_READY),
        ON(BUFFER, PROCESSING_NEXT_READY),
        ON(STAT_COMPLETED, PROCESSING, ProcessCompletedToNext),
        ON(STOP, STOPPING_WAIT_NEXT, EventStopping),
    STATE(STOPPING, WaitForStats),
        DRAINING(STOPPING),
        ON(STAT_COMPLETED, STOPPED, EventStop),
    STATE(STOPPING_WAIT_NEXT, WaitForStats),
        DRAINING(STOPPING_WAIT_NEXT),
        ON(STAT_COMPLETED, STOPPING, ProcessCompletedToNext),
    sCFSMElem::End(),
};
// clang-format on

#undef STATE
#undef ON
#undef COLLECTING
#undef DRAINING

void CFEStatAbrin::EventReset() {
    expected = collected = StatInterruptSelect(nullptr);
    pipe_->Reset();
}

void CFEStatAbrin::EventStart() {
    frameCounter_ = 0;
    InterruptsUnmask();
}

void CFEStatAbrin::Ready() {
    if (inputsWaiting_ != 0) hFSM.Post(Event::BUFFER);
}

void CFEStatAbrin::WaitForStats() {
    if (collected == expected && frameDescCurr.passes <= 0) hFSM.Post(Event::STAT_COMPLETED);
}

void CFEStatAbrin::EventInputQueue() {
    if (bankOpMode_ != BANK_OP_MODE_SINGLE) hFSM.Post(Event::PROCESS_NEXT);
}

// --- stopping ------------------------------------------------------------------------------------

void CFEStatAbrin::EventStopping() {
    constexpr u32 limit = 250; // milliseconds
    pellum::port::start_timer(pHWTimeoutTimer, limit, 0, signals_[semaHWTimeout]);
    CmdDeferringRequest();
}

void CFEStatAbrin::EventStop() {
    pellum::port::stop_timer(pHWTimeoutTimer);
    pellum::port::clear(signals_[semaHWTimeout]);
    ProcessCompleted();
    EventStopInReady();
    CmdAcknowledge();
}

void CFEStatAbrin::EventStopInReady() {
    InterruptsMask();
    if (streamingMode_ == STREAMING_MODE_DMA)
        CConfigDrv::Instance(nullptr)->DataDestinationConfig(MemorySource(), DATA_DST_NONE,
                                                             REGISTER_BANK_0);
    CommandProcess(); // their senders have been told that they are done
    FlushCommandQueues();
}

void CFEStatAbrin::HardwareTimedOut() {
    ColorHistCaptureEnd(nullptr);
    const auto stopping = [this] { return hFSM.In(State::STOPPING, State::STOPPING_WAIT_NEXT); };
    if (!stopping()) return;
    PELLUM_ERROR(debugLevel_, "%s: FEStat HW timeout, forcing stop %d fc %d", NameGet(),
                 static_cast<int>(hFSM.Get()), frameCounter_);
    hDrv->RegDump();
    while (stopping())
        hFSM.Post(Event::STAT_COMPLETED);
    hFSM.Post(Event::HW_RESET);
    hFSM.Post(Event::RESET);
}
