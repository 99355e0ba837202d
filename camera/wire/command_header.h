#pragma once
// How every command between the camera and its host begins.

#include <cstddef>
#include <cstdint>

enum eCIspCmdID : std::uint16_t {
#define COMMAND(id, name, ...) CISP_CMD_##name = id,
#include "camera/wire/commands.inc"
#undef COMMAND
};

enum eCIspCmdStatus : std::uint16_t {
    CISP_STATUS_DONE = 0,
    CISP_STATUS_FAILED = 1,
    CISP_STATUS_NOT_NOW = 2, ///< not accepted in the camera's or the channel's state
};

/// Starts commands to the camera as a whole.
struct sCIspControllerCmdHdr {
    std::uint32_t unused = 0;
    std::uint16_t id = 0;
    std::uint16_t status = CISP_STATUS_DONE;
};
static_assert(sizeof(sCIspControllerCmdHdr) == 8 && offsetof(sCIspControllerCmdHdr, id) == 4);

/// Whom a channel command is for.
struct sCIspCmdDestination {
    std::uint32_t channel : 16 = 0;
    std::uint32_t chBitMask : 15 = 0; ///< of a group's members; 0: all of them
    std::uint32_t group : 1 = 0;      ///< for the cameras that run in step with the channel

    constexpr std::uint32_t word() const {
        return std::uint32_t{channel} | std::uint32_t{chBitMask} << 16 | std::uint32_t{group} << 31;
    }
};

/// Starts commands to a channel.
struct sCIspControllerCmdHdrCh {
    std::uint32_t unused = 0;
    std::uint16_t id = 0;
    std::uint16_t status = CISP_STATUS_DONE;
    sCIspCmdDestination dest = {};
};
static_assert(sizeof(sCIspControllerCmdHdrCh) == 12);
static_assert(offsetof(sCIspControllerCmdHdrCh, dest) == 8);

/// A command of any kind; its record goes on behind the header.
union uCIspCmd {
    sCIspControllerCmdHdr hdr;
    sCIspControllerCmdHdrCh chHdr;
};

struct sCIspRect {
    std::uint32_t x = 0, y = 0, width = 0, height = 0;
    bool operator==(const sCIspRect&) const = default;
};
static_assert(sizeof(sCIspRect) == 16);
