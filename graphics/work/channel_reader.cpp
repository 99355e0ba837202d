// From the records in a channel's ring to entries of the graph.

#include "arch/processor.h"
#include "graphics/core/reports.h"
#include "graphics/work/commands.h"
#include "graphics/work/priority.h"
#include "graphics/work/stamp_graph.h"
#include "kernel/abort.h"
#include "kernel/memory/cache.h"

#include <algorithm>
#include <utility>

namespace graphics {

namespace {

using wire::Barrier, wire::Channel, wire::Command, wire::CommandType;

/// What is known of a channel between two looks at its ring, by row.
struct Reading {
    Channel* channel;
    DataMaster kind;
    // Survives between calls, so that a parameter buffer command still reaches its work when that
    // comes later or has to wait.
    std::uint64_t attached; ///< to the next command
};
std::array<Reading, wire::stamp_row_count> readings;
/// Their next record can't enter the graph yet.
Rows blocked;

// The signed difference keeps the order when stamps wrap: 2 is ahead of 0xfffffffe by 4. Equal
// values aren't ahead, so a barrier opens as soon as the stamp reaches its target.
bool is_ahead(std::uint32_t value, std::uint32_t of) {
    return static_cast<std::int32_t>(value - of) > 0;
}
bool is_closed(const Barrier& barrier) { return is_ahead(barrier.target, *barrier.stamp); }

bool is_row(std::uint32_t row) {
    if (row >= wire::stamp_row_count) kqoLogPrintf("ERROR: no row %u in the stamp graph", row);
    return row < wire::stamp_row_count;
}

/// False when the row isn't to be had.
bool claim(std::uint32_t row, const Reading& reading, std::uint32_t index) {
    const kqoStampRoot& root = stamp_graph.rows[row];
    if (root.channel == reading.channel) return true;
    // An empty row may pass from one channel to another; one with entries may not, as they belong
    // to the channel it is bound to.
    if (!root.is_empty()) {
        kqoLogPrintf("ERROR: row %u has work of another channel", row);
        return false;
    }
    stamp_graph.bind(row, *reading.channel, reading.kind, index);
    return true;
}

// These answer false when the record has to wait.

bool add_work(Reading& reading, std::uint32_t row, const Command& command,
              const wire::StampSlot& stamp, std::uint32_t ring_index) {
    const std::uint32_t its_row = stamp.row & 0xff, value = stamp.value;
    // Such a record is logged and passed over with true. False would leave it at the head of the
    // ring, to be tried again without end.
    if (its_row != row || as_word(&command) & wire::kqoStampEntry::command_flags) {
        kqoLogPrintf("ERROR: work at %p for row %u is none for row %u",
                     static_cast<const void*>(&command), its_row, row);
        return true;
    }
    if (!claim(row, reading, value)) return true;
    // Comes before the exchange below, so that the attached command is still there when the record
    // is tried again.
    if (stamp_graph.rows[row].is_full()) return false;
    kqoUpdateStamps(command, row, value, ring_index, std::exchange(reading.attached, 0));
    return true;
}

bool add_dependency(std::uint32_t row, std::uint32_t index, const Barrier& barrier) {
    const std::uint32_t other = barrier.row, target = barrier.target;
    if (!is_row(other)) return true;
    const kqoStampRoot& producer = stamp_graph.rows[other];
    // The work waited for hasn't entered the graph yet. With a last value of 7 and a target of 9,
    // the barrier stays in the ring until the other row gets on.
    if (!producer.has_value || is_ahead(target, producer.last_value)) return false;
    // The row has gone, and its stamp would say so if all its work had run.
    if (!producer.entries) return producer.has_left_out;
    // Work may be done before its stamp says so.
    const kor_lock_guard guard(stamp_graph.lock);
    return !producer.is_unfinished(entry_index(target)) ||
           stamp_graph.add_dependent(producer.entries[entry_index(target)], row, index);
}

bool add_barrier(const Reading& reading, std::uint32_t row, const Barrier& barrier) {
    const std::uint32_t index = entry_index(barrier.entry);
    if (!claim(row, reading, index)) return true;
    const bool waits = is_closed(barrier), for_memory = barrier.wait_for_hardware;
    // A barrier that is already open needs no link, and one that waits for memory is marked below
    // for a check later. Leaving here, before the count goes up, keeps a record that is tried
    // again from being counted twice.
    if (waits && !for_memory && !add_dependency(row, index, barrier)) return false;
    wire::kqoStampEntry& entry = stamp_graph.rows[row].entries[index];
    EntryLinks links = EntryLinks::of(entry);
    links.checks_barriers |= waits && for_memory;
    ++links.barriers;
    links.store(entry);
    return true;
}

bool add_record(Reading& reading, std::uint32_t row, const Command* command,
                std::uint32_t ring_index) {
    if (!command) {
        kqoLogPrintf("ERROR: no command in slot %u of row %u", ring_index, row);
        return true;
    }
    // The cache may still hold an earlier record at this place.
    KOR_cache_clean_invalidate(command, sizeof(Barrier));
    const CommandType type = command->type;
    if (type == CommandType::barrier) return add_barrier(reading, row, command->barrier);
    if (type == CommandType::update_parameter_buffer ||
        type == CommandType::set_up_parameter_buffer)
        reading.attached = as_word(command);
    const wire::StampSlot* stamp = nullptr;
    with_work(*command, [&](const auto& work) {
        KOR_cache_clean_invalidate(&work, sizeof work);
        stamp = &work.stamp;
    });
    // Without a stamp the record makes no entry of its own and the reader moves on.
    return !stamp || add_work(reading, row, *command, *stamp, ring_index);
}

/// As far as the host has written, or up to a record that has to wait. True when it has got on.
bool kqoConsumeChannel(std::uint32_t row) {
    Reading& reading = readings[row];
    Channel& channel = *reading.channel;
    const std::uint32_t size = channel.ring->size, start = channel.read_position;
    // The end is read once; what the host adds during the loop is left for the next call.
    std::uint32_t position = start, end = channel.write_position;
    // Also catches a size of zero. Setting the end to the start drops the unread records, so the
    // loop never indexes outside the ring.
    if (start >= size || end >= size) {
        kqoLogPrintf("ERROR: channel's ring of %u slots at %u of %u", size, start, end);
        channel.write_position = end = start;
    }
    while (position != end && add_record(reading, row, channel.slots[position], position))
        position = position + 1 == size ? 0 : position + 1;
    // Tells how far the records have been read. The ring's own read_position, in settle_channel,
    // follows later, when their slots may be reused.
    channel.read_position = position;
    blocked = position == end ? blocked & ~row_bit(row) : blocked | row_bit(row);
    settle_channel(channel, row, reading.kind);
    return position != start;
}

} // namespace

void kqoConsumeChannels(Channel* channel, std::uint32_t row, DataMaster kind) {
    // While a row is blocked, its reading is what a retry goes by, so another channel must not
    // replace it.
    const bool is_taken =
        is_row(row) && (blocked & row_bit(row)) && readings[row].channel != channel;
    if (is_taken) kqoLogPrintf("ERROR: row %u has work of another channel", row);
    if (is_taken || row >= wire::stamp_row_count) {
        // Unless it has earlier work, nothing would ever take it out of its table again.
        channel->write_position = channel->read_position;
        if (std::ranges::count(stamp_graph.rows, channel, &kqoStampRoot::channel) != 0) return;
        channel->ring_busy = 0;
        return kqoPriorityRetire(priorities(kind), *channel, 0);
    }
    // A new channel starts without an attached command; the same channel keeps the one it has.
    if (readings[row].channel != channel) readings[row] = {channel, kind, 0};
    readings[row].kind = kind;
    kqoConsumeChannel(row);
    // The entries just added may be what records in other rows were waiting for.
    retry_blocked_channels();
}

void retry_blocked_channels() {
    // Goes on until a whole pass moves nothing. If row 3 waits for work in row 5, the first pass
    // may fail at 3 and get on at 5, and the second then takes 3.
    for (bool again = blocked != 0; again;) {
        again = false;
        for (const std::uint32_t row : members(blocked))
            again |= kqoConsumeChannel(row);
    }
}

// Winds a channel down in stages: once all is read and dispatched the ring is no longer busy, once
// the row is empty the channel leaves its table, and once no barrier or attached command is
// pending the row is released and the slots are given back. It may be called at any stage and
// stops at the first that isn't reached.
void settle_channel(Channel& channel, std::uint32_t row, DataMaster kind) {
    const kqoStampRoot& root = stamp_graph.rows[row];
    const bool has_row = root.channel == &channel;
    if ((has_row && root.dispatch != root.add) || channel.read_position != channel.write_position)
        return;
    if (channel.ring_busy) channel.ring_busy = 0;
    if (has_row && !root.is_empty()) return;
    if (channel.in_table) kqoPriorityRetire(priorities(kind), channel, 0);
    // Records in front of a command that is still to come are needed until that is done.
    if (readings[row].attached || (has_row && EntryLinks::of(root.entries[root.add]).barriers))
        return;
    if (has_row) stamp_graph.release(row);
    channel.ring->read_position = channel.read_position;
    arch::barrier();
}

// Walks back from the work's own slot until it has met `count` barriers, which is why their slots
// must not be given back early. Those that don't wait for hardware are counted but not tested,
// since add_barrier has linked them in the graph. An `ignored_row` outside the graph ignores none.
bool kqoCheckBarriers(const Channel& channel, std::uint32_t ring_index, std::uint32_t count,
                      std::uint32_t ignored_row) {
    const std::uint32_t size = channel.ring->size;
    std::uint32_t position = ring_index, seen = 0;
    for (std::uint32_t step = 1; seen < count && step < size; ++step) {
        // Adding the size first avoids going below zero: in a ring of 8, slot 0 leads to 7.
        position = (position + size - 1) % size;
        const Command* const command = channel.slots[position];
        if (!command) continue;
        const CommandType type = command->type;
        if (type == CommandType::update_parameter_buffer ||
            type == CommandType::set_up_parameter_buffer)
            continue;
        // The count covers barriers in front of this work, so meeting other work before they are
        // all seen means that ring and graph disagree.
        if (type != CommandType::barrier)
            KOR_abort("command type is %d channel %p commandIndex %d totalBarriers %d index %d",
                      static_cast<int>(type), static_cast<const void*>(&channel),
                      static_cast<int>(position), static_cast<int>(count), static_cast<int>(seen));
        const Barrier& barrier = command->barrier;
        const bool is_ignored = ignored_row < wire::stamp_row_count && barrier.row == ignored_row;
        if (barrier.wait_for_hardware && !is_ignored && is_closed(barrier)) {
            kqoStamps.run_again = true;
            return false;
        }
        ++seen;
    }
    return true;
}

void reset_channel_reader() {
    // Both go together: a row left in `blocked` would be retried through a null channel.
    readings.fill({});
    blocked = 0;
}

} // namespace graphics
