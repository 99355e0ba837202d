// The infrared channel's commands, and what it makes of frames and faces.

#include "camera/filters/Algorithm/3A/exposure/AEChannelIR.h"

#include "camera/common/SysUtil.h"
#include "camera/common/services/CMotionService.h"
#include "camera/filters/MotionCapture/CMotionCaptureBase.h"
#include "camera/records/capture/messages.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_faces.h"

using namespace aaa::exposure;

namespace {

// Serves the log texts alone. Comparisons of times in this code stay in raw time codes.
double seconds_of(std::uint64_t timeCode) {
    return aaa::quotient(double(timeCode), IspTimestampFrequency());
}

// One null check serves both member functions that are passed in. The result is dropped, so a
// failed request doesn't stop the flow from starting or ending.
void tell_always_on(int (CMotionCaptureBase::*request)()) {
    if (CMotionCaptureBase::pInstance != nullptr) (CMotionCaptureBase::pInstance->*request)();
}

/// The proximity sensor needs time of its own between the frames.
bool shares_time_with_proximity() {
    // `state` is read last, after the query has returned 0, so the order of these conditions
    // matters. Without a motion service, or when the query fails, the answer is false and the
    // host's frame rate stands.
    constexpr std::uint8_t interleaved = 3;
    const CMotionService* const motion = CMotionService::instance;
    sQuentiState state;
    return motion != nullptr &&
           motion->GetLatestQuentiState(&state, QUENTI_MESSAGE_TYPE_DETECTION_MODE) == 0 &&
           state.mode == interleaved;
}

} // namespace

// The core goes to the base, which owns it. The second state machine begins in OFF, the one state
// in which CmdKVZStart accepts a flow.
AEChannelIR::AEChannelIR(CAEVemra& filter, std::size_t channel, TaskTimer& coolDown)
    : AEChannel(filter, channel,
                new (std::nothrow) CAEAFEIR("AEIR", &filter, aaa::firmware_services())),
      coolDownTimer(coolDown),
      hFSMKVZ(CFSM::Instance()->Create(kvzFSMDefinition, "FSMKVZ", this, kvz::OFF, 32, 32, 10)) {
    PELLUM_CHECK(ASSERT, hFSMKVZ != 0);
    pCAE->SetOneFrameAEEnable(false);
}

// The base's destructor runs after this one, so the core still exists while the machine is
// deleted.
AEChannelIR::~AEChannelIR() { CFSM::Instance()->Delete(hFSMKVZ); }

void AEChannelIR::Info(PellumPrinter print) const {
    AEChannel::Info(print);
    CFSM::Log(hFSMKVZ, print);
}

// This reports what was left over and drops none of it; the parked plans go in WaitingForget. The
// last step closes the session's window in case no dark frame has done so.
void AEChannelIR::Stopped() {
    if (parkedPairs || parkedSecret) {
        AE_WARNING("%s: Pending bio capture not finished (prev %f, cur %f) ", NameGet(),
                   seconds_of(requestTime), seconds_of(IspTimeCodeGet()));
        CFSM::Log(hFSMKVZ, CLogger::Log);
    }
    if (framesReceived == 0 && State() != STATE_AE_IDLE)
        AE_WARNING("%s: AE-IR[%zu] did not process any frame", NameGet(), ch);
    UpdateTarsaSessionState(false);
}

// The event's type picks the machine: a kvz::Event goes to the one for identification, an eAEEvent
// to the base's for exposure.
void AEChannelIR::Post(kvz::Event event) const {
    const int rc = CFSM::PostCallback(hFSMKVZ, event, nullptr);
    PELLUM_CHECK(ASSERT, rc == 0);
}

// --- messages to the capture filter --------------------------------------------------------------

void AEChannelIR::UpdateTarsaSessionState(bool active) {
    // The exchange stores and compares in one step, so the capture filter hears of changes alone
    // and callers may repeat themselves on each frame.
    if (std::exchange(sessionActive, active) == active) return;
    AE_MESSAGE("UpdateTarsaSessionState: %x %x\n", 0, active);
    PostWords({capture_message::window, active});
}

