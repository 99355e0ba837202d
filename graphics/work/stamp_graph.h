#pragma once
// The graph itself, for those who fill it (channel_reader.cpp) and empty it (stamp_passes.cpp).

#include "graphics/work/bits.h"
#include "graphics/work/stamps.h"
#include "kernel/sync/lock.h"

#include <array>

namespace graphics {

using Rows = unsigned __int128;
constexpr Rows row_bit(std::uint32_t row) { return Rows{1} << row; }
constexpr std::uint8_t entry_index(std::uint32_t value) { return value % wire::stamp_entry_count; }

/// An entry's word `links`.
struct EntryLinks {
    std::uint32_t first_dependent : 13;
    std::uint32_t has_dependents : 1;
    std::uint32_t row : 7;
    std::uint32_t checks_barriers : 1; ///< one of them waits for a word in memory
    std::uint32_t barriers : 10;       ///< in front of its command

    static EntryLinks of(const wire::kqoStampEntry& entry) {
        return std::bit_cast<EntryLinks>(std::uint32_t{entry.links});
    }
    void store(wire::kqoStampEntry& entry) const {
        entry.links = std::bit_cast<std::uint32_t>(*this);
    }
};

/// A row. Its entries are added, dispatched, completed and freed in their order, so the four
/// indices follow each other round the channel's array.
struct kqoStampRoot {
    wire::kqoStampEntry* entries; ///< null while no channel has the row
    wire::Channel* channel;
    std::uint8_t add, dispatch, completed, free;
    std::uint8_t priority_class;
    DataMaster kind;
    bool has_value;
    std::uint32_t last_value; ///< the stamp of the entry that was added last
    bool has_left_out;        ///< work that never writes its stamp

    bool is_empty() const { return free == add; }
    /// One entry stays unused, or a full row would look like an empty one.
    bool is_full() const { return entry_index(add + 1) == free; }
    bool is_unfinished(std::uint32_t index) const {
        return entry_index(index - completed) < entry_index(add - completed) &&
               entries[index].state != wire::kqoStampEntry::done;
    }
};

struct StampGraph {
    std::array<kqoStampRoot, wire::stamp_row_count> rows;
    std::array<Rows, class_count> of_class;
    std::array<Rows, 3> of_kind;

    /// Completions come from the interrupt thread. The lock is for everything that they change:
    /// what follows, a row's completed index, and an entry's count and dependents.
    kor_lock lock;
    Rows ready;     ///< their next entry may be waiting for nothing
    Rows completed; ///< they have entries to free
    // Count entries that have become ready, by class: of any data master, and of pixel work.
    std::uint32_t readied, pixel_readied;

    /// Gives the row to the channel, whose next entry has that index.
    void bind(std::uint32_t row, wire::Channel& channel, DataMaster kind, std::uint32_t index);
    void release(std::uint32_t row);

    // Under the lock.
    /// False when there are too many dependencies already.
    bool add_dependent(wire::kqoStampEntry& producer, std::uint32_t row, std::uint32_t index);
    /// Whether the entry of `row` depends on work of any row but `producer_row`.
    bool waits_for_other_than(std::uint32_t producer_row, std::uint32_t row,
                              std::uint32_t index) const;
    void complete(wire::kqoStampEntry& entry);
};
extern StampGraph stamp_graph;

/// Adds the entry of a command to a row that its channel has. `attached` may be 0.
void kqoUpdateStamps(const wire::Command& command, std::uint32_t row, std::uint32_t value,
                     std::uint32_t ring_index, std::uint64_t attached);

/// Whether the words in memory have come far enough that so many barriers in front of the ring's
/// slot wait for. Those for work of `ignored_row` don't count.
bool kqoCheckBarriers(const wire::Channel& channel, std::uint32_t ring_index, std::uint32_t count,
                      std::uint32_t ignored_row = wire::stamp_row_count);

/// When the channel has nothing left to do: tells the host, and lets go of the row.
void settle_channel(wire::Channel& channel, std::uint32_t row, DataMaster kind);
/// Goes on with channels that had to wait for a change in the graph.
void retry_blocked_channels();

// Parts of reset_stamps.
void reset_stamp_graph();
void reset_channel_reader();

} // namespace graphics
