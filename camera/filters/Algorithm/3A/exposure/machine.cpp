// A channel's life, and its states. Every frame becomes one event.

#include "camera/bases/machine_rows.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/filters/Algorithm/3A/exposure/AEChannel.h"

#define DO(action) camera::member_action<&AEChannel::action>
#define ON_STOP FSM_ON(EV_AE_STOP, STATE_AE_NORMAL, nullptr)
#define ON_FLASH_OFF FSM_ON(EV_AE_FLASHOFF, STATE_AE_NORMAL, DO(FSMFlashRestore))
#define ON_MAIN_FLASH FSM_ON(EV_AE_MAINFLASH, STATE_AE_MAINFLASH, DO(FSMCalcParamsMainFlash))

constinit const sCFSMElem AEChannel::m_staAEFSMDefinition[] = {
    sCFSMElem::Header("AEVEMRA"),

    FSM_STATE(STATE_AE_IDLE),
    FSM_ON(EV_AE_START, STATE_AE_NORMAL, nullptr),
    FSM_ON(EV_AE_STOP, STATE_AE_IDLE, nullptr),

    FSM_STATE(STATE_AE_NORMAL),
    FSM_ON(EV_AE_FLASHOFF, STATE_AE_NORMAL, DO(FSMProcess)),
    FSM_ON(EV_AE_PREFLASH1, STATE_AE_PREFLASH1, DO(FSMInitForPreflash1)),
    FSM_ON(EV_AE_BRACKETING_START, STATE_AE_BRACKETING, DO(FSMBracketingInit)),
    FSM_ON(EV_FORCE_TO_STABLE, STATE_AE_GOTO_STABLE, nullptr),
    FSM_ON(EV_AE_REPEAT_SEQUENCE_START, STATE_AE_REPEAT_SEQUENCE, nullptr),
    ON_STOP,

    FSM_STATE(STATE_AE_REPEAT_SEQUENCE),
    FSM_ON(EV_AE_FLASHOFF, STATE_AE_REPEAT_SEQUENCE, DO(FSMRepeatSequenceProcess)),
    FSM_ON(EV_AE_REPEAT_SEQUENCE_STOP, STATE_AE_NORMAL, nullptr),
    ON_STOP,

    FSM_STATE(STATE_AE_BRACKETING),
    FSM_ON(EV_AE_FLASHOFF, STATE_AE_BRACKETING, DO(FSMBracketingProcess)),
    FSM_ON(EV_AE_BRACKETING_STOP, STATE_AE_BRACKETING_RESTORE, DO(FSMBracketingRestore)),
    ON_STOP,

    FSM_STATE(STATE_AE_BRACKETING_RESTORE),
    FSM_ON(EV_AE_FLASHOFF, STATE_AE_BRACKETING_OFF, DO(FSMSkipFrame)),
    ON_STOP,

    FSM_STATE(STATE_AE_BRACKETING_OFF),
    FSM_ON(EV_AE_FLASHOFF, STATE_AE_NORMAL, DO(FSMSkipFrame)),
    ON_STOP,

    FSM_STATE(STATE_AE_GOTO_STABLE),
    FSM_ON(EV_AE_FLASHOFF, STATE_AE_GOTO_STABLE, DO(FSMForceToStable)),
    FSM_ON(EV_FORCE_TO_STABLE_DONE, STATE_AE_NORMAL, nullptr),
    ON_STOP,

    FSM_STATE_ENTERED(STATE_AE_PREFLASH1, camera::on_each_entry<&AEChannel::FSMCheckAEDone>),
    FSM_ON(EV_AE_PREFLASH1, STATE_AE_PREFLASH1, DO(FSMProcessPreflash)),
    FSM_ON(EV_AE_SUSPEND1, STATE_AE_SUSPEND1, nullptr),
    ON_MAIN_FLASH,
    ON_FLASH_OFF,
    ON_STOP,

    FSM_STATE(STATE_AE_SUSPEND1),
    FSM_ON(EV_AE_PREFLASH1, STATE_AE_SUSPEND1, DO(FSMSkipFrame)),
    FSM_ON(EV_AE_SUSPEND1, STATE_AE_SUSPEND1, DO(FSMSkipFrame)),
    FSM_ON(EV_AE_PREFLASH2, STATE_AE_PREFLASH2, DO(FSMInitForPreflash2)),
    ON_MAIN_FLASH,
    ON_FLASH_OFF,
    ON_STOP,

    FSM_STATE_ENTERED(STATE_AE_PREFLASH2, camera::on_each_entry<&AEChannel::FSMCheckAEDone>),
    FSM_ON(EV_AE_PREFLASH2, STATE_AE_PREFLASH2, DO(FSMProcessPreflash)),
    FSM_ON(EV_AE_SUSPEND2, STATE_AE_SUSPEND2, nullptr),
    ON_MAIN_FLASH,
    ON_FLASH_OFF,
    ON_STOP,

    FSM_STATE(STATE_AE_SUSPEND2),
    FSM_ON(EV_AE_PREFLASH2, STATE_AE_SUSPEND2, DO(FSMSkipFrame)),
    FSM_ON(EV_AE_SUSPEND2, STATE_AE_SUSPEND2, DO(FSMSkipFrame)),
    ON_MAIN_FLASH,
    ON_FLASH_OFF,
    ON_STOP,

    FSM_STATE(STATE_AE_MAINFLASH),
    FSM_ON(EV_AE_MAINFLASH, STATE_AE_MAINFLASH, DO(FSMSkipFrameUnderMainFlash)),
    ON_FLASH_OFF,
    ON_STOP,

    sCFSMElem::End(),
};

