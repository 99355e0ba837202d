// Stills of several cameras: the master's frames are picked from its history, and for each the
// slaves' with the same tag.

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

bool CTimeMachineDorn::MultiCapIs(MultiCapState state) const {
    return CFSM::Get(hMultiCapFSM) == state;
}

void CTimeMachineDorn::MultiCaptureAbandon() {
    CFSM::Reset(hMultiCapFSM);
    for (ChTimeMachineDornDescr& channel : chDescrDorn)
        channel.multiCaptureFrame = {};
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
    if (!MultiCapIs(TM_MULTICAP_IDLE)) {
        PELLUM_ERROR(debugLevel_, "Previous capture in progress. Discard capture request!\n");
        return;
    }
    if (!several) return CmdSnapShot(head, result, request);
    if (multiCamsSyncBitMask != 0) return;
    if (request.numOfReqFrames == 0) {
        // For a bracket or a flash that is to follow.
        multiCamsSyncBitMask = multiCamsSyncBitMaskInit = mask;
        result = 0;
        return;
    }
    if (StreamingCount() < 2 || currMasterCh == noMaster) return;

    multiCamsSyncBitMask = multiCamsSyncBitMaskInit = mask;
    for (Descr& descr : chDescr) {
        descr.captureFlags = request.captureFlags;
        descr.frameSelectionType = request.frameSelectionType;
        descr.bracketIndex = 0;
    }
    pairsAskedFor_ = request.numOfReqFrames;
    CmdSnapShot({currMasterCh, head.now}, result, request);
    pairsAskedFor_ = 0;
    if (result == 0 && request.captureFlags & CAPTURE_FLAG_MORE_REQUESTS) return;
    for (Descr& descr : chDescr)
        descr.ResetCaptureParams();
    multiCamsSyncBitMask = multiCamsSyncBitMaskInit = 0;
}

void CTimeMachineDorn::FrameCapture(Descr& descr, const sFrameDescriptor& frame, u32 frameType) {
    if (pairsAskedFor_ == 0) return CTimeMachine::FrameCapture(descr, frame, frameType);
    if (!MultiCapIs(TM_MULTICAP_IDLE)) return;
    PELLUM_MESSAGE(debugLevel_,
                   descr.bStillCap ? "Retain Buffer Posting TM_MULTICAP_REQ fc %d\n"
                                   : "Posting TM_MULTICAP_REQ fc %d\n",
                   frame.metadata().frameCount);
    chDescrDorn[descr.ch].multiCaptureFrame = frame;
    multiCaptureFrameType = frameType;
    MultiCapPost(TM_MULTICAP_REQ);
}

void CTimeMachineDorn::FSMCheckQueue() {
    MultiCapPost(PairCollect() ? TM_MULTICAP_PAIR_READY : TM_MULTICAP_NO_PAIR);
}

/// False: the master's frame was taken alone, and the next pair has to stand in for it.
bool CTimeMachineDorn::PairCollect() {
    Descr& master = chDescr[currMasterCh];
    sFrameDescriptor& leading = chDescrDorn[currMasterCh].multiCaptureFrame;
    const sMetaData& meta = leading.metadata();
    // Of several it goes out alone: the others are already there.
    if (meta.syncTag.chInSync < 2 && pairsAskedFor_ == 1) {
        leading = {};
        GroupHistoriesFlush();
        return false;
    }
    for (Descr& slave : chDescr) {
        if (&slave == &master || !InSyncGroup(slave.ch) ||
            (multiCamsSyncBitMask != 0 && !(multiCamsSyncBitMask >> slave.ch & 1)))
            continue;
        slave.bStillCap = master.bStillCap;
        slave.lastRequestIndex = master.lastRequestIndex;
        const sFrameDescriptor& frame = chDescrDorn[slave.ch].multiCaptureFrame =
            GetSlaveFrame(slave.ch, meta.syncTag.tag);
        if (!frame) {
            PELLUM_WARNING(debugLevel_, "no frame in slave channel %zu\n", slave.ch);
            continue;
        }
        frame.metadata().ae.bracketMode = meta.ae.bracketMode;
    }
    return true;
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
        if (meta.syncTag.tag != tag) continue;
        if (keeping) return history[i];
        while (i-- > 0)
            history.TakeOldest();
        return history.TakeOldest();
    }
    return {};
}

void CTimeMachineDorn::FSMOutputMultiCap() {
    MultiCaptureOutput();
    MultiCapPost(TM_MULTICAP_DONE);
}

void CTimeMachineDorn::MultiCaptureOutput() {
    const bool slavesFirst = chDescr[currMasterCh].bMasterSlave;
    auto found = static_cast<u32>(std::ranges::count_if(
        chDescrDorn, [](const auto& it) { return static_cast<bool>(it.multiCaptureFrame); }));
    const auto capture = [&](std::size_t ch, u32 frameType, bool moreFollows) {
        const sFrameDescriptor& frame = chDescrDorn[ch].multiCaptureFrame;
        if (!frame) return;
        Descr& descr = chDescr[ch];
        sMetaData& meta = frame.metadata();
        meta.tm.reqCaptureFrameType = static_cast<std::uint8_t>(multiCaptureFrameType);
        descr.framesInGroup = found;
        if (!descr.bStillCap) meta.syncTag.chInSync = found & 15;
        const bool keeping =
            std::exchange(descr.bStillCap, descr.bStillCap || moreFollows || previewFollows_);
        const auto dropped = descr.framesDroppedTotal;
        CaptureProcess(descr, frame, frameType);
        descr.bStillCap = keeping;
        // The others mustn't wait for a still that is lost.
        if (descr.framesDroppedTotal != dropped && found > 1) --found;
    };
    const auto all = [&](u32 frameType, bool moreFollows) {
        if (!slavesFirst) capture(currMasterCh, frameType, moreFollows);
        for (std::size_t ch = 0; ch < chDescr.size(); ++ch)
            if (ch != currMasterCh) capture(ch, frameType, moreFollows);
        if (slavesFirst) capture(currMasterCh, frameType, moreFollows);
    };

    if (multiCaptureFrameType == CISP_CAPTURE_FRAME_BOTH && !slavesFirst) {
        all(CISP_CAPTURE_FRAME_MAIN, true);
        all(CISP_CAPTURE_FRAME_SIFR, false);
    } else {
        all(multiCaptureFrameType, false);
    }
    for (Descr& descr : chDescr) {
        chDescrDorn[descr.ch].multiCaptureFrame = {};
        if (descr.ch != currMasterCh) descr.lastRequestIndex = Descr::noRequest;
    }
}