void AEChannelIR::ProjectorStreaming(bool on) {
    PostWords({on ? capture_message::resume : capture_message::pause});
}

// This does nothing unless CaptureStartInit has stretched the frames and kept the host's sizes.
// `own` is a copy, so the arguments hold even if the command changes hostLimits.
void AEChannelIR::HostsFrameSizeRestore() {
    if (const auto own = hostLimits)
        CmdVirtualFrameSizeSet(own->virtFrmWidth, own->virtFrmHeight, own->maxVirtFrmHeight, 0);
}

void AEChannelIR::CaptureStartInit(u32 exposure) {
    // Until the first result, floods that are less than 16.5 ms apart would be refused.
    constexpr u32 fastest = 256'000'000 / 16'500, sharedRate = 20 << 8, coachingUs = 2940;
    // This has to come first. Otherwise GetControlParam below could read the frame size that an
    // earlier flow stretched, and it would be kept as the host's own. It also runs in OFF, where
    // nothing else is to be done.
    HostsFrameSizeRestore();
    if (KVZState() == kvz::OFF) return;
    CAEAFEIR& core = Infrared();
    sAEControlParam limits = {};
    core.GetControlParam(limits);
    // Rates count in 1/256 frames per second. 256'000'000 / 16'500 gives 15515, about 60.6 fps, so
    // a limit of 120 fps (30720) is cut to 15515 while one of 30 fps (7680) stays.
    u32 rate = std::min(core.VsizeToFrameRate(limits.virtFrmHeight), fastest);
    if (shares_time_with_proximity()) {
        // The assignment inside the call replaces the rate found above with 20 fps (5120), which
        // also goes into the message below. The maximum height grows with the lines if it would be
        // too small for them.
        const u32 lines = core.FrameRateToVsize(rate = sharedRate);
        core.SetVirtualFrameSize(limits.virtFrmWidth, lines,
                                 std::max(lines, limits.maxVirtFrmHeight), 0);
        // `limits` was read before the stretch, so these are the sizes to go back to.
        hostLimits = limits;
    }
    CoreModeSet(Coaching() ? ir_mode_doublet : ir_mode_lit);
    // Coaching has a fixed time. Otherwise the time of the last flood-lit frame is the best start,
    // and before there is one, half of the argument: 4000 gives 2000.
    exposure = Coaching() ? coachingUs : projectorExposure != 0 ? projectorExposure : exposure / 2;
    // The second word holds the exposure in its low half and the rate in its high half: 2940 at
    // 5120 gives 0x14000B7C. The mask keeps a long exposure from spilling into the rate, and the
    // cap above lets the rate fit 16 bits.
    PostWords({capture_message::first_exposure |
                   (Coaching() ? strobe_doublet : strobe_flood) << 16 | unity,
               (exposure & 0xffff) | rate << 16, flowType, Coaching()});
    kvzAEActive = true;
    core.initKVZAEParams(exposure, unity, eStrobeType{strobe_flood});
}

// --- commands ------------------------------------------------------------------------------------

const char* AEChannelIR::FlowName(u32 type) {
    // The order has to match the flow types, since the type is the index. Types beyond the table
    // are legal here, as the error message in CmdKVZStart may pass one before it is checked.
    constexpr const char* names[] = {"AUTHENTICATION", "ENROLLMENT", "ATTENTION",
                                     "AUTHENTICATION_COACHING_3DOD"};
    return type < std::size(names) ? names[type] : "INVALID";
}

