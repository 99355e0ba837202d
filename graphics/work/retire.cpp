// Work that is done goes back to the host.

#include "graphics/core/reports.h"
#include "graphics/core/threads.h"
#include "graphics/work/arbitration.h"
#include "graphics/work/contexts.h"
#include "graphics/work/parameter_buffers.h"
#include "graphics/work/priority.h"
#include "graphics/work/queues.h"
#include "graphics/work/stamp_signals.h"
#include "graphics/work/work_handlers.h"
#include "kernel/memory/cache.h"

#include <algorithm>
#include <utility>

namespace graphics {

namespace {

using wire::Channel, wire::Command, wire::kqoStampEntry;

/// The host may read it, and use the memory for something else.
template <typename Record>
void hand_back(const Record& record) {
    // Cleaning brings our last writes to memory, and invalidating keeps old cache lines from
    // hiding what the host writes next. So this has to follow the last access to the record.
    KOR_cache_clean_invalidate(&record, sizeof record);
}

void hand_stream_back(const auto& work) {
    KOR_cache_clean_invalidate(reinterpret_cast<const void*>(std::uint64_t{work.stream}),
                               work.stream_size);
}

// Retiring one entry after another for the same row needs this only once. retire_row clears the
// flag with the rest of the row.
void release_queues_once(Retirement::Row& row, DataMaster kind) {
    if (std::exchange(row.has_released_queues, true)) return;
    // Where the GPU may be switched off, that starts the idle periods.
    if (release_queue_entries(kind) && !kqoOptions.power_down) become_idle(kind);
}

bool waits_for_host(const Channel& channel) {
    if (channel.host_requests) trace(TraceCode::waits_for_host, &channel);
    return channel.host_requests != 0;
}

// The common end of all retirements. Time and entries add up over the row, while the ring index is
// overwritten, so that retire_row finds the last one.
template <typename Record>
void retire(Retirement::Row& row, DataMaster kind, const Record& work, const kqoStampEntry& entry) {
    if (wire::StampItem* const item = work.stamp_item)
        attach_stamp(*item, kind, work.context, work.stamp);
    row.ring_index = entry.ring_index;
    row.gpu_time += work.gpu_time;
    ++row.entries;
    // The stream's address and size are read from the record, so the stream goes first and the
    // record last.
    if (kind != DataMaster::compute) hand_stream_back(work);
    hand_back(work);
}

// The buffer may be null; then only the page count is raised. A requested reset is carried out
// first and clears its own flag: with a maximum of 40 and 12 pages now, the result is 12 after a
// reset and 40 without one.
void update_statistics(wire::WorkRecord& geometry, const wire::ParameterBuffer* buffer) {
    const std::uint32_t pages = count_pages(geometry);
    if (wire::RenderStatistics* const statistics = geometry.statistics) {
        if (statistics->reset)
            for (wire::u32* const count :
                 {&statistics->most_pages, &statistics->most_pages_in_use, &statistics->restores,
                  &statistics->resumes, &statistics->reset})
                *count = 0;
        const auto raise = [](wire::u32& most, std::uint32_t value) {
            most = std::max<std::uint32_t>(most, value);
        };
        raise(statistics->most_pages, pages);
        if (buffer) raise(statistics->most_pages_in_use, buffer->pages_in_use);
    }
    hand_back(geometry);
}

/// When its last render is done.
void reclaim(wire::ParameterBuffer& buffer, std::uint32_t submission) {
    // Equal counts mean that no submitted render is outstanding. A buffer without a submission
    // counter isn't reclaimed here.
    const wire::u32* const submitted = buffer.renders_submitted;
    if (!submitted || *submitted != buffer.renders_done) return;
    trace(TraceCode::buffer_reclaimed, submission, buffer.trace_value, buffer.index);
    {
        const kor_lock_guard guard(kqoInterruptLock);
        KQOParameterBufferCleanup(&buffer);
    }
    // After the cleanup, so that whatever it changes in the buffer reaches memory too.
    hand_back(buffer);
}

// Both refusals come before the row is touched, so the same entry can be tried again later without
// being counted twice.
bool retire_render(Retirement& retirement, Channel& channel, wire::RenderCommand& render,
                   const kqoStampEntry& entry) {
    if (waits_for_host(channel)) return false;
    if (render.partial_renders && render.ask_host && !render.host_was_asked) {
        // Remembered in the command itself: on the next attempt this block is passed over and the
        // host isn't asked a second time.
        render.host_was_asked = 1;
        ask_host_about(channel, render.stamp, Request::partial_renders);
        trace(TraceCode::partial_renders_told, &channel, render.submission, render.partial_renders);
        return false;
    }
    wire::ParameterBuffer* const buffer = render.parameter_buffer;
    // A run of renders with one buffer checks it only when the buffer changes or the row ends.
    // This must come before the row's submission is overwritten, because the trace wants the one
    // that belongs to the old buffer.
    if (wire::ParameterBuffer* const last = retirement.row.parameter_buffer; last && last != buffer)
        reclaim(*last, retirement.row.submission);
    retirement.row.submission = render.submission;
    retirement.row.parameter_buffer = buffer;
    // Kept outside the row, so the sum survives retire_row and reaches end_retirement.
    retirement.partial_renders += render.partial_renders;
    pixel_record().retired += 1;
    if (wire::WorkRecord* const geometry = render.saved_context)
        update_statistics(*geometry, buffer);
    // Last, because it hands the render back, and everything above still reads it.
    retire(retirement.row, DataMaster::pixel, render, entry);
    return true;
}

} // namespace

// Vertex work has nothing to ask the host, so it is never refused and the channel isn't needed.
bool kqoRetireVertexWork(Retirement& retirement, Channel&, Command& command,
                         const kqoStampEntry& entry) {
    release_queues_once(retirement.row, DataMaster::vertex);
    retirement.row.submission = command.vertex.submission;
    vertex_record().retired += 1;
    retire(retirement.row, DataMaster::vertex, command.vertex, entry);
    return true;
}

bool kqoRetirePixelWork(Retirement& retirement, Channel& channel, Command& command,
                        const kqoStampEntry& entry) {
    release_queues_once(retirement.row, DataMaster::pixel);
    if (command.type == wire::CommandType::render)
        return retire_render(retirement, channel, command.render, entry);
    // A continuation isn't counted as retired work and leaves the row's submission as it was.
    retire(retirement.row, DataMaster::pixel, command.continuation, entry);
    return true;
}

// The queues are released even if the entry is then refused, since their streams have ended either
// way.
bool kqoRetireComputeWork(Retirement& retirement, Channel& channel, Command& command,
                          const kqoStampEntry& entry) {
    release_queues_once(retirement.row, DataMaster::compute);
    if (waits_for_host(channel)) return false;
    retirement.row.submission = command.compute.submission;
    compute_record().retired += 1;
    retire(retirement.row, DataMaster::compute, command.compute, entry);
    return true;
}

// Settles the entries that were retired for one channel. The row is emptied first, so the next
// channel starts with no sums, no buffer and its queues not yet released. Without a retired entry
// there is nothing to charge and the ring stays where it is.
void retire_row(Retirement& retirement, Channel& channel, DataMaster kind) {
    const Retirement::Row row = std::exchange(retirement.row, {});
    if (row.entries == 0) return;
    kqoPriorityTable& table = priorities(kind);
    // Rounds to the nearest: if a microsecond had 10 ticks, 14 ticks would give 19 / 10 = 1 and 15
    // would give 2.
    const auto microseconds = static_cast<std::uint32_t>(
        (row.gpu_time + ticks_per_microsecond / 2) / ticks_per_microsecond);
    kqoPriorityCharge(table, kind, microseconds, channel, row.entries);
    kqoPriorityRetire(table, channel, row.entries);
    if (row.parameter_buffer) reclaim(*row.parameter_buffer, row.submission);
    update_usage(kind);
    arbitrate_for(kind, class_of(channel));

    wire::RingDescriptor& ring = *channel.ring;
    // One past the last retired entry, going round at the end: in a ring of 256, index 12 gives 13
    // and 255 gives 0.
    ring.read_position = row.ring_index + 1 < ring.size ? row.ring_index + 1 : 0;
    // Fetched before the channel may be handed back; after that only this pointer and the local
    // row are used.
    wire::StampList* const list = channel.stamp_list;
    // A channel with outstanding work or a place in the table is still in use here, so it isn't
    // given up yet.
    if (!channel.outstanding && !channel.in_table) hand_back(channel);
    if (list) kqoSignalStamps(*list, row.submission);
}

// Called after the last row, as the sum covers all rows of the retirement.
void end_retirement(const Retirement& retirement) {
    if (retirement.partial_renders)
        kqoStatsAdd(Statistics::partial_renders, retirement.partial_renders);
}

} // namespace graphics
