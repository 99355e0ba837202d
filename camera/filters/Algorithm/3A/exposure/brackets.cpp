// A bracket goes out as one result, with a number for each of its frames and one for the exposure
// that the capture filter brings back behind them.

#include "camera/common/trace.h"
#include "camera/filters/Algorithm/3A/exposure/AEChannel.h"
#include "camera/records/exposure/capture_messages.h"

namespace {

constexpr bool is_bracket_count(std::size_t count) {
    return count != 0 && count <= AE_BRACKETING_CAPTURE_MAX;
}
constexpr bool is_unified(std::uint32_t mode) {
    return mode == AE_BRACKET_MODE_UNIFIED || mode == AE_BRACKET_MODE_DUAL_UNIFIED;
}
constexpr bool is_legacy(std::uint32_t mode) {
    return !is_unified(mode) && mode != AE_BRACKET_MODE_MULTI_CHANNEL;
}
constexpr bool has_gain(const sCIspCmdChChannelBracketingParams::Frame& frame) {
    return frame.type != AE_UNIFIED_FRAME_EXPLICIT || frame.gain * 256 >= 1;
}

} // namespace

// --- plans ---------------------------------------------------------------------------------------

/// What is set by hand needs gains: without any, nothing can be exposed.
bool AEChannel::IsPlayable(const Legacy::Plan& plan, const Legacy::Exposures& exposures) {
    if (!is_bracket_count(plan.count) || !is_legacy(plan.mode)) return false;
    const auto areSet = [&](const auto& gains) {
        return std::ranges::count(std::span(gains, plan.count), 0) == 0;
    };
    const bool dual = plan.mode == AE_BRACKET_MODE_DUAL_MANUAL;
    return (!plan.manual && !dual && plan.mode != AE_BRACKET_MODE_IR_PROJECTOR) ||
           (areSet(exposures.gains) && (!dual || areSet(exposures.gainsPartner)));
}

bool AEChannel::CmdBracketingParamsSet(const Legacy::Plan& plan, const Legacy::Exposures* exposures,
                                       const Legacy::Focus* focus,
                                       const Legacy::Infrared* infrared) {
    // Refused later, its frames would be awaited for ever.
    if (!MayBracket() || !IsPlayable(plan, *exposures) || !CAEAFE::Knows(plan)) {
        AE_MESSAGE("%s: BracketingParamsSet ignored.", NameGet());
        return false;
    }
    bracketingParams = {plan, *exposures, *focus, {}};
    if (plan.withInfrared) bracketingParams.infrared = *infrared;
    bracketingMode = plan.mode;
    Post(EV_AE_BRACKETING_START);
    return true;
}

bool AEChannel::CmdUnifiedBracketingParamsSet(const sAEUnifiedBracketingParams* params) {
    if (!MayBracket() || !is_bracket_count(params->count) || !is_unified(params->mode)) {
        AE_MESSAGE("%s: CmdUnifiedBracketingParamsSet ignored.", NameGet());
        return false;
    }
    unifiedParams = *params;
    bracketingMode = params->mode;
    Post(EV_AE_BRACKETING_START);
    return true;
}

bool AEChannel::CmdMultiChUnifiedBracketingParamsSet(
    const sAEMultiChUnifiedBracketingParams* params) {
    AE_REQUIRE_TEXT("pcaeDesc->masterCam", masterCam);
    AE_REQUIRE(params->channelCount <= CISP_AE_BRACKETING_CHANNEL_COUNT_MAX);
    const std::span cameras(params->channels, params->channelCount);
    u32 named = 0;
    for (const auto& camera : cameras) {
        AE_REQUIRE(camera.channelMode < CAE_MAX_CAM_TOT && !(named >> camera.channelMode & 1));
        named |= 1u << camera.channelMode;
    }
    const auto isPlayable = [&](const auto& camera) {
        return camera.channelMode == IR_CAM_CH ||
               std::ranges::all_of(std::span(camera.frames, params->count), has_gain);
    };
    if (!MayBracket() || !(named >> ch & 1) || !is_bracket_count(params->count) ||
        params->mode != AE_BRACKET_MODE_MULTI_CHANNEL ||
        !std::ranges::all_of(cameras, isPlayable)) {
        AE_MESSAGE("%s: CmdUnifiedBracketingParamsSet ignored.", NameGet());
        return false;
    }
    multiChParams = *params;
    bracketingMode = params->mode;
    AE_MESSAGE("AE:MUB: mode %d, channel# %d, # %d\n", params->mode, params->channelCount,
               params->count);
    for (const auto& camera : cameras) {
        AE_MESSAGE("AE:MUB: - ch %d:\n", camera.channelMode);
        for (const auto& it : std::span(camera.frames, params->count))
            AE_MESSAGE("AE:MUB: --- %d, %d, %d, %d, %d, %d, %f, %d, %d, agLimit %f\n", it.evStep,
                       it.sifrStep, it.type, it.frameTag, it.sifrStepValid, it.modeSwitchFrame,
                       double{it.gain}, it.exposureUs, it.userData, double{it.agLimit});
    }
    Post(EV_AE_BRACKETING_START);
    return true;
}

