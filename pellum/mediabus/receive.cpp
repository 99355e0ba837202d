// What the peer sends. A message is copied out of the ring before anybody looks at it, and goes
// back from that copy as its own acknowledgement.

#include "pellum/link/CSharedMemory.h"
#include "pellum/mediabus/Endpoint.h"
#include "pellum/mediabus/check.h"

namespace pellum::mediabus {

union alignas(std::uint64_t) Endpoint::Incoming {
    Incoming() {}
    std::byte bytes[longest_message];
    Header hdr;
    PingCmd ping;
    RemapCmd remap;
    BufMsgCmd bufMsg;
};

void Endpoint::ProcessEndpointCmd() {
    Incoming message;
    for (std::int64_t length; (length = pIpcRingBufferIn_->TakeMessage(message.bytes)) >= 0;) {
        const auto cmdBufLen = static_cast<std::size_t>(length);
        if (cmdBufLen > sizeof(message) || Receive(message, cmdBufLen) != 0) ++bus_.failed;
    }
}

inline int Endpoint::Receive(Incoming& message, std::size_t cmdBufLen) {
    const Header& hdr = message.hdr;
    MEDIABUS_CHECK(ASSERT, "cmdBufLen >= sizeof(sCDMediaBusManagerEndPointCmdHdr)",
                   cmdBufLen >= sizeof(hdr), return -1);
    PELLUM_MESSAGE(DbgLevelGet(),
                   "%s : *** endPoint %d cmd %d ack 0x%x ack_rc 0x%x ticket %u seq %u\n", Name(),
                   id_, hdr.cmd, hdr.ack, hdr.ack_rc, hdr.ticket, hdr.seq);
    if (hdr.ack != 0) return TakeAck(hdr);

    ++bus_.processed;
    int rc;
    switch (hdr.cmd) {
    case CDMEDIABUSMANAGER_ENDPOINT_CMD_PING:
        MEDIABUS_CHECK(ASSERT, "cmdBufLen >= sizeof(sCDMediaBusManagerEndPointPingCmd)",
                       cmdBufLen >= sizeof(PingCmd), return -1);
        rc = EndpointCmdPing(message.ping);
        break;
    case CDMEDIABUSMANAGER_ENDPOINT_CMD_REMAP:
    case CDMEDIABUSMANAGER_ENDPOINT_CMD_UNMAP:
        MEDIABUS_CHECK(ASSERT, "cmdBufLen >= sizeof(sCDMediaBusManagerEndPointRemapCmd)",
                       cmdBufLen >= sizeof(RemapCmd), return -1);
        return hdr.cmd == CDMEDIABUSMANAGER_ENDPOINT_CMD_REMAP ? EndpointCmdRemap(message.remap)
                                                               : EndpointCmdUnmap(message.remap);
    case CDMEDIABUSMANAGER_ENDPOINT_CMD_SEND_BUF_MSG:
        MEDIABUS_CHECK(ASSERT, "cmdBufLen >= sizeof(sCDMediaBusManagerEndPointSendBufMsgCmd)",
                       cmdBufLen >= sizeof(BufMsgCmd), return -1);
        rc = EndpointCmdSendBufMsg(message.bufMsg,
                                   std::span(message.bytes, cmdBufLen).subspan(sizeof(BufMsgCmd)));
        break;
    default:
        PELLUM_ERROR(DbgLevelGet(), "Got an unknown EndPoint command %d\n", hdr.cmd);
        return give_up();
    }
    if (rc != 0) PELLUM_ERROR(DbgLevelGet(), "IPC Endpoint cmd failed %d", hdr.cmd);
    return rc;
}

/// Whatever its result says: only the ticket matters.
inline int Endpoint::TakeAck(const Header& hdr) {
    ++bus_.acked;
    MEDIABUS_CHECK(ASSERT, "ticket < cmdDepth", hdr.ticket < bus_.cmdDepth, return -1);
    const int rc = tickets_.Return(hdr.ticket);
    MEDIABUS_CHECK(ASSERT, "0 == rc", rc == 0, return -1);
    PELLUM_MESSAGE(DbgLevelGet(), "%s : *** ACK: Endpoint command %d with ticket %u seq %u\n",
                   Name(), hdr.cmd, hdr.ticket, hdr.seq);
    return 0;
}

/// Sends the message that starts with this header back.
int Endpoint::Acknowledge(Header& hdr, std::size_t size) {
    if (hdr.ticket == Header::noTicket) return 0;
    hdr.ack = 1;
    const int rc = pIpcRingBufferOut_->WriteMessage({reinterpret_cast<std::byte*>(&hdr), size}, {});
    MEDIABUS_CHECK(ASSERT, "0 == rc", rc == 0, (void)0);
    return rc;
}

int Endpoint::EndpointCmdPing(PingCmd& message) {
    message = {.hdr = message.hdr, .text = "hello DMBus ACK\n"};
    return Acknowledge(message.hdr, sizeof(message));
}

// --- memory: a refusal is acknowledged too, or the peer would lose its ticket -------------------

int Endpoint::EndpointCmdRemap(RemapCmd& message) {
    message.hdr.ack_rc = Map(message);
    const int rc = Acknowledge(message.hdr, sizeof(message));
    return message.hdr.ack_rc == Header::done ? rc : -1;
}

Endpoint::Header::Result Endpoint::Map(const RemapCmd& message) {
    if (shareMem_.nbrOfRemapItem() == shareMem_.maxSharedMemInfo) {
        PELLUM_ERROR(DbgLevelGet(), "ERROR: Remap out of space : handle 0x%x size 0x%lx\n",
                     message.handle, message.size);
        give_up();
        return Header::notMapped;
    }
    std::size_t size; // the host knows it better than the peer
    void* const base = CSharedMemory::Remap(message.handle, &size);
    MEDIABUS_CHECK(ASSERT, "NULL != pItem->pBase", base != nullptr, return Header::notMapped);
    shareMem_.remap.Add(message.handle, base, size);
    PELLUM_MESSAGE(DbgLevelGet(), "Remap :  handle 0x%x : base %p : len 0x%lx\n", message.handle,
                   base, size);
    return Header::done;
}

int Endpoint::EndpointCmdUnmap(RemapCmd& message) {
    Item* const item = shareMem_.remap.Find(message.handle, message.size);
    if (item == nullptr) {
        PELLUM_ERROR(DbgLevelGet(), "ERROR: UnRemap out of space : handle 0x%x size 0x%lx\n",
                     message.handle, message.size);
        give_up();
    } else if (item->bufferRefCount == 0) {
        Unmap(*item);
    } else {
        item->refCount = false;
        CLogger::Print(
            "Master asking to release the remap while it is still being used by local user\n");
    }
    message.hdr.ack_rc = item != nullptr ? Header::done : Header::unknownHandle;
    const int rc = Acknowledge(message.hdr, sizeof(message));
    return item != nullptr ? rc : -1;
}

// --- buffers ---------------------------------------------------------------------------------

/// Hands a buffer of the message to the record's receiver. One that isn't there stays empty.
inline int Endpoint::Resolve(const BufMsgCmd& message, std::size_t i,
                             sCDMediaBusManagerRecvBufMsg& record) {
    if (message.length[i] == 0) return 0; // nobody could send it back
    const std::uint32_t handle = message.handle[i] & (bus_.handleMarking ? ~borrowed : ~0u);
    Item* const foreign = shareMem_.remap.Find(handle);
    Item* const item = foreign != nullptr ? foreign : shareMem_.item.Find(handle);
    if (item == nullptr || !item->Contains(message.offset[i], message.length[i])) {
        PELLUM_ERROR(DbgLevelGet(), "ERROR: couldn't find shared buffer item\n");
        return give_up();
    }
    MEDIABUS_CHECK(ASSERT, "pItem->refCount", item->refCount, return -1);
    if (foreign != nullptr) ++item->bufferRefCount;
    record.bufAddr[i] = item->pBase + message.offset[i];
    record.bufSize[i] = message.length[i];
    record.bufIndex[i] = foreign != nullptr ? borrowed | shareMem_.remap.IndexOf(*item)
                                            : shareMem_.item.IndexOf(*item);
    return 0;
}

inline int Endpoint::EndpointCmdSendBufMsg(const BufMsgCmd& message,
                                           std::span<std::byte> subPacket) {
    const auto subPacketSize = static_cast<unsigned>(subPacket.size());
    PELLUM_MESSAGE(DbgLevelGet(), "Buf MSG: sapId 0x%x bufNbr %d subPacketSize %d\n", message.sapId,
                   message.bufNbr, subPacketSize);
    alignas(std::uint64_t) BufMsgCmd answer = {.hdr = message.hdr};
    answer.hdr.len = sizeof(answer);
    // Somebody may be waiting for the message, though its sender doesn't hear that it has come.
    const int rc = Acknowledge(answer.hdr, sizeof(answer));

    MEDIABUS_CHECK(ASSERT, "bufNbr <= maxNexoIpcBufMsg", message.bufNbr <= maxNexoIpcBufMsg,
                   return -1);
    const AccessPoint* const point = FindSAP(message.sapId);
    if (point == nullptr || point->callback == nullptr) {
        PELLUM_ERROR(DbgLevelGet(), "ERROR: couldn't find SAP callback registered\n");
        return give_up();
    }
    alignas(std::uint64_t) sCDMediaBusManagerRecvBufMsg record = {};
    record.endpoint = id_;
    record.sapId = message.sapId;
    record.bufNbr = message.bufNbr;
    for (std::size_t i = 0; i < message.bufNbr; ++i)
        Resolve(message, i, record);
    PELLUM_MESSAGE(DbgLevelGet(), "[ipc] pCb %llu", TimeCode());
    point->callback(&record, sizeof(record), subPacket.empty() ? nullptr : subPacket.data(),
                    subPacketSize, point->context);
    return rc;
}

} // namespace pellum::mediabus
