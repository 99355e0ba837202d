#pragma once
// The records of the commands to the camera as a whole. An answer comes in the command's own
// record.

#include "camera/wire/command_header.h"

#pragma pack(push, 4)

using sCIspCmdReset = sCIspControllerCmdHdr;
using sCIspCmdTimeProfileStart = sCIspControllerCmdHdr;
using sCIspCmdTimeProfileStop = sCIspControllerCmdHdr;
using sCIspCmdTimeProfileShow = sCIspControllerCmdHdr;
using sCIspCmdPowerDown = sCIspControllerCmdHdr;
using sCIspCmdSuspend = sCIspControllerCmdHdr;
using sCIspCmdMultiCamSessionStatus = sCIspControllerCmdHdr;

/// With mode 0 a start is for the board's own cameras, and a stop for all.
struct sCIspCmdStart {
    sCIspControllerCmdHdr header = {};
    std::uint32_t mode : 4 = 0;
    std::uint32_t channelMask : 12 = 0;
    std::uint32_t unused : 16 = 0;
};
using sCIspCmdStop = sCIspCmdStart;
static_assert(sizeof(sCIspCmdStart) == 12);

struct sCIspCmdConfigGet {
    sCIspControllerCmdHdr header = {};
    std::uint32_t timestampFrequency = 0; ///< Hz
    std::uint32_t channels = 0;
    std::uint32_t protocol[3] = {};
};
static_assert(sizeof(sCIspCmdConfigGet) == 28);

struct sCIspCmdConfigGetExt {
    sCIspControllerCmdHdr header = {};
    std::uint32_t timestampFrequency = 0;
    std::uint32_t channels = 0;
    std::uint32_t protocol[3] = {};
    std::uint32_t zephInterrupt = 0; ///< of the link with the always-on processor
    std::uint8_t reserved[1024] = {};
};
static_assert(sizeof(sCIspCmdConfigGetExt) == 1056);

struct sCIspCmdPrintEnable {
    sCIspControllerCmdHdr header = {};
    std::uint32_t enable = 0; ///< the answer: as it was before
};

struct sCIspCmdBuildInfo {
    sCIspControllerCmdHdr header = {};
    char platform[32] = {}, linkTime[32] = {}, release[32] = {};
    char toolChainName[32] = {}, toolChainVersion[32] = {};
};
static_assert(sizeof(sCIspCmdBuildInfo) == 168);

struct sCIspCmdClockSet {
    sCIspControllerCmdHdr header = {};
    std::uint64_t clock = 0;
};

/// One moment on two clocks.
struct sCIspCmdClockPairSet {
    sCIspControllerCmdHdr header = {};
    std::uint64_t first = 0, second = 0;
};
static_assert(sizeof(sCIspCmdClockPairSet) == 24);

struct sCIspCmdFrameCoalesceFreqSet {
    sCIspControllerCmdHdr header = {};
    std::uint32_t cadence = 0; ///< of the doorbell for returned buffers, in microseconds
};

struct sCIspCmdFwRunMode {
    static constexpr std::size_t least = 10;
    sCIspControllerCmdHdr header = {};
    std::uint16_t mode = 0;
};

struct sCIspCmdGetBesParam {
    sCIspControllerCmdHdr header = {};
    std::uint16_t words[3] = {};
    std::uint8_t last = 0;
};
static_assert(sizeof(sCIspCmdGetBesParam) == 16);

struct sCIspCmdSetPmuBase {
    sCIspControllerCmdHdr header = {};
    std::uint64_t base = 0;
};

/// Has the firmware call one of the host's procedures, which leaves a text in the call's buffer.
struct sCIspCmdRpcCheck {
    static constexpr std::uint32_t noProcedure = 1;
    sCIspControllerCmdHdr header = {};
    std::uint32_t procedure = 0;
};

struct sCIspCmdRpcEnable {
    sCIspControllerCmdHdr header = {};
    std::uint32_t enable = 0;
};

struct sCIspCmdPreviewFrameRateSet {
    sCIspControllerCmdHdr header = {};
    std::uint16_t frameRate = 0; ///< 8 fraction bits
    std::uint32_t pool = 0;      ///< CISP_POOL_YCC or CISP_POOL_RENDERED_SCL1
};
static_assert(offsetof(sCIspCmdPreviewFrameRateSet, pool) == 12);

struct sCIspCmdPlatformInfo {
    sCIspControllerCmdHdr header = {};
    std::uint32_t platform = 0, revision = 0;
    std::uint8_t reserved[32] = {};
};
static_assert(sizeof(sCIspCmdPlatformInfo) == 48);

struct sCIspCmdPowerSupplyControl {
    sCIspControllerCmdHdr header = {};
    std::uint32_t device = 0;
};

/// How a request reaches the performance manager: a value, then a bit that tells of it.
struct sCIspPMPControlDescriptor {
    std::uint64_t valueRegister;
    std::uint64_t triggerRegister;
    std::uint32_t triggerBit;
};
static_assert(sizeof(sCIspPMPControlDescriptor) == 20);

