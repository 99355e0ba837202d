// A prepared frame goes to its flow, and comes back as a finished job.

#include "camera/common/SysUtil.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/AlgoControl/FlowRequest.h"
#include "camera/filters/AlgoControl/passes.h"
#include "camera/filters/Flow/CFlowBase.h"
#include "pellum/filters/CPipe.h"
#include "pellum/objects/CFSM.h"

using namespace algo;

namespace {

using Processed = sAlgoControlProcessedFrame;

/// Takes the first entry that fits; the others keep their order.
sEntry* TakeIf(CMsgQueue& queue, auto fits) {
    sEntry* found = nullptr;
    for (std::size_t left = queue.Size(); left != 0; --left) {
        sEntry* const entry = queue.GetBuffRef();
        if (found == nullptr && fits(*entry))
            found = entry;
        else
            queue.Put(entry);
    }
    return found;
}

Processed::Hith FillHITHInfo(const NoiClrParams& noi) {
    const HithConfig& config = noi.hith;
    const sLTMBlockSize& layout = config.layout;
    return {config.planes(),
            config.localHistogram,
            static_cast<u8>(layout.thumbnailBlock.width),
            static_cast<u8>(layout.thumbnailBlock.height),
            {u16(layout.extent.width), u16(layout.extent.height)},
            sRect16::of(layout.histogramRegion),
            {noi.inWidth, noi.inHeight},
            layout.statisticsShift};
}

/// The host may change the outputs before the job ends.
u8 compressed_pictures(const sAlgoControlChDescr& d, const Frame& frame) {
    const NoiClrParams& noi = d.paramNoiClr;
    const BESParams& bes = d.paramBES;
    const auto scaled = [&](std::size_t output) {
        return bes.makes(output) && is_compressed(bes.output[output], frame.meta);
    };
    const bool still = frame.still();
    return static_cast<u8>((noi.ycc_tap(still) && noi.clrProcOutCmp) |
                           scaled(still ? IMAGE_BE_OUTPUT_STILL : IMAGE_BE_OUTPUT_0) << 1 |
                           (!still && scaled(IMAGE_BE_OUTPUT_1)) << 2);
}

/// The data that a capture has awaited for too long.
u32 given_up(const MultiPassInfo& info, u32 frameNow) {
    constexpr u32 most_ahead = 20;
    const bool late = info.bOnGoing && frameNow > u64{info.frameCount} + most_ahead;
    return late ? info.dataExp & ~info.dataAct : 0;
}

} // namespace

void CAlgoControl::MasterUpdate(Descr& d, const sMetaData& meta) {
    Shared& shared = *shared_;
    if (shared.bMSControlActive && d.bInSync && is_synchronised(meta)) {
        if (meta.masterCamPreview) shared.masterCh = d.channel;
        if (meta.masterCam) shared.statMasterCh = d.channel;
    }
    // Of more than two cameras only the active one goes on averaging frames.
    for (Descr& other : shared.chDescr)
        if (std::popcount(shared.msChannelMask) > 2 && shared.msChannelMask >> other.channel & 1 &&
            other.channel != shared.masterCh && other.syncGroupMode != 0) {
            StopTemporalFilter(other);
            other.paramNoiClr.bypassTF = true;
        }
    if (d.channel <= TELE_CAM_CH && meta.msFovRatio[d.channel] > 0)
        d.fovRatio = meta.msFovRatio[d.channel];
    const bool master = !d.bInSync || meta.masterCamPreview;
    const bool takesLead = !d.bStillCap && !std::exchange(d.ledPreview, master) && master;
    if (std::exchange(d.bMaster, master) != master && meta.frameCount != 0) {
        d.masterSwitched = true;
        shared.sharedToneBuf.Release();
    }
    if (!takesLead || meta.frameCount == 0) return;
    // The host sees both cameras as one: the tones go on, not those of when this one led last.
    NoiClrParams& noi = d.paramNoiClr;
    noi.rgbToneBuf.Release();
    noi.takenOver = shared.previewToneCurve;
    noi.curveAfresh = true;
}

