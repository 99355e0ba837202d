#include "pellum/profile.h"

namespace {
constexpr int as_it_is(int priority) { return priority; }
} // namespace

constexpr pellum::Profile pellum::profile = {
    .pools = {.mailboxes = 128,
              .queues = 1152,
              .resources = 512,
              .semaphores = 2048,
              .signals = 1536,
              .tasks = 128,
              .timers = 48},
    .time_unit_us = 1000,
    .stack = {.factor = 6, .granule = 16},
    .kernel_priority = as_it_is,
    .reported_priority = as_it_is,
    .terminator_priority = 33,
    .debug_level = 20,
    .message_payload = 160,
    .strict = true,
    .logs_in_interrupts = false,
    .state_history = true,
};
