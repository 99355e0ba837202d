// The steps of a face identification. The numbers in Trace() are the host's names for them.

#include "camera/filters/Algorithm/3A/exposure/AEChannelIR.h"
#include "pellum/objects/machine_rows.h"

using namespace aaa::exposure;
using enum kvz::State;
using enum kvz::Event;
using fsm::on, fsm::state, fsm::state_once;

constinit const sCFSMElem AEChannelIR::kvzFSMDefinition[] = {
    sCFSMElem::Header("KVZ"),

    state<OFF, &AEChannelIR::FSMEnterNonKVZ>,
    on<START_AUTHENTICATION, FDAE_AUTO>,
    on<START_ENROLLMENT, FDAE_ENROLLMENT>,
    on<START_ATTENTION, FDAE_ATTENTION>,

    // --- enrolment ---
    state_once<FDAE_ENROLLMENT, &AEChannelIR::FSMEnterFDAE>,
    on<PROJECTOR_ON, FDAE_PROJECTOR_ON_ENROLLMENT>,
    on<CAPTURE_BIOMETRIC_DOUBLETS, GMC_ENROLLMENT>,
    on<STOP, OFF>,

    state_once<FDAE_PROJECTOR_ON_ENROLLMENT, &AEChannelIR::FSMEnterFDAEProjectorOn>,
    on<PRJ_ON_TIMEOUT, FDAE_PROJECTOR_OFF_ENROLLMENT, &AEChannelIR::FSMFDAEProjectorOnTimeOut>,
    on<CAPTURE_BIOMETRIC_DOUBLETS, GMC_ENROLLMENT>,
    on<STOP, OFF>,

    state<FDAE_PROJECTOR_OFF_ENROLLMENT>,
    on<CAPTURE_BIOMETRIC_DOUBLETS, GMC_ENROLLMENT>,
    on<COOLDOWN_DONE, FDAE_PROJECTOR_ON_ENROLLMENT>,
    on<STOP, OFF>,

    state_once<GMC_ENROLLMENT, &AEChannelIR::FSMEnterGMCEnrollment>,
    on<GMC_CAPTURE_DONE, GMC_ENROLLMENT, &AEChannelIR::FSMGMCCaptureDone>,
    on<GMC_DONE, GMC_ENROLLMENT, &AEChannelIR::FSMGMCDone>,
    on<FDAE_COLLECTED_ALL, BIOMETRIC_DOUBLETS_ENROLLMENT>,
    on<PRJ_ON_TIMEOUT, GMC_ENROLLMENT, &AEChannelIR::FSMSimpleIRTimeOut>,
    on<COOLDOWN_DONE, GMC_ENROLLMENT, &AEChannelIR::FSMSimpleIRTimeOutDone>,
    on<FDAE_COLLECTED_ALL_SKIP, BIOMETRIC_GMC_DOUBLETS_ENROLLMENT>,
    on<STOP, OFF>,

    state_once<BIOMETRIC_DOUBLETS_ENROLLMENT, &AEChannelIR::FSMEnterBioMetricDoublet>,
    on<BIO_CAPTURE_DONE, BIOMETRIC_COOLING_ENROLLMENT, &AEChannelIR::FSMBioMetricCaptured>,
    on<PRJ_ON_TIMEOUT, BIOMETRIC_DOUBLETS_ENROLLMENT, &AEChannelIR::FSMSimpleIRTimeOut>,
    on<COOLDOWN_DONE, BIOMETRIC_DOUBLETS_ENROLLMENT, &AEChannelIR::FSMSimpleIRTimeOutDone>,
    on<STOP, OFF>,

    state_once<BIOMETRIC_GMC_DOUBLETS_ENROLLMENT, &AEChannelIR::FSMEnterBioMetricGMCDoublet>,
    on<BIO_CAPTURE_DONE, BIOMETRIC_COOLING_ENROLLMENT, &AEChannelIR::FSMBioMetricCaptured>,
    on<STOP, OFF>,

    state<BIOMETRIC_COOLING_ENROLLMENT>,
    on<COOLDOWN_DONE, FDAE_ENROLLMENT>,
    on<STOP, OFF>,

    // --- attention ---
    state_once<FDAE_ATTENTION, &AEChannelIR::FSMEnterFDAE>,
    on<PROJECTOR_ON, FDAE_PROJECTOR_ON_ATTENTION>,
    on<FACE_FOUND, FDAE_ATTENTION, &AEChannelIR::FSMSetFDFound>,
    on<STOP, OFF>,

    state_once<FDAE_PROJECTOR_ON_ATTENTION, &AEChannelIR::FSMEnterFDAEProjectorOn>,
    on<PRJ_ON_TIMEOUT, FDAE_PROJECTOR_OFF_ATTENTION, &AEChannelIR::FSMFDAEProjectorOnTimeOut>,
    on<FACE_FOUND, FDAE_PROJECTOR_ON_ATTENTION, &AEChannelIR::FSMSetFDFound>,
    on<STOP, OFF>,

    state<FDAE_PROJECTOR_OFF_ATTENTION>,
    on<COOLDOWN_DONE, FDAE_PROJECTOR_ON_ATTENTION>,
    on<FACE_FOUND, FDAE_PROJECTOR_OFF_ATTENTION, &AEChannelIR::FSMSetFDFound>,
    on<STOP, OFF>,

    // --- authentication ---
    state_once<FDAE_AUTO, &AEChannelIR::FSMEnterFDAE>,
    on<PROJECTOR_ON, FDAE_PROJECTOR_ON>,
    on<CAPTURE_BIOMETRIC_DOUBLETS, GMC>,
    on<STOP, OFF>,

    state_once<FDAE_PROJECTOR_ON, &AEChannelIR::FSMEnterFDAEProjectorOn>,
    on<PRJ_ON_LOCK_AE, FDAE_PROJECTOR_ON, &AEChannelIR::FSMFDAEProjectorOnLocked>,
    on<PRJ_ON_TIMEOUT, FDAE_PROJECTOR_OFF, &AEChannelIR::FSMFDAEProjectorOnTimeOut>,
    on<CAPTURE_BIOMETRIC_DOUBLETS, GMC>,
    on<STOP, OFF>,

    state<FDAE_PROJECTOR_OFF>,
    on<CAPTURE_BIOMETRIC_DOUBLETS, GMC>,
    on<COOLDOWN_DONE, FDAE_PROJECTOR_ON>,
    on<STOP, OFF>,

    state_once<GMC, &AEChannelIR::FSMEnterGMC>,
    on<GMC_CAPTURE_DONE, GMC, &AEChannelIR::FSMGMCCaptureDone>,
    on<GMC_DONE, GMC, &AEChannelIR::FSMGMCDone>,
    on<FDAE_COLLECTED_ALL, BIOMETRIC_DOUBLETS>,
    on<FDAE_COLLECTED_ALL_SKIP, BIOMETRIC_GMC_DOUBLETS>,
    on<STOP, OFF>,

    state_once<BIOMETRIC_DOUBLETS, &AEChannelIR::FSMEnterBioMetricDoublet>,
    on<BIO_CAPTURE_DONE, BIOMETRIC_COOLING, &AEChannelIR::FSMBioMetricCaptured>,
    on<PRJ_ON_TIMEOUT, BIOMETRIC_DOUBLETS, &AEChannelIR::FSMSimpleIRTimeOut>,
    on<COOLDOWN_DONE, BIOMETRIC_DOUBLETS, &AEChannelIR::FSMSimpleIRTimeOutDone>,
    on<STOP, OFF>,

    state_once<BIOMETRIC_GMC_DOUBLETS, &AEChannelIR::FSMEnterBioMetricGMCDoublet>,
    on<BIO_CAPTURE_DONE, BIOMETRIC_COOLING, &AEChannelIR::FSMBioMetricCaptured>,
    on<STOP, OFF>,

    state<BIOMETRIC_COOLING>,
    on<COOLDOWN_DONE, BIOMETRIC_DONE>,
    on<CAPTURE_BIOMETRIC_DOUBLETS, BIOMETRIC_RETRY_PENDING>,
    on<CAPTURE_SECRET, SECRET_PENDING>,
    on<STOP, OFF>,

    state<BIOMETRIC_RETRY_PENDING>,
    on<COOLDOWN_DONE, BIOMETRIC_DOUBLETS>,
    on<STOP, OFF>,

    state<BIOMETRIC_DONE, &AEChannelIR::FSMEnterBioMetricDone>,
    on<CAPTURE_BIOMETRIC_DOUBLETS, BIOMETRIC_DOUBLETS>,
    on<CAPTURE_SECRET, SECRET>,
    on<STOP, OFF>,

    state<SECRET, &AEChannelIR::FSMEnterSecret>,
    on<SECRET_CAPTURE_DONE, OFF, &AEChannelIR::FSMSecretCaptured>,
    on<STOP, OFF>,

    state<SECRET_PENDING>,
    on<COOLDOWN_DONE, SECRET>,
    on<STOP, OFF>,

    sCFSMElem::End(),
};

