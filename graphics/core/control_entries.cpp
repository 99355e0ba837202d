/*
 * Carries out the host's control entries: handle_control_entry picks a handler by type, either one
 * of the local ones or one from the sampling, power and cache code. An out-of-range context to
 * load, a bad vertex slot or an answer without a request is logged and dropped. Work for other
 * threads is handed over as event bits. Loading a context and growing a parameter buffer happen
 * under kqoInterruptLock.
 */
#include "graphics/core/control_entries.h"

#include "graphics/core/events.h"
#include "graphics/core/exceptions.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"
#include "graphics/core/translation_cache.h"
#include "graphics/power/power_up.h"
#include "graphics/sampling/sampling_control.h"
#include "graphics/work/data_master_events.h"
#include "graphics/work/parameter_buffers.h"
#include "graphics/work/stamps.h"

namespace graphics {

namespace {

using wire::ControlEntry;

void kqoLoadContext(const ControlEntry& entry) {
    const std::uint32_t context = entry.context;
    if (context >= wire::context_id_count) {
        kqoLogPrintf("ERROR: no GPU context %u", context);
        return;
    }
    // Held to the end of the function, so that other holders of the lock see the load, the copied
    // translation word and the invalidation as one step.
    const kor_lock_guard guard(kqoInterruptLock);
    load_context(context);
    (*kqoInitRecord->translation_words)[context] = (*kqoFirmwareArea->translation_words)[context];
    invalidate_context(context);
}

/// A vertex slot waits for memory.
void answer_out_of_memory(const ControlEntry& entry) {
    using OutOfMemory = wire::VertexRecord::OutOfMemory;
    const std::uint32_t slot = entry.answer_slot;
    if (slot >= vertex_record().slots.size()) {
        kqoLogPrintf("ERROR: no vertex slot %u", slot);
        return;
    }
    // Stays 0 when the host refuses or the slot has no parameter buffer; the trace below shows it.
    std::uint32_t grown = 0;
    const std::uint32_t answer = entry.answer;
    if (answer) {
        refresh_context(entry.answer_context);
        const kor_lock_guard guard(kqoInterruptLock);
        if (wire::ParameterBuffer* const buffer = parameter_buffer_of(slot))
            grown = kqoGrowParameterBuffer(*buffer, entry.answer_context);
    }
    // The host's answer alone decides here: nonzero resumes the slot, zero makes it render with
    // what it has.
    answer_vertex_slot(slot, answer ? OutOfMemory::resume : OutOfMemory::render);
    trace(TraceCode::host_answered_for_memory, answer, entry.answer_trace, grown);
    kqoPostEvent(kqoInterruptEvents, interrupt_event::vertex_slots);
}

void finish_request(const ControlEntry& entry) {
    wire::Channel* const channel = entry.finished;
    // Both counters are checked before either is lowered, because they would wrap below 0.
    if (!channel || channel->host_requests == 0 || kqoStamps.host_requests == 0) {
        kqoLogPrintf("ERROR: answer without a request, channel %p", static_cast<void*>(channel));
        return;
    }
    const std::uint32_t count = channel->host_requests - 1;
    channel->host_requests = count;
    --kqoStamps.host_requests;
    trace(TraceCode::request_finished, channel, count, entry.finish_trace);
    // The queue is kicked only by the channel's last answer: with 2 requests open, the first
    // leaves 1 and returns, the second reaches 0 and posts the event.
    if (count != 0) return;
    const std::uint32_t queue = entry.kick;
    // Any value other than 1 or 2 means queue 0.
    kqoPostEvent(kqoMainEvents, queue == 1   ? main_event::queue_1
                                : queue == 2 ? main_event::queue_2
                                             : main_event::queue_0);
}

void set_power_down(const ControlEntry& entry) {
    refresh_options(); // what the shared area says by now is older
    kqoOptions.power_down = entry.power_down;
    if (!kqoOptions.power_down) KQOAInitSequence();
}

} // namespace

void handle_control_entry(const ControlEntry& entry) {
    using wire::Control;
    // There is no default case, so a type outside the enumeration falls through the switch without
    // effect.
    switch (static_cast<Control>(std::uint32_t{entry.type})) {
    case Control::load_context:
        return kqoLoadContext(entry);
    case Control::set_sample_buffers:
        return set_sample_buffers(entry);
    case Control::configure_sampling:
        return configure_sampling(entry);
    case Control::start_sampling:
        return start_sampling();
    case Control::stop_sampling:
        return stop_sampling();
    case Control::load_counters:
        return load_counters();
    case Control::load_timeline_blocks:
        return load_timeline_blocks(entry);
    case Control::load_block_selections:
        return load_block_selections();
    case Control::answer_out_of_memory:
        return answer_out_of_memory(entry);
    case Control::finish_request:
        return finish_request(entry);
    case Control::set_power_down:
        return set_power_down(entry);
    case Control::post_power_event_12:
        return post(PowerEvent::host_request_12);
    case Control::post_power_event_13:
        return post(PowerEvent::host_request_13);
    case Control::clean_cache:
        return clean_whole_cache();
    case Control::nothing:
        return;
    }
}

} // namespace graphics
