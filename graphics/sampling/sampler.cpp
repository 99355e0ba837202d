/*
 * Takes samples of the counters and puts them as records into the host's ring. Samples at the
 * boundaries of work come in through kqoSampleCounters(); between them the thread takes its own,
 * in a loop that runs as long as a mark is open. Both build their records in the one shared
 * buffer, values first and header last, and measure against last_sample, so the command lock has
 * to cover everything from reading to writing. stop_sampler() closes the marks and runs the thread
 * until it waits again.
 */
#include "graphics/sampling/sampler.h"

#include "graphics/core/bodies.h"
#include "graphics/core/events.h"
#include "graphics/core/exceptions.h"
#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/core/threads.h"
#include "graphics/sampling/counters.h"

#include <algorithm>
#include <array>

namespace graphics {

SamplerState kqoSampler;

namespace {

using wire::SamplingMode;

struct {
    std::uint64_t time;
    std::uint64_t cycles;
} last_sample;

constexpr std::size_t header_words = 4;
/// Under the command lock. As many values as a header can tell.
std::array<std::uint64_t, header_words + wire::most_counters> words;
std::span<std::uint64_t> value_words(std::size_t count) {
    return std::span(words).subspan(header_words,
                                    std::min<std::size_t>(count, wire::most_counters));
}

// --- the host's ring -----------------------------------------------------------------------------

/// Offsets are in words here, in bytes for the host.
class Ring {
  public:
    Ring()
        : data_(reinterpret_cast<wire::u64*>(static_cast<std::uintptr_t>(sampling().ring))),
          size_(data_ ? sampling().ring_size / sizeof(wire::u64) : 0) {}

    static wire::SamplingRecord& sampling() { return kqoInitRecord->sampling; }
    explicit operator bool() const { return size_ != 0; }

    bool has_room(std::size_t count) const {
        if (size_ == 0) return false;
        switch (sampling().mode) {
        case SamplingMode::overwrite:
            return count <= size_;
        case SamplingMode::linear:
            // Keeps one word free, so that the write position doesn't wrap to 0: at 90 of 100
            // words, 9 more fit.
            return size_ - position(kqoFirmwareArea->sample_write_offset) - 1 >= count;
        case SamplingMode::circular: {
            const std::size_t read = position(kqoFirmwareArea->sample_read_offset);
            const std::size_t write = position(kqoFirmwareArea->sample_write_offset);
            // Equal positions mean an empty ring, so one word stays free here as well. With 100
            // words, reading at 10 and writing at 95, there is room for 14.
            return (read + size_ - write - 1) % size_ >= count;
        }
        default:
            // Without a mode nothing fits. The mode for blocks ends up here too;
            // sample_blocks_once() writes without asking and goes round over old words.
            return false;
        }
    }

    void put(std::span<const std::uint64_t> record) {
        std::size_t at = position(kqoFirmwareArea->sample_write_offset);
        for (const std::uint64_t word : record) {
            data_[at] = word;
            at = (at + 1) % size_;
        }
        // The words must be in memory before the host sees the offset that covers them.
        arch::barrier();
        kqoFirmwareArea->sample_write_offset = static_cast<std::uint32_t>(at * sizeof(wire::u64));
    }

  private:
    std::size_t position(std::uint32_t offset) const { return offset / sizeof(wire::u64) % size_; }

