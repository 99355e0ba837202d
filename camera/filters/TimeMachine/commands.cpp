// Each command: the method that sends it, and the handler on the filter's task.

#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/records/host/metadata.h"
#include "pellum/objects/CFSM.h"

namespace {

// The senders of the session commands put this in `status` beforehand, and the handlers write 0
// only on success. Whatever goes wrong on the way, the caller then gets -1.
constexpr std::uint32_t session_failed = 0xFFFFFFFF;

} // namespace

int CTimeMachine::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) {
    namespace c = tm_command;
    using T = CTimeMachine;
    // Those without a row are for cameras that work together: CTimeMachineDorn.
    static constexpr camera::Handlers<c::total> handlers{
        c::Reset.on<&T::CmdReset>(),
        c::PropertyWrite.on<&T::CmdPropertyWrite>(),
        c::PropertyRead.on<&T::CmdPropertyRead>(),
        c::RegisterBankOpModeSet.on<&T::CmdRegisterBankOpModeSet>(),
        c::DepthSet.on<&T::CmdDepthSet>(),
        c::SnapShot.on<&T::CmdSnapShot>(),
        c::GeneralProcessSessionStart.on<&T::CmdSessionStart>(),
        c::GeneralProcessSessionStop.on<&T::CmdSessionStop>(),
        c::FlushCapturedFrames.on<&T::CmdFlush>(),
        c::CaptureConfig.on<&T::CmdCaptureConfig>(),
        c::SuspendQueue.on<&T::CmdSuspendQueue>(),
        c::PTSRangeGet.on<&T::CmdPTSRangeGet>(),
        c::LockLTM.on<&T::CmdLockLTM>(),
        c::SlaveCameraProcessingConfig.on<&T::CmdSlaveCameraProcessingConfig>(),
        c::BracketingTuningSet.on<&T::CmdBracketingTuningSet>(),
        c::PDEEnable.on<&T::CmdPDEEnable>(),
    };
    // An opcode below the total that has no row falls through without a warning. For one out of
    // range, the channel is read from the arguments only if they hold at least eight bytes;
    // otherwise the warning names channel 0.
    if (const auto handler = handlers[opcode])
        handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    else if (opcode >= c::total)
        PELLUM_WARNING(debugLevel_, "ch:%zu Cmd %zu is not found in TM",
                       size >= sizeof(u64) ? camera::load<std::size_t>(arguments) : 0, opcode);
    // The result says nothing of how the handler fared. A handler that has something to report
    // writes it into its Answer arguments.
    return 0;
}

// Handlers that work on a channel come through here first. An index past the end of chDescr is
// refused in this one place, and the null pointer tells the handler to leave the state alone.
ChTimeMachineDescr* CTimeMachine::DescrOf(const Head& head) {
    if (head.channel < chDescr.size()) return &chDescr[head.channel];
    CAMERA_REFUSE("%s: there is no channel %zu", NameGet(), static_cast<std::size_t>(head.channel));
    return nullptr;
}

// --- the channel ---------------------------------------------------------------------------------

int CTimeMachine::Reset(std::size_t channel) {
    return tm_command::Reset.send(*this, {channel, true});
}
void CTimeMachine::CmdReset(const Head& head) {
    // ParamReset takes the index, so the descriptor serves only as the range check.
    if (DescrOf(head) != nullptr) ParamReset(head.channel);
}

int CTimeMachine::PropertyWrite(std::size_t channel, u32 id, u32 value) {
    return tm_command::PropertyWrite.send(*this, {channel, true}, id, value);
}
void CTimeMachine::CmdPropertyWrite(const Head& head, u32 id, u32 value) {
    Descr* const descr = DescrOf(head);
    if (descr == nullptr) return;
    switch (id) {
    case ISP_PROPERTY_TM_ATTACH_OLD_FRAME:
        descr->bAttachOldFrame = value != 0;
        break;
    case ISP_PROPERTY_TM_MULTIPASS_PACING:
        // Kept as a number, not as a flag, and only its low eight bits: 256 would be stored as 0.
        descr->bPassPacing = static_cast<std::uint8_t>(value);
        break;
    case ISP_PROPERTY_TM_STORED_FLAG:
        descr->bStoredFlag = value != 0;
        break;
    case ISP_PROPERTY_TM_FLASH_MULTIPASS:
        descr->bFlashMultiPass = value != 0;
        break;
    case ISP_PROPERTY_TM_SUSPEND_QUEUE:
        // Sets only this flag, whereas CmdSuspendQueue sets bSuspendHold along with it. The two
        // ways of suspending are therefore not interchangeable.
        descr->bSuspendQueue = value != 0;
        break;
    case ISP_PROPERTY_TM_ENQUEUE_ALL:
        descr->bEnqueueAll = value != 0;
        break;
    case ISP_PROPERTY_TM_NEW_BURST:
        descr->NewestBurst() = {}; // an older one may never have come
        break;
    default:
        CAMERA_REFUSE("%s: property %#x can't be written", NameGet(), id);
    }
}

