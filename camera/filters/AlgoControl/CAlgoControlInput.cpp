// Frames come in: they are queued, and started when it is their turn.

#include "camera/common/SysUtil.h"
#include "camera/common/rpc/CRPCClient.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/AlgoControl/passes.h"
#include "camera/filters/AlgoControl/slaves.h"
#include "camera/filters/AlgoControl/tuning.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/objects/CFSM.h"

using namespace algo;

namespace {

void HighlightRecoveryDecide(const sAlgoControlChDescr& d, sMetaData& meta, UseCase use,
                             std::span<CBuffer*> ref, int level) {
    if (!meta.isSifrOn) {
        if (std::exchange(meta.hr.on, 0))
            PELLUM_ALGO_ERROR(level, "ch %zu HR cannot be on for non SIFR config!!", d.channel);
        return;
    }
    const bool inputs =
        ref.size() > CIC_BUFFER_STAT1 && ref[CIC_BUFFER_LTM] && ref[CIC_BUFFER_STAT1];
    const auto* const bracket = BracketOf(d, meta);
    meta.hr.on = meta.hr.on && inputs && d.paramRaw.hrEnable[use] &&
                 (bracket == nullptr || bracket->hrEnable != 0);
    // The frame may carry an older table than the newest.
    if (const auto* const shading = ref.size() > CIC_BUFFER_LSC
                                        ? record_in<sLensShadingMeta>(ref[CIC_BUFFER_LSC])
                                        : nullptr) {
        const u32 gain = shading->profile.layout.normGain;
        meta.lsNormGain = d.paramRaw.lscEnable ? gain : LSC_UNIT_GAIN;
        if (!meta.onTheFlyStats) meta.statGain = gain; // their table stays on
    }
    AdjustAWBForHR(meta);
}

void PendingOutputsEnable(sAlgoControlChDescr& d, u32 frame) {
    BESParams& bes = d.paramBES;
    for (std::size_t i = 0; i < std::size(d.pendingEnable); ++i) {
        if (!d.pendingEnable[i] || frame < *d.pendingEnable[i]) continue;
        d.pendingEnable[i].reset();
        (i < IMAGE_BE_OUTPUT_TOT ? bes.outEnable[i] : d.paramNoiClr.streamYCCTapEnable) = true;
        bes.auxOutRequested = bes.outEnable[0] && bes.outEnable[1];
        d.outputsChanged = true;
    }
}

void StepsDecide(const sAlgoControlChDescr& d, sMetaData& meta, eFrameKind kind) {
    constexpr std::size_t focus_by_blur = 6; // of the focus filter's switches
    const BESParams& bes = d.paramBES;
    // A picture of the host's is nothing that the camera sees.
    const bool still = kind == FRAME_KIND_STILL, seen = kind != FRAME_KIND_GENERAL_PROCESS;
    meta.out.vioEnable = seen && d.vioEnable && is_due_by_count(Slot::odometry, meta, false);
    meta.out.pyramidEnable = seen && meta.masterCamPreview && is_due(Slot::pyramid, meta, false);
    meta.out.blurRequest = meta.af.newStats[focus_by_blur];
    meta.out.blurEnable = meta.out.blurRequest && is_due(Slot::blur, meta, false);
    const bool has_output = bes.outEnable[0] || bes.outEnable[1] || d.paramNoiClr.ycc_tap(still);
    meta.proc.genPyramid = !still && !is_from_memory(meta) && meta.masterCamPreview &&
                           bes.pyrEnable && has_output &&
                           (meta.out.vioEnable || meta.out.pyramidEnable || meta.out.blurEnable);
    meta.proc.bGenHuemap = meta.hr.on;

    eMultiStepMode mode = meta.hr.on ? MULTI_STEP_MODE_HUEMAP : MULTI_STEP_MODE_NONE;
    if (bes.bVIOReplay) mode = MULTI_STEP_MODE_NONE;
    meta.proc.msMode = static_cast<u8>(mode);
    meta.proc.stepCount = maxSteps[mode];
    meta.proc.stepId = 0;

    sMultiPassProcessing passes = passes_of(meta);
    if (!still || bes.bVIOReplay || passes.multiPassMode >= MULTI_PASS_MODE_TOT) passes = {};
    passes.passCount = maxPasses[passes.multiPassMode] & 15;
    meta.tm.multiPass = passes.word();
}

/// Stills are rare, so they are always told of.
int level_for(bool still, const Shared& shared) {
    constexpr int with_details = 200;
    return still ? with_details : shared.dbgTopicLevel[TOPIC_FRAME];
}

/// A slave is told what its master's preview shows.
void FieldOfViewUpdate(sAlgoControlChDescr& d, const Shared& shared, sMetaData& meta) {
    if (!d.bMaster) {
        const std::size_t master =
            d.channel == IR_CAM_CH ? RGB_CAM_CH : CSystemConfigurator::MasterChannelGet(d.channel);
        if (master >= shared.chDescr.size()) return;
        const sBTRect& seen = meta.proc.previewMasterFOVInRaw =
            shared.chDescr[master].previewFOVInRaw;
        PELLUM_ALGO(shared.debugLevel,
                    " ch=%ld, frame=%d, masterCh=%ld, previewMasterFOVInRaw:%d %d %dx%d", d.channel,
                    meta.frameCount, master, seen.x, seen.y, seen.width, seen.height);
        return;
    }
    if (CProcWindowService::instance == nullptr || !d.bInSync) return;
    sBTRect& view = d.previewFOVInRaw;
    CProcWindowService::instance->MapAbsoluteRect(
        meta.channel, DOMAIN_FES, DOMAIN_SENSOR,
        &meta.zoom.windows.outputCrop[std::min<u8>(meta.zoom.option, 2)], &view, meta.frameCount,
        false);
    if (meta.binW != 0) view.width *= 2 * meta.binW;
    if (meta.binH != 0) view.height *= 2 * meta.binH;
    PELLUM_ALGO(shared.debugLevel, " ch=%ld, frame=%d, binW/H=%d %d. previewFOVInRaw:%d %d %dx%d",
                d.channel, meta.frameCount, meta.binW, meta.binH, view.x, view.y, view.width,
                view.height);
}

/// Stills of a flash, of a bracket and of a slave take a white balance that was made for them.
void WhiteBalanceChoose(sAlgoControlChDescr& d, const Shared& shared, sMetaData& meta) {
    const bool slave_flash = d.bStillCap && meta.strobeActive && is_synchronised(meta) &&
                             shared.bMSControlActive && !meta.masterCam && !meta.masterCamPreview;
    const u32 lit = meta.flash.mainFlashFired;
    if (slave_flash && belongs_to(shared.master().awbData, meta.frameCount, meta.syncTag.tag, lit))
        d.awbData = shared.master().awbData;

    const sAWBMetaData& cached = d.awbData;
    if (d.bStillFlash) {
        if (belongs_to(cached, meta.frameCount,
                       meta.syncTag.msEnabled ? meta.syncTag.tag : INVALID_FRAME_COUNT, lit))
            take_white_balance(meta, cached);
        std::ranges::copy(meta.awb.gains, meta.wbGains);
    }
    if (!meta.tm.bApplyReflowAWB || d.bAWBSuspend) return;
    const int level = shared.dbgTopicLevel[TOPIC_REFLOW];
    if (cached.frameCount <= meta.frameCount) {
        ReplaceAWBwithOneFrame(meta, cached, level);
        PELLUM_ALGO(
            level,
            " Reflow: Using previous single frame: %u awb for current frame %u with single pass\n",
            cached.frameCount, meta.frameCount);
    } else {
        PELLUM_ALGO(level,
                    " Reflow: cached AWB is not ready. Cached awb frame %u, current frame %u \n",
                    cached.frameCount, meta.frameCount);
    }
}

} // namespace

