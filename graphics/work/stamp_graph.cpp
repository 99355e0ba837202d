/*
 * Keeps track of which commands wait for which others, and marks the rows whose next entry may
 * start. bind gives a row to a channel, add_dependent links a waiting entry to its producer and
 * raises its count, and kqoUpdateStamps appends the entry itself. complete moves the row's
 * completed index on and walks the producer's links; satisfy lowers each count and sets the row's
 * ready bit when it reaches zero. The links lie in a fixed pool here, while the entries belong to
 * the channel. The graph's lock covers what completions change.
 */
#include "graphics/work/stamp_graph.h"

#include "graphics/core/reports.h"
#include "kernel/abort.h"

#include <algorithm>

namespace graphics {

StampGraph stamp_graph;
kqoStampState kqoStamps;

namespace {

using wire::kqoStampEntry;

/// One of the entries that wait for another.
struct kqoStampLink {
    std::uint32_t row : 7;
    std::uint32_t entry : 7;
    // The next dependent of the same producer or, in a free link, the next free one.
    std::uint32_t next : 14;
    std::uint32_t valid : 1;
    // Set on the link that was added first, since lists grow at the front. Its `next` means
    // nothing.
    std::uint32_t last : 1;
    std::uint32_t producer_row;
};

class LinkPool {
  public:
    // Indices, and this value itself as the sign of failure, must fit the 13 bits of
    // EntryLinks::first_dependent.
    static constexpr std::uint32_t size = 6144;

    /// Where the link is kept; `size` when there is no room.
    std::uint32_t add(kqoStampLink link) {
        if (free_count_ == 0 && used_ == size) return size;
        // Returned links are used up before fresh ones. used_ only grows until clear(), so links
        // from there on hold nothing that counts.
        const std::uint32_t index = free_count_ ? first_free_ : used_++;
        if (free_count_) {
            first_free_ = links_[index].next;
            --free_count_;
        }
        links_[index] = link;
        return index;
    }
    /// The first index of a list comes from the host's memory: the link may not be valid.
    kqoStampLink take(std::uint32_t index) {
        // The empty link has valid 0, which ends the walk in complete().
        if (index >= used_ || !links_[index].valid) return {};
        const kqoStampLink link = links_[index];
        // Clearing `valid` keeps a link from entering the free list twice.
        links_[index] = {};
        links_[index].next = first_free_;
        first_free_ = index;
        ++free_count_;
        return link;
    }
    bool has(auto is_meant) const {
        return std::any_of(links_.begin(), links_.begin() + used_,
                           [&](const kqoStampLink& link) { return link.valid && is_meant(link); });
    }
    // The links themselves can stay: nothing at or above used_ is read before add() has written
    // it.
    void clear() { used_ = free_count_ = 0; }

