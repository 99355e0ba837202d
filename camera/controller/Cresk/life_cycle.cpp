// A channel from its set-up over its starts and stops to its tear-down.
//
// Standby is a stop after which the sensor runs on and the channel's filters stay started: only the
// capture rests, until the next start lets it go on.

#include "camera/bases/CICBase.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/services/CMotionService.h"
#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/common/trace.h"
#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/devices/CSensorTuningParam.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/filters/AlgoControl/CAlgoControlBayerProc.h"
#include "camera/filters/AlgoControl/CAlgoControlFEStat.h"
#include "camera/filters/Algorithm/3A/CAEVemra.h"
#include "camera/filters/Algorithm/3A/CAFVemra.h"
#include "camera/filters/Algorithm/3A/CAWBVemra.h"
#include "camera/filters/Algorithm/3A/CLTMFiske.h"
#include "camera/filters/Algorithm/FingerOcclusionDetection/FOD.h"
#include "camera/filters/Algorithm/LensShading/CLSC2.h"
#include "camera/filters/LensController/CLensController.h"
#include "camera/filters/MotionCapture/CMotionCaptureZeph.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/records/exposure/tele_light.h"
#include "camera/system/CSystemConfigurator.h"
#include "camera/system/tunables/TunableManager.h"
#include "camera/wire/properties.h"
#include "pellum/link/CEnvironment.h"

using camera::FrameSource, camera::must;

// --- set-up and configuration --------------------------------------------------------------------

int CDSControllerCresk::ChannelSetup(std::size_t ch) {
    Channel& chDescr = channelInfo[ch];
    TracePoint(KTRACE_EVENT_DSC_FLOW_CHANNELSETUP);
    must(hFlow->ChannelSetup(ch, fifoDepth));
    const sImageFlowChDescr& filters = hFlow->ChannelGet(ch);
    chDescr.hAE = filters.hAE;
    chDescr.hAF = filters.hAF;
    chDescr.hAWB = filters.hAWB;
    chDescr.hLSC = filters.hLSC;
    chDescr.hLTM = filters.hLTM;
    chDescr.hGammaCurve = filters.hGammaCurve;
    sDSCChannelInfoCresk& cresk = channelInfoCresk[ch] = {};
    cresk.hFEStat = hFlow->AlgoCtrlFEStatGet(ch);
    cresk.hDPC = filters.hDpc;
    // The filters may have gone on for another channel.
    must(hFlow->Reset(ch));
    must(hAlgoControl->Reset(ch));
    must(chDescr.hAF->Reset(ch, true));
    if (chDescr.hAWB != nullptr) must(chDescr.hAWB->Reset(ch, true));

    // The raw noise filter starts with one strength for every gain.
    const std::uint8_t knob = Tuning(ch).SNFDefaultKnobGet();
    sRNFGainAdaptationTable table = {
        .count = GAIN_ADAPTATION_TABLE_ENTRIES, .gains = {}, .knobs = {}};
    table.gains.fill(0x100);
    table.knobs.fill(knob);
    hBayerProc->DPCEnable(ch, true);
    must(hBayerProc->RNFKnobSet(ch, knob));
    must(hBayerProc->RNFKnobGainAdaptationTableSet(ch, table));

    TracePoint(KTRACE_EVENT_DSC_CHBASE_SETUP);
    ChannelSetupBase(chDescr);
    must(chDescr.hIC->MultiCamFOVDeltaSet(ch, chDescr.fovDeltaX, chDescr.fovDeltaY));
    TracePoint(KTRACE_EVENT_DSC_DEFAULT_CONFIG);
    DefaultConfigurationSetup(chDescr);
    // The filters have just forgotten its partner.
    constexpr std::uint32_t in_step = 3;
    if (RunsInStep(ch)) chDescr.hIC->PropertyWrite(ch, camera::property::sync, in_step);
    if (groups.IsJoined(ch)) must(MasterSlaveControlSet(groups.joined[0], groups.joined[1]));
    if (groups.bMultiCamSession) must(GroupsAnnounce(groups.syncGroupID.data()));
    TracePoint(KTRACE_EVENT_DSC_CH_SETUP_DONE);
    return 0;
}

