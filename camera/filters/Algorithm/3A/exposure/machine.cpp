// A channel's life, and its states. Every frame becomes one event.

#include "camera/common/rpc/CRPCClient.h"
#include "camera/filters/Algorithm/3A/exposure/AEChannel.h"
#include "camera/records/channels.h"
#include "camera/records/exposure/tele_light.h"
#include "pellum/objects/machine_rows.h"

using fsm::on, fsm::state;

constinit const sCFSMElem AEChannel::m_staAEFSMDefinition[] = {
    sCFSMElem::Header("AEVEMRA"),

    state<STATE_AE_IDLE>,
    on<EV_AE_START, STATE_AE_NORMAL>,
    on<EV_AE_STOP, STATE_AE_IDLE>,

    state<STATE_AE_NORMAL>,
    on<EV_AE_FLASHOFF, STATE_AE_NORMAL, &AEChannel::FSMProcess>,
    on<EV_AE_PREFLASH1, STATE_AE_PREFLASH1, &AEChannel::FSMInitForPreflash1>,
    on<EV_AE_BRACKETING_START, STATE_AE_BRACKETING, &AEChannel::FSMBracketingInit>,
    on<EV_FORCE_TO_STABLE, STATE_AE_GOTO_STABLE>,
    on<EV_AE_REPEAT_SEQUENCE_START, STATE_AE_REPEAT_SEQUENCE>,
    on<EV_AE_STOP, STATE_AE_NORMAL>,

    state<STATE_AE_REPEAT_SEQUENCE>,
    on<EV_AE_FLASHOFF, STATE_AE_REPEAT_SEQUENCE, &AEChannel::FSMRepeatSequenceProcess>,
    on<EV_AE_REPEAT_SEQUENCE_STOP, STATE_AE_NORMAL>,
    on<EV_AE_STOP, STATE_AE_NORMAL>,

    state<STATE_AE_BRACKETING>,
    on<EV_AE_FLASHOFF, STATE_AE_BRACKETING, &AEChannel::FSMBracketingProcess>,
    on<EV_AE_BRACKETING_STOP, STATE_AE_BRACKETING_RESTORE>,
    on<EV_AE_STOP, STATE_AE_NORMAL>,

    state<STATE_AE_BRACKETING_RESTORE>,
    on<EV_AE_FLASHOFF, STATE_AE_BRACKETING_OFF, &AEChannel::FSMSkipFrame>,
    on<EV_AE_STOP, STATE_AE_NORMAL>,

    state<STATE_AE_BRACKETING_OFF>,
    on<EV_AE_FLASHOFF, STATE_AE_NORMAL, &AEChannel::FSMSkipFrame>,
    on<EV_AE_STOP, STATE_AE_NORMAL>,

    state<STATE_AE_GOTO_STABLE>,
    on<EV_AE_FLASHOFF, STATE_AE_GOTO_STABLE, &AEChannel::FSMForceToStable>,
    on<EV_FORCE_TO_STABLE_DONE, STATE_AE_NORMAL>,
    on<EV_AE_STOP, STATE_AE_NORMAL>,

    state<STATE_AE_PREFLASH1, &AEChannel::FSMCheckAEDone>,
    on<EV_AE_PREFLASH1, STATE_AE_PREFLASH1, &AEChannel::FSMProcessPreflash>,
    on<EV_AE_SUSPEND1, STATE_AE_SUSPEND1>,
    on<EV_AE_MAINFLASH, STATE_AE_MAINFLASH, &AEChannel::FSMCalcParamsMainFlash>,
    on<EV_AE_FLASHOFF, STATE_AE_NORMAL, &AEChannel::FSMFlashRestore>,
    on<EV_AE_STOP, STATE_AE_NORMAL>,

    state<STATE_AE_SUSPEND1>,
    on<EV_AE_PREFLASH1, STATE_AE_SUSPEND1, &AEChannel::FSMSkipFrame>,
    on<EV_AE_SUSPEND1, STATE_AE_SUSPEND1, &AEChannel::FSMSkipFrame>,
    on<EV_AE_PREFLASH2, STATE_AE_PREFLASH2, &AEChannel::FSMInitForPreflash2>,
    on<EV_AE_MAINFLASH, STATE_AE_MAINFLASH, &AEChannel::FSMCalcParamsMainFlash>,
    on<EV_AE_FLASHOFF, STATE_AE_NORMAL, &AEChannel::FSMFlashRestore>,
    on<EV_AE_STOP, STATE_AE_NORMAL>,

    state<STATE_AE_PREFLASH2, &AEChannel::FSMCheckAEDone>,
    on<EV_AE_PREFLASH2, STATE_AE_PREFLASH2, &AEChannel::FSMProcessPreflash>,
    on<EV_AE_SUSPEND2, STATE_AE_SUSPEND2>,
    on<EV_AE_MAINFLASH, STATE_AE_MAINFLASH, &AEChannel::FSMCalcParamsMainFlash>,
    on<EV_AE_FLASHOFF, STATE_AE_NORMAL, &AEChannel::FSMFlashRestore>,
    on<EV_AE_STOP, STATE_AE_NORMAL>,

    state<STATE_AE_SUSPEND2>,
    on<EV_AE_PREFLASH2, STATE_AE_SUSPEND2, &AEChannel::FSMSkipFrame>,
    on<EV_AE_SUSPEND2, STATE_AE_SUSPEND2, &AEChannel::FSMSkipFrame>,
    on<EV_AE_MAINFLASH, STATE_AE_MAINFLASH, &AEChannel::FSMCalcParamsMainFlash>,
    on<EV_AE_FLASHOFF, STATE_AE_NORMAL, &AEChannel::FSMFlashRestore>,
    on<EV_AE_STOP, STATE_AE_NORMAL>,

    state<STATE_AE_MAINFLASH>,
    on<EV_AE_MAINFLASH, STATE_AE_MAINFLASH, &AEChannel::FSMSkipFrameUnderMainFlash>,
    on<EV_AE_FLASHOFF, STATE_AE_NORMAL, &AEChannel::FSMFlashRestore>,
    on<EV_AE_STOP, STATE_AE_NORMAL>,

    sCFSMElem::End(),
};

