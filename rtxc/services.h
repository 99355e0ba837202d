#pragma once
// The services of the RTXC kernel that the camera firmware stands on.
//
// A lower priority number runs first, and a task that becomes ready above the running one takes
// over at once; equal priorities run first in, first out, without time slices. Times are kernel
// ticks. Task 0 is the start-up context: it has the lowest priority of all and is what runs when
// nothing else does.

#include <cstddef>
#include <cstdint>

using TASK = long;     ///< 0: none, or the calling task where a service says so
using SEMA = long;     ///< 0: none
using RESOURCE = long; ///< 0: none

/// A timer that signals a semaphore.
struct _clkblk;

/// What services answer. The semaphore waits of the framework rely on these values.
enum KSRC : int {
    RC_GOOD = 0,
    RC_CONFLICT = 1, ///< somebody else waits for this semaphore
    RC_BUSY = 2,     ///< the resource has another owner
    RC_TIMEOUT = 5,
};

// --- semaphores: binary, with one waiter -----------------------------------------------------
void KS_signal(SEMA semaphore); ///< in tasks and in interrupts
void KS_ISRsignal(SEMA semaphore);
KSRC KS_wait(SEMA semaphore);
KSRC KS_waitt(SEMA semaphore, std::uint32_t ticks);
/// Takes the first signalled semaphore of a zero-terminated list, in list order, and only that one.
SEMA KS_waitm(const SEMA* semaphores);
void KS_pend(SEMA semaphore); ///< takes back a signal that nobody has seen yet
void KS_pendm(const SEMA* semaphores);
/// 0 signalled, -1 pending, otherwise the waiting task.
long KS_inqsema(SEMA semaphore);

// --- resources: locks that their owner may take again ------------------------------------------
/// With `inheritance` the owner runs as urgently as whoever waits for it.
KSRC KS_defres(RESOURCE resource, int inheritance);
KSRC KS_lock(RESOURCE resource); ///< doesn't wait
KSRC KS_lockw(RESOURCE resource);
KSRC KS_unlock(RESOURCE resource);

// --- tasks -----------------------------------------------------------------------------------
TASK KS_alloc_task(); ///< 0: none left
void KS_deftask(TASK task, int priority, std::byte* stack, std::size_t size, void (*entry)());
void KS_deftask_arg(TASK task, void* argument);
void KS_execute(TASK task);
void KS_suspend(TASK task); ///< 0: the calling task
/// Removes the task from whatever it waits for or holds; its number is free again.
void KS_terminate(TASK task);
void KS_defpriority(TASK task, int priority); ///< 0: the calling task
int KS_inqpriority(TASK task);                ///< 0: the calling task
void* KS_inqtask_arg(TASK task);              ///< 0: the calling task
TASK KS_inqtask();
void KS_delay(TASK task, std::uint32_t ticks); ///< only the calling task, 0, can be delayed

// --- timers ----------------------------------------------------------------------------------
_clkblk* KS_alloc_timer(); ///< null: none left
void KS_free_timer(_clkblk* timer);
/// Signals the semaphore after `first` ticks, then every `period` ticks unless that is 0.
void KS_start_timer(_clkblk* timer, std::uint32_t first, std::uint32_t period, SEMA semaphore);
void KS_stop_timer(_clkblk* timer);

// --- interrupt level -------------------------------------------------------------------------
void KS_ISRtick();
/// The frame to go on with after an interrupt: another task's when one above the running is ready.
void* KS_ISRexit(void* frame, SEMA semaphore);