int CDSControllerCresk::ChannelTearDown(std::size_t ch) {
    Channel& chDescr = channelInfo[ch];
    HostFramesEnd(chDescr);
    must(FDEnd(chDescr));
    // Its sensor would wait for its master in the next session, too.
    if (RunsInStep(ch)) StepLeave(chDescr);
    const bool pairEnds = !channelInfo[ch ^ 1].IsSetUp();
    if (pairEnds) MasterChannelReset(ch); // one may be chosen without a step, too
    TemporalFilterStop(ch, chDescr.sensorRect.width, chDescr.sensorRect.height);
    StreamEndTell(chDescr); // the host may have set something for one that never began
    ChannelTearDownBase(chDescr);
    chDescr.statsLentToPartner = false;
    groups.activeChMask &= ~(1u << ch);
    // How much light the rear pair's cameras get. Its capture filter forgets that, too.
    if (camera::is_rear(ch) && pairEnds) {
        hFlow->BackEnd().hFOD->SetSyncExposureRatio(tele_exposure_ratio);
        constexpr auto usual_scale = static_cast<std::uint32_t>(256 * tele_sensitivity + 0.5f);
        must(hFlow->ChannelGet(ch).hAE->PropertyWrite(TELE_CAM_CH, AE_PROPERTY_EXPOSURE_SCALE,
                                                      usual_scale, PELLUM_FOR_EVER));
    }
    must(hFlow->ChannelTearDown(ch));
    return 0;
}

/// These filters outlive the channel's streams, and its sessions.
void CDSControllerCresk::StreamEndTell(const Channel& chDescr) {
    must(chDescr.hAE->StreamEnded(chDescr.id));
    must(chDescr.hAF->StreamEnded(chDescr.id));
}

int CDSControllerCresk::ChannelReset(std::size_t ch, std::uint32_t configNum) {
    const camera::SettingsWatch settings;
    if (const int rc = CDSControllerBase::ChannelReset(ch, configNum); rc != 0) return rc;
    const Channel& chDescr = channelInfo[ch];
    hFlow->StatAlgoControlEnable(ch, chDescr.streamingMode == camera::memory_to_memory);
    // Outputs of a stream that never began would wait for buffers that nobody lends.
    OutputsTell(chDescr);
    channelInfoCresk[ch].balanceWindows = {};
    TracePoint(KTRACE_EVENT_DSC_STAT_INIT);
    // A start does this again. Until then the engine may be another camera's.
    if (SlotIsFree(ch)) must(FEStatPipeInit(ch, *channelInfoCresk[ch].hFEStat));
    TracePoint(KTRACE_EVENT_DSC_PP_INIT);
    ProcessingPipeInit(ch);
    TracePoint(KTRACE_EVENT_DSC_CTRLLOOP_INIT);
    ControlLoopInit(ch);
    return settings.HasLost() ? -1 : 0;
}

void CDSControllerCresk::OutputsTell(const Channel& chDescr) {
    const std::size_t ch = chDescr.id;
    for (const eBackEndOutput output : {IMAGE_BE_OUTPUT_0, IMAGE_BE_OUTPUT_1})
        must(hAlgoControl->OutputStreamEnable(ch, output, chDescr.outputsOn[output], 0));
    must(hAlgoControl->OutputStreamEnable(ch, IMAGE_BE_OUTPUT_STILL, chDescr.stillOn, 0));
    must(hAlgoControl->ClrProcOutputEnable(ch, chDescr.outputsOn[chDescr.ycc], 0));
    must(hAlgoControl->StillClrProcOutputEnable(ch, chDescr.stillYccOutput.has_value()));
}

void CDSControllerCresk::OutputsRestore(Channel& chDescr, const sDSCChannelOutputs& outputs) {
    static_cast<sDSCChannelOutputs&>(chDescr) = outputs;
    OutputsTell(chDescr);
}

// --- starting ------------------------------------------------------------------------------------

auto CDSControllerCresk::StartChangeOf(const Channel& chDescr) const -> Change {
    const bool throughMemory = chDescr.streamingMode != camera::on_the_fly;
    return throughMemory && !chDescr.standby ? Change::start_dma : Change::start;
}

