// The state machine of the two stream slots. An action works on the controller's current channel;
// its partner is the channel in the other slot.

#include "camera/bases/CICBase.h"
#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/filters/FESTAT/CFEStatFiske.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/objects/machine_rows.h"

using camera::must, camera::slot_of;

namespace dsc {

enum State : int {
    IDLE,
    RUN_CH0,
    RUN_CH1,
    RUN_CH0_DMA,
    RUN_CH1_DMA,
    STANDBYCH0,
    STANDBYCH1,
    STANDBYCH0_RUNCH1,
    STANDBYCH1_RUNCH0,
    STANDBY_DUAL,
    RUN_DUAL,
    RAW_CH0,
    RAW_CH1,
    RAWCH0_CH1,
    RAWCH1_CH0,
    RAWCH0_STANDBYCH1,
    RAWCH1_STANDBYCH0,
    RAW_DUAL
};
enum Event : int {
    START_CH0,
    STOP_CH0,
    STANDBY_CH0,
    START_CH1,
    STOP_CH1,
    STANDBY_CH1,
    START_RAW_CH0,
    STOP_RAW_CH0,
    START_RAW_CH1,
    STOP_RAW_CH1,
    START_CH0_DMA,
    START_CH1_DMA,
    CONTEXT_SWITCH_CH0,
    CONTEXT_SWITCH_CH1
};

/// By CDSControllerCresk::Change, then by slot.
constexpr Event events[][2] = {{START_CH0, START_CH1},         {START_CH0_DMA, START_CH1_DMA},
                               {STOP_CH0, STOP_CH1},           {STANDBY_CH0, STANDBY_CH1},
                               {START_RAW_CH0, START_RAW_CH1}, {STOP_RAW_CH0, STOP_RAW_CH1}};

} // namespace dsc

struct DscActions {
    explicit DscActions(CDSControllerCresk& controller)
        : it(controller), own(it.channelInfo[it.currentCh]),
          partner(it.channelInfo[it.dscCh_[1 - slot_of(own.id)]]) {}

    /// Fails while the filter's queue is full: the host can fill it when no frames come.
    void CaptureModeSet(const sDSCChannelInfo& chDescr, eStreamingMode mode) {
        rc |= chDescr.hIC->StreamingModeSet(chDescr.id, mode, true);
    }
    /// Two streams can't both run on the fly.
    void PartnerThroughMemory() {
        PELLUM_CHECK_TEXT(ASSERT, "chDescr->standby == false", !partner.standby);
        if (partner.streamingMode != camera::memory_to_memory)
            CaptureModeSet(partner, partner.captureMode = STREAMING_MODE_DMA);
    }

    /// Also of one whose start has failed half-way.
    void StreamEnd() {
        must(it.hFlow->ChannelStop(own.id));
        static_cast<sDSCChannelSent&>(own) = {};
        if (own.rawReprocessEnable == camera::FrameSource::replay)
            own.rawReprocessEnable = camera::FrameSource::sensor;
    }

    /// What the host has set for the stream is for the next try.
    void StartUndo() {
        const bool bandsChosen = own.bandsChosen;
        own.standby = false;
        StreamEnd();
        own.bandsChosen = bandsChosen;
        it.hFlow->ImageCaptureLocalRawOutDisable(own.id);
    }

    /// What waits for a partner or for the host's buffers would come when the camera wakes.
    void WaitingEnd() {
        it.hTimeMachine->FlushMasterSlaveSyncFrames(own.id);
        must(it.hVideoFlow[0]->Rest(true, own.id));
    }

    /// Out of standby the capture goes on as it was started.
    void Start(eStreamingMode mode) {
        if (own.standby) {
            it.hTimeMachine->Awake(own.id);
            must(it.hVideoFlow[0]->Rest(false, own.id));
            const bool changed = std::exchange(own.bStatAreasWait, false);
            own.bStatWindowsSet && !changed ? it.StatisticsApply(own) : it.StatisticsRestore(own);
            if (changed) must(it.StatisticsZoom(own));
            if (mode == STREAMING_MODE_DMA && own.captureMode == STREAMING_MODE_DMA_OTF)
                own.captureMode = mode;
            CaptureModeSet(own, own.captureMode);
            own.standby = rc != 0;
            if (own.standby) WaitingEnd();
            return;
        }
        const camera::SettingsWatch settings;
        must(it.ChannelConfigurationApply(own));
        rc |= it.hFlow->ChannelStart(own.id, mode);
        if (rc == 0 && settings.HasLost()) {
            StreamEnd();
            rc = -1;
        }
        own.captureMode = own.streamingMode == camera::memory_to_memory ? STREAMING_MODE_SIF_DMA
                          : mode == STREAMING_MODE_OTF                  ? STREAMING_MODE_DMA_OTF
                                                                        : mode;
    }
    void StartEvent() { Start(STREAMING_MODE_OTF); }
    void StartEventDMA() { Start(STREAMING_MODE_DMA); }
    void StartEventInRaw() { Start(STREAMING_MODE_DMA); }
    void StartEventDual() {
        PartnerThroughMemory();
        Start(STREAMING_MODE_DMA);
    }

