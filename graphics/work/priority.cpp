/*
 * Keeps a table for each data master that ranks channels by class and by GPU time used, and
 * records which queues each one holds. A channel is inserted when it takes a queue, gets an order
 * number for it, is charged for finished work, and is removed once nothing is left. Sorting moves
 * entries, but a channel's position stays fixed, and `places` leads from the position to the
 * current entry. Changes that may upset the order only set `unsorted`; the sort itself is left to
 * the code that needs it. Entries are handled as unpacked copies, so a change counts only when its
 * word is written back.
 */
#include "graphics/work/priority.h"

#include "graphics/core/reports.h"
#include "graphics/work/preemption.h"
#include "graphics/work/queues.h"

#include <algorithm>
#include <atomic>
#include <span>

namespace graphics {

namespace {

using wire::Channel;
using Entry = kqoPriorityEntry;

// A queue's link has four bits.
constexpr std::uint32_t links_per_word = 8, link_mask = 0xf, end_of_chain = 12;

// Eight links share a word: queue 10 is in word 1 at bits 8 to 11. `next` has to fit in four bits,
// or it would spill into the neighbour's link.
void link(kqoPriorityTable& table, std::uint32_t queue, std::uint32_t next) {
    wire::u32& word = table.links[queue / links_per_word];
    const std::uint32_t shift = queue % links_per_word * 4;
    word = (word & ~(link_mask << shift)) | next << shift;
}

// The caller makes sure that the entry has a queue. After the last one, first_queue keeps its old
// value, which does no harm: the count is zero, and the next queue to be added overwrites it.
void drop_first_queue(kqoPriorityTable& table, Entry& entry) {
    const std::uint32_t queue = entry.first_queue;
    --entry.queue_count;
    table.available_queues |= 1u << queue;
    if (queue == entry.last_queue)
        link(table, queue, end_of_chain);
    else
        entry.first_queue = next_queue(table, queue);
}

void remove(kqoPriorityTable& table, Channel& channel, std::uint32_t place, Entry entry) {
    // Out of range on purpose, so that place_of answers no_entry for the channel.
    constexpr std::uint32_t no_position = 33;
    table.entries[place] = Entry{}.word();
    table.free_entries |= 1u << place;
    table.free_positions |= 1u << entry.position;
    table.channels[entry.position].address = 0;
    table.places[entry.position] = no_entry;
    table.unsorted = 1;
    // Cost and generation go back to the channel, so that leaving and returning doesn't wipe out
    // the time it has had until costs are next forgotten.
    channel.saved_cost = entry.cost;
    channel.generation = table.generation;
    channel.position = no_position;
    channel.in_table = 0;
}

/// There are fewer queues than entries, so one of a full table always has none.
void make_room(kqoPriorityTable& table) {
    // Does nothing if an entry is free. Otherwise remove() sets a bit in free_entries, which ends
    // the loop, so one channel at most is put out. It may still have work in flight.
    for (std::uint32_t place = 0; table.free_entries == 0; ++place)
        if (const Entry entry = Entry::from(table.entries[place]); !entry.has_queues())
            remove(table, *table.channels[entry.position], place, entry);
}

/// The host may move a channel to another class while its work is in flight. That moves with it, or
/// later work would overtake what it needs.
void follow_class(kqoPriorityTable& table, const Channel& channel, DataMaster kind, Entry& entry) {
    // The low 30 bits of an order. They are kept while the class above them changes: 0x80000005 of
    // class 2 becomes 0x40000005 in class 1. The caller has to write `entry` back, or the next
    // call would move the same counts again.
    constexpr std::uint32_t sequence = (1u << 30) - 1;
    const std::uint32_t before = entry.priority_class, now = class_of(channel);
    if (now == before) return;
    entry.priority_class = now;
    table.unsorted = 1;
    // Takes the channel's whole count from the old class and adds it to the new one. The
    // subtraction may wrap, but the sum comes out right in unsigned arithmetic.
    table.in_flight_classes += channel.outstanding * (one_of_class(now) - one_of_class(before));
    for_each_queue(table, entry, [&](std::uint32_t queue) {
        const std::uint32_t order = queue_table(kind).entries[queue].work.order;
        set_order(kind, queue, queue_order(now, order & sequence));
    });
}

/// Modulo 2^32: work also leaves.
void add_in_flight(kqoPriorityTable& table, Channel& channel, std::uint32_t count) {
    const std::uint32_t place = place_of(table, channel);
    // The class in the entry, not the one the host has set since, is where this channel's work has
    // been counted. follow_class moves the count later.
    const std::uint32_t counted_in =
        place == no_entry ? class_of(channel) : Entry::from(table.entries[place]).priority_class;
    table.in_flight += count;
    table.in_flight_classes += count * one_of_class(counted_in);
    channel.outstanding += count;
    if (channel.high_priority) table.high_priority += count;
    if (table.in_flight == 0) table.high_priority = 0; // the host may have changed that, too
}

/// The order that it gives equal keys decides whose queues get the smaller numbers, so it is not
/// left to the library.
void heap_sort(std::span<Entry> heap) {
    // Builds a heap with the largest key on top by letting each added entry rise past smaller
    // parents.
    for (std::size_t added = 1; added < heap.size(); ++added)
        for (std::size_t at = added; at > 0 && heap[(at - 1) / 2].key() < heap[at].key();
             at = (at - 1) / 2)
            std::swap(heap[at], heap[(at - 1) / 2]);
    // Swaps the top behind the shrinking heap and lets its replacement sink, so keys end up
    // ascending. An empty span or a single entry skips the loop.
    for (std::size_t size = heap.size(); size-- > 1;) {
        std::swap(heap[0], heap[size]);
        for (std::size_t at = 0, child = 1; child < size; at = child, child = 2 * at + 1) {
            if (child + 1 < size && heap[child].key() < heap[child + 1].key()) ++child;
            if (heap[at].key() >= heap[child].key()) break;
            std::swap(heap[at], heap[child]);
        }
    }
}

} // namespace

std::uint32_t place_of(const kqoPriorityTable& table, const Channel& channel) {
    const std::uint32_t position = channel.position;
    // A position alone proves nothing: the channel may hold one from another table, or one that
    // has since been reused. The table has to point back at the same channel.
    if (position >= wire::priority_positions || table.channels[position] != &channel)
        return no_entry;
    return std::min<std::uint32_t>(table.places[position], no_entry);
}

std::uint32_t next_queue(const kqoPriorityTable& table, std::uint32_t queue) {
    return table.links[queue / links_per_word] >> queue % links_per_word * 4 & link_mask;
}

void set_order(DataMaster kind, std::uint32_t queue, std::uint32_t order) {
    // Two copies have to agree: the scheduler reads this one, and follow_class takes the sequence
    // from the other.
    std::atomic_ref(scheduler(kind).queue_priority[queue]).store(order, std::memory_order_relaxed);
    queue_table(kind).entries[queue].work.order = order; // it has to outlast a loss of power
}

void kqoPriorityTableInit(kqoPriorityTable& table) {
    constexpr std::uint32_t marker = 0xabcdabcd;
    if (table.marker == marker) return;
    // A compute hold may be set before the table is initialised, so it survives the reset.
    const std::uint32_t compute_stop = table.compute_stop;
    table = {};
    table.compute_stop = compute_stop;
    table.marker = marker;
    table.available_queues = ~0u;
    table.free_positions = ~0u;
    table.free_entries = ~0u;
    // Zeroes wouldn't do: a zero word is an entry in use with class 0 and no cost, and a zero
    // place is a valid one.
    std::ranges::fill(table.entries, Entry{}.word());
    std::ranges::fill(table.places, std::uint8_t{no_entry});
}

void kqoPriorityInsert(kqoPriorityTable& table, Channel& channel) {
    // A channel that was put out with work in flight stays out until that has all retired, even if
    // it submits more meanwhile.
    if (channel.outstanding || channel.in_table) return;
    make_room(table);
    const std::uint32_t position = lowest<std::uint32_t>(table.free_positions);
    const std::uint32_t place = lowest<std::uint32_t>(table.free_entries);
    table.free_positions &= ~(1u << position);
    table.free_entries &= ~(1u << place);
    table.channels[position].address = as_word(&channel);
    table.places[position] = static_cast<std::uint8_t>(place);
    table.unsorted = 1;
    // A cost from before the last forgetting no longer counts.
    if (channel.generation != table.generation) channel.saved_cost = 0;
    channel.generation = table.generation;
    channel.position = position;
    channel.in_table = 1;
    const Entry entry{.cost = channel.saved_cost,
                      .priority_class = class_of(channel),
                      .position = position,
                      .free = false,
                      .flag = channel.flags};
    table.entries[place] = entry.word();
}

void kqoPrioritySort(kqoPriorityTable& table) {
    std::array<Entry, wire::priority_positions> entries;
    const std::span used = std::span(entries).first(entries_in_use(table));
    for (std::size_t place = 0; place < used.size(); ++place)
        used[place] = Entry::from(table.entries[place]);
    // A free entry has key 1023, so it lands behind class 0 and ahead of class 1. Gaps may
    // therefore remain in the middle, which is why the loop below checks for them.
    heap_sort(used);

    std::uint32_t free_entries = ~0u;
    // The sort has moved entries, so both the places and the free mask are rebuilt from the new
    // order. Positions, and with them the channels' own fields, stay as they were.
    std::ranges::fill(table.places, std::uint8_t{no_entry});
    for (std::uint8_t place = 0; place < used.size(); ++place) {
        table.entries[place] = used[place].word();
        if (used[place].free) continue;
        free_entries &= ~(1u << place);
        table.places[used[place].position] = place;
    }
    table.free_entries = free_entries;
    table.unsorted = 0;
}

std::uint32_t kqoPriorityAddQueue(kqoPriorityTable& table, Channel& channel, DataMaster kind,
                                  std::uint32_t queue) {
    kqoPriorityInsert(table, channel); // another may have taken its place while it waited
    // An order of all ones would never be chosen.
    constexpr std::uint32_t last_sequence = 0x3ffffffe;
    // Has to come before the sequence is read, since renumbering starts again from zero. Numbers
    // handed out here end at 0x3ffffffd, so even class 3 stays below all ones.
    if (table.sequence >= last_sequence) kqoResequenceQueues(table, kind, nullptr);
    const std::uint32_t sequence = table.sequence;
    table.sequence = sequence + 1;

    std::uint32_t priority_class = class_of(channel);
    // Without an entry the queue still gets an order, but stays marked as available. Renumbering
    // finds it by its being busy.
    if (const std::uint32_t place = place_of(table, channel); place != no_entry) {
        Entry entry = Entry::from(table.entries[place]);
        follow_class(table, channel, kind, entry);
        priority_class = entry.priority_class;
        // Queues 3 and then 7 give first_queue 3, a link from 3 to 7, and the end mark at 7.
        if (entry.queue_count++ == 0)
            entry.first_queue = queue;
        else
            link(table, entry.last_queue, queue);
        link(table, queue, end_of_chain);
        entry.last_queue = queue;
        table.entries[place] = entry.word();
        table.available_queues &= ~(1u << queue);
    }
    return queue_order(priority_class, sequence);
}

void count_submission(kqoPriorityTable& table, Channel& channel) {
    add_in_flight(table, channel, 1);
}

void kqoPriorityCharge(kqoPriorityTable& table, DataMaster kind, std::uint32_t microseconds,
                       Channel& channel, std::uint32_t count) {
    constexpr std::uint32_t unit = 16;
    channel.previous_average = channel.last_average;
    // With no submissions the average is zero instead of a division by zero.
    channel.last_average = count ? microseconds / count : 0;
    const std::uint32_t place = place_of(table, channel);
    if (place == no_entry) return;

    Entry entry = Entry::from(table.entries[place]);
    follow_class(table, channel, kind, entry);
    // Even the shortest work costs one unit, and the sum stops at what ten bits can hold: 40
    // microseconds add 2, 5 add 1, and 1020 plus 10 becomes 1023.
    entry.cost = std::min(entry.cost + std::max(microseconds / unit, 1u), Entry::most_cost);
    table.entries[place] = entry.word();
    // The cost has only grown, so in a sorted table a look at the next entry is enough. Classes
    // aren't compared; a cheaper neighbour of a later class merely causes a sort that changes
    // nothing.
    if (place + 1 < no_entry) {
        const Entry next = Entry::from(table.entries[place + 1]);
        if (!next.free && next.cost < entry.cost) table.unsorted = 1;
    }
    channel.saved_cost = entry.cost;
    trace(TraceCode::cost, &channel, class_of(channel) << 24 | index_of(kind) << 16,
          channel.last_average, table.in_flight);
}

void kqoPriorityRetire(kqoPriorityTable& table, Channel& channel, std::uint32_t count) {
    // Before the lookup, so that a channel without an entry is still counted down. The negated
    // count wraps: 5 in flight plus -2 leaves 3.
    add_in_flight(table, channel, -count);
    const std::uint32_t place = place_of(table, channel);
    if (place == no_entry) return;
    Entry entry = Entry::from(table.entries[place]);
    // The chain starts with the oldest queue, so the first `count` are the finished ones. The
    // count may exceed the queues that the entry holds.
    for (; count != 0 && entry.queue_count != 0; --count)
        drop_first_queue(table, entry);
    // Without queues the entry still stays while work is in flight or the ring is busy, and keeps
    // the channel's rank.
    if (channel.outstanding || channel.ring_busy || entry.queue_count)
        table.entries[place] = entry.word();
    else
        remove(table, channel, place, entry);
}

} // namespace graphics
