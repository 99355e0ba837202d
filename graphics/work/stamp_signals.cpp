/*
 * Collects the stamps of finished commands in items and makes them visible to the host in batches.
 * An item is put into a list by its target, and attach_stamp stores the addresses of its stamps
 * and counts the work done. kqoSignalStamps walks the list from the head while items are due,
 * writes their stamps after a flush and posts one event record for the whole walk. Stamps of an
 * item that isn't due stay in it until a later walk.
 */
#include "graphics/work/stamp_signals.h"

#include "graphics/core/gpu.h"
#include "graphics/core/reports.h"
#include "graphics/core/threads.h"
#include "graphics/work/bits.h"
#include "graphics/work/stamps.h"
#include "kernel/memory/cache.h"

#include <algorithm>

namespace graphics {

namespace {

using wire::StampItem;
using Link = wire::Pointer<StampItem>;

/// Lets the link lead to the item, or end the list.
void connect(wire::StampList& list, Link& link, StampItem* item) {
    // The back link holds the address of the link that leads to the item, not of the item before
    // it, so the head needs no special case.
    link.address = as_word(item);
    (item ? item->back_link : list.tail) = as_word(&link);
}

// A single data master that reaches the limit is enough: with limit 4, progress of 1, 4 and 0
// makes the item due, while 3, 3 and 3 doesn't. With a limit of 0 it is due at once.
bool is_due(const StampItem& item) {
    const std::uint32_t limit = item.limit;
    return item.done == item.target || item.due ||
           std::ranges::any_of(item.progress, [&](std::uint32_t count) { return count >= limit; });
}

/// What the work has written must be there before the host hears of it.
void flush_results(const StampItem& item) {
    const kor_lock_guard guard(kqoInterruptLock);
    write(gpu::flush_request, item.context << gpu::flush::context_shift |
                                  (item.flush_a & 0x3f) << gpu::flush::stamp_option_shift |
                                  gpu::flush::stamps);
    wait_until_set(gpu::flush_done, 1);
}

void write_stamp(const wire::StampSlot& stamp, TraceCode trace_code, std::uint32_t tag,
                 wire::EventRecord& event) {
    KOR_cache_clean_invalidate(&stamp, sizeof stamp);
    const std::uint32_t index = stamp.row, value = stamp.value;
    if (index >= wire::stamp_row_count) return kqoLogPrintf("ERROR: no stamp index %u", index);
    event.stamps[index / 32] |= 1u << index % 32;
    if (has_failed()) return;
    *reinterpret_cast<wire::u32*>(std::uint64_t{stamp.address}) = value;
    trace(trace_code, value, index, stamp.tag, tag);
}

void write_stamps(StampItem& item, std::uint32_t tag, wire::EventRecord& event) {
    constexpr std::uint32_t slots = 0xff;
    constexpr TraceCode codes[] = {TraceCode::vertex_stamp, TraceCode::pixel_stamp,
                                   TraceCode::compute_stamp};
    auto& groups = item.groups;
    if ((groups[0].mask | groups[1].mask | groups[2].mask) == 0) return;
    flush_results(item);
    for (std::uint32_t kind = 0; kind < groups.size(); ++kind) {
        StampItem::Group& group = groups[kind];
        for (const std::uint32_t slot : members(group.mask & slots)) {
            const std::uintptr_t address = group.slots[slot];
            // The address and later the mask are cleared, so another visit to an unfinished item
            // doesn't write the same stamp twice.
            group.slots[slot] = 0;
            if (address)
                write_stamp(*reinterpret_cast<wire::StampSlot*>(address), codes[kind], tag, event);
        }
        group.mask = 0;
    }
}

} // namespace

void kqoQueueStampItem(wire::StampList& list, StampItem& item) {
    if (item.in_list) return;
    Link* link = &list.head;
    const std::uint32_t target = item.target;
    // The signed difference keeps the order across a wrap of the targets. Items with a greater or
    // equal target are passed: in a list of 9 and 5, a 7 goes between them and another 5 to the
    // end.
    while (link->get() && static_cast<std::int32_t>(target - (*link)->target) <= 0)
        link = &(*link)->next;
    // The new item takes over the rest of the list first; the other way round, the rest would be
    // lost.
    connect(list, item.next, *link);
    connect(list, *link, &item);
    item.in_list = 1;
}

void attach_stamp(StampItem& item, DataMaster kind, std::uint32_t context,
                  const wire::StampSlot& stamp) {
    trace(TraceCode::stamp_attached, &item, stamp.value);
    StampItem::Group& group = item.groups[index_of(kind)];
    if (const std::uint32_t slot = stamp.slot; slot < group.slots.size()) {
        group.slots[slot] = static_cast<std::uint32_t>(as_word(&stamp));
        group.mask |= 1u << slot;
    } else {
        kqoLogPrintf("ERROR: no stamp slot %u", slot);
    }
    item.context = context;
    // Counted even when the slot number was bad, or the item couldn't reach its target. The count
    // in done runs on across signals, while progress starts again after each.
    item.done += 1;
    item.progress[index_of(kind)] += 1;
    item.due |= stamp.flush;
}

void kqoSignalStamps(wire::StampList& list, std::uint32_t tag) {
    const bool flush_all = list.flush_all || !kqoHostConfig.batch_stamps;
    wire::EventRecord event{};
    bool any = false;
    Link* link = &list.head;
    for (StampItem* item; (item = *link) && (flush_all || is_due(*item)); any = true) {
        item->progress = {};
        item->due = 0;
        if (item->done == item->target) {
            trace(TraceCode::stamps_complete, item, item->done);
            trace(TraceCode::stamps_leave_list, item, &list);
            // The link stays where it is, as it now leads to the item behind the one removed.
            connect(list, *link, item->next);
            item->in_list = 0;
        } else {
            link = &item->next;
        }
        write_stamps(*item, tag, event);
    }
    if (!any) return;
    trace(TraceCode::stamps_told, event.stamps[0] | std::uint64_t{event.stamps[1]} << 32,
          event.stamps[2] | std::uint64_t{event.stamps[3]} << 32);
    // Posted after the walk, so the stamps have been written when the host hears of them.
    event.type = static_cast<std::uint32_t>(wire::Event::stamps);
    post_event_record(event);
}

void ask_host_about(wire::Channel& channel, const wire::StampSlot& stamp, Request reason) {
    channel.host_requests += 1;
    ++kqoStamps.host_requests;
    wire::EventRecord record{};
    record.type = static_cast<std::uint32_t>(wire::Event::request);
    record.reason = static_cast<std::uint32_t>(reason);
    record.kind =
        index_of(reason == Request::partial_renders ? DataMaster::pixel : DataMaster::compute);
    record.tag = std::rotl(stamp.command_tag(), 32);
    post_event_record(record);
}

} // namespace graphics
