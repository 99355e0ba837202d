// Frames of the history, and live frames with a trigger, go out as stills.

#include "camera/common/rpc/CRPCClient.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/filters/TimeMachine/host_blocks.h"
#include "camera/filters/TimeMachine/passes.h"
#include "camera/records/host/sections_3a.h"
#include "pellum/objects/CFSM.h"
#include "pellum/port/port.h"

namespace {

/// The frames of a bracket are coloured alike, so that the host can merge them.
void take_settings(sMetaData& still, const sMetaData& reference) {
    still.awb = reference.awb;
    std::ranges::copy(reference.wbGains, still.wbGains);
    still.lsNormGain = reference.lsNormGain;
    still.lsGainForWBG = reference.lsGainForWBG;
}

/// A burst's order may still wait for its frames. A photograph that comes before them isn't kept.
bool is_kept(const CaptureParams& order, const sMetaData& still) {
    return order.bStillCap && (IsBracketFrame(still) || !HasCaptureTrigger(still));
}

void trace_still(std::size_t channel, const sMetaData& still) {
    constexpr std::uint32_t code = 7, sub_code = 2;
    const sWordPair time = sWordPair::of(still.timestamp);
    if (CRPCClient* const client = CRPCClient::instance)
        client->TracePost2Host(channel, code, sub_code, still.frameCount, time.low, time.high);
}

} // namespace

// --- which frames --------------------------------------------------------------------------------

void CTimeMachine::CmdSnapShot(const Head& head, u32& result, const sTimeMachineSnapShot& request) {
    const std::size_t channel = head.channel & 0xFFFF;
    result =
        DescrOf({channel, true}) == nullptr || !SnapShotServe(channel, {request, 1u << channel});
}

/// A burst's frames may be coming, or be still to come. They keep their numbers and their colours.
bool CTimeMachine::SnapShotServe(std::size_t channel, const SnapShotOrder& order) {
    const sTimeMachineSnapShot& request = order.request;
    Descr& descr = chDescr[channel];
    if (request.multiBit != 0 && request.numOfReqFrames > request.maxEntries) {
        CAMERA_REFUSE("%s: a snapshot of %d frames", NameGet(), request.numOfReqFrames);
        return false;
    }
    if (CFSM::Get(descr.hMultiPassFSM) != TM_MULTIPASS_IDLE) {
        PELLUM_ERROR(debugLevel_, "Previous capture in progress. Discard capture request!\n");
        return false;
    }
    // Those of a group count together.
    const auto total = [&](u32 Descr::*count) {
        u32 sum = 0;
        for (const Descr& it : chDescr)
            sum += it.*count;
        return sum;
    };
    std::array<CaptureParams, ISP_CAMERA_CHANNEL_TOT> bursts;
    for (Descr& it : chDescr) {
        bursts[it.ch] = std::exchange(it.Shared(), {});
        it.bStillCap = request.stillCapture != 0;
        it.captureFlags = request.captureFlags;
    }
    const u32 lost = total(&Descr::framesDroppedTotal), sent = total(&Descr::stillsSent);
    bool served =
        request.multiBit != 0 ? SnapShotByEntry(descr, order) : SnapShotByTime(descr, order);
    if (total(&Descr::framesDroppedTotal) != lost && total(&Descr::stillsSent) == sent)
        served = false;
    // Nothing follows one that has failed.
    const bool more = served && request.captureFlags & CAPTURE_FLAG_MORE_REQUESTS;
    for (Descr& it : chDescr) {
        CaptureParams own = std::exchange(it.Shared(), std::move(bursts[it.ch]));
        if (more && order.cameras >> it.ch & 1) it.NewestBurst() = std::move(own);
    }
    return served;
}

bool CTimeMachine::SnapShotByTime(Descr& descr, const SnapShotOrder& order) {
    const sTimeMachineSnapShot& request = order.request;
    const auto index = descr.msgQueue.Pick(request.frameSelectionType, request.timestamp);
    if (!index) {
        if (descr.msgQueue.Size() != 0)
            PELLUM_ERROR(debugLevel_, "%s: frame selection type is not supported, %d", NameGet(),
                         request.frameSelectionType);
        return false;
    }
    const std::size_t asked = request.numOfReqFrames;
    const std::size_t count = asked == 0 || asked > depthMax_ ? 1 : asked;
    const std::size_t reference = *index + 1 - std::min(*index + 1, count);
    return FramesProcess(descr, *index, reference, count, order, CISP_CAPTURE_FRAME_MAIN);
}

