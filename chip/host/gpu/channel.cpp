/*
 * Keeps the ring of one channel. begin drafts a command in the records that its stamp picks,
 * append puts it into the ring behind its barriers and makes it count as submitted, and announce
 * sends the write position to the firmware. They run in that order, and begin needs has_room to be
 * true, or it would wipe records still in use. Once read_stamp has moved signalled_ on, records
 * are free for later stamps; forget starts afresh for a new firmware and notes which stamps were
 * lost.
 */
#include "chip/host/gpu/channel.h"

#include <algorithm>
#include <cstring>

namespace chip {

namespace wire = graphics::wire;

namespace {

/// A byte for each class that is less urgent.
constexpr std::uint32_t classes_below(std::uint32_t priority_class) {
    // The cast drops what is shifted past 32 bits: class 0 gives 0xffffff00, class 2 gives
    // 0xff000000, and class 3, with none below it, gives 0.
    return static_cast<std::uint32_t>(0xffffff00ull << 8 * priority_class);
}

} // namespace

GpuChannel::GpuChannel(GpuHost& host, GpuAddressSpace& space, std::uint8_t row,
                       const Settings& settings)
    : host_(host), space_(space), row_(row), settings_(settings),
      record_(host.memory.make<wire::Channel>()),
      ring_records_(host.memory.make_cached<GpuRingRecords>(settings.depth)),
      records_(host.memory.make<GpuWorkRecords>(settings.depth)),
      jobs_(space.make<GpuJob>(settings.depth)), stamp_(host.memory.make<wire::u32>()),
      completions_(host.memory.make<wire::u32>(wire::stamp_entry_count)) {
    // So large that it is never full while there are records.
    const std::uint32_t slots = settings.depth * (GpuRingRecords::most_barriers + 2) + 1;
    // At a depth of 16 this is 16 * 6 + 1 = 97: up to four barriers, the news and the command for
    // each record. Without the one slot more, a full ring would have its write position back at
    // the read position and look empty.
    host.memory.make_for(record_->ring)->size = slots;
    host.memory.make_for(record_->slots, slots);
    host.memory.make_for(record_->stamp_list);
    host.memory.make_for(record_->stamp_entries, wire::stamp_entry_count);
    forget();
}

void GpuChannel::forget() {
    // With 9 submitted and 6 signalled this notes {7, 3}, the stamps 7 to 9. It has to come before
    // signalled_ is set, which makes is_over true for them.
    if (signalled_ != submitted_) lost_.push_back({signalled_ + 1, submitted_ - signalled_});
    *stamp_ = signalled_ = submitted_;
    std::fill_n(completions_, wire::stamp_entry_count, *stamp_);

    wire::Channel fresh{};
    fresh.ring = record_->ring;
    fresh.slots = record_->slots;
    fresh.stamp_list = record_->stamp_list;
    fresh.stamp_entries = record_->stamp_entries;
    fresh.priority_class = settings_.priority_class;
    fresh.preempts = settings_.preempts ? classes_below(settings_.priority_class) : 0;
    fresh.never_preempts = !settings_.preempts && data_master() == GpuDataMaster::pixel;
    fresh.group = space_.context(); // channels of one program take no turns with each other
    fresh.slot_mask = ~0u;
    *record_ = fresh;

    wire::RingDescriptor& ring = *host_.memory.view(fresh.ring);
    ring.read_position = ring.write_position = write_position_ = 0;
    wire::StampList& list = *host_.memory.view(fresh.stamp_list);
    list.head.address = 0;
    // An empty list has its tail at its own head.
    list.tail = host_.memory.address_of(&list.head);
    std::fill_n(host_.memory.view(fresh.stamp_entries), wire::stamp_entry_count,
                wire::StampEntry{});
}

bool GpuChannel::was_lost(std::uint32_t stamp) const {
    // A stamp before the first wraps to a large difference, so one comparison tests both ends.
    return std::ranges::any_of(
        lost_, [stamp](const Stamps& lost) { return stamp - lost.first < lost.count; });
}

GpuChannel::Draft GpuChannel::begin(const GpuJob& job) {
    // submitted_ moves only in append, so a second begin before that takes the same place and
    // wipes this draft.
    const std::uint32_t stamp = submitted_ + 1, place = stamp % settings_.depth;
    jobs_.data[place] = job;
    GpuWorkRecords& records = records_[place];
    std::memset(&ring_records_[place], 0, sizeof(GpuRingRecords));
    std::memset(&records, 0, sizeof records);
    records.stamp_item.target = records.stamp_item.limit = 1; // each command signals by itself
    records.span.earliest_start.address = host_.memory.address_of(&records.started_at);
    records.span.latest_end.address = host_.memory.address_of(&records.ended_at);
    return {*this, ring_records_[place], records, stamp, jobs_.address + place * sizeof job};
}

void GpuChannel::describe_stamp(const Draft& draft, wire::StampSlot& slot) const {
    slot.address = host_.memory.address_of(stamp_);
    slot.value = draft.stamp;
    slot.row = row_;
}

std::uint64_t GpuChannel::completion_address(std::uint32_t stamp) const {
    return host_.memory.address_of(&completions_[stamp % wire::stamp_entry_count]);
}

GpuTicket GpuChannel::append(const Draft& draft, std::span<const GpuBarrier> barriers,
                             bool has_news) {
    auto record = draft.ring.barriers.begin();
    for (const auto& [work, is_polled] : barriers) {
        record->type = static_cast<std::uint32_t>(wire::CommandType::barrier);
        record->stamp.address = work.channel->completion_address(work.stamp);
        record->target = work.stamp;
        record->row = work.channel->row();
        // The row is that of the awaited channel, but the entry comes from the waiting command's
        // own stamp.
        record->entry = static_cast<std::uint8_t>(draft.stamp % wire::stamp_entry_count);
        record->wait_for_hardware = is_polled;
        put(&*record++);
    }
    if (has_news) put(&draft.ring.news);
    put(&draft.ring.command);
    return {this, submitted_ = draft.stamp};
}

void GpuChannel::put(const void* record) {
    host_.memory.view(record_->slots)[write_position_].address = host_.memory.address_of(record);
    write_position_ = (write_position_ + 1) % host_.memory.view(record_->ring)->size;
}

bool GpuChannel::announce() {
    wire::WorkEntry entry{};
    entry.kind = static_cast<std::uint32_t>(data_master());
    entry.channel.address = host_.memory.address_of(record_);
    // This covers all that was put so far, so a refused call can be repeated later, and several
    // commands can share one.
    entry.write_position = write_position_;
    entry.row = row_;
    return host_.submit(entry);
}

} // namespace chip
