#pragma once
// Command streams: programs of the host for the firmware's command-stream processor. A command is a
// header word, with the type in its low six bits, and operands. Types without a name are one word
// long and do nothing.
//
// The comments tell the header's other bits. A source is R0 (0), R1 (1), or a value that follows
// the command (2); every other register field is R0 or R1.

#include "graphics/wire/command.h"
#include "graphics/wire/context.h"
#include "graphics/wire/data_master.h"

#include <array>

namespace graphics::wire {

enum StreamCommand : std::uint32_t {
    KQO_CMD_WAIT_EVENTS = 1, ///< 6-31 the GPU's events, as slot 0 has them
    KQO_CMD_SIGNAL_THREADS,  ///< 25 interrupt thread, not main; 26-31 events
    KQO_CMD_WRITE_REG8,      ///< 8-11 source, 12-31 register; likewise the next two
    KQO_CMD_WRITE_REG32,
    KQO_CMD_WRITE_REG64,
    KQO_CMD_WRITE_REG_LIST, ///< 22-23 width (2: 64 bits), 24-31 count; the list's address
    KQO_CMD_READ_REG8,      ///< 11 destination, 12-31 register; likewise the next two
    KQO_CMD_READ_REG32,
    KQO_CMD_READ_REG64,
    KQO_CMD_POLL_REG32, ///< 12-31 register; mask, value; likewise the next
    KQO_CMD_POLL_REG64,
    KQO_CMD_JUMP_ABSOLUTE, ///< 7 conditional, 8-31 offset from the stream's start
    KQO_CMD_STORE_MEM32,   ///< 28-31 source; address; likewise the next
    KQO_CMD_STORE_MEM64,
    KQO_CMD_LOAD_MEM32, ///< 31 destination; address; likewise the next
    KQO_CMD_LOAD_MEM64,
    KQO_CMD_MAP_REGION,    ///< 6-13 pages, 14-27 attributes, 28 map, 29-31 destination; address
    KQO_CMD_STORE_INDEXED, ///< 24-27 source, 28-30 base, 31 wide; offset
    KQO_CMD_LOAD_INDEXED,  ///< 27 destination, 28-30 base, 31 wide; offset
    KQO_CMD_TEST,          ///< 27-30 register, 31 true unless it is zero
    KQO_CMD_ALU,           ///< 19-22 operation, 23-26 register, 27-30 source, 31 destination
    KQO_CMD_ADD_IMMEDIATE, ///< 11-26 value, 27-30 register, 31 destination
    KQO_CMD_RETIRE,        ///< 30 the queue is done, 31 nothing else starts for now
    KQO_CMD_TIMESTAMPS,    ///< 31 start
    KQO_CMD_TRACE,         ///< 16-31 code; four values
    /// 17-24 buffer, 25 vertex side, 26-29 slot, 30 bind, 31 the slot forgets it
    KQO_CMD_BIND_PARAMETER_BUFFER,
    KQO_CMD_SAVE_CONTEXT, ///< 28-31 vertex (0) or pixel (1); a kqoSavedContext; likewise the next
    KQO_CMD_RESTORE_CONTEXT,
    KQO_CMD_CALL,            ///< 30 conditional; address
    KQO_CMD_RETURN,          ///< 31 conditional
    KQO_CMD_JUMP_RELATIVE,   ///< 7 conditional, 8-31 signed offset
    KQO_CMD_WORK_MARK,       ///< 27-30 data master, 31 begin
    KQO_CMD_PARAMETER_SETUP, ///< 31 before a partial render, not after it; a RenderCommand
    KQO_CMD_COPY_REGS,       ///< 6 to memory, 7-31 count; as many RegisterCopy
    KQO_CMD_KICK_VERTEX,
    KQO_CMD_FINISH_VERTEX,
    KQO_CMD_KICK_PIXEL,
    KQO_CMD_FINISH_PIXEL,
    KQO_CMD_CONTINUE_PIXEL,
    KQO_CMD_FINISH_PIXEL_DIRECT,
    KQO_CMD_STOP_SLOTS = 48,   ///< 24-27 data master, 28-31 slots
    KQO_CMD_STOP_COMPUTE_WORK, ///< 24-27 must be 2, 28-31 slot
    KQO_CMD_KICK_COMPUTE,
    KQO_CMD_FINISH_COMPUTE,
};
inline constexpr std::uint32_t stream_command_mask = 0x3f;
inline constexpr std::uint32_t end_of_stream = KQO_CMD_RETIRE | 1u << 30;

template <typename T>
struct RegisterValue {
    u32 offset;
    Field<T> value;
};
static_assert(sizeof(RegisterValue<std::uint64_t>) == 12);

struct RegisterCopy {
    Pointer<u64> memory;
    u32 offset;
    u32 unused;
};
static_assert(sizeof(RegisterCopy) == 16);

union Timestamps {
    /// Either may be absent.
    struct Span {
        Pointer<u64> earliest_start;
        Pointer<u64> latest_end;
    };
    WIRE_SIZE(36);
    WIRE_AT(4, busy_time, Pointer<u64>); ///< where the work's time on the GPU adds up
    WIRE_AT(12, span, Pointer<Span>);
    WIRE_AT(28, trace_value, u32);
};

union WorkMark {
    WIRE_SIZE(20);
    WIRE_AT(4, value, u32);
    WIRE_AT(8, identifier, u32);
    WIRE_AT(12, work, Pointer<Command>);
};

union StopSlots {
    WIRE_SIZE(28);
    WIRE_AT(0, header, u32);
    WIRE_AT(4, status, u64); ///< the data master's array
    WIRE_AT(12, owner, u64); ///< 0: whoever
    WIRE_AT(20, excluded_queues, u32);
};

union StopComputeWork {
    WIRE_SIZE(20);
    WIRE_AT(0, header, u32);
    WIRE_AT(4, status, Pointer<SlotStatus>);
    WIRE_AT(12, owner, u64); ///< 0: whoever
};

// --- starting work and collecting it ------------------------------------------------------------
// `owner` is the channel's address where the firmware is to stop one channel's work. `branch` leads
// from a finish command to where stopped work starts again.

struct KickContext {
    u32 address_space;
    u32 identifier; ///< six bits
};

/// What the stream's retire command will store.
struct Completion {
    Pointer<u32> target;
    u32 value;
};

struct QueryRange {
    u64 start;
    u32 end;
    u32 unused;
    u32 value;
};

union KickVertex {
    WIRE_SIZE(92);
    WIRE_AT(4, words, Pointer<std::array<u32, 11>>);
    WIRE_AT(12, long_words, Pointer<std::array<u64, 13>>);
    WIRE_AT(20, work, Pointer<WorkRecord>);
    WIRE_AT(28, status, Pointer<SlotStatus>);
    WIRE_AT(36, owner, u64);
    WIRE_AT(44, context, KickContext);
    WIRE_AT(52, parameter_buffer, u32);
    WIRE_AT(56, already_complete, u32);
    WIRE_AT(64, trace_field, u32);
    WIRE_AT(68, saved, Pointer<kqoSavedContext>);
    WIRE_AT(84, trace_value, u32);
};

union FinishVertex {
    WIRE_SIZE(84);
    WIRE_AT(4, results, Pointer<WorkRecord>);
    WIRE_AT(12, parameter_buffer, Pointer<ParameterBuffer>);
    WIRE_AT(20, status, Pointer<SlotStatus>);
    WIRE_AT(28, owner, u64);
    WIRE_AT(40, no_save, u32);
    WIRE_AT(44, saved, Pointer<kqoSavedContext>);
    WIRE_AT(56, trace_value, u32);
    WIRE_AT(60, completion, Completion);
    WIRE_AT(76, branch, s32);
};

union KickPixel {
    WIRE_SIZE(132);
    WIRE_AT(4, words, Pointer<std::array<u32, 17>>);
    WIRE_AT(12, long_words, Pointer<std::array<u64, 33>>);
    WIRE_AT(20, work, Pointer<WorkRecord>);
    WIRE_AT(28, status, Pointer<PixelSlotStatus>);
    WIRE_AT(36, is_partial, Pointer<u32>);
    WIRE_AT(44, partial_renders, Pointer<u32>);
    WIRE_AT(52, started_elsewhere, Pointer<u32>);
    WIRE_AT(60, owner, u64);
    WIRE_AT(68, render, Pointer<RenderCommand>);
    WIRE_AT(76, context, KickContext);
    WIRE_AT(84, parameter_buffer, u32);
    WIRE_AT(88, may_defer, u32);
    WIRE_AT(96, trace_field, u32);
    WIRE_AT(100, saved, Pointer<kqoSavedContext>);
    WIRE_AT(108, range, Pointer<QueryRange>);
    WIRE_AT(128, trace_value, u32);
};

union FinishPixel {
    WIRE_SIZE(116);
    WIRE_AT(4, trace_value, u32);
    WIRE_AT(12, completion, Completion);
    WIRE_AT(36, renders_done, Pointer<u32>);
    WIRE_AT(52, status, Pointer<PixelSlotStatus>);
    WIRE_AT(60, waits_for_save, Pointer<u32>);
    WIRE_AT(68, is_partial, Pointer<u32>);
    WIRE_AT(76, owner, u64);
    WIRE_AT(84, render, Pointer<RenderCommand>);
    WIRE_AT(100, saved, Pointer<kqoSavedContext>);
    WIRE_AT(112, branch, s32);
};

union ContinuePixel {
    WIRE_SIZE(92);
    WIRE_AT(4, words, Pointer<std::array<u32, 15>>);
    WIRE_AT(12, long_words, Pointer<std::array<u64, 31>>);
    WIRE_AT(28, status, Pointer<PixelSlotStatus>);
    WIRE_AT(36, owner, u64);
    WIRE_AT(44, context, KickContext);
    WIRE_AT(52, started_elsewhere, u32);
    WIRE_AT(60, trace_field, u32);
    WIRE_AT(68, saved, Pointer<kqoSavedContext>);
    WIRE_AT(76, range, Pointer<QueryRange>);
    WIRE_AT(84, trace_value, u32);
};

union FinishPixelDirect {
    WIRE_SIZE(68);
    WIRE_AT(4, status, Pointer<PixelSlotStatus>);
    WIRE_AT(12, owner, u64);
    WIRE_AT(24, no_save, u32);
    WIRE_AT(28, saved, Pointer<kqoSavedContext>);
    WIRE_AT(36, trace_value, u32);
    WIRE_AT(44, completion, Completion);
    WIRE_AT(60, branch, s32);
};

union KickCompute {
    WIRE_SIZE(68);
    WIRE_AT(12, long_words, Pointer<std::array<u64, 3>>);
    WIRE_AT(20, status, Pointer<SlotStatus>);
    WIRE_AT(28, owner, u64);
    WIRE_AT(36, context, KickContext);
    WIRE_AT(48, trace_field, u32);
    WIRE_AT(52, resume, Pointer<u32>);
    WIRE_AT(64, trace_value, u32);
};

union FinishCompute {
    WIRE_SIZE(68);
    WIRE_AT(4, status, Pointer<SlotStatus>);
    WIRE_AT(12, owner, u64);
    WIRE_AT(28, resume, Pointer<u32>); ///< set when the work was stopped
    WIRE_AT(40, trace_value, u32);
    WIRE_AT(44, completion, Completion);
    WIRE_AT(60, branch, s32);
};

// A command's size is the way to the next one.
static_assert(sizeof(Timestamps) == 36 && sizeof(WorkMark) == 20);
static_assert(sizeof(StopSlots) == 28 && sizeof(StopComputeWork) == 20);
static_assert(sizeof(KickVertex) == 92 && sizeof(FinishVertex) == 84);
static_assert(sizeof(KickPixel) == 132 && sizeof(FinishPixel) == 116);
static_assert(sizeof(ContinuePixel) == 92 && sizeof(FinishPixelDirect) == 68);
static_assert(sizeof(KickCompute) == 68 && sizeof(FinishCompute) == 68);

} // namespace graphics::wire
