#pragma once
// What the firmware says to its host on the channel "IO_T2H". The host reads a message where it
// lies, answers in it, and hands it back. What has no name is 0.

#include "camera/records/mcache.h"
#include "camera/wire/command_header.h"

#include <cstddef>
#include <cstdint>

enum eCIspCmdBackChannelGenericRemoteProcedureExeStatus : std::uint32_t {
    EXE_STATUS_OK,
    EXE_STATUS_TIMEOUT,
    EXE_STATUS_RUN_ERROR_NO_RESOURCE,
    EXE_STATUS_RUN_ERROR_PARAMETER,
    EXE_STATUS_RUN_ERROR_FILE_ACCESS,
    EXE_STATUS_RUN_ERROR_OTHERS,
    EXE_STATUS_RUN_ERROR_ISP_TEAR_DOWN,
};

/// The first buffer of each file procedure.
struct sCIspCmdBackChannelDbgRPCFileInfo {
    char name[192]; ///< without a NUL when it fills its room
    std::uint32_t nameLen;
    union {
        struct {
            std::uint32_t size; ///< the host's answer
        } info;
        struct {
            std::uint32_t offset, size;
        } read;
        struct {
            std::uint32_t size, append;
        } write;
    };
    eCIspCmdBackChannelGenericRemoteProcedureExeStatus result;
};
static_assert(sizeof(sCIspCmdBackChannelDbgRPCFileInfo) == 208);
static_assert(offsetof(sCIspCmdBackChannelDbgRPCFileInfo, read.size) == 200);
static_assert(offsetof(sCIspCmdBackChannelDbgRPCFileInfo, result) == 204);

namespace rpc {

using Status = eCIspCmdBackChannelGenericRemoteProcedureExeStatus;
using FileBlock = sCIspCmdBackChannelDbgRPCFileInfo;

constexpr const char* name_of(Status status) {
    constexpr const char* names[] = {"OK",
                                     "TIMEOUT",
                                     "RUN_ERROR_NO_RESOURCE",
                                     "RUN_ERROR_PARAMETER",
                                     "RUN_ERROR_FILE_ACCESS",
                                     "RUN_ERROR_OTHERS",
                                     "RUN_ERROR_ISP_TEAR_DOWN"};
    return status <= EXE_STATUS_RUN_ERROR_ISP_TEAR_DOWN ? names[status] : "EXE_STATUS_UNKNOWN";
}

/// As the host's own commands begin.
struct Header {
    std::uint32_t unused = 0;
    std::uint16_t id;
    std::uint16_t status = 0;
    constexpr Header(std::uint16_t command = 0) : id(command) {}
};
static_assert(sizeof(Header) == 8 && offsetof(Header, id) == 4);

// --- procedures ----------------------------------------------------------------------------------

// The others belong to the filters that call them.
inline constexpr std::uint32_t file_info = 4, file_read = 5, file_write = 6;

inline constexpr std::uint32_t buffers_max = 8;

#pragma pack(push, 4)
struct Buffer {
    std::uint64_t addr;
    std::uint32_t size;
    std::uint32_t isRO;
};

struct Procedure {
    std::uint32_t id;
    std::uint32_t unused0[2];
    Status status; ///< the host's answer, as the times
    std::uint32_t unused1;
    std::uint64_t hostReceiveTime, hostSendTime; ///< as time codes
    std::uint32_t unused2[4];
    std::uint32_t nbfOfBuf;
    Buffer bufferList[buffers_max]; ///< come back as they went
};

struct Call {
    Header header = {CISP_CMD_BACK_CHANNEL_RPC};
    std::uint32_t count = 1;
    Procedure rpcList[1] = {};
};
#pragma pack(pop)
static_assert(sizeof(Call) == 196 && offsetof(Call, rpcList[0].id) == 12);
static_assert(offsetof(Call, rpcList[0].status) == 24);
static_assert(offsetof(Call, rpcList[0].hostReceiveTime) == 32);
static_assert(offsetof(Call, rpcList[0].nbfOfBuf) == 64);

// --- traces --------------------------------------------------------------------------------------

/// For what belongs to no camera.
inline constexpr std::uint8_t firmware_trace_channel = 8;
/// The steps of a start; a channel command's beginning and end; every command as it arrives.
inline constexpr std::uint8_t milestone_type = 0, channel_command_type = 1, command_type = 9;
/// Its arguments are the mark's number and the task that has passed it.
inline constexpr std::uint8_t trace_point_type = 8;

/// Only inside a group.
struct TraceRecord {
    Header header = {CISP_CMD_CH_SIGNPOST_NOTIFICATION};
    std::uint32_t unused0 = 0;
    std::uint8_t type = 0;
    std::uint8_t channel = 0;
    std::uint16_t unused1 = 0;
    std::uint32_t arguments[4] = {};
    std::uint64_t timeCode = 0;
    std::uint64_t microseconds = 0;
};
static_assert(sizeof(TraceRecord) == 48 && offsetof(TraceRecord, type) == 12);
static_assert(offsetof(TraceRecord, arguments) == 16 && offsetof(TraceRecord, timeCode) == 32);

inline constexpr std::uint32_t trace_records_max = 64;

struct TraceGroup {
    Header header = {CISP_CMD_CH_SIGNPOST_NOTIFICATION_GROUP};
    std::uint32_t unused = 0;
    std::uint32_t count = 0;
    TraceRecord records[trace_records_max];
};
static_assert(sizeof(TraceGroup) == 3088 && offsetof(TraceGroup, count) == 12);

// --- notifications -------------------------------------------------------------------------------

struct ErrorNotification {
    Header header = {CISP_CMD_CH_ERROR_NOTIFICATION};
    std::uint32_t channel, code, detail;
};
static_assert(sizeof(ErrorNotification) == 20);

struct PowerControl {
    Header header = {CISP_CMD_CH_POWER_CONTROL};
    std::uint32_t unused = 0;
    std::uint32_t state; ///< bit 0
};
static_assert(sizeof(PowerControl) == 16);

// --- the memory cache ----------------------------------------------------------------------------

struct MCacheRequest {
    Header header = {CISP_CMD_MCACHE_REQUEST};
    std::uint32_t streamId, size;
    std::uint32_t granted = 0; ///< from here on the host's answer
    std::uint32_t numofdsids = 0;
    std::uint32_t dsids[CISP_MAX_MCACHE_DSIDS] = {};
};
static_assert(sizeof(MCacheRequest) == 36);

struct MCacheUpdate {
    Header header = {CISP_CMD_MCACHE_UPDATE};
    std::uint32_t streamId, size;
    std::uint32_t granted = 0; ///< the host's answer
};
static_assert(sizeof(MCacheUpdate) == 20);

struct MCacheRelease {
    Header header = {CISP_CMD_MCACHE_RELEASE};
    std::uint32_t streamId;
};
static_assert(sizeof(MCacheRelease) == 12);

} // namespace rpc
