// What the flow controller does when a command arrives.

#include "encoder/control/CFlowControllerBase.h"

#include "encoder/print.h"
#include "pellum/link/CEnvironment.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {

struct CommandKind {
    const char* name = nullptr; ///< null: the command isn't handed back
    std::size_t size = 0;
    MirelCompletion answer = {};
};

constexpr CommandKind kCommandKinds[] = {
    {},
    {"CMIREL_CMD_CONFIG", offsetof(sCMirelCmdConfig, postInitArg1) + 1, CMIREL_DONE_CONFIG},
    {"CMIREL_CMD_START", sizeof(sCMirelCmdHeader), CMIREL_DONE_START},
    {},
    {"CMIREL_CMD_AVC_INIT", sizeof(sCMirelCmdAvcInit), CMIREL_DONE_INIT},
    {"CMIREL_CMD_HEVC_INIT", sizeof(sCMirelCmdHevcInit), CMIREL_DONE_INIT},
    {"CMIREL_CMD_AVC_ENCODE", sizeof(sCMirelCmdAvcEncode), CMIREL_DONE_ENCODE},
    {"CMIREL_CMD_HEVC_ENCODE", sizeof(sCMirelCmdHevcEncode), CMIREL_DONE_ENCODE},
    {"CMIREL_CMD_FLUSH", offsetof(sCMirelCmdFlush, mode) + 1, CMIREL_DONE_FLUSH},
    {"CMIREL_CMD_STOP", sizeof(sCMirelCmdHeader), CMIREL_DONE_STOP},
    {"CMIREL_CMD_COMPLETE", sizeof(sCMirelCmdComplete), CMIREL_DONE_COMPLETE},
};

std::uint32_t codecOf(std::uint32_t id) {
    return id == CMIREL_CMD_HEVC_INIT || id == CMIREL_CMD_HEVC_ENCODE ? MIREL_CODEC_HEVC
                                                                      : MIREL_CODEC_AVC;
}

std::uint32_t planeOf(EncodeCommand& frame) {
    return frame.IsHevc() && frame.Picture().passSelector == PASS_SECOND;
}

void copyRange(void* to, const void* from, std::size_t begin, std::size_t end) {
    std::memcpy(static_cast<std::byte*>(to) + begin, static_cast<const std::byte*>(from) + begin,
                end - begin);
}

} // namespace

int CFlowControllerBase::CmdProcessor(void* message, std::uint32_t length,
                                      std::uint32_t* replyLength) {
    encoderDebug("+ CFlowControllerBase::CmdProcessor\n");
    Take({message, length, std::exchange(*replyLength, 0)});
    ProcessQueue();
    encoderDebug("- CFlowControllerBase::CmdProcessor\n");
    return 0;
}

/// A host needn't wait for an answer before it sends the next command. What it sends behind an INIT
/// or a STOP means the session, or the client, that comes after it, and is held until there is one.
void CFlowControllerBase::Take(const HostCommand& it) {
    // Without a header there is nobody to answer: the command only goes back.
    if (it.length < sizeof(sCMirelCmdHeader)) return Ack(it);
    ShortCommand command;
    std::memset(&command, 0, sizeof(command));
    std::memcpy(&command, it.message, std::min<std::size_t>(it.length, sizeof(command)));

    const std::uint32_t id = command.header.id, clientId = command.header.clientId;
    const char* const name = id < std::size(kCommandKinds) ? kCommandKinds[id].name : nullptr;
    std::memset(static_cast<std::byte*>(it.message) + offsetof(sCMirelCmdHeader, status), 0,
                sizeof(sCMirelCmdHeader::status));
    if (name && queue.IsClientRegistered(clientId) && Client(clientId).isChanging)
        return Hold(command.header, it);
    cmdHistory[cmdHistoryIndex++ % kHistorySize] = id;
    encoderDebug("---------------- MIREL CODEC [%d] CMD = %#04x [%s] --------------------------\n",
                 command.header.codec, id, name ? name : "(null)");
    encoderDebug("CMD = %#04x [%s]\n", id, name ? name : "(null)");
    if (name) Dispatch(command, it);
    if (id == CMIREL_CMD_POWER_DOWN) {
        encoderDebug("+ CFlowControllerBase::ProcessPowerDown thread:%d\n", encoderTaskId());
        CEnvironment::instance->Shutdown();
    }
}