void CAlgoControl::ChannelProcessInit(Descr& d, const Frame& frame) {
    const sMetaData& meta = frame.meta;
    // The flow has the settings of a frame that waits for its turn: it must leave before they
    // change.
    const auto own = [&](const sEntry& entry) { return entry.entry.buffRef.command == d.channel; };
    for (const auto& ahead : pOutgoingQ)
        OutputBufferToFlow(TakeIf(*ahead, own));
    for (std::size_t i = 0; i < IMAGE_BE_OUTPUT_TOT; ++i)
        d.paramBES.outEnable[i] |= d.paramBES.outLeftOut[i];
    if (!frame.general()) MasterUpdate(d, meta);

    const auto wanted = [&](Slot slot, int outputs) {
        return is_due(slot, meta, false) ? outputs : 0;
    };
    int outputs = 0;
    if (meta.frameCount != 0 && !d.bM2MInput && frame.video()) {
        outputs = wanted(Slot::exposure, SIDE_AE) | wanted(Slot::white_balance, SIDE_AWB) |
                  wanted(Slot::focus, SIDE_AF) | wanted(Slot::shading, SIDE_LSC);
        if (meta.masterCamPreview)
            outputs |= wanted(Slot::tone_curve, SIDE_RGB_HIST | SIDE_RGB_HIST_TO_HOST);
        if (d.bInSync && !meta.masterCam) outputs &= ~SIDE_AWB;
        // One frame alone tells focus that it may begin under a flash, which waits for it. If that
        // one is lost, as when the host lends no buffers, the next tells it.
        if (std::exchange(d.flashFocusUntold, false) && meta.strobeActive)
            frame.meta.af.flashFocusCanStart = 1;
        if (meta.af.flashFocusCanStart) outputs |= SIDE_AF;
    }
    if (d.in_pass(MULTI_PASS_MODE_FLASH_CAPTURE, 2)) outputs = SIDE_RGB_HIST;
    d.sideOutputs = static_cast<u8>(outputs);
}

sEntry* CAlgoControl::OutputEntryMake(Descr& d, const Frame& frame) {
    auto* const pEntry = static_cast<sEntry*>(msgPool->Get());
    PELLUM_CHECK(ASSERT, pEntry != 0);
    *pEntry = frame.entry;
    auto& message = pEntry->entry.buffRef;
    for (CBuffer* const buffer : std::span(message.ref, message.buffers))
        if (buffer != nullptr) buffer->Retain();

    const MultiPassInfo none;
    const MultiPassInfo& pass = d.bMultiPassPrep ? d.currMultiPassInfo : none;
    const MultiStepInfo step = d.bMultiStepPrep ? d.currMultiStepInfo : MultiStepInfo();
    extra_of<Processed>(*pEntry) = {.frameCount = frame.meta.frameCount,
                                    .size = {frame.extra.width, frame.extra.height},
                                    .reqId = static_cast<u16>(d.currHWConfigId),
                                    .mpMode = static_cast<u8>(pass.mpMode & 15),
                                    .passId = static_cast<u8>(pass.passId & 15),
                                    .msMode = static_cast<u8>(step.msMode & 15),
                                    .stepId = static_cast<u8>(step.stepId & 15),
                                    .kind = frame.extra.kind,
                                    .bRetain = frame.extra.bRetain != 0,
                                    .bMsMbnr = d.bCurrFrameMsMBNREnabled,
                                    .compressed = compressed_pictures(d, frame),
                                    .sideOutputs = d.sideOutputs,
                                    .hith = FillHITHInfo(d.paramNoiClr)};
    const auto* const tables = d.paramNoiClr.ltm.ltmBufCurr.as<sLTMMetaDataBuffer>();
    frame.meta.toneMapScale = tables != nullptr ? tables->meta.gainDownFactor : 1;
    return pEntry;
}

