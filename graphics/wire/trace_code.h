#pragma once

#include <cstdint>

namespace graphics::wire {

/// What a trace record tells of. Bits 8 to 12 are the category, which the host switches on and off.
/// Its command streams may write codes of their own.
enum class TraceCode : std::uint32_t {
    // Work on the hardware.
    vertex_kicked = 0x00,
    vertex_finished,
    vertex_stopped,
    vertex_without_memory,
    pixel_kicked,
    pixel_finished,
    pixel_saved,
    compute_kicked,
    compute_finished,
    vertex_stamp = 0x0a,
    pixel_stamp = 0x0c,
    compute_stamp = 0x0e,
    buffer_set_up,
    buffer_updated,
    vertex_stop,
    vertex_context,
    pixel_stop,
    pixel_context,
    compute_stop,
    compute_context,
    pixel_collected,
    compute_discarded,
    compute_hangs,
    request_finished,
    waits_for_host,
    vertex_goes_on,
    translation_invalidated,
    buffer_reclaimed,
    host_asked_for_memory,
    host_answered_for_memory,
    vertex_taken_back = 0x25,
    pixel_taken_back,
    stamps_told = 0x28,
    vertex_times = 0x2a,
    pixel_times,
    compute_times,
    partial_renders_told,
    pixel_pages_freed = 0x2f,
    vertex_aborted,

    // The threads' events.
    main_event_begins = 0x100,
    main_event_ends,
    interrupt_step_begins,
    interrupt_step_ends,
    idle_powers_down,
    progress_check_begins,
    progress_check_ends,
    stamp_attached = 0x10a,
    stamps_complete,
    stamps_leave_list = 0x10d,
    hang_check = 0x110,
    work_taken,
    host_queues,
    recovery_step_begins,
    recovery_step_ends,
    idle_stays_on = 0x11a,
    dropped_records = 0x11c,

    // Power.
    performance_state = 0x200,
    local_power,
    energy,
    guard_time_begins,
    guard_time_cancelled,
    host_queue_waits = 0x207,
    controllers,
    power_limit,
    host_limits,
    power_event_begins,
    power_event_ends,
    performance_limit = 0x20f,
    host_power = 0x212,

    // Queues of commands.
    control_command = 0x401,
    queue_published = 0x403,
    no_free_queue = 0x406,
    new_work_held,

    // Who goes first.
    cost = 0x502,
    preempted_by_class = 0x509,
    preempted_by_cost,
    compute_held = 0x50c,

    // Performance counters.
    mark_begins = 0x600,
    mark_ends,
    sample_buffers,
    sampling_configured,
    sampling_started,
    sampling_stopped,
    counters_loaded,
    counters_set_up,
    sample,
    timeline_blocks,
    timeline_block,
    block_selection,
};

} // namespace graphics::wire
