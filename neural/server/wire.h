#pragma once
// What the camera's client and the program server say to each other on the media bus, and the
// networks that they speak of. A request is a buffer message; its answer is the same message with
// another command. Buffer 0 is always the network's program block.

#include "neural/nexoEngine/program/wire.h"
#include "pellum/mediabus/messages.h"

enum eNexoNet : std::uint32_t {
    NEXO_NET_Z415_FD2D = 0,
    NEXO_NET_Z415_AD = 2,
    NEXO_NET_Z415_LO = 3,
    NEXO_NET_AICAM_SSD = 4,
    NEXO_NET_KESTO_TRK_EXEMPLAR = 5,
    NEXO_NET_KESTO_TRK_XCORR = 6,
    NEXO_NET_KESTO_ATTR = 7,
    NEXO_NET_Z415_OD = 8,
    NEXO_NET_TOT = 15,
};

enum eCQelBufferDescriptorType : std::uint32_t {
    eCQelBufferDescriptorType_InputBuffer = neural::input_buffer,
    eCQelBufferDescriptorType_OutputBuffer = neural::output_buffer,
    eCQelBufferDescriptorType_IntermediateBuffer = neural::scratch_buffer,
    eCQelBufferDescriptorType_Max = 5,
};

inline constexpr std::uint32_t maxProgramServerSupported = 16;
inline constexpr std::uint32_t maxNexoIpcProgCallBufNbr = 64;
inline constexpr std::size_t maxCmdBufSize = 256; ///< of a message with its sub-packet

namespace neural::link {

inline constexpr unsigned endpoint = 0, sap = 0;

enum Command : std::uint16_t {
    describe,
    load,
    unload,
    call,
    answered, ///< added to a request's command
    described = answered,
    loaded,
    unloaded,
    called,
};

/// A built-in network. A call brings the scratch buffer, then its procedure's own.
struct Slot {
    const char* name = nullptr; ///< null: the slot is empty
    std::uint32_t version = 0;
    std::uint32_t buffers = 2;        ///< of a procedure: its inputs, then its output
    std::uint32_t last_procedure = 0; ///< that can be called; procedure p is for p + 1 objects

    /// Which of the program's generic buffers is a call's n-th.
    constexpr std::uint32_t generic_buffer(std::uint32_t procedure, std::uint32_t n) const {
        return n == 0 ? 0 : procedure * buffers + n;
    }
};

inline constexpr Slot slots[maxProgramServerSupported] = {
    {"z415_fd", 0x030D0000},
    {},
    {"z415_ad", 0x030D0000},
    {"z415_lo", 0x010A0000},
    {"kesto_ssd", 0x01070002},
    {"kesto_trk_ex", 0x01020000, 2, 4},
    {"kesto_trk_xcorr", 0x01020000, 3, 4},
    {"kesto_attr", 0x01010703, 2, 9},
    {"z415_od", 0x01020000},
};

} // namespace neural::link

// --- the program block ---------------------------------------------------------------------------

/// With the buffers of the last procedure, which are the largest.
struct sNexoProgramDescription {
    std::uint32_t numIoBuffers;
    std::uint32_t reserved0;
    sCQelBufferDescriptor iobufs[maxNexoIpcProgCallBufNbr];
    std::uint32_t version;
    std::byte reserved1[132];
};
static_assert(sizeof(sNexoProgramDescription) == 2704);
static_assert(offsetof(sNexoProgramDescription, version) == 0xA08);

struct sNexoProgramContext {
    std::int32_t programId, processId; ///< -1 when it isn't loaded
    std::byte reserved[128];
};

struct sNexoProgramBlock {
    sNexoProgramDescription description;
    sNexoProgramContext context;
};
static_assert(sizeof(sNexoProgramBlock) == 2840);

// --- sub-packets ---------------------------------------------------------------------------------

struct sNexoIpcSubPacketHdr {
    std::uint16_t reserved = 0;
    std::uint16_t cmd = 0;
    std::uint32_t userId = 0;
    std::uint32_t size = 0; ///< of the whole sub-packet
};

struct sNexoIpcProgDescSubPacket {
    sNexoIpcSubPacketHdr hdr = {};
    std::byte reserved0[28] = {};
    std::uint32_t builtinProgramId = 0;
    std::uint32_t reserved1 = 0;
};
static_assert(sizeof(sNexoIpcProgDescSubPacket) == 48);

/// It starts as the other does.
struct sNexoIpcProgCallSubPacket {
    sNexoIpcSubPacketHdr hdr = {};
    std::byte reserved0[28] = {};
    std::uint32_t builtinProgramId = 0;
    std::uint16_t frameNbr = 0, frmCtxId = 0; ///< the frame word, which is the caller's
    std::byte reserved1[8] = {};
    std::uint32_t procedureId = 0;
    std::uint32_t reserved2 = 0;
};
static_assert(sizeof(sNexoIpcProgCallSubPacket) == 64);
static_assert(offsetof(sNexoIpcProgCallSubPacket, frameNbr) == 44);
static_assert(offsetof(sNexoIpcProgCallSubPacket, procedureId) == 56);

struct sNexoIpcProgramCallParam {
    std::uint32_t bufNbr = 0;
    std::uint32_t reserved = 0;
    void* bufAddr[maxNexoIpcBufMsg] = {};
    std::uint64_t bufSize[maxNexoIpcBufMsg] = {};
    std::uint32_t bufIndex[maxNexoIpcBufMsg] = {};
    sNexoIpcProgCallSubPacket progCallPacket = {};
};
static_assert(sizeof(sNexoIpcProgramCallParam) == 232);
static_assert(offsetof(sNexoIpcProgramCallParam, progCallPacket) == 168);

namespace neural::link {

inline constexpr std::size_t longest_sub_packet =
    maxCmdBufSize - sizeof(sCDMediaBusManagerRecvBufMsg);

/// Without the buffers' indexes.
inline sNexoIpcProgramCallParam call_in(const sCDMediaBusManagerRecvBufMsg& message,
                                        const sNexoIpcProgCallSubPacket& packet) {
    sNexoIpcProgramCallParam it{.bufNbr = message.bufNbr, .progCallPacket = packet};
    for (std::size_t i = 0; i < maxNexoIpcBufMsg; ++i) {
        it.bufAddr[i] = message.bufAddr[i];
        it.bufSize[i] = message.bufSize[i];
    }
    return it;
}

} // namespace neural::link
