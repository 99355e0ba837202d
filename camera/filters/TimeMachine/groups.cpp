// Live frames of cameras in step: each waits for those with its tag, and they go on together.

#include "camera/filters/TimeMachine/CTimeMachineDorn.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_3a.h"
#include "camera/records/host/sections_slaves.h"
#include "camera/records/white_balance/slave.h"

void CTimeMachineDorn::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                       std::size_t size, void* extra) {
    const std::size_t ch = InputPinChannel(pin);
    if (!bMSSyncEnable || !InSyncGroup(ch) ||
        pin % CTIMEMACHINE_INPUT_TOT != CTIMEMACHINE_INPUT_FRAME)
        return CTimeMachine::BufferProcessor(pin, count, buffers, size, extra);
    Input in(count, buffers, size, extra);
    if (in.metadata()->proc.orderSyncExempt) return FrameProcess(chDescr[ch], in);
    PairedFrameProcess(ch, in);
    GroupCaptureFollow();
}

/// A capture ends for all with its master's last frame, as those of others may be lost.
void CTimeMachineDorn::GroupCaptureFollow() {
    const u32 master = currMasterCh != noMaster ? 1u << currMasterCh : 0;
    if (multiCamsSync.all & master && !(multiCamsSync.owing & master)) multiCamsSync = {};
}

void CTimeMachineDorn::PairedFrameProcess(std::size_t ch, Input& in) {
    ChTimeMachineDornDescr& own = chDescrDorn[ch];
    const sMetaData& meta = *in.metadata();
    const sSyncTag tag = meta.syncTag;
    own.bStreaming = true; // the host's jobs may have kept the channel started over its stop
    if (own.waiting.count != 0 && own.waiting.metadata()->syncTag.tag == tag.tag)
        PELLUM_ERROR(debugLevel_, "ch=%ld, received two frames with the same syncTag=%#x!!!",
                     static_cast<long>(ch), tag.tag);
    WaitingPushOut(ch);
    PhotographFollow(ch, meta);

    if (meta.tm.bEnqueueFrame && tag.msEnabled) // alone, too: its partner may rest
        bMasterChanged |= std::exchange(currMasterCh, ch) != ch;
    if (!std::exchange(own.bMeasures, meta.masterCam != 0) && own.bMeasures)
        own.measuresSince = meta.frameCount;
    chDescr[ch].framesInGroup = tag.chInSync;
    if (tag.chInSync < 2 || StreamingCount() < 2) return AloneProcess(ch, in);
    PELLUM_MESSAGE(debugLevel_,
                   "TM:ch %d (#%d) ch#InSync %d, tag 0x%x, preB %d, Bra %d (%d), flash %d prj %d, "
                   "bCapNow %u",
                   meta.channel, meta.frameCount, tag.chInSync, tag.tag, meta.ae.preBracket,
                   meta.ae.bracketingCapture, meta.ae.bracketIndex, meta.tm.bFlashCapture,
                   meta.projector.bPDEFrame, meta.tm.bCaptureNow);

    own.waiting = std::move(in);
    for (std::size_t other = 0; other < chDescrDorn.size(); ++other) {
        sMetaData* const theirs = chDescrDorn[other].waiting.metadata();
        if (theirs != nullptr && theirs->syncTag.tag == tag.tag)
            group_.all[group_.size++] = {other, theirs, true, {}};
    }
    if (group_.size >= tag.chInSync) {
        MasterSlaveProcess();
        for (const Group::Member& member : group_.Members())
            chDescrDorn[member.ch].waiting = {};
    }
    for (Group::Member& member : group_.Members())
        member.unfiled = {};
    group_.size = 0;
}

/// Whatever its tag says, nobody behind the history is to wait for a partner, nor is the host.
void CTimeMachineDorn::AloneProcess(std::size_t ch, Input& in) {
    sMetaData& meta = *in.metadata();
    const bool hadPartners = meta.syncTag.chInSync > 1;
    if (hadPartners) {
        chDescr[ch].framesInGroup = meta.syncTag.chInSync = 1;
        auto* const input =
            HostBlock(in[CIC_BUFFER_HOST_METADATA]).section<sCIspMetaDataSharedInput>();
        if (input != nullptr && ch <= TELE_CAM_CH)
            input->syncTag = std::bit_cast<u32>(meta.syncTag);
    }
    if (HasOwnWhite(ch, meta)) MatchesTake(ch, meta.awb);
    if (ch <= TELE_CAM_CH) SlaveAWBProcess(ch, meta);
    FrameProcess(chDescr[ch], in, hadPartners);
}

