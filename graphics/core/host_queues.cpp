#include "graphics/core/host_queues.h"

#include "arch/processor.h"
#include "graphics/core/control_entries.h"
#include "graphics/core/events.h"
#include "graphics/core/mapping.h"
#include "graphics/core/reports.h"
#include "graphics/core/shared.h"
#include "graphics/core/threads.h"
#include "graphics/power/foreground.h"
#include "graphics/power/power_up.h"
#include "graphics/recovery/progress_check.h"
#include "graphics/sampling/sampler.h"
#include "graphics/work/priority.h"
#include "graphics/work/stamps.h"
#include "graphics/work/work_handlers.h"
#include "kernel/memory/cache.h"

#include <algorithm>

namespace graphics {

namespace {

/// How far a queue had come when the pass began: what the host adds meanwhile is the next pass's.
template <typename Entry>
class Pass {
  public:
    explicit Pass(const wire::Ring<Entry>& ring)
        : control_(*ring.control), entries_(ring.records), read_(control_.read),
          end_(control_.write) {
        arch::memory_barrier(); // whatever is read from now on is no older than the index
        if (read_ < wire::ring_size && end_ < wire::ring_size) return;
        kqoLogPrintf("ERROR: host queue at %u of %u", read_, end_);
        end_ = read_;
    }

    /// For the trace.
    std::uint32_t indices() const { return read_ << 16 | (end_ & 0xffff); }

    /// True when entries are left.
    template <typename Handler>
    bool serve(std::uint32_t most, Handler handler) {
        for (; read_ != end_ && most != 0; --most) {
            const Entry entry = entries_[read_];
            handler(entry);
            read_ = wire::next_index(read_);
            control_.read = read_;
        }
        return read_ != end_;
    }

  private:
    wire::RingControl& control_;
    const Entry* entries_;
    std::uint32_t read_, end_;
};

void take_work(const wire::WorkEntry& entry, DataMaster kind) {
    wire::Channel* const channel = entry.channel;
    if (entry.kind != static_cast<std::uint32_t>(kind) || !channel) return;
    if (entry.invalidate) KOR_cache_clean_invalidate(channel, sizeof *channel);
    const std::uint32_t position = entry.write_position;
    kqoPriorityInsert(priorities(kind), *channel);
    trace(TraceCode::work_taken, kind, channel, position);
    channel->write_position = position;
    channel->ring->write_position = position;
    channel->ring_busy = 1;
    kqoConsumeChannels(channel, entry.row, kind);
}

/// Data masters that could take another queue.
std::uint32_t open_data_masters() {
    const auto is_open = [](const wire::QueueTable& table) { return table.busy_entries != 0xffff; };
    const bool vertex = is_open(vertex_record().queues) && !(kqoPowerState & power_state::draining);
    return vertex | is_open(pixel_record().queues) << 1 | is_open(compute_record().queues) << 2;
}

void keep_data_masters_busy() {
    while (stamps_can_progress(open_data_masters()) && kqoCanStartWork(DataMaster::pixel) &&
           run_stamp_passes() && !kqoStamps.run_again) {
    }
}

void set_busy(bool busy) {
    kqoFirmwareArea->busy = busy;
    arch::barrier();
}

/// Answers which work queues (bit n: data master n) have more than belongs into one pass.
std::uint32_t serve_queues() {
    Pass<wire::WorkEntry> work[] = {Pass(kqoInitRecord->work_queues[0]),
                                    Pass(kqoInitRecord->work_queues[1]),
                                    Pass(kqoInitRecord->work_queues[2])};
    // Last, so that no work is taken without what the host has ordered for it before.
    Pass control(kqoInitRecord->control_queue);
    trace(TraceCode::host_queues, control.indices(), work[0].indices(), work[1].indices(),
          work[2].indices());
    kqoProcessMapRequests();
    control.serve(wire::ring_size, handle_control_entry);

    // The main thread has decisions to make between bursts.
    constexpr std::uint32_t most[] = {10, 10, 2};
    std::uint32_t left = 0;
    for (const DataMaster kind : all_data_masters) {
        const auto index = static_cast<std::size_t>(kind);
        const auto take = [kind](const wire::WorkEntry& entry) { take_work(entry, kind); };
        left |= std::uint32_t{work[index].serve(most[index], take)} << index;
    }
    return left;
}

void process() {
    KQOAInitSequence();
    if (has_failed()) return;
    set_busy(true);
    const std::uint32_t left = serve_queues();
    let_sampler_finish();
    kqoAccountActiveTime(false, 0);
    keep_data_masters_busy();
    if (!has_progress_checks()) release_compute();
    if (kqoStamps.run_again || left != 0) kqoPostEvent(kqoMainEvents, main_event::all_queues);
    if (kqoStamps.run_again) arch::relax(); // a barrier is being polled
    kqoStamps.run_again = false;
    kqoAccountActiveTime(false, 0);
    set_busy(false);
}

} // namespace

void kqoProcessHostQueue(std::uint32_t queue, std::uint32_t*) {
    trace(TraceCode::main_event_begins, queue);
    if ((kqoPowerState & power_state::off) && !has_failed()) post(PowerEvent::power_up_requested);
    // The answer that stalled vertex work waits for may come with any kick.
    if (kqoCanStartWork(DataMaster::pixel))
        process();
    else
        trace(TraceCode::host_queue_waits, queue, power_record().duty_mode,
              power_record().duty_phase, firmware_status().state);
    trace(TraceCode::main_event_ends, queue);
}

} // namespace graphics