int CTimeMachine::PropertyRead(std::size_t channel, u32 id, u32* value) {
    return tm_command::PropertyRead.send(*this, {channel, true}, id, value);
}
// Only three of the properties can be read back. For a refused channel or id `value` isn't written
// here, so the caller can't take it for an answer.
void CTimeMachine::CmdPropertyRead(const Head& head, u32 id, u32& value) {
    const Descr* const descr = DescrOf(head);
    if (descr == nullptr) return;
    switch (id) {
    case ISP_PROPERTY_TM_ATTACH_OLD_FRAME:
        value = descr->bAttachOldFrame;
        break;
    case ISP_PROPERTY_TM_MULTIPASS_PACING:
        value = descr->bPassPacing;
        break;
    case ISP_PROPERTY_TM_STORED_FLAG:
        value = descr->bStoredFlag;
        break;
    default:
        CAMERA_REFUSE("%s: property %#x can't be read", NameGet(), id);
    }
}

int CTimeMachine::RegisterBankOpModeSet(std::size_t channel, eBankOpMode mode) {
    return tm_command::RegisterBankOpModeSet.send(*this, {channel, true}, mode);
}
void CTimeMachine::CmdRegisterBankOpModeSet(const Head& head, eBankOpMode mode) {
    if (Descr* const descr = DescrOf(head)) descr->bankOpMode = mode;
}

int CTimeMachine::LockLTM(std::size_t channel, bool lock) {
    return tm_command::LockLTM.send(*this, {channel, true}, lock);
}
void CTimeMachine::CmdLockLTM(const Head& head, bool lock) {
    if (Descr* const descr = DescrOf(head)) descr->bLockLTM = lock;
}

int CTimeMachine::PDEEnable(std::size_t channel, bool enable, bool second) {
    return tm_command::PDEEnable.send(*this, {channel, true}, enable, second);
}
void CTimeMachine::CmdPDEEnable(const Head& head, bool enable, bool) {
    if (Descr* const descr = DescrOf(head)) descr->bPDEEnable = enable;
}

// --- its history ---------------------------------------------------------------------------------

int CTimeMachine::DepthSet(std::size_t channel, u16 depth, u16 frameSelectionType) {
    return tm_command::DepthSet.send(*this, {channel, true}, depth, frameSelectionType);
}
void CTimeMachine::CmdDepthSet(const Head& head, u16 depth, u16 frameSelectionType) {
    Descr* const descr = DescrOf(head);
    if (descr == nullptr) return;
    PELLUM_MESSAGE(debugLevel_, "ch %zu New depth %d frameSlectionType %d \n", descr->ch, depth,
                   frameSelectionType);
    // The old frames go before the depth changes, because FrameHistory::File gives up at most one
    // frame for each that it takes in and so would not bring a longer history down to a smaller
    // depth.
    descr->msgQueue.Flush();
    // Set to 0 before the sum, or the channel's previous share would be counted against its new
    // one.
    descr->depth = 0;
    std::size_t taken = 1; // the frame that is being filed
    for (const Descr& other : chDescr)
        taken += other.depth;
    // The channels share depthMax_ frames. With a depthMax_ of 10 and other channels at 3 and 2,
    // taken is 6 and 4 are free. The min keeps the unsigned subtraction from wrapping when more is
    // taken than there is.
    const std::size_t free = depthMax_ - std::min(taken, depthMax_);

    // kept_frames may settle on another depth than the one asked for; that is only warned of, and
    // the command goes on with the depth it gave.
    descr->depth = kept_frames(depth, frameSelectionType);
    if (descr->depth != depth) {
        PELLUM_WARNING(
            debugLevel_,
            "TM depth %zu replacement scheme %d, not supported combination, change TM depth to 1",
            std::size_t{depth}, frameSelectionType);
    }
    // Applied last, to the depth that kept_frames settled on. If 6 are wanted and 4 are free the
    // channel gets 4; if none are free it ends with a depth of 0.
    if (descr->depth > free) {
        PELLUM_WARNING(debugLevel_, "TM depth %zu is limited to the %zu frames that are free",
                       descr->depth, free);
        descr->depth = free;
    }
}

