// The state machine, and how the filter starts and stops.

#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/filters/FESTAT/CFEStatAbrin.h"
#include "pellum/objects/machine_rows.h"

using fsm::on, fsm::state;

// clang-format off
constinit const sCFSMElem CFEStatAbrin::statsFSMDefinition[] = {
    sCFSMElem::Header("FESTATS"),
    state<State::OFF>,
        on<Event::RESET,              State::DEFAULT,               &CFEStatAbrin::EventReset>,
    state<State::DEFAULT>,
        on<Event::CMD,                State::STOPPED,               &CFEStatAbrin::EventCmdStopped>,
        on<Event::START,              State::READY,                 &CFEStatAbrin::EventStart>,
        on<Event::RESET,              State::DEFAULT>,
        on<Event::TEARDOWN,           State::OFF>,
    state<State::STOPPED>,
        on<Event::CMD,                State::STOPPED,               &CFEStatAbrin::EventCmdStopped>,
        on<Event::START,              State::READY,                 &CFEStatAbrin::EventStart>,
        on<Event::HW_RESET,           State::STOPPED,               &CFEStatAbrin::HwReset>,
        on<Event::RESET,              State::DEFAULT,               &CFEStatAbrin::EventReset>,
        on<Event::TEARDOWN,           State::OFF>,
    state<State::READY, &CFEStatAbrin::Ready>,
        on<Event::CMD,                State::READY,                 &CFEStatAbrin::EventCmd>,
        on<Event::STOP,               State::STOPPED,               &CFEStatAbrin::EventStopInReady>,
        on<Event::BUFFER,             State::PROCESSING,            &CFEStatAbrin::InputProcess>,
    state<State::PROCESSING, &CFEStatAbrin::WaitForStats>,
        on<Event::CMD,                State::PROCESSING,            &CFEStatAbrin::EventCmd>,
        on<Event::STAT_COLLECTED_AE,  State::PROCESSING,            &CFEStatAbrin::AEStatsProcess>,
        on<Event::STAT_COLLECTED_AWB, State::PROCESSING,            &CFEStatAbrin::AWBStatsProcess>,
        on<Event::STAT_COLLECTED_AF,  State::PROCESSING,            &CFEStatAbrin::AFStatsProcess>,
        on<Event::STAT_COLLECTED_LTM, State::PROCESSING,            &CFEStatAbrin::LTMStatsProcess>,
        on<Event::STAT_COLLECTED_HR,  State::PROCESSING,            &CFEStatAbrin::HDRStatsProcess>,
        on<Event::STAT_COLLECTED,     State::PROCESSING,            &CFEStatAbrin::EventAllStatCollected>,
        on<Event::BUFFER,             State::PROCESSING,            &CFEStatAbrin::EventInputQueue>,
        on<Event::PROCESS_NEXT,       State::PROCESSING_NEXT_READY, &CFEStatAbrin::InputProcessNext>,
        on<Event::STAT_COMPLETED,     State::READY,                 &CFEStatAbrin::ProcessCompleted>,
        on<Event::STOP,               State::STOPPING,              &CFEStatAbrin::EventStopping>,
    state<State::PROCESSING_NEXT_READY, &CFEStatAbrin::WaitForStats>,
        on<Event::CMD,                State::PROCESSING_NEXT_READY, &CFEStatAbrin::EventCmd>,
        on<Event::STAT_COLLECTED_AE,  State::PROCESSING_NEXT_READY, &CFEStatAbrin::AEStatsProcess>,
        on<Event::STAT_COLLECTED_AWB, State::PROCESSING_NEXT_READY, &CFEStatAbrin::AWBStatsProcess>,
        on<Event::STAT_COLLECTED_AF,  State::PROCESSING_NEXT_READY, &CFEStatAbrin::AFStatsProcess>,
        on<Event::STAT_COLLECTED_LTM, State::PROCESSING_NEXT_READY, &CFEStatAbrin::LTMStatsProcess>,
        on<Event::STAT_COLLECTED_HR,  State::PROCESSING_NEXT_READY, &CFEStatAbrin::HDRStatsProcess>,
        on<Event::STAT_COLLECTED,     State::PROCESSING_NEXT_READY, &CFEStatAbrin::EventAllStatCollected>,
        on<Event::BUFFER,             State::PROCESSING_NEXT_READY>,
        on<Event::STAT_COMPLETED,     State::PROCESSING,            &CFEStatAbrin::ProcessCompletedToNext>,
        on<Event::STOP,               State::STOPPING_WAIT_NEXT,    &CFEStatAbrin::EventStopping>,
    state<State::STOPPING, &CFEStatAbrin::WaitForStats>,
        on<Event::BUFFER,             State::STOPPING,              &CFEStatAbrin::InputQueueFlush>,
        on<Event::STAT_COLLECTED_AE,  State::STOPPING,              &CFEStatAbrin::EventCollectedStopping<AE>>,
        on<Event::STAT_COLLECTED_AWB, State::STOPPING,              &CFEStatAbrin::EventCollectedStopping<AWB>>,
        on<Event::STAT_COLLECTED_AF,  State::STOPPING,              &CFEStatAbrin::EventCollectedStopping<AF>>,
        on<Event::STAT_COLLECTED_LTM, State::STOPPING,              &CFEStatAbrin::EventCollectedStopping<LTM>>,
        on<Event::STAT_COLLECTED_HR,  State::STOPPING,              &CFEStatAbrin::EventCollectedStopping<HR>>,
        on<Event::STAT_COLLECTED,     State::STOPPING,              &CFEStatAbrin::EventAllStatCollected>,
        on<Event::STAT_COMPLETED,     State::STOPPED,               &CFEStatAbrin::EventStop>,
    state<State::STOPPING_WAIT_NEXT, &CFEStatAbrin::WaitForStats>,
        on<Event::BUFFER,             State::STOPPING_WAIT_NEXT,    &CFEStatAbrin::InputQueueFlush>,
        on<Event::STAT_COLLECTED_AE,  State::STOPPING_WAIT_NEXT,    &CFEStatAbrin::EventCollectedStopping<AE>>,
        on<Event::STAT_COLLECTED_AWB, State::STOPPING_WAIT_NEXT,    &CFEStatAbrin::EventCollectedStopping<AWB>>,
        on<Event::STAT_COLLECTED_AF,  State::STOPPING_WAIT_NEXT,    &CFEStatAbrin::EventCollectedStopping<AF>>,
        on<Event::STAT_COLLECTED_LTM, State::STOPPING_WAIT_NEXT,    &CFEStatAbrin::EventCollectedStopping<LTM>>,
        on<Event::STAT_COLLECTED_HR,  State::STOPPING_WAIT_NEXT,    &CFEStatAbrin::EventCollectedStopping<HR>>,
        on<Event::STAT_COLLECTED,     State::STOPPING_WAIT_NEXT,    &CFEStatAbrin::EventAllStatCollected>,
        on<Event::STAT_COMPLETED,     State::STOPPING,              &CFEStatAbrin::ProcessCompletedToNext>,
    sCFSMElem::End(),
};
// clang-format on