    void RawStartEvent() {
        must(it.RawReprocessConfigurationApply(own));
        rc |= it.hFlow->ChannelStart(own.id, STREAMING_MODE_REPROCESS);
    }
    void RawStartBesideRun() {
        PartnerThroughMemory();
        RawStartEvent();
    }
    void RawStartBesideStandby() {
        must(it.RawReprocessConfigurationApply(own));
        CaptureModeSet(own, STREAMING_MODE_REPROCESS);
    }
    void Standby2RawEvent() { own.standby = false; }
    void Standby2RawBesideRun() {
        PartnerThroughMemory();
        own.standby = false;
    }

    void StopEvent() {
        PELLUM_TRACE(it.DbgLevelGet(), " ch=%ld", static_cast<long>(own.id));
        own.standby = own.bStandbyRequested;
        if (own.standby) WaitingEnd();
        if (!own.standby) StreamEnd(); // or the capture rests already
        must(it.TemporalFilterStop(own.id, own.sensorRect.width, own.sensorRect.height));
        // Resting filters may still hold a frame.
        if (!own.standby) it.hFlow->ImageCaptureLocalRawOutDisable(own.id);
    }
    void StopEventDual() {
        StopEvent();
        PELLUM_CHECK_TEXT(ASSERT, "chDescr->standby == false", !partner.standby);
        if (partner.streamingMode != camera::on_the_fly) return;
        CaptureModeSet(partner, STREAMING_MODE_STANDBY);
        CaptureModeSet(partner, partner.captureMode = STREAMING_MODE_DMA_OTF);
    }

    void ContextSwitchEvent() { must(own.hIC->ISPConfigured(own.id, true)); }
    /// The capture waits for an answer in any case.
    static void ContextSwitchRejected(void* controller, int result) {
        const sDSCChannelInfo& chDescr =
            DscActions(*static_cast<CDSControllerCresk*>(controller)).own;
        if (result != CFSM_DONE) must(chDescr.hIC->ISPConfigured(chDescr.id, false));
    }

    CDSControllerCresk& it;
    sDSCChannelInfo& own;
    sDSCChannelInfo& partner;
    int rc = 0;
};

template <void (DscActions::*action)()>
static int run(CDSControllerCresk& controller) {
    DscActions actions(controller);
    (actions.*action)();
    return actions.rc;
}

using enum dsc::State;
using enum dsc::Event;
using fsm::on, fsm::state;

