#pragma once
// How threads, interrupt handlers, timers and the host's messages give each other work: each thread
// has a word with a bit for everything that it can be asked for. Bits that are set twice count
// once.

#include <cstdint>
#include <span>

namespace graphics {

using kqoEventWord = std::uint32_t;
extern kqoEventWord kqoMainEvents, kqoInterruptEvents, kqoPowerEvents, kqoRecoveryEvents,
    kqoSamplerEvents;

namespace main_event {
inline constexpr std::uint32_t queue_0 = 1 << 0, queue_1 = 1 << 1, queue_2 = 1 << 2;
inline constexpr std::uint32_t all_queues = queue_0 | queue_1 | queue_2;
inline constexpr std::uint32_t reset = 1 << 4;
inline constexpr std::uint32_t drain = 1 << 28;
inline constexpr std::uint32_t re_evaluate = 1 << 29; ///< after a step of the power thread
inline constexpr std::uint32_t check_progress = 1 << 30;
inline constexpr std::uint32_t wake = 1u << 31; ///< only to look around
} // namespace main_event

namespace interrupt_event {
inline constexpr std::uint32_t vertex_slots = 1 << 0;
inline constexpr std::uint32_t commands = 1 << 3; ///< command streams may go on
inline constexpr std::uint32_t reset = 1 << 4;
inline constexpr std::uint32_t powered_on = 1 << 28;
inline constexpr std::uint32_t powered_off = 1 << 29;
inline constexpr std::uint32_t draining = 1 << 30;
inline constexpr std::uint32_t gpu = 1u << 31;
} // namespace interrupt_event

/// The power thread's events have numbers: bit n is event n.
enum class PowerEvent : std::uint32_t {
    start,
    powered_up,
    idle,    ///< may be switched off
    drained, ///< shall be switched off
    off_at_start,
    power_up_requested,
    period_over,
    off_phase_over,
    dither,
    guard_time_over,
    reset,
    host_request_11,
    host_request_12,
    host_request_13,
    random_state,
};
constexpr std::uint32_t bit(PowerEvent event) { return 1u << static_cast<std::uint32_t>(event); }

namespace recovery_event {
inline constexpr std::uint32_t fault = 1 << 0;
inline constexpr std::uint32_t stop = 1 << 1; ///< somebody has asked for it
} // namespace recovery_event

/// Safe everywhere.
void kqoPostEvent(kqoEventWord& word, std::uint32_t bits);
inline void post(PowerEvent event) { kqoPostEvent(kqoPowerEvents, bit(event)); }
/// Lets the command-stream processor look for something to do, as long as the GPU works.
void post_commands();

/// For the thread that the word belongs to: waits for bits and takes them all.
std::uint32_t kqoWaitEvents(kqoEventWord& word);

/// Who serves which bits. A handler may add bits to those that are still pending, or drop some.
struct kqoEventHandlerEntry {
    std::uint32_t mask;
    void (*handler)(std::uint32_t argument, std::uint32_t* pending);
    std::uint32_t argument;
};
void dispatch(std::span<const kqoEventHandlerEntry> table, std::uint32_t pending);

} // namespace graphics
