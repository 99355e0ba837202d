/*
 * Programs the GPU's counters from the host's list of entries and turns that list into the values
 * of a sample. kqoSetUpCounters() comes first: it selects the hardware counters, settles how many
 * entries are in use and zeroes the saved words. read_counters() then goes through the list with a
 * fresh Reader, which fetches a value by the entry's class and, for running counters, reports what
 * was added since the last sample. read_counter_blocks() stands apart and gives plain readings,
 * without a comparison.
 */
#include "graphics/sampling/counters.h"

#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/sampling/sampler.h"
#include "graphics/work/arbitration.h"

#include <algorithm>
#include <array>

namespace graphics {

namespace {

using wire::CounterEntry;

/// Where the counters were at the last sample, one word for each. In the host's memory.
class SavedValues {
  public:
    explicit SavedValues(const wire::SamplingRecord& sampling)
        : values_(reinterpret_cast<wire::u64*>(static_cast<std::uintptr_t>(sampling.saved_values))),
          count_(values_ ? sampling.saved_values_size / sizeof(wire::u64) : 0) {}

    void clear() { std::fill_n(values_, count_, wire::u64{}); }
    /// What has come since; without a place for it, since ever.
    std::uint64_t difference(std::uint64_t now) {
        // Words go out by order of call, not by entry: the third call of a sample gets the third
        // word. The calls must come in the same order in every sample, or a counter is compared
        // with another one's past.
        if (next_ >= count_) return now;
        wire::u64& saved = values_[next_++];
        const std::uint64_t before = saved;
        saved = now;
        // From 100 to 130 gives 30; from 100 to 5 gives 5, where a plain subtraction would wrap to
        // a huge number.
        return now < before ? now : now - before; // it may have been cleared in between
    }

  private:
    wire::u64* values_;
    std::size_t count_;
    std::size_t next_ = 0;
};

constexpr std::uint32_t field_20 = 0xfffff; ///< a register's place
constexpr std::uint32_t at_sample = 0x101, at_set_up = 0x100;

// One word packs it all: the class in bits 0 to 5, a control register in 6 to 23, the select
// register in 24 to 43, the value register in 44 to 63.
std::uint32_t class_of(const CounterEntry& entry) { return entry.registers & 0x3f; }
std::uint32_t control_of(const CounterEntry& entry) {
    return entry.registers >> 4 & field_20 & ~3u;
}
std::uint32_t select_of(const CounterEntry& entry) { return entry.registers >> 24 & field_20; }
std::uint32_t value_of(const CounterEntry& entry) {
    return static_cast<std::uint32_t>(entry.registers >> 44);
}

std::uint32_t counter_count(const wire::SamplingRecord& sampling) {
    return std::min(std::uint32_t{sampling.counter_count}, wire::most_counters);
}

void select(const CounterEntry& entry) {
    constexpr std::uint32_t next_part = 4;
    if (entry.prepare) write(Register64{entry.prepare}, at_set_up);
    const std::uint32_t place = select_of(entry);
    write(Register64{place}, entry.select);
    const std::uint32_t parts = std::min<std::uint32_t>(entry.parts, 4);
    for (std::uint32_t part = 1; part < parts; ++part)
        write(Register64{place + 8 * part}, next_part);
    change(Register64{control_of(entry)}, entry.control_mask, entry.control_value);
}

/// Reads one sample's values, each entry with what it needs of those before it.
class Reader {
  public:
    Reader(std::span<std::uint64_t> values, const wire::RenderCommand* render)
        : values_(values), render_(render), saved_(kqoInitRecord->sampling) {}

    void read_entry(const CounterEntry& entry) {
        const std::size_t position = entry.position;
        if (position >= values_.size()) return;
        std::uint64_t& value = values_[position];
        const std::uint32_t kind = class_of(entry);
        // The old content goes in because register_value() hands it back for a source it doesn't
        // know, leaving the place as it was.
        value = kind == 0   ? firmware_value(entry.kind)
                : kind == 1 ? register_value(entry.source, value)
                            : hardware_counter(entry);
        wanted_ |= value != 0;
    }
    bool is_wanted() const { return wanted_; }

  private:
    std::uint64_t firmware_value(std::uint32_t kind) {
        switch (kind) {
        case 0: {
            constexpr unsigned page = 12;
            const auto* const pages =
                render_ ? reinterpret_cast<const wire::u64*>(render_->saved_context.get())
                        : nullptr;
            return pages ? (pages[1] + 4 * pages[0]) << page : 0;
        }
        case 1:
            return render_ ? std::uint32_t{render_->partial_renders} : 0;
        case 2:
        case 3:
        case 4: {
            constexpr std::uint32_t background = 3;
            // Refreshed once per Reader, so that the values of the three data masters come from
            // the same update.
            if (!usage_is_current_) kqoUpdateArbitrationUsage(true);
            usage_is_current_ = true;
            return saved_.difference(
                arbitration_usage(static_cast<DataMaster>(kind - 2), background));
        }
        case 5:
        case 6:
        case 7:
        case 8:
            // The value stays 0, but asking for it makes the whole sample wanted, even if
            // everything else is zero.
            wanted_ = true;
            return 0;
        default:
            return 0;
        }
    }