bool AEChannelIR::CmdKVZStart(u8 type, u32, u32, u32 argument) {
    // The last flow, coaching, shares its event with authentication, so from there on flowType
    // alone tells the two apart. It has to be stored before the event is posted.
    constexpr kvz::Event starts[] = {kvz::START_AUTHENTICATION, kvz::START_ENROLLMENT,
                                     kvz::START_ATTENTION, kvz::START_AUTHENTICATION};
    if (KVZState() != kvz::OFF) {
        AE_ERROR("%s: Receive KVZStart for %s during active %s flow! New command ignored!\n",
                 NameGet(), FlowName(type), FlowName(flowType));
        return false;
    }
    // Bounds the index into `starts` below, and comes before anything of the flow is stored.
    AE_REQUIRE(type < std::size(starts));
    flowType = type;
    flowArgument = argument;
    coachingFirstTimeout = Coaching() && argument == 3;
    gmcSkipAllowed = argument == 1 || argument == 2;
    Infrared().SetMiscAEParams({sAEIRMiscParam::FLOW_VALUES, flowType, flowArgument});
    tell_always_on(&CMotionCaptureBase::QuentiDetectionModeSubscribe);
    Post(starts[type]);
    return true;
}

/// The host may have gone, or the device slept, in the midst of an identification.
void AEChannelIR::CmdReset() {
    // The running flow is stopped while its fields are still there; the base's reset comes last.
    if (KVZState() != kvz::OFF) CmdKVZStop();
    ordered.reset();
    played = {};
    // EndOfCapture hands this mode back to the core, so a mode of the old session would return
    // after the next capture.
    usualMode = AE_MODE_NORMAL;
    AEChannel::CmdReset();
}

// May be called without a flow: then no STOP is posted, but the subscription and the lit mode are
// ended all the same. The flow's type is cleared before the event goes out.
void AEChannelIR::CmdKVZStop() {
    tell_always_on(&CMotionCaptureBase::QuentiDetectionModeUnsubscribe);
    coachingFirstTimeout = gmcSkipAllowed = gmcCollected = false;
    flowType = KVZ_FLOW_NONE;
    if (KVZState() != kvz::OFF) Post(kvz::STOP);
    HostsLitModeEnd(eAEMode{ir_mode_unlit});
}

// --- captures ------------------------------------------------------------------------------------

bool AEChannelIR::BioMetricAllowed() const {
    using enum kvz::State;
    // In these states a capture may begin at once. OFF is among them, so the host can order one
    // without any flow. In the others it has to be parked.
    constexpr kvz::State states[] = {OFF,
                                     BIOMETRIC_DOUBLETS,
                                     BIOMETRIC_GMC_DOUBLETS,
                                     SECRET,
                                     BIOMETRIC_DOUBLETS_ENROLLMENT,
                                     BIOMETRIC_GMC_DOUBLETS_ENROLLMENT,
                                     FDAE_ATTENTION,
                                     FDAE_PROJECTOR_ON_ATTENTION,
                                     FDAE_PROJECTOR_OFF_ATTENTION};
    return std::ranges::count(states, KVZState()) != 0;
}

/// Whether the flow still has a state that starts what waits. A secret's validation ends it.
bool AEChannelIR::ComesToParked(u32 mode) const {
    // Example: an enrolment can take probe pairs but no secret, while an authentication takes both
    // until it reaches the secret's states, and from then on just the secret.
    const bool authenticates = flowType == KVZ_FLOW_AUTHENTICATION || Coaching();
    if (mode == AE_BRACKET_MODE_IR_SECRET_PROBE) return authenticates;
    if (KVZState() == kvz::SECRET || KVZState() == kvz::SECRET_PENDING) return false;
    return (authenticates || flowType == KVZ_FLOW_ENROLLMENT) &&
           (mode == AE_BRACKET_MODE_IR_PROBE_PAIRS || mode == AE_BRACKET_MODE_IR_LED_PROBE_PAIRS);
}

