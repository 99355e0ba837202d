// Which command leaves the queue, and which stage starts.

#include "encoder/control/CFlowControllerBase.h"

#include "encoder/print.h"

#include <utility>

/// Goes on until nothing moves: a run that is refused ends at once, and no signal follows it.
void CFlowControllerBase::ProcessQueue() {
    for (bool moved = true; moved;) {
        moved = RunNextCommand();
        if (MayStartLrme()) StartStage(lrme), moved = true;
        if (MayStartPipe()) StartStage(pipe), moved = true;
        if (MayStartTranscode()) StartStage(transcode), moved = true;
    }
}

// --- commands ---

/// False when there is none, or it has to wait. While it waits it holds up all that are less
/// urgent, and a CONFIG all others: among busy clients the hardware would never be idle for it.
bool CFlowControllerBase::RunNextCommand() {
    if (resetting) {
        if (write != retire) return false; // the reset would hit frames in the hardware
        std::exchange(resetting, nullptr)->Reset(-1);
        lastPipeClient = CMIRELPriorityQueue::kNoClient;
        return true;
    }
    sCmdInformation next;
    if (!queue.Peek(&next)) return false;
    switch (next.id) {
    case CMIREL_CMD_CONFIG:
        encoderDebug("Next cmd is CMIREL_CMD_CONFIG\n");
        queue.Dequeue(&next);
        resetting = Client(next.clientId).pController;
        return true;
    case CMIREL_CMD_AVC_INIT:
    case CMIREL_CMD_HEVC_INIT:
        if (LastInFlight(next.clientId)) return false;
        queue.Dequeue(&next);
        RunInit(next);
        return true;
    case CMIREL_CMD_STOP:
        if (!LetFramesEnd(next.clientId)) return false;
        encoderDebug("Next cmd is CMIREL_CMD_STOP\n");
        queue.Dequeue(&next);
        RunStop(next);
        return true;
    default:
        if (!Admits(next)) return false;
        queue.Dequeue(&ring[write++ % kRingSize]);
        encoderDebug("Dequeue currEncCmd %p PlaneNumber %d\n", next.pCmd, next.plane);
        return true;
    }
}

/// A frame stays in the queue, where a more urgent one can pass it, until a stage is out of work.
bool CFlowControllerBase::Admits(const sCmdInformation& frame) {
    if (write == retire) return true;
    if (write - retire == kRingSize) return false;
    if (lrme.read != write && pipe.read != write && transcode.read != write) return false;
    return !Client(frame.clientId).pController->GetDataRateLimitModeFlag();
}

sCmdInformation* CFlowControllerBase::LastInFlight(std::uint32_t clientId) {
    for (std::uint32_t index = write; index-- != retire;)
        if (ring[index % kRingSize].clientId == clientId) return &ring[index % kRingSize];
    return nullptr;
}

/// The client's frames get no further run. True when the hardware has let go of the last one: only
/// then may the host take its buffers back.
bool CFlowControllerBase::LetFramesEnd(std::uint32_t clientId) {
    for (std::uint32_t index = retire; index != write; ++index)
        if (ring[index % kRingSize].clientId == clientId) ring[index % kRingSize].stopped = true;
    return !LastInFlight(clientId);
}

void CFlowControllerBase::RunInit(const sCmdInformation& init) {
    const char* const name =
        init.codec == MIREL_CODEC_HEVC ? "CMIREL_CMD_HEVC_INIT" : "CMIREL_CMD_AVC_INIT";
    sMirelClientRecord& client = Client(init.clientId);
    SetPipeClockGating(pipeClockGateReg, false);
    encoderDebug("Next cmd is %s\n", name);
    encoderDebug("%s: client_id %d clientIndex %d \n", name, init.clientId,
                 static_cast<int>(&client - clients));
    PrepareHardware(init.codec); // another client's CONFIG may have changed what is needed

    const MirelStatus status = client.pController->Init(
        {init.pCmd, init.clientId, pMcpuController, bNoMcpuMode, bUseMcpuController}, -1);
    client.pController->PostInit(postInitArg0, postInitArg1);
    client.isChanging = false;
    client.hasSession = status == MIREL_STATUS_SUCCESS;
    client.session = client.pController->GetSession();
    queue.SetClientUseFirmwareRC(init.clientId, client.session.bReorder);
    if (client.hasSession) bSerialLrme = bSerialLrme && client.session.bUseCAVLCBits;
    if (lastPipeClient == init.clientId) lastPipeClient = CMIRELPriorityQueue::kNoClient;
    Answer(CMIREL_DONE_INIT, init.clientId, init.tag, status);
    TakeHeldCommands();
}

void CFlowControllerBase::RunStop(const sCmdInformation& stop) {
    sMirelClientRecord& client = Client(stop.clientId);
    delete client.pController;
    client.pController = nullptr;
    queue.RemoveClient(stop.clientId);

    std::uint32_t avc, hevc;
    queue.GetNumClientsPerCodec(&avc, &hevc);
    if (pMcpuController) pMcpuController->ResetStatePerActiveClients(avc, hevc);
    Answer(CMIREL_DONE_STOP, stop.clientId, stop.tag, MIREL_STATUS_SUCCESS);
    TakeHeldCommands();
}

// --- stages ---
// No stage is more than one run ahead of the next, so a context is free when its turn comes again.

bool CFlowControllerBase::MayStartLrme() {
    if (lrme.read == write || lrme.started != pipe.started || !lrme.IsIdle()) return false;
    if (pipe.read == write) return false; // it has left the frame out, and no search will help
    // Only searches of their own run beside the pipe's work on the frame before.
    if (bSerialLrme && ClientOf(lrme).session.bLrmeEnabled && ClientOf(pipe).session.bLrmeEnabled)
        return lrme.started == transcode.started;
    return pipe.IsIdle() && pipe.started == transcode.started &&
           (bOverlapTranscode || transcode.IsIdle());
}

bool CFlowControllerBase::MayStartPipe() {
    if (pipe.read == write || lrme.started == pipe.started || pipe.started != transcode.started ||
        !pipe.IsIdle())
        return false;
    const sMirelClientRecord& client = ClientOf(pipe);
    if (client.session.bLrmeEnabled && !lrme.IsIdle()) return false;
    if (!bOverlapTranscode) return transcode.IsIdle();
    // Rate control that counts final bits needs those of the frame before.
    return client.session.rcFlag != MIREL_RC_ON || client.session.bUseCAVLCBits ||
           client.bTranscodeIdle;
}

/// The transcode stage follows the pipe row by row.
bool CFlowControllerBase::MayStartTranscode() {
    return transcode.read != write && pipe.started != transcode.started && transcode.IsIdle();
}