#undef DO
#undef ON_STOP
#undef ON_FLASH_OFF
#undef ON_MAIN_FLASH

AEChannel::AEChannel(CAEVemra& filter, std::size_t channel, CAEAFE* core)
    : Part(filter), owner(filter), ch(channel), pCAE(core), mains(filter, channel) {
    PELLUM_CHECK_TEXT(ASSERT, "pcaeRec->pCAE != 0", core != nullptr);
    char name[CObject::nameSize];
    hFSM = CFSM::Instance()->Create(m_staAEFSMDefinition, filter.NameAppend(name, "FSM", int(ch)),
                                    this, STATE_AE_IDLE, 10, 10, 10);
    PELLUM_CHECK_TEXT(ASSERT, "pcaeRec->hFSM != 0", hFSM != nullptr);
    // The lenses of these cameras pass less light than the wide one's.
    chConfig.sensitivity = restingSensitivity = ch == 1 ? 1.7535f : ch == 4 ? 2.611f : 1;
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
    // The sensor has to get the held exposure, unless the host has set another one since.
    biasPending = suspended && !setByHand;
    if (std::exchange(setByHand, false)) heldEIT = pCAE->CurrentEIT();
    bFirstFrame = true;
    framesReceived = framesSkipped = flashDue = lastRequest = 0;
    biasTransition = 0xDEADBEEF;
    lastFrame.reset();
    manualRequest.reset();
    owner.newestSyncTag_.reset();
    mains.Restart();
    CounterReset();
    if (State() == STATE_AE_IDLE) Post(EV_AE_START);
}

void AEChannel::ChannelCleanUp() {
    stopped = masterCam = true;
    owner.AutoResume(1u << ch, false);
    owner.EndWait(*this, false);
    owner.newestSyncTag_.reset();
    manualRequest.reset();
    lockPending = restorePending = restoreQueued = bracketingActive = false;
    if (State() == STATE_AE_BRACKETING) pCAE->RestoreBracketingConstraints();
    pCAE->Reset();
    if (!suspended) pCAE->SetExposureBiasInternal(pCAE->GetExposureBias(), biasTransition, false);
    Post(EV_AE_STOP);
}

void AEChannel::GiveUp() {
    AE_ERROR("%s: ch %zu, no frame has run for the command that waits", NameGet(), ch);
    lockPending = false;
    if (State() == STATE_AE_GOTO_STABLE) {
        pCAE->SetFlashRestorePending(false);
        pCAE->SetExposureBiasInternal(pCAE->GetExposureBias(), biasTransition, suspended);
        Post(EV_FORCE_TO_STABLE_DONE);
    }
    owner.EndWait(*this, false);
}

int AEChannel::FSMProcess() {
    flashDue -= flashDue != 0;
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
