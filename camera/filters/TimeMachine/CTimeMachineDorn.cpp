/*
 * Adds groups of cameras to the time machine: commands decide which channels belong together, and
 * frames of those channels wait for one another. CmdProcessor looks in its own table first and
 * leaves other opcodes to the base class. The mask `syncGroup_` is the state that most handlers
 * share. When a group changes, loses a channel or has its pairing switched off, PairingEnd lets go
 * of what still waits, so each handler must clear what shouldn't go out before it calls that. A
 * second state machine, for photographs of several cameras, lives as long as the filter.
 */
#include "camera/filters/TimeMachine/CTimeMachineDorn.h"

#include "pellum/check.h"
#include "pellum/objects/CFSM.h"

#include <bit>

// The last argument is ignored: a channel's single `waiting` slot is all the room there is.
CTimeMachineDorn::CTimeMachineDorn(const char* name, CObject* parent, int priority,
                                   std::size_t depthMax, std::size_t)
    : CTimeMachine(name, parent, priority, depthMax) {
    constexpr std::size_t events = 4, logged = 8;
    hMultiCapFSM = CFSM::Instance()->Create(multiCapFSMDefinition, "MultiCapFSM", this,
                                            TM_MULTICAP_IDLE, events, logged, debugLevel_);
    PELLUM_CHECK(ASSERT, hMultiCapFSM != 0);
}

CTimeMachineDorn::~CTimeMachineDorn() { CFSM::Instance()->Delete(hMultiCapFSM); }

int CTimeMachineDorn::Info() const {
    CFSM::Log(hMultiCapFSM, Outputter());
    return CTimeMachine::Info();
}

void CTimeMachineDorn::ChannelStarted(std::size_t channel) {
    ChTimeMachineDornDescr& own = chDescrDorn[channel];
    own.bStreaming = own.bMeasures = true;
    own.measuresSince = 0;
    own.awaitsMatch = false;
    // Shared by all channels, so the start of one ends a capture that others still owe frames to.
    multiCamsSync = {};
    CTimeMachine::ChannelStarted(channel);
}

void CTimeMachineDorn::ChannelStopped(std::size_t channel) {
    // Comes first, so that the waiting frame and the photograph's record are let go before the
    // base class stops the channel.
    CmdFlushSyncFrames({channel, true});
    CTimeMachine::ChannelStopped(channel);
}

/// The others' frames have waited for this channel's in vain.
void CTimeMachineDorn::CmdFlushSyncFrames(const Head& head) {
    Descr* const descr = DescrOf(head);
    if (descr == nullptr) return;
    descr->CapturesEnd();
    // Emptied before PairingEnd, which pushes out whatever waits: the partners' frames go on, and
    // this channel's is dropped. Its frame in the photograph is cleared early for the same reason.
    chDescrDorn[head.channel].waiting = {};
    chDescrDorn[head.channel].bStreaming = false;
    multiCamsSync = {};
    if (photograph_) photograph_->frames[head.channel] = {};
    if (InSyncGroup(head.channel)) PairingEnd();
    if (head.channel == currMasterCh) currMasterCh = noMaster;
}

void CTimeMachineDorn::CmdAwake(const Head& head) {
    Descr* const descr = DescrOf(head);
    if (descr == nullptr) return;
    if (!descr->bSuspendQueue) descr->msgQueue.Flush();
    // Undoes what CmdFlushSyncFrames did, so that StreamingCount takes the channel for a possible
    // partner again.
    chDescrDorn[head.channel].bStreaming = true;
}

/// Only those that can be partners: one outside the group never has a frame for it.
std::size_t CTimeMachineDorn::StreamingCount() const {
    std::size_t count = 0;
    // Adds 0 or 1 for each channel. With the mask 0x5 and channels 0 and 1 streaming, only channel
    // 0 meets both conditions, and the count is 1.
    for (const Descr& descr : chDescr)
        count += InSyncGroup(descr.ch) && chDescrDorn[descr.ch].bStreaming;
    return count;
}

void CTimeMachineDorn::GroupHistoriesFlush() {
    for (Descr& descr : chDescr)
        if (InSyncGroup(descr.ch)) descr.msgQueue.Flush();
}

void CTimeMachineDorn::PairingEnd() {
    multiCamsSync = {};
    if (photograph_) MultiCapPost(TM_MULTICAP_PAIR_READY);
    // Goes over all channels, not just the group, because CmdMSControlEnable has already replaced
    // the mask when it calls this, and a channel that has left may still have a frame waiting.
    for (std::size_t ch = 0; ch < chDescr.size(); ++ch) {
        WaitingPushOut(ch);
        chDescr[ch].framesInGroup = 1;
    }
}