void CAlgoControl::OutputInOrder(Descr& d, sEntry* entry) {
    CFifo& order = *orderFifo_[d.bStillCap];
    CMsgQueue& ahead = *pOutgoingQ[d.bStillCap];
    const sMetaData& meta = metadata_of(*entry);
    const auto next = [&] { return OrderTag::of(order.PeekByIndex(0)); };
    // Depth may be on for one of a pair alone. Its frame then waits for one that has left already.
    const auto is_late = [&](const sEntry& it) {
        return in_one_pair(chDescr[it.entry.buffRef.command], d) &&
               camera::frames_between(metadata_of(it).syncTag.tag, meta.syncTag.tag) > 0;
    };
    if (!d.bStillCap && is_synchronised(meta)) OutputBufferToFlow(TakeIf(ahead, is_late));
    if (!keeps_order(d, meta)) return OutputBufferToFlow(entry);
    while (order.Size() != 0 && camera::frames_between(next().tag, meta.syncTag.tag) > 0)
        order.Get(); // that frame has gone another way
    if (order.Size() == 0 || next().tag != meta.syncTag.tag) return OutputBufferToFlow(entry);
    if (next().channel != d.channel) {
        const int rc = ahead.Put(entry);
        PELLUM_CHECK(ASSERT, !rc);
        return;
    }
    order.Get();
    OutputBufferToFlow(entry);
    if (ahead.Size() == 0) return;
    order.Get();
    OutputBufferToFlow(ahead.GetBuffRef());
}

void CAlgoControl::OutputBufferToFlow(sEntry* entry) {
    if (entry == nullptr) return;
    Descr& d = chDescr[entry->entry.buffRef.command];
    const Processed& job = extra_of<Processed>(*entry);
    PELLUM_ALGO(shared_->dbgTopicLevel[TOPIC_FRAME],
                " ch=%ld,frame=%d,ispConfig=%d,p=%d,s=%d,msMbnr=%d to flow", d.channel,
                job.frameCount, job.reqId, job.passId, job.stepId, job.bMsMbnr);
    if (!SendFrameBufferToFlow(d, *entry)) {
        PELLUM_ALGO_ERROR(debugLevel_, "%s CAlgoControl to CFLow pipe full\n", NameGet());
        ++d.frameDropped;
        return JobEnded(d, entry, false);
    }
    if (d.queue[SENT_FRAME]->Put(entry) != 0) {
        PELLUM_ALGO_ERROR(debugLevel_, "queue is full, size %zu", d.queue[SENT_FRAME]->Size());
        PELLUM_CHECK(ASSERT, 0);
    }
}

/// Waits until the flow has taken the frame, and with it the settings that were sent for it.
bool CAlgoControl::SendFrameBufferToFlow(Descr& d, sEntry& entry) {
    const Processed& job = extra_of<Processed>(entry);
    const sMetaData& meta = metadata_of(entry);
    const bool still = job.kind == FRAME_KIND_STILL && d.pStillFlow != nullptr;
    const eCAlgoControlOutput pin =
        still ? CALGOCONTROL_OUTPUT_FLOW_STILL : CALGOCONTROL_OUTPUT_FLOW;
    PELLUM_CHECK_TEXT(ASSERT, "outputPipe[outputPipeIndex] != 0", Output(d, pin) != nullptr);

    sFrameExtraInfo extra = {};
    extra.frameCount = job.frameCount;
    extra.width = job.size.width;
    extra.height = job.size.height;
    extra.passId = still ? job.passId : 0;
    extra.stepId = job.stepId;
    extra.syncCount = is_one_of_two_views(d, meta) ? meta.syncTag.chInSync : 1;
    extra.kind = job.kind;
    extra.bRetain = job.bRetain;
    extra.bMsMbnrEn = job.bMsMbnr;
    // A pyramid reads what the step before it writes, and a picture its hue map.
    const bool reads_last_step = job.last() || (job.stepId == PICTURE_STEP && meta.hr.on);
    extra.bWait = still ? meta.hr.on != 0 : job.msMode != MULTI_STEP_MODE_NONE && reads_last_step;

    const auto buffer = [&](std::size_t slot, bool wanted = true) {
        return wanted ? buffer_of(entry, slot) : nullptr;
    };
    if (!Post(d, pin,
              {buffer(CIC_BUFFER_RAW), buffer(CIC_BUFFER_METADATA),
               buffer(CIC_BUFFER_HOST_METADATA),
               buffer(CIC_BUFFER_RAW_REF, is_from_memory(meta) || meta.out.bReprocess),
               buffer(CIC_BUFFER_STAT1, meta.hr.on), buffer(CIC_BUFFER_LTM, meta.hr.on),
               buffer(CIC_BUFFER_STAT0, still)},
              extra))
        return false;
    const int rc = pellum::port::wait(mFlowAckSema, PELLUM_FOR_EVER);
    PELLUM_CHECK(ASSERT, rc == PELLUM_OK);

    if (!still) return true;
    PELLUM_ALGO(job.last() ? shared_->dbgTopicLevel[TOPIC_FRAME]
                           : shared_->dbgTopicLevel[TOPIC_MULTI_PASS],
                " ch=%ld,frame=%d pass=%d,step=%d,latency=%d,syncTag=%d,MsMBNR=%d,Wait=%d",
                d.channel, job.frameCount, job.passId, job.stepId,
                int((IspTimeCodeGet() - meta.timestamp) * 1000 / ISP_TIME_CODES_PER_MS),
                meta.syncTag.tag, job.bMsMbnr, extra.bWait);
    // The history wants its raw frame back as soon as the flow is done with it.
    if (CBuffer* const raw = std::exchange(entry.entry.buffRef.ref[CIC_BUFFER_RAW], nullptr))
        raw->Release();
    if (job.last() && is_synchronised(meta)) d.lastStillSyncTag = meta.syncTag.tag;
    return true;
}

