// Commands that tell the host what runs when: times, trace records, marks for the counters.

#include "graphics/core/reports.h"
#include "graphics/sampling/sampler.h"
#include "graphics/sampling/timeline.h"
#include "graphics/work/arbitration.h"
#include "graphics/work/execution.h"

#include <algorithm>

namespace graphics {

namespace {

std::uint64_t read_time(std::uint32_t offset) {
    constexpr std::uint64_t width = (std::uint64_t{1} << 54) - 1;
    return host_time(read(Register64{offset}) & width);
}

void report_times(const Execution& run, const wire::Timestamps& command) {
    constexpr TraceCode codes[] = {TraceCode::pixel_times, TraceCode::vertex_times,
                                   TraceCode::compute_times};
    const auto index = static_cast<std::uint32_t>(run.slots.kind);
    const std::uint32_t pair = gpu::work_times.offset + 16 * index;
    const std::uint64_t start = read_time(pair), end = read_time(pair + 8);
    trace(codes[index], command.trace_value, run.slot, start, end);

    const wire::Timestamps::Span* const span = command.span;
    if (!span) return;
    if (wire::u64* const earliest = span->earliest_start)
        if (const std::uint64_t known = *earliest; known == 0 || known > start) *earliest = start;
    if (wire::u64* const latest = span->latest_end; latest && *latest < end) *latest = end;
}

/// The part of the work that is sampled.
void select_range(const wire::Command& work) {
    const auto select = [](Register64 place, const std::array<wire::u32, 2>& marks) {
        constexpr std::uint32_t most = 0x3fff;
        write(place, std::min<std::uint32_t>(marks[0], most) |
                         std::min<std::uint32_t>(marks[1], most) << 16);
    };
    switch (const wire::CommandType type = work.type) {
    case wire::CommandType::vertex:
        return select(gpu::vertex_sample_range, work.vertex.marks);
    case wire::CommandType::render:
    case wire::CommandType::continuation:
        return select(gpu::pixel_sample_range, work.render.marks);
    case wire::CommandType::compute:
        return select(gpu::compute_sample_range, work.compute.marks);
    default:
        kqoLogPrintf("Invalid command type (%u)", static_cast<std::uint32_t>(type));
    }
}

/// Work overlaps, and each has a mark of its own.
std::uint32_t mark_of(const kqoDataMasterScheduler& slots, std::uint32_t slot) {
    return 1u << (static_cast<std::uint32_t>(slots.kind) * slots_per_data_master + slot);
}

void open_mark(const Execution& run, const Sample& sample, bool by_thread) {
    constexpr std::uint64_t marker = 0xfeedull << 48;
    __atomic_fetch_or(&kqoSampler.open_marks, mark_of(run.slots, run.slot), __ATOMIC_RELAXED);
    kqoSampler.value = sample.value;
    trace(TraceCode::mark_begins, sample.data_master | 0x10, sample.value, sample.identifier,
          sample.work);
    if (by_thread)
        kqoPostEvent(kqoSamplerEvents, 1);
    else
        write(gpu::marker, marker | sample.value);
}

void close_mark(const Execution& run, const Sample& sample) {
    const bool was_open = forget_mark(run.slots, run.slot);
    trace(TraceCode::mark_ends, sample.data_master | std::uint32_t{was_open} << 4, sample.value,
          sample.identifier, sample.work);
}

} // namespace

bool forget_mark(const kqoDataMasterScheduler& slots, std::uint32_t slot) {
    // In one step: a failure closes all marks, whatever it interrupts.
    const std::uint32_t mark = mark_of(slots, slot);
    return __atomic_fetch_and(&kqoSampler.open_marks, ~mark, __ATOMIC_RELAXED) & mark;
}

Flow mark_time(Execution& run) {
    const auto& command = run.at<wire::Timestamps>();
    const bool starts = run.bit(31);
    run.slots.last_timing_mark = firmware_time();
    if (run.slots.kind != Scheduler::control) {
        account_slot_to(data_master_of(run.slots.kind), run.slot,
                        starts ? command.busy_time.get() : nullptr);
        if (!starts) report_times(run, command);
    }
    return run.skip(sizeof command);
}

Flow write_trace(Execution& run) {
    const auto& values = run.at<std::array<wire::u64, 4>>(sizeof run.header);
    trace(TraceCode{run.bits(16, 31)}, values[0], values[1], values[2], values[3]);
    return run.skip(sizeof run.header + sizeof values);
}

Flow mark_work(Execution& run) {
    const auto& command = run.at<wire::WorkMark>();
    const wire::SamplingRecord& sampling = kqoInitRecord->sampling;
    if (!sampling.enabled) return run.skip(sizeof command);

    const bool begins = run.bit(31);
    const bool by_thread = sampling.options & wire::sampling_option::by_thread;
    const std::uint8_t flags = sampling.flags;
    const Sample sample{.mark = begins ? Mark::begin : Mark::end,
                        .data_master = run.bits(27, 30),
                        .flags = run.slot,
                        .value = command.value,
                        .identifier = command.identifier,
                        .work = command.work};
    if (begins) {
        select_range(*sample.work);
        if (!by_thread) run_timeline();
    }
    if (flags & wire::sampling_flag::at_boundaries) kqoSampleCounters(sample);
    if (flags & wire::sampling_flag::deferred)
        begins ? open_mark(run, sample, by_thread) : close_mark(run, sample);
    return run.skip(sizeof command);
}

} // namespace graphics
