#pragma once
// What the framework asks of the kernel under it. rtxc/ and korvo/ answer; an image links one of
// them with its profile. Queues, pipes and mailboxes are the framework's own code over this.
//
// Interrupt masks, the test for thread context and the clock come from arch/processor.h on every
// kernel. Threads neither signal nor wait while they have masked interrupts; see Section.
// Priorities are the kernel's.

#include "pellum/profile.h"
#include "pellum/types.h"

#include <span>

namespace pellum::port {

/// Makes room for the pools' objects and starts the kernel, if it doesn't run yet. The caller goes
/// on as the least urgent thread.
void start(const PoolCounts& counts);

/// The calling thread has met a fault and goes no further. Natively the test gets the text.
[[noreturn]] void halt(const char* text);

/// Keeps interrupts and other threads out while it lives. Signals given inside take effect at its
/// end at the latest. Don't block inside one.
class Section {
  public:
    Section() : before_(enter()) {}
    ~Section() { leave(before_); }
    Section(const Section&) = delete;
    Section& operator=(const Section&) = delete;

  private:
    static unsigned enter();
    static void leave(unsigned before);
    unsigned before_;
};

// --- events: binary, numbered from 1 -----------------------------------------------------------
void signal(SEMA event);           ///< anywhere, interrupts included; may switch threads at once
void clear(SEMA event);            ///< takes back a signal that nobody has seen
int wait(SEMA event, int timeout); ///< PELLUM_OK, PELLUM_WAIT_TIMEOUT, PELLUM_WAIT_CONFLICT
/// Waits for a zero-terminated list: takes the first signalled one in list order, and only that.
SEMA wait_any(const SEMA* events);

inline constexpr long signalled = 0;
inline constexpr long pending = -1;
inline constexpr long waited_for = -2; ///< by somebody whom the kernel doesn't name
/// One of these, or the thread that waits for the event.
long state(SEMA event);
const char* describe(long state); ///< in words

/// An event that belongs to the calling thread, for core code that lets several threads wait.
SEMA own_event();

// --- mutexes: their owner may take them again; for threads only ----------------------------------
void lock(PELLUMMUTEX mutex);
void unlock(PELLUMMUTEX mutex);

// --- threads ---------------------------------------------------------------------------------
struct Thread {
    const char* name;
    int priority;
    std::span<std::byte> stack;
    void (*entry)(); ///< its return ends the thread
    void* argument;
};

/// A thread that doesn't run yet, so that its number can be stored first. 0 when none is left.
TASK create(const Thread& thread);
void run(TASK task);
/// Ends another thread on the spot, with whatever it holds or waits for. False where the kernel
/// can't: that thread has to return from its entry. `stopped` is called in between, when the thread
/// runs no more and its stack is still there.
bool terminate(TASK task, void (*stopped)(TASK task));

/// Starts the thread that buries others. Where one has ended, by its return or by end_self(),
/// `ended` is called with it there: its stack is free.
TASK start_terminator(const Thread& thread, void (*ended)(TASK task));
void stop_terminator();
/// The calling thread ends here, or with its entry's return where the kernel wants that.
void end_self();

TASK self();
void* argument(TASK task); ///< 0: the calling thread
int priority(TASK task);
void set_priority(TASK task, int priority);
/// Whether `a` runs before `b`.
bool is_more_urgent(TASK a, TASK b);
void sleep(int timeout);

// --- the list of threads, one line for each, with what the kernel knows -------------------------
struct ThreadLine {
    TASK task;
    int priority;
    std::span<std::byte> stack;
    const char* name;
};
void print_titles(PellumPrinter print);
void print_thread(PellumPrinter print, const ThreadLine& thread);

/// Who has used the processor lately, where the kernel keeps account. Names and priorities by
/// number.
void report_time(PellumPrinter print, bool verbose, const char* (*label)(TASK),
                 int (*priority)(TASK));

// --- timers: each signals an event ---------------------------------------------------------------
struct Timer;
Timer* allocate_timer(); ///< null when none is left
void free_timer(Timer* timer);
/// After `first`, then every `period` unless that is 0, in the image's time unit.
void start_timer(Timer* timer, std::uint32_t first, std::uint32_t period, SEMA event);
void stop_timer(Timer* timer);

// --- the kernel's clock, where the platform drives it --------------------------------------------
void set_tick_rate(std::uint32_t per_second); ///< at most 1000
void tick();                                  ///< in the timer's interrupt
/// Where the kernel's records of events get their times; null: nowhere.
void set_timestamps(std::uint32_t (*source)());

} // namespace pellum::port
