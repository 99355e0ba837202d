/*
 * Lets tasks own resources, nested if they like, and makes others wait in order of urgency; a
 * smaller priority number is more urgent. Each task lists what it holds and each resource lists
 * its waiters, and inherit follows both to lend a waiter's priority to the owner where the
 * resource allows it. A resource with waiters always has an owner, since release hands it straight
 * to the first of them.
 */
#include "rtxc/scheduler.h"

#include <algorithm>
#include <new>

namespace rtxc {

struct Resource {
    Task* owner = nullptr;
    Task* waiters = nullptr; ///< the most urgent one first
    Resource* next_held = nullptr;
    std::uint32_t nesting = 0; ///< how often the owner has taken it
    bool inheritance = false;
};

namespace {

Resource* rheader = nullptr;

void own(Resource& resource, Task& task) {
    resource.owner = &task;
    resource.nesting = 1;
    resource.next_held = task.held;
    task.held = &resource;
}

void add_waiter(Resource& resource, Task& task) {
    Task** at = &resource.waiters;
    // Equals are passed over, so a task waits behind earlier ones of its priority.
    while (*at != nullptr && (*at)->priority <= task.priority)
        at = &(*at)->next;
    task.next = *at;
    *at = &task;
}

void remove_waiter(Resource& resource, Task& task) {
    Task** at = &resource.waiters;
    // The task must be in the list; there is no check for its end.
    while (*at != &task)
        at = &(*at)->next;
    *at = task.next;
}

// The first waiter is the most urgent, so one look per resource is enough. With an own priority of
// 10 and first waiters at 7 and 4, the result is 4.
std::uint8_t deserved_priority(const Task& task) {
    std::uint8_t best = task.own_priority;
    for (const Resource* held = task.held; held != nullptr; held = held->next_held)
        if (held->inheritance && held->waiters != nullptr)
            best = std::min(best, held->waiters->priority);
    return best;
}

/// Whoever keeps others waiting runs as urgently as they would, and so does who keeps him waiting.
void inherit(Task* task) {
    while (task != nullptr) {
        const std::uint8_t priority = deserved_priority(*task);
        // Nothing changes for this task, so nothing changes for those further along the chain
        // either.
        if (priority == task->priority) return;
        if ((task->state & locking) == 0) return set_priority(*task, priority);
        Resource& next = *task->waits_for.resource;
        // The list is sorted by priority, so the task leaves it before its priority changes and
        // then enters at its new place.
        remove_waiter(next, *task);
        task->priority = priority;
        add_waiter(next, *task);
        task = next.owner;
    }
}

void release(Resource& resource) {
    Task& task = *resource.owner;
    Resource** at = &task.held;
    while (*at != &resource)
        at = &(*at)->next_held;
    *at = resource.next_held;
    resource.owner = nullptr;
    if (Task* const next = resource.waiters) {
        // Read before wake, because the same link serves the list of ready tasks.
        resource.waiters = next->next;
        own(resource, *next);
        wake(*next, RC_GOOD);
        inherit(next);
    }
    // The former owner may fall back now, unless another resource it holds still has an urgent
    // waiter.
    inherit(&task);
}

/// True when the running task has the resource without waiting.
bool take(Resource& resource) {
    if (resource.owner == hipritsk) {
        ++resource.nesting;
        return true;
    }
    if (resource.owner != nullptr) return false;
    own(resource, *hipritsk);
    return true;
}

} // namespace

std::size_t nres = 0;

// For a task that gives up waiting. The owner may have run at its priority, so that is worked out
// again.
void leave_resource(Task& task) {
    Resource& resource = *task.waits_for.resource;
    remove_waiter(resource, task);
    inherit(resource.owner);
}

// Nesting doesn't matter here: each round gives up one resource completely and takes it off the
// list.
void release_resources(Task& task) {
    while (task.held != nullptr)
        release(*task.held);
}

void change_priority(Task& task, std::uint8_t priority) {
    task.own_priority = priority;
    inherit(&task);
}

} // namespace rtxc

using namespace rtxc;

int rtxc_resource_create(std::size_t count) {
    delete[] rheader;
    // One more than asked for, so that numbers 0 to count are valid.
    rheader = new (std::nothrow) Resource[count + 1];
    nres = rheader != nullptr ? count : 0;
    return rheader != nullptr ? 0 : -1;
}

KSRC KS_defres(RESOURCE resource, int inheritance) {
    const Request request(Service::define_resource);
    if (rheader[resource].owner != nullptr) return RC_BUSY;
    rheader[resource].inheritance = inheritance != 0;
    return RC_GOOD;
}

KSRC KS_lock(RESOURCE resource) {
    const Request request(Service::lock);
    return take(rheader[resource]) ? RC_GOOD : RC_BUSY;
}

KSRC KS_lockw(RESOURCE resource) {
    const Request request(Service::lock);
    Resource& it = rheader[resource];
    if (take(it)) return RC_GOOD;
    hipritsk->waits_for.resource = &it;
    block(locking, for_ever);
    add_waiter(it, *hipritsk); // its link is free now
    // Comes after add_waiter, because the owner's priority is worked out from the list of waiters.
    inherit(it.owner);
    return RC_GOOD;
}

KSRC KS_unlock(RESOURCE resource) {
    const Request request(Service::unlock);
    Resource& it = rheader[resource];
    // Also refuses a resource that nobody owns.
    if (it.owner != hipritsk) return RC_BUSY;
    // A resource locked twice goes on to the next task only at the second unlock.
    if (--it.nesting == 0) release(it);
    return RC_GOOD;
}
