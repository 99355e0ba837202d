// The filter's table of commands, and the handlers that do more than reach the core.

#include "camera/filters/Algorithm/3A/exposure/AEChannel.h"

#include "camera/records/channels.h"

using aaa::exposure::unity;

// Looks up each command by its opcode in one constant table, whose row names either a method of
// the core or a handler of the channel. The handlers call the core first where it may refuse, and
// only then change the channel's own copies, so that both stay in step. Much of what they do takes
// effect later: a lock, a bias or an exposure by hand is noted as pending here, and the processing
// of a later frame completes or sends it. The lock is the state they share: what it holds is what
// biases count from and what comes back after a flash or a bracket.
int CAEVemra::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) {
    namespace own = ae_vemra_command;
    namespace base = ae_command;
    using u8 = std::uint8_t;
    using u16 = std::uint16_t;
    using u32 = std::uint32_t;
    using Channel = AEChannel;

    // The command has a row and takes its four words, but neither the channel nor the core
    // changes.
    static constexpr auto ignored = [](Channel&, u32, u32, u32, u32) {};
    // An adapter for the order of arguments: the command has the mode before the entries, the core
    // wants the entries before the mode.
    static constexpr auto table = [](Channel& it, eCAETableType type, u16& count, u8& mode,
                                     sCAEExpGainEntry* entries) {
        return it.Core().ExposureGainTableGet(type, count, entries, mode);
    };
    // The core fills three bools, but the command's results are bytes, and a reference to bool
    // can't bind to those. So they pass through local flags.
    static constexpr auto stability = [](Channel& it, u8& stable, u8& over, u8& under) {
        bool flags[3];
        it.Core().GetStability(flags[0], flags[1], flags[2]);
        stable = flags[0], over = flags[1], under = flags[2];
    };
    static constexpr auto blanking = [](Channel& it, u16 lines, bool) {
        it.Core().SetSensorBlanking(lines, 0);
    };

    // A row may go straight to the core only if the channel keeps nothing that depends on the
    // value. A bias, for instance, has to pass through the channel, because it must also be marked
    // as pending for SendDue; sent past it, a locked exposure would not follow.
    static constexpr camera::Handlers<100> handlers{
        Row<&Channel::CmdReset>(Commands::Reset),
        Row<&Channel::CmdStreamEnded>(base::StreamEnded),
        Row<&Channel::CmdUpdateSuspend>(Commands::UpdateSuspend),
        Row<&Channel::CmdUpdateResume>(Commands::UpdateResume),
        Row<&Channel::CmdSuspendAutoResume>(base::UpdateSuspendAutoResume),
        Row<&Channel::CmdautoSuspendMaskGet>(base::suspendMaskGet),
        Row<&Channel::CmdPropertyWrite>(Commands::PropertyWrite),
        Row<&Channel::CmdPropertyRead>(Commands::PropertyRead),
        Row<&Channel::CmdProcessFreqSet>(Commands::ProcessFreqSet),
        Row<&Channel::CmdControlParamGet>(base::ControlParamGet),
        Row<&Channel::CmdMultiCamSessionSet>(base::MultiCamSessionSet),
        Row<stability>(base::StableGet),

        // The sensor.
        Row<&Channel::CmdEITBoundariesSet>(base::EITBoundariesSet),
        Row<&Channel::CmdEITBoundariesUpdate>(base::EITBoundariesUpdate),
        Row<&Channel::CmdVirtualFrameSizeSet>(base::VirtualFrameSizeSet),
        Row<&CAEAFE::SetVirtualFrameOffsets>(base::VirtualFrameOffsetsSet),
        Row<blanking>(base::ConfigurationInfoSet),
        Row<&CAEAFE::SetMinimumEIT>(base::MinimumEITSet),
        Row<&CAEAFE::SetAGCs>(base::AGCsSet),
        Row<&CAEAFE::Configure>(base::Configure),
        Row<&CAEAFE::ConfigureContextSwitch>(base::ContextSwitchConfig),
        Row<&CAEAFE::SetContextSwitchTransitionPoint>(own::ContextSwitchTransitionPointSet),
        Row<&CAEAFE::SetBinningGainLuxThreshold>(own::BinningGainLuxThresholdSet),

        // Limits.
        Row<&CAEAFE::SetMaxIntegrationTime>(base::MaxIntegrationTimeSet),
        Row<&CAEAFE::GetMaxIntegrationTime>(base::MaxIntegrationTimeGet),
        Row<&CAEAFE::SetGainCap>(base::GainCapSet),
        Row<&CAEAFE::GetGainCap>(base::GainCapGet),
        Row<&CAEAFE::SetGainCapMin>(base::GainCapMinSet),
        Row<&CAEAFE::GetGainCapMin>(base::GainCapMinGet),
        Row<&CAEAFE::SetMaxGainCapInIntegration>(base::GainCapInIntegrationSet),
        Row<&CAEAFE::GetMaxGainCapInIntegration>(base::GainCapInIntegrationGet),
        Row<&CAEAFE::SetMinEITwGainCapInMicroSec>(base::GainCapMinOffExpTimeSet),
        Row<&CAEAFE::GetMinEITwGainCapInMicroSec>(base::GainCapMinOffExpTimeGet),
        Row<&CAEAFE::SetMaxFrameRateGainLimit>(own::MaxFrameRateGainLimitSet),
        Row<&CAEAFE::GetMaxFrameRateGainLimit>(own::MaxFrameRateGainLimitGet),
        Row<&CAEAFE::SetMaxDG>(own::MaxDGSet),
        Row<&Channel::CmdExpGainTableSet>(base::ExpGainTableSet),
        Row<table>(base::ExpGainTableGet),

        // The exposure.
        Row<&CAEAFE::SetInitialEIT>(base::InitialEITSet),
        Row<&CAEAFE::GetAGC>(base::AGCGet),
        Row<&CAEAFE::SetManualMode>(base::ManualModeSet),
        Row<&Channel::CmdIntegrationTimeSet>(base::IntegrationTimeSet),
        Row<&CAEAFE::SetGain>(base::GainSet),
        Row<&Channel::CmdExposureGainSet>(base::ManualExposureGainSet),
        Row<&Channel::CmdOperationModeSet>(base::OperationModeSet),
        Row<&Channel::CmdOperationModeGet>(base::OperationModeGet),
        Row<&CAEAFE::SetLockLimits>(base::PanoAELimitSet),
        Row<&CAEAFE::SetPreFrame>(base::PreFrameSet),
        Row<&CAEAFE::GetPreFrame>(base::PreFrameGet),

        // The target, and the way there.
        Row<&CAEAFE::SetTargetBrightness>(base::TargetBrightnessSet),
        Row<&CAEAFE::GetTargetBrightness>(base::TargetBrightnessGet),
        Row<&Channel::CmdExposureBiasSet>(base::ExposureBiasSet),
        Row<&CAEAFE::GetExposureBias>(base::ExposureBiasGet),
        Row<&CAEAFE::SetStabilityToUnstable>(base::StabilityToUnstableSet),
        Row<&CAEAFE::GetStabilityToUnstable>(base::StabilityToUnstableGet),
        Row<&CAEAFE::SetStabilityToStable>(base::StabilityToStableSet),
        Row<&CAEAFE::GetStabilityToStable>(base::StabilityToStableGet),
        Row<&CAEAFE::SetConvergenceSpeed>(base::ConvergenceSpeedSet),
        Row<&CAEAFE::GetConvergenceSpeed>(base::ConvergenceSpeedGet),
        Row<ignored>(base::ConvSpeedSet),
        Row<&CAEAFE::SetGainConvergenceNormalization>(own::GainConvergenceNormalizationSet),
        Row<&CAEAFE::GetGainConvergenceNormalization>(own::GainConvergenceNormalizationGet),
        Row<&CAEAFE::EVMinusMinMaxSet>(base::EVMinusMinMaxSet),
        Row<&CAEAFE::EVMinusMinMaxGet>(base::EVMinusMinMaxGet),

        // Metering.
        Row<&CAEAFE::SetMeteringMode>(own::MeteringModeSet),
        Row<&CAEAFE::SetSceneDynamicMeteringParams>(own::DynamicSceneMeteringConfigSet),
        Row<&CAEAFE::StartSceneDynamicMetering>(own::DynamicSceneMeteringStart),
        Row<&CAEAFE::StopSceneDynamicMetering>(own::DynamicSceneMeteringStop),
        Row<&CAEAFE::SetTileWeights>(own::TileWeightsSet),
        Row<&CAEAFE::SetOutlierClipCount>(base::OutlierClipCountSet),
        Row<&CAEAFE::GetOutlierClipCount>(base::OutlierClipCountGet),
        Row<&CAEAFE::SetPseudoYWeight>(own::PseudoYWeightSet),
        Row<&CAEAFE::SetLuxCalcParams>(base::LuxCalcParamsSet),
        Row<&CAEAFE::EnableTilesMatrixMetaData>(own::TilesMatrixMetaDataEnable),
        Row<&CAEAFE::SetFDMeteringParams>(own::FDMeteringConfigSet),
        Row<&CAEAFE::GetFDMeteringParams>(own::FDMeteringConfigGet),
        Row<&CAEAFE::SetFdaeWeightMultiplier>(base::FdaeWeightMultiplierSet),
        Row<&CAEAFE::SetBodyDetection>(own::AeBodyDetectionSet),
        Row<&CAEAFE::StageDetectEnableSet>(base::StageDetectEnableSet),
        Row<&CAEAFE::StageDetectEnableGet>(base::StageDetectEnableGet),

        // Flicker.
        Row<&CAEAFE::SetFlickerDetectionData>(base::FlickerDetectionDataSet),
        Row<&Channel::CmdFlickerFreqSet>(own::FlickerFreqSet),
        Row<&Channel::CmdFlickerDetecionTuningParamsSet>(
            own::FlickerDetectionTuningParamsConfigure),

        // Flash and brackets.
        Row<&Channel::CmdMainFlashParamsSet>(base::MainFlashParamsSet),
        Row<&Channel::CmdMainFlashParamsGet>(base::MainFlashParamsGet),
        Row<&Channel::CmdManualFlashExposureSet>(base::ManualFlashExposureSet),
        Row<&CAEAFE::SetSlowSyncFlash>(base::SlowSyncFlashSet),
        Row<&CAEAFE::GetSlowSyncFlash>(base::SlowSyncFlashGet),
        Row<&Channel::CmdFlashDrop>(base::FlashDrop),
        Row<&Channel::CmdConvergeSaveAEParam>(base::ConvergeAndSaveAEParams),
        Row<&Channel::CmdBracketingParamsSet>(base::BracketingParamsSet),
        Row<&Channel::CmdUnifiedBracketingParamsSet>(base::UnifiedBracketingParamsSet),
        Row<&Channel::CmdMultiChUnifiedBracketingParamsSet>(
            base::MultiChUnifiedBracketingParamsSet),
        Row<&Channel::CmdBracketingDrop>(base::BracketingDrop),
    };
    return Intake(handlers[opcode], opcode, size, arguments);
}