    wire::u64* data_;
    std::size_t size_;
};

struct Moment {
    std::uint64_t time;
    std::uint64_t cycles;
};
Moment now() { return {firmware_time(), gpu_cycles()}; }

void write_sample(Ring& ring, const Sample& sample, std::size_t value_count, const Moment& moment,
                  std::uint32_t value) {
    constexpr std::uint64_t marker = 0xfeedull << 48, always = 1 << 6;
    // Expects the values to be behind the header already. The end of work of data master 1 with 5
    // values gives 2 | 0x40 | 5 << 7 | 1 << 14, or 0x42c2, in the low 16 bits.
    words[0] = static_cast<std::uint64_t>(sample.mark) | always | value_count << 7 |
               std::uint64_t{sample.data_master & 3} << 14 |
               std::uint64_t{sample.identifier} << 16 | marker;
    words[1] = moment.time;
    words[2] = static_cast<std::uint32_t>(moment.cycles - last_sample.cycles) | std::uint64_t{value}
                                                                                    << 32;
    words[3] = sample.flags & 3;
    ring.put(std::span(words).first(header_words + value_count));
}

void sample_blocks(Ring& ring, const Sample& sample, const Moment& moment) {
    const std::size_t count = read_counter_blocks(value_words(wire::most_counters));
    if (count == 0) return;
    Sample blocks = sample;
    blocks.mark = Mark::blocks;
    blocks.data_master = no_data_master;
    // Passing the last sample's own cycles makes the difference 0, which leaves the cycles to the
    // ordinary sample that follows.
    write_sample(ring, blocks, count, {moment.time, last_sample.cycles}, sample.value);
}

// --- samples of work -----------------------------------------------------------------------------

/// Freezes all counters. False when the GPU doesn't answer.
bool take_snapshot(Moment& moment) {
    constexpr Register64 request{0x10ae0}, count{0x10ac8};
    constexpr int most_reads = 32;
    const std::uint64_t before = read(count);
    write(request, 1);
    for (int i = 0; i < most_reads; ++i) {
        // A changed count is the sign that the snapshot is there. It replaces the cycles read
        // earlier, so that they fit the frozen values.
        moment.cycles = read(count);
        if (moment.cycles != before) return true;
    }
    return false;
}

void trace_sample(const Sample& sample, std::uint32_t entries) {
    trace(TraceCode::sample, sample.value, sample.identifier,
          sample.data_master | static_cast<std::uint32_t>(sample.mark) << 8 | entries << 16,
          kqoFirmwareArea->sample_write_offset);
}

/// The timeline block samples by itself, and is told what for.
void mark_timeline(const Sample& sample) {
    constexpr Register64 places[] = {{0x108b8}, {0x108b0}, {0x108c0}};
    if (sample.data_master < no_data_master)
        write(places[sample.data_master], std::uint64_t{sample.value} << 32 | sample.identifier);
}

std::size_t words_of_blocks() { return header_words + 4 * kqoSampler.counter_blocks; }

void take_sample(const Sample& sample) {
    const wire::SamplingRecord& sampling = Ring::sampling();
    const bool is_periodic = sample.data_master >= no_data_master;
    constexpr std::uint8_t both = wire::sampling_option::blocks | wire::sampling_option::by_thread;
    const bool with_blocks = is_periodic && (sampling.options & both) == both;
    const std::uint32_t entries = entries_in_use();
    Ring ring;
    // Asks for both records at once, counting every block as present. A full ring ends it before a
    // counter is read, so the saved words stay put and the next sample covers the longer stretch.
    if (!ring.has_room(header_words + entries + (with_blocks ? words_of_blocks() : 0))) {
        if (!is_periodic) trace_sample(sample, entries);
        return;
    }
    Moment moment = now();
    if (is_periodic && moment.time - last_sample.time < sampling.interval) return;
    if (with_blocks) {
        sample_blocks(ring, sample, moment);
        moment = now();
    }
    if (needs_snapshot() && !take_snapshot(moment)) return;

    const bool is_render_end = sample.mark == Mark::end && sample.data_master == 1 && sample.work &&
                               sample.work->type == wire::CommandType::render;
    const bool is_wanted =
        read_counters(value_words(entries), is_render_end ? &sample.work->render : nullptr);
    if (is_wanted || !is_periodic) {
        write_sample(ring, sample, entries, moment, sample.value);
        if (!is_periodic) trace_sample(sample, entries);
    }
    // Moves on even if a periodic sample of zeros was left out, because the reading has already
    // advanced the saved words.
    last_sample = {moment.time, moment.cycles};
}

} // namespace

// With a time of 0 the next periodic sample is due at once, while its cycles count from here.
void forget_last_sample() { last_sample = {0, gpu_cycles()}; }

void kqoInitSampler() {
    constexpr std::uint32_t most = wire::most_counters / 4; // of four words each
    kqoSampler = {};
    // Four words for each block must fit behind the header in the shared buffer.
    kqoSampler.counter_blocks = std::min<std::uint32_t>(kqoHostConfig.shader_core_pipes, most);
    clean_whole_cache();
}

void kqoSampleCounters(const Sample& sample) {
    const kor_lock_guard guard(kqoCommandLock);
    if (!(Ring::sampling().options & wire::sampling_option::by_thread)) {
        mark_timeline(sample);
        // Here the timeline block does the sampling, and a start needs no more than its mark. An
        // end still goes on to take_sample(), for the firmware's own entries.
        if (sample.mark != Mark::end) return trace_sample(sample, 0xffff);
    }
    take_sample(sample);
}

void stop_sampler() {
    // Has to come first, as while_active() leaves its loop only when it finds no open mark.
    kqoSampler.open_marks = 0;
    // Whoever has woken it: command streams can, too.
    kqoRunThreadUntilWaiting(thread_of(Context::sampler));
}

void let_sampler_finish() {
    if (kqoSampler.deferred_start && !kqoInitRecord->sampling.enabled)
        kqoRunThreadUntilWaiting(thread_of(Context::sampler));
}

// --- the thread ----------------------------------------------------------------------------------

namespace {

void sample_blocks_once() {
    const Moment moment = now();
    const std::size_t count = read_counter_blocks(value_words(wire::most_counters));
    Ring ring;
    if (count && ring) write_sample(ring, {.mark = Mark::blocks}, count, moment, kqoSampler.value);
    last_sample = {moment.time, moment.cycles};
}

/// The host may have stopped it while the thread waited for the lock.
void while_active(auto sample) {
    for (;; arch::relax()) {
        // Taken anew for each round and given back before the pause, so that others get their turn
        // with the lock.
        const kor_lock_guard guard(kqoCommandLock);
        if (!kqoSampler.open_marks) return;
        sample();
    }
}

void sample_until_mark_ends() {
    // One look is enough for the whole run: the settings change after disable() has brought this
    // thread to rest.
    if (Ring::sampling().mode != SamplingMode::blocks)
        return while_active([] { kqoSampleCounters({.mark = Mark::periodic}); });
    change(gpu::counter_control, 5, 1);
    while_active(sample_blocks_once);
    change(gpu::counter_control, 1, 0);
}

} // namespace

void kqoSamplerThread(void*) {
    for (;;) {
        kqoWaitEvents(kqoSamplerEvents);
        if (Ring()) sample_until_mark_ends();
    }
}

} // namespace graphics