bool CAlgoControl::ProcInputFrame(Descr& d, std::span<CBuffer*> ref, sFrameExtraInfo extra) {
    PELLUM_CHECK_TEXT(ASSERT, "ref[1] != 0",
                      ref.size() > CIC_BUFFER_METADATA && ref[CIC_BUFFER_METADATA]);
    sMetaData& meta = *static_cast<sMetaData*>(ref[CIC_BUFFER_METADATA]->DataPointer());
    ++d.bufRecvd;
    meta.proc.arrivalTime = IspTimeCodeGet();
    if (meta.format.path == STREAMING_MODE_REPROCESS)
        extra.kind = shared_->reprocessAsStill && !d.paramBES.bVIOReplay ? FRAME_KIND_STILL
                                                                         : FRAME_KIND_PREVIEW;
    const bool still = extra.kind == FRAME_KIND_STILL;
    if (still) shared_->syncStillMask = extra.syncMask;
    PELLUM_MESSAGE(level_for(still, *shared_),
                   "ch=%ld,frame=%d,StatMS=%d,prevMS=%d,syncTag=%d,flash=%d,hrOn=%d,state=%d,"
                   "mpOnGoing=%d,msOnGoing=%d",
                   d.channel, meta.frameCount, meta.masterCam, meta.masterCamPreview,
                   meta.syncTag.tag, meta.strobeActive, meta.hr.on, State(d),
                   d.currMultiPassInfo.bOnGoing, d.currMultiStepInfo.bOnGoing);

    const UseCase use = use_case_of(still);
    const auto* const bracket = BracketOf(d, meta);
    extra.bMsMbnrEn =
        bracket != nullptr
            ? bracket->mbnrMode == CISP_MBNR_MODE_MULTI_SCALE
            : d.paramRaw.mbnrEnable[use] && d.paramRaw.mbnr[use].mode == CISP_MBNR_MODE_MULTI_SCALE;
    if (d.queue[still ? STILL_FRAME : INPUT_FRAME]->Put(d.channel, ref.size(), ref.data(),
                                                        sizeof(extra), &extra) != 0) {
        PELLUM_ALGO_ERROR(debugLevel_, "Input queue full,ch=%ld,frame=%d,still=%d\n", d.channel,
                          meta.frameCount, still);
        return false;
    }
    if (is_from_memory(meta)) d.goAwaitsFrame = false;
    stillCaptureInQueue += still;
    d.stillReq += still;
    d.hostPictures += extra.kind == FRAME_KIND_GENERAL_PROCESS;
    // Frames that never left have left their tags behind.
    if (keeps_order(d, meta) &&
        orderFifo_[still]->Put(OrderTag::of(d.channel, meta).pointer()) != 0)
        orderFifo_[still]->Flush();
    HighlightRecoveryDecide(d, meta, use, ref, debugLevel_);
    if (extra.kind != FRAME_KIND_GENERAL_PROCESS) PendingOutputsEnable(d, meta.frameCount);
    StepsDecide(d, meta, extra.kind);
    ISPPowerControl();

    if (State(d) == ALGOCTRL_READY && StartOfFrameInit(d, still)) Event(d, ALGOCTRL_BUFFER);
    return true;
}