void CAlgoControl::ProcInputStat(Descr& d, bool stillFlow, const sFlowBundle& bundle,
                                 const sFlowExtraInfo& info) {
    d.frameDropped += info.dropped;
    // The temporal filter begins anew behind a frame that was dropped.
    if (info.dropped && !stillFlow) d.paramNoiClr.tnrAverageCount = 0;
    sEntry* const entry = TakeIf(*d.queue[SENT_FRAME], [&](sEntry& it) {
        return extra_of<Processed>(it).reqId == info.ispConfigId;
    });
    // The host chooses its own pictures' numbers, which tell nothing of the camera's time.
    const bool tellsTime = !stillFlow && entry != nullptr &&
                           extra_of<Processed>(*entry).kind != FRAME_KIND_GENERAL_PROCESS;
    // Without an entry the request has been returned already.
    if (entry != nullptr) {
        const Processed& job = extra_of<Processed>(*entry);
        PELLUM_CHECK_TEXT(ASSERT, "pProcessedFrameExtra->frameCount == pFlowExtra->frameNum",
                          job.frameCount == info.frameNum);
        PELLUM_CHECK_TEXT(ASSERT, "pProcessedFrameExtra->passId == pFlowExtra->passId",
                          !stillFlow || job.passId == info.passId);
        PELLUM_CHECK_TEXT(ASSERT, "pProcessedFrameExtra->stepId == pFlowExtra->stepId",
                          job.stepId == info.stepId);
        if (!info.dropped) {
            if (stillFlow)
                ChannelStatStillProcess(d, bundle, *entry);
            else
                ChannelStatProcess(d, bundle, *entry);
            if (makes_picture(job)) CompressedSizeProcess(d, *entry);
        }
        JobEnded(d, entry, !info.dropped);
    }
    // The host may have stopped the filter that would answer, or it has nothing to go by. The
    // capture then takes what there is.
    if (const u32 missing = tellsTime ? given_up(d.currMultiPassInfo, info.frameNum) : 0) {
        PELLUM_ALGO_ERROR(debugLevel_, "ch=%ld, frame=%d goes on without %#x", d.channel,
                          d.currMultiPassInfo.frameCount, missing);
        PassDataArrived(d, missing);
    }

    if (State(d) == ALGOCTRL_RESOURCE_WAITING) return Event(d, ALGOCTRL_RESOURCE_READY);
    for (Descr& other : shared_->chDescr)
        if (&other != &d) StartWaiting(other);
    StartWaiting(d);
}

