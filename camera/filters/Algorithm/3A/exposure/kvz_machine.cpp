// The steps of a face identification. The numbers in Trace() are the host's names for them.

#include "camera/bases/machine_rows.h"
#include "camera/filters/Algorithm/3A/exposure/AEChannelIR.h"

using namespace aaa::exposure;
using enum kvz::State;
using enum kvz::Event;

#define DO(action) camera::member_action<&AEChannelIR::action>
#define FIRST(action) camera::on_first_entry<&AEChannelIR::action>
#define EACH(action) camera::on_each_entry<&AEChannelIR::action>
#define ON_STOP FSM_ON(STOP, OFF, nullptr)

constinit const sCFSMElem AEChannelIR::kvzFSMDefinition[] = {
    sCFSMElem::Header("KVZ"),

    FSM_STATE_ENTERED(OFF, EACH(FSMEnterNonKVZ)),
    FSM_ON(START_AUTHENTICATION, FDAE_AUTO, nullptr),
    FSM_ON(START_ENROLLMENT, FDAE_ENROLLMENT, nullptr),
    FSM_ON(START_ATTENTION, FDAE_ATTENTION, nullptr),

    // --- enrolment ---
    FSM_STATE_ENTERED(FDAE_ENROLLMENT, FIRST(FSMEnterFDAE)),
    FSM_ON(PROJECTOR_ON, FDAE_PROJECTOR_ON_ENROLLMENT, nullptr),
    FSM_ON(CAPTURE_BIOMETRIC_DOUBLETS, GMC_ENROLLMENT, nullptr),
    ON_STOP,

    FSM_STATE_ENTERED(FDAE_PROJECTOR_ON_ENROLLMENT, FIRST(FSMEnterFDAEProjectorOn)),
    FSM_ON(PRJ_ON_TIMEOUT, FDAE_PROJECTOR_OFF_ENROLLMENT, DO(FSMFDAEProjectorOnTimeOut)),
    FSM_ON(CAPTURE_BIOMETRIC_DOUBLETS, GMC_ENROLLMENT, nullptr),
    ON_STOP,

    FSM_STATE(FDAE_PROJECTOR_OFF_ENROLLMENT),
    FSM_ON(CAPTURE_BIOMETRIC_DOUBLETS, GMC_ENROLLMENT, nullptr),
    FSM_ON(COOLDOWN_DONE, FDAE_PROJECTOR_ON_ENROLLMENT, nullptr),
    ON_STOP,

    FSM_STATE_ENTERED(GMC_ENROLLMENT, FIRST(FSMEnterGMCEnrollment)),
    FSM_ON(GMC_CAPTURE_DONE, GMC_ENROLLMENT, DO(FSMGMCCaptureDone)),
    FSM_ON(GMC_DONE, GMC_ENROLLMENT, DO(FSMGMCDone)),
    FSM_ON(FDAE_COLLECTED_ALL, BIOMETRIC_DOUBLETS_ENROLLMENT, nullptr),
    FSM_ON(PRJ_ON_TIMEOUT, GMC_ENROLLMENT, DO(FSMSimpleIRTimeOut)),
    FSM_ON(COOLDOWN_DONE, GMC_ENROLLMENT, DO(FSMSimpleIRTimeOutDone)),
    FSM_ON(FDAE_COLLECTED_ALL_SKIP, BIOMETRIC_GMC_DOUBLETS_ENROLLMENT, nullptr),
    ON_STOP,

    FSM_STATE_ENTERED(BIOMETRIC_DOUBLETS_ENROLLMENT, FIRST(FSMEnterBioMetricDoublet)),
    FSM_ON(BIO_CAPTURE_DONE, BIOMETRIC_COOLING_ENROLLMENT, DO(FSMBioMetricCaptured)),
    FSM_ON(PRJ_ON_TIMEOUT, BIOMETRIC_DOUBLETS_ENROLLMENT, DO(FSMSimpleIRTimeOut)),
    FSM_ON(COOLDOWN_DONE, BIOMETRIC_DOUBLETS_ENROLLMENT, DO(FSMSimpleIRTimeOutDone)),
    ON_STOP,

    FSM_STATE_ENTERED(BIOMETRIC_GMC_DOUBLETS_ENROLLMENT, FIRST(FSMEnterBioMetricGMCDoublet)),
    FSM_ON(BIO_CAPTURE_DONE, BIOMETRIC_COOLING_ENROLLMENT, DO(FSMBioMetricCaptured)),
    ON_STOP,

    FSM_STATE(BIOMETRIC_COOLING_ENROLLMENT),
    FSM_ON(COOLDOWN_DONE, FDAE_ENROLLMENT, nullptr),
    ON_STOP,

    // --- attention ---
    FSM_STATE_ENTERED(FDAE_ATTENTION, FIRST(FSMEnterFDAE)),
    FSM_ON(PROJECTOR_ON, FDAE_PROJECTOR_ON_ATTENTION, nullptr),
    FSM_ON(FACE_FOUND, FDAE_ATTENTION, DO(FSMSetFDFound)),
    ON_STOP,

    FSM_STATE_ENTERED(FDAE_PROJECTOR_ON_ATTENTION, FIRST(FSMEnterFDAEProjectorOn)),
    FSM_ON(PRJ_ON_TIMEOUT, FDAE_PROJECTOR_OFF_ATTENTION, DO(FSMFDAEProjectorOnTimeOut)),
    FSM_ON(FACE_FOUND, FDAE_PROJECTOR_ON_ATTENTION, DO(FSMSetFDFound)),
    ON_STOP,

    FSM_STATE(FDAE_PROJECTOR_OFF_ATTENTION),
    FSM_ON(COOLDOWN_DONE, FDAE_PROJECTOR_ON_ATTENTION, nullptr),
    FSM_ON(FACE_FOUND, FDAE_PROJECTOR_OFF_ATTENTION, DO(FSMSetFDFound)),
    ON_STOP,

    // --- authentication ---
    FSM_STATE_ENTERED(FDAE_AUTO, FIRST(FSMEnterFDAE)),
    FSM_ON(PROJECTOR_ON, FDAE_PROJECTOR_ON, nullptr),
    FSM_ON(CAPTURE_BIOMETRIC_DOUBLETS, GMC, nullptr),
    ON_STOP,

    FSM_STATE_ENTERED(FDAE_PROJECTOR_ON, FIRST(FSMEnterFDAEProjectorOn)),
    FSM_ON(PRJ_ON_LOCK_AE, FDAE_PROJECTOR_ON, DO(FSMFDAEProjectorOnLocked)),
    FSM_ON(PRJ_ON_TIMEOUT, FDAE_PROJECTOR_OFF, DO(FSMFDAEProjectorOnTimeOut)),
    FSM_ON(CAPTURE_BIOMETRIC_DOUBLETS, GMC, nullptr),
    ON_STOP,

    FSM_STATE(FDAE_PROJECTOR_OFF),
    FSM_ON(CAPTURE_BIOMETRIC_DOUBLETS, GMC, nullptr),
    FSM_ON(COOLDOWN_DONE, FDAE_PROJECTOR_ON, nullptr),
    ON_STOP,

    FSM_STATE_ENTERED(GMC, FIRST(FSMEnterGMC)),
    FSM_ON(GMC_CAPTURE_DONE, GMC, DO(FSMGMCCaptureDone)),
    FSM_ON(GMC_DONE, GMC, DO(FSMGMCDone)),
    FSM_ON(FDAE_COLLECTED_ALL, BIOMETRIC_DOUBLETS, nullptr),
    FSM_ON(FDAE_COLLECTED_ALL_SKIP, BIOMETRIC_GMC_DOUBLETS, nullptr),
    ON_STOP,

    FSM_STATE_ENTERED(BIOMETRIC_DOUBLETS, FIRST(FSMEnterBioMetricDoublet)),
    FSM_ON(BIO_CAPTURE_DONE, BIOMETRIC_COOLING, DO(FSMBioMetricCaptured)),
    FSM_ON(PRJ_ON_TIMEOUT, BIOMETRIC_DOUBLETS, DO(FSMSimpleIRTimeOut)),
    FSM_ON(COOLDOWN_DONE, BIOMETRIC_DOUBLETS, DO(FSMSimpleIRTimeOutDone)),
    ON_STOP,

    FSM_STATE_ENTERED(BIOMETRIC_GMC_DOUBLETS, FIRST(FSMEnterBioMetricGMCDoublet)),
    FSM_ON(BIO_CAPTURE_DONE, BIOMETRIC_COOLING, DO(FSMBioMetricCaptured)),
    ON_STOP,

    FSM_STATE(BIOMETRIC_COOLING),
    FSM_ON(COOLDOWN_DONE, BIOMETRIC_DONE, nullptr),
    FSM_ON(CAPTURE_BIOMETRIC_DOUBLETS, BIOMETRIC_RETRY_PENDING, nullptr),
    FSM_ON(CAPTURE_SECRET, SECRET_PENDING, nullptr),
    ON_STOP,

    FSM_STATE(BIOMETRIC_RETRY_PENDING),
    FSM_ON(COOLDOWN_DONE, BIOMETRIC_DOUBLETS, nullptr),
    ON_STOP,

    FSM_STATE_ENTERED(BIOMETRIC_DONE, EACH(FSMEnterBioMetricDone)),
    FSM_ON(CAPTURE_BIOMETRIC_DOUBLETS, BIOMETRIC_DOUBLETS, nullptr),
    FSM_ON(CAPTURE_SECRET, SECRET, nullptr),
    ON_STOP,

    FSM_STATE_ENTERED(SECRET, EACH(FSMEnterSecret)),
    FSM_ON(SECRET_CAPTURE_DONE, OFF, DO(FSMSecretCaptured)),
    ON_STOP,

    FSM_STATE(SECRET_PENDING),
    FSM_ON(COOLDOWN_DONE, SECRET, nullptr),
    ON_STOP,

    sCFSMElem::End(),
};