  private:
    std::array<kqoStampLink, size> links_;
    std::uint32_t used_, first_free_, free_count_;
} pool;

void satisfy(StampGraph& graph, kqoStampLink dependent) {
    const kqoStampRoot& root = graph.rows[dependent.row];
    // The row may have been released since the link was made.
    if (!root.entries) return;
    wire::u32& waits_for = root.entries[dependent.entry].waits_for;
    const std::uint32_t count = waits_for;
    // A count of 0 stays 0 instead of wrapping. Only the step from 1 to 0 makes the row ready.
    if (count > 0) waits_for = count - 1;
    if (count != 1) return;
    graph.ready |= row_bit(dependent.row);
    graph.readied += one_of_class(root.priority_class);
    if (root.kind == DataMaster::pixel) graph.pixel_readied += one_of_class(root.priority_class);
}

} // namespace

// All four indices start at the channel's next entry, so the row begins empty.
void StampGraph::bind(std::uint32_t row, wire::Channel& channel, DataMaster kind,
                      std::uint32_t index) {
    release(row);
    const std::uint8_t first = entry_index(index);
    const std::uint8_t priority_class = channel.priority_class % class_count;
    // Work that was left out writes no stamp: only this value tells others that it is over.
    const std::uint32_t last_value = rows[row].last_value;
    // The old value is kept only if the new channel goes on right behind it: if it ended at index
    // 41, a first index of 42 qualifies and 43 doesn't. This works because release() leaves
    // last_value and has_left_out in the row.
    const bool goes_on = rows[row].has_left_out && entry_index(last_value + 1) == first;
    rows[row] = {channel.stamp_entries, &channel, first,   first,      first,  first,
                 priority_class,        kind,     goes_on, last_value, goes_on};
    of_class[priority_class] |= row_bit(row);
    of_kind[index_of(kind)] |= row_bit(row);
}

void StampGraph::release(std::uint32_t row) {
    kqoStampRoot& root = rows[row];
    if (!root.channel) return;
    of_class[root.priority_class] &= ~row_bit(row);
    of_kind[index_of(root.kind)] &= ~row_bit(row);
    root.entries = nullptr;
    root.channel = nullptr;
    // A pass that was cut short hasn't seen that the row has nothing more to start.
    const kor_lock_guard guard(lock);
    ready &= ~row_bit(row);
}

// New links go in front: if B and then C wait for A, the list is C, B, with B marked as last.
bool StampGraph::add_dependent(kqoStampEntry& producer, std::uint32_t row, std::uint32_t index) {
    EntryLinks links = EntryLinks::of(producer);
    const std::uint32_t link =
        pool.add({row, index, links.first_dependent, true, !links.has_dependents, links.row});
    // Nothing has been changed yet, neither the producer nor the count, so the caller can try
    // again.
    if (link == LinkPool::size) return false;
    links.first_dependent = link;
    links.has_dependents = true;
    links.store(producer);
    rows[row].entries[index].waits_for += 1;
    return true;
}

// Links hang on producers and can't be found from the waiting entry, so this searches the pool up
// to its highest used link.
bool StampGraph::waits_for_other_than(std::uint32_t producer_row, std::uint32_t row,
                                      std::uint32_t index) const {
    return pool.has([=](const kqoStampLink& link) {
        return link.row == row && link.entry == index && link.producer_row != producer_row;
    });
}

void StampGraph::complete(kqoStampEntry& entry) {
    const EntryLinks links = EntryLinks::of(entry);
    entry.state = kqoStampEntry::done;
    // Work that was stopped may end after its successors, which are retired with it.
    kqoStampRoot& root = rows[links.row];
    // Entries may end out of order: if 6 ends before 5, the index stays at 5, and when 5 ends it
    // moves to 7 in one go.
    while (root.completed != root.add &&
           root.entries[root.completed].state == kqoStampEntry::done) {
        root.completed = entry_index(root.completed + 1);
        completed |= row_bit(links.row);
    }
    // Dependents are let go at once, even if an earlier entry still holds the completed index
    // back.
    if (!links.has_dependents) return;
    for (kqoStampLink link = pool.take(links.first_dependent); link.valid;
         link = link.last ? kqoStampLink{} : pool.take(link.next))
        satisfy(*this, link);
}

// For callers that don't hold the lock yet.
void complete_stamp(kqoStampEntry& entry) {
    const kor_lock_guard guard(stamp_graph.lock);
    stamp_graph.complete(entry);
}

// The row must be bound, and stamps must come without a gap: a value whose index isn't the row's
// add index aborts.
void kqoUpdateStamps(const wire::Command& command, std::uint32_t row, std::uint32_t value,
                     std::uint32_t ring_index, std::uint64_t attached) {
    kqoStampRoot& root = stamp_graph.rows[row];
    const std::uint32_t index = entry_index(value);
    if (index != root.add)
        KOR_abort(
            "DAG: Non Sequential Stamp Updates seen entryIdx 0x%x roots.dag 0x%x stampIdx 0x%x "
            "stampValue 0x%x channel %p channelRingCommandIndex 0x%x",
            index, root.add, row, value, static_cast<void*>(root.channel), ring_index);
    kqoStampEntry& entry = root.entries[index];
    // The pointer's low bits carry the class above two bits of kind: class 2 and kind index 1 give
    // 0b1001.
    entry.command = (as_word(&command) & ~kqoStampEntry::command_flags) | root.priority_class << 2 |
                    index_of(root.kind);
    entry.state = kqoStampEntry::added;
    entry.attached = attached;
    entry.ring_index = ring_index;
    entry.left_out = 0;
    // Read first and stored with only the row changed, so barriers and dependents already noted in
    // the word survive. The entry's waits_for isn't touched either, as add_dependent may have
    // raised it.
    EntryLinks links = EntryLinks::of(entry);
    links.row = row;
    links.store(entry);
    root.has_value = true;
    root.last_value = value;

    const kor_lock_guard guard(stamp_graph.lock);
    // Only if everything before it has been dispatched is this entry the row's next one. The count
    // is read under the lock because a completion may be lowering it; if it isn't 0 yet, satisfy()
    // sets the bit later.
    if (root.add == root.dispatch && entry.waits_for == 0) stamp_graph.ready |= row_bit(row);
    root.add = entry_index(index + 1);
}

void reset_stamp_graph() {
    const kor_lock_guard guard(stamp_graph.lock);
    stamp_graph.rows.fill({});
    stamp_graph.of_class = {};
    stamp_graph.of_kind = {};
    stamp_graph.ready = stamp_graph.completed = 0;
    // Together with the rows, because links name rows by number and would otherwise count for new
    // owners.
    pool.clear();
}

} // namespace graphics