/// The host gets its commands back in their order, whoever has to wait.
void CFlowControllerBase::Hold(const sCMirelCmdHeader& header, const HostCommand& it) {
    // A STOP finds a place behind all others: it is what ends their wait.
    if (numHeld >= (header.id == CMIREL_CMD_STOP ? std::size(held) : kMaxHeld)) {
        Ack(it);
        return Refuse(header, MIREL_STATUS_NOT_QUEUED);
    }
    HeldCommand& place = held[numHeld++];
    void* message = it.message;
    if (kCommandKinds[header.id].answer != CMIREL_DONE_INIT) {
        // One that has to wait again may lie in this place already.
        const std::size_t size = std::min<std::size_t>(it.length, sizeof(place.copy));
        message = std::memmove(place.copy, it.message, size);
        std::memcpy(message, &header, sizeof(header)); // the host may have changed it meanwhile
    }
    Ack(it);
    place.command = {message, it.length, 0, true};
    // It need not wait to drop what is queued already.
    if (header.id == CMIREL_CMD_FLUSH) FlushQueueForClient(header.clientId);
}

/// Some may have to wait for the next INIT or STOP.
void CFlowControllerBase::TakeHeldCommands() {
    const std::uint32_t count = std::exchange(numHeld, 0);
    for (std::uint32_t index = 0; index < count; ++index)
        Take(held[index].command);
}

void CFlowControllerBase::Ack(const HostCommand& it) {
    if (it.isHandedBack) return;
    encoderDebug("+ CFlowControllerBase::Ack\n");
    Post(it.message, it.replyLength);
    encoderDebug("- CFlowControllerBase::Ack\n");
}

/// Once a command is handed back the host may write the next one in its place. Only an INIT stays.
void CFlowControllerBase::Dispatch(const ShortCommand& command, const HostCommand& it) {
    const sCMirelCmdHeader& header = command.header;
    const CommandKind& kind = kCommandKinds[header.id];
    MirelStatus status =
        it.length < kind.size ? MIREL_STATUS_INVALID_PARAMETERS : MIREL_STATUS_SUCCESS;
    EncodeCommand* frame = nullptr;
    if (status == MIREL_STATUS_SUCCESS && IsEncodeCommand(header.id))
        status = CopyEncode(header, it.message, &frame);
    Ack(it);
    if (frame) status = ProcessEncode(*frame);

    if (status != MIREL_STATUS_SUCCESS) {
        if (frame) Client(header.clientId).ReturnBuffer(*frame);
        return Refuse(header, status);
    }
    switch (header.id) {
    case CMIREL_CMD_CONFIG:
        return ProcessConfig(command.config);
    case CMIREL_CMD_START:
        return ProcessStart(header);
    case CMIREL_CMD_AVC_INIT:
    case CMIREL_CMD_HEVC_INIT:
        return ProcessInit(header, it.message);
    case CMIREL_CMD_FLUSH:
        return ProcessFlush(command.flush);
    case CMIREL_CMD_STOP:
        return ProcessStop(header);
    case CMIREL_CMD_COMPLETE:
        return ProcessComplete(command.complete);
    }
}

void CFlowControllerBase::Refuse(const sCMirelCmdHeader& header, MirelStatus status) {
    if (header.id == CMIREL_CMD_COMPLETE)
        return AnswerComplete(header.clientId, {0, header.tag, 0}, status);
    Answer(kCommandKinds[header.id].answer, header.clientId, header.tag, status);
}

sMirelClientRecord* CFlowControllerBase::Registered(const sCMirelCmdHeader& header) {
    if (queue.IsClientRegistered(header.clientId)) return &Client(header.clientId);
    encoderPrint("Error: client is not registered: client_id: %d, %s!!!\n", header.clientId,
                 kCommandKinds[header.id].name);
    return nullptr;
}

bool CFlowControllerBase::Enqueue(const sCMirelCmdHeader& header, void* record,
                                  const CMIRELPriorityQueue::FrameInfo* frame) {
    if (queue.Enqueue(header.clientId, cmdHistoryIndex, header.id, header.tag, record, frame))
        return true;
    encoderPrint("Error: Failed to enqueue %s\n", kCommandKinds[header.id].name);
    return false;
}

// --- clients ---

sMirelClientRecord* CFlowControllerBase::CreateClient(std::uint32_t clientId, std::uint32_t codec) {
    if (queue.IsClientRegistered(clientId)) {
        encoderPrint("Warning : Client %d already exists\n", clientId);
        return &Client(clientId);
    }
    std::uint32_t index;
    if (!queue.AddClient(clientId, &index, codec)) return nullptr;
    CMIRELControllerBase* const controller =
        ControllerCreate("MIRELController", priority + 15, codec);
    if (!controller) {
        queue.RemoveClient(clientId);
        return nullptr;
    }
    controller->SetStitchingPtrAndSemas(&stitcher.arguments);
    controller->NotificationPipeInstall(notifCh[index]);
    static_cast<sMirelClientState&>(clients[index]) = {
        .pController = controller, .codec = codec, .session = {}};
    return &clients[index];
}

