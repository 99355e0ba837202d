#include "encoder/control/CMIRELPriorityQueue.h"

#include "encoder/print.h"

#include <algorithm>
#include <utility>

namespace {

/// Both numbers count on beyond 2^32.
bool isAfter(std::uint32_t a, std::uint32_t b) { return static_cast<std::int32_t>(a - b) > 0; }

bool isOfSecondPass(void* record) {
    return static_cast<EncodeCommand*>(record)->Picture().passSelector == PASS_SECOND;
}

} // namespace

CMIRELPriorityQueue::CMIRELPriorityQueue() { encoderDebug("Create CMIRELPriorityQueue\n"); }

// --- clients ---

bool CMIRELPriorityQueue::AddClient(std::uint32_t clientId, std::uint32_t* index,
                                    std::uint32_t codec) {
    Client* const client = std::ranges::find(clients, false, &Client::bRegistered);
    if (client == std::end(clients)) {
        encoderPrint("No more space for new client:%d\n", clientId);
        return false;
    }
    *client = {.bRegistered = true, .clientId = clientId, .codec = codec};
    *index = static_cast<std::uint32_t>(client - clients);
    ++numClients;
    encoderDebug("CMIRELPriorityQueue::AddClient client_id:%d, total clients:%d\n", clientId,
                 numClients);
    return true;
}

bool CMIRELPriorityQueue::RemoveClient(std::uint32_t clientId) {
    Client* const client = Find(clientId);
    if (!client) {
        encoderPrint("Requested client not found:%d\n", clientId);
        return false;
    }
    client->bRegistered = false;
    --numClients;
    encoderDebug("CMIRELPriorityQueue::RemoveClient client_id:%d, total clients:%d\n", clientId,
                 numClients);
    return true;
}

std::uint32_t CMIRELPriorityQueue::GetClientIndexFromID(std::uint32_t clientId) const {
    for (std::uint32_t index = 0; index < MIREL_MAX_CLIENTS; ++index)
        if (clients[index].bRegistered && clients[index].clientId == clientId) return index;
    encoderDebug("Client not found: %d\n", clientId);
    return kNoClient;
}

CMIRELPriorityQueue::Client* CMIRELPriorityQueue::Find(std::uint32_t clientId) {
    const std::uint32_t index = GetClientIndexFromID(clientId);
    return index == kNoClient ? nullptr : &clients[index];
}

bool CMIRELPriorityQueue::SetClientPriority(std::uint32_t clientId, std::int32_t priority) {
    Client* const client = Find(clientId);
    if (client) client->priority = priority;
    return client;
}

bool CMIRELPriorityQueue::SetClientUseFirmwareRC(std::uint32_t clientId, bool reorder) {
    Client* const client = Find(clientId);
    if (!client) return false;
    for (CommandQueue& queue : client->queues)
        queue.bReorder = reorder;
    return true;
}

void CMIRELPriorityQueue::GetNumClientsPerCodec(std::uint32_t* avc, std::uint32_t* hevc) const {
    *avc = *hevc = 0;
    for (const Client& client : clients) {
        *avc += client.bRegistered && client.codec == MIREL_CODEC_AVC;
        *hevc += client.bRegistered && client.codec == MIREL_CODEC_HEVC;
    }
}

// --- in ---

bool CMIRELPriorityQueue::Enqueue(std::uint32_t clientId, std::uint32_t arrival,
                                  std::uint32_t cmdId, std::uint32_t tag, void* record,
                                  const FrameInfo* frameInfo) {
    Client* const client = Find(clientId);
    if (!client) {
        encoderPrint("Client not found:%d\n", clientId);
        return false;
    }
    CommandQueue& queue = client->queues[frameInfo && isOfSecondPass(record)];
    if (queue.head - queue.tail == CommandQueue::kEntries) {
        encoderPrint("Enqueue failed: queue is full\n");
        return false;
    }
    // No frame passes another command, so B frames before one would wait for ever.
    if (!frameInfo)
        for (CommandQueue& plane : client->queues)
            plane.CompleteWaiting();

    const std::uint32_t index = queue.head++;
    Command& entry = queue.At(index);
    entry = {arrival, cmdId, tag, record, true, {}};
    if (frameInfo) {
        const auto& frame = static_cast<EncodeCommand*>(record)->Picture().sFrameInfo;
        entry.frame = *frameInfo;
        entry.frame.frameNumber = frame.frameNumber;
        entry.frame.frameType = frame.frameType;
        if (queue.bReorder) {
            entry.bReady = !entry.IsBFrame();
            queue.ReorderFrames(index);
        }
    }
    encoderDebug("CMIRELPriorityQueue::Enqueue client_id:%d, cmdID:%d\n", clientId, cmdId);
    return true;
}

