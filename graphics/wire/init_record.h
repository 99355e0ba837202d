#pragma once
// The record from which everything else is found that host and firmware share.

#include "graphics/wire/data_master.h"
#include "graphics/wire/host_queue.h"
#include "graphics/wire/parameter_buffer.h"
#include "graphics/wire/reports.h"
#include "graphics/wire/sampling.h"

#include <array>

namespace graphics::wire {

union PowerRecord;
union HostConfig;

/// How the firmware is.
union FirmwareStatus {
    enum State : std::uint32_t { normal, stopping, failed };
    WIRE_SIZE(64);
    WIRE_AT(0, state, u32);
    WIRE_AT(4, stop_requested, u32); ///< by the host
    // How often the firmware has failed, and who was stopped then.
    WIRE_AT(8, vertex_failures, u32);
    WIRE_AT(12, pixel_failures, u32);
    WIRE_AT(16, compute_failures, u32);
    WIRE_AT(20, failures, u32);
    // What the latest failure is about.
    WIRE_AT(24, hang_valid, u32);
    WIRE_AT(28, hang_sequence, u32);
    WIRE_AT(32, slot_valid, u32);
    WIRE_AT(36, slot, u32); ///< all ones: none
    WIRE_AT(40, fault_valid, u32);
    WIRE_AT(44, data_master, u32); ///< or the class of the GPU's fault
};

/// How busy the GPU has been, for a firmware that starts warm.
union UtilisationRecord {
    WIRE_SIZE(136);
    WIRE_AT(0, valid, u32);
    WIRE_AT(4, data_masters, std::array<std::byte, 96>);
    WIRE_AT(100, whole, std::array<std::byte, 32>);
};

/// The firmware's own channel, for commands that stop data masters.
union ControlChannel {
    WIRE_SIZE(1960 - 248);
    WIRE_AT(0, queues, QueueTable);
    WIRE_AT(1512, stream, std::array<std::byte, 64>);
};

inline constexpr std::size_t context_id_count = 64; ///< address spaces of the GPU

union InitRecord {
    WIRE_SIZE(25664);
    WIRE_AT(0, work_queues, std::array<Ring<WorkEntry>, 3>);
    WIRE_AT(48, control_queue, Ring<ControlEntry>);
    WIRE_AT(64, events, Ring<EventRecord>);
    WIRE_AT(80, log, Ring<LogDescriptor>); ///< one ring after the other, by context
    WIRE_AT(96, trace, Ring<TraceRecord>);
    WIRE_AT(112, statistics, Ring<StatisticsRecord>);
    WIRE_AT(208, vertex, Pointer<VertexRecord>);
    WIRE_AT(216, pixel, Pointer<PixelRecord>);
    WIRE_AT(224, compute, Pointer<ComputeRecord>);
    WIRE_AT(232, power, Pointer<PowerRecord>);
    WIRE_AT(240, status, Pointer<FirmwareStatus>);
    WIRE_AT(248, control_channel, ControlChannel);
    WIRE_AT(1960, utilisation, Pointer<UtilisationRecord>);
    WIRE_AT(1976, host_config, Pointer<HostConfig>);
    /// By context, as the GPU knows them.
    WIRE_AT(1984, translation_words, Pointer<std::array<u32, context_id_count>>);
    WIRE_AT(1992, log_payloads, Pointer<LogPayload>); ///< ring_size for each context
    WIRE_AT(2024, log_sequences, std::array<u32, context_count>);
    WIRE_AT(2048, log_serials, std::array<u32, context_count>);
    WIRE_AT(2092, parameter_descriptors_gpu, u64); ///< where the GPU finds the table below
    WIRE_AT(2100, parameter_descriptors, Pointer<BufferDescriptor>); ///< no_buffer of them
    WIRE_AT(2112, sampling, SamplingRecord);
};
static_assert(sizeof(InitRecord) == 25664 && sizeof(SamplingRecord) == 25664 - 2112);

} // namespace graphics::wire
