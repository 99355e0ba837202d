#pragma once
// What the neural accelerator's firmware and its host say to each other: commands on "IO", answered
// in their own buffer, and the firmware's messages on "IO_T2H", which the host hands back. Programs
// and calls have their records in the header below. All words are little-endian.

#include "neural/nexoEngine/program/wire.h"

enum eCQelCmdID : std::uint16_t {
    CQEL_CMD_START = 0,
    CQEL_CMD_STOP = 1,
    CQEL_CMD_RESET = 2,
    CQEL_CMD_CONFIG_GET = 3,
    CQEL_CMD_PRINT_ENABLE = 4,
    CQEL_CMD_REG_FILE_LOAD = 5,
    CQEL_CMD_BUILDINFO = 6,
    CQEL_CMD_TIMEPROFILE_START = 7,
    CQEL_CMD_TIMEPROFILE_STOP = 8,
    CQEL_CMD_TIMEPROFILE_SHOW = 9,
    CQEL_CMD_FW_RUN_MODE = 10,
    CQEL_CMD_POWER_DOWN = 11,
    CQEL_CMD_SET_QEL_PMU_BASE = 12,
    CQEL_CMD_SET_QEL_RPC_CHECK_CMD = 13,
    CQEL_CMD_RPC_ENABLE = 14,
    CQEL_CMD_PLATFORM_INFO = 15,
    CQEL_CMD_BOOT = 16,
    CQEL_CMD_PING = 17,
    CQEL_CMD_CONFIG_GET_EXT = 18,
    CQEL_CMD_POWER_DEVICE_ON = 19,
    CQEL_CMD_POWER_DEVICE_OFF = 20,
    CQEL_CMD_IPC_ENDPOINT_SET = 21,
    CQEL_CMD_IPC_ENDPOINT_UNSET = 22,
    CQEL_CMD_CH_INFO_GET = 23,
    CQEL_CMD_CH_BUFFER_RECYCLE_MODE_SET = 24,
    CQEL_CMD_CH_BUFFER_RECYCLE_START = 25,
    CQEL_CMD_CH_BUFFER_RECYCLE_STOP = 26,
    CQEL_CMD_CH_BUFFER_RETURN = 27,
    CQEL_CMD_CH_BUFFER_POOL_CONFIG_GET = 28,
    CQEL_CMD_CH_BUFFER_POOL_CONFIG_SET = 29,
    CQEL_CMD_CH_DATA_FILE_LOAD = 30,
    CQEL_CMD_CH_PROPERTY_WRITE = 31,
    CQEL_CMD_CH_PROPERTY_READ = 32,
    CQEL_CMD_TRACE_ENABLE = 33,
    CQEL_CMD_RESOURCE_INFO_GET = 34,
    CQEL_CMD_STATS_BUFFER_SIZE_GET = 35,
    CQEL_CMD_SUSPEND = 36,
    CQEL_CMD_DSID_SET = 37,
    CQEL_CMD_MCACHE_SIZE_GET = 38,
    CQEL_CMD_LOAD_PROGRAM = 0x200,
    CQEL_CMD_UNLOAD_PROGRAM = 0x201,
    CQEL_CMD_CREATE_PROCESS = 0x202,
    CQEL_CMD_TERMINATE_PROCESS = 0x203,
    CQEL_CMD_PROCEDURE_CALL = 0x204,

    // From the firmware.
    CQEL_CMD_CH_ERROR_NOTIFICATION = 0x100,
    CQEL_CMD_CH_POWER_CONTROL = 0x101,
    CQEL_CMD_CH_SIGNPOST_NOTIFICATION = 0x102,
    CQEL_CMD_CH_SIGNPOST_NOTIFICATION_GROUP = 0x103,
    CQEL_CMD_CH_RESET_NOTIFICATION = 0x104,
    CQEL_CMD_PROGRAM_EVENT = 0x300,
    CQEL_CMD_USER_EVENT = 0x301,
    CQEL_CMD_DBG_EVENT = 0x302,
    CQEL_CMD_BACK_CHANNEL_RPC = 0x7000,
};