void CFEStatAbrin::EventReset() {
    // Without a header StatInterruptSelect disarms the completion masks and returns 0, so expected
    // and collected agree and nothing is left to wait for.
    expected = collected = StatInterruptSelect(nullptr);
    pipe_->Reset();
}

void CFEStatAbrin::EventStart() {
    // Zero marks the first frame of a stream until FrameBegin counts it. InputProcessCommon uses
    // that to warn once about missing shading and to have the focus pixel stage set up afresh.
    frameCounter_ = 0;
    InterruptsUnmask();
}

void CFEStatAbrin::Ready() {
    // Frames that came while another was at work are still in the queue, but their BUFFER events
    // are spent. Without this post they would lie there until another buffer arrived.
    if (inputsWaiting_ != 0) hFSM.Post(Event::BUFFER);
}

void CFEStatAbrin::WaitForStats() {
    // Having the statistics is not enough: the passes must have run out too, and a frame can start
    // with two of them. A frame that got no record starts with 0 passes and nothing expected, so
    // it completes at once; that is how a dropped input leaves PROCESSING.
    if (collected == expected && frameDescCurr.passes <= 0) hFSM.Post(Event::STAT_COMPLETED);
}

void CFEStatAbrin::EventInputQueue() {
    // With a single bank the frame stays queued until Ready finds it. Otherwise PROCESS_NEXT lets
    // InputProcessNext set up the other bank while the current frame is still being measured.
    if (bankOpMode_ != BANK_OP_MODE_SINGLE) hFSM.Post(Event::PROCESS_NEXT);
}

// --- stopping ------------------------------------------------------------------------------------

void CFEStatAbrin::EventStopping() {
    constexpr u32 limit = 250; // milliseconds
    // The frames at work may never complete if their source has gone quiet, so the wait has a
    // limit. HardwareTimedOut is the way out when it is reached.
    pellum::port::start_timer(pHWTimeoutTimer, limit, 0, signals_[semaHWTimeout]);
    // The stop is not answered yet: EventStop does that with CmdAcknowledge, once the state
    // machine has reached STOPPED.
    CmdDeferringRequest();
}

void CFEStatAbrin::EventStop() {
    // The timer stops before its signal is cleared. The other way round it could expire in between
    // and leave a stale signal behind.
    pellum::port::stop_timer(pHWTimeoutTimer);
    pellum::port::clear(signals_[semaHWTimeout]);
    // The last frame is finished first, while its interrupts and settings still stand. The
    // acknowledgement comes last, so that the sender hears of a filter that has really shut down.
    ProcessCompleted();
    EventStopInReady();
    CmdAcknowledge();
}

// Serves a stop in READY, where no frame is at work, and is also the tail of EventStop.
void CFEStatAbrin::EventStopInReady() {
    InterruptsMask();
    if (streamingMode_ == STREAMING_MODE_DMA)
        CConfigDrv::Instance(nullptr)->DataDestinationConfig(MemorySource(), DATA_DST_NONE,
                                                             REGISTER_BANK_0);
    // Pending commands run before the decimation is reset. In the opposite order a setting made by
    // one of them would survive into the next stream.
    CommandProcess();                // their senders have been told that they are done
    pipe_->ResetDecimationSetting(); // what they have set for this stream ends with it
    FlushCommandQueues();
}

void CFEStatAbrin::HardwareTimedOut() {
    ColorHistCaptureEnd(nullptr);
    // The state is read anew at each call, because the posts below change it.
    const auto stopping = [this] { return hFSM.In(State::STOPPING, State::STOPPING_WAIT_NEXT); };
    // The signal may be handled after the stop has ended normally; then there is nothing to force.
    if (!stopping()) return;
    PELLUM_ERROR(debugLevel_, "%s: FEStat HW timeout, forcing stop %d fc %d", NameGet(),
                 static_cast<int>(hFSM.Get()), frameCounter_);
    hDrv->RegDump();
    // From STOPPING_WAIT_NEXT this takes two rounds: the first gives up the current frame and
    // begins the next one, the second gives up that one and ends in STOPPED through EventStop.
    while (stopping())
        hFSM.Post(Event::STAT_COMPLETED);
    // HW_RESET has a row in STOPPED but none in DEFAULT, so it has to go before RESET, which moves
    // the filter to DEFAULT.
    hFSM.Post(Event::HW_RESET);
    hFSM.Post(Event::RESET);
}