/// The tele camera's film and infrared frames, also the host's, enter the ISP at one input, which
/// nobody shares out.
bool CDSControllerCresk::FilmMeetsInfrared(std::size_t ch) const {
    const Channel &tele = channelInfo[TELE_CAM_CH], &infrared = channelInfo[IR_CAM_CH];
    const bool comes = infrared.started || infrared.rawReprocessEnable == FrameSource::reprocessing;
    return tele.rawReprocessEnable == FrameSource::replay &&
           ((ch == TELE_CAM_CH && comes) || (ch == IR_CAM_CH && tele.started));
}

int CDSControllerCresk::ChannelStart(std::size_t ch) {
    Channel& chDescr = channelInfo[ch];
    TracePoint(KTRACE_EVENT_CDSControllerCresk_ChannelStart);
    currentCh = ch;
    PELLUM_TRACE(debugLevel_, " CDSControllerCresk:: ch = %zu, streamingMode=%d, bAuxSclPyrEn=%d",
                 ch, chDescr.streamingMode, chDescr.bAuxSclPyrEn);
    const Change change = StartChangeOf(chDescr);
    const bool replays = chDescr.rawReprocessEnable == FrameSource::replay;
    if (chDescr.configNum == CIMAGESENSOR_CONFIG_INVALID)
        return Refuse(chDescr, "no configuration is selected");
    if (!SensorAvailable(ch) && !replays) return Refuse(chDescr, "there is no sensor");
    if (FilmMeetsInfrared(ch)) return Refuse(chDescr, "its input of the ISP is in use");
    if (chDescr.bUseSecondaryStatAF && !channelInfo[camera::partner_of(ch)].IsSetUp())
        return Refuse(chDescr, "its focus needs the partner's statistics");
    if (!RawPoolFits(chDescr)) return Refuse(chDescr, "frames don't fit the raw buffers");
    if (!chDescr.standby && !LocalRawPoolSuffices(chDescr)) // one that rests has its buffers
        return Refuse(chDescr, "its history is too deep");
    if (const char* const obstacle = CropsObstacle(chDescr)) return Refuse(chDescr, obstacle);
    // Behind a stop the host may have switched on others than before.
    if (const auto preview = chDescr.besOutSel; !chDescr.outputsOn[preview]) {
        must(DeterminePreviewScaler(chDescr));
        if (chDescr.besOutSel != preview) must(StatisticsFollowPreview(chDescr));
    }
    if (!PreviewFitsSource(chDescr))
        return Refuse(chDescr, "the preview is higher than its source");
    if (chDescr.rawReprocessEnable == FrameSource::reprocessing || !DscAccepts(ch, change))
        return Refuse(chDescr, "its stream slot is in use");
    const bool resumes = chDescr.standby;
    const sDSCChannelOutputs outputs = chDescr;
    const std::size_t depth = hTimeMachine->DepthGet(ch);
    const bool hdrLacksBands = chDescr.bStatsShared && !chDescr.bandsChosen;
    if ((!resumes && (PyramidRequest(chDescr) != 0 || ImageCaptureInit(ch) != 0)) ||
        (hdrLacksBands && VideoHdrBandsStart(chDescr) != 0)) {
        if (!resumes) hFlow->ChannelBuffersReturn(ch);
        return Refuse(chDescr, "there is no memory for its buffers");
    }

    SlotTake(ch);
    if (!resumes) PowerSet(chDescr, true);
    if (!resumes && !replays) must(PixelClockFollow(chDescr));
    if (!AnyStarted() || groups.bMirrokPair) StatisticsPipesChoose(chDescr);
    TunableManager::GetInstance()->InitRTDmaConfig(ch, false);
    hLensController->CaptureStart(ch, true);
    hLensController->ChannelStart(ch);
    hMotionCapture->StartCapture();
    hLensController->ApsMotionProcessStart(ch, true);
    must(LTMRun(chDescr, chDescr.bLSParamsSet && chDescr.ltmEnabled));
    if (chDescr.hAWB != nullptr) {
        const std::uint32_t main = chDescr.mainSetfileVersion[ch],
                            sub = chDescr.subSetfileVersion[ch];
        PELLUM_MESSAGE(debugLevel_, "ch=%d, main=0x%08x sub=0x%08x", static_cast<int>(ch), main,
                       sub);
        must(chDescr.hAWB->SetFileVersionUpdate(ch, main, sub));
    }

    SensorInterfacesConfig(chDescr);
    chDescr.started = true;
    PipelineFrequencyRequest(chDescr);
    UpdateSetFileParams(ch);
    ExposureStart(chDescr);
    MasterExposureHold(chDescr);

    TracePoint(KTRACE_EVENT_CaptureStart);
    if (!resumes) {
        ManualExposureForget(chDescr);
        CPipelineDecimationService::instance->ChannelRestart(ch);
        chDescr.hIC->CaptureStart(ch);
    }
    const int rc = DscRun(ch, change);
    hLensController->OisMotionProcessStart(ch, true);
    if (rc == 0 && !chDescr.standby) return 0;
    ChannelRest(chDescr);
    PostCameraStopConfig(chDescr);
    if (!resumes) StartUndo(chDescr, outputs, depth); // otherwise the capture hasn't woken up
    return -1;
}