// clang-format off
constinit const sCFSMElem CDSControllerCresk::fsmDSC[] = {
    sCFSMElem::Header("DSC"),
    state<IDLE>,
        on<START_CH0,          RUN_CH0,           run<&DscActions::StartEvent>>,
        on<START_CH1,          RUN_CH1,           run<&DscActions::StartEvent>>,
        on<START_CH0_DMA,      RUN_CH0_DMA,       run<&DscActions::StartEventDMA>>,
        on<START_CH1_DMA,      RUN_CH1_DMA,       run<&DscActions::StartEventDMA>>,
        on<START_RAW_CH0,      RAW_CH0,           run<&DscActions::RawStartEvent>>,
        on<START_RAW_CH1,      RAW_CH1,           run<&DscActions::RawStartEvent>>,
    state<RAW_CH0>,
        on<STOP_CH0,           IDLE,              run<&DscActions::StopEvent>>,
        on<STOP_RAW_CH0,       IDLE,              run<&DscActions::StopEvent>>,
        on<START_CH1,          RAWCH0_CH1,        run<&DscActions::StartEventInRaw>>,
        on<START_RAW_CH1,      RAW_DUAL,          run<&DscActions::RawStartEvent>>,
    state<RAW_CH1>,
        on<STOP_CH1,           IDLE,              run<&DscActions::StopEvent>>,
        on<STOP_RAW_CH1,       IDLE,              run<&DscActions::StopEvent>>,
        on<START_CH0,          RAWCH1_CH0,        run<&DscActions::StartEventInRaw>>,
        on<START_RAW_CH0,      RAW_DUAL,          run<&DscActions::RawStartEvent>>,
    state<RUN_CH0>,
        on<STOP_CH0,           IDLE,              run<&DscActions::StopEvent>>,
        on<STANDBY_CH0,        STANDBYCH0,        run<&DscActions::StopEvent>>,
        on<START_CH1,          RUN_DUAL,          run<&DscActions::StartEventDual>>,
        on<START_CH1_DMA,      RUN_DUAL,          run<&DscActions::StartEventDual>>,
        on<CONTEXT_SWITCH_CH0, RUN_CH0,           run<&DscActions::ContextSwitchEvent>>,
        on<START_RAW_CH1,      RAWCH1_CH0,        run<&DscActions::RawStartBesideRun>>,
    state<RUN_CH1>,
        on<STOP_CH1,           IDLE,              run<&DscActions::StopEvent>>,
        on<STANDBY_CH1,        STANDBYCH1,        run<&DscActions::StopEvent>>,
        on<START_CH0,          RUN_DUAL,          run<&DscActions::StartEventDual>>,
        on<START_CH0_DMA,      RUN_DUAL,          run<&DscActions::StartEventDual>>,
        on<CONTEXT_SWITCH_CH1, RUN_CH1,           run<&DscActions::ContextSwitchEvent>>,
        on<START_RAW_CH0,      RAWCH0_CH1,        run<&DscActions::RawStartBesideRun>>,
    state<RUN_CH0_DMA>,
        on<STOP_CH0,           IDLE,              run<&DscActions::StopEvent>>,
        on<STANDBY_CH0,        STANDBYCH0,        run<&DscActions::StopEvent>>,
        on<START_CH1,          RUN_DUAL,          run<&DscActions::StartEventDual>>,
        on<START_CH1_DMA,      RUN_DUAL,          run<&DscActions::StartEventDual>>,
        on<CONTEXT_SWITCH_CH0, RUN_CH0_DMA,       run<&DscActions::ContextSwitchEvent>>,
        on<START_RAW_CH1,      RAWCH1_CH0,        run<&DscActions::RawStartBesideRun>>,
    state<RUN_CH1_DMA>,
        on<STOP_CH1,           IDLE,              run<&DscActions::StopEvent>>,
        on<STANDBY_CH1,        STANDBYCH1,        run<&DscActions::StopEvent>>,
        on<START_CH0,          RUN_DUAL,          run<&DscActions::StartEventDual>>,
        on<START_CH0_DMA,      RUN_DUAL,          run<&DscActions::StartEventDual>>,
        on<CONTEXT_SWITCH_CH1, RUN_CH1_DMA,       run<&DscActions::ContextSwitchEvent>>,
        on<START_RAW_CH0,      RAWCH0_CH1,        run<&DscActions::RawStartBesideRun>>,
    state<STANDBYCH0>,
        on<STOP_CH0,           IDLE,              run<&DscActions::StopEvent>>,
        on<START_CH0,          RUN_CH0,           run<&DscActions::StartEvent>>,
        on<START_CH1,          STANDBYCH0_RUNCH1, run<&DscActions::StartEvent>>,
        on<START_RAW_CH0,      RAW_CH0,           run<&DscActions::Standby2RawEvent>>,
        on<START_RAW_CH1,      RAWCH1_STANDBYCH0, run<&DscActions::RawStartBesideStandby>>,
    state<STANDBYCH1>,
        on<STOP_CH1,           IDLE,              run<&DscActions::StopEvent>>,
        on<START_CH1,          RUN_CH1,           run<&DscActions::StartEvent>>,
        on<START_CH0,          STANDBYCH1_RUNCH0, run<&DscActions::StartEvent>>,
        on<START_RAW_CH1,      RAW_CH1,           run<&DscActions::Standby2RawEvent>>,
        on<START_RAW_CH0,      RAWCH0_STANDBYCH1, run<&DscActions::RawStartBesideStandby>>,
    state<RUN_DUAL>,
        on<STOP_CH0,           RUN_CH1,           run<&DscActions::StopEventDual>>,
        on<STOP_CH1,           RUN_CH0,           run<&DscActions::StopEventDual>>,
        on<CONTEXT_SWITCH_CH0, RUN_DUAL,          run<&DscActions::ContextSwitchEvent>>,
        on<CONTEXT_SWITCH_CH1, RUN_DUAL,          run<&DscActions::ContextSwitchEvent>>,
        on<STANDBY_CH0,        STANDBYCH0_RUNCH1, run<&DscActions::StopEventDual>>,
        on<STANDBY_CH1,        STANDBYCH1_RUNCH0, run<&DscActions::StopEventDual>>,
    state<STANDBYCH0_RUNCH1>,
        on<STOP_CH0,           RUN_CH1,           run<&DscActions::StopEvent>>,
        on<START_CH0,          RUN_DUAL,          run<&DscActions::StartEventDual>>,
        on<START_RAW_CH0,      RAWCH0_CH1,        run<&DscActions::Standby2RawBesideRun>>,
        on<STANDBY_CH1,        STANDBY_DUAL,      run<&DscActions::StopEvent>>,
        on<STOP_CH1,           STANDBYCH0,        run<&DscActions::StopEvent>>,
    state<STANDBYCH1_RUNCH0>,
        on<STOP_CH1,           RUN_CH0,           run<&DscActions::StopEvent>>,
        on<START_CH1,          RUN_DUAL,          run<&DscActions::StartEventDual>>,
        on<START_RAW_CH1,      RAWCH1_CH0,        run<&DscActions::Standby2RawBesideRun>>,
        on<STANDBY_CH0,        STANDBY_DUAL,      run<&DscActions::StopEvent>>,
        on<STOP_CH0,           STANDBYCH1,        run<&DscActions::StopEvent>>,
    state<STANDBY_DUAL>,
        on<STOP_CH0,           STANDBYCH1,        run<&DscActions::StopEvent>>,
        on<STOP_CH1,           STANDBYCH0,        run<&DscActions::StopEvent>>,
        on<START_CH0,          STANDBYCH1_RUNCH0, run<&DscActions::StartEvent>>,
        on<START_CH1,          STANDBYCH0_RUNCH1, run<&DscActions::StartEvent>>,
        on<START_RAW_CH0,      RAWCH0_STANDBYCH1, run<&DscActions::Standby2RawEvent>>,
        on<START_RAW_CH1,      RAWCH1_STANDBYCH0, run<&DscActions::Standby2RawEvent>>,
    state<RAWCH0_CH1>,
        on<STOP_CH0,           RUN_CH1,           run<&DscActions::StopEventDual>>,
        on<STOP_RAW_CH0,       RUN_CH1,           run<&DscActions::StopEventDual>>,
        on<STOP_CH1,           RAW_CH0,           run<&DscActions::StopEvent>>,
        on<STANDBY_CH1,        RAWCH0_STANDBYCH1, run<&DscActions::StopEvent>>,
    state<RAWCH1_CH0>,
        on<STOP_CH1,           RUN_CH0,           run<&DscActions::StopEventDual>>,
        on<STOP_RAW_CH1,       RUN_CH0,           run<&DscActions::StopEventDual>>,
        on<STOP_CH0,           RAW_CH1,           run<&DscActions::StopEvent>>,
        on<STANDBY_CH0,        RAWCH1_STANDBYCH0, run<&DscActions::StopEvent>>,
    state<RAWCH0_STANDBYCH1>,
        on<STOP_CH0,           STANDBYCH1,        run<&DscActions::StopEvent>>,
        on<STOP_RAW_CH0,       STANDBYCH1,        run<&DscActions::StopEvent>>,
        on<START_CH1,          RAWCH0_CH1,        run<&DscActions::StartEventInRaw>>,
        on<STOP_CH1,           RAW_CH0,           run<&DscActions::StopEvent>>,
        on<START_RAW_CH1,      RAW_DUAL,          run<&DscActions::RawStartEvent>>,
    state<RAWCH1_STANDBYCH0>,
        on<STOP_CH1,           STANDBYCH0,        run<&DscActions::StopEvent>>,
        on<STOP_RAW_CH1,       STANDBYCH0,        run<&DscActions::StopEvent>>,
        on<START_CH0,          RAWCH1_CH0,        run<&DscActions::StartEventInRaw>>,
        on<STOP_CH0,           RAW_CH1,           run<&DscActions::StopEvent>>,
        on<START_RAW_CH0,      RAW_DUAL,          run<&DscActions::RawStartEvent>>,
    state<RAW_DUAL>,
        on<STOP_CH0,           RAW_CH1,           run<&DscActions::StopEvent>>,
        on<STOP_RAW_CH0,       RAW_CH1,           run<&DscActions::StopEvent>>,
        on<STOP_CH1,           RAW_CH0,           run<&DscActions::StopEvent>>,
        on<STOP_RAW_CH1,       RAW_CH0,           run<&DscActions::StopEvent>>,
    sCFSMElem::End(),
};
// clang-format on