// The entries' indexes are those of the history as it was, while each frame that is consumed takes
// the older ones with it.
bool CTimeMachine::SnapShotByEntry(Descr& descr, const SnapShotOrder& order) {
    const sTimeMachineSnapShot& request = order.request;
    const std::size_t held = descr.msgQueue.Size();
    bool served = true;
    for (std::size_t k = 0; k < request.numOfReqFrames; ++k) {
        const std::size_t size = descr.msgQueue.Size();
        const std::size_t asked = request.frameIndex[k];
        std::size_t index = asked - std::min(asked, held - size);
        const auto later =
            std::span(request.frameIndex).first(request.numOfReqFrames).subspan(k + 1);
        const bool needed_again =
            std::ranges::any_of(later, [&](std::size_t other) { return other <= asked; });
        descr.bStillCap = request.stillCapture != 0 || needed_again;
        descr.lastRequestIndex = request.frameIndex[k];
        if (index >= size) {
            PELLUM_WARNING(debugLevel_,
                           "request index %d is not available in the queue, Qsize is %zu\n",
                           static_cast<int>(index), size);
            if (size == 0) {
                served = false;
                continue;
            }
            index = size - 1;
            descr.lastRequestIndex = static_cast<std::uint8_t>(index);
        }
        FramesProcess(descr, index, 0, 1, order, request.frameType[k]);
    }
    descr.lastRequestIndex = Descr::noRequest;
    return served;
}

/// Captures the frames that end at `index`, or else the oldest ones. False: there aren't so many.
bool CTimeMachine::FramesProcess(Descr& descr, std::size_t index, std::size_t reference,
                                 std::size_t numOfReqFrames, const SnapShotOrder& order,
                                 u32 frameType) {
    FrameHistory& history = descr.msgQueue;
    const u32 bracketingMode = order.request.bracketingMode;
    const int count = static_cast<int>(numOfReqFrames);
    PELLUM_MESSAGE(debugLevel_, "%s numOfReqFrames %d queue size %zu start idx %d\n", NameGet(),
                   count, history.Size(), static_cast<int>(index));
    if (history.Size() < numOfReqFrames) {
        PELLUM_WARNING(debugLevel_, " ch=%ld,msgQueueSize=%ld,numOfReqFrames=%d",
                       static_cast<long>(descr.ch), static_cast<long>(history.Size()), count);
        return false;
    }
    const std::size_t end = std::max(index, numOfReqFrames - 1), start = end + 1 - numOfReqFrames;
    PELLUM_MESSAGE(debugLevel_, "%s start %d end %d ref %d frameType %d\n", NameGet(),
                   static_cast<int>(start), static_cast<int>(end), static_cast<int>(reference),
                   frameType);

    const bool keeping = descr.bStillCap;
    for (std::size_t i = 0; i <= end; ++i) {
        const sFrameDescriptor frame = keeping ? history[i] : history.TakeOldest();
        if (!frame) break; // one that has no partner has emptied the histories
        if (i < start) continue;
        sMetaData& meta = frame.metadata();
        meta.tm.bSyncDone = 1;
        meta.ae.bracketMode = static_cast<std::uint8_t>(bracketingMode);
        meta.tm.reqCaptureFrameType = meta.tm.captureFrameType =
            static_cast<std::uint8_t>(frameType);
        meta.tm.bUseRefFrame = bracketingMode != sTimeMachineSnapShot::noBracketing;
        if (meta.tm.bUseRefFrame && i == reference) {
            descr.refLtm = frame.ltm;
            descr.refMeta = frame.meta;
        }
        FrameCapture(descr, frame, order, frameType);
    }
    return true;
}

void CTimeMachine::FrameCapture(Descr& descr, const sFrameDescriptor& frame, const SnapShotOrder&,
                                u32 frameType) {
    descr.framesInGroup = 1;
    if (!descr.bStillCap) frame.metadata().syncTag.chInSync = 1;
    CaptureProcess(descr, frame, frameType);
}