/// The interrupts and the codec's sub-processors, unless they are there.
void CFlowControllerBase::PrepareHardware(std::uint32_t codec) {
    if (!pPipeISRManager)
        pPipeISRManager = new CMIRELPipeISRManager("MirelPipeISRManager", this, priority + 2,
                                                   std::span(signals).subspan<MIREL_MAX_CLIENTS>(),
                                                   stitcher.arguments.flags);
    if (bNoMcpuMode || !bUseMcpuController) return;
    if (!pMcpuController)
        pMcpuController = new CMIRELPipeMcpuController("McpuController", this, priority + 2);
    pMcpuController->Init(codec == MIREL_CODEC_AVC);
}

void CFlowControllerBase::ProcessConfig(const sCMirelCmdConfig& config) {
    const sCMirelCmdHeader& header = config.header;
    bNoMcpuMode = config.bNoMcpuMode;
    bUseMcpuController = config.bUseMcpuController;
    bOverlapTranscode =
        config.bOverlapTranscode && !(bNoMcpuMode && header.codec == MIREL_CODEC_HEVC);
    bSerialLrme = config.bSerialLrme;
    pipeClockGateReg = config.pipeClockGateReg;
    postInitArg0 = config.postInitArg0;
    postInitArg1 = config.postInitArg1;
    // There is one timer, and a channel that lost it would never ring again: notifications have the
    // first claim, and its holder lets go before the other takes it.
    if (config.doorbellCadenceT2H != 0) chMan->DoorBellCadenceSet(0);
    chManT2H->DoorBellCadenceSet(config.doorbellCadenceT2H);
    if (config.doorbellCadenceT2H == 0) chMan->DoorBellCadenceSet(config.doorbellCadence);

    const sMirelClientRecord* const client = CreateClient(header.clientId, header.codec);
    const bool isQueued = Enqueue(header);
    if (isQueued) PrepareHardware(client->codec);
    Answer(CMIREL_DONE_CONFIG, header.clientId, header.tag,
           isQueued ? MIREL_STATUS_SUCCESS : MIREL_STATUS_NOT_QUEUED);
}

void CFlowControllerBase::ProcessStart(const sCMirelCmdHeader& header) {
    const sMirelClientRecord* const client = CreateClient(header.clientId, header.codec);
    if (client) PrepareHardware(client->codec);
    Answer(CMIREL_DONE_START, header.clientId, header.tag,
           client ? MIREL_STATUS_SUCCESS : MIREL_STATUS_NOT_QUEUED);
}

void CFlowControllerBase::ProcessInit(const sCMirelCmdHeader& header, void* message) {
    const bool isHevc = header.id == CMIREL_CMD_HEVC_INIT;
    const char* const codecName = isHevc ? "Hevc" : "Avc";
    const auto refuse = [&](MirelStatus status) {
        Answer(CMIREL_DONE_INIT, header.clientId, header.tag, status);
    };
    encoderDebug("+ CFlowControllerBase::Process%sInit thread:%d\n", codecName, encoderTaskId());
    sMirelClientRecord* const client = Registered(header);
    if (!client) return refuse(MIREL_STATUS_NOT_REGISTERED);
    if (client->codec != codecOf(header.id)) return refuse(MIREL_STATUS_INVALID_PARAMETERS);

    std::int32_t clientPriority;
    const std::size_t place =
        isHevc ? offsetof(sCMirelCmdHevcInit, priority) : offsetof(sCMirelCmdAvcInit, priority);
    std::memcpy(&clientPriority, static_cast<std::byte*>(message) + place, sizeof(clientPriority));
    queue.SetClientPriority(header.clientId, clientPriority);
    if (!Enqueue(header, message)) return refuse(MIREL_STATUS_NOT_QUEUED);
    client->isChanging = true;
    encoderDebug("- CFlowControllerBase::Process%sInit\n", codecName);
}

void CFlowControllerBase::ProcessStop(const sCMirelCmdHeader& header) {
    sMirelClientRecord* const client = Registered(header);
    if (!client)
        return Answer(CMIREL_DONE_STOP, header.clientId, header.tag, MIREL_STATUS_NOT_REGISTERED);
    client->isChanging = Enqueue(header);
    if (!client->isChanging)
        Answer(CMIREL_DONE_STOP, header.clientId, header.tag, MIREL_STATUS_NOT_QUEUED);
}

// --- frames ---

