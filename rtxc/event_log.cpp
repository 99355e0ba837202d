#include "rtxc/event_log.h"

#include "arch/processor.h"

using namespace rtxc;

namespace {

struct Ring {
    Event events[event_log_size];
    std::uint32_t written; ///< since it was last handed over
};
constinit Ring rings[2] = {};
constinit Ring* current = &rings[0];
constinit std::uint32_t last = 0; ///< where the last event stands, in either ring
using Clock = std::uint32_t (*)();
constinit Clock timestamp = nullptr;
constinit Clock interrupt_timestamp = nullptr;

/// On the way of every kernel request: the fewer steps the better.
std::uint32_t write(Clock source, EventType type, std::uint32_t value) {
    last = (last + 1) % event_log_size;
    Event& event = current->events[last];
    event.timestamp = source != nullptr ? source() : 0;
    event.type = type;
    event.value = value;
    event.task = hipritsk;
    ++current->written;
    return event.timestamp;
}

} // namespace

void rtxc_logger_init() {
    rings[0] = rings[1] = {};
    current = &rings[0];
    last = 0;
    timestamp = interrupt_timestamp = nullptr;
}

void rtxc_logger_timestamp_register(std::uint32_t (*source)()) { timestamp = source; }
void rtxc_logger_timestamp_within_isr_register(std::uint32_t (*source)()) {
    interrupt_timestamp = source;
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