struct sCIspCmdPmpCtrlSet {
    sCIspControllerCmdHdr header = {};
    sCIspPMPControlDescriptor clock = {}, bandwidth = {};
};
static_assert(offsetof(sCIspCmdPmpCtrlSet, bandwidth) == 28);

struct sCIspCmdTraceEnable {
    sCIspControllerCmdHdr header = {};
    std::uint32_t flags = 0; ///< a bit for each type of trace record
};

struct sCIspCmdStatsMasterSet {
    sCIspControllerCmdHdr header = {};
    std::uint32_t channel = 0, mode = 0;
};

struct sCIspCmdIrRgbStereoDepthEnable {
    sCIspControllerCmdHdr header = {};
    std::uint32_t enable = 0;
};

struct sCIspCmdIspClockSet {
    static constexpr std::size_t least = 9;
    sCIspControllerCmdHdr header = {};
    std::uint8_t level = 0;
};

// --- the power-management bus --------------------------------------------------------------------

struct sCIspCmdSpmi {
    sCIspControllerCmdHdr header = {};
    std::uint16_t bus = 0;
    std::uint8_t slave = 0;
    std::uint16_t address = 0;
    std::uint8_t addressLength = 0; ///< at most 2
    std::uint32_t data = 0;         ///< a write takes the low bytes, a read fills the high ones
    std::uint8_t dataLength = 0;    ///< at most 4
    std::uint32_t result = 0;
};
static_assert(offsetof(sCIspCmdSpmi, address) == 12 && offsetof(sCIspCmdSpmi, result) == 24);

struct sCIspCmdSetSpmiBase {
    static constexpr std::size_t least = 24;
    sCIspControllerCmdHdr header = {};
    std::uint64_t configurationBase = 0;
    std::uint32_t reserved = 0;
    std::uint8_t buses = 0;
    std::uint64_t busBase[3] = {};
};
static_assert(offsetof(sCIspCmdSetSpmiBase, buses) == 20);
static_assert(offsetof(sCIspCmdSetSpmiBase, busBase) == 24);

/// Where the memory cache's marks are cleared. A record of another size is ignored.
struct sCIspCmdSetDsidClrRegBase {
    static constexpr std::size_t least = 8;
    sCIspControllerCmdHdr header = {};
    std::uint32_t regBase[4] = {}, regRange[4] = {};
};
static_assert(sizeof(sCIspCmdSetDsidClrRegBase) == 40);

// --- links with other processors -----------------------------------------------------------------

struct sCIspRingPair {
    std::uint32_t readAddress = 0, readLength = 0;
    std::uint32_t writeAddress = 0, writeLength = 0;
    std::uint32_t notifierAddress = 0, notifierValue = 0;
};

struct sCIspCmdIpcEndpoint {
    sCIspControllerCmdHdr header = {};
    std::uint32_t endpoint = 0;
    sCIspRingPair rings = {};
};
static_assert(offsetof(sCIspCmdIpcEndpoint, rings.notifierValue) == 32);

struct sCIspCmdMcEndpointInfoSet {
    sCIspControllerCmdHdr header = {};
    std::uint32_t endpoint = 0;
    std::uint32_t reserved[2] = {};
    sCIspRingPair rings = {};
};
static_assert(offsetof(sCIspCmdMcEndpointInfoSet, rings.notifierValue) == 40);

struct sCIspCmdMcAccelerateSet {
    sCIspControllerCmdHdr header = {};
    std::uint64_t timeStamp = 0;
    std::int32_t x = 0, y = 0, z = 0;
};
static_assert(sizeof(sCIspCmdMcAccelerateSet) == 28);

struct sCIspCmdMcDataRate {
    sCIspControllerCmdHdr header = {};
    std::uint32_t rate = 0;
};

// --- several cameras at once ---------------------------------------------------------------------

inline constexpr std::size_t MAX_GROUPS = 3;
inline constexpr std::size_t MAX_CHANNELS = 6; ///< that a record has room for

struct sCIspCmdMultiCamSessionCreate {
    static constexpr std::size_t least = 40;
    struct Group {
        std::uint16_t numChInGrp = 0, chMaskInGrp = 0;
        std::uint32_t syncType = 0; ///< 1: its cameras run in step
    };
    sCIspControllerCmdHdr header = {};
    std::uint16_t numCh = 0, chMask = 0;
    std::uint8_t reserved[24] = {};
    std::uint16_t numGrps = 0;
    Group groups[MAX_GROUPS] = {};
};
static_assert(offsetof(sCIspCmdMultiCamSessionCreate, numGrps) == 36);
static_assert(sizeof(sCIspCmdMultiCamSessionCreate) == 64);

struct sCIspCmdMultiCamZoom {
    static constexpr std::size_t least = 10;
    /// Factors have 10 fraction bits.
    struct Entry {
        std::uint16_t channel = 0, bes = 0, aux = 0, ycc = 0;
    };
    sCIspControllerCmdHdr header = {};
    std::uint16_t numCh = 0;
    Entry entries[MAX_CHANNELS] = {};
};
static_assert(offsetof(sCIspCmdMultiCamZoom, entries) == 10);

#pragma pack(pop)