bool CDSControllerCresk::IsPosted(Change change) const {
    if (change == Change::abandon) return false;
    return !pSysConfigurator->SysConfigGet()->directMode || change == Change::start_raw ||
           change == Change::stop_raw;
}

bool CDSControllerCresk::SlotIsFree(std::size_t ch) const {
    return std::ranges::none_of(Channels(), [ch](const Channel& other) {
        return other.id != ch && slot_of(other.id) == slot_of(ch) &&
               (other.started || other.rawReprocessEnable == camera::FrameSource::reprocessing);
    });
}

bool CDSControllerCresk::DscAccepts(std::size_t ch, Change change) const {
    if (is_start(change) && !SlotIsFree(ch)) return false;
    if (!IsPosted(change)) return true;
    const int event = dsc::events[static_cast<int>(change)][slot_of(ch)];
    bool current = false;
    for (const sCFSMElem* row = fsmDSC; row->type != eCFSMElem::end; ++row) {
        if (row->type == eCFSMElem::state) current = row->id == CFSM::Get(hFSM);
        if (row->type == eCFSMElem::transition && current && row->id == event) return true;
    }
    return false;
}

void CDSControllerCresk::StartEnded(void* controller, int result) {
    static_cast<CDSControllerCresk*>(controller)->dscResult_ = result;
}