bool CMIRELPriorityQueue::Command::IsBFrame() const {
    return IsEncodeCommand(id) &&
           (frame.frameType == FRAME_TYPE_B || frame.frameType == FRAME_TYPE_B_NON_REFERENCE);
}

/// Moves the frame at `index` before the open B frames that may refer to it.
void CMIRELPriorityQueue::CommandQueue::ReorderFrames(std::uint32_t index) {
    const Command frame = At(index);
    const std::uint32_t anchor = lastNonBFrame;
    if (!frame.IsBFrame()) {
        prevNonBFrame = anchor;
        lastNonBFrame = frame.frame.frameNumber;
    }

    const auto passes = [&](const Command& other) {
        return other.IsBFrame() && isAfter(other.frame.frameNumber, anchor) &&
               (!frame.IsBFrame() || other.frame.virtualTemporalId > frame.frame.virtualTemporalId);
    };
    for (; index != tail && passes(At(index - 1)); --index)
        At(index) = At(index - 1);
    At(index) = frame;

    if (frame.IsBFrame()) return;
    for (; index != head; ++index)
        if (At(index).IsBFrame() && !isAfter(At(index).frame.frameNumber, lastNonBFrame))
            At(index).bReady = true;
}

void CMIRELPriorityQueue::CommandQueue::Convert(std::uint32_t index) {
    Command& entry = At(index);
    entry.frame.frameType = FRAME_TYPE_P;
    entry.frame.bConverted = true;
    entry.frame.temporalId = entry.frame.virtualTemporalId = 0;
    entry.frame.referenceWord = 1;
    entry.bReady = true;
    static_cast<EncodeCommand*>(entry.record)->Picture().sFrameInfo.frameType = FRAME_TYPE_P;
    ReorderFrames(index);
}

void CMIRELPriorityQueue::CommandQueue::Complete(std::uint32_t frameNumber, bool alsoReady) {
    if (!bReorder) return;
    for (std::uint32_t index = head; index-- != tail;) {
        if (!IsEncodeCommand(At(index).id) || At(index).frame.frameNumber != frameNumber) continue;
        // One that no longer waits for a frame behind it goes on as it is.
        if (At(index).IsBFrame() && (!At(index).bReady || alsoReady)) Convert(index);
        return;
    }
}

/// The latest frame that waits becomes a P frame, which as a rule releases all others.
void CMIRELPriorityQueue::CommandQueue::CompleteWaiting() {
    for (;;) {
        std::uint32_t latest = head;
        for (std::uint32_t index = tail; index != head; ++index)
            if (!At(index).bReady && (latest == head || isAfter(At(index).frame.frameNumber,
                                                                At(latest).frame.frameNumber)))
                latest = index;
        if (latest == head) return;
        Convert(latest);
    }
}

bool CMIRELPriorityQueue::Complete(std::uint32_t clientId, std::uint32_t frameNumber,
                                   std::uint32_t plane) {
    Client* const client = Find(clientId);
    if (!client || plane >= MIREL_PLANES) return false;
    // H.264 has both passes in plane 0.
    for (std::uint32_t pass = 0; pass < MIREL_PLANES; ++pass)
        if (plane == (client->codec == MIREL_CODEC_HEVC ? pass : 0))
            client->queues[pass].Complete(frameNumber, false);
    return true;
}

