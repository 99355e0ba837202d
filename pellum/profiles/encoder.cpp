#include "pellum/profile.h"

namespace {
// This image's tasks name Korvo's priorities.
constexpr int as_it_is(int priority) { return priority; }
} // namespace

constexpr pellum::Profile pellum::profile = {
    .pools = {.mailboxes = 128,
              .queues = 1024,
              .resources = 512,
              .semaphores = 1536,
              .signals = 1536,
              .tasks = 128,
              .timers = 32},
    .time_unit_us = 1,
    .stack = {.factor = 1, .granule = 4096},
    .kernel_priority = as_it_is,
    .reported_priority = as_it_is,
    .terminator_priority = 62,
    .debug_level = 10,
    .message_payload = 144,
    .strict = false,
    .logs_in_interrupts = true,
    .state_history = false,
};
