#pragma once
// What the processor does, event by event: kernel requests and interrupts, in two rings that are
// filled in turn, so that a reader gets one without a copy and without holding anybody up.

#include "rtxc/kernel.h"

#include <cstdint>

namespace rtxc {

enum class EventType : std::uint32_t {
    interrupt_entry = 1,
    interrupt_exit = 2,
    interrupt_handled = 3,
    service = 4,
};

struct Event {
    std::uint32_t timestamp;
    EventType type;
    std::uint32_t value; ///< the service's code or the interrupt's source
    std::uint32_t unused;
    Task* task; ///< the running one; null: never written
};
static_assert(sizeof(Event) == 24);

inline constexpr std::uint32_t event_log_size = 512;

} // namespace rtxc

void rtxc_logger_init();
/// Null: all timestamps are 0.
void rtxc_logger_timestamp_register(std::uint32_t (*source)());
void rtxc_logger_timestamp_within_isr_register(std::uint32_t (*source)());

/// Each logs an event with interrupts masked and returns its timestamp.
std::uint32_t rtxc_logger(std::uint32_t code);
std::uint32_t rtxc_logger_isr_enter();
std::uint32_t rtxc_logger_isr_exit();
std::uint32_t rtxc_logger_isr_handled(std::uint32_t source);

/// Hands over the ring that was being filled: `count` events from `start` on, wrapping at its end.
/// It stays as it is until the next call.
const rtxc::Event* RTOSStatTable(unsigned long* start, unsigned long* count);

rtxc::Task* rtxc_task_tcb(unsigned long task);
std::uint32_t rtxc_task_state(unsigned long task);
/// Bytes of its stack that the task has touched so far.
std::size_t rtxc_task_stack_watermark(unsigned long task);
