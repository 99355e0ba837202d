// The flow controller's answers to the host.

#include "encoder/control/CFlowControllerBase.h"

#include "encoder/control/MappedMemory.h"
#include "encoder/print.h"
#include "encoder/records/coded_data.h"

#include <cstring>

namespace {

constexpr sCMirelCmdHeader notificationHeader(MirelCompletion code, std::uint32_t clientId,
                                              std::uint32_t tag) {
    return {0, code, 0, clientId, 0, tag, 0};
}

/// Tells the host to take no bytes of this frame. False when its header can't be reached.
bool markAsDropped(const MIREL_PICMGMT_PARAMS& picture) {
    const Mapped<CODED_DATA_HDR> header(picture.sOutput.CodedDataHeader);
    if (!header) return false;
    header->frameNumber = picture.sFrameInfo.frameNumber;
    header->frameType = FRAME_TYPE_DROPPED;
    return true;
}

} // namespace

/// A host that doesn't take a notification in time loses it, and the work goes on.
template <typename Notification>
void CFlowControllerBase::Notify(const Notification& notification) {
    uCMirelNotification& slot = pNotifSlots[notifSlotIndex];
    notifSlotIndex = (notifSlotIndex + 1) % kNotificationSlots;
    std::memcpy(&slot, &notification, sizeof(notification));
    encoderDebug(
        "Notify Driver for command completion: client: %d, command: 0x%08x, Error: 0x%08x\n",
        notification.header.clientId, notification.header.id, notification.error);
    std::uint32_t length = sizeof(notification);
    PostCmdSynchronous(&slot, length, &length);
    encoderDebug("PostCmdSynchronous !!!! \n");
}

void CFlowControllerBase::Answer(MirelCompletion code, std::uint32_t clientId, std::uint32_t tag,
                                 MirelStatus error) {
    Notify(sCMirelNotification{notificationHeader(code, clientId, tag), error});
}

void CFlowControllerBase::AnswerComplete(std::uint32_t clientId, const PendingComplete& complete,
                                         MirelStatus error) {
    Notify(sCMirelCompleteNotification{
        notificationHeader(CMIREL_DONE_COMPLETE, clientId, complete.hostTag), complete.frameNumber,
        complete.plane, error});
}

/// In the order in which they came.
void CFlowControllerBase::AnswerPendingCompletes(std::uint32_t clientId) {
    sMirelClientRecord& client = Client(clientId);
    for (; client.completeRead != client.completeWrite; ++client.completeRead) {
        const PendingComplete& oldest =
            client.pendingComplete[client.completeRead % client.kMaxCompletes];
        if (!client.IsPlaneDone(oldest.plane)) return;
        AnswerComplete(clientId, oldest, MIREL_STATUS_SUCCESS);
    }
}

void CFlowControllerBase::AnswerFrame(const sCmdInformation& frame, bool dropped) {
    sMirelClientRecord& client = Client(frame.clientId);
    MirelStatus error = frame.error;
    if (dropped && !markAsDropped(frame.Encode().Picture()) && error == MIREL_STATUS_SUCCESS)
        error = MIREL_STATUS_INVALID_PARAMETERS;
    Answer(CMIREL_DONE_ENCODE, frame.clientId, frame.tag, error);
    // A FLUSH has done so for the frames behind it.
    if (dropped && !frame.flushMark) client.pController->StartAnew();
    client.ReturnBuffer(frame.Encode());
    ++client.encodesDone[frame.plane];
    encoderDebug("ProcessEncDone1:: client %d, totalDoneFrame %d CompleteFrame %d\n",
                 frame.clientId, client.encodesDone[frame.plane],
                 client.encodesQueued[frame.plane]);
    AnswerPendingCompletes(frame.clientId);
}

void CFlowControllerBase::AnswerFlushMark(sCmdInformation& frame) {
    encoderDebug("CFlowControllerBase::GetStatsDoneEvent flush frame %d\n",
                 frame.Encode().Picture().sFrameInfo.frameNumber);
    FlushQueueForClient(frame.clientId);
    Answer(CMIREL_DONE_FLUSH, frame.clientId, frame.flushTag, MIREL_STATUS_SUCCESS);
    frame.flushMark = false;
}

