// From the graph to the data masters, and out of it when they are done.

#include "graphics/core/reports.h"
#include "graphics/work/stamp_graph.h"
#include "graphics/work/work_handlers.h"

#include <atomic>

namespace graphics {

namespace {

using wire::kqoStampEntry;

StampGraph& graph = stamp_graph;
/// Counts entries that were dispatched or freed.
std::uint32_t steps;
/// By class and data master: the rows up to the one where a pass was cut short. The next goes on
/// behind them, or rows that always have work would take every queue that gets free.
std::array<std::array<Rows, 3>, class_count> rows_served;

/// Renders come first: they give memory back.
constexpr DataMaster pass_order[] = {DataMaster::pixel, DataMaster::vertex, DataMaster::compute};

wire::Command& command_of(const kqoStampEntry& entry) {
    return *reinterpret_cast<wire::Command*>(entry.command & ~kqoStampEntry::command_flags);
}

// An entry that doesn't check barriers passes at once. The default for ignored_row is the row
// count, which is no valid row, so nothing is ignored unless the caller names a row.
bool passes_barriers(const kqoStampRoot& root, const kqoStampEntry& entry,
                     std::uint32_t ignored_row = wire::stamp_row_count) {
    const EntryLinks links = EntryLinks::of(entry);
    return !links.checks_barriers ||
           kqoCheckBarriers(*root.channel, entry.ring_index, links.barriers, ignored_row);
}

Submission submit(const kqoStampRoot& root, kqoStampEntry& entry) {
    return handlers_of(root.kind).submit(*root.channel, command_of(entry), entry);
}

// --- partial renders ----------------------------------------------------------------------------

std::array<EarlyRender, slot_count(DataMaster::vertex)> early_renders;
std::atomic<std::uint32_t> slots_with_early_render;

/// The entry stays where it is, for the final render.
bool start_early(const EarlyRender& render, std::uint32_t vertex_slot) {
    const kqoStampRoot& root = graph.rows[render.row];
    // The request may be old by now: the row may have lost its entries, changed its kind or moved
    // past this render. It counts as long as the render is still the next entry to dispatch.
    const bool is_next = root.entries && root.kind == DataMaster::pixel &&
                         root.dispatch != root.add && root.dispatch == entry_index(render.entry);
    if (!is_next) return false;
    kqoStampEntry& entry = root.entries[root.dispatch];
    {
        // The render may still be waiting for its own vertex row, but for nothing else. The lock
        // covers this look at the graph and is released before the submission.
        const kor_lock_guard guard(graph.lock);
        if (graph.waits_for_other_than(render.vertex_row, render.row, root.dispatch)) return false;
    }
    if (!passes_barriers(root, entry, render.vertex_row)) return false;
    // Bit 0 marks the submission as partial and the bits above hold the vertex slot: slot 1 gives
    // 3, which the pixel handler shifts back to 1. It is zero again afterwards, so that the final
    // render of the same entry takes the ordinary path.
    entry.partial_render = vertex_slot << 1 | 1;
    const Submission result = submit(root, entry);
    entry.partial_render = 0;
    return result != Submission::refused;
}

void start_partial_renders() {
    for (const std::uint32_t slot : members(slots_with_early_render.load())) {
        // Once it runs, the slot may ask for the next at any moment.
        slots_with_early_render &= ~(1u << slot);
        // The request is copied first, because the interrupt thread may write a new one to the
        // same place.
        if (start_early(EarlyRender{early_renders[slot]}, slot))
            ++steps;
        else
            slots_with_early_render |= 1u << slot;
    }
}

// --- dispatching --------------------------------------------------------------------------------

/// Null when the row has nothing that could start.
kqoStampEntry* next_entry(std::uint32_t row) {
    const kqoStampRoot& root = graph.rows[row];
    const auto is_ready = [&] {
        return root.dispatch != root.add && root.entries[root.dispatch].waits_for == 0;
    };
    // The first look is without the lock. It is repeated under the lock before the ready bit goes,
    // since an entry may be completed on another thread in between, and clearing the bit then
    // would hide a row that can start.
    if (!is_ready()) {
        const kor_lock_guard guard(graph.lock);
        if (!is_ready()) {
            graph.ready &= ~row_bit(row);
            return nullptr;
        }
    }
    kqoStampEntry& entry = root.entries[root.dispatch];
    // A closed barrier leaves the ready bit set, so later passes ask again.
    return passes_barriers(root, entry) ? &entry : nullptr;
}

/// False when the data master takes no more.
bool dispatch(std::uint32_t row, kqoStampEntry& entry) {
    kqoStampRoot& root = graph.rows[row];
    entry.state = kqoStampEntry::dispatched;
    const Submission result = submit(root, entry);
    // Nothing will run for this entry, so it is completed here. Entries that wait for it can go
    // on, and free_row skips the handler because of left_out.
    if (result == Submission::left_out) {
        entry.left_out = 1;
        complete_stamp(entry);
    } else if (result != Submission::accepted) {
        return false;
    }
    root.dispatch = entry_index(root.dispatch + 1);
    ++steps;
    settle_channel(*root.channel, row, root.kind);
    return true;
}

// --- freeing ------------------------------------------------------------------------------------

void wipe(kqoStampEntry& entry) {
    constexpr std::uint64_t pattern = 0xabcdabc0abcdabc0;
    entry.waits_for = 0;
    entry.links = 0;
    entry.command = pattern;
    entry.attached = pattern;
    entry.ring_index = static_cast<std::uint32_t>(pattern);
}

/// Until the row has no more, the host has to be asked, or `is_overtaken`.
template <typename Condition>
void free_row(std::uint32_t row, Retirement& retirement, Condition is_overtaken) {
    kqoStampRoot& root = graph.rows[row];
    const WorkHandlers& handlers = handlers_of(root.kind);
    const std::uint8_t first = root.free;
    // The first entry is tried even if the pass is overtaken already. With free at 5 and completed
    // at 8, an overtaken pass frees 5 and stops at 6.
    while (root.free != root.completed && (root.free == first || !is_overtaken())) {
        kqoStampEntry& entry = root.entries[root.free];
        if (!entry.left_out &&
            !handlers.complete(retirement, *root.channel, command_of(entry), entry))
            break;
        root.has_left_out |= entry.left_out != 0;
        wipe(entry);
        root.free = entry_index(root.free + 1);
        ++steps;
    }
    {
        // Entries may complete on other threads, so comparing and clearing the bit are one step
        // under the lock. The bit stays when the loop ended early, and a later pass goes on from
        // there.
        const kor_lock_guard guard(graph.lock);
        if (root.free == root.completed) graph.completed &= ~row_bit(row);
    }
    if (root.free == first) return;
    retire_row(retirement, *root.channel, root.kind);
    settle_channel(*root.channel, row, root.kind);
}

} // namespace

bool kqoDispatchStamps(std::uint32_t priority_class, DataMaster kind) {
    const bool is_pixel = kind == DataMaster::pixel;
    // A bit that differs from this copy later on means that work of that class got ready since the
    // pass began.
    const std::uint32_t before = graph.pixel_readied;
    const std::uint32_t rivals =
        is_pixel ? more_urgent_than(priority_class) : as_urgent_as(priority_class);
    const Rows rows = graph.ready & graph.of_class[priority_class] & graph.of_kind[index_of(kind)];
    Rows& served = rows_served[priority_class][index_of(kind)];
    // Rows not yet served go first. If 1, 4 and 9 have work and the last pass was cut short at 4,
    // this one takes 9, then 1 and 4.
    for (const Rows part : {rows & ~served, rows & served})
        for (const std::uint32_t row : members(part))
            while (kqoStampEntry* const entry = next_entry(row)) {
                if (!dispatch(row, *entry)) return false;
                // Marks this row and all below it: row 4 gives 0x1f. When the data master takes no
                // more, the mark of the last row that got a queue remains.
                served = row_bit(row) | (row_bit(row) - 1);
                // Vertex and compute passes also stop for a requested partial render, which
                // run_stamp_passes starts before anything else.
                if (((graph.pixel_readied ^ before) & rivals) ||
                    (!is_pixel && slots_with_early_render))
                    return true;
            }
    served = 0;
    return false;
}

bool kqoFreeStamps(std::uint32_t priority_class, DataMaster kind) {
    const Rows rows =
        graph.completed & graph.of_class[priority_class] & graph.of_kind[index_of(kind)];
    const auto is_overtaken = [before = graph.readied, rivals = as_urgent_as(priority_class)] {
        return ((graph.readied ^ before) & rivals) != 0;
    };
    Retirement retirement;
    for (const std::uint32_t row : members(rows)) {
        free_row(row, retirement, is_overtaken);
        if (is_overtaken()) break;
    }
    end_retirement(retirement);
    retry_blocked_channels();
    // Asked once more at the end, so work that got ready during the retry counts too.
    return is_overtaken();
}

bool stamps_can_progress(std::uint32_t open_data_masters) {
    Rows open = 0;
    for (const std::uint32_t kind : members(open_data_masters))
        open |= graph.of_kind[kind];
    return (graph.ready & open) || graph.completed || slots_with_early_render;
}

bool has_open_stamps() { return graph.ready || graph.completed; }

namespace {

/// True when more urgent work has turned up.
bool run_passes(const Rows& rows, std::uint32_t priority_class, decltype(kqoFreeStamps) pass) {
    for (const DataMaster kind : pass_order)
        if ((rows & graph.of_class[priority_class] & graph.of_kind[index_of(kind)]) &&
            pass(priority_class, kind))
            return true;
    return false;
}

} // namespace

// A class dispatches before it retires. An overtaken pass ends the whole run with true, so the
// next call begins at class 0 again, and the idle handlers are reached just when no pass was
// overtaken.
bool run_stamp_passes() {
    const std::uint32_t before = steps;
    start_partial_renders();
    for (std::uint32_t priority_class = 0; priority_class < class_count; ++priority_class) {
        if (!((graph.ready | graph.completed) & graph.of_class[priority_class])) continue;
        if (run_passes(graph.ready, priority_class, kqoDispatchStamps) ||
            run_passes(graph.completed, priority_class, kqoFreeStamps))
            return true;
    }
    for (const DataMaster kind : pass_order)
        handlers_of(kind).idle();
    return steps != before;
}

void free_all_stamps() {
    for (std::uint32_t priority_class = 0; priority_class < class_count; ++priority_class)
        while (run_passes(graph.completed, priority_class, kqoFreeStamps)) {
        }
}

void request_partial_render(std::uint32_t vertex_slot, const EarlyRender& render) {
    if (render.row >= wire::stamp_row_count)
        return kqoLogPrintf("ERROR: no row %u for a partial render", render.row);
    // The request must be in place before its bit is set, because the main thread reads it once it
    // sees the bit.
    early_renders[vertex_slot] = render;
    slots_with_early_render |= 1u << vertex_slot;
}

void reset_stamps() {
    reset_stamp_graph();
    reset_channel_reader();
    // The old requests may stay in early_renders: without their bits they aren't read.
    slots_with_early_render = 0;
    rows_served = {};
    kqoStamps = {};
}

} // namespace graphics
