#pragma once
// The kernel's tables and how to start it.

#include "rtxc/services.h"

#include <cstddef>
#include <cstdint>

namespace rtxc {

struct Resource;

/// Somebody to wake at a tick. Alarms stand in one list, the next one first.
struct Alarm {
    Alarm* next = nullptr;
    Alarm* previous = nullptr;
    std::uint32_t due = 0;
    enum Kind : std::uint32_t { off, task, timer } kind = off;
};

enum TaskState : std::uint32_t {
    ready = 0,
    waiting = 1, ///< for semaphores
    locking = 2, ///< for a resource
    delayed = 4,
    suspended = 8,
    defined = 16, ///< not started yet
    unused = 32,
};

/// Task control block. Reports know its size and the first four fields.
struct Task {
    std::byte* stack = nullptr;
    std::uint64_t stack_size = 0;
    std::uint32_t state = ready;
    std::uint32_t number = 0;
    void* frame = nullptr; ///< of the processor port: what the task goes on with
    void (*entry)() = nullptr;
    void* argument = nullptr;
    Task* next = nullptr; ///< in the list of its priority, or of those that wait for a resource
    union {
        const SEMA* semaphores = nullptr; ///< zero-terminated
        Resource* resource;
    } waits_for = {};
    Resource* held = nullptr; ///< the resources it owns
    Alarm alarm = {};
    std::int32_t result = 0; ///< of the wait
    std::uint8_t priority = 0;
    std::uint8_t own_priority = 0; ///< without what it inherits
};
static_assert(sizeof(Task) == 104);
static_assert(offsetof(Task, state) == 16 && offsetof(Task, number) == 20);

/// The running task, the interrupt nesting, and the tables.
extern Task* hipritsk;
extern "C" std::uint32_t isrcnt;
extern Task* rtxtcb;
extern std::size_t dntasks, nsemas, nres, ntmrs;
extern std::uint32_t clkrate; ///< ticks per second

} // namespace rtxc

/// Each makes room for so many objects, before the start. -1 without memory.
int rtxc_semaphore_create(std::size_t count);
int rtxc_resource_create(std::size_t count);
int rtxc_task_create(std::size_t count);
int rtxc_timer_create(std::size_t count);

/// From here on the caller is task 0.
void rtxcinit();

/// What a task does when its entry has returned: ends, unless somebody wants to know.
extern void (*rtxc_task_returned)();

/// At most 1000.
void rtxc_timer_ticks_per_second_set(std::uint32_t rate);
std::uint32_t rtxc_timer_convert_ms_to_ticks(std::uint32_t ms);