void AEChannel::CmdReset() {
    ChannelCleanUp();
    // The assignment reaches only the members that Session declares. What AEChannel declares
    // itself keeps its value, so a new field that a reset has to clear belongs in Session or needs
    // a line here.
    static_cast<ae::Session&>(*this) = {};
    mains.Reset();
    pCAE->Initialize();
}

void AEChannel::CmdStreamEnded() {
    static_cast<ae::StreamWishes&>(*this) = {};
    CoreModeSet(operationMode);
}

// --- the lock ------------------------------------------------------------------------------------

void AEChannel::LockNow() {
    // A second lock changes nothing: what is held, its bias and what was set by hand stay as the
    // first one left them.
    if (lock) return;
    lock.emplace();
    // Gives IsSetByHost a real reading to compare the first locked frame with. Without a last
    // frame it starts from the defaults.
    if (lastFrame) lock->lastShown = lastFrame->shown;
    if (Flashes()) // the preview's exposure, which comes back behind it
        lock->held = pCAE->AmbientParams();
    else
        pCAE->StoreAEParams(lock->held);
    // A master takes the bias of its last regular measurement, not the newest one. If the exposure
    // was found at unity and the host has since asked for twice that, the lock notes unity, and
    // SendDue can still apply the doubled bias to what is held. A slave doesn't measure, so its
    // foundWith may be old and the core's bias is taken.
    HoldWith(masterCam ? foundWith : pCAE->GetExposureBias());
}