bool AEChannelIR::CaptureIsInTheWay(const Legacy::Plan& plan) const {
    const double before = seconds_of(requestTime), now = seconds_of(IspTimeCodeGet());
    const bool planned = plan.mode == AE_BRACKET_MODE_IR_PLANNED;
    // Pairs and planned captures block each other through one flag, a secret blocks just another
    // secret. So one plan of pairs and one secret may wait side by side, each in its own slot.
    if (bioCapturePending && (planned || plan.mode == AE_BRACKET_MODE_IR_PROBE_PAIRS))
        AE_ERROR("%s: BioCapture in progress (prev %f cur %f). Ignored! KVZ %s, # %u", NameGet(),
                 before, now, CFSM::GetLabel(hFSMKVZ), plan.count);
    else if (secretCapturePending && plan.mode == AE_BRACKET_MODE_IR_SECRET_PROBE)
        AE_ERROR("%s: SecretCapture in progress (prev %f, cur %f). Ignored! KVZ %s, # %u",
                 NameGet(), before, now, CFSM::GetLabel(hFSMKVZ), plan.count);
    else if (planned && State() == STATE_AE_BRACKETING)
        AE_ERROR("%s: Bracketing capture in progress. AE_BRACKETING_PRJ_KVZ_MANUAL Ignored!",
                 NameGet());
    else
        return false;
    return true;
}

// An accepted plan either goes straight to exposure control or is parked until the flow calls
// BracketingCaptureStart. `exposures` and `infrared` are dereferenced, so the caller has to pass
// both; the focus plan is ignored.
bool AEChannelIR::CmdBracketingParamsSet(const Legacy::Plan& plan,
                                         const Legacy::Exposures* exposures, const Legacy::Focus*,
                                         const Legacy::Infrared* infrared) {
    if (CaptureIsInTheWay(plan)) return false;
    const bool direct = BioMetricAllowed() && State() != STATE_AE_BRACKETING;
    // This mode serves the checks below; the stored plan keeps its own.
    const u32 mode = !direct && plan.mode == AE_BRACKET_MODE_IR_PROBE_PAIRS && LeadsWithGMC()
                         ? u32{AE_BRACKET_MODE_IR_LED_PROBE_PAIRS}
                         : plan.mode;
    const bool known = plan.mode >= AE_BRACKET_MODE_IR_PLANNED || CAEAFE::Knows(plan);
    // Refused later, it would be awaited for ever.
    if (!known || !IsPlayable(plan, *exposures) ||
        (!plan.manual && !Infrared().CanPlay(mode, plan.count)) ||
        !(direct ? State() == STATE_AE_NORMAL : ComesToParked(mode))) {
        AE_WARNING("%s: BracketingParamsSet ignored in %s, bkt count %u", NameGet(),
                   CFSM::GetLabel(hFSMKVZ), plan.count);
        return false;
    }
    // Set after the checks, so that a refusal still logs the time of the capture that is in the
    // way.
    requestTime = IspTimeCodeGet();
    const bool secret = plan.mode == AE_BRACKET_MODE_IR_SECRET_PROBE;
    sAEBracketingParams& target = direct   ? bracketingParams
                                  : secret ? parkedSecret.emplace()
                                           : parkedPairs.emplace();
    // The plan is copied whole, because it may be played long after this command has returned.
    target = {plan, *exposures, {}, *infrared};
    target.plan.withInfrared = 0;

    if (direct) {
        bracketingMode = plan.mode;
        Post(EV_AE_BRACKETING_START);
        // The qualified call skips virtual dispatch, so no override sees this passing mode.
        // EndOfCapture puts usualMode back.
        if (plan.mode != AE_BRACKET_MODE_IR_PLANNED && !Repeats())
            AEChannel::CoreModeSet(ir_mode_prepare); // until its end
    } else if (secret) {
        secretCapturePending = true;
        Post(kvz::CAPTURE_SECRET);
    } else if (plan.mode == AE_BRACKET_MODE_IR_PROBE_PAIRS) {
        bioCapturePending = true;
        Post(kvz::CAPTURE_BIOMETRIC_DOUBLETS);
    }
    return true;
}

/// An identification waits for the end of its capture.
void AEChannelIR::CmdBracketingDrop() {
    // Has to be read before the base drops the burst, which may change the state.
    const bool wasDue = State() == STATE_AE_BRACKETING;
    AEChannel::CmdBracketingDrop();
    // Without this the pending flag would stay set, and CaptureIsInTheWay would refuse each later
    // capture of that kind.
    if (wasDue) EndOfCapture(bracketingMode);
}

