#include "graphics/core/event_timer.h"
#include "graphics/core/ring_writer.h"

namespace graphics {

namespace {

constexpr auto stamps = static_cast<std::uint32_t>(wire::Event::stamps);

// Under the rings' claim.
constinit wire::EventRecord missed{}; ///< all stamps that have found no room; without a type: none
constinit EventTimer repetition(kqoMainEvents, main_event::wake);

bool append(const wire::EventRecord& record) {
    // Of questions and failures few are open at a time: they always find room.
    constexpr std::uint32_t kept_free = 64;
    const auto& [control, records] = kqoInitRecord->events;
    const std::uint32_t needed = record.type == stamps ? kept_free : 1;
    if (free_records(control->read, control->write) < needed) return false;
    records[control->write % wire::ring_size] = record;
    advance(*control);
    return true;
}

void append_stamps(const wire::EventRecord& record) {
    missed.type = stamps;
    for (std::size_t i = 0; i < missed.stamps.size(); ++i)
        missed.stamps[i] = missed.stamps[i] | record.stamps[i];
    if (append(missed)) missed = {};
}

void tell_of_events() {
    constexpr std::uint32_t microseconds = 1000;
    const bool is_told = notify_host();
    if (!is_told || missed.type == stamps) repetition.arm(microseconds);
}

} // namespace

bool post_event_record(const wire::EventRecord& record) {
    const RingClaim claim;
    bool is_posted = true;
    if (record.type == stamps)
        append_stamps(record);
    else
        is_posted = append(record);
    tell_of_events();
    return is_posted;
}

void repeat_event_records() {
    if (!repetition.is_armed()) return;
    const RingClaim claim;
    repetition.cancel();
    if (missed.type == stamps) append_stamps({});
    tell_of_events();
}

} // namespace graphics
