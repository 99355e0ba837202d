/*
 * Decides when running work has to give way, and stops it. kqoPriorityTick drives this by a tick
 * count: it compares classes first, and only if that stops nothing does it compare the GPU time of
 * channels. Both ways end in stop_work_of, which holds the scheduler back, lets the caller
 * renumber queues, stops the work and releases the scheduler. Compute can also be held as a whole;
 * that hold is not released here, and `compute_stop` records it.
 */
#include "graphics/work/preemption.h"

#include "graphics/core/events.h"
#include "graphics/core/reports.h"
#include "graphics/work/control_channel.h"
#include "graphics/work/priority.h"
#include "graphics/work/queues.h"
#include "graphics/work/work_handlers.h"

#include <utility>

namespace graphics {

namespace {

using wire::Channel;
using Entry = kqoPriorityEntry;

/// Nothing starts between the decision and the stop.
template <typename Preparation>
void stop_work_of(Channel* channel, DataMaster kind, Preparation prepare) {
    constexpr StopReason every_slot = StopReason::pixel;
    hold_new_work(scheduler_of(kind), true);
    prepare();
    kqoStopDataMaster(kind, channel, every_slot);
    hold_new_work(scheduler_of(kind), false);
    post_commands();
}

// Continues from table.sequence, so the order of calls is the order in which the scheduler takes
// queues within a class. A free entry is passed over, which lets number_all_queues hand in an
// empty `waiting`.
void number_queues(kqoPriorityTable& table, DataMaster kind, Entry entry) {
    if (entry.free) return;
    const auto number = [&](std::uint32_t queue) {
        set_order(kind, queue, queue_order(entry.priority_class, table.sequence));
        table.sequence += 1;
    };
    for_each_queue(table, entry, number);
    // The entry doesn't count partial renders, which would fall behind all later work.
    const wire::QueueTable& queues = queue_table(kind);
    // Queues that are busy although the table calls them available are those that no entry has
    // counted.
    for (const std::uint32_t queue : members(queues.busy_entries & table.available_queues))
        if (queues.entries[queue].work.channel == table.channels[entry.position]) number(queue);
}

// With entries A, B of class 0 and C of class 1, and A as `last`, A is set aside, B is numbered,
// and on reaching C the class rises, so A comes next and then C. With no_entry as `last` no place
// matches and the table's order is kept.
void number_all_queues(kqoPriorityTable& table, DataMaster kind, std::uint32_t last) {
    table.sequence = 0;
    Entry waiting; // `last`, once it has been met
    for (std::uint32_t place = 0; place < entries_in_use(table); ++place) {
        const Entry entry = Entry::from(table.entries[place]);
        if (place == last) {
            waiting = entry;
            continue;
        }
        if (waiting.priority_class < entry.priority_class)
            number_queues(table, kind, std::exchange(waiting, {}));
        number_queues(table, kind, entry);
    }
    number_queues(table, kind, waiting);
}

void forget_costs(kqoPriorityTable& table) {
    for (std::uint32_t place = 0; place < entries_in_use(table); ++place) {
        Entry entry = Entry::from(table.entries[place]);
        Channel* const channel = table.channels[entry.position];
        if (entry.free || !channel) continue;
        channel->accumulated_cost += entry.cost;
        channel->saved_cost = 0;
        entry.cost = 0;
        table.entries[place] = entry.word();
    }
    // Channels outside the table keep a saved cost with the old generation, and kqoPriorityInsert
    // drops it when the two differ. The entries need no new sort: with costs at zero, a sorted
    // table stays sorted by class.
    table.generation = table.ticks;
}

/// Whose turn may be over. Pixel work of the most urgent class is left alone.
Channel* find_victim(DataMaster kind) {
    std::array<Channel*, 2> oldest{};
    kqoFindOldestWork(kind, oldest, {});
    const bool is_spared = kind == DataMaster::pixel && oldest[0] && class_of(*oldest[0]) == 0;
    // Index 1 if the oldest is spared. It may be null, and then no turn is taken.
    return oldest[is_spared];
}

void take_turns(kqoPriorityTable& table, DataMaster kind) {
    constexpr std::uint32_t most_considered = 2, tolerance = 21;
    Channel* const victim = find_victim(kind);
    if (!victim) return;
    if (table.unsorted) kqoPrioritySort(table);
    const std::uint32_t key =
        Entry{.cost = victim->saved_cost, .priority_class = class_of(*victim)}.key();
    // Counts only rivals that could run in the victim's place, so skipped entries don't use up the
    // limit.
    std::uint32_t considered = 0;
    for (std::uint32_t place = 0; place < entries_in_use(table) && considered < most_considered;
         ++place) {
        const Entry entry = Entry::from(table.entries[place]);
        const Channel* const rival = table.channels[entry.position];
        if (!entry.has_queues() || !rival || rival == victim ||
            (kind == DataMaster::pixel && entry.priority_class == 0))
            continue;
        ++considered;
        // Keys are the class times 1024 plus the cost. For a victim of class 1 and cost 100 the
        // key is 1124: a rival of cost 79 gives 1103 + 21 = 1124 and is too close, one of cost 78
        // gives 1123 and wins.
        if (entry.key() + tolerance >= key) continue;
        if (rival->group == victim->group) return;
        trace(TraceCode::preempted_by_cost, victim, key, rival, entry.key());
        return kqoResequenceQueues(table, kind, victim);
    }
}

const Channel* first_with_queues(const kqoPriorityTable& table) {
    for (std::uint32_t place = 0; place < entries_in_use(table); ++place)
        if (const Entry entry = Entry::from(table.entries[place]); entry.has_queues())
            return table.channels[entry.position];
    return nullptr;
}

} // namespace

void kqoResequenceQueues(kqoPriorityTable& table, DataMaster kind, Channel* last) {
    stop_work_of(last, kind,
                 [&] { number_all_queues(table, kind, last ? place_of(table, *last) : no_entry); });
}

bool kqoPreemptCheck(kqoPriorityTable& table, DataMaster kind) {
    Channel* running = nullptr;
    kqoFindOldestWork(kind, {&running, 1}, {});
    if (!running) return false;
    if (table.unsorted) kqoPrioritySort(table);
    const Channel* const urgent = first_with_queues(table);
    if (!urgent || class_of(*urgent) >= class_of(*running)) return false;
    trace(TraceCode::preempted_by_class, running, class_of(*running), urgent, class_of(*urgent));
    // No renumbering is needed, as the class fills the top two bits of an order: class 0 with
    // sequence 900 is still smaller than class 1 with sequence 5.
    stop_work_of(running, kind, [] {});
    return true;
}

void hold_compute(kqoPriorityTable& compute) {
    if (compute.compute_stop || !kqoCanStartWork(DataMaster::compute)) return;
    compute.compute_stop = 1;
    trace(TraceCode::compute_held, DataMaster::compute, 1);
    hold_new_work(Scheduler::compute, true);
    kqoStopDataMaster(DataMaster::compute, nullptr, StopReason::compute);
}

void kqoPreemptCompute(kqoPriorityTable& compute, std::uint32_t classes) {
    if (has_only(compute, classes)) hold_compute(compute);
}

void kqoPriorityTick(kqoPriorityTable& table, DataMaster kind) {
    // In ticks. Turns come with checks, so theirs is a multiple.
    constexpr std::uint32_t memory = 64, check_interval = 3, turn_interval = 24;
    const std::uint32_t tick = table.ticks;
    if (tick % memory == 0) forget_costs(table);
    // kqoPreemptCheck runs on every third tick, and its result guards the rest: after a stop by
    // class, no turn is taken on that tick. A turn interval that isn't a multiple of three would
    // make turns rarer than it says.
    if (tick % check_interval == 0 && !kqoPreemptCheck(table, kind) && !table.compute_stop &&
        tick % turn_interval == 0 && table.in_flight && entries_in_use(table) > 1)
        take_turns(table, kind);
    table.ticks = tick + 1;
}

} // namespace graphics