/// Dots tell nothing of the scene, but there may be nothing else.
bool AEChannelIR::LeadsBracket() const {
    // Any metered frame will do. Another one counts if the running sequence has no metered pattern
    // at all or, without a sequence, if the core doesn't measure.
    return is_metered(frame->meta.ae.strobePattern) ||
           (Repeats() ? std::ranges::none_of(Sequence(), is_metered) : !Measures());
}

void AEChannelIR::BracketingCaptureStart(Waiting& plan) {
    // This points at the parked slot itself, which must stay filled until NextBegin has copied it.
    // If exposure control is busy now, PostExposureControlProcess tries again with each frame.
    if (plan) dueCapture = &plan;
    NextBegin();
}

// The pointer goes together with the slots that it points into; left behind, it would lead
// NextBegin to an empty one.
void AEChannelIR::WaitingForget() {
    parkedPairs.reset();
    parkedSecret.reset();
    dueCapture = nullptr;
    bioCapturePending = secretCapturePending = false;
}

/// Exposure control has one thing in hand at a time: a sequence that is to begin or to end, or a
/// burst.
void AEChannelIR::NextBegin() {
    if (State() != STATE_AE_NORMAL) return;
    // A sequence goes first. A due capture keeps its place and is looked at again with a later
    // frame.
    if (ordered) return NumberExpect(), Post(EV_AE_REPEAT_SEQUENCE_START);
    if (dueCapture == nullptr) return;
    bracketingParams = **dueCapture;
    // Clears the pointer and empties the slot in one step, after the copy above, so the same plan
    // can't begin twice.
    std::exchange(dueCapture, nullptr)->reset();
    bracketingMode = bracketingParams.plan.mode;
    UpdateTarsaSessionState(true);
    Post(EV_AE_BRACKETING_START);
}

/// A capture's last frame may be lost. Then the one behind it, with the last of its numbers, tells
/// that it is over.
void AEChannelIR::FollowCapture() {
    const sAEMetaData& ae = frame->meta.ae;
    const bool sent = State() != STATE_AE_BRACKETING; // else the next one is still to begin
    const bool isBehind = sent && bracketingActive && IsCurrent();
    if (!ae.lastBracket && !isBehind) return;
    // Cleared so that later frames with the same number don't end the capture again. If the next
    // burst is still to begin, the flag is already that one's and stays.
    if (sent) bracketingActive = false;
    // A last frame names its own mode, since bracketingMode may already be the next plan's.
    EndOfCapture(ae.lastBracket ? ae.bracketMode : bracketingMode);
}

void AEChannelIR::EndOfCapture(u32 mode) {
    // Comes ahead of the switch because the short frame's case may replace it with the mode for
    // the pairs that follow.
    CoreModeSet(usualMode);
    switch (mode) {
    case AE_BRACKET_MODE_IR_PLANNED:
    case AE_BRACKET_MODE_IR_PROBE_PAIRS:
    case AE_BRACKET_MODE_IR_LED_PROBE_PAIRS: // a whole capture's, whose frames have the others
        bioCapturePending = false;
        return Post(kvz::BIO_CAPTURE_DONE);
    case AE_BRACKET_MODE_IR_SECRET_PROBE:
        secretCapturePending = false;
        return Post(kvz::SECRET_CAPTURE_DONE);
    case AE_BRACKET_MODE_IR_SHORT_FRAME:
        Post(kvz::GMC_CAPTURE_DONE);
        // Pairs can still follow in this flow, so the core is prepared for them instead of staying
        // in its usual mode.
        if (ComesToParked(AE_BRACKET_MODE_IR_PROBE_PAIRS)) CoreModeSet(ir_mode_prepare);
    }
}

// --- faces and the timer -------------------------------------------------------------------------

