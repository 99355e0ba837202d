/*
 * Lets numbers stand for this kernel's objects, which are reached by pointer: events, mutexes and
 * thread records lie in tables, and a number is an index. start() has to come first, since it
 * allocates the tables and gives the caller record 0. create() takes a record from the free list
 * and starts a kernel thread in begin(), which blocks on the thread's own event until run()
 * signals it. When the thread has ended, bury() tells the framework and puts the record back.
 */
#include "pellum/port/port.h"

#include "arch/processor.h"
#include "kernel/abort.h"
#include "kernel/sync/lock.h"
#include "kernel/sync/semaphore.h"
#include "kernel/threads/scheduler.h"
#include "kernel/threads/terminator.h"
#include "kernel/time/timer.h"

#include <algorithm>
#include <new>

namespace pellum::port {

namespace {

struct Mutex {
    kor_lock lock;
    std::uint32_t nesting = 0; ///< how often its owner has taken it once more
};

/// A thread as the framework knows it, by its place in the table. Number 0 is the start-up context.
struct Record {
    kor_thread* thread = nullptr;
    void (*entry)() = nullptr;
    void* argument = nullptr;
    Record* next = nullptr; ///< among the free ones
};

// Threads and the terminator share the list, so both methods work inside a Section. Only first_
// tells whether it is empty: after the last take() last_ still points at a record that was given
// out, and put() doesn't look at it then.
class List {
  public:
    void put(Record& record) {
        const Section section;
        record.next = nullptr;
        (first_ == nullptr ? first_ : last_->next) = &record;
        last_ = &record;
    }
    Record* take() {
        const Section section;
        Record* const record = first_;
        if (record != nullptr) first_ = record->next;
        return record;
    }