/// From now on biases count from what is held, which was found with this one.
void AEChannel::HoldWith(u16 bias) {
    lock->eit = lock->held.set.currentEIT;
    lock->bias = foundWith = bias;
    // Under a flash the core has to measure with a bias of unity. FSMFlashRestore calls
    // BiasRestore when the flash is over.
    if (!Flashes()) BiasRestore();
}

/// Others have set the frame's exposure.
void AEChannel::HoldShown() {
    // Needs the frame in hand, which is set only while TakeFrame runs, so a command's handler must
    // not call this. The ratio goes to the core before its parameters are stored, and the two
    // fields taken from the frame come after, or storing would overwrite them.
    const sAEMetaData& shown = frame->meta.ae;
    pCAE->SetEV0Ratio(shown.ev0Ratio); // bursts and biases count with it, too
    pCAE->StoreAEParams(lock->held);
    lock->held.set.vFrameSize = shown.vFrameSize;
    lock->held.set.sifrWeight = shown.sifrWeight;
    HoldWith(pCAE->GetExposureBias());
    lock->byHand.reset();
    // Tells SendDue that the held values are those the frames had. If the bias is still the
    // lock's, it then restores them as they are instead of computing an exposure anew from
    // lock->eit.
    lock->asShown = true;
}

/// The host sets times and gains also past this filter. Then they change, but not the number of
/// the last result.
bool AEChannel::IsSetByHost() {
    // Each call replaces lastShown, even when the answer is false, so a change is reported once.
    // Run therefore asks this first in its condition, where nothing can cut it short. With number
    // 7 before and after but another gain the answer is true, if the result is current; going from
    // 7 to 8 it is false.
    const Shown now = ShownBy(frame->meta.ae), before = std::exchange(lock->lastShown, now);
    return IsCurrent() && before[0] == now[0] && before != now;
}