/// A camera that is sent to rest still captures a frame or two, which its engine measures. It gets
/// that back with its next start.
void CDSControllerCresk::SlotTake(std::size_t ch) {
    constexpr int tries = 50, pause = 10, measurement = 20; // milliseconds
    for (Channel& other : Channels()) {
        const bool hasEngine = other.standby && other.bStatWindowsSet;
        if (other.id == ch || slot_of(other.id) != slot_of(ch) || !hasEngine) continue;
        eStreamingMode mode = other.captureMode;
        must(other.hIC->StreamingModeGet(other.id, &mode, true));
        for (int left = tries; left > 0 && mode != STREAMING_MODE_STANDBY; --left) {
            pellum::port::sleep(pause);
            must(other.hIC->StreamingModeGet(other.id, &mode, true));
        }
        pellum::port::sleep(measurement);
        // Settings that wait for its next frame reach the engine when its filter stops. That has to
        // be now, before the engine works for the next camera.
        CFEStatFiske& filter = *hFlow->FEStatGet(other.id);
        must(filter.Stop());
        must(filter.Start());
        other.bStatWindowsSet = false;
    }
}

int CDSControllerCresk::DscRun(std::size_t ch, Change change) {
    const bool starts = is_start(change);
    currentCh = ch;
    if (starts) dscCh_[slot_of(ch)] = ch;
    if (IsPosted(change)) {
        dscResult_ = CFSM_DONE;
        const int rc = CFSM::PostCallback(hFSM, dsc::events[static_cast<int>(change)][slot_of(ch)],
                                          starts ? StartEnded : nullptr);
        return rc != 0 ? rc : dscResult_;
    }
    if (change == Change::abandon) return run<&DscActions::StartUndo>(*this);
    return starts ? run<&DscActions::StartEventDMA>(*this) : run<&DscActions::StopEvent>(*this);
}

int CDSControllerCresk::ContextSwitchNotificaiton(std::size_t ch,
                                                  const sContextSwitchParams* params) {
    channelInfoCresk[ch].contextSwitch = *params;
    currentCh = ch;
    return CFSM::PostCallback(hFSM, slot_of(ch) == 0 ? CONTEXT_SWITCH_CH0 : CONTEXT_SWITCH_CH1,
                              DscActions::ContextSwitchRejected);
}