/// However it has ended: whoever waits for it is told, and its request and buffers go back.
void CAlgoControl::JobEnded(Descr& d, sEntry* entry, bool done) {
    constexpr int ticks_for_delivery = 30;
    const Processed job = extra_of<Processed>(*entry);
    const sMetaData& meta = metadata_of(*entry);
    const bool from_memory = is_from_memory(meta);
    // Statistics that are taken on the fly have told focus, whatever becomes of their frame.
    if (!done && meta.format.path == STREAMING_MODE_SIF_DMA && job.sideOutputs & SIDE_AF &&
        makes_picture(job))
        d.flashFocusUntold |= meta.af.flashFocusCanStart != 0;
    BuffRefFree(entry);
    ReturnIspClientReq(d, job.reqId);
    if (job.kind == FRAME_KIND_STILL)
        PELLUM_ALGO(std::max(debugLevel_, shared_->dbgTopicMask & 1 ? 200 : 0),
                    " done stillcap for ch=%ld, frame=%d,pass=%d,step=%d,state=%s", d.channel,
                    job.frameCount, job.passId, job.stepId, CFSM::GetLabel(d.hFSM));
    if (job.last() && job.kind == FRAME_KIND_STILL) {
        PELLUM_CHECK(ASSERT, stillCaptureInQueue);
        --stillCaptureInQueue;
        ISPPowerControl();
        if (shared_->groupBlock[true].pSyncMetaBuffer) PartnerAwait();
    }

    d.hostPictures -= job.last() && job.kind == FRAME_KIND_GENERAL_PROCESS;
    if (job.kind != FRAME_KIND_GENERAL_PROCESS && job.frameCount >= d.lastConfigChangeFrame)
        d.lastConfigChangeFrame = INVALID_FRAME_COUNT;
    const bool change_ahead = d.outputsChanged || d.lastConfigChangeFrame != INVALID_FRAME_COUNT;
    if (!change_ahead && std::exchange(d.changeAwaited, false)) CmdAcknowledge();
    if (job.last() && from_memory && std::exchange(d.endAwaited, false)) {
        if (!done) return CmdAbandon();
        ISP_delay(0, ticks_for_delivery);
        CmdAcknowledge();
    }
}

void CAlgoControl::FlushSentQueue(Descr& d) {
    const auto of_video_flow = [&](sEntry& it) {
        return extra_of<Processed>(it).kind != FRAME_KIND_STILL || d.pStillFlow == nullptr;
    };
    while (sEntry* const entry = TakeIf(*d.queue[SENT_FRAME], of_video_flow))
        JobEnded(d, entry, false);
    if (CPipe* const pipe = inputPipe_[in_.index(d.channel, 0, CALGOCONTROL_INPUT_FLOW)])
        pipe->Drop();
}

/// The flows have stopped.
void CAlgoControl::DiscardAll(Descr& d) {
    const auto own = [&](const sEntry& entry) { return entry.entry.buffRef.command == d.channel; };
    for (CMsgQueue* const queue :
         {pOutgoingQ[0].get(), pOutgoingQ[1].get(), d.queue[SENT_FRAME].get()})
        while (sEntry* const entry = TakeIf(*queue, own))
            JobEnded(d, entry, false);

    const auto discard = [&](sEntry* entry) {
        if (entry == nullptr) return;
        stillCaptureInQueue -= Frame(*entry).still();
        d.hostPictures -= Frame(*entry).general();
        BuffRefFree(entry);
    };
    for (const Queue waiting : {INPUT_FRAME, STILL_FRAME})
        while (sEntry* const entry = d.queue[waiting]->GetBuffRef())
            discard(entry);
    sEntry* const current = std::exchange(d.pCurrBuff, nullptr);
    if (current != d.held[d.bStillCap]) discard(current);
    for (sEntry*& entry : d.held)
        discard(std::exchange(entry, nullptr));
    if (std::exchange(d.pCurrHWRegConfig, nullptr) != nullptr)
        ReturnIspClientReq(d, std::exchange(d.currHWConfigId, ~0u));

    for (const auto input : {CALGOCONTROL_INPUT_FLOW, CALGOCONTROL_INPUT_FLOW_STILL})
        if (CPipe* const pipe = inputPipe_[in_.index(d.channel, 0, input)]) pipe->Drop();
    ISPPowerControl();
}
