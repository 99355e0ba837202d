#pragma once
// One link with the other processor: a ring each way, tickets for the commands that wait for their
// acknowledgement, the memory that both have, and who receives what. All of it belongs to the
// manager's task. Endpoint.cpp has what local users ask for, receive.cpp what the peer does.
//
// Operations answer 0, or -1 when nothing has changed.

#include "pellum/containers/CIndexPool.h"
#include "pellum/mediabus/CIOPRingBuffer.h"
#include "pellum/mediabus/blocks.h"
#include "pellum/mediabus/messages.h"

enum eCDMediaBusManagerEndPointCBState : std::uint32_t {
    ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE = 0,
    ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_RUNNING = 1,
    /// Without rings, but users still hold buffers in the peer's memory.
    ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_CLOSING = 2,
    ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_MAX = 3,
};

/// On the manager's task, so it can't use the manager. Message and sub-packet (null: none) are gone
/// when it returns; buffers in the peer's memory stay until they are sent back.
using MediaBusSapCallback = int (*)(sCDMediaBusManagerRecvBufMsg* msg, unsigned msgSize,
                                    void* subPacket, unsigned subPacketSize, void* context);

namespace pellum::mediabus {

/// What the endpoints of a manager have in common.
struct Bus {
    CObject& manager;
    const std::size_t cmdDepth;
    const bool initRings;
    const bool handleMarking;
    const CIOPRingBuffer::TimeStamp timeCode; ///< may be null
    std::uint32_t seq = 0;                    ///< of the last command sent
    std::uint64_t acked = 0, processed = 0, failed = 0;
};

/// Where the host has put an endpoint.
struct Binding {
    std::uintptr_t readRingBufferAddr;
    std::uint32_t readRingBufferLen;
    std::uintptr_t writeRingBufferAddr;
    std::uint32_t writeRingBufferLen;
    std::uintptr_t mappedWriteNotifierRegisterAddr;
    std::uint32_t writeNotifierValue;
    std::uint32_t readIrq;
    std::uintptr_t readAckRegisterAddr;
    std::uint32_t readAckValue;
};

struct Block {
    std::size_t size;
    std::uint32_t index;
    std::uint32_t handle;
    void* address;
};

struct AccessPoint {
    std::uint32_t sapId = 0;
    bool inUse = false;
    MediaBusSapCallback callback = nullptr;
    void* context = nullptr;
};

/// A buffer message in the memory of its sender, who waits.
struct Parcel {
    std::uint32_t sapId;
    std::uint32_t bufNbr;
    CIOPRingBuffer::Bytes subPacket;
    const MediaBusAddress* pBufAddr;
    const MediaBusSize* pBufSize;
    const std::uint32_t* pBufIndex;
};

class Endpoint {
  public:
    Endpoint(Bus& bus, std::uint32_t id, SEMA newMessage);
    ~Endpoint();

    int CmdIpcEndpointSet(const Binding& binding);
    int CmdIpcEndpointUnset();
    int CmdIpcSharedMemoryMalloc(Block& block); ///< of its size; fills in the rest
    int CmdIpcSharedMemoryFree(const Block& block);
    int CmdSendBufMsg(const Parcel& parcel);
    int CmdRegSAP(const AccessPoint& point);
    int CmdUnRegSAP(std::uint32_t sapId);
    int Ping();
    bool HasTicket() const; ///< for one more command
    /// Everything that waits in the ring.
    void ProcessEndpointCmd();

    eCDMediaBusManagerEndPointCBState State() const { return curState_; }
    bool Running() const { return curState_ == ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_RUNNING; }
    SEMA NewMessage() const { return newMessage_; }
    void Info(PellumPrinter printer) const;

  private:
    using Header = sCDMediaBusManagerEndPointCmdHdr;
    using PingCmd = sCDMediaBusManagerEndPointPingCmd;
    using RemapCmd = sCDMediaBusManagerEndPointRemapCmd;
    using BufMsgCmd = sCDMediaBusManagerEndPointSendBufMsgCmd;
    using Item = sCDMediaBusManagerShareMemInfo::Item;
    union Incoming;
    static constexpr std::size_t accessPoints = 16;

    int DbgLevelGet() const { return bus_.manager.DbgLevelGet(); }
    const char* Name() const { return bus_.manager.NameGet(); }
    unsigned long long TimeCode() const { return bus_.timeCode != nullptr ? bus_.timeCode() : 0; }

    bool HasRings() const;
    int Post(Header& hdr, std::size_t size, CIOPRingBuffer::Bytes tail = {});
    int PostBlock(eCDMediaBusManagerEndPointCmd cmd, const Item& item);
    void Free(Item& item);
    void Unmap(Item& item);
    void LetGo();
    Item* Describe(const Parcel& parcel, std::size_t i, BufMsgCmd& message);
    AccessPoint* FindSAP(std::uint32_t sapId);

    int Receive(Incoming& message, std::size_t cmdBufLen);
    int TakeAck(const Header& hdr);
    int Acknowledge(Header& hdr, std::size_t size);
    int EndpointCmdPing(PingCmd& message);
    int EndpointCmdRemap(RemapCmd& message);
    Header::Result Map(const RemapCmd& message);
    int EndpointCmdUnmap(RemapCmd& message);
    int EndpointCmdSendBufMsg(const BufMsgCmd& message, std::span<std::byte> subPacket);
    int Resolve(const BufMsgCmd& message, std::size_t i, sCDMediaBusManagerRecvBufMsg& record);

    Bus& bus_;
    const std::uint32_t id_;
    const SEMA newMessage_;
    eCDMediaBusManagerEndPointCBState curState_ = ECDMEDIABUSMANGER_ENDPOINT_CB_STATE_IDLE;
    CIOPRingBuffer* pIpcRingBufferIn_ = nullptr; ///< both are there while it runs
    CIOPRingBuffer* pIpcRingBufferOut_ = nullptr;
    CIndexPool tickets_;
    AccessPoint sap_[accessPoints]; ///< they outlive a binding
    sCDMediaBusManagerShareMemInfo shareMem_;
};

} // namespace pellum::mediabus