namespace {

/// The longer the projector has searched for a face, the longer it rests between its bursts.
struct CoolDownLevel {
    std::uint32_t milliseconds, timeouts;
};
constexpr CoolDownLevel cool_down_levels[] = {{100, 5}, {250, 6}, {400, 7}, {800, 7}, {800, 1}};
constexpr std::uint32_t simple_ir_cool_down_ms = cool_down_levels[2].milliseconds;
constexpr std::uint32_t biometric_cool_down_ms = 0;

constexpr std::uint32_t face_sought = 1, face_found = 2;

} // namespace

void AEChannelIR::FaceStatusSet(u32 status) {
    Infrared().SetMiscAEParams({sAEIRMiscParam::EXTRA_VALUE, status, 0});
}

int AEChannelIR::FSMEnterNonKVZ() {
    Infrared().ResetKVZAEParams();
    projectorRun = timeoutCount = timeoutLevel = 0;
    WaitingForget();
    kvzAEActive = gmcCollected = false;
    HeldRestore();
    flowType = KVZ_FLOW_NONE;
    Infrared().SetMiscAEParams({sAEIRMiscParam::FLOW_VALUES, flowType, flowArgument});
    CoreModeSet(ir_mode_unlit);
    HostsFrameSizeRestore();
    return 0;
}