/// Either may have been lost on its way here.
bool CAlgoControl::PairedStillMayStart(const Descr& d, const sMetaData& meta) const {
    const auto is_older = [](u32 tag, u32 than) {
        constexpr u32 range = 1 << 24;
        return (than - tag - 1) % range < range / 2;
    };
    const Descr& partner = chDescr[d.channel ^ 1];
    const auto wont_come = [&](u32 tag) {
        if (partner.currMultiPassInfo.bOnGoing) return false;
        if (const sEntry* const next = partner.queue[STILL_FRAME]->PeekByIndex(0))
            return is_older(tag, metadata_of(*next).syncTag.tag);
        return IspTimeCodeGet() - meta.proc.arrivalTime > longest_wait_for_partner;
    };
    const Shared::StillPair& pair = shared_->stillPair;
    const u32 tag = meta.syncTag.tag;
    if (meta.masterCamPreview) return pair.followed || wont_come(*pair.tag);
    const bool masterWasHere =
        pair.tag && (is_older(tag, *pair.tag) || (tag == *pair.tag && !pair.followed));
    return masterWasHere || wont_come(tag);
}

/// The cameras of a group take turns, the master first.
bool CAlgoControl::MayStart(Descr& d, const sMetaData& meta, bool still) {
    constexpr std::size_t most_in_turn = 5;
    Shared& shared = *shared_;
    const CMsgQueue& ahead = *pOutgoingQ[still];
    const std::size_t waiting = d.queue[INPUT_FRAME]->Size();
    if (!is_synchronised(meta) || !shared.bMSControlActive) {
        if (d.channel != TELE_CAM_CH || ahead.Size() == 0) return true;
        // Its own preview ahead leaves beside the wide camera's. Where depth is on for one of them
        // alone, that one has left already, or is what waits: nothing would ever end the wait.
        const Descr& partner = chDescr[WIDE_CAM_CH];
        const bool partnerComes =
            partner.held[false] != nullptr || partner.queue[INPUT_FRAME]->Size() != 0;
        const bool ownAhead = ahead.PeekByIndex(0)->entry.buffRef.command == d.channel;
        if (!still && !(ownAhead && partnerComes)) return true;
        PELLUM_ALGO(level_for(still, shared), " pOutgoingQ->Size() %zu", ahead.Size());
        return false;
    }

    const bool paired = still && meta.syncTag.chInSync <= 2;
    u8& last = shared.lastProcessedCh[still];
    bool bOk = last != d.channel;
    if (paired)
        bOk = PairedStillMayStart(d, meta);
    else if (!bOk && !still && meta.masterCamPreview)
        bOk = shared.masterCh != d.channel;
    else if (still && !meta.masterCamPreview && d.bInSync)
        bOk = shared.processedChMaskStill >> shared.masterCh & 1;
    if (!bOk && !still && waiting > most_in_turn) {
        PELLUM_WARNING(debugLevel_, "more than 5 frames are accumulated");
        bOk = true;
    }
    if (ahead.Size() != 0) {
        const std::size_t leads = ahead.PeekByIndex(0)->entry.buffRef.command;
        bOk = leads != d.channel;
        PELLUM_ALGO(level_for(still, shared), " pMetaDataOutgoing->channel %d chId %zu", int(leads),
                    d.channel);
    }
    if (!bOk && paired) PartnerAwait();
    // A slave's still needs results of its master's passes: the master's turn ends with the last.
    const eMultiPassMode mode = pass_mode_of(meta);
    if (bOk && mode != MULTI_PASS_MODE_FLASH_CAPTURE &&
        mode != MULTI_PASS_MODE_PRESERVE_PEDESTAL_CAPTURE)
        last = static_cast<u8>(d.channel);
    PELLUM_ALGO(level_for(still, shared),
                " frame=%d,ch=%zu,masterCh %d,lastProcessedChStill 0x%x,processedChMaskStill "
                "0x%x,bOk %d,sync %d ",
                meta.frameCount, d.channel, int(shared.masterCh), shared.lastProcessedCh[true],
                shared.processedChMaskStill, bOk, meta.syncTag.tag);
    return bOk;
}