void AEChannelIR::ProcessFDInput(const HostBlock& host) {
    using Face = sCIspMetaDataSharedFD::Face;
    const auto* const list = host.section<sCIspMetaDataSharedFD>();
    // No list is not the same as an empty one: the face known so far stays until it is too old.
    if (list == nullptr) return;
    sCIspFDProcDescr descr = {};
    sCIspFDProcFaceDescr chosen = {};
    // The count comes from the host, so it is cut to the size of the array.
    const std::size_t count =
        std::min<std::size_t>(list->numDetectedFaces, std::size(list->fdInfo));
    for (const Face face : std::span(list->fdInfo, count)) {
        // The first face with the flag is taken, and the rest are ignored.
        if (!(face.flags & Face::chosenForKVZ)) continue;
        descr.faceCount = 1;
        descr.faceMetric = aaa::saturate<u32>(face.distance);
        chosen.rect = {aaa::saturate<aaa::s32>(face.x), aaa::saturate<aaa::s32>(face.y),
                       aaa::saturate<u32>(face.width), aaa::saturate<u32>(face.height)};
        break;
    }
    // Also called when no face was chosen. Then the count is 0, and the core learns that the list
    // had none.
    pCAE->SetFaceData(descr, &chosen, host.section<sCIspMetaDataSharedAE>());
    if (descr.faceCount != 0) {
        // From here PostExposureControlProcess counts the face's age.
        faceTime = IspTimeCodeGet();
        Trace(2);
        Post(kvz::FACE_FOUND);
    }
    const auto* const attention = host.section<sCIspMetaDataSharedAttention>();
    const bool engaged = attention != nullptr && attention->header & attention->isUserEngaged;
    AE_MESSAGE("%s: Found face for KVZ (%s), engaged (%s)\n", NameGet(),
               descr.faceCount != 0 ? "yes" : "no", engaged ? "yes" : "no");
}

void AEChannelIR::CoolDownDone() {
    Post(kvz::COOLDOWN_DONE);
    ProjectorStreaming(true);
}

// --- frames --------------------------------------------------------------------------------------

bool AEChannelIR::RunProcess(Purpose purpose) {
    const sMetaData& meta = frame->meta;
    // Under a lock, a regular frame needn't show the last result first. A repeating sequence gets
    // no such exception.
    const bool held = lock && !Repeats() && purpose == Purpose::regular;
    // A frame that doesn't show the last result yet would lead the core to correct the same error
    // twice. The first frame has no result to wait for.
    if (!(bFirstFrame || IsApplied() || held) || purpose == Purpose::skip ||
        meta.format.path == STREAMING_MODE_OTF)
        return false;
    if (Repeats()) return meta.ae.strobePattern == strobe_flood;
    // An identification asks for its light also amid dots, which the host may play itself.
    return meta.masterCam && !meta.ae.bracketingCapture && !meta.ae.preBracket && IsMeasurable();
}

void AEChannelIR::LogFrame(bool skipped) const {
    const sMetaData& meta = frame->meta;
    const sAEMetaData& ae = meta.ae;
    CLogger::Log(
        "AEIR-PE:# %u, fps %f (%u, %u) kvz %s, expT %d (%d), pat %d(%d), prb %d, skip %d\n",
        meta.frameCount, meta.frameRate / 256.0, ae.counter, updatesSent, CFSM::GetLabel(hFSMKVZ),
        ae.integrationTimeUs, ae.exposure, ae.strobePattern, ae.strobeSubMode, ae.probeMode,
        skipped);
    AE_MESSAGE("AE-IR: BKT (%d)(%u, %u, %u, %u, %u)(%d)\n", ae.bracketMode, ae.bracketingCapture,
               ae.bracketIndex, ae.firstBracket, ae.lastBracket, ae.preBracket, ae.irMarker);
}

