#include "pellum/profile.h"

namespace {
// The framework's most urgent is 0, Korvo's is 62: four of the one make a step of the other.
constexpr int to_korvo(int priority) { return static_cast<std::uint8_t>(31 - priority / 4); }
constexpr int from_korvo(int priority) { return 124 - 4 * priority; }
} // namespace

constexpr pellum::Profile pellum::profile = {
    .pools = {.mailboxes = 128,
              .queues = 1024 + 1, // the pool keeps one for itself
              .resources = 512,
              .semaphores = 1536,
              .signals = 1536,
              .tasks = 128,
              .timers = 32},
    .time_unit_us = 1000,
    .stack = {.factor = 16, .granule = 4096},
    .kernel_priority = to_korvo,
    .reported_priority = from_korvo,
    .terminator_priority = 62,
    .debug_level = 20,
    .message_payload = 160,
    .strict = false,
    .logs_in_interrupts = false,
    .state_history = false,
};