void CAlgoControl::PartnerAwait() {
    constexpr u64 margin = 100;
    partnerTimer_.Start(u32(longest_wait_for_partner / ISP_TIME_CODES_PER_MS + margin));
}

/// A still whose partner never came.
void CAlgoControl::FlushStaleStill() {
    constexpr std::int32_t most_behind = 10, newer = 1 << 23;
    const sEntry* const oldest = pOutgoingQ[true]->PeekByIndex(0);
    const u32 newest = chDescr[WIDE_CAM_CH].lastStillSyncTag;
    if (oldest == nullptr || newest == 0) return;
    const sMetaData& meta = metadata_of(*oldest);
    // It may be much newer than the last still that has left.
    const std::int32_t behind = camera::frames_between(meta.syncTag.tag, newest);
    if (behind <= most_behind || behind >= newer) return;
    PELLUM_ALGO_ERROR(debugLevel_, "Flush outgoing Q: ch=%d, frame=%d, tag=%d,%d", meta.channel,
                      meta.frameCount, meta.syncTag.tag, newest);
    OutputBufferToFlow(pOutgoingQ[true]->GetBuffRef());
}

void CAlgoControl::FrameFlagsSet(Descr& d, const Frame& frame) {
    const RawParams& raw = d.paramRaw;
    const sMetaData& meta = frame.meta;
    const bool still = frame.still();
    d.bStillCap = still;
    d.bMultiPassPrep = pass_mode_of(meta) != MULTI_PASS_MODE_NONE;
    d.bMultiStepPrep = false;
    // Stills and what the host sends have whole lines.
    d.bCurrFrameDualRsclEnabled = frame.video() && !frame.from_memory() && raw.bDualRsclEnabled;
    d.bCurrFrameSBSEnabled = raw.bSBSEnabled || (still && meta.projector.kind != 1);
    d.bStillFlash =
        still && meta.strobeActive && meta.flash.mainFlashFired != 0 && meta.flash.flashState == 1;
    d.bGenPyramid = meta.proc.genPyramid != 0;
}