/// With the next frame that counts.
void AEChannel::HeldRestore() {
    if (!lock) return;
    // What is already pending wins over what was set by hand earlier. Exactly one of the two is
    // left pending, which matters because SendDue looks at the bias first and would put off the
    // manual request. With no exposure by hand in the lock, the bias is sent again.
    if (!manualRequest && !biasPending) manualRequest = lock->byHand;
    biasPending = !manualRequest;
}

/// The frames of a rear camera that follows have the other one's exposure. What that one holds, the
/// host's bias and what was set by hand included, is to stay when this one leads. False: the frames
/// show something else, as that one isn't locked, or flashes, or has a result on its way.
bool AEChannel::LockFollow() {
    // The subtraction pairs channel 0 with the tele camera, in both directions. The comparison
    // before it keeps higher channels out, for which the unsigned difference would wrap.
    const AEChannel* const other = ch <= TELE_CAM_CH ? owner.RecordOf(TELE_CAM_CH - ch) : nullptr;
    if (other == nullptr || !other->ShowsHeld()) return false;
    HoldShown();
    biasPending = false;
    return true;
}

bool AEChannel::ShowsHeld() const {
    return lock && !biasPending && !manualRequest && State() <= STATE_AE_NORMAL && lastFrame &&
           lastFrame->counter == updatesSent;
}

/// After a measurement without it, or a stop.
void AEChannel::BiasRestore() {
    // Under a lock the core gets two biases in turn: first the one that the held exposure was
    // found with, then the host's current one. The second call is the one that stands, so the
    // order must be kept.
    if (lock) pCAE->SetExposureBiasInternal(lock->bias, biasTransition, false);
    pCAE->SetExposureBiasInternal(pCAE->GetExposureBias(), biasTransition, lock.has_value());
}

void AEChannel::CompleteLock() {
    lockPending = false;
    LockNow();
    // Comes last, so that whoever has waited finds the lock in place.
    owner.EndWait(*this, true);
}

/// The exposure that is locked is the one that the last result asks for, so the lock waits until a
/// frame shows that. Under a flash it is known already.
bool AEChannel::CmdUpdateSuspend() {
    if (!stopped && lastFrame && lastFrame->fastAF) {
        AE_ERROR("%s: Lock AE in the middle of fast AF!", NameGet());
        return false;
    }
    const bool framesFollow =
        !stopped && masterCam && lastFrame && !lastFrame->endsStream && !Flashes();
    // The difference is taken as a signed 16-bit number, so it survives the wrap of the counter:
    // with 2 sent and 65534 shown it is 4, and the lock waits. With equal numbers it is 0, and
    // only a pending bias makes it wait. If WaitForFrames declines, the lock is made at once.
    if (framesFollow && (aaa::s16(updatesSent - lastFrame->counter) > 0 || biasPending) &&
        owner.WaitForFrames(*this))
        return lockPending = true;
    LockNow();
    return true;
}