// --- finding the exposure for a face -------------------------------------------------------------

int AEChannelIR::FSMEnterFDAE() {
    Trace(1);
    Infrared().ResetKVZAEParams();
    kvzAEActive = true;
    projectorRun = 0;
    FaceStatusSet(face_sought);
    CoreModeSet(ir_mode_lit);
    if (bioCapturePending) Post(CAPTURE_BIOMETRIC_DOUBLETS); // ordered in an enrolment's cool-down
    return 0;
}

int AEChannelIR::FSMEnterFDAEProjectorOn() {
    const bool tagged =
        Coaching() && timeoutCount != 0 && std::exchange(coachingFirstTimeout, false);
    CoreModeSet(tagged ? ir_mode_tagged_doublet : Coaching() ? ir_mode_doublet : ir_mode_lit);
    return 0;
}

int AEChannelIR::FSMFDAEProjectorOnTimeOut() {
    if (++timeoutCount >= cool_down_levels[timeoutLevel].timeouts) {
        timeoutCount = 0;
        timeoutLevel = std::min<u32>(timeoutLevel + 1, std::size(cool_down_levels) - 1);
    }
    CoreModeSet(operationMode == eAEMode{ir_mode_lit} ? ir_mode_lit : ir_mode_prepare);
    ProjectorStreaming(false);
    coolDownTimer.Start(cool_down_levels[timeoutLevel].milliseconds);
    return 0;
}

