#pragma once
// What two media-bus managers send each other, and what they hand to an access point.

#include <cstddef>
#include <cstdint>

// The records are packed to four bytes. Pointers to these types take ordinary arrays as well.
using MediaBusSize [[gnu::aligned(4)]] = std::uint64_t;
using MediaBusAddress [[gnu::aligned(4)]] = void*;

inline constexpr std::size_t maxNexoIpcBufMsg = 8; ///< buffers in a message

enum eCDMediaBusManagerEndPointCmd : std::uint32_t {
    CDMEDIABUSMANAGER_ENDPOINT_CMD_PING = 0,
    CDMEDIABUSMANAGER_ENDPOINT_CMD_REMAP = 1, ///< the sender lends a block
    CDMEDIABUSMANAGER_ENDPOINT_CMD_UNMAP = 2, ///< and takes it back
    CDMEDIABUSMANAGER_ENDPOINT_CMD_SEND_BUF_MSG = 3,
};

/// An acknowledgement is its command's header with `ack` set.
struct sCDMediaBusManagerEndPointCmdHdr {
    static constexpr std::uint32_t ownSignature = 0x5a5af0f0;
    static constexpr std::uint16_t noTicket = 0xfffe; ///< nobody waits for an acknowledgement
    enum Result : std::uint16_t { done = 0, notMapped = 1, unknownHandle = 3 };

    std::uint32_t reserved0 = 0;
    std::uint32_t cmd = 0;
    std::uint32_t len = 0; ///< of the whole message; receivers go by what the ring says
    std::uint32_t seq = 0;
    std::uint32_t reserved1[2] = {};
    std::uint16_t ack_rc = done;
    std::uint16_t ack = 0;
    std::uint32_t reserved2 = 0;
    std::uint32_t signature = ownSignature;
    std::uint16_t ticket = 0;
    std::uint16_t reserved3[3] = {};
};
static_assert(sizeof(sCDMediaBusManagerEndPointCmdHdr) == 44);
static_assert(offsetof(sCDMediaBusManagerEndPointCmdHdr, ack_rc) == 24);
static_assert(offsetof(sCDMediaBusManagerEndPointCmdHdr, signature) == 32);
static_assert(offsetof(sCDMediaBusManagerEndPointCmdHdr, ticket) == 36);

struct sCDMediaBusManagerEndPointPingCmd {
    sCDMediaBusManagerEndPointCmdHdr hdr;
    char text[32];
};
static_assert(sizeof(sCDMediaBusManagerEndPointPingCmd) == 76);

/// REMAP and UNMAP.
struct sCDMediaBusManagerEndPointRemapCmd {
    sCDMediaBusManagerEndPointCmdHdr hdr;
    std::uint32_t handle; ///< the host's name for the block
    MediaBusSize size;
};
static_assert(sizeof(sCDMediaBusManagerEndPointRemapCmd) == 56);
static_assert(offsetof(sCDMediaBusManagerEndPointRemapCmd, size) == 48);

/// A sub-packet for the access point may follow.
struct sCDMediaBusManagerEndPointSendBufMsgCmd {
    sCDMediaBusManagerEndPointCmdHdr hdr;
    std::uint32_t sapId = 0;
    std::uint32_t bufNbr = 0;
    std::uint32_t handle[maxNexoIpcBufMsg] = {};
    MediaBusSize offset[maxNexoIpcBufMsg] = {}; ///< in the block
    MediaBusSize length[maxNexoIpcBufMsg] = {};
};
static_assert(sizeof(sCDMediaBusManagerEndPointSendBufMsgCmd) == 212);
static_assert(offsetof(sCDMediaBusManagerEndPointSendBufMsgCmd, handle) == 52);
static_assert(offsetof(sCDMediaBusManagerEndPointSendBufMsgCmd, offset) == 84);
static_assert(offsetof(sCDMediaBusManagerEndPointSendBufMsgCmd, length) == 148);

/// What an access point gets. Its arrays go back into SendBufMsg() as they are.
struct sCDMediaBusManagerRecvBufMsg {
    std::uint32_t reserved[4];
    std::uint32_t endpoint;
    std::uint32_t sapId;
    std::uint32_t bufNbr;
    MediaBusAddress bufAddr[maxNexoIpcBufMsg];
    MediaBusSize bufSize[maxNexoIpcBufMsg];
    std::uint32_t bufIndex[maxNexoIpcBufMsg];
};
static_assert(sizeof(sCDMediaBusManagerRecvBufMsg) == 188);
static_assert(offsetof(sCDMediaBusManagerRecvBufMsg, bufAddr) == 0x1c);
static_assert(offsetof(sCDMediaBusManagerRecvBufMsg, bufSize) == 0x5c);
static_assert(offsetof(sCDMediaBusManagerRecvBufMsg, bufIndex) == 0x9c);

namespace pellum::mediabus {

inline constexpr std::size_t longest_message = 1024;
inline constexpr std::size_t longest_sub_packet =
    longest_message - sizeof(sCDMediaBusManagerEndPointSendBufMsgCmd);
static_assert(longest_sub_packet == 812);

/// In a handle on the ring and in a buffer's index: the block is not the speaker's own.
inline constexpr std::uint32_t borrowed = 0xff000000;

} // namespace pellum::mediabus
