#pragma once

#include "encoder/records/h264_parameter_sets.h"
#include "encoder/records/h264_slice.h"
#include "encoder/records/hevc_parameter_sets.h"
#include "encoder/records/hevc_reference_sets.h"
#include "encoder/records/hevc_slice.h"
#include "encoder/records/picture_management.h"
#include "encoder/records/video_params.h"

#include <cstddef>
#include <cstdint>

// What the host sends on "IO". The firmware hands a command back at once, and answers it later with
// a notification that bears its tag. A command is as long as its record here, or longer.

enum MirelCommandId : std::uint16_t {
    CMIREL_CMD_CONFIG = 1,
    CMIREL_CMD_START = 2,
    CMIREL_CMD_RESERVED = 3, ///< never handed back
    CMIREL_CMD_AVC_INIT = 4,
    CMIREL_CMD_HEVC_INIT = 5,
    CMIREL_CMD_AVC_ENCODE = 6,
    CMIREL_CMD_HEVC_ENCODE = 7,
    CMIREL_CMD_FLUSH = 8,
    CMIREL_CMD_STOP = 9,
    CMIREL_CMD_COMPLETE = 10,
    CMIREL_CMD_POWER_DOWN = 11, ///< never handed back
};

enum MIREL_VIDEO_CODEC_TYPE : std::uint32_t {
    MIREL_CODEC_AVC = 0,
    MIREL_CODEC_HEVC = 1,
};

constexpr std::uint32_t MIREL_MAX_COMMANDS = 16; // sent and not yet handed back
constexpr std::uint32_t MIREL_MAX_CLIENTS = 12;
constexpr std::uint32_t MIREL_MAX_ENCODES_PER_CLIENT = 5; // sent and not yet answered
constexpr std::uint32_t MIREL_PLANES = 2;                 // queues of a client

/// START, STOP and POWER_DOWN are no more than this.
struct sCMirelCmdHeader {
    std::uint32_t reserved0;
    std::uint16_t id;     ///< MirelCommandId; in notifications MirelCompletion
    std::uint16_t status; ///< cleared on receipt
    std::uint32_t clientId;
    std::uint32_t codec; ///< MIREL_VIDEO_CODEC_TYPE; read by CONFIG and START
    std::uint32_t tag;
    std::uint32_t reserved20;
};
static_assert(sizeof(sCMirelCmdHeader) == 24);

/// Registers the client. The settings are those of all clients.
struct sCMirelCmdConfig {
    sCMirelCmdHeader header;
    std::uint8_t bNoMcpuMode;
    std::uint8_t bUseMcpuController;
    std::uint8_t bOverlapTranscode;
    std::uint8_t bSerialLrme;
    std::uint32_t pipeClockGateReg;
    std::uint32_t doorbellCadence; ///< microseconds, 0: none
    std::uint32_t doorbellCadenceT2H;
    std::uint8_t postInitArg0; ///< attributes of full-resolution DMA
    std::uint8_t postInitArg1; ///< and of low-resolution DMA
};
static_assert(offsetof(sCMirelCmdConfig, postInitArg0) == 40);

/// The host leaves an INIT unchanged until it is answered.
struct sCMirelCmdAvcInit {
    sCMirelCmdHeader header;
    MIREL_VIDEO_PARAMS video;
    H264_SEQUENCE_HEADER_PARAMS sps;
    H264_PICTURE_HEADER_PARAMS pps;
    std::int32_t priority; ///< larger is served first
};
static_assert(offsetof(sCMirelCmdAvcInit, priority) == 14940);

struct sCMirelCmdHevcInit {
    sCMirelCmdHeader header;
    MIREL_VIDEO_PARAMS video;
    HEVC_VIDEO_HEADER_PARAMS vps;
    HEVC_SEQUENCE_HEADER_PARAMS sps;
    HEVC_PICTURE_HEADER_PARAMS pps;
    HEVC_RPS_PARAMS rps;
    std::int32_t priority;
};
static_assert(offsetof(sCMirelCmdHevcInit, priority) == 128152);

/// How a frame is cut into runs, between which other work may get the hardware.
struct MIREL_CONTEXT_PARAMS {
    std::uint32_t context_height_in_mb; ///< 0: the whole picture
    std::uint8_t force_context_stop;
    std::uint32_t contextWord;
};

/// An ENCODE is copied before it is handed back.
struct sCMirelCmdAvcEncode {
    sCMirelCmdHeader header;
    H264_SLICE_HEADER_PARAMS slice;
    MIREL_PICMGMT_PARAMS picture;
    MIREL_CONTEXT_PARAMS context;
};
static_assert(offsetof(sCMirelCmdAvcEncode, picture) == 2752);
static_assert(sizeof(sCMirelCmdAvcEncode) == 5704);

struct sCMirelCmdHevcEncode {
    sCMirelCmdHeader header;
    HEVC_SLICE_HEADER_PARAMS slice; ///< the host's up to temporal_id; the rest is the firmware's
    MIREL_PICMGMT_PARAMS picture;
    MIREL_CONTEXT_PARAMS context;
    HEVC_SLICE_RPS rps;
};
static_assert(offsetof(sCMirelCmdHevcEncode, picture) == 20864);
static_assert(offsetof(sCMirelCmdHevcEncode, rps) == 0x5D04);
static_assert(sizeof(sCMirelCmdHevcEncode) == 24632);

/// Frames that haven't reached the hardware are answered as dropped.
struct sCMirelCmdFlush {
    sCMirelCmdHeader header;
    std::uint8_t mode; ///< only logged
};

/// Answered when all frames of the plane are. A B frame of this number that still waits for a later
/// frame becomes a P frame.
struct sCMirelCmdComplete {
    sCMirelCmdHeader header;
    std::uint32_t frameNumber;
    std::uint32_t plane;
};

union uCMirelCmd {
    sCMirelCmdHeader header;
    sCMirelCmdConfig config;
    sCMirelCmdAvcInit avcInit;
    sCMirelCmdHevcInit hevcInit;
    sCMirelCmdAvcEncode avcEncode;
    sCMirelCmdHevcEncode hevcEncode;
    sCMirelCmdFlush flush;
    sCMirelCmdComplete complete;
    std::uint8_t bytes[131072];
};
static_assert(sizeof(uCMirelCmd) == 131072);
