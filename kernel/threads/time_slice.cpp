#include "kernel/threads/time_slice.h"

#include "kernel/threads/scheduler.h"
#include "kernel/time/timer.h"

// The timer runs only while some runnable thread has an equal: an idle core isn't woken for it, and
// a thread switch doesn't know of it.

namespace {

constinit std::uint64_t slice_length = 0;
constinit kor_timer slice_timer{};

/// The most urgent line with more than one thread in it, or null.
kor_thread_queue* contested_line() {
    for (std::uint64_t lines = _kor_scheduler.runnable_bitmap; lines;) {
        const int priority = 63 - std::countl_zero(lines);
        kor_thread_queue& line = _kor_scheduler.runnable_list[priority];
        if (line.next(line.first())) return &line;
        lines &= ~(1ull << priority);
    }
    return nullptr;
}

void begin_slice() {
    if (!slice_timer.link.previous) KOR_timer_call_after(&slice_timer, slice_length);
}

void end_slice(void*) {
    kor_thread_queue* const line = contested_line();
    if (!line) return;
    kor_thread* const first = line->first();
    line->remove(first);
    line->push_back(first);
    begin_slice();
    _kor_thread_reschedule();
}

} // namespace

void _kor_scheduler_init_quantum(std::uint32_t flags, std::uint64_t quantum) {
    _kor_scheduler.equal_arrived = nullptr;
    KOR_timer_cancel(&slice_timer);
    _kor_scheduler_init(flags);
    if (quantum == 0) return;

    const arch::IrqMask masked;
    slice_length = quantum;
    slice_timer.callback = end_slice;
    _kor_scheduler.equal_arrived = begin_slice;
    if (contested_line()) begin_slice();
}