void CDSControllerCresk::StartUndo(Channel& chDescr, const sDSCChannelOutputs& outputs,
                                   std::size_t depth) {
    chDescr.bStandbyRequested = false;
    DscRun(chDescr.id, Change::abandon);
    hFlow->RestoreDefautFlowConnection(chDescr.id, eImageFlowConnectionType{chDescr.flowType});
    TunableManager::GetInstance()->InitRTDmaConfig(chDescr.id, true);
    PowerSet(chDescr, false);
    StreamEndTell(chDescr); // the torch has gone out, too
    // The next try is for the same pictures and stills.
    OutputsRestore(chDescr, outputs);
    must(hTimeMachine->DepthSet(chDescr.id, static_cast<std::uint16_t>(depth),
                                FRAME_SELECTION_NEWEST));
}

/// Only the correction of distortion in tiles needs that.
bool CDSControllerCresk::PreviewFitsSource(const Channel& chDescr) const {
    if (!chDescr.besOutputHeightCheck) return true;
    const std::uint32_t most = chDescr.fesMaxOutputHeight;
    const std::uint32_t height =
        chDescr.besOutSel < 2 ? chDescr.outputConfig[chDescr.besOutSel].height : most;
    PELLUM_TRACE(debugLevel_, " maxFESOutH=%d,BESOutH=%d", most, height);
    return height <= most;
}

void CDSControllerCresk::PowerSet(const Channel& chDescr, bool on) {
    CPowerSupply* const supply = CPowerSupply::instance;
    if (supply == nullptr) return;
    if (on) {
        supply->TurnOnPower(chDescr.id, POWER_RAIL_ALL);
        supply->WaitHWReady();
    } else {
        supply->TurnOffPower(chDescr.id, POWER_RAIL_ALL);
    }
    chDescr.hIC->SensorPoweredSet(on);
}

/// The hardware's priorities depend on whether each of the two statistics pipes reads from memory.
void CDSControllerCresk::StatisticsPipesChoose(const Channel& chDescr) {
    if (groups.activeChCnt() < 2) groups.bMirrokPair = false;
    std::uint32_t mask = groups.activeChMask | 1u << chDescr.id;
    if (groups.bMirrokPair) {
        PELLUM_WARNING(debugLevel_, "activeChCnt %d activeChMask %x activeSyncGroupChMask %x",
                       groups.activeChCnt(), groups.activeChMask, groups.activeSyncGroupChMask[0]);
        mask = camera::front_cameras;
    }

    const std::uint32_t wanted = chDescr.WantedStreamingMode();
    bool onTheFly[2] = {true, true};
    for (const Channel& member : Channels()) {
        if (!camera::has_channel(mask, member.id)) continue;
        const std::uint32_t mode = wanted != camera::no_override
                                       ? member.PossibleStreamingMode(wanted)
                                       : hFlow->FlowStreamingModeGet(member.id);
        const std::size_t pipe = camera::slot_of(member.id);
        onTheFly[pipe] = mode != camera::memory_to_memory;
        PELLUM_MESSAGE(debugLevel_, "ch %zu pipe %u, stats - %s %s", member.id,
                       static_cast<unsigned>(pipe), onTheFly[0] ? "OTF" : "M2M",
                       onTheFly[1] ? "OTF" : "M2M");
    }
    pSysConfigurator->IspHPerfBlockInit(chDescr.id, onTheFly[0], onTheFly[1],
                                        chDescr.bStatsShared || groups.bMirrokPair);
}