/// Its partners won't come. That must cost neither the preview nor an ordered picture, so these go
/// on alone.
void CTimeMachineDorn::WaitingPushOut(std::size_t ch) {
    Input& waiting = chDescrDorn[ch].waiting;
    if (const sMetaData* const meta = waiting.metadata();
        meta != nullptr && (meta->masterCamPreview || IsOrdered(*meta)))
        AloneProcess(ch, waiting);
    waiting = {};
}

HostBlock CTimeMachineDorn::BlockOf(const Group::Member& member) const {
    return HostBlock(chDescrDorn[member.ch].waiting[CIC_BUFFER_HOST_METADATA]);
}

void CTimeMachineDorn::MasterSlaveProcess() {
    group_.queued = group_.shown = nullptr;
    for (Group::Member& member : group_.Members()) {
        if (member.meta->tm.bEnqueueFrame) group_.queued = &member;
        if (member.meta->masterCamPreview) group_.shown = &member;
    }
    if (group_.queued == nullptr) {
        for (const Group::Member& member : group_.Members())
            AloneProcess(member.ch, chDescrDorn[member.ch].waiting);
        return;
    }
    if (group_.shown == nullptr) group_.shown = group_.queued;
    MembersDescribe();
    if (std::exchange(bMasterChanged, false)) GroupHistoriesFlush();

    const sMetaData& leading = *group_.queued->meta;
    const bool reprocessed =
        leading.format.path == STREAMING_MODE_REPROCESS && !leading.tm.bCaptureNow;
    const bool capture = !reprocessed && HasCaptureTrigger(leading);
    if (reprocessed && chDescr[group_.queued->ch].depth == 0) GroupHistoriesFlush();
    PreviewsChoose(capture);
    HostTagsWrite();
    MembersFile(capture);

    // Both cameras' main frames go out before their second exposures.
    const u32 frameType = StillsAlign();
    if (!capture || frameType != CISP_CAPTURE_FRAME_BOTH) return SendInOrder(frameType, false);
    std::array<bool, ISP_CAMERA_CHANNEL_TOT> keeps;
    for (const Group::Member& member : group_.Members())
        keeps[member.ch] = std::exchange(chDescr[member.ch].bStillCap, true);
    SendInOrder(CISP_CAPTURE_FRAME_MAIN, false);
    for (const Group::Member& member : group_.Members())
        chDescr[member.ch].bStillCap = keeps[member.ch];
    SendInOrder(CISP_CAPTURE_FRAME_SIFR, true);
}

void CTimeMachineDorn::MembersDescribe() {
    const Group::Member &queued = *group_.queued, &shown = *group_.shown;
    const auto goes_out = [&](const Group::Member& it) {
        return it.ch <= TELE_CAM_CH && (&it == &queued || chDescr[it.ch].slaveCamProcMode == 0);
    };
    for (const Group::Member& member : group_.Members()) {
        PELLUM_TRACE(debugLevel_, " ch %zu masterCamPreview %d isQueueFrame %d ProcMode %d",
                     member.ch, member.meta->masterCamPreview, member.meta->tm.bEnqueueFrame,
                     chDescr[member.ch].slaveCamProcMode);
    }
    const auto nOut = static_cast<u32>(std::ranges::count_if(group_.Members(), goes_out));
    // Not always the one that is shown.
    const auto measured = std::ranges::find_if(
        group_.Members(), [&](const Group::Member& it) { return HasOwnWhite(it.ch, *it.meta); });

    if (measured != group_.Members().end()) MatchesTake(measured->ch, measured->meta->awb);
    for (const Group::Member& member : group_.Members()) {
        if (member.ch <= TELE_CAM_CH)
            chDescr[member.ch].framesInGroup = goes_out(member) ? nOut : 1;
        if (member.ch <= TELE_CAM_CH) SlaveAWBProcess(member.ch, *member.meta);
        FramePrepare(chDescr[member.ch], chDescrDorn[member.ch].waiting);
    }
    // What the host holds for the master, it holds for all.
    const HostBlock from = BlockOf(shown);
    for (const Group::Member& member : group_.Members()) {
        const HostBlock to = BlockOf(member);
        if (auto* own = to.section<sCIspMetaDataSharedAE>(),
            *ae = from.section<sCIspMetaDataSharedAE>();
            own != nullptr && ae != nullptr)
            own->aeSuspended = ae->aeSuspended;
        if (auto* own = to.section<sCIspMetaDataSharedAWB>(),
            *awb = from.section<sCIspMetaDataSharedAWB>();
            own != nullptr && awb != nullptr)
            own->locked = awb->locked;
        if (&member != &queued && member.meta->projector.kind == 1 && to) SlaveEntryAdd(member);
    }
}