// Runs for skipped frames too: the face's age, the counts of frames, waiting captures and a
// capture's end must not depend on whether the core runs.
void AEChannelIR::PostExposureControlProcess(bool skipped) {
    constexpr u16 needsPattern6 = 0x100; // among the frame's errors
    const sAEMetaData& ae = frame->meta.ae;
    const bool lit = ae.strobePattern == strobe_flood, dark = ae.strobePattern == strobe_dark;
    Trace(0);
    // No list tells that a face has left in the dark, or behind an identification.
    if (faceTime != 0 && IspTimeCodeGet() - faceTime > FrameFaces::oldest) {
        // Zero stands for no face, so the core is told once and not with each later frame.
        faceTime = 0;
        pCAE->SetFaceData({}, nullptr);
    }
    // While a capture is parked, an assumed face takes the place of a list from the host.
    if ((parkedPairs || parkedSecret) && assumeFace) Post(kvz::FACE_FOUND);
    NextBegin();
    // Dark ends the run, flood adds one, and other patterns leave it as it is: flood, dots, flood
    // gives 2.
    projectorRun = dark ? 0 : projectorRun + lit;
    dotsRun = IsMeasurable() ? 0 : dotsRun + 1;
    if (const auto* const input = frame->host.section<sCIspMetaDataSharedInput>();
        input != nullptr && input->frameErrors & needsPattern6)
        Infrared().SetMiscAEParams({sAEIRMiscParam::FORCE_TYPE_6, 1, 0});
    LogFrame(skipped);
    FollowCapture();
    if (skipped) return;

    if (dark) UpdateTarsaSessionState(false);
    // CaptureStartInit starts the next flow from this time.
    if (lit) projectorExposure = ae.integrationTimeUs;
    FollowProjector();
}

/// The projector may light three frames in a row.
void AEChannelIR::FollowProjector() {
    using enum kvz::State;
    // Read once, so that the events posted below don't change which branch the frame takes.
    const kvz::State state = KVZState();
    // Exactly 30 fps (7680) isn't fast, so an enrolment at that rate gets no timeout from the
    // third lit frame.
    const bool fast = frame->meta.frameRate > 30 << 8;
    const bool waitsForLight =
        state == FDAE_AUTO || state == FDAE_ENROLLMENT || state == FDAE_ATTENTION;
    const bool authenticates = state == FDAE_PROJECTOR_ON || state == BIOMETRIC_DOUBLETS;
    const bool enrols =
        state == FDAE_PROJECTOR_ON_ENROLLMENT || state == BIOMETRIC_DOUBLETS_ENROLLMENT;

    if (waitsForLight && frame->meta.ae.strobePattern == strobe_flood) {
        kvzAEActive = true;
        Post(kvz::PROJECTOR_ON);
        // Two lit frames while the state is still FDAE_AUTO mean that the first went by without
        // this step, as a skipped frame does. The lock then follows at once, since the branch for
        // the second frame needs a later state.
        if (state != FDAE_AUTO || projectorRun < 2) return;
        CLogger::Log("AEIR-match: first frame missed AE, post PRJ_ON_LOCK_AE\n");
        Post(kvz::PRJ_ON_LOCK_AE);
    } else if (projectorRun >= 3) {
        // Usual course of an authentication: the first lit frame posts PROJECTOR_ON, the second
        // PRJ_ON_LOCK_AE, and the third comes here.
        if (authenticates || (enrols && fast) || state == FDAE_PROJECTOR_ON_ATTENTION)
            Post(kvz::PRJ_ON_TIMEOUT);
    } else if (projectorRun == 2 && authenticates) {
        Post(kvz::PRJ_ON_LOCK_AE);
    }
}

void AEChannelIR::PreExposureControlProcess() {
    const sAEMetaDataExt& result = frame->result;
    const bool lights =
        result.bracketFrameCount != 0 ||
        (result.updateFlags & AE_REQUEST_INFRARED && result.ir.pattern != strobe_dark);
    // A burst, or a request for a pattern other than dark, opens the window if the result also
    // sets the analog gain. The next dark frame that isn't skipped closes it.
    if (lights && result.updateFlags & AE_REQUEST_ANALOG_GAIN) UpdateTarsaSessionState(true);
}