/// A slave that joins a running master starts from the master's exposure, which rests meanwhile.
void CDSControllerCresk::MasterExposureHold(const Channel& chDescr) {
    constexpr std::uint16_t exposure_slot = 5;
    const std::size_t ch = chDescr.id;
    if (!camera::is_rear(ch) || !msSyncActive) return;
    const std::size_t master = pSysConfigurator->StatsMasterModeGet() != CISP_STATS_MASTER_OFF
                                   ? pSysConfigurator->StatsMasterGet()
                                   : CSystemConfigurator::MasterChannelGet(ch);
    if (master == ch || !camera::is_rear(master) || !channelInfo[master].started ||
        channelInfo[master].aeSuspended)
        return;

    CPipelineDecimationService& decimation = *CPipelineDecimationService::instance;
    int index = -1, table = -1;
    std::uint32_t pattern = 1, period = 1;
    decimation.GetConfigSetting(exposure_slot, index, table, pattern, period);
    decimation.AddOrModifyOneConfig(exposure_slot, 1, 1);
    must(channelInfo[master].hAE->UpdateSuspendAutoResume(ch, master, ch, true));
    decimation.AddOrModifyOneConfig(exposure_slot, pattern, period);
}

/// What the host has set by hand is for streams whose exposure isn't automatic.
void CDSControllerCresk::ManualExposureForget(const Channel& chDescr) {
    constexpr std::uint32_t no_time = ~0u;
    constexpr std::uint16_t no_gain = 0xFFFF;
    if (chDescr.ExposureIsAutomatic())
        chDescr.hIC->ManualExposureGainSet(chDescr.id, no_time, no_gain, no_gain, no_gain, 0, 0,
                                           true);
}

// --- stopping ------------------------------------------------------------------------------------

void CDSControllerCresk::ChannelRest(Channel& chDescr) {
    hLensController->OisMotionProcessStart(chDescr.id, false);
    hMotionCapture->StopCapture();
    hLensController->CaptureStart(chDescr.id, false);
    chDescr.started = false;
}

int CDSControllerCresk::ChannelStop(std::size_t ch, bool standby) {
    Channel& chDescr = channelInfo[ch];
    PELLUM_MESSAGE(debugLevel_, "CH = %zu", ch);
    currentCh = ch;
    const Change change = standby ? Change::standby : Change::stop;
    if (!DscAccepts(ch, change)) return Refuse(chDescr, "its stream slot can't rest now");
    if (standby && chDescr.hIC->StreamingModeSet(ch, STREAMING_MODE_STANDBY, true) != 0)
        return Refuse(chDescr, "its capture takes no commands now");

    if (chDescr.started) ChannelRest(chDescr); // in standby it does already
    chDescr.capturePreparedUntil = 0;
    if (!standby) {
        // The outputs stay configured, and may just be switched on again.
        must(DeterminePreviewScaler(chDescr));
        if (chDescr.quadraMode == 1) MainFlashLimit(chDescr); // it was for slower frames
        static_cast<sDSCChannelStream&>(chDescr) = {};
    }
    chDescr.bStandbyRequested = standby;
    const int rc = DscRun(ch, change);
    // A rest cuts off a burst that is under way. One that waits would come when nobody expects it.
    if (standby) {
        chDescr.hIC->PropertyWrite(ch, camera::property::flash_unmeasured, 0);
        chDescr.hAE->BracketingDrop(ch);
        chDescr.hAF->PropertyWrite(ch, camera::property::burst_hold, 0, PELLUM_FOR_EVER);
    }

    if (!standby)
        hFlow->RestoreDefautFlowConnection(ch, eImageFlowConnectionType{chDescr.flowType});
    if (ch == IR_CAM_CH) groups.bMirrokPair = false;
    if (groups.Leave(ch)) chDescr.multiCamEnabled = false;
    TunableManager::GetInstance()->InitRTDmaConfig(ch, true);
    pSysConfigurator->PMPBandWidthUpdate(); // the last frame may never have ended
    PostCameraStopConfig(chDescr);
    chDescr.hIC->WaitDeviceReady(ch, CIC_DEVICE_SENSOR);
    if (standby) return rc;
    StreamEndTell(chDescr);
    // The curve that was held has gone with the stream.
    if (chDescr.toneCurveSuspended && chDescr.toneCurveEnabled) must(ToneCurveHold(chDescr, false));
    PowerSet(chDescr, false);
    return rc;
}