enum eCQelCmdStatus : std::uint16_t {
    CQEL_STATUS_SUCCESS = 0,
    CQEL_STATUS_FAILURE = 1,
    CQEL_STATUS_NOT_ACCEPTED = 2, ///< in this state, or not carried out
};

// --- commands ------------------------------------------------------------------------------------

/// For the commands that carry one word: a switch, a mask, an address or an id.
struct sCQelCmdWord {
    sCQelCmdHeader header;
    std::uint32_t value;
};
using sCQelCmdPrintEnable = sCQelCmdWord; ///< answered with the previous setting
using sCQelCmdPowerSupplyControl = sCQelCmdWord;
using sCQelCmdTraceEnable = sCQelCmdWord; ///< a bit for each class of trace records

using sCQelCmdReset = sCQelCmdHeader;
using sCQelCmdTimeProfileStart = sCQelCmdHeader;
using sCQelCmdTimeProfileStop = sCQelCmdHeader;
using sCQelCmdTimeProfileShow = sCQelCmdHeader;
using sCQelCmdPowerDown = sCQelCmdHeader;
using sCQelCmdSuspend = sCQelCmdHeader;

struct sCQelCmdConfigGet {
    sCQelCmdHeader header;
    std::uint32_t timeStampFrequency; ///< Hz
    std::uint32_t streams;
};

struct sCQelCmdBuildInfo {
    sCQelCmdHeader header;
    char platform[32], linkTime[32], release[32], toolChainName[32], toolChainVersion[32];
};
static_assert(sizeof(sCQelCmdBuildInfo) == 168);

struct [[gnu::packed]] sCQelCmdRunMode {
    sCQelCmdHeader header;
    std::uint16_t mode;
};
static_assert(sizeof(sCQelCmdRunMode) == 10);

struct sCQelCmdPlatformInfo {
    sCQelCmdHeader header;
    std::uint32_t platformId, revision;
    std::uint32_t carried[8];
};
static_assert(sizeof(sCQelCmdPlatformInfo) == 48);

struct sCQelCmdIpcEndpoint {
    sCQelCmdHeader header;
    std::uint32_t id;
    std::uint32_t readBufAddr, readBufLen, writeBufAddr, writeBufLen;
    std::uint32_t doorBellReg, doorBellBit; ///< the peer's
};
static_assert(sizeof(sCQelCmdIpcEndpoint) == 36);

struct sCQelCmdProperty {
    sCQelCmdHeader header;
    std::uint32_t unused;
    std::uint32_t property, value;
};
static_assert(sizeof(sCQelCmdProperty) == 20);

/// The properties of the controller and its back channel. Those of 0x10xx and 0x12xx are the
/// program manager's, those of 0x11xx the call manager's.
namespace neural::property {
inline constexpr std::uint32_t print_server_programs = 1;
inline constexpr std::uint32_t dummy_program_commands = 0xA0;
inline constexpr std::uint32_t inject_fault = 0xB0; ///< 1: an exception; 2: a pause of 10 s
inline constexpr std::uint32_t engine_power = 0xC0;
inline constexpr std::uint32_t notify_power = 0x1601; ///< these two only inside the firmware
inline constexpr std::uint32_t trace_classes = 0x1602;
inline constexpr std::uint32_t trace_flush_time = 0x1603; ///< milliseconds, at most 29
inline constexpr std::uint32_t trace_flag = 0x1604;
} // namespace neural::property

struct sCQelCmdResourceInfo {
    sCQelCmdHeader header;
    std::uint32_t maxProgram, maxProcess;
    std::uint32_t maxCallPerProcess, maxRequestPerPriority, maxProcPerProg;
};
static_assert(sizeof(sCQelCmdResourceInfo) == 28);

struct sCQelCmdStatsBufferSizeV0 {
    sCQelCmdHeader header;
    std::uint32_t programId;
    std::uint32_t size; ///< the answer
};
struct sCQelCmdStatsBufferSize {
    static constexpr std::uint32_t countsValid = 1; ///< otherwise the program's own count holds
    sCQelCmdHeader header;
    std::uint32_t programId;
    std::uint32_t size;
    std::uint64_t logEvents, dbgEvents;
    std::uint32_t flags, unused;
};
static_assert(sizeof(sCQelCmdStatsBufferSizeV0) == 16 && sizeof(sCQelCmdStatsBufferSize) == 40);