#undef DO
#undef FIRST
#undef EACH
#undef ON_STOP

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
    kvzAEActive = parked = bioCapturePending = secretCapturePending = gmcCollected = false;
    flowType = KVZ_FLOW_NONE;
    Infrared().SetMiscAEParams({sAEIRMiscParam::FLOW_VALUES, flowType, flowArgument});
    CoreModeSet(ir_mode_unlit);
    return 0;
}

// --- finding the exposure for a face -------------------------------------------------------------

int AEChannelIR::FSMEnterFDAE() {
    Trace(1);
    Infrared().ResetKVZAEParams();
    kvzAEActive = true;
    parked = bioCapturePending = secretCapturePending = false;
    projectorRun = 0;
    FaceStatusSet(face_sought);
    CoreModeSet(ir_mode_lit);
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
    if (!parked) FSMSimpleIRTimeOutDone();
    BracketingCaptureStart(parkedParams.plan.mode);
    return 0;
}

int AEChannelIR::FSMEnterBioMetricGMCDoublet() {
    Trace(13);
    BracketingCaptureStart(AE_BRACKET_MODE_IR_LED_PROBE_PAIRS);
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
    BracketingCaptureStart(parkedParams.plan.mode);
    return 0;
}

int AEChannelIR::FSMSecretCaptured() {
    Trace(12);
    CoreModeSet(ir_mode_unlit);
    return 0;
}