    std::uint64_t difference_at(std::uint32_t place) {
        return saved_.difference(read(Register64{place}));
    }

    std::uint64_t register_value(std::uint64_t source, std::uint64_t before) {
        const std::uint32_t place = source & field_20;
        const Register64 other{static_cast<std::uint32_t>(source >> 24 & field_20)};
        switch (source >> 60) {
        case 0:
            return difference_at(place);
        case 1:
            write(other, at_sample);
            return read(Register64{place});
        case 2: {
            // A count of 4 and a distance of 2 read place, place + 8, + 16 and + 24; a count of 0
            // stands for 256. Each register uses up a saved word of its own.
            const std::uint32_t given = source >> 24 & 0xff, count = given ? given : 256;
            const std::uint32_t distance = (source >> 32 & 0xff) * 4;
            std::uint64_t sum = 0;
            for (std::uint32_t i = 0; i < count; ++i)
                sum += difference_at(place + i * distance);
            return sum;
        }
        case 3: {
            // The other register is borrowed for the reading and gets its old content back
            // afterwards.
            const std::uint64_t kept = read(other);
            write(other, source >> 44 & 0xf);
            const std::uint64_t value = difference_at(place);
            write(other, kept);
            return value;
        }
        default:
            return before;
        }
    }

    static std::uint64_t hardware_counter(const CounterEntry& entry) {
        if (entry.prepare) write(Register64{entry.prepare}, at_sample);
        const std::uint64_t value = read(Register64{value_of(entry)});
        const unsigned parts = entry.parts & 3;
        // One part keeps 16 bits, two keep 32, three keep 48. Four becomes 0 here and takes the
        // whole word, since a shift by 64 would be undefined.
        return parts ? value & ((1ull << 16 * parts) - 1) : value;
    }

    std::span<std::uint64_t> values_;
    const wire::RenderCommand* render_;
    SavedValues saved_;
    bool usage_is_current_ = false;
    bool wanted_ = false;
};

} // namespace

void kqoSetUpCounters() {
    wire::SamplingRecord& sampling = kqoInitRecord->sampling;
    write(gpu::counter_interval, 0);
    for (const std::uint32_t offset : {0x10278, 0x15600, 0x14048})
        write(Register64{offset}, 0x3fff0000);
    if (sampling.options & wire::sampling_option::blocks) change(gpu::counter_control, 4, 1);
    forget_last_sample();
    write(Register64{0x12200}, at_set_up);
    write(Register64{0x12208}, 1);

    const std::uint32_t count = counter_count(sampling);
    std::uint32_t of_firmware = 0;
    for (std::uint32_t i = 0; i < count; ++i) {
        const CounterEntry entry = sampling.counters[i];
        if (class_of(entry) == 0) ++of_firmware;
        if (class_of(entry) >= 2) select(entry);
    }
    const bool all = sampling.options & wire::sampling_option::by_thread;
    // Without sampling by thread just the firmware's entries are in use. A count can only describe
    // the front of the list, so they have to stand first: with 2 of them among 5, entries 0 and 1
    // are read.
    sampling.entries_used = all ? count : of_firmware;
    SavedValues(sampling).clear();
    trace(TraceCode::counters_set_up, count, count - of_firmware);
}

std::uint32_t entries_in_use() {
    const wire::SamplingRecord& sampling = kqoInitRecord->sampling;
    // load_counters() can shrink the list without touching entries_used, so the smaller number
    // counts: 10 in use and 6 loaded give 6.
    return std::min<std::uint32_t>(sampling.entries_used, counter_count(sampling));
}

bool needs_snapshot() {
    const std::uint32_t count = entries_in_use();
    // Looks at the last entry alone, which relies on entries of class 2 and up standing at the end
    // of the list.
    return count && class_of(kqoInitRecord->sampling.counters[count - 1]) >= 2;
}

bool read_counters(std::span<std::uint64_t> values, const wire::RenderCommand* finished_render) {
    std::ranges::fill(values, 0);
    Reader reader(values, finished_render);
    for (std::size_t i = 0; i < values.size(); ++i) {
        const CounterEntry entry = kqoInitRecord->sampling.counters[i];
        reader.read_entry(entry);
    }
    return reader.is_wanted();
}

std::size_t read_counter_blocks(std::span<std::uint64_t> values) {
    constexpr Register32 selector{0x112f8}, first{0x11308};
    std::size_t count = 0;
    for (std::uint32_t block = 0; block < kqoSampler.counter_blocks; ++block) {
        write(selector, block);
        // A block whose first register reads 0 is passed over, and the next one's words close the
        // gap.
        if (read(first) == 0) continue;
        for (std::uint32_t pair = 0; pair < 4 && count < values.size(); ++pair) {
            const std::uint32_t low = first.offset + 16 * pair;
            values[count++] = read(Register32{low}) | std::uint64_t{read(Register32{low + 8})}
                                                          << 32;
        }
    }
    return count;
}

} // namespace graphics