  private:
    Record* first_ = nullptr;
    Record* last_ = nullptr;
};

_kor_semaphore* events = nullptr; ///< by number; those of the threads stand behind the pool's
std::size_t pool_events = 0;
Mutex* mutexes = nullptr;
Record* records = nullptr;
List free_records; ///< the oldest is taken first, so that nobody mistakes a new thread for it
std::uint32_t record_key = 0; ///< under which a thread keeps its record

Record* terminator = nullptr;
void (*on_end)(TASK) = nullptr;

TASK number(const Record& record) { return &record - records; }
// With 8 pool events the record 0 has event 9 and record 3 has event 12.
SEMA event_of(const Record& record) { return static_cast<SEMA>(pool_events + 1) + number(record); }

/// Threads of the kernel and of others get a record when they first meet the framework.
Record& own_record() {
    auto* record = reinterpret_cast<Record*>(_kor_thread_specific_get(record_key));
    if (record != nullptr) return *record;
    record = free_records.take();
    KOR_ASSERT("pellum", record != nullptr);
    record->thread = _kor_current_thread;
    _kor_thread_specific_slot(record_key, reinterpret_cast<std::uintptr_t>(record));
    return *record;
}

// Because 0 means the caller, record 0 can't be named by another thread through this function.
Record& record_or_caller(TASK task) { return task == 0 ? own_record() : records[task]; }

// Widened before the multiplication: with a unit of 1000 microseconds, 5,000,000 units make
// 5,000,000,000, which 32 bits don't hold.
std::uint64_t microseconds(std::uint32_t time) {
    return std::uint64_t{time} * profile.time_unit_us;
}

void adopt(Record& record) {
    _kor_thread_specific_slot(record_key, reinterpret_cast<std::uintptr_t>(&record));
}

/// On the kernel's terminator thread, when the record's thread is gone.
void bury(std::uint32_t, void* argument) {
    auto& record = *static_cast<Record*>(argument);
    // The kernel made this thread, so it didn't pass through begin(). Without its record in the
    // slot, self() called from on_end would take a fresh one from the free list.
    adopt(*terminator);
    // Comes before the record is put back; otherwise a new thread could get the same number while
    // the framework still clears up after the old one.
    on_end(number(record));
    free_records.put(record);
}

/// Waits for its start, so that others can know it first.
void begin(void* argument) {
    auto& record = *static_cast<Record*>(argument);
    adopt(record);
    // By the time run() signals this event, create() has returned, so the record holds its thread
    // pointer and the caller can have stored the number before the entry runs.
    KOR_semaphore_wait(&events[event_of(record)]);
    const kor_termination_callback callback{bury, &record};
    KOR_thread_set_attribute(nullptr, KOR_THREAD_USER_VALUE, &callback);
    record.entry();
}

} // namespace

void start(const PoolCounts& counts) {
    if (_kor_current_thread == KOR_THREAD_INIT_THREAD)
        KOR_thread_create(
            "System Thread", [](void*) {}, nullptr, nullptr, 0, KOR_THREAD_PRIORITY_MIN);

    // Some for threads that aren't the framework's.
    const std::size_t threads = counts.tasks + 16;
    pool_events = counts.semaphores;
    // Events and mutexes are numbered from 1, hence the extra element in both tables; 0 ends the
    // list of wait_any(). With 8 pool events, 4 tasks and the 16 spare records there are 29
    // events, and the last record, 19, has event 28.
    events = new (std::nothrow) _kor_semaphore[pool_events + 1 + threads];
    mutexes = new (std::nothrow) Mutex[counts.resources + 1];
    records = new (std::nothrow) Record[threads];
    for (std::size_t i = 1; i <= pool_events; ++i)
        KOR_semaphore_init(&events[i], 0);
    // Put in ascending order, so that own_record() below takes record 0 for the caller. From then
    // on create() can't hand out number 0, which it needs as its sign of failure.
    for (std::size_t i = 0; i < threads; ++i)
        free_records.put(records[i]);
    _kor_thread_key_create(&record_key);
    own_record(); // the first one
}

void halt(const char* text) { KOR_abort("%s", text); }

unsigned Section::enter() {
    // The two earlier states are kept as separate bits, so a Section inside another restores what
    // it found and doesn't open the outer one.
    const bool was_enabled = arch::irq_disable();
    return (was_enabled ? 1 : 0) | (_kor_scheduler_pause() ? 2 : 0);
}

void Section::leave(unsigned before) {
    // Interrupts return first, so that a thread switch brought about by the resume happens with
    // the interrupt state the caller had.
    arch::irq_restore((before & 1) != 0);
    _kor_scheduler_resume((before & 2) != 0);
}

void signal(SEMA event) { KOR_semaphore_signal(&events[event]); }
// Tries to take the signal without blocking. The result doesn't matter, since the event is
// unsignalled either way.
void clear(SEMA event) { KOR_semaphore_try(&events[event]); }

int wait(SEMA event, int timeout) {
    // A negative timeout waits without limit. Every status but success is reported as a timeout,
    // so PELLUM_WAIT_CONFLICT doesn't come from this port.
    const kor_status status =
        timeout < 0
            ? KOR_semaphore_wait(&events[event])
            : KOR_semaphore_wait_timeout(&events[event], static_cast<std::int64_t>(microseconds(
                                                             static_cast<std::uint32_t>(timeout))));
    return status == KOR_ST_OK ? PELLUM_OK : PELLUM_WAIT_TIMEOUT;
}

SEMA wait_any(const SEMA* list) {
    std::size_t count = 0;
    while (list[count] != 0)
        ++count;
    // The kernel wants pointers with a null at the end, so the list is translated on the caller's
    // stack, one element longer than its count. It needs no heap, but a long list costs stack.
    auto** const semaphores =
        static_cast<_kor_semaphore**>(__builtin_alloca((count + 1) * sizeof(_kor_semaphore*)));
    for (std::size_t i = 0; i < count; ++i)
        semaphores[i] = &events[list[i]];
    semaphores[count] = nullptr;
    _kor_semaphore* fired = nullptr;
    // The kernel answers with a pointer into the table, and its distance from the start is the
    // event's number. 0, which is no event, reports failure.
    return KOR_semaphore_wait_multiple(&fired, semaphores) == KOR_ST_OK ? fired - events : 0;
}

long state(SEMA event) {
    // Any value other than the two constants is taken to mean that somebody waits.
    const std::uint64_t value = events[event].value;
    if (value == KOR_SEMAPHORE_STATE_SIGNALLED) return signalled;
    return value == KOR_SEMAPHORE_STATE_EMPTY ? pending : waited_for;
}

const char* describe(long state) {
    return state == signalled ? "Occurred, cannot say anything about waiting"
                              : "Not occurred, cannot say anything about waiting";
}

SEMA own_event() { return event_of(own_record()); }

void lock(PELLUMMUTEX mutex) {
    Mutex& it = mutexes[mutex];
    // Three calls by one thread leave nesting at 2: the first takes the lock, the others only
    // count. Two unlocks bring it back to 0, and the third frees the lock.
    if (KOR_lock_lock(&it.lock) == KOR_ST_ALREADY_OWNED) ++it.nesting;
}

void unlock(PELLUMMUTEX mutex) {
    Mutex& it = mutexes[mutex];
    // A call from a thread that doesn't own the lock has no effect. As nesting is changed only by
    // the owner, it needs no further protection.
    if (it.lock.owner() != _kor_current_thread) return;
    if (it.nesting > 0)
        --it.nesting;
    else
        KOR_lock_unlock(&it.lock);
}

TASK create(const Thread& thread) {
    Record* const record = free_records.take();
    if (record == nullptr) return 0;
    record->entry = thread.entry;
    record->argument = thread.argument;
    // The record may have served an earlier thread. A signal left over from that one would let
    // begin() go on before run() is called.
    clear(event_of(*record));
    const auto priority = static_cast<std::uint32_t>(thread.priority);
    // The cast turns a negative priority into a huge number, so the upper bound catches it too: -1
    // becomes 4294967295. Priorities out of range fall back to the lowest one.
    const bool valid = priority >= KOR_THREAD_PRIORITY_MIN && priority <= KOR_THREAD_PRIORITY_MAX;
    record->thread =
        KOR_thread_create(thread.name, begin, record, thread.stack.data(), thread.stack.size(),
                          valid ? priority : KOR_THREAD_PRIORITY_MIN);
    if (record->thread != nullptr) return number(*record);
    free_records.put(*record);
    return 0;
}

void run(TASK task) { signal(event_of(records[task])); }

bool terminate(TASK, void (*)(TASK)) { return false; }
void end_self() {}

TASK start_terminator(const Thread& thread, void (*ended)(TASK task)) {
    // Set before the terminator thread starts, because bury() calls it there.
    on_end = ended;
    terminator = free_records.take();
    const kor_status status = KOR_terminator_thread_init(
        thread.stack.data(), thread.stack.size(), static_cast<std::uint32_t>(thread.priority));
    KOR_ASSERT("pellum", terminator != nullptr && status == KOR_ST_OK);
    *terminator = {.thread = _kor_terminator_thread()};
    return number(*terminator);
}

void stop_terminator() {
    // The thread has to stop first, since bury() uses the terminator's record.
    KOR_terminator_thread_uninit();
    free_records.put(*terminator);
}

TASK self() { return number(own_record()); }
void* argument(TASK task) { return record_or_caller(task).argument; }
// The base priority, which is also what set_priority() changes; is_more_urgent() compares the
// other field, rt_priority, where the higher number wins.
int priority(TASK task) { return record_or_caller(task).thread->rt_base_priority; }
void set_priority(TASK task, int priority) {
    KOR_thread_set_attribute(record_or_caller(task).thread, KOR_THREAD_BASE_PRIORITY,
                             static_cast<std::uintptr_t>(priority));
}
bool is_more_urgent(TASK a, TASK b) {
    return records[a].thread->rt_priority > records[b].thread->rt_priority;
}
void sleep(int timeout) {
    // Nobody else knows this semaphore, so nothing signals it and the wait ends by its timeout.
    _kor_semaphore never;
    KOR_semaphore_wait_timeout(
        &never, static_cast<std::int64_t>(microseconds(static_cast<std::uint32_t>(timeout))));
}

void print_titles(PellumPrinter print) {
    print("    %-15s _ %-3s _ %-6s _ %-10s %-6s %-6s _ %-s\n", "Task", "Pri", "State", "Stack Base",
          "Size", "Max", "Name");
}

void print_thread(PellumPrinter print, const ThreadLine& thread) {
    const kor_thread* const it = records[thread.task].thread;
    print(" %2s | 0x%08x | %3d | 0x%08x | %p %#08x | %s\n", "  ",
          static_cast<unsigned>(reinterpret_cast<std::uintptr_t>(it)), thread.priority,
          unsigned{it->rt_state}, static_cast<void*>(thread.stack.data()),
          static_cast<unsigned>(thread.stack.size()), thread.name);
}

void report_time(PellumPrinter, bool, const char* (*)(TASK), int (*)(TASK)) {}

// --- timers ----------------------------------------------------------------------------------

struct Timer : kor_timer {
    SEMA event;
    std::uint32_t later; ///< the period that follows the first time
};

namespace {
void expire(void* argument) {
    auto& timer = *static_cast<Timer*>(argument);
    // The kernel's timer is armed for one expiry first and made periodic here. With first 100 and
    // period 50, the call at 100 starts the repetition and clears `later`, so the calls at 150 and
    // 200 only signal. With period 0 the timer signals once.
    if (timer.later != 0) {
        KOR_timer_call_every(&timer, microseconds(timer.later));
        timer.later = 0;
    }
    signal(timer.event);
}
} // namespace

// The pool counts them; the kernel has no table of its own.
Timer* allocate_timer() { return new (std::nothrow) Timer{}; }

void free_timer(Timer* timer) {
    // An armed timer would otherwise expire into freed memory.
    stop_timer(timer);
    delete timer;
}

void start_timer(Timer* timer, std::uint32_t first, std::uint32_t period, SEMA event) {
    // Cancelled before its fields change, since expire() reads `event` and `later` from a timer
    // that is still armed.
    stop_timer(timer);
    timer->callback = expire;
    timer->argument = timer;
    timer->event = event;
    timer->later = period;
    KOR_timer_call_after(timer, microseconds(first));
}

void stop_timer(Timer* timer) { KOR_timer_cancel(timer); }

// This kernel has a clock of its own.
void set_tick_rate(std::uint32_t) {}
void tick() {}
void set_timestamps(std::uint32_t (*)()) {}

} // namespace pellum::port
