// Stills of several cameras: the master's frames are picked from its history, and for each the
// slaves' with the same tag.

#include "camera/common/SysUtil.h"
#include "camera/filters/TimeMachine/CTimeMachineDorn.h"
#include "pellum/objects/machine_rows.h"

using fsm::on, fsm::state;

// clang-format off
constinit const sCFSMElem CTimeMachineDorn::multiCapFSMDefinition[] = {
    sCFSMElem::Header("TMMultiCap"),
    state<TM_MULTICAP_IDLE>,
        on<TM_MULTICAP_REQ,        TM_MULTICAP_PENDING>,
    state<TM_MULTICAP_PENDING, &CTimeMachineDorn::FSMCheckQueue>,
        on<TM_MULTICAP_NO_PAIR,    TM_MULTICAP_WAIT_PAIR>,
        on<TM_MULTICAP_PAIR_READY, TM_MULTICAP_OUTPUT>,
    state<TM_MULTICAP_WAIT_PAIR>,
        on<TM_MULTICAP_PAIR_READY, TM_MULTICAP_OUTPUT>,
    state<TM_MULTICAP_OUTPUT, &CTimeMachineDorn::FSMOutputMultiCap>,
        on<TM_MULTICAP_DONE,       TM_MULTICAP_IDLE>,
    sCFSMElem::End(),
};
// clang-format on

void CTimeMachineDorn::MultiCapPost(MultiCapEvent event) {
    CFSM::PostCallback(hMultiCapFSM, event, nullptr);
}

void CTimeMachineDorn::CmdMultiSnapShot(const Head& head, u32& result,
                                        const sTimeMachineSnapShot& request) {
    const bool several = head.channel & multiCameraFlag;
    const u32 mask = head.channel >> 16 & 0x7FFF;
    result = 1;
    if (request.numOfReqFrames == 0 && !several) {
        PELLUM_WARNING(debugLevel_, "TM: numOfReqFrames zero but multibit is not set\n");
        return;
    }
    // One that isn't joined has a history of its own, and captures the frames of a burst in any
    // case.
    if (!InSyncGroup(head.channel & 0xFFFF)) {
        result = 0;
        return request.numOfReqFrames != 0 ? CmdSnapShot(head, result, request) : void();
    }
    if (request.numOfReqFrames == 0) {
        // For a bracket that is to follow, whatever is still under way.
        multiCamsSync = {multiCamsSync.owing | mask};
        result = 0;
        return;
    }
    if (photograph_) {
        PELLUM_ERROR(debugLevel_, "Previous capture in progress. Discard capture request!\n");
        return;
    }
    if (!several) return CmdSnapShot(head, result, request);
    if (multiCamsSync.owing != 0) return;
    if (StreamingCount() < 2 || currMasterCh == noMaster) return;

    multiCamsSync = {mask};
    result = !SnapShotServe(currMasterCh, {request, syncGroup_});
    if (result != 0 || !(request.captureFlags & CAPTURE_FLAG_MORE_REQUESTS)) multiCamsSync = {};
}

void CTimeMachineDorn::FrameCapture(Descr& descr, const sFrameDescriptor& frame,
                                    const SnapShotOrder& order, u32 frameType) {
    if (order.cameras == 1u << descr.ch)
        return CTimeMachine::FrameCapture(descr, frame, order, frameType);
    PELLUM_MESSAGE(debugLevel_,
                   descr.bStillCap ? "Retain Buffer Posting TM_MULTICAP_REQ fc %d\n"
                                   : "Posting TM_MULTICAP_REQ fc %d\n",
                   frame.metadata().frameCount);
    Photograph& photograph = photograph_.emplace();
    photograph.frames[descr.ch] = frame;
    photograph.frameType = frameType;
    photograph.bracketMode = static_cast<std::uint8_t>(order.request.bracketingMode);
    photograph.single = order.request.numOfReqFrames == 1;
    photograph.ofBurst = order.request.captureFlags & CAPTURE_FLAG_MORE_REQUESTS;
    MultiCapPost(TM_MULTICAP_REQ);
}

void CTimeMachineDorn::FSMCheckQueue() {
    MultiCapPost(PairCollect() ? TM_MULTICAP_PAIR_READY : TM_MULTICAP_NO_PAIR);
}

/// False: the master's frame was taken alone, and the next pair is to stand in for it.
bool CTimeMachineDorn::PairCollect() {
    Descr& master = chDescr[currMasterCh];
    const sMetaData& meta = photograph_->frames[currMasterCh].metadata();
    bool alone = true;
    for (Descr& slave : chDescr) {
        if (&slave == &master || !InSyncGroup(slave.ch) ||
            (multiCamsSync.owing != 0 && !(multiCamsSync.owing >> slave.ch & 1)))
            continue;
        slave.bStillCap = master.bStillCap;
        const sFrameDescriptor& frame = photograph_->frames[slave.ch] =
            GetSlaveFrame(slave.ch, meta.syncTag.tag);
        if (!frame) {
            PELLUM_WARNING(debugLevel_, "no frame in slave channel %zu\n", slave.ch);
            continue;
        }
        alone = false;
        slave.lastRequestIndex = master.lastRequestIndex;
    }
    // The count alone doesn't tell: a pair whose previews were taken apart for depth is one here.
    // Of several a frame goes out alone, as the others are already there.
    if (!alone || meta.syncTag.chInSync >= 2 || !photograph_->single) return true;
    GroupHistoriesFlush();
    photograph_->waits = true;
    return false;
}

