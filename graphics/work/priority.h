#pragma once
// A data master's channels, ordered by their class and by the GPU time that they have had, and the
// queues that each holds. On the main thread.

#include "graphics/core/shared.h"
#include "graphics/work/bits.h"

#include <cstdint>

namespace graphics {

using kqoPriorityTable = wire::PriorityTable;
inline kqoPriorityTable& priorities(DataMaster kind) {
    return kind == DataMaster::vertex  ? vertex_record().priorities
           : kind == DataMaster::pixel ? pixel_record().priorities
                                       : compute_record().priorities;
}
inline std::uint32_t class_of(const wire::Channel& channel) {
    return channel.priority_class % class_count;
}

/// The scheduler takes the queue with the smallest first.
constexpr std::uint32_t queue_order(std::uint32_t priority_class, std::uint32_t sequence) {
    return priority_class << 30 | sequence;
}

/// Once in the table's life.
void kqoPriorityTableInit(kqoPriorityTable& table);
/// The channel has new work. In a full table it takes the place of one that has nothing in a queue,
/// which comes back when it has: what that waits for may be this channel's work.
void kqoPriorityInsert(kqoPriorityTable& table, wire::Channel& channel);
/// The channel takes the queue. Answers its order.
std::uint32_t kqoPriorityAddQueue(kqoPriorityTable& table, wire::Channel& channel, DataMaster kind,
                                  std::uint32_t queue);
/// One more is in flight.
void count_submission(kqoPriorityTable& table, wire::Channel& channel);
/// So many of the channel's submissions have taken so long together.
void kqoPriorityCharge(kqoPriorityTable& table, DataMaster kind, std::uint32_t microseconds,
                       wire::Channel& channel, std::uint32_t count);
/// The channel's oldest submissions are done. It leaves the table when it has nothing left.
void kqoPriorityRetire(kqoPriorityTable& table, wire::Channel& channel, std::uint32_t count);
void kqoPrioritySort(kqoPriorityTable& table);

struct kqoPriorityEntry {
    static constexpr std::uint32_t most_cost = 1023;

    std::uint32_t cost : 10 = most_cost; ///< in units of 16 microseconds
    std::uint32_t priority_class : 2 = 0;
    std::uint32_t queue_count : 5 = 0;
    std::uint32_t position : 5 = 0; ///< of the channel
    std::uint32_t free : 1 = true;
    std::uint32_t flag : 1 = 0;
    std::uint32_t first_queue : 4 = 0;
    std::uint32_t last_queue : 4 = 0;

    static kqoPriorityEntry from(std::uint32_t word) {
        return std::bit_cast<kqoPriorityEntry>(word);
    }
    std::uint32_t word() const { return std::bit_cast<std::uint32_t>(*this); }
    /// The smallest goes first.
    std::uint32_t key() const { return word() & 0xfff; }
    bool has_queues() const { return !free && queue_count != 0; }
};

/// The entries up to the last one that is in use.
inline std::uint32_t entries_in_use(const kqoPriorityTable& table) {
    return static_cast<std::uint32_t>(std::bit_width(~std::uint32_t{table.free_entries}));
}
inline constexpr std::uint32_t no_entry = wire::priority_positions;
/// Where the channel's entry is, no_entry when it isn't in this table.
std::uint32_t place_of(const kqoPriorityTable& table, const wire::Channel& channel);
/// The one that the same channel has taken after this.
std::uint32_t next_queue(const kqoPriorityTable& table, std::uint32_t queue);
/// Visits the queues of a channel in the order in which it has taken them.
template <typename Function>
void for_each_queue(const kqoPriorityTable& table, const kqoPriorityEntry& entry,
                    Function function) {
    std::uint32_t queue = entry.first_queue;
    for (std::uint32_t i = 0; i < entry.queue_count; ++i, queue = next_queue(table, queue))
        function(queue);
}
/// For work that is queued already.
void set_order(DataMaster kind, std::uint32_t queue, std::uint32_t order);

} // namespace graphics