/// Rate control that counts final bits learns of the frame here, and may drop it.
void CFlowControllerBase::AccountFrame(const sCmdInformation& frame) {
    const sMirelClientRecord& client = Client(frame.clientId);
    if (client.session.rcFlag == MIREL_RC_OFF || client.session.bUseCAVLCBits) return;
    client.pController->RateControlAccumulateBits(-1);

    const MIREL_PICMGMT_FRAMEINFO_DATA& info = frame.Encode().Picture().sFrameInfo;
    if (frame.codec != MIREL_CODEC_HEVC || info.frameType != FRAME_TYPE_P ||
        !client.pController->GetFrameDropStatus())
        return;
    encoderDebug("+++ DropFrame# %d, isLastPInGop %d +++\n", info.frameNumber, frame.referenceWord);
    queue.ReplaceDropped(frame.clientId, info.frameNumber, frame.plane);
}

/// The host gets nothing of a frame that was coded in vain. Those that come from now on begin with
/// an IDR frame; those on their way may refer to the lost one, and no decoder can show them.
void CFlowControllerBase::AnswerCodedFrame(sCmdInformation& frame, std::uint32_t context) {
    sMirelClientRecord& client = Client(frame.clientId);
    const MIREL_PICMGMT_PARAMS& picture = frame.Encode().Picture();
    const bool isLost = frame.error != MIREL_STATUS_SUCCESS;
    // No decoder gets a look-ahead pass, and a host that manages the references itself knows best.
    const bool isWatched =
        picture.passSelector != PASS_LOOK_AHEAD && client.session.rcFlag != MIREL_RC_OFF;

    std::uint32_t& orphansUntil = client.orphansUntil[frame.plane];
    if (isWatched && picture.sFrameInfo.frameType == FRAME_TYPE_IDR) orphansUntil = 0;
    if (isWatched && !isLost && client.encodesDone[frame.plane] < orphansUntil)
        frame.error = MIREL_STATUS_INVALID_PARAMETERS;
    AnswerFrame(frame, false);
    if (!isLost) return;
    client.pController->StartAnew();
    if (isWatched && client.pController->IsReference(context))
        orphansUntil = client.encodesQueued[frame.plane];
}

/// All three stages are through with a run of the oldest frame.
void CFlowControllerBase::ProcessEncDone(sCmdInformation& frame, std::uint32_t context) {
    const Stage::Run& run = pipe.runs[context];
    if (run.stats.frameDone) {
        if (!transcode.runs[context].skipped) AccountFrame(frame);
        const bool isDropped = frame.flushMark || frame.stopped;
        if (run.skipped || isDropped) {
            AnswerFrame(frame, isDropped);
            // The frames behind a refused IDR frame have no reference. Any other has left no trace.
            if (!isDropped && frame.Encode().Picture().sFrameInfo.frameType == FRAME_TYPE_IDR)
                Client(frame.clientId).pController->StartAnew();
        } else {
            AnswerCodedFrame(frame, context);
        }
        if (frame.flushMark) AnswerFlushMark(frame);
        // A stage that has run may expect more of a frame that another has refused.
        for (Stage& stage : stages)
            stage.read += stage.read == retire;
        ++retire;
    } else if (frame.codec == MIREL_CODEC_HEVC && !frame.flushMark &&
               Client(frame.clientId).session.bSliceNotify) {
        encoderDebug("CFlowControllerBase::GetStatsDoneEvent currEncCmd %p pCmd %p PlaneNumber %d, "
                     "slice # = %d, lastFlushed %d\n",
                     static_cast<void*>(&frame), frame.pCmd, frame.plane, run.stats.slice,
                     frame.flushMark);
        Notify(sCMirelSliceNotification{
            notificationHeader(CMIREL_DONE_SLICE, frame.clientId, frame.tag), frame.error,
            run.stats.slice});
        encoderDebug("CFlowControllerBase::GetStatsDoneEvent !!!! \n");
    }
    for (Stage& stage : stages)
        stage.runs[context].done = false;
}

/// Answers the client's queued frames without running them.
void CFlowControllerBase::FlushQueueForClient(std::uint32_t clientId) {
    sCmdInformation frame;
    while (queue.Flush(clientId, &frame))
        AnswerFrame(frame, true);
}
