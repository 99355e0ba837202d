#pragma once
// The records of the commands for a channel's life, its buffers and its frames' metadata.

#include "camera/records/capture/messages.h"
#include "camera/wire/command_header.h"
#include "camera/wire/pools.h"

#pragma pack(push, 4)

using sCIspCmdChStart = sCIspControllerCmdHdrCh;
using sCIspCmdChStop = sCIspControllerCmdHdrCh;
using sCIspCmdChReset = sCIspControllerCmdHdrCh;

struct sCIspCmdChStandBy {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t enter = 0; ///< 0: leave it
};
static_assert(sizeof(sCIspCmdChStandBy) == 16);

struct sCIspCmdChCameraConfigSelect {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t configuration = 0;
};

struct sCIspCmdChProperty {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t property = 0, value = 0;
};

struct sCIspCmdChCommandCapturePrepare {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t type = 0;
};

struct sCIspCmdVemraChAEFlickerFreqSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t dataStatus = 0;
    std::int8_t detectionStatus = 0;
    std::uint16_t count = 0;
    std::uint32_t freq[2] = {};
    std::uint16_t confidence[2] = {}, waveMatch[2] = {};
    std::int32_t dc[2] = {};
    std::uint32_t irRatio = 0;
};
static_assert(offsetof(sCIspCmdVemraChAEFlickerFreqSet, irRatio) == 12 + 28);

struct sCIspCmdChCaptureConfig {
    static constexpr std::size_t least = 18;
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t mode = 0; ///< an eTimeMachineCaptureMode
    std::uint8_t pdcRawEnable = 0, fpcDataEnable = 0;
};

/// Time codes of the frames in the history.
struct sCIspTimeRange {
    std::uint64_t oldest = 0, newest = 0;
};

struct sCIspValidation {
    std::uint32_t valid = 0, faults = 0;
};

/// The command may end behind the last slave.
struct sCIspCmdChMultiCamMasterSlaveParamsSet {
    static constexpr std::size_t least = 24;
    sCIspControllerCmdHdrCh header = {};
    sCICMasterParams master = {};
    std::uint8_t totalSlaves = 0;
    sCIspMultiCamSlaveConfig slaves[MAX_CH_PER_SYNCGROUP] = {};
};

/// In the host's memory, where it stays as it is.
struct sCIspDataFile {
    std::uint32_t type = 0, address = 0, size = 0;
};

// --- set files -----------------------------------------------------------------------------------

/// A set file is this header, then `count` channel commands, each behind its length in 32 bits.
struct SetFileHeader {
    std::uint32_t mainVersion = 0, subVersion = 0;
    std::uint32_t reserved[2] = {};
    std::uint32_t count = 0;
};
static_assert(sizeof(SetFileHeader) == 20);

struct sCIspCmdChSetFileLoad {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t address = 0, size = 0;
};

// --- buffers -------------------------------------------------------------------------------------

/// The answer has as many pools as the host has room for and asks for.
struct sCIspCmdChBufferPoolInfoGet {
    static constexpr std::size_t least = 16;
    struct Pool {
        std::uint16_t type = 0;
        std::uint16_t id = 0; ///< see cisp_pool_id()
        std::uint16_t alignment = 0, granularity = 0;
        std::uint32_t size = 0; ///< 0: it depends on the output's configuration
        std::uint32_t flags = 0;
    };
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t count = 30;
    Pool pools[30] = {};
};
static_assert(sizeof(sCIspCmdChBufferPoolInfoGet) == 16 + 30 * 16);

struct sCIspCmdChBufferPoolInfoSet {
    static constexpr std::size_t least = 151;
    union Plane {
        struct {
            std::uint32_t size, stride;
        } plain;
        struct {
            std::uint16_t tileMode, headerMode;
            std::uint32_t headerOffset, headerStride, headerSize;
            std::uint32_t dataOffset, dataSize, p, reserved;
        } compressed;
    };
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t type = 0; ///< an eCIspPool
    Plane planes[4] = {};
    std::uint32_t alignment = 0;
    std::uint16_t dataBlocks = 0; ///< planes in use
    std::uint8_t compress = 0;
};
static_assert(offsetof(sCIspCmdChBufferPoolInfoSet, planes) == 16);
static_assert(offsetof(sCIspCmdChBufferPoolInfoSet, compress) == 150);

struct sCIspCmdChBufferPoolReturn {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t id = 0; ///< the channel in it doesn't count
};

struct sCIspCmdChBufferRecycleModeSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t emptyOnly = 0; ///< 0: filled buffers stay in the firmware, too
};

struct sCIspCmdChLocalRawBufferEnable {
    static constexpr std::size_t least = 14;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t enable = 0;
};

struct sCIspCmdChRawBufferCountGet {
    static constexpr std::size_t least = 12;
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t count = 0;
};

struct sCIspCmdChSifPixelFormatSet {
    static constexpr std::size_t least = 15;
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t format = 0;   ///< an eFEPixelFormat
    std::uint8_t packType = 0; ///< an eFEPixelPackType
    std::uint8_t compress = 0, companding = 0;
};

// --- metadata ------------------------------------------------------------------------------------

struct sCIspCmdChMetaDataDebugInfoEnable {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t enable = 0;
    std::uint16_t reserved = 0; ///< must be 0
};

struct sCIspCmdChMetaDataEnable {
    static constexpr std::size_t least = 16;
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t section = 0, enable = 0;
    std::uint32_t size = 0; ///< the answer: of a metadata buffer from now on
};

struct sCIspCmdChSetMetaDataRequired {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t useCase = 0;
    std::uint16_t field = 0, enable = 0;
};

// --- frames that the host sends back -------------------------------------------------------------

struct sCIspHostImage {
    std::uint32_t buffer = 0, size = 0, stride = 0;
    std::uint64_t tag = 0;
};
struct sCIspHostData {
    std::uint32_t buffer = 0, size = 0;
    std::uint64_t tag = 0;
};

struct sCIspCmdChRawFrameProcess {
    sCIspControllerCmdHdrCh header = {};
    sCIspHostImage rawData = {};
    sCIspHostData metaData = {};
    sCIspHostImage output = {}; ///< optional
    struct {
        std::uint32_t buffer = 0, size = 0, stride = 0;
    } secondPlane = {};
    std::uint32_t reserved[3] = {};
    std::uint16_t noGo = 0;          ///< the work begins with CISP_CMD_CH_RAW_FRAME_PROCESS_GO
    sCIspHostData nextMetaData = {}; ///< optional
};
static_assert(offsetof(sCIspCmdChRawFrameProcess, output) == 12 + 0x24);
static_assert(offsetof(sCIspCmdChRawFrameProcess, noGo) == 12 + 0x50);
static_assert(offsetof(sCIspCmdChRawFrameProcess, nextMetaData.tag) == 12 + 0x5C);

struct sCIspCmdChCaptureNow {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t option =
        0; ///< 0 or 1; with 0 the next frame becomes a still instead of a preview
};

struct sCIspCmdChTimeMachineDepthSet {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t depth = 0, frameSelectionType = 0;
};

struct sCIspCmdChTimeMachineCaptureNow {
    sCIspControllerCmdHdrCh header = {};
    std::uint16_t retain = 0; ///< not 0: the frames stay in the history
    std::uint16_t frames = 1;
    std::uint16_t mode = 0; ///< 0: the oldest, 1: the nearest to the timestamp, 2: the newest
    std::uint64_t timestamp = 0;
    std::uint16_t type = 0; ///< not 0: the entries name the frames
    struct {
        std::uint8_t index = 0, frameType = 0;
    } entries[8] = {};
};
static_assert(offsetof(sCIspCmdChTimeMachineCaptureNow, entries) == 12 + 0x12);

struct sCIspCmdChRawFrameProcessStillFlow {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t enable = 0;
};

/// From the host's files, or one frame from its memory when the name is empty.
struct sCIspCmdChReplay {
    sCIspControllerCmdHdrCh header = {};
    char name[256] = {};
    std::uint32_t frames = 0, loopback = 0, inputOption = 0;
    char metaDataName[256] = {};
    sCIspHostImage rawData = {};
    sCIspHostData metaData = {};
};
static_assert(offsetof(sCIspCmdChReplay, rawData) == 12 + 0x20C);
static_assert(offsetof(sCIspCmdChReplay, metaData.tag) == 12 + 0x228);

struct sCIspCmdChYuvReplayEnable {
    static constexpr std::size_t least = 13;
    sCIspControllerCmdHdrCh header = {};
    std::uint8_t enable = 0;
};

struct sCIspCmdChReplaySifDmaEnable {
    sCIspControllerCmdHdrCh header = {};
    std::uint32_t enable = 0;
};

#pragma pack(pop)