/// The camera rests: no frame comes for a lock to wait for, and no flash begins.
void AEChannel::CmdBracketingDrop() {
    if (lastFrame) lastFrame->endsStream = true;
    flashDue = 0;
    if (State() != STATE_AE_BRACKETING) return;
    DropTell();
    bracketingActive = false;
    Post(EV_AE_BRACKETING_STOP);
    Post(EV_AE_STOP); // no frame leads back from there
}

/// Stabilisers were told of the bracket when the host ordered it, and wait for its end.
void AEChannel::DropTell() {
    const bool ofGroup = is_legacy(bracketingMode)    ? bracketingParams.plan.hostFlag
                         : is_unified(bracketingMode) ? unifiedParams.hostFlag
                                                      : multiChParams.hostFlag;
    PostWords({ofGroup ? capture_message::group_burst_dropped : capture_message::burst_dropped});
}

AEChannel::u32 AEChannel::BracketCount() const {
    return is_legacy(bracketingMode)    ? bracketingParams.plan.count
           : is_unified(bracketingMode) ? unifiedParams.count
                                        : multiChParams.count;
}

// --- the machine's actions -----------------------------------------------------------------------

int AEChannel::FSMBracketingInit() {
    NumberExpect();
    bracketingActive = true;
    return 0;
}

/// The camera may have lost the lead, or rested, and its frames have another's numbers.
bool AEChannel::NumberHasCome() {
    if (!IsCurrent() && (bracketingCountdown == 0 || --bracketingCountdown == 0))
        updatesSent = frame->meta.ae.counter;
    return IsCurrent();
}

int AEChannel::FSMBracketingProcess() {
    constexpr u32 bracketSent = 14;
    EstimateSceneBrightness();
    PostExposureControlProcess(true);
    if (!NumberHasCome() || !LeadsBracket()) {
        ReportOnly();
        PostResult();
        return 0;
    }
    if (IsDue()) { // the bracket counts from that
        NumberExpect();
        SendDue();
        NumberResult();
        ProcessMatchingSlave();
        PostResult();
        return 0;
    }
    TracePoint(KTRACE_EVENT_AE_BRACKETING);
    HostLockedSet(false);
    bracketingCountdown = 2 * BracketCount() + 2;
    if (!ShowsBracket()) pCAE->StoreAEParams(beforeBracket); // else one follows upon another
    const Legacy::Plan limits = is_legacy(bracketingMode) ? bracketingParams.plan : Legacy::Plan{};
    pCAE->HoldSet(lock.has_value());
    pCAE->SetBracketingConstraints(limits.maxIntegrationTime, limits.maxGain);
    const bool isPlayed = ProcessBracketing();
    pCAE->RestoreBracketingConstraints();
    if (isPlayed) {
        frame->result.counter = ++updatesSent;
        updatesSent += frame->result.bracketFrameCount;
    } else {
        bracketingActive = false;
        ReportOnly();
    }
    Post(EV_AE_BRACKETING_STOP);
    Trace(bracketSent);
    PostResult();
    return 0;
}

// --- the batch -----------------------------------------------------------------------------------