/// For an infrared frame. The count lies in the host's memory: it is read once.
void CTimeMachineDorn::SlaveEntryAdd(const Group::Member& slave) {
    constexpr std::size_t pattern_offset = 28;
    auto* const section = BlockOf(*group_.queued).section<sCIspMetaDataSharedMultiSlave>();
    if (section == nullptr) return;
    const u32 numSlaves = *static_cast<const volatile u32*>(&section->numSlaves);
    if (numSlaves > 1) return;
    section->numSlaves = numSlaves + 1;
    sCIspMetaDataSlave& entry = section->slaves[numSlaves];
    entry.valid = 1;
    entry.channel = IR_CAM_CH;
    if (const auto projector = BlockOf(slave).bytes(CISP_META_DATA_PROJECTOR); !projector.empty())
        std::memcpy(entry.reserved136, &projector[pattern_offset], sizeof(u16));
}

/// All sensors of a group take part in a burst or a flash, though the host may want its pictures
/// from one camera only. That isn't the master if another has taken the lead since: the camera's
/// frames say so, but for a burst from before the cameras were in step. The mask of a capture adds
/// none: amid a burst of one camera the next order may be of both already.
bool CTimeMachineDorn::IsCaptured(const Group::Member& member) {
    const sMetaData& meta = *member.meta;
    const bool leads = &member == group_.queued;
    if (!leads && multiCamsSync.all != 0 && !(multiCamsSync.all >> member.ch & 1)) return false;
    if (IsOrdered(meta)) return true;
    if (meta.tm.bFlashCapture) return false;
    const bool ofAnother = std::ranges::any_of(
        group_.Members(), [](const Group::Member& it) { return IsOrdered(*it.meta); });
    return meta.tm.bCaptureNow || (leads && !ofAnother);
}

/// A group stays one only if all of it is previewed, or all captured.
void CTimeMachineDorn::PreviewsChoose(bool capture) {
    bool alike = true;
    for (Group::Member& member : group_.Members()) {
        member.previewed = !capture || !IsCaptured(member);
        // Its master takes no still, and from the history the frame is like any other.
        if (!capture) member.meta->tm.bCaptureNow = 0;
        alike &= member.previewed != capture;
    }
    for (Group::Member& member : group_.Members()) {
        if (alike) continue;
        chDescr[member.ch].framesInGroup = member.meta->syncTag.chInSync = 1;
        member.meta->tm.bSyncDone = 1;
    }
}

/// All stills are those that the leader is asked for, unless it is only previewed: then it knows
/// nothing of the order. Answers their type.
std::uint32_t CTimeMachineDorn::StillsAlign() {
    const Group::Member* asked = group_.queued;
    for (const Group::Member& member : group_.Members())
        if (asked->previewed && !member.previewed) asked = &member;
    for (const Group::Member& member : group_.Members()) {
        if (member.previewed) continue;
        member.meta->flash.redEyeMode = asked->meta->flash.redEyeMode;
        member.meta->tm.reqCaptureFrameType = asked->meta->tm.reqCaptureFrameType;
    }
    return asked->meta->tm.reqCaptureFrameType;
}

void CTimeMachineDorn::HostTagsWrite() {
    const std::size_t queued = group_.queued->ch;
    // A group that has been broken up has no pair for it.
    const bool forDepth = chDescr[queued].bPDEEnable && group_.queued->meta->syncTag.chInSync > 1;
    if (queued == RGB_CAM_CH) return; // its blocks keep what the capture filter has counted
    if (forDepth) AssignPairedChannelsForPDE();
    for (const Group::Member& member : group_.Members()) {
        sSyncTag tag = member.meta->syncTag;
        if (!forDepth) {
            tag.chInSync = chDescr[member.ch].framesInGroup & 15;
            member.meta->tm.bSyncDone = 1;
        }
        if (auto* const input = BlockOf(member).section<sCIspMetaDataSharedInput>())
            input->syncTag = std::bit_cast<u32>(tag);
    }
}

/// Depth is taken from the wide camera's frame beside the tele camera's, not the other way round.
void CTimeMachineDorn::AssignPairedChannelsForPDE() {
    const std::size_t queued = group_.queued->ch;
    chDescr[queued].framesInGroup = 1;
    group_.queued->meta->tm.bSyncDone = 1;
    if (queued > TELE_CAM_CH) return;
    const bool paired = queued == TELE_CAM_CH && group_.all[0].ch == WIDE_CAM_CH;
    for (const Group::Member& member : group_.Members()) {
        const bool inPair = paired && member.ch <= TELE_CAM_CH;
        chDescr[member.ch].framesInGroup = member.meta->syncTag.chInSync = inPair ? 2 : 1;
        member.meta->tm.bSyncDone = !inPair;
    }
}