// --- how often each goes out ---------------------------------------------------------------------

void CTimeMachine::CaptureProcess(Descr& descr, const sFrameDescriptor& frame, u32 frameType) {
    sMetaData& meta = frame.metadata();
    PELLUM_TRACE(debugLevel_,
                 " ch=%ld,frame=%d,fCap=%d,RER=%d,bCap=%d,preB=%d,bCapNow=%d,f.bMCam=%d,ae.bMCam=%"
                 "d,preMS=%d",
                 static_cast<long>(descr.ch), meta.frameCount, meta.tm.bFlashCapture,
                 meta.flash.redEyeMode, meta.ae.bracketingCapture, meta.ae.preBracket,
                 meta.tm.bCaptureNow, meta.tm.bEnqueueFrame, meta.masterCam, meta.masterCamPreview);
    sMultiPassProcessing passes = MultiPassOf(descr, meta);
    if (passes.multiPassMode == MULTI_PASS_MODE_HDR_CAPTURE)
        PELLUM_TRACE(debugLevel_, " ch=%ld, frame=%d, bracketingMode=%d, EV=%d,",
                     static_cast<long>(descr.ch), meta.frameCount, meta.ae.bracketMode,
                     meta.ae.bracketEV);

    if (meta.tm.bFlashCapture) {
        Output(descr, frame, passes, frameType);
        if (!HasSecondFlashOutput(meta)) return;
        if (meta.flash.redEyeMode == 2) meta.syncTag.chInSync = 1;
        passes.multiPassMode = MULTI_PASS_MODE_NONE;
        passes.secondFlashOutput = 1;
    } else if (frameType == CISP_CAPTURE_FRAME_BOTH) {
        const bool keeping = std::exchange(descr.bStillCap, true);
        Output(descr, frame, passes, CISP_CAPTURE_FRAME_MAIN);
        descr.bStillCap = keeping;
        passes.multiPassMode = meta.isSifrOn ? MULTI_PASS_MODE_HDR_CAPTURE : MULTI_PASS_MODE_NONE;
        frameType = CISP_CAPTURE_FRAME_SIFR;
    } else if (frameType == CISP_CAPTURE_FRAME_SIFR && meta.isSifrOn) {
        passes.multiPassMode = MULTI_PASS_MODE_HDR_CAPTURE;
    }
    Output(descr, frame, passes, frameType);
}

// --- one still -----------------------------------------------------------------------------------

/// -1: it is lost, and nobody is to wait for it.
int CTimeMachine::Output(Descr& descr, const sFrameDescriptor& frame, sMultiPassProcessing passes,
                         u32 frameType) {
    const sMetaData& meta = frame.metadata();
    const bool sent = StillSend(descr, frame, passes, frameType);
    descr.framesDroppedTotal += !sent;
    descr.stillsSent += sent;
    const bool moreFollow = meta.tm.bFlashCapture
                                ? !passes.secondFlashOutput && HasSecondFlashOutput(meta)
                                : frameType == CISP_CAPTURE_FRAME_MAIN &&
                                      meta.tm.reqCaptureFrameType == CISP_CAPTURE_FRAME_BOTH;
    CaptureEnd(descr, meta, moreFollow);
    return sent ? 0 : -1;
}

