// A command gets a queue of its data master.

#include "graphics/core/reports.h"
#include "graphics/core/threads.h"
#include "graphics/core/translation_cache.h"
#include "graphics/power/foreground.h"
#include "graphics/power/idle_time.h"
#include "graphics/wire/stream.h"
#include "graphics/work/arbitration.h"
#include "graphics/work/parameter_buffers.h"
#include "graphics/work/partial_render.h"
#include "graphics/work/preemption.h"
#include "graphics/work/priority.h"
#include "graphics/work/queues.h"
#include "graphics/work/stamp_signals.h"
#include "graphics/work/work_handlers.h"
#include "kernel/memory/cache.h"

namespace graphics {

namespace {

using wire::Channel, wire::Command, wire::CommandType, wire::kqoStampEntry;

/// What all types of work have, read once.
struct Work {
    // Takes any record that has these five fields, so vertex, render, continuation and compute
    // commands share one path. The channel and the entry are kept by reference, the rest is
    // copied.
    template <typename Record>
    Work(DataMaster of, Channel& in, const Record& record, kqoStampEntry& with)
        : kind(of), channel(in), entry(with), priority_class(class_of(in)), context(record.context),
          submission(record.submission), stream_size(record.stream_size), stream(record.stream),
          stamp_item(record.stamp_item) {}

