#pragma once
// What goes with a frame's buffers in a message, from the capture filter to the sink.

#include <cstddef>
#include <cstdint>

enum eFrameKind : std::uint8_t {
    FRAME_KIND_PREVIEW = 0,
    FRAME_KIND_STILL = 2,
    FRAME_KIND_GENERAL_PROCESS = 3,
};

struct sFrameExtraInfo {
    std::uint32_t frameCount;
    std::uint16_t width, height; ///< of the image in the message
    union {
        std::uint32_t bank;         ///< of the ISP's registers that the frame is to use
        std::uint8_t vioLevel;      ///< on the flow's VIO output: how often the image was halved
        std::uint8_t pyramidLevels; ///< with a pyramid: those that are the frame's own
    };
    std::uint32_t multiPass; ///< stills: sMultiPassProcessing
    // Semaphores for whom the capture filter waits before it arms the frame; 0: it doesn't wait.
    std::int64_t semaAckReady, semaAckDrop;
    std::uint8_t passId, stepId;
    std::uint8_t captureMode;
    std::uint8_t syncCount; ///< 2 and more: the frame's output is synchronised with others
    std::uint8_t syncMask;  ///< the channels that take part in a still
    eFrameKind kind;
    std::uint8_t bRetain : 1;      ///< more outputs follow: the raw frame doesn't go to the sink
    std::uint8_t bUseRefFrame : 1; ///< processed with the reference frame's settings
    std::uint8_t bMainPath : 1;
    std::uint8_t bMsMbnrEn : 1; ///< multi-band noise reduction runs in hardware
    std::uint8_t bWait : 1;     ///< runs only when its flow has no other job
    std::uint8_t bTwoBytes : 1; ///< the image's samples have more than 8 bits
    std::uint8_t : 2;
    std::uint8_t retained; ///< the image stays in the history
};
static_assert(sizeof(sFrameExtraInfo) == 40 && offsetof(sFrameExtraInfo, bank) == 8);
static_assert(offsetof(sFrameExtraInfo, semaAckReady) == 16);
static_assert(offsetof(sFrameExtraInfo, passId) == 32 && offsetof(sFrameExtraInfo, kind) == 37);