/// For the oldest frame of that kind. True: it is to be prepared now.
bool CAlgoControl::StartOfFrameInit(Descr& d, bool still) {
    // Nothing comes between a frame's steps; previews may come between a still's passes.
    if (d.currMultiStepInfo.bOnGoing || (still && d.currMultiPassInfo.bOnGoing)) return false;
    const Frame frame(*d.queue[still ? STILL_FRAME : INPUT_FRAME]->PeekByIndex(0));
    sMetaData& meta = frame.meta;
    Shared& shared = *shared_;
    const sProcessingMeta& proc = meta.proc;
    const bool bOk = MayStart(d, meta, still);
    if (still && d.channel == TELE_CAM_CH) FlushStaleStill();
    if (!bOk) {
        PELLUM_ALGO(
            shared.dbgTopicLevel[TOPIC_FRAME],
            " Not ready yet!frame=%d,ch=%ld,mpMode=%d,msMode=%d,still=%d,prevMS=%d,statMS=%d,"
            "syncTag=%d",
            meta.frameCount, d.channel, pass_mode_of(meta), proc.msMode, still,
            meta.masterCamPreview, meta.masterCam, meta.syncTag.tag);
        return false;
    }

    FrameFlagsSet(d, frame);
    WhiteBalanceChoose(d, shared, meta);
    if (!frame.general()) FieldOfViewUpdate(d, shared, meta);
    TopicLevelsSet(d);
    const int level = level_for(still, shared);
    PELLUM_MESSAGE(level,
                   "frame=%d,ch=%ld,mp=%d,ms=%d,still=%d,prevMS=%d,statMS=%d,syncTag=%d,"
                   "chInSync=%d,gdc=%d",
                   meta.frameCount, d.channel, pass_mode_of(meta), proc.msMode, still,
                   meta.masterCamPreview, meta.masterCam, meta.syncTag.tag, meta.syncTag.chInSync,
                   0);
    PELLUM_MESSAGE(level,
                   "frame=%d,ch=%ld,flash=%d,%d,hrOn=%d,brM=%d,PB=%d,BC=%d,SIFR=%d,genHue=%d,"
                   "bNightMode=%d,bGenPyramid=%d",
                   meta.frameCount, d.channel, meta.strobeActive, d.bStillFlash, meta.hr.on,
                   meta.ae.bracketMode, meta.ae.preBracket, meta.ae.bracketingCapture,
                   meta.isSifrOn, proc.bGenHuemap, passes_of(meta).secondBracketForm,
                   d.bGenPyramid);
    if (still && CRPCClient::instance != nullptr)
        CRPCClient::instance->TracePost2Host(d.channel, 7, 3, meta.frameCount, 0, 0);
    if (d.bMultiPassPrep) MultiPassInfoInit(d, meta);
    TuningParamsUpdate(d, meta, debugLevel_);
    return !d.bMultiPassPrep || d.currMultiPassInfo.dataExp == d.currMultiPassInfo.dataAct;
}

bool CAlgoControl::StartWaiting(Descr& d) {
    if (State(d) != ALGOCTRL_READY) return false;
    if (ContinueCapture(d)) return true;
    const bool still = d.queue[STILL_FRAME]->Size() != 0 && !d.currMultiPassInfo.bOnGoing;
    if (!still && d.queue[INPUT_FRAME]->Size() == 0) return false;
    if (!StartOfFrameInit(d, still)) return false;
    Event(d, ALGOCTRL_BUFFER);
    return true;
}