    DataMaster kind;
    Channel& channel;
    kqoStampEntry& entry;
    std::uint32_t priority_class, context, submission, stream_size;
    std::uint64_t stream;
    wire::StampItem* stamp_item;
};

// Unlike a refusal, left_out makes the dispatcher complete the entry and go on to the next, so the
// row isn't held up by work that can't run.
Submission leave_out(const char* what, std::uint32_t number) {
    kqoLogPrintf("ERROR: work is left out: no %s %u", what, number);
    return Submission::left_out;
}

Submission leave_out(const Command& command) {
    return leave_out("data master here for type",
                     static_cast<std::uint32_t>(CommandType{command.type}));
}

/// The command processor will want the values of a kick at once.
void prepare_stream(const Work& work) {
    const auto* const stream = reinterpret_cast<const wire::KickVertex*>(work.stream);
    KOR_cache_clean_invalidate(stream, work.stream_size);
    switch (*reinterpret_cast<const wire::u32*>(stream) & wire::stream_command_mask) {
    case wire::KQO_CMD_KICK_VERTEX:
    case wire::KQO_CMD_KICK_PIXEL:
    case wire::KQO_CMD_CONTINUE_PIXEL:
        __builtin_prefetch(stream->words); // all kicks have them at the same place
        [[fallthrough]];
    // A compute kick has just the long words fetched; the kicks above fall through and get both.
    case wire::KQO_CMD_KICK_COMPUTE:
        __builtin_prefetch(stream->long_words);
    }
}

/// False when all queues are taken.
bool stage(const Work& work, wire::QueueTable& table) {
    const kqoPriorityTable& priority = priorities(work.kind);
    if (!choose_queue(table, priority.available_queues)) return false;
    // Cleared so that nothing of the previous work remains in fields that aren't set here, such as
    // the priority class that compute work adds.
    table.staging = {};
    // Provisional: submit replaces it with the order from kqoPriorityAddQueue. A partial render
    // isn't added to the priority table and keeps this one.
    table.staging.order = queue_order(work.priority_class, priority.sequence);
    table.staging.stream = work.stream;
    table.staging.channel.address = as_word(&work.channel);
    table.staging.ring_index = work.entry.ring_index;
    table.staging.stamp_entry.address = as_word(&work.entry);
    prepare_stream(work);
    return true;
}

/// Before the work itself is counted.
void make_room_for(const Work& work) {
    arbitrate_for(work.kind, work.priority_class);
    kqoPriorityTable& table = priorities(work.kind);
    kqoPriorityTable& compute = priorities(DataMaster::compute);
    const std::uint32_t victims = work.channel.preempts;
    // Compute work may preempt its own kind, pixel work may too unless its channel rules it out,
    // and vertex work doesn't.
    const bool may_preempt = work.kind == DataMaster::compute ||
                             (work.kind == DataMaster::pixel && work.channel.never_preempts != 1);
    if (may_preempt && has_only(table, victims)) kqoPreemptCheck(table, work.kind);
    // Graphics work ends here, after its turn against compute. What follows is for compute work,
    // which is held while more urgent vertex or pixel work is in flight.
    if (work.kind != DataMaster::compute) return kqoPreemptCompute(compute, victims);
    const std::uint32_t graphics = priorities(DataMaster::vertex).in_flight_classes |
                                   priorities(DataMaster::pixel).in_flight_classes;
    if (graphics & more_urgent_than(work.priority_class)) hold_compute(compute);
}

/// `prepare` is what the type of work needs in the staging area or before it runs.
template <typename Preparation>
Submission submit(const Work& work, Preparation prepare) {
    if (work.context >= wire::context_id_count) return leave_out("GPU context", work.context);
    wire::StampList* const list = work.channel.stamp_list;
    // This comes before the search for a queue, so refused work may have its item queued already.
    // On the next try kqoQueueStampItem finds it in the list and returns.
    if (list && work.stamp_item) kqoQueueStampItem(*list, *work.stamp_item);
    refresh_context(work.context);
    wire::QueueTable& table = queue_table(work.kind);
    const bool has_queue = stage(work, table);
    // Runs even when no queue was free, so a preparation has to bear being repeated when the
    // refused work comes again.
    prepare(table.staging);
    if (!has_queue) return Submission::refused;

    kqoPriorityTable& priority = priorities(work.kind);
    table.staging.order = kqoPriorityAddQueue(priority, work.channel, work.kind, table.chosen);
    // The staging area must be complete by now, with the final order in it.
    kqoPublishQueue(table, work.submission);
    // The GPU is at work by now: there is time for the books.
    kqoAccountActiveTime(true, work.priority_class);
    end_idle_period(work.kind);
    make_room_for(work);
    // Counted last, so that make_room_for doesn't find this work among those in flight.
    count_submission(priority, work.channel);
    return Submission::accepted;
}

Submission submit(const Work& work) {
    return submit(work, [](wire::QueueEntry&) {});
}

void carry_out_attachment(kqoStampEntry& entry) {
    constexpr std::uint64_t done = 1;
    const std::uint64_t address = entry.attached;
    if (address == 0 || (address & done)) return;
    const Command& record = *reinterpret_cast<const Command*>(address);
    if (record.type == CommandType::set_up_parameter_buffer)
        kqoSetUpParameterBuffer(record.update);
    else
        kqoUpdateParameterBuffer(record.update);
    // Bit 0 of the address records that the update was made: 0x1000 becomes 0x1001. A vertex entry
    // that is refused and submitted again then doesn't repeat it.
    entry.attached = address | done;
}

/// The render runs without being counted: the graph and the priority table see only the final one.
Submission start_partial_render(Channel& channel, wire::RenderCommand& render,
                                kqoStampEntry& entry) {
    const Work work(DataMaster::pixel, channel, render, entry);
    if (work.context >= wire::context_id_count) return leave_out("GPU context", work.context);
    refresh_context(work.context);
    release_queue_entries(work.kind);
    wire::QueueTable& table = queue_table(work.kind);
    if (!stage(work, table)) return Submission::refused;
    render.started = 1;
    // The slot is in the bits above the mark: 3 gives slot 1. Its wait and its count are set up
    // before the queue is published, as the render may run from that moment on.
    const std::uint32_t vertex_slot = entry.partial_render >> 1;
    wait_for_partial_render(vertex_slot, &render);
    pixel_record().partial_renders[vertex_slot].deferred += 1;
    end_idle_period(work.kind);
    kqoPublishQueue(table, work.submission);
    make_room_for(work);
    // This isn't a refusal, so start_early takes the request as met, while the entry stays
    // undispatched for the final render.
    return Submission::deferred;
}

} // namespace

Submission kqoStartVertexWork(Channel& channel, Command& command, kqoStampEntry& entry) {
    carry_out_attachment(entry);
    if (command.type != CommandType::vertex) return leave_out(command);
    const wire::VertexCommand& vertex = command.vertex;
    wire::ParameterBuffer* const buffer = vertex.parameter_buffer;
    const std::uint32_t index = vertex.parameter_buffer_index;
    if (!buffer || index >= wire::no_buffer) return leave_out("parameter buffer", index);
    return submit({DataMaster::vertex, channel, vertex, entry}, [&](wire::QueueEntry&) {
        // The lock is held over all three changes, so no other holder of it sees the buffer half
        // set up.
        const kor_lock_guard guard(kqoInterruptLock);
        buffer->index = index;
        kqoBindParameterBuffer(*buffer, index);
        vertex.saved_context->total_pages = 0;
    });
}

Submission kqoStartPixelWork(Channel& channel, Command& command, kqoStampEntry& entry) {
    if (!kqoCanStartWork(DataMaster::pixel)) return Submission::refused;
    const CommandType type = command.type;
    // Work of another type than a render does nothing as a partial render, and the request is
    // taken as met.
    if (entry.partial_render & 1)
        return type == CommandType::render ? start_partial_render(channel, command.render, entry)
                                           : Submission::deferred;
    if (type == CommandType::render)
        return submit({DataMaster::pixel, channel, command.render, entry});
    if (type != CommandType::continuation) return leave_out(command);
    return submit({DataMaster::pixel, channel, command.continuation, entry});
}

Submission kqoStartComputeWork(Channel& channel, Command& command, kqoStampEntry& entry) {
    // Something may hang, and is given up when all others have ended.
    if (firmware_status().state != wire::FirmwareStatus::normal) return Submission::refused;
    if (command.type != CommandType::compute) return leave_out(command);
    return submit({DataMaster::compute, channel, command.compute, entry},
                  [&](wire::QueueEntry& staging) {
                      // The class comes from the command here, not from the channel. It is set in
                      // the preparation because stage clears the staging area first.
                      staging.priority_class = command.compute.priority_class;
                  });
}

} // namespace graphics