int CTimeMachineDorn::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                                   void* arguments) {
    namespace c = tm_command;
    using T = CTimeMachineDorn;
    static constexpr camera::Handlers<c::total> handlers{
        c::PropertyWrite.on<&T::CmdPairingWrite>(),
        c::PropertyRead.on<&T::CmdPairingRead>(),
        c::SnapShot.on<&T::CmdMultiSnapShot>(),
        c::FlushMasterSlaveSyncFrames.on<&T::CmdFlushSyncFrames>(),
        c::MSControlEnable.on<&T::CmdMSControlEnable>(),
        c::SuspendQueue.on<&T::CmdSuspendAll>(),
        c::CmdReleaseInternalBuffers.on<&T::CmdRelease>(),
        c::EnqueueFrameEnable.on<&T::CmdEnqueueFrameEnable>(),
        c::Awake.on<&T::CmdAwake>(),
    };
    const auto handler = handlers[opcode];
    // The table has null for opcodes without a handler here.
    if (handler == nullptr)
        return CTimeMachine::CmdProcessor(opcode, size, replyCapacity, arguments);
    handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    // Tells only that the opcode was handled; a snapshot's own result goes out through the
    // handler's reference parameter.
    return 0;
}

void CTimeMachineDorn::ParamReset(std::size_t channel) {
    SuspensionEnd(channel);
    CTimeMachine::ParamReset(channel);
    // The test needs the channel's bit, so it comes before the next line clears it.
    if (InSyncGroup(channel)) PairingEnd();
    syncGroup_ &= ~(1u << channel);
    chDescrDorn[channel].slaveAwbMatch = ChTimeMachineDornDescr::usualMatch;
}

void CTimeMachineDorn::CmdPairingWrite(const Head& head, u32 id, u32 value) {
    if (id == ISP_PROPERTY_TM_MS_SYNC_ENABLE) {
        bMSSyncEnable = value != 0;
        if (!bMSSyncEnable) PairingEnd();
        return;
    }
    // A new mask is refused while frames are owed, but 0 is accepted at any time and cancels the
    // capture. Writing 0x5 sets both `all` and `owing` to 0x5; channel 0's delivery leaves 0x4
    // owing, and channel 2's ends it.
    if (id != ISP_PROPERTY_TM_MULTICAM_SYNC_MASK)
        CmdPropertyWrite(head, id, value);
    else if (multiCamsSync.owing != 0 && value != 0)
        CAMERA_REFUSE("%s: channels %#x still owe a frame", NameGet(), multiCamsSync.owing);
    else
        multiCamsSync = {value};
}

void CTimeMachineDorn::CmdPairingRead(const Head& head, u32 id, u32& value) {
    if (id == ISP_PROPERTY_TM_MS_SYNC_ENABLE)
        value = bMSSyncEnable;
    else if (id == ISP_PROPERTY_TM_MULTICAM_SYNC_MASK)
        value = multiCamsSync.owing;
    else
        CmdPropertyRead(head, id, value);
}

void CTimeMachineDorn::CmdMSControlEnable(const Head&, u32 channelMask) {
    if (std::has_single_bit(channelMask)) channelMask = 0; // its history is its own
    const u32 before = std::exchange(syncGroup_, channelMask);
    if (before != channelMask) PairingEnd();
    for (const Descr& descr : chDescr) {
        if (!InSyncGroup(descr.ch)) continue;
        // Only newcomers are marked, and the others keep their flag. Going from 0x3 to 0x7 marks
        // channel 2 alone.
        chDescrDorn[descr.ch].awaitsMatch |= !(before >> descr.ch & 1);
        PELLUM_MESSAGE(debugLevel_, "TM: ch %zu in sync group", descr.ch);
    }
}

void CTimeMachineDorn::CmdSuspendAll(const Head& head, u16 on) {
    // Requests to suspend add up, but a single request to resume clears them all: after 0x5 from
    // channels 0 and 2, either one's 0 sets every history going.
    suspendedBy_ = on != 0 ? suspendedBy_ | 1u << head.channel : 0;
    for (Descr& descr : chDescr)
        descr.bSuspendQueue = descr.bSuspendHold = on != 0;
}

/// The other cameras' histories would wait for a client that has gone.
void CTimeMachineDorn::SuspensionEnd(std::size_t channel) {
    // Lifts the suspension only if no other channel has asked for it. With 0x4, channel 2's end
    // resumes all; with 0x5 it just leaves 0x1, and the histories go on resting for channel 0.
    if (suspendedBy_ == 1u << channel) CmdSuspendAll({channel, true}, false);
    suspendedBy_ &= ~(1u << channel);
}

/// Of a stream whose channel stays started for the host's own pictures.
void CTimeMachineDorn::CmdRelease(const Head& head) {
    Descr* const descr = DescrOf(head);
    if (descr == nullptr) return;
    // Unlike ChannelStopped, this leaves the host's waiting requests alone.
    StreamEnd(*descr);
    descr->ReleaseInternalBuffers();
}

void CTimeMachineDorn::CmdEnqueueFrameEnable(const Head& head, bool enable, bool all) {
    if (DescrOf(head) == nullptr) return;
    // `all` counts only for a channel that is itself in the group. With the mask 0x3, channel 0
    // switches 0 and 1, while channel 2 switches just itself.
    const bool group = all && InSyncGroup(head.channel);
    for (Descr& descr : chDescr)
        if (descr.ch == head.channel || (group && InSyncGroup(descr.ch)))
            descr.bEnqueueAll = enable;
}
