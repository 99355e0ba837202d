#pragma once
// In what the images that stand on the framework differ. Each links one record, by naming its
// library (pellum_camera, pellum_neural or pellum_encoder); the framework's code has no other way
// to know whom it serves.

#include "arch/round_up.h"

#include <cstddef>
#include <cstdint>

namespace pellum {

/// How many kernel objects the pools own.
struct PoolCounts {
    std::uint32_t mailboxes;
    std::uint32_t queues;
    std::uint32_t resources;
    std::uint32_t semaphores;
    std::uint32_t signals;
    std::uint32_t tasks;
    std::uint32_t timers;
};

/// What a task gets when it asks for so much stack.
struct StackRule {
    std::size_t factor;
    std::size_t granule; ///< also its alignment
    constexpr std::size_t size(std::size_t asked) const {
        return arch::round_up(asked * factor, granule);
    }
};

struct Profile {
    PoolCounts pools;
    std::uint32_t time_unit_us; ///< of every time-out
    StackRule stack;
    /// The kernel's number for a task priority, and the way back for reports.
    int (*kernel_priority)(int priority);
    int (*reported_priority)(int kernel_priority);
    int terminator_priority;     ///< the kernel's, of the task that buries others
    int debug_level;             ///< of a new object
    std::size_t message_payload; ///< bytes in a pellumMsg
    /// Whether every failed check stops the firmware. Otherwise those that have an outcome of their
    /// own (see check.h) give it and go on.
    bool strict;
    bool logs_in_interrupts;
    bool state_history; ///< state machines remember their latest transitions
};

extern const Profile profile;

} // namespace pellum
