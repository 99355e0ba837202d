#pragma once

#include "encoder/records/commands.h"
#include "encoder/records/status.h"

#include <cstdint>
#include <span>

// What the flow controller and the codecs' controllers hand each other.

/// The firmware's copy of an ENCODE. The codec in its header is the one that its id names.
union EncodeCommand {
    sCMirelCmdHeader header;
    sCMirelCmdAvcEncode avc;
    sCMirelCmdHevcEncode hevc;

    bool IsHevc() const { return header.codec == MIREL_CODEC_HEVC; }
    MIREL_PICMGMT_PARAMS& Picture() { return IsHevc() ? hevc.picture : avc.picture; }
    const MIREL_CONTEXT_PARAMS& Context() const { return IsHevc() ? hevc.context : avc.context; }
};

constexpr bool IsEncodeCommand(std::uint32_t id) {
    return id == CMIREL_CMD_AVC_ENCODE || id == CMIREL_CMD_HEVC_ENCODE;
}

/// A command on its way from the queue; a frame keeps it until it is answered.
struct sCmdInformation {
    std::uint32_t codec = 0;
    std::uint32_t clientId = 0;
    std::uint32_t id = 0; ///< MirelCommandId
    std::uint32_t tag = 0;
    void* pCmd = nullptr; ///< an EncodeCommand, or the host's own INIT
    std::uint16_t temporalId = 0;
    std::uint16_t virtualTemporalId = 0;
    std::uint32_t plane = 0;
    std::uint32_t referenceWord = 0;
    bool bConverted = false; ///< the queue has made a P frame of a B frame

    std::uint32_t context = 0; ///< of the hardware, for the run that a stage is asked to start
    bool continuation = false; ///< the pipe's last run was this client's, too
    MirelStatus error = MIREL_STATUS_SUCCESS; ///< the frame's first

    bool flushMark = false;
    std::uint32_t flushTag = 0;
    bool stopped = false; ///< its client is about to go

    EncodeCommand& Encode() const { return *static_cast<EncodeCommand*>(pCmd); }
};

class CMIRELPipeMcpuController;

struct sCMirelInitCmdInternalParams {
    const void* pCmd; ///< in the host's memory: to be copied once, and not aligned
    std::uint32_t clientId;
    CMIRELPipeMcpuController* pMcpuController;
    bool bNoMcpuMode;
    bool bUseMcpuController;
};

/// What the interrupts of a transcode run have reported.
struct sCMirelTranscodeDoneInternal {
    std::uint32_t codec;
    std::span<std::uint32_t> slicePositions; ///< where slices begin in the run's bytes
    std::span<std::uint32_t> sizes;          ///< H.265: bytes of each row
    bool failed;
};

/// In the order of the kinds of a controller's notifications.
enum EncoderStage : std::uint32_t { STAGE_PIPE, STAGE_TRANSCODE, STAGE_LRME, STAGE_COUNT };

/// A stage's run is over and its results are collected.
struct sCMirelGetStatsDoneInternal {
    std::uint32_t frameNumber = 0;
    std::uint8_t frameDone = 0; ///< else the stage runs again on the same frame
    MirelStatus error = MIREL_STATUS_SUCCESS;
    std::uint8_t lrmeDone = 0; ///< 1, from the pipe: no search was started, its stage ends here
    std::uint32_t slice = 0;   ///< the last one that the run has reached
};
static_assert(sizeof(sCMirelGetStatsDoneInternal) == 20);