/// False: there is no buffer, or no room in the pipe.
bool CTimeMachine::StillSend(Descr& descr, const sFrameDescriptor& frame,
                             sMultiPassProcessing passes, u32 frameType) {
    const int ch = static_cast<int>(descr.ch);
    const sMetaData& meta = frame.metadata();
    if (frameType > CISP_CAPTURE_FRAME_BOTH) {
        PELLUM_ERROR(debugLevel_, "invalid captureFrameType!!!! %d, change to capture main frame",
                     frameType);
        frameType = CISP_CAPTURE_FRAME_MAIN;
    }
    const HeldBuffer copy = BufferFrom(descr, CTIMEMACHINE_POOL_META);
    if (copy.as<sMetaData>() == nullptr) {
        PELLUM_ERROR(debugLevel_, "ch=%d,frame=%d Meta data buffer unavailable!\n", ch,
                     meta.frameCount);
        return false;
    }
    sMetaData& still = *copy.as<sMetaData>() = meta;
    // The preview, which shares the frame's metadata, may have gone without highlight recovery.
    if (frame.hueMap) still.hr.on = 1;

    const bool flash = still.tm.bFlashCapture;
    // Other live stills may come between a burst's order and its first frame.
    const bool numbered = HasCaptureTrigger(still) ? !flash && IsBracketFrame(still)
                                                   : descr.captureFlags & CAPTURE_FLAG_BRACKET;
    still.tm.uBracketingCount = numbered ? descr.bracketIndex++ : 0;
    SetMultiPassPerBracket(descr.bracketingTuningInfo, still, passes);
    if (flash || IsBracketFrame(still))
        descr.lastRequestIndex = Descr::noRequest;
    else if (is_kept(descr, still))
        still.syncTag.chInSync = descr.framesInGroup & 15;
    if (flash) {
        still.hr.on = 0;
        still.tm.rerPass = passes.secondFlashOutput;
        PELLUM_MESSAGE(debugLevel_, "flash capture ch %d count %d type %d \n", ch, still.frameCount,
                       frameType);
    }

    // The record's own block can go to the host only once.
    const bool second_flash = flash && passes.secondFlashOutput;
    const bool sifr_follows = frameType == CISP_CAPTURE_FRAME_MAIN &&
                              still.tm.reqCaptureFrameType == CISP_CAPTURE_FRAME_BOTH;
    HeldBuffer block = frame.hostMeta;
    if (second_flash || (descr.bStillCap && (!HasCaptureTrigger(still) || sifr_follows))) {
        block = NewHostBlock(descr, frame, still, second_flash || still.ae.bracketingCapture);
        if (!block) return false;
    }

    if (frameType != CISP_CAPTURE_FRAME_MAIN && !frame.sifr) {
        PELLUM_WARNING(debugLevel_,
                       "Request capture frame type is sifr but sifr is off, send the main "
                       "frame for capture instead\n");
        frameType = CISP_CAPTURE_FRAME_MAIN;
    }
    still.tm.captureFrameType = static_cast<std::uint8_t>(frameType);
    UpdateMetaData(still, HostBlock(block.get()), descr.lastRequestIndex, debugLevel_);
    still.format.path = STREAMING_MODE_DMA;
    still.tm.multiPass = passes.word();
    still.tm.bSyncDone = 1;

    const sFrameExtraInfo info = StillInfo(descr, frame, still);
    if (info.bUseRefFrame && descr.refMeta) {
        // A slave's colours are matched to its master's, so its own first picture is its reference.
        if (descr.refMeta.as<sMetaData>()->channel != still.channel) descr.refMeta = frame.meta;
        take_settings(still, *descr.refMeta.as<sMetaData>());
        if (auto* const awb = HostBlock(block.get()).section<sCIspMetaDataSharedAWB>())
            awb->locked = 1;
    }
    PELLUM_MESSAGE(
        debugLevel_,
        "frame=%d ch=%ld retain %d repLTMBuf %d tag 0x%x %x HM %d FT %d sifr %d %d %d %d mask %x",
        still.frameCount, static_cast<long>(ch), info.bRetain, info.bUseRefFrame, still.syncTag.tag,
        still.syncTag.chInSync, info.bMainPath, frameType, still.isSifrOn, still.sifrActive,
        still.ae.sifrTimeUs, still.ae.sifrSkipRatio, multiCamsSync.owing);
    if (!frame.hostMeta)
        PELLUM_ERROR(debugLevel_, "ch=%zu,frame=%d:hostMeta buf unavailable for still capture.",
                     descr.ch, still.frameCount);

    if (info.kind == FRAME_KIND_STILL) trace_still(descr.ch, still);
    const HeldBuffer& image = frameType == CISP_CAPTURE_FRAME_MAIN ? frame.raw : frame.sifr;
    const bool sent = Post(descr, CTIMEMACHINE_OUTPUT_FRAME,
                           {image.get(), copy.get(), block.get(), frame.hueMap.get(),
                            frame.shading.get(), nullptr, frame.raw.get(), frame.thumbnail.get(),
                            descr.refLtm.get(), frame.statShading.get()},
                           info);
    if (!sent)
        PELLUM_ERROR(debugLevel_, "TM to AlgoCtrl pipe full, dropping frame %d", still.frameCount);
    return sent;
}