MirelStatus CFlowControllerBase::CopyEncode(const sCMirelCmdHeader& header, const void* message,
                                            EncodeCommand** copy) {
    const std::uint32_t codec = codecOf(header.id);
    encoderDebug("+ CFlowControllerBase::Process%sEncode thread:%d\n", codec ? "Hevc" : "Avc",
                 encoderTaskId());
    sMirelClientRecord* const client = Registered(header);
    if (!client) return MIREL_STATUS_NOT_REGISTERED;
    if (client->codec != codec || !client->hasSession) return MIREL_STATUS_INVALID_PARAMETERS;
    EncodeCommand* const buffer = client->TakeBuffer();
    if (!buffer) {
        encoderDebug("Error: encCmdBufPool of client_idx%u is empty!\n",
                     static_cast<std::uint32_t>(client - clients));
        return MIREL_STATUS_NOT_QUEUED;
    }

    if (codec == MIREL_CODEC_AVC) {
        copyRange(buffer, message, sizeof(header), sizeof(sCMirelCmdAvcEncode));
    } else {
        // Most of the slice record is room for what the firmware makes.
        copyRange(buffer, message, sizeof(header),
                  offsetof(sCMirelCmdHevcEncode, slice.header_bytes));
        copyRange(buffer, message,
                  offsetof(sCMirelCmdHevcEncode, slice.slice_segment_header_extension_data_byte),
                  offsetof(sCMirelCmdHevcEncode, slice.entry_point_offset_minus1));
        copyRange(buffer, message, offsetof(sCMirelCmdHevcEncode, picture),
                  sizeof(sCMirelCmdHevcEncode));
    }
    buffer->header = header;
    buffer->header.codec = codec;
    *copy = buffer;
    return MIREL_STATUS_SUCCESS;
}

MirelStatus CFlowControllerBase::ProcessEncode(EncodeCommand& command) {
    sMirelClientRecord& client = Client(command.header.clientId);
    MIREL_PICMGMT_PARAMS& picture = command.Picture();
    CMIRELControllerBase::FramePlace place;
    if (picture.sFrameInfo.frameType == FRAME_TYPE_UNDECIDED) {
        encoderDebug("ProcEnc:: (%d, %d); (%d, %d) \n", picture.limitDuration[0],
                     picture.limitBytes[0], picture.limitDuration[1], picture.limitBytes[1]);
        place = client.pController->GetFrameType(picture);
    } else {
        client.pController->TakeTime(picture);
    }
    const CMIRELPriorityQueue::FrameInfo frame = {.temporalId = place.temporalId,
                                                  .virtualTemporalId = place.virtualTemporalId,
                                                  .referenceWord = place.referenceWord,
                                                  .plane = planeOf(command)};
    if (!Enqueue(command.header, &command, &frame)) return MIREL_STATUS_NOT_QUEUED;
    ++client.encodesQueued[frame.plane];
    return MIREL_STATUS_SUCCESS;
}

void CFlowControllerBase::ProcessFlush(const sCMirelCmdFlush& flush) {
    const sCMirelCmdHeader& header = flush.header;
    encoderDebug("CFlowControllerBase::ProcessFlush Flush command mode %d\n", flush.mode);
    if (!Registered(header))
        return Answer(CMIREL_DONE_FLUSH, header.clientId, header.tag, MIREL_STATUS_NOT_REGISTERED);
    FlushQueueForClient(header.clientId);

    sCmdInformation* const last = LastInFlight(header.clientId);
    if (!last) {
        encoderDebug("CFlowControllerBase::ProcessFlush flush return immediately\n");
        return Answer(CMIREL_DONE_FLUSH, header.clientId, header.tag, MIREL_STATUS_SUCCESS);
    }
    // A frame has room for one FLUSH that waits.
    if (last->flushMark)
        return Answer(CMIREL_DONE_FLUSH, header.clientId, header.tag, MIREL_STATUS_NOT_QUEUED);
    last->flushMark = true;
    last->flushTag = header.tag;
    // The next frame may come before this one's end, and must not refer to it.
    Client(header.clientId).pController->StartAnew();
}

void CFlowControllerBase::ProcessComplete(const sCMirelCmdComplete& complete) {
    const std::uint32_t clientId = complete.header.clientId;
    const PendingComplete pending = {complete.frameNumber, complete.header.tag, complete.plane};
    sMirelClientRecord* const client = Registered(complete.header);
    if (!client) return AnswerComplete(clientId, pending, MIREL_STATUS_NOT_REGISTERED);
    if (!queue.Complete(clientId, complete.frameNumber, complete.plane))
        return AnswerComplete(clientId, pending, MIREL_STATUS_INVALID_PARAMETERS);
    if (client->completeWrite - client->completeRead == client->kMaxCompletes) {
        encoderPrint("Enqueue failed: queue is full\n");
        return AnswerComplete(clientId, pending, MIREL_STATUS_NOT_QUEUED);
    }
    client->pendingComplete[client->completeWrite++ % client->kMaxCompletes] = pending;
    AnswerPendingCompletes(clientId);
}