void AEChannel::Resume(bool keepExposure) {
    manualRequest.reset();
    if (std::exchange(lockPending, false)) owner.EndWait(*this, true); // it would come too late
    if (!lock) return;
    // Overwrites what was locked with the core's present state, so the restore below brings back
    // the present exposure. In a flash's states there is no restore, as the flash has its own way
    // back.
    if (keepExposure) pCAE->StoreAEParams(lock->held);
    if (State() <= STATE_AE_NORMAL) pCAE->RestoreAEParams(lock->held);
    lock.reset();
    // The next Run then requests an update of everything, even if the exposure hasn't changed.
    resumeReport = true;
}

/// A master holds its exposure while a slave starts.
bool AEChannel::CmdSuspendAutoResume(std::size_t locked, std::size_t awaited) {
    constexpr u32 longest = 120; // frames
    AEChannel* const master = owner.RecordOf(locked);
    AE_REQUIRE(master != nullptr && owner.RecordOf(awaited) != nullptr);
    if (locked == awaited) return true;
    // Locking comes first, since it can be refused during a fast focus; then nobody is noted as
    // awaited. Awaited channels add up as bits, channel 2 as 4, and each call starts the count of
    // 120 anew. RunProcess takes one off per frame it handles, whichever channel that belongs to.
    if (!master->CmdUpdateSuspend()) return false;
    owner.autoResumeChannel_ = u8(locked);
    owner.autoResumeMask_ |= 1u << awaited;
    owner.autoResumeFrames_ = longest;
    return true;
}

void AEChannel::CmdExposureBiasSet(u16 bias, u32 transition) {
    pCAE->SetExposureBias(bias, transition, lock.has_value());
    if (Flashes()) pCAE->SetExposureBiasInternal(unity, transition, false); // until its end
    biasTransition = transition;
    // While a slave is awaited, the core learns the bias but it isn't marked as pending, since the
    // master is to hold its exposure.
    if (owner.autoResumeMask_ == 0) biasPending = true;
}

bool AEChannel::CmdExposureGainSet(u32 time, u16 analogGain, u16 sensorGain, u16 ispGain,
                                   u32 frameRate, u32 tag) {
    if (State() != STATE_AE_NORMAL) {
        AE_MESSAGE("%s: AE busy, manual AE ignored.", NameGet());
        return false;
    }
    // The capture filter drops what can't be exposed, and its number would never come back.
    AE_REQUIRE(time != 0 && analogGain != 0);
    // Only noted here, and a later call replaces one not yet sent. SendDue turns it into a result
    // under a lock, after any pending bias.
    manualRequest = {time, analogGain, sensorGain, ispGain, frameRate, tag};
    return true;
}

// --- settings ------------------------------------------------------------------------------------

bool AEChannel::CmdPropertyWrite(u32 property, u32 value) {
    switch (property) {
    case AE_PROPERTY_INTERMEDIATE_GAIN:
        intermediateGain = value != 0;
        return true;
    case AE_PROPERTY_ASSUME_FACE:
        assumeFace = value != 0;
        return true;
    // With 1.5 times unity, the wide camera sets the tele camera's sensitivity to 1.5, while
    // another camera sets its own. Unity from the wide camera changes nothing, nor does a value
    // for an absent tele camera. Both fields are written because FollowLens starts from
    // restingSensitivity with each frame it follows.
    case AE_PROPERTY_EXPOSURE_SCALE:
        // The wide camera is the measure of the others. It speaks for the tele camera.
        if (AEChannel* const camera = ch != WIDE_CAM_CH ? this
                                      : value != unity  ? owner.RecordOf(TELE_CAM_CH)
                                                        : nullptr)
            camera->chConfig.sensitivity = camera->restingSensitivity = float(value) / unity;
        return true;
    case AE_PROPERTY_MODE:
        CoreModeSet(value);
        return true;
    default:
        return pCAE->PropertyWrite(property, value);
    }
}

