/*
 * Keeps each semaphore in one word that is pending, signalled or the address of its waiting task.
 * A wait takes a signal that is already there, or enters the task in every semaphore of its list
 * and blocks; a signal clears all those entries again and wakes the task with the semaphore's
 * number as result. The words are only changed with interrupts masked, as interrupts signal too.
 */
#include "rtxc/scheduler.h"

#include <bit>
#include <new>

namespace rtxc {

namespace {

// What a semaphore holds: one of these, or the task that waits for it.
constexpr std::uintptr_t pending = 0;
constexpr std::uintptr_t signalled = 1;

std::uintptr_t* semat = nullptr;

Task* waiter(SEMA semaphore) {
    const std::uintptr_t value = semat[semaphore];
    return value == pending || value == signalled ? nullptr : reinterpret_cast<Task*>(value);
}

void signal(SEMA semaphore) {
    Task* const task = waiter(semaphore);
    if (task == nullptr) {
        semat[semaphore] = signalled;
        return;
    }
    // The waiter consumes the signal: its whole list goes back to pending, this semaphore
    // included, and nothing is left signalled.
    leave_semaphores(*task);
    wake(*task, static_cast<std::int32_t>(semaphore));
}

/// What ended the wait: a semaphore, or 0 when the time is up, or -1 when another task waits.
std::int32_t wait(const SEMA* semaphores, std::uint32_t ticks) {
    Task& self = *hipritsk;
    {
        const Request request(Service::wait);
        // Nothing is entered until the whole list has been looked at, so a conflict or a wait of 0
        // ticks leaves no trace. A signal that is there wins over both.
        for (const SEMA* at = semaphores; *at != 0; ++at) {
            if (semat[*at] != signalled) continue;
            semat[*at] = pending;
            return static_cast<std::int32_t>(*at);
        }
        for (const SEMA* at = semaphores; *at != 0; ++at)
            if (waiter(*at) != nullptr) return -1;
        if (ticks == 0) return 0;
        for (const SEMA* at = semaphores; *at != 0; ++at)
            semat[*at] = reinterpret_cast<std::uintptr_t>(&self);
        // Only the pointer is kept, so the list must outlive the wait. The one in wait_for_one
        // does, as its frame stays on the blocked task's stack.
        self.waits_for.semaphores = semaphores;
        block(waiting, ticks);
    }
    // The switch happens when the request ends, so this is read only after somebody has woken the
    // task.
    return self.result;
}

KSRC wait_for_one(SEMA semaphore, std::uint32_t ticks) {
    const SEMA list[] = {semaphore, 0};
    const std::int32_t ended_by = wait(list, ticks);
    return ended_by > 0 ? RC_GOOD : ended_by == 0 ? RC_TIMEOUT : RC_CONFLICT;
}

} // namespace

std::size_t nsemas = 0;

void leave_semaphores(Task& task) {
    for (const SEMA* at = task.waits_for.semaphores; *at != 0; ++at)
        if (waiter(*at) == &task) semat[*at] = pending;
}

} // namespace rtxc

using namespace rtxc;

int rtxc_semaphore_create(std::size_t count) {
    delete[] semat;
    semat = new (std::nothrow) std::uintptr_t[count + 1]();
    nsemas = semat != nullptr ? count : 0;
    return semat != nullptr ? 0 : -1;
}

void KS_signal(SEMA semaphore) {
    if (isrcnt != 0) return KS_ISRsignal(semaphore);
    const Request request(Service::signal);
    signal(semaphore);
}

// Without a Request there is no switch at the end: a woken task only joins the ready list, and
// KS_ISRexit finds it there.
void KS_ISRsignal(SEMA semaphore) {
    const arch::IrqMask mask;
    signal(semaphore);
}

KSRC KS_wait(SEMA semaphore) { return wait_for_one(semaphore, for_ever); }
KSRC KS_waitt(SEMA semaphore, std::uint32_t ticks) { return wait_for_one(semaphore, ticks); }

SEMA KS_waitm(const SEMA* semaphores) {
    const std::int32_t ended_by = wait(semaphores, for_ever);
    return ended_by > 0 ? ended_by : 0;
}

void KS_pend(SEMA semaphore) {
    const Request request(Service::pend);
    if (semat[semaphore] == signalled) semat[semaphore] = pending;
}

void KS_pendm(const SEMA* semaphores) {
    const Request request(Service::pend);
    for (const SEMA* at = semaphores; *at != 0; ++at)
        if (semat[*at] == signalled) semat[*at] = pending;
}

long KS_inqsema(SEMA semaphore) {
    const arch::IrqMask mask;
    if (const Task* const task = waiter(semaphore)) return task->number;
    return semat[semaphore] == signalled ? 0 : -1;
}
