#pragma once
// The records in a channel's ring. The first four types are work for a data master.

#include "graphics/wire/channel.h"
#include "graphics/wire/context.h"
#include "graphics/wire/field.h"
#include "graphics/wire/parameter_buffer.h"

#include <array>

namespace graphics::wire {

enum class CommandType : std::uint32_t {
    vertex,
    render,       ///< pixel work
    continuation, ///< pixel work that goes on with an earlier one's
    compute,
    barrier,
    update_parameter_buffer,
    set_up_parameter_buffer,
};

/// A value that the host waits for. With it a command has its place in the graph of all work.
struct StampSlot {
    u64 address; ///< of the word that gets the value
    u64 tag;
    u32 value; ///< its low seven bits are the command's place in the row
    u32 row;   ///< in the graph, and the bit in the host's event record
    u32 slot;  ///< in the stamp item's group
    u32 flush;

    /// Names the command in traces and reports.
    std::uint64_t command_tag() const { return value | std::uint64_t{row} << 32; }
};
static_assert(sizeof(StampSlot) == 32);

/// How a command's stamps are signalled; in the command's memory, kept by the firmware.
struct StampItem {
    struct Group {
        u32 mask;
        std::array<u32, 8> slots; ///< addresses: what the host maps lies below 4 GiB
    };
    u32 flush_a;
    u32 context;
    u32 target; ///< commands that it stands for
    u32 done;
    u32 limit;
    std::array<u32, 3> progress; ///< by data master
    u32 due;
    std::array<Group, 3> groups;
    u32 in_list;
    Pointer<StampItem> next;
    u64 back_link;
};
static_assert(offsetof(StampItem, groups) == 36 && offsetof(StampItem, in_list) == 144);
static_assert(sizeof(StampItem) == 164);

/// A channel's items whose stamps are still to come.
struct StampList {
    Pointer<StampItem> head;
    u64 tail;      ///< the address of the last link
    u32 flush_all; ///< nothing is batched
};
static_assert(sizeof(StampList) == 20);

union VertexCommand {
    WIRE_SIZE(1440);
    WIRE_AT(0, type, u32);
    WIRE_AT(4, context, u32);
    WIRE_AT(12, stamp_item, Pointer<StampItem>);
    WIRE_AT(20, parameter_buffer_index, u32);
    WIRE_AT(24, parameter_buffer, Pointer<ParameterBuffer>);
    WIRE_AT(32, saved_context, Pointer<WorkRecord>);
    WIRE_AT(1108, cleared_area, u64); ///< of the GPU's address space, after a failure
    WIRE_AT(1116, cleared_size, u32);
    WIRE_AT(1124, stream, u64);
    WIRE_AT(1132, stream_size, u32);
    // The render that reads its geometry, in the graph of all work.
    WIRE_AT(1148, render_row, u32);
    WIRE_AT(1152, render_entry, u16);
    WIRE_AT(1336, sample_value, u32);
    WIRE_AT(1340, marks, std::array<u32, 2>);
    WIRE_AT(1356, ask_host, u32); ///< before its context is saved
    WIRE_AT(1368, stop_requested, u32);
    WIRE_AT(1372, stamp, StampSlot);
    WIRE_AT(1404, submission, u32);
    WIRE_AT(1416, gpu_time, u32);
};

union RenderCommand {
    WIRE_SIZE(2208);
    WIRE_AT(0, type, u32);
    WIRE_AT(4, context, u32);
    WIRE_AT(12, stream, u64);
    WIRE_AT(20, stream_size, u32);
    WIRE_AT(24, stamp_item, Pointer<StampItem>);
    WIRE_AT(32, parameter_buffer, Pointer<ParameterBuffer>);
    WIRE_AT(40, saved_context, Pointer<WorkRecord>);
    // Register values for partial renders, which store their tiles, and for what follows them.
    WIRE_AT(1568, reload_program, std::array<u64, 2>);
    WIRE_AT(1584, depth_control, u64);
    WIRE_AT(1592, depth_load, u64);
    WIRE_AT(1608, depth_store, std::array<u64, 2>);
    WIRE_AT(1624, stencil_load, u64);
    WIRE_AT(1632, stencil_partial, u64);
    WIRE_AT(1640, stencil_store, std::array<u64, 2>);
    WIRE_AT(1716, store_program, std::array<u32, 2>);
    WIRE_AT(1732, reload_control, u32);
    WIRE_AT(2056, started, u32); ///< as a partial render
    WIRE_AT(2060, partial_renders, u32);
    WIRE_AT(2064, host_was_asked, u32);
    WIRE_AT(2072, ask_host, u32);
    WIRE_AT(2084, marks, std::array<u32, 2>);
    // Whether empty tiles are processed: in the first partial render, and in the final one.
    WIRE_AT(2096, empty_tiles_first, u32);
    WIRE_AT(2100, empty_tiles_last, u32);
    WIRE_AT(2112, stamp, StampSlot);
    WIRE_AT(2144, submission, u32);
    WIRE_AT(2180, gpu_time, u32);
};

union ContinuationCommand {
    WIRE_SIZE(1576);
    WIRE_AT(0, type, u32);
    WIRE_AT(4, context, u32);
    WIRE_AT(8, stamp_item, Pointer<StampItem>);
    WIRE_AT(1168, stream, u64);
    WIRE_AT(1176, stream_size, u32);
    WIRE_AT(1460, stamp, StampSlot);
    WIRE_AT(1492, submission, u32);
    WIRE_AT(1544, gpu_time, u32);
};

union ComputeCommand {
    WIRE_SIZE(688);
    WIRE_AT(0, type, u32);
    WIRE_AT(8, context, u32);
    WIRE_AT(12, stamp_item, Pointer<StampItem>);
    WIRE_AT(488, stream, u64);
    WIRE_AT(496, stream_size, u32);
    WIRE_AT(612, marks, std::array<u32, 2>);
    WIRE_AT(623, priority_class, u8);
    WIRE_AT(624, stamp, StampSlot);
    WIRE_AT(656, submission, u32);
    WIRE_AT(664, gpu_time, u32);
};

static_assert(sizeof(VertexCommand) == 1440 && sizeof(RenderCommand) == 2208);
static_assert(sizeof(ContinuationCommand) == 1576 && sizeof(ComputeCommand) == 688);

/// Type 4: the next command has to wait for work of another channel.
union Barrier {
    WIRE_SIZE(32);
    WIRE_AT(0, type, u32);
    WIRE_AT(4, stamp, Pointer<u32>);
    WIRE_AT(12, target, u32);
    WIRE_AT(16, row, u8);   ///< of the other channel
    WIRE_AT(20, entry, u8); ///< of the next command, in this channel
    WIRE_AT(28, wait_for_hardware, u32);
};

/// Types 5 and 6: attached to the next vertex command.
union ParameterBufferUpdate {
    WIRE_SIZE(32);
    WIRE_AT(0, type, u32);
    WIRE_AT(4, context, u32);
    WIRE_AT(8, index, u32);

    // type 5
    WIRE_AT(12, updated, Pointer<ParameterBuffer>);
    WIRE_AT(20, updated_row, u8); ///< of the channel

    // type 6
    WIRE_AT(12, ring_position, u32);
    WIRE_AT(16, write_position, u32); ///< 0: start anew with the host's
    WIRE_AT(20, set_up, Pointer<ParameterBuffer>);
    WIRE_AT(28, set_up_row, u8);
};

union Command {
    WIRE_AT(0, type, Field<CommandType>);
    VertexCommand vertex;
    RenderCommand render;
    ContinuationCommand continuation;
    ComputeCommand compute;
    Barrier barrier;
    ParameterBufferUpdate update;
};

} // namespace graphics::wire