AEChannel::AEChannel(CAEVemra& filter, std::size_t channel, CAEAFE* core)
    : Part(filter), owner(filter), ch(channel), pCAE(core), mains(filter, channel) {
    PELLUM_CHECK_TEXT(ASSERT, "pcaeRec->pCAE != 0", core != nullptr);
    char name[CObject::nameSize];
    hFSM = CFSM::Instance()->Create(m_staAEFSMDefinition, filter.NameAppend(name, "FSM", int(ch)),
                                    this, STATE_AE_IDLE, 10, 10, 10);
    PELLUM_CHECK_TEXT(ASSERT, "pcaeRec->hFSM != 0", hFSM != nullptr);
    // The lenses of these cameras pass less light than the wide one's.
    chConfig.sensitivity = restingSensitivity = ch == TELE_CAM_CH ? tele_sensitivity
                                                : ch == 4         ? 2.611f
                                                                  : 1;
}

AEChannel::~AEChannel() { CFSM::Instance()->Delete(hFSM); }

void AEChannel::Info(PellumPrinter print) const {
    const LastFrame last = lastFrame.value_or(LastFrame{});
    print("  lastRequest: %#x, Update # sent out: %d\n", lastRequest, updatesSent);
    print("  incoming counter: %d, status %#x, request %#x\n", last.counter, last.status,
          last.request);
    print("  pcaeDesc->framesSkipped %d \n", framesSkipped);
    print("  AE driver = %p [%s]\n", static_cast<const void*>(pCAE.get()), pCAE->NameGet());
    print("  FlickerDetection driver = %p [%s]\n", static_cast<const void*>(&mains.pAntiFlickering),
          mains.pAntiFlickering.NameGet());
    CFSM::Log(hFSM, print);
}

void AEChannel::Post(eAEEvent event) const {
    const int rc = CFSM::PostCallback(hFSM, event, nullptr);
    PELLUM_CHECK(ASSERT, rc == 0);
}

void AEChannel::Trace(u32 code) {
    if (CRPCClient::instance != nullptr) CRPCClient::instance->TracePost2Host(3, 4, code, 0, 0, 0);
}

void AEChannel::Start() {
    if (!stopped) return;
    stopped = false;
    bFirstFrame = true;
    framesReceived = framesSkipped = flashDue = lastRequest = 0;
    biasTransition = 0xDEADBEEF;
    lastFrame.reset();
    manualRequest.reset();
    if (lock) lock->asShown = false, lock->lastShown = {~0u}; // its frames may have other lengths
    // The sensor has to get the held exposure, unless the host has set another one since.
    if (std::exchange(setByHand, false))
        biasPending = false;
    else
        HeldRestore();
    owner.newestSyncTag_.reset();
    mains.Restart();
    CounterReset();
    if (State() == STATE_AE_IDLE) Post(EV_AE_START);
}

void AEChannel::ChannelCleanUp() {
    if (State() == STATE_AE_BRACKETING) DropTell();
    if (!stopped) biasTransition = 0xDEADBEEF; // one that is set at rest is for the next stream
    stopped = masterCam = true;
    owner.AutoResume(1u << ch, false);
    owner.EndWait(*this, false);
    owner.newestSyncTag_.reset();
    if (lock && manualRequest) { // for the next stream; in this one it would have ended a bias
        lock->byHand = manualRequest;
        biasPending = false;
    }
    manualRequest.reset();
    lockPending = restorePending = restoreQueued = bracketingActive = false;
    if (Flashes()) pCAE->RestoreAEParams(pCAE->AmbientParams()); // a lock may follow
    pCAE->Reset();
    BiasRestore();
    Post(EV_AE_STOP);
}

void AEChannel::GiveUp() {
    AE_ERROR("%s: ch %zu, no frame has run for the command that waits", NameGet(), ch);
    lockPending = false;
    if (State() == STATE_AE_GOTO_STABLE) {
        flashDue = 0; // its host is told that it doesn't come
        SettlingEnd();
    }
    owner.EndWait(*this, false);
}

int AEChannel::FSMProcess() {
    flashDue = std::max<u32>(flashDue - (flashDue != 0), FlashBeginsAnew());
    Process(Purpose::regular);
    PostResult();
    return 0;
}

int AEChannel::FSMSkipFrame() {
    Process(Purpose::skip);
    PostResult();
    return 0;
}

int AEChannel::FSMRepeatSequenceProcess() {
    EstimateSceneBrightness();
    ProcessRepeatSequence();
    return 0;
}
