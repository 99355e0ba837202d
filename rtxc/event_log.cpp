#include "rtxc/event_log.h"

#include "arch/processor.h"

#include <new>

using namespace rtxc;

namespace {

std::uint32_t no_time() { return 0; }

struct Ring {
    Event* events = nullptr;
    std::uint32_t written = 0; ///< since it was last handed over
};
Ring rings[2];
Ring* current = &rings[0];
std::uint32_t last = 0; ///< where the last event stands, in either ring
std::uint32_t (*timestamp)() = no_time;
std::uint32_t (*interrupt_timestamp)() = no_time;

std::uint32_t write(std::uint32_t (*source)(), EventType type, std::uint32_t value) {
    if (current->events == nullptr) return 0;
    last = last + 1 == event_log_size ? 0 : last + 1;
    Event& event = current->events[last];
    event.timestamp = source();
    event.type = type;
    event.value = value;
    event.task = hipritsk;
    ++current->written;
    return event.timestamp;
}

} // namespace

void rtxc_logger_init() {
    for (Ring& ring : rings) {
        delete[] ring.events;
        ring = {new (std::nothrow) Event[event_log_size]()};
    }
    current = &rings[0];
    last = 0;
    timestamp = interrupt_timestamp = no_time;
}

void rtxc_logger_timestamp_register(std::uint32_t (*source)()) {
    timestamp = source != nullptr ? source : no_time;
}
void rtxc_logger_timestamp_within_isr_register(std::uint32_t (*source)()) {
    interrupt_timestamp = source != nullptr ? source : no_time;
}

std::uint32_t rtxc_logger(std::uint32_t code) { return write(timestamp, EventType::service, code); }
std::uint32_t rtxc_logger_isr_enter() {
    return write(interrupt_timestamp, EventType::interrupt_entry, 0);
}
std::uint32_t rtxc_logger_isr_exit() {
    return write(interrupt_timestamp, EventType::interrupt_exit, 0);
}
std::uint32_t rtxc_logger_isr_handled(std::uint32_t source) {
    return write(interrupt_timestamp, EventType::interrupt_handled, source);
}

const Event* RTOSStatTable(unsigned long* start, unsigned long* count) {
    Ring* given;
    std::uint32_t next;
    {
        const arch::IrqMask mask;
        given = current;
        next = last + 1;
        current = current == &rings[0] ? &rings[1] : &rings[0];
        current->written = 0;
    }
    // Older events of an earlier turn may follow: they are no part of what happened since.
    *count = given->written < event_log_size ? given->written : event_log_size;
    *start = (next - *count) % event_log_size;
    return given->events;
}