int AEChannelIR::FSMFDAEProjectorOnLocked() {
    CoreModeSet(ir_mode_lit_gain_only);
    return 0;
}

int AEChannelIR::FSMSetFDFound() {
    FaceStatusSet(face_found);
    return 0;
}

// --- the frame for the depth engine's calibration (GMC) ------------------------------------------

void AEChannelIR::PrepareGMC() {
    FaceStatusSet(face_found);
    Infrared().StoreKVZAEParams(kvzAEActive);
    coolDownTimer.Stop();
    ProjectorStreaming(true);
}

void AEChannelIR::CaptureForGMC() {
    AE_ERROR("%s: Match flow enter GMC without biocapture. Should not happen.\n", NameGet());
    bracketingParams = {};
    bracketingMode = bracketingParams.plan.mode = AE_BRACKET_MODE_IR_SHORT_FRAME;
    bracketingParams.plan.count = 1;
    UpdateTarsaSessionState(true);
    Trace(3);
    Post(EV_AE_BRACKETING_START);
    gmcProgress = 0;
}

int AEChannelIR::FSMEnterGMC() {
    timeoutLevel = 0;
    PrepareGMC();
    if (!bioCapturePending)
        CaptureForGMC();
    else if (gmcSkipAllowed && !std::exchange(gmcCollected, true))
        Post(FDAE_COLLECTED_ALL_SKIP);
    else
        Post(FDAE_COLLECTED_ALL);
    return 0;
}

int AEChannelIR::FSMEnterGMCEnrollment() {
    PrepareGMC();
    if (std::exchange(gmcCollected, true))
        Post(FDAE_COLLECTED_ALL);
    else if (bioCapturePending)
        Post(FDAE_COLLECTED_ALL_SKIP);
    else
        CaptureForGMC();
    return 0;
}

int AEChannelIR::GMCStepDone(u32 step, u32 traceCode) {
    Trace(traceCode);
    if ((gmcProgress |= step) == 3) Post(FDAE_COLLECTED_ALL);
    return 0;
}

int AEChannelIR::FSMSimpleIRTimeOut() {
    CoreModeSet(ir_mode_prepare);
    coolDownTimer.Start(simple_ir_cool_down_ms);
    return 0;
}

int AEChannelIR::FSMSimpleIRTimeOutDone() {
    CoreModeSet(kvzAEActive ? u32{ir_mode_lit} : u32{AE_MODE_NORMAL});
    return 0;
}

// --- the captures --------------------------------------------------------------------------------

int AEChannelIR::FSMEnterBioMetricDoublet() {
    Trace(9);
    if (!parkedPairs) FSMSimpleIRTimeOutDone();
    BracketingCaptureStart(parkedPairs);
    return 0;
}

int AEChannelIR::FSMEnterBioMetricGMCDoublet() {
    Trace(13);
    if (parkedPairs) parkedPairs->plan.mode = AE_BRACKET_MODE_IR_LED_PROBE_PAIRS;
    BracketingCaptureStart(parkedPairs);
    return 0;
}

int AEChannelIR::FSMBioMetricCaptured() {
    CoreModeSet(ir_mode_prepare);
    coolDownTimer.Start(biometric_cool_down_ms);
    return 0;
}

int AEChannelIR::FSMEnterBioMetricDone() {
    Trace(10);
    if (secretCapturePending)
        Post(CAPTURE_SECRET);
    else if (bioCapturePending)
        Post(CAPTURE_BIOMETRIC_DOUBLETS);
    return 0;
}

int AEChannelIR::FSMEnterSecret() {
    Trace(11);
    UpdateTarsaSessionState(true);
    BracketingCaptureStart(parkedSecret);
    return 0;
}

int AEChannelIR::FSMSecretCaptured() {
    Trace(12);
    CoreModeSet(ir_mode_unlit);
    return 0;
}