void CTimeMachineDorn::MembersFile(bool capture) {
    const auto record_of = [&](const Group::Member& it) {
        return RecordOf(chDescr[it.ch], chDescrDorn[it.ch].waiting);
    };
    for (Group::Member& member : group_.Members()) {
        Descr& descr = chDescr[member.ch];
        if (capture && !descr.bStillCap) descr.msgQueue.Flush();
        if (capture && !descr.bSuspendHold) descr.bSuspendQueue = false;
        if (!member.previewed) member.unfiled = record_of(member);
    }
    if (capture) return;
    if (photograph_) {
        GroupHistoriesFlush();
        photograph_->frames = {};
        for (const Group::Member& member : group_.Members())
            if (chDescrDorn[member.ch].waiting[CIC_BUFFER_RAW_REF] != nullptr)
                photograph_->frames[member.ch] = record_of(member);
        photograph_->previewFollows = true;
        return MultiCapPost(TM_MULTICAP_PAIR_READY);
    }

    // The slaves keep just the frames that their master has chosen to.
    const auto file = [&](Group::Member& it, bool forceFifo) {
        Descr& descr = chDescr[it.ch];
        if (descr.depth == 0 || descr.bSuspendQueue ||
            it.meta->format.path == STREAMING_MODE_REPROCESS ||
            chDescrDorn[it.ch].waiting[CIC_BUFFER_RAW_REF] == nullptr)
            return false;
        it.unfiled = descr.msgQueue.File(record_of(it), descr.depth, forceFifo);
        return !it.unfiled || &it.unfiled.metadata() != it.meta;
    };
    if (!file(*group_.queued, false)) return;
    for (Group::Member& member : group_.Members())
        if (&member != group_.queued && chDescr[member.ch].bEnqueueAll) file(member, true);
}

void CTimeMachineDorn::SendInOrder(u32 frameType, bool secondPass) {
    Group::Member& master = *group_.queued;
    const bool slavesFirst = chDescr[master.ch].bMasterSlave;
    const auto send = [&](Group::Member& member) {
        if (!secondPass || !member.previewed) SendOneFrInSyncGroup(member, frameType);
    };
    if (!slavesFirst) send(master);
    for (Group::Member& member : group_.Members()) {
        if (&member == &master) continue;
        if (member.previewed && chDescr[member.ch].slaveCamProcMode != 0) member.meta->hr.on = 0;
        send(member);
    }
    if (slavesFirst) send(master);
}

void CTimeMachineDorn::SendOneFrInSyncGroup(Group::Member& member, u32 frameType) {
    Descr& descr = chDescr[member.ch];
    if (member.previewed)
        return OutputPreviewFrame(descr, chDescrDorn[member.ch].waiting, member.unfiled);
    if (member.unfiled.raw) CaptureProcess(descr, member.unfiled, frameType);
}

/// White balance has seen one of the camera's frames since that measures for all.
bool CTimeMachineDorn::HasOwnWhite(std::size_t ch, const sMetaData& meta) const {
    return meta.masterCam && meta.awb.frameCount >= chDescrDorn[ch].measuresSince;
}

/// What a master has worked out for the others, also for one that rests: it may lead or follow as
/// it wakes, and its first frame has no partner.
void CTimeMachineDorn::MatchesTake(std::size_t master, const sAWBMetaData& awb) {
    for (std::size_t ch = 0; ch < chDescrDorn.size(); ++ch) {
        if (ch == master || !InSyncGroup(ch) || !awb.slaves[ch].valid) continue;
        chDescrDorn[ch].slaveAwbMatch = awb.slaves[ch];
        chDescrDorn[ch].matchIsOfFlash = awb.flashUpdate;
        chDescrDorn[ch].awaitsMatch = false;
    }
}

/// A camera that has just become the master keeps the match until its own white balance has seen
/// one of the frames since. The former master keeps its own until the new one has made a match.
void CTimeMachineDorn::SlaveAWBProcess(std::size_t ch, sMetaData& meta) {
    ChTimeMachineDornDescr& own = chDescrDorn[ch];
    meta.awb.carriedWB.isMatchedSlave = 0;
    own.awaitsMatch |= HasOwnWhite(ch, meta);
    if (own.awaitsMatch) return;
    apply_slave_match(meta, own.slaveAwbMatch, own.matchIsOfFlash);
    const sAWBMetaData& awb = meta.awb;
    PELLUM_MESSAGE(debugLevel_, "MSAWBMatch::TM ch=%d gain=%d %d combo=%d %d norm=%d %d %d ",
                   meta.channel, awb.wbGains[0], awb.wbGains[3], awb.gains[0], awb.gains[3],
                   awb.normGains[0], awb.normGains[1], awb.normGains[3]);
}