/// Creates a process, whose id is the answer, or terminates one.
struct sCQelCmdProcess {
    sCQelCmdHeader header;
    std::uint32_t programId, processId;
};

union uCQelCmd {
    sCQelCmdHeader header;
    sCQelCmdWord word;
    sCQelCmdConfigGet configGet;
    sCQelCmdBuildInfo buildInfo;
    sCQelCmdRunMode runMode;
    sCQelCmdPlatformInfo platformInfo;
    sCQelCmdIpcEndpoint endpoint;
    sCQelCmdProperty property;
    sCQelCmdResourceInfo resourceInfo;
    sCQelCmdStatsBufferSize statsBufferSize;
    sCQelCmdProcess process;
    sCQelCmdProgramLoad programLoad;
    sCQelCmdProcedureCall procedureCall;
};

// --- the firmware's messages: the host hands each back with tag and id as they were --------------

struct [[gnu::packed]] sCQelCmdErrorNotification {
    sCQelCmdHeader header;
    std::uint32_t channel;
    std::uint64_t error;
};
static_assert(sizeof(sCQelCmdErrorNotification) == 20);

struct sCQelCmdPowerControl {
    sCQelCmdHeader header;
    std::uint32_t unused;
    std::uint32_t state; ///< bit 0: on
};

struct sCQelCmdSignpost {
    sCQelCmdHeader header;
    std::uint32_t unused;
    std::uint32_t code; ///< class << 8 | id
    std::uint32_t words[4];
    std::uint64_t timeCode;
    std::uint64_t secondTime;
};
struct sCQelCmdSignpostGroup {
    static constexpr std::uint32_t most = 64;
    sCQelCmdHeader header;
    std::uint32_t unused;
    std::uint32_t count;
    sCQelCmdSignpost records[most];
};
static_assert(sizeof(sCQelCmdSignpost) == 48 && sizeof(sCQelCmdSignpostGroup) == 3088);

struct sCQelCmdResetNotification {
    static constexpr std::uint32_t starts = 1, ends = 2;
    static constexpr std::uint16_t most = 16, none = 0xFFFF;
    sCQelCmdHeader header;
    std::uint32_t unused;
    std::uint32_t flags;
    std::uint16_t count;
    std::uint16_t ids[most];
};
static_assert(sizeof(sCQelCmdResetNotification) == 52);

struct sCQelCmdProgramEvent {
    enum Kind : std::uint32_t { started = 0, completed = 1, aborted = 2, reset = 3 };
    sCQelCmdHeader header;
    std::uint64_t uuid;
    std::uint32_t programId, processId, procedureId;
    std::uint32_t kind;
};
static_assert(sizeof(sCQelCmdProgramEvent) == 32);

struct sCQelCmdDbgEvent {
    sCQelCmdHeader header;
    std::uint64_t uuid;
    std::uint32_t programId, processId, procedureId;
    std::uint32_t word, value, unused;
};
static_assert(sizeof(sCQelCmdDbgEvent) == 40);

/// An operation on a file of the host's, which sets the status when it fails.
struct sCQelCmdBackChannelRpc {
    enum Operation : std::uint32_t { file_info = 4, file_read = 5, file_write = 6 };
    struct [[gnu::packed]] Buffer {
        std::uint64_t address, length;
    };
    /// Behind what is sent, where the first buffer points.
    struct File {
        char name[128];
        std::uint32_t nameLen;
        /// Read: offset and length. Write: length and whether to append. Information: the host
        /// answers with the file's length in the first.
        std::uint32_t words[2];
    };

    sCQelCmdHeader header;
    std::uint32_t version; ///< 1
    std::uint32_t operation;
    std::uint32_t unused0[12];
    std::uint32_t buffers; ///< the second one is the data
    Buffer buffer[2];
    std::uint32_t unused1[24];
    File file;
};
static_assert(offsetof(sCQelCmdBackChannelRpc, buffer) == 68);
static_assert(offsetof(sCQelCmdBackChannelRpc, file) == 196 &&
              sizeof(sCQelCmdBackChannelRpc) == 336);