void CMIRELPriorityQueue::CommandQueue::RestoreLastNonBFrameNumber(std::uint32_t frameNumber) {
    if (IsEmpty()) return;
    if (lastNonBFrame <= frameNumber) {
        lastNonBFrame = prevNonBFrame;
        return;
    }
    for (std::uint32_t index = tail; index != head; ++index)
        if (At(index).IsBFrame()) frameNumber = std::min(frameNumber, At(index).frame.frameNumber);
    lastNonBFrame = frameNumber - 1;
}

void CMIRELPriorityQueue::CommandQueue::ReplaceDropped(std::uint32_t frameNumber) {
    const std::uint32_t newest = lastNonBFrame;
    RestoreLastNonBFrameNumber(frameNumber);
    Complete(frameNumber - 1, true);
    // B frames behind a later P frame keep their place: a decoder waits for no more than a group.
    if (isAfter(newest, frameNumber)) lastNonBFrame = newest;
}

void CMIRELPriorityQueue::ReplaceDropped(std::uint32_t clientId, std::uint32_t frameNumber,
                                         std::uint32_t plane) {
    if (Client* const client = Find(clientId)) client->queues[plane].ReplaceDropped(frameNumber);
}

// --- out ---

CMIRELPriorityQueue::Choice CMIRELPriorityQueue::GetCommandQueueToDequeue() {
    Choice choice;
    for (Client& client : clients) {
        if (!client.bRegistered) continue;
        for (CommandQueue& queue : client.queues) {
            if (queue.IsEmpty() || !queue.At(queue.tail).bReady) continue;
            if (!choice.client || client.priority > choice.client->priority ||
                (client.priority == choice.client->priority &&
                 isAfter(choice.queue->At(choice.queue->tail).arrival,
                         queue.At(queue.tail).arrival)))
                choice = {&client, &queue};
        }
    }
    return choice;
}

sCmdInformation CMIRELPriorityQueue::Describe(const Choice& choice) {
    const Command& entry = choice.queue->At(choice.queue->tail);
    return {.codec = choice.client->codec,
            .clientId = choice.client->clientId,
            .id = entry.id,
            .tag = entry.tag,
            .pCmd = entry.record,
            .temporalId = static_cast<std::uint16_t>(entry.frame.temporalId),
            .virtualTemporalId = static_cast<std::uint16_t>(entry.frame.virtualTemporalId),
            .plane = entry.frame.plane,
            .referenceWord = entry.frame.referenceWord,
            .bConverted = entry.frame.bConverted};
}

bool CMIRELPriorityQueue::Peek(sCmdInformation* info) {
    const Choice choice = GetCommandQueueToDequeue();
    if (choice.client) *info = Describe(choice);
    return choice.client;
}

bool CMIRELPriorityQueue::Dequeue(sCmdInformation* info) {
    const Choice choice = GetCommandQueueToDequeue();
    if (!choice.client) {
        encoderPrint("No command queue available to dequeue\n");
        return false;
    }
    *info = Describe(choice);
    ++choice.queue->tail;
    encoderDebug("CMIRELPriorityQueue::Dequeue client_id:%d, cmdID:%d\n", info->clientId, info->id);
    return true;
}

bool CMIRELPriorityQueue::Flush(std::uint32_t clientId, sCmdInformation* info) {
    Client* const client = Find(clientId);
    if (!client) {
        encoderPrint("Client not found:%d\n", clientId);
        return false;
    }
    for (CommandQueue& queue : client->queues) {
        std::uint32_t index = queue.tail;
        while (index != queue.head && !IsEncodeCommand(queue.At(index).id))
            ++index;
        if (index == queue.head) continue;
        for (; index != queue.tail; --index)
            std::swap(queue.At(index), queue.At(index - 1));
        *info = Describe({client, &queue});
        ++queue.tail;
        encoderDebug("CMIRELPriorityQueue::Flush client_id:%d, cmdID:%d\n", clientId, info->id);
        return true;
    }
    return false;
}
