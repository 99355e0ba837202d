// Who has used the processor lately, from the kernel's log of events.

#include "pellum/port/port.h"
#include "rtxc/event_log.h"

#include <new>

namespace pellum::port {

namespace {

// What one task, or all interrupts together, has been charged with: time in timestamp units and
// the number of intervals.
struct Share {
    std::uint64_t time = 0;
    std::uint32_t slots = 0;
};

// Replays the log in order. Each event closes the interval since the one before it, and that
// interval is charged to whoever ran until then. The array of shares belongs to the caller and
// must outlive the account.
class Account {
  public:
    Account(PellumPrinter print, bool verbose, const char* (*label)(TASK), Share* tasks)
        : print_(print), verbose_(verbose), label_(label), tasks_(tasks) {}

    void add(const rtxc::Event& event) {
        // The first event has no predecessor and counts 0. So does one whose timestamp isn't later
        // than the last, as after the counter has wrapped; the next interval is then measured from
        // the new value.
        const std::uint32_t delta =
            event.timestamp > previous_ && slots_ > 0 ? event.timestamp - previous_ : 0;
        previous_ = event.timestamp;
        total_ += delta;
        ++slots_;
        const char* const name = label_(event.task->number);
        switch (event.type) {
        case rtxc::EventType::interrupt_entry:
            // An inner interrupt only raises the depth. Its interval is in the total but in no
            // share, and current_ stays as it is.
            if (depth_++ > 0) {
                tell("RTOS: [%4d] Dropped [Inner ISR]\n", slots_);
                return;
            }
            // Up to the interrupt the processor belonged to the task, so the task pays for this
            // interval.
            charge(tasks_[current_], delta);
            tell("RTOS: [%4d] ->I TS = %#08x TASK = %s, delta = %d\n", slots_, event.timestamp,
                 label_(current_), delta);
            return;
        case rtxc::EventType::interrupt_exit:
            // The log may begin in the middle of an interrupt. An exit without its entry is
            // dropped, which keeps depth_ from falling below 0, but it still sets the current
            // task.
            if (missing_entry()) break;
            --depth_;
            charge(interrupts_, delta);
            tell("RTOS: [%4d] I-> TS = %#08x [%s], delta = %d\n", slots_, event.timestamp, name,
                 delta);
            break;
        case rtxc::EventType::interrupt_handled:
            if (missing_entry()) break;
            // Adds time without a slot, so that an interrupt's slot is counted at its exit alone.
            interrupts_.time += delta;
            tell("RTOS: [%4d] -I- TS = %#08x ID = %#08x [%s], delta = %d\n", slots_,
                 event.timestamp, event.value, name, delta);
            break;
        case rtxc::EventType::service:
            // Charged before current_ changes below: if task 2 is current and an event of task 3
            // comes 30 units later, those 30 go to task 2.
            charge(tasks_[current_], delta);
            tell("RTOS: [%4d] --- TS = %#08x [%s] - EVENT %x, delta = %d\n", slots_,
                 event.timestamp, name, event.value, delta);
            break;
        }
        current_ = event.task->number;
    }

    void start_with(const rtxc::Event& event) { current_ = event.task->number; }

    void show(int (*priority)(TASK)) const {
        // Guards the divisions by total_ and slots_; a total above 0 means that events have been
        // added.
        if (total_ == 0) return;
        print_("  %32s       - time %3lld.%01lld%% - slots %3ld.%01ld%% [%4u]\n", "ISRs",
               time(interrupts_) / 10, time(interrupts_) % 10, slots(interrupts_) / 10,
               slots(interrupts_) % 10, interrupts_.slots);
        for (std::size_t i = 0; i <= rtxc::dntasks; ++i) {
            const Share& share = tasks_[i];
            const auto task = static_cast<TASK>(i);
            if (share.time == 0) continue;
            print_("  %32s [%3d] - time %3lld.%01lld%% - slots %3ld.%01ld%% [%4u]\n", label_(task),
                   priority(task), time(share) / 10, time(share) % 10, slots(share) / 10,
                   slots(share) % 10, share.slots);
        }
    }

  private:
    template <typename... Arguments>
    void tell(const char* format, Arguments... arguments) const {
        if (verbose_) print_(format, arguments...);
    }
    bool missing_entry() const {
        if (depth_ == 0) tell("RTOS: [%4d] Dropped [ISR entering missing]\n", slots_);
        return depth_ == 0;
    }
    static void charge(Share& share, std::uint32_t time) {
        share.time += time;
        ++share.slots;
    }
    // In tenths of a percent.
    long long time(const Share& share) const {
        // 250 of 2000 units give 125, which show() splits by 10 into 12.5%.
        return static_cast<long long>(share.time * 1000 / total_);
    }
    long slots(const Share& share) const { return static_cast<long>(share.slots) * 1000 / slots_; }

    PellumPrinter print_;
    bool verbose_;
    const char* (*label_)(TASK);
    Share* tasks_; ///< by number
    Share interrupts_;
    std::uint64_t total_ = 0;
    int slots_ = 0;
    int depth_ = 0; ///< of interrupts
    std::uint32_t previous_ = 0;
    TASK current_ = 0;
};

} // namespace

void report_time(PellumPrinter print, bool verbose, const char* (*label)(TASK),
                 int (*priority)(TASK)) {
    // One more than the number of tasks, as the shares are indexed by task number and number 0 has
    // one too.
    auto* const tasks = new (std::nothrow) Share[rtxc::dntasks + 1];
    if (tasks == nullptr) return;
    unsigned long start = 0, count = 0;
    const rtxc::Event* const events = RTOSStatTable(&start, &count);
    Account account(print, verbose, label, tasks);
    // The first event is charged to the current task, so its own task is made current beforehand.
    if (count > 0) account.start_with(events[start]);
    // The log is a ring and is read from its oldest event on: with room for 8, start 6 and count
    // 4, the elements are 6, 7, 0 and 1.
    for (unsigned long i = 0; i < count; ++i)
        account.add(events[(start + i) % rtxc::event_log_size]);
    account.show(priority);
    delete[] tasks;
}

} // namespace pellum::port
