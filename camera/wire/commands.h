#pragma once
// The one list of the camera's commands, for the firmware and its host alike. The rows stand in
// commands.inc; the names, the checks of a record's size and the host driver's types come from
// them.
//
// To add a command's payload: describe its record in one of the headers below, name the record in
// the command's row, and give a handler to one of the controller's tables.

#include "camera/wire/bracket_commands.h"
#include "camera/wire/channel_commands.h"
#include "camera/wire/depth_commands.h"
#include "camera/wire/detection_commands.h"
#include "camera/wire/exposure_commands.h"
#include "camera/wire/focus_commands.h"
#include "camera/wire/general_process_commands.h"
#include "camera/wire/information_commands.h"
#include "camera/wire/lens_commands.h"
#include "camera/wire/light_commands.h"
#include "camera/wire/output_commands.h"
#include "camera/wire/payloads.h"
#include "camera/wire/sensor_commands.h"
#include "camera/wire/shading_commands.h"
#include "camera/wire/system_commands.h"
#include "camera/wire/tone_commands.h"
#include "camera/wire/tuning_commands.h"
#include "camera/wire/white_balance_commands.h"

#include <algorithm>
#include <array>

namespace camera::wire {

/// Which way a command takes through the controller, and what it asks of its record.
enum Route : std::uint16_t {
    plain = 0,       ///< for one channel, once that is set up
    system = 1 << 0, ///< for the camera as a whole

    early = 1 << 1,     ///< reaches its channel before the camera's first start, too
    now = 1 << 2,       ///< the same, and runs even when the channel isn't set up
    bus = 1 << 3,       ///< its channel is the number of a bus, which may have no camera
    idle = 1 << 4,      ///< not while the channel streams
    streaming = 1 << 5, ///< only while it does

    // Among cameras that run in step.
    stats_master = 1 << 6, ///< goes to channel 0 while that is the master of the statistics
    group = 1 << 7,        ///< addressed to a group, it runs for every member
    master = 1 << 8,       ///< addressed to a group, it goes to channel 0

    awb = 1 << 9, ///< does nothing in a channel without white balance
    af = 1 << 10, ///< or without autofocus

    exact = 1 << 11,   ///< no longer than its record, either
    query = 1 << 12,   ///< the answer fills the record, so the host leaves room for all of it
    flagged = 1 << 13, ///< the record comes back also when the command fails
};

struct CommandRow {
    eCIspCmdID id;
    std::uint16_t route;
    std::uint32_t size;  ///< of the record
    std::uint32_t least; ///< what the host has to send of it; the rest counts as zeros
    const char* name;

    constexpr bool is(Route flag) const { return (route & flag) != 0; }
};

/// A record whose end is optional, or is only an answer, says how much is not.
template <typename Record>
inline constexpr std::size_t least_size = sizeof(Record);
template <typename Record>
requires requires { Record::least; }
inline constexpr std::size_t least_size<Record> = Record::least;

using Bare = sCIspControllerCmdHdrCh;

inline constexpr CommandRow commands[] = {
#define COMMAND(id, name, Record, route)                                                           \
    {CISP_CMD_##name, route, sizeof(Record), least_size<Record>, "CISP_CMD_" #name},
#include "camera/wire/commands.inc"
#undef COMMAND
};
static_assert(std::ranges::adjacent_find(commands, std::ranges::greater_equal{}, &CommandRow::id) ==
              std::end(commands));

inline constexpr std::size_t largest_record =
    std::ranges::max(commands, {}, &CommandRow::size).size;

/// Null for an identifier without a name.
constexpr const CommandRow* find(std::uint64_t id) {
    const CommandRow* const row = std::ranges::lower_bound(commands, id, {}, &CommandRow::id);
    return row != std::end(commands) && row->id == id ? row : nullptr;
}

template <eCIspCmdID>
struct Described;
#define COMMAND(id, name, Record, ...)                                                             \
    template <>                                                                                    \
    struct Described<CISP_CMD_##name> {                                                            \
        using Type = Record;                                                                       \
    };
#include "camera/wire/commands.inc"
#undef COMMAND

template <eCIspCmdID id>
using RecordOf = typename Described<id>::Type;

} // namespace camera::wire