int CTimeMachine::FlushCapturedFrames(std::size_t channel) {
    return tm_command::FlushCapturedFrames.send(*this, {channel, true});
}
void CTimeMachine::CmdFlush(const Head& head) {
    if (Descr* const descr = DescrOf(head)) descr->msgQueue.Flush();
}

int CTimeMachine::SuspendQueue(std::size_t channel, u16 on) {
    return tm_command::SuspendQueue.send(*this, {channel, true}, on);
}
void CTimeMachine::CmdSuspendQueue(const Head& head, u16 on) {
    // Both flags change together, so the same command with 0 also lifts a suspension that the
    // property had set.
    if (Descr* const descr = DescrOf(head)) descr->bSuspendQueue = descr->bSuspendHold = on != 0;
}

int CTimeMachine::PTSRangeGet(std::size_t channel, u64* oldest, u64* newest) {
    return tm_command::PTSRangeGet.send(*this, {channel, true}, oldest, newest);
}
void CTimeMachine::CmdPTSRangeGet(const Head& head, u64& oldest, u64& newest) {
    const Descr* const descr = DescrOf(head);
    // Cleared before the first way out, so that a refused channel and an empty history both answer
    // 0 and 0.
    oldest = newest = 0;
    if (descr == nullptr || descr->msgQueue.Size() == 0) return;
    const auto time_of = [&](std::size_t index) -> u64 {
        // The time comes from the host's metadata block, not from sMetaData, by which
        // FrameHistory::Pick compares. A frame without a usable block counts as 0, so one end of
        // the range can be 0 while the other is not.
        const HostBlock block(descr->msgQueue[index].hostMeta.get());
        return block ? block.header()->timestamp.value() : 0;
    };
    // The history runs from oldest to newest, so its two ends are the range; with a single frame
    // both answers are the same.
    oldest = time_of(0);
    newest = time_of(descr->msgQueue.Size() - 1);
}

// --- stills --------------------------------------------------------------------------------------

int CTimeMachine::SnapShot(std::size_t channelWord, const sTimeMachineSnapShot& request) {
    u32 result = 0;
    const int rc = tm_command::SnapShot.send(*this, {channelWord, true}, &result, request);
    // An error in sending comes first. Only when the command got through does the handler's own
    // answer count.
    return rc != 0 ? rc : static_cast<int>(result);
}

int CTimeMachine::CaptureConfig(std::size_t channel, eTimeMachineCaptureMode mode) {
    return tm_command::CaptureConfig.send(*this, {channel, true}, mode);
}
void CTimeMachine::CmdCaptureConfig(const Head& head, eTimeMachineCaptureMode mode) {
    Descr* const descr = DescrOf(head);
    if (descr == nullptr) return;
    if (mode >= TIMEMACHINE_CAPTURE_TOT)
        return CAMERA_REFUSE("%s: capture mode %u", NameGet(), mode);
    // The request is recorded even while a multi-pass capture runs, but it is put into effect here
    // only if the state machine is idle. Changing the mode between passes would mix two modes in
    // one capture.
    descr->reqCaptureMode = mode;
    if (CFSM::Get(descr->hMultiPassFSM) == TM_MULTIPASS_IDLE) descr->UpdateCaptureMode();
}

int CTimeMachine::BracketingTuningSet(std::size_t channel,
                                      const sCIspBracketingTuningInfo* tuning) {
    return tm_command::BracketingTuningSet.send(*this, {channel, true}, tuning);
}
void CTimeMachine::CmdBracketingTuningSet(const Head& head,
                                          const sCIspBracketingTuningInfo* tuning) {
    Descr* const descr = DescrOf(head);
    if (descr == nullptr) return;
    // The record may lie in the host's memory: its count is read once.
    const auto count = camera::load<u32>(tuning);
    // Checked before the copy, so a refused record leaves the previous tuning as it was. A count
    // equal to maxBrackets is still accepted.
    if (count > sCIspBracketingTuningInfo::maxBrackets)
        return CAMERA_REFUSE("%s: a bracket of %u frames", NameGet(), count);
    std::memmove(&descr->bracketingTuningInfo, tuning, sizeof(*tuning));
    // The copy reads the record a second time, and its count may have changed since the check.
    // Putting the checked value back keeps bracketCount within maxBrackets. This relies on the
    // count being the first field of the record, where the load above finds it.
    descr->bracketingTuningInfo.bracketCount = count;
}