/// False: the core has refused the plan.
bool AEChannel::ProcessBracketing() {
    const CAEAFE::Batch batch = {beforeBracket.set.currentEIT,
                                 0,
                                 u8(BracketCount()),
                                 frame->meta,
                                 frame->result,
                                 frame->hostAE};
    if (bracketingMode == AE_BRACKET_MODE_MULTI_CHANNEL) return ProcessMultiChBracketing(batch);
    const SensorConfigParams& partner = FindDefaultSlaveChannel().chConfig;
    if (is_unified(bracketingMode)) {
        if (!pCAE->GetMetaDataUnifiedBracketing(batch, unifiedParams, chConfig, partner))
            return false;
    } else {
        const bool infrared = bracketingParams.plan.withInfrared;
        if (!(infrared ? pCAE->GetMetaDataRGBIRBracketing(batch, bracketingParams)
                       : pCAE->GetMetaDataBracketing(batch, bracketingParams, chConfig, partner)))
            return false;
        pCAE->AdjustBracketingVsizeForFocus(batch, bracketingParams);
        if (infrared) return true;
    }
    ProcessMatchingSlaveBracketing();
    return true;
}

void AEChannel::ProcessMatchingSlaveBracketing() {
    ProcessMatchingSlave();
    sAEMetaDataExt& result = frame->result;
    if (result.slaveCount == 0) return;
    const auto us = [&](u64 ticks) {
        return aaa::quotient(double(ticks) * 1e6, chConfig.pixelClock);
    };
    for (u32 k = 0; k < result.bracketFrameCount; ++k) {
        EITUpdateParams& master = result.pair.masterFrames[k];
        const EITUpdateParams& slave = result.pair.slaveFrames[k];
        master.splitPDOn = 0; // its longer lines would take the cameras out of step
        AE_MESSAGE("Legacy BKT master[%u] req 0x%x, vT %f, exp %f, g 0x%x\n", k, master.request,
                   us(u64{master.vFrameSize} * chConfig.lineLength), us(master.exposure),
                   master.analogGain);
        AE_MESSAGE("Legacy BKT slave %zu, BKT[%u] vT %f, exp %f, g 0x%x\n",
                   std::size_t{result.slaveChannels[0]}, k,
                   us(u64{slave.vFrameSize} * chConfig.lineLength), us(slave.exposure),
                   slave.analogGain);
    }
}

bool AEChannel::ProcessMultiChBracketing(const CAEAFE::Batch& batch) {
    sAEMetaDataExt& result = frame->result;
    const sAEMultiChUnifiedBracketingParams& plan = multiChParams;
    u32 planned = 0;
    for (u32 idx = 0; idx < plan.channelCount; ++idx) {
        const auto& camera = plan.channels[idx];
        CAEAFE::Batch scaled = batch;
        if (const AEChannel* const other = owner.RecordOf(camera.channelMode))
            scaled.reference = aaa::saturate<u64>(
                double(batch.reference) *
                aaa::quotient(other->chConfig.sensitivity, chConfig.sensitivity));
        if (!pCAE->GetMetaDataMultiChUnifiedBracketing(scaled, plan.channelCount, idx, camera,
                                                       plan.hostFlag))
            return false;
        planned |= 1u << camera.channelMode;
    }

    // A camera of the group that the plan leaves out still has to keep in step.
    auto& multi = result.multi;
    owner.EachRecord([&](const AEChannel& other) {
        if (!Matches(other) || planned >> other.ch & 1 ||
            std::size_t(multi.channelCount) == CISP_AE_BRACKETING_CHANNEL_COUNT_MAX)
            return;
        auto& slot = multi.channels[multi.channelCount++] = multi.channels[0];
        slot.channelMode = u32(other.ch);
        for (EITUpdateParams& set : slot.frames)
            set.frameTag = set.modeSwitchFrame = 0;
    });
    CAEAFE::MultiChBracketingSetFrameTime(result);

    for (auto& slot : std::span(multi.channels, multi.channelCount)) {
        if (slot.channelMode == ch || !frame->meta.masterCam) continue;
        result.slaveChannels[result.slaveCount++] = u8(slot.channelMode);
        for (EITUpdateParams& set : slot.frames)
            set.splitPDOn = 0;
    }
    return true;
}