/// Its camera's next frame tells that no pair will come for it, or only those of a later capture.
void CTimeMachineDorn::PhotographFollow(std::size_t ch, const sMetaData& next) {
    constexpr u64 longest_wait = 1000 * ISP_TIME_CODES_PER_MS; // as for a preview's partner
    if (!photograph_ || !photograph_->frames[ch]) return;
    // The frame itself may be an old one, from a history that the host has held.
    if (photograph_->waitsSince == 0) photograph_->waitsSince = next.timestamp;
    const u64 waited = next.timestamp - photograph_->waitsSince;
    if (!next.syncTag.msEnabled || HasCaptureTrigger(next) || waited > longest_wait)
        MultiCapPost(TM_MULTICAP_PAIR_READY);
}

/// Unless the history is kept, the frame goes from it with all older ones.
sFrameDescriptor CTimeMachineDorn::GetSlaveFrame(std::size_t ch, u32 tag) {
    FrameHistory& history = chDescr[ch].msgQueue;
    const bool keeping = chDescr[ch].bStillCap;
    for (std::size_t i = 0; i < history.Size(); ++i) {
        const sMetaData& meta = history[i].metadata();
        PELLUM_MESSAGE(debugLevel_,
                       keeping ? "%s retain buffer fc %d master %d slave %d\n"
                               : "%s fc %d master %d slave %d\n",
                       NameGet(), meta.frameCount, tag, meta.syncTag.tag);
        if (meta.syncTag.tag != tag || !meta.syncTag.msEnabled) continue;
        if (keeping) return history[i];
        while (i-- > 0)
            history.TakeOldest();
        return history.TakeOldest();
    }
    return {};
}

void CTimeMachineDorn::FSMOutputMultiCap() {
    MultiCaptureOutput(*photograph_);
    photograph_.reset();
    MultiCapPost(TM_MULTICAP_DONE);
}

void CTimeMachineDorn::MultiCaptureOutput(const Photograph& photograph) {
    const bool slavesFirst = chDescr[currMasterCh].bMasterSlave;
    auto found = static_cast<u32>(std::ranges::count_if(
        photograph.frames, [](const auto& it) { return static_cast<bool>(it); }));
    // One that has waited may find what another order's pictures share.
    CaptureParams none;
    const auto shared_of = [&](std::size_t ch) -> CaptureParams& {
        return !photograph.waits    ? chDescr[ch].Shared()
               : photograph.ofBurst ? chDescr[ch].NewestBurst()
                                    : none;
    };
    const auto capture = [&](std::size_t ch, u32 frameType, bool moreFollows) {
        const sFrameDescriptor& frame = photograph.frames[ch];
        if (!frame && !InSyncGroup(ch)) return;
        Descr& descr = chDescr[ch];
        CaptureParams& own = shared_of(ch);
        for (const Descr& other : chDescr) // another one may have led when it was ordered
            if (const CaptureParams& masters = shared_of(other.ch);
                !own.refMeta && InSyncGroup(other.ch)) {
                own.refMeta = masters.refMeta;
                own.refLtm = masters.refLtm;
            }
        if (!frame) { // its later ones are numbered like its master's
            own.bracketIndex += (own.captureFlags & CAPTURE_FLAG_BRACKET) != 0;
            return;
        }
        sMetaData& meta = frame.metadata();
        if (photograph.waits) std::swap(descr.Shared(), own);
        meta.tm.reqCaptureFrameType = static_cast<std::uint8_t>(photograph.frameType);
        descr.framesInGroup = found;
        if (!descr.bStillCap) meta.syncTag.chInSync = found & 15;
        const bool keeping = std::exchange(descr.bStillCap, descr.bStillCap || moreFollows ||
                                                                photograph.previewFollows);
        const auto dropped = descr.framesDroppedTotal;
        // All are tuned and coloured like the burst that they belong to, but not their previews.
        const auto mode = std::exchange(meta.ae.bracketMode, photograph.bracketMode);
        const auto alike =
            std::exchange(meta.tm.bUseRefFrame, photograph.bracketMode != AE_BRACKET_MODE_NONE);
        CaptureProcess(descr, frame, frameType);
        meta.ae.bracketMode = mode;
        meta.tm.bUseRefFrame = alike;
        descr.bStillCap = keeping;
        if (photograph.waits) std::swap(descr.Shared(), own);
        // The others mustn't wait for a still that is lost.
        if (descr.framesDroppedTotal != dropped && found > 1) --found;
    };
    const auto all = [&](u32 frameType, bool moreFollows) {
        if (!slavesFirst) capture(currMasterCh, frameType, moreFollows);
        for (std::size_t ch = 0; ch < chDescr.size(); ++ch)
            if (ch != currMasterCh) capture(ch, frameType, moreFollows);
        if (slavesFirst) capture(currMasterCh, frameType, moreFollows);
    };

    if (photograph.frameType == CISP_CAPTURE_FRAME_BOTH && !slavesFirst) {
        all(CISP_CAPTURE_FRAME_MAIN, true);
        all(CISP_CAPTURE_FRAME_SIFR, false);
    } else {
        all(photograph.frameType, false);
    }
    for (Descr& descr : chDescr)
        if (descr.ch != currMasterCh) descr.lastRequestIndex = Descr::noRequest;
}