// --- frames from the host ------------------------------------------------------------------------

/// The sensor's stream may start again without a new configuration.
void CDSControllerCresk::StreamRestore(Channel& chDescr) {
    if (chDescr.streamGeometry) {
        static_cast<sDSCFrameGeometry&>(chDescr) = *chDescr.streamGeometry;
        chDescr.streamGeometry.reset();
        must(chDescr.hIC->PreviewScalerSet(chDescr.id, chDescr.besOutSel));
    }
    DetermineFlowType(chDescr);
    must(hBayerProc->SBSEnable(chDescr.id, chDescr.bSBSEnabled));
    must(chDescr.hIC->StreamingModeSet(chDescr.id, STREAMING_MODE_OTF, true));
    chDescr.bProcWindowUpdate = true; // the capture filter has those of the host's frames
}

/// A replay that was never started would take the next session's first stream.
void CDSControllerCresk::HostFramesEnd(Channel& chDescr) {
    const std::size_t ch = chDescr.id;
    if (chDescr.rawReprocessEnable == FrameSource::reprocessing) RawReprocessEnable(ch, false);
    if (chDescr.rawReprocessEnable == FrameSource::replay)
        chDescr.hIC->Replay(ch, "", 0, false, REPLAY_INPUT_NUMBERED_FILES, "", nullptr, nullptr);
}

int CDSControllerCresk::RawReprocessEnable(std::size_t ch, bool enable) {
    Channel& chDescr = channelInfo[ch];
    currentCh = ch;
    const Change change = enable ? Change::start_raw : Change::stop_raw;
    // In direct mode the machine knows nothing of streams, resting or not.
    const bool streams =
        chDescr.started || (chDescr.standby && pSysConfigurator->SysConfigGet()->directMode);
    if (chDescr.configNum == CIMAGESENSOR_CONFIG_INVALID)
        return Refuse(chDescr, "no configuration is selected");
    if (streams || enable == (chDescr.rawReprocessEnable == FrameSource::reprocessing) ||
        !DscAccepts(ch, change))
        return Refuse(chDescr, "raw reprocessing can't begin or end now");
    if (enable && ch == IR_CAM_CH && FilmMeetsInfrared(ch))
        return Refuse(chDescr, "its input of the ISP is in use");

    if (enable) SlotTake(ch);
    chDescr.rawReprocessEnable = enable ? FrameSource::reprocessing : FrameSource::sensor;
    chDescr.bStandbyRequested = false;
    const sDSCChannelOutputs outputs = chDescr;
    const int rc = DscRun(ch, change);
    if (enable && rc != 0) {
        chDescr.rawReprocessEnable = FrameSource::sensor;
        DscRun(ch, Change::abandon);
        StreamRestore(chDescr);
        OutputsRestore(chDescr, outputs);
        return rc;
    }
    if (enable) {
        chDescr.hIC->CaptureStart(ch);
        if (!chDescr.standby) pSysConfigurator->LoadRawReprocessingTunables(ch);
    } else {
        if (!chDescr.standby) pSysConfigurator->UnloadRawReprocessingTunables(ch);
        hFlow->RestoreDefautFlowConnection(ch, eImageFlowConnectionType{chDescr.flowType});
        StreamRestore(chDescr);
    }
    // The histories are the pictures' from now on, or the world's again; a stream keeps its own.
    CEnvironment::instance->reprocessMode = std::ranges::any_of(Channels(), [](const Channel& it) {
        return it.rawReprocessEnable == FrameSource::reprocessing;
    });
    CLensService::instance->ResetLenXY(ch);
    if (!AnyStarted()) CMotionService::instance->Reset();
    return rc;
}