bool AEChannel::CmdPropertyRead(u32 property, u32& value) const {
    if (property != AE_PROPERTY_ASSUME_FACE) return pCAE->PropertyRead(property, value);
    value = assumeFace;
    return true;
}

void AEChannel::CmdOperationModeGet(eAEMode& mode) const {
    u32 value = 0;
    pCAE->PropertyRead(AE_PROPERTY_MODE, value);
    mode = eAEMode{value};
}

bool AEChannel::CmdVirtualFrameSizeSet(u32 width, u32 height, u32 maxHeight, u32 clock) {
    if (!pCAE->SetVirtualFrameSize(width, height, maxHeight, clock)) return false;
    // Zero leaves the clock as it is; passed on, it would become the divisor of the line time.
    if (clock != 0) PixelClockSet(clock); // another may be chosen after the configuration
    LockedHeightsSet(height, maxHeight);
    return true;
}

bool AEChannel::CmdEITBoundariesSet(eContextSwitchConfiguration context, const sEITParams& params) {
    if (!pCAE->SetEITBoundaries(context, params)) return false;
    if (context != CONTEXT_SWITCH_CONFIG_NORMAL) return true;
    chConfig.maxFrameRate = params.maxFrameRate;
    chConfig.minFrameRate = params.minFrameRate;
    // Has to be set before PixelClockSet, which computes the line time from it.
    chConfig.lineLength = u16(params.uVirtFrmWidth);
    chConfig.minFrameLength = params.uVirtFrmHeight;
    PixelClockSet(params.uPixelClock);
    configured = params.uPixelClock != 0;
    return true;
}

void AEChannel::PixelClockSet(u32 clock) {
    chConfig.pixelClock = clock;
    // The factor gives microseconds for a clock in hertz: 4000 pixels at 400000000 make 10.
    chConfig.lineTime = aaa::quotient(float(chConfig.lineLength) * 1e6f, float(clock));
}

bool AEChannel::CmdEITBoundariesUpdate(eContextSwitchConfiguration context) {
    if (!pCAE->UpdateEITBoundaries(context)) return false;
    const sEITParams& params = *pCAE->GetEITBoundaries(context);
    // The boundaries are read back after the core's update, so flicker handling and the saved
    // heights get the new values.
    mains.pAntiFlickering.Config(params.uPixelClock, params.uVirtFrmWidth);
    LockedHeightsSet(params.uVirtFrmHeight, params.uMaxVirtFrmHeight);
    return true;
}

/// The end of a lock, or a flash, must not bring the old frame rates back.
void AEChannel::LockedHeightsSet(u32 height, u32 maxHeight) {
    const auto set = [&](sFlashAEParams& record) {
        record.virtFrmHeight = height;
        record.maxVirtFrmHeight = maxHeight;
    };
    set(beforeBracket);
    if (lock) set(lock->held);
}

bool AEChannel::CmdExpGainTableSet(eCAETableType type, u16 count, u8 mode,
                                   const sCAEExpGainEntry* table) {
    if (!pCAE->ExposureGainTableSet(ch, type, count, table, mode)) return false;
    mains.hostTable = mode != 0;
    return true;
}

void AEChannel::CmdControlParamGet(sAEControlParam* param) const {
    pCAE->GetControlParam(*param);
    // Has to follow the core's call, which fills the same record.
    param->flickerFreq = mains.Detected();
}

void AEChannel::CmdMultiCamSessionSet(const MultiCamSession& groups) {
    // Sent to one channel, this regroups all that exist, each by its own entry. Matches compares
    // these groups to find slaves.
    owner.EachRecord([&](AEChannel& each) { each.syncGroup = groups[each.ch]; });
}

bool AEChannel::CmdFlickerFreqSet(const sAEPhotometerData& data, bool apply) {
    if (!pCAE->StoreFlickerMetaData(data.status, data.count, data.freq, data.confidence,
                                    data.waveMatch))
        return false;
    // The frequency has 16 fractional bits, so 3276800 is printed as 50.
    AE_MESSAGE("Flicker frequency:%f, confidence:%d, status:%u", data.freq[0] / 65536.0,
               data.confidence[0], data.status);
    mains.Report(data, apply, lastLux, aaa::firmware_services().board());
    return true;
}