// --- the host's own jobs -------------------------------------------------------------------------

int CTimeMachine::GeneralProcessSessionStart(eGeneralProcessingType type, u16* sessionId) {
    u32 status = session_failed;
    // Sessions belong to no channel, so the head carries 0 and the handler ignores it. The result
    // of sending isn't needed, since `status` still holds session_failed if the handler didn't
    // run.
    tm_command::GeneralProcessSessionStart.send(*this, {0, true}, type, sessionId, &status);
    return static_cast<int>(status);
}
void CTimeMachine::CmdSessionStart(const Head&, eGeneralProcessingType type, u16& id, u32& status) {
    // An empty optional is a free slot, and the lowest one is taken. Its index becomes the
    // session's id: with slots 0 and 1 in use the next id is 2.
    const auto free = std::ranges::find_if(genProcSession, [](const auto& it) { return !it; });
    if (free == genProcSession.end()) {
        PELLUM_ERROR(debugLevel_, "%s: Maximum general process sessions reached!\n", NameGet());
        // `status` is deliberately not written here: the value that the sender put there already
        // means failure.
        id = noSession;
        return;
    }
    *free = type;
    id = static_cast<u16>(free - genProcSession.begin());
    status = 0;
}

int CTimeMachine::GeneralProcessSessionStop(u16 sessionId, u16* stillOpen) {
    u32 status = session_failed;
    tm_command::GeneralProcessSessionStop.send(*this, {0, true}, sessionId, stillOpen, &status);
    return static_cast<int>(status);
}
// Stopping a session that is in range but not open also succeeds, with nothing to close.
void CTimeMachine::CmdSessionStop(const Head&, u16 id, u16& stillOpen, u32& status) {
    if (id < genProcSession.size()) {
        genProcSession[id].reset();
        // Its waiting requests have to go with it, on whichever channel they are. The id is handed
        // out again by the next start, and a leftover request would then be processed as the new
        // session's type.
        HostRequestsDrop(nullptr, id);
        status = 0;
    } else {
        PELLUM_ERROR(debugLevel_, "%s: Invalid session ID!\n", NameGet());
    }
    // Counted after the reset and also for an invalid id, so the caller learns how many are open
    // in either case.
    stillOpen = static_cast<u16>(
        std::ranges::count_if(genProcSession, [](const auto& it) { return it.has_value(); }));
}

// --- cameras that work together ------------------------------------------------------------------

int CTimeMachine::SlaveCameraProcessingConfig(std::size_t channel,
                                              eTimeMachineSlaveCamProcMode mode) {
    return tm_command::SlaveCameraProcessingConfig.send(*this, {channel, true}, mode);
}
void CTimeMachine::CmdSlaveCameraProcessingConfig(const Head& head,
                                                  eTimeMachineSlaveCamProcMode mode) {
    if (Descr* const descr = DescrOf(head)) descr->slaveCamProcMode = mode;
}

// This command and the four below have no row in CmdProcessor's table, so an object of this class
// lets them pass without effect and without a warning.
int CTimeMachine::FlushMasterSlaveSyncFrames(std::size_t channel) {
    return tm_command::FlushMasterSlaveSyncFrames.send(*this, {channel, true});
}
// The mask names the channels, so the one in the head is just 0.
int CTimeMachine::MSControlEnable(u32 channelMask) {
    return tm_command::MSControlEnable.send(*this, {0, true}, channelMask);
}
// Despite its prefix this is the sending side, not a handler.
int CTimeMachine::CmdReleaseInternalBuffers(std::size_t channel) {
    return tm_command::CmdReleaseInternalBuffers.send(*this, {channel, true});
}
int CTimeMachine::Awake(std::size_t channel) {
    return tm_command::Awake.send(*this, {channel, true});
}
int CTimeMachine::EnqueueFrameEnable(std::size_t channel, bool enable, bool all) {
    return tm_command::EnqueueFrameEnable.send(*this, {channel, true}, enable, all);
}