HeldBuffer CTimeMachine::NewHostBlock(Descr& descr, const sFrameDescriptor& frame,
                                      const sMetaData& still, bool waitForFocus) {
    constexpr int ticks = 2;
    HeldBuffer block = BufferFrom(descr, CTIMEMACHINE_POOL_HOST_META);
    const bool late =
        block && waitForFocus && still.afMetaDoneSema != 0 &&
        pellum::port::wait(static_cast<SEMA>(still.afMetaDoneSema), ticks) != PELLUM_OK;
    if (late)
        PELLUM_ERROR(debugLevel_, "%s: %s: ch %u Timeout (2ms) waiting for AF meta", NameGet(),
                     __func__, static_cast<unsigned>(descr.ch));
    const HostBlock own(frame.hostMeta.get());
    if (!GenerateHostMetaData(still, HostBlock(block.get()), own, descr.framesInGroup, true,
                              debugLevel_)) {
        PELLUM_ERROR(debugLevel_, "ch=%d,frame=%d: Host Meta data buffer unavailable!\n",
                     static_cast<int>(descr.ch), still.frameCount);
        return {};
    }
    if (auto* const af = own.section<sCIspMetaDataSharedAF>(); af != nullptr && late) af->late = 1;
    return block;
}

sFrameExtraInfo CTimeMachine::StillInfo(Descr& descr, const sFrameDescriptor& frame,
                                        const sMetaData& still) {
    const bool bracket = IsBracketFrame(still);
    const bool only_preview = still.ae.preBracket && descr.bracketingTuningInfo.outputMode == 1;
    const bool first_of_two =
        still.tm.bFlashCapture && !still.tm.rerPass && HasSecondFlashOutput(still);
    sFrameExtraInfo info = {};
    info.frameCount = still.frameCount;
    info.width = still.rawImageSize.width;
    info.height = still.rawImageSize.height;
    info.bank = descr.NextBank();
    info.multiPass = still.tm.multiPass;
    info.captureMode = static_cast<std::uint8_t>(descr.currCaptureMode);
    info.syncMask = static_cast<std::uint8_t>(multiCamsSync.all);
    info.kind = only_preview ? FRAME_KIND_PREVIEW : FRAME_KIND_STILL;
    info.bRetain = first_of_two || is_kept(descr, still);
    info.bUseRefFrame =
        bracket ? (descr.captureFlags & CAPTURE_FLAG_BRACKET) != 0 : still.tm.bUseRefFrame != 0;
    info.bMainPath = !bracket && frame.hueMap;
    info.bWait = !info.bMainPath;
    return info;
}

void CTimeMachine::CaptureEnd(Descr& descr, const sMetaData& meta, bool moreFollow) {
    if (IsBracketFrame(meta)) descr.begun = descr.bLiveCapture = true;
    if ((meta.ae.lastBracket || meta.tm.bFlashCapture) && !moreFollow) CaptureOver(descr);
}

void CTimeMachine::CaptureOver(Descr& descr) {
    multiCamsSync.Delivered(descr.ch);
    descr.bLiveCapture = false;
    if (descr.begun) descr.Shared() = std::exchange(descr.nextBurst, {});
}

/// One whose last frame is lost ends with the next: that tells how many bursts the camera has
/// taken, or is a preview, but not that in which the lens gets to where a bracket begins.
void CTimeMachine::CaptureFollow(Descr& descr, const sMetaData& meta) {
    if (meta.format.path == STREAMING_MODE_REPROCESS || meta.proc.orderSyncExempt) return;
    const u32 taken = meta.ae.bracketsTaken, own = meta.ae.lastBracket != 0;
    if (taken > std::exchange(descr.bracketsTaken, taken) + own) CaptureOver(descr);
    if (HasCaptureTrigger(meta)) return;
    if (meta.ae.firstBracket) descr.begun = true;
    if (meta.strobeActive || meta.ae.firstBracket)
        descr.bLiveCapture = true;
    else if (descr.bLiveCapture)
        CaptureOver(descr);
}
