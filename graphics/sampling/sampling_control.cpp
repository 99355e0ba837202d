/*
 * Carries out what the host's control queue asks of the sampler, by editing the sampling record
 * that the thread and the timeline block work from. A change of settings first brings both to rest
 * with disable(), then edits the record under the command lock; sampling stays off until
 * start_sampling(). The order of requests matters: set_sample_buffers() also clears mode, flags,
 * options and interval, so configure_sampling() has to follow it. New counters and selections
 * reach the GPU with the next start.
 */
#include "graphics/sampling/sampling_control.h"

#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"
#include "graphics/sampling/counters.h"
#include "graphics/sampling/sampler.h"
#include "graphics/sampling/timeline.h"
#include "kernel/memory/cache.h"

#include <algorithm>
#include <cstring>

namespace graphics {

namespace {

wire::SamplingRecord& sampling() { return kqoInitRecord->sampling; }

/// Nothing may change while somebody samples. The thread needs the command lock to come to rest;
/// the timeline block writes into the host's buffer until it is told to stop, with its old
/// settings.
void disable() {
    // To be called without the command lock, since the thread needs it to leave its loop; the
    // callers take it afterwards.
    sampling().enabled = 0;
    stop_sampler();
    const kor_lock_guard guard(kqoCommandLock);
    pause_timeline();
}

void forget_settings() {
    // Equal offsets mean an empty ring, and without a mode Ring::has_room() lets nothing in until
    // the next configuration.
    kqoFirmwareArea->sample_read_offset = 0;
    kqoFirmwareArea->sample_write_offset = 0;
    sampling().mode = wire::SamplingMode::none;
    sampling().flags = 0;
    sampling().options = 0;
    sampling().interval = 0;
}

void describe(wire::TimelineBlock& block, const wire::TimelineDescriptor& descriptor,
              const wire::ControlEntry& entry) {
    block.buffer = descriptor.buffer;
    block.buffer_size = descriptor.buffer_size;
    block.context = entry.timeline_context;
    block.option = entry.timeline_option;
    block.positions[0] = descriptor.first_position;
    block.positions[1] = descriptor.second_position;
    // The block keeps its positions up to date where the host can read them.
    block.descriptors[0] = as_word(&descriptor.first_position);
    block.descriptors[1] = as_word(&descriptor.second_position);
}

} // namespace

void set_sample_buffers(const wire::ControlEntry& entry) {
    disable();
    const kor_lock_guard guard(kqoCommandLock);
    wire::SamplingRecord& record = sampling();
    const std::uint64_t before = record.saved_values;
    // The old values go out of the cache while the record still has their address and size; the
    // lines below overwrite both.
    if (entry.saved_values == 0 && before)
        KOR_cache_clean_invalidate(reinterpret_cast<const void*>(before), record.saved_values_size);
    record.ring = entry.sample_ring;
    record.ring_size = entry.sample_ring_size;
    record.saved_values = entry.saved_values;
    record.saved_values_size = entry.saved_values_size;
    forget_settings();
    trace(TraceCode::sample_buffers, record.ring, record.ring_size, record.saved_values,
          record.saved_values_size);
}

void configure_sampling(const wire::ControlEntry& entry) {
    disable();
    const kor_lock_guard guard(kqoCommandLock);
    forget_settings();
    wire::SamplingRecord& record = sampling();
    const std::uint32_t interval = entry.sampling_interval;
    record.mode = entry.sampling_mode;
    record.flags = entry.sampling_flags;
    record.options = entry.sampling_options;
    trace(TraceCode::sampling_configured, record.mode, record.flags, record.options, interval);
    // Multiplied in 64 bits and capped, since a product that wrapped at 32 bits would turn a long
    // interval into a short one.
    record.interval = static_cast<std::uint32_t>(
        std::min<std::uint64_t>(std::uint64_t{interval} * ticks_per_microsecond, ~0u));
}

void start_sampling() {
    const kor_lock_guard first(kqoInterruptLock); // the timeline's address space may be stale
    const kor_lock_guard guard(kqoCommandLock);
    wire::SamplingRecord& record = sampling();
    const bool by_thread = record.options & wire::sampling_option::by_thread;
    if (record.enabled) return; // the timeline would write over what it has written
    // The ring is required even when the timeline block samples, as ends of work still put the
    // firmware's entries there. The block needs a buffer of its own besides.
    if (!record.ring || (!by_thread && !record.blocks[0].buffer)) return;
    // Goes ahead of the counter block, because this writes 0 to the interval register, which
    // kqoStartCounterBlock() may then fill.
    kqoSetUpCounters();
    if (!by_thread)
        kqoStartCounterBlock();
    else if (record.flags & wire::sampling_flag::deferred)
        kqoSampler.deferred_start = true;
    trace(TraceCode::sampling_started, !by_thread);
    record.enabled = 1;
}

void stop_sampling() {
    // Settings, lists and buffers stay in the record, and the timeline's positions are saved
    // there, so a later start goes on from them.
    disable();
    const kor_lock_guard guard(kqoCommandLock);
    trace(TraceCode::sampling_stopped);
}

void load_counters() {
    disable();
    const kor_lock_guard guard(kqoCommandLock);
    // Read once, so that the check and the copy work with the same number.
    const std::uint32_t wanted = kqoFirmwareArea->counter_count;
    if (wanted > wire::most_counters)
        kqoLogPrintf("ERROR: %u counters, of which %u count", wanted, wire::most_counters);
    const std::uint32_t count = std::min(wanted, wire::most_counters);
    std::copy_n(kqoFirmwareArea->counters.begin(), count, sampling().counters.begin());
    sampling().counter_count = count;
    trace(TraceCode::counters_loaded, count);
}

void load_timeline_blocks(const wire::ControlEntry& entry) {
    disable();
    const kor_lock_guard guard(kqoCommandLock);
    const auto* const descriptors = reinterpret_cast<const wire::TimelineDescriptor*>(
        entry.timeline_descriptors & wire::timeline_address_mask);
    // A null address counts as no descriptors: the loop then empties every block, and
    // start_sampling() refuses a timeline without a buffer.
    const std::uint32_t count =
        descriptors ? std::min<std::uint32_t>(entry.timeline_count, wire::timeline_block_count) : 0;
    trace(TraceCode::timeline_blocks, count);
    for (std::uint32_t i = 0; i < wire::timeline_block_count; ++i) {
        wire::TimelineBlock& block = sampling().blocks[i];
        // Stops short of the selects, which come from load_block_selections() and survive a new
        // set of buffers.
        std::memset(&block, 0, offsetof(wire::TimelineBlock, selects));
        if (i < count && descriptors[i].buffer) describe(block, descriptors[i], entry);
        trace(TraceCode::timeline_block, i, block.buffer, block.buffer_size);
    }
}

void load_block_selections() {
    disable();
    const kor_lock_guard guard(kqoCommandLock);
    for (std::uint32_t i = 0; i < wire::timeline_block_count; ++i) {
        const wire::BlockSelection& selection = kqoFirmwareArea->block_selections[i];
        wire::TimelineBlock& block = sampling().blocks[i];
        const std::uint32_t wanted = selection.count;
        if (wanted > wire::most_selects)
            kqoLogPrintf("ERROR: %u selections for block %u", wanted, i);
        const std::uint32_t count = std::min(wanted, wire::most_selects);
        // Selects beyond the new count keep their old content: a list of 3 after one of 5 leaves
        // two behind, which select_count keeps out of the registers.
        std::copy_n(selection.selects.begin(), count, block.selects.begin());
        block.select_count = count;
        trace(TraceCode::block_selection, i, count);
    }
}

} // namespace graphics
