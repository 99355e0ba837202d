/*
 * Tells the host how long the coprocessor was awake, how full heap and stacks are, and what
 * threads and interrupts cost in time. _kor_statistics_start() must come first: it opens the first
 * awake period, decides on time accounting and registers power_changed(), which adds the reporters
 * whenever their memory is new. Figures are worked out only when a reporter's value function is
 * called. The sleep and wake hooks keep `periods`, which the duty cycle, the power state report
 * and the crash log section read.
 */
#include "kernel/diagnostics/statistics.h"

#include "arch/processor.h"
#include "arch/tag.h"
#include "kernel/boot/patchbay.h"
#include "kernel/devices/timebase.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/diagnostics/io_reporting.h"
#include "kernel/image.h"
#include "kernel/memory/malloc.h"
#include "kernel/power/power.h"
#include "kernel/power/power_context.h"
#include "kernel/threads/scheduler.h"
#include "kernel/threads/stack_watermark.h"
#include "kernel/threads/thread_list.h"

#include <algorithm>
#include <cstring>

extern "C" std::byte _kor_irq_stack[]; // image.h makes it

namespace {

// --- awake and asleep -------------------------------------------------------------------------

/// Whole periods, in ticks.
struct {
    std::uint64_t awake;
    std::uint64_t asleep;
    std::uint64_t since; ///< the running period's start
} periods;

std::uint64_t now() { return KOR_DEV_CALL("statistics", kor_time::get_ticks, KOR_DEV_TIMEBASE); }

std::uint64_t microseconds(std::uint64_t ticks) {
    return KOR_DEV_CALL("statistics", kor_time::to_us, KOR_DEV_TIMEBASE, ticks);
}

// Charges the time since the last change to `total`, which belongs to the state that is ending.
// The same reading opens the next period, so no tick is lost or counted twice.
void end_period(std::uint64_t& total) {
    const std::uint64_t time = now();
    total += time - periods.since;
    periods.since = time;
}

// A percentage of whole periods only: the running one is left out, and before the first sleep the
// answer is 100. Awake for 300 ticks and asleep for 900 gives 30000 / 1200 = 25.
std::uint64_t duty_cycle() {
    const std::uint64_t all = periods.awake + periods.asleep;
    return all ? periods.awake * 100 / all : 100;
}

// --- threads ----------------------------------------------------------------------------------

/// Behind the threads' slots: what else uses the processor.
struct SpecialSlot {
    std::uint32_t capsule;
    const char* name;
};
// The order is that of the slots: with 32 of them, FIQ is 29, SVC 30 and IRQ 31.
constexpr SpecialSlot special_slots[] = {
    {KOR_CAPSULE_FIQ, nullptr}, {KOR_CAPSULE_SERVICE, "SVC"}, {KOR_CAPSULE_IRQ, "IRQ"}};

std::uint32_t slots() {
    constexpr std::uint32_t usual = 32, most = 256;
    const std::uint32_t wanted = KOR_image.diagnostics.thread_slots;
    // Three or fewer would leave no slot for a thread; those, and more than 256, give 32.
    return wanted > std::size(special_slots) && wanted <= most ? wanted : usual;
}

/// Null for a thread's slot.
const SpecialSlot* special_slot(std::uint32_t index) {
    const std::uint32_t first = slots() - static_cast<std::uint32_t>(std::size(special_slots));
    // `index` has to be below slots(), or this reads past the table.
    return index < first ? nullptr : &special_slots[index - first];
}

/// Threads come and go: the slot is named whenever it is read.
void name_slot(const kor_reporter& reporter, std::uint32_t index) {
    if (special_slot(index)) return;
    // Held while the name is used, not just for the lookup, since the name comes from the thread's
    // record.
    const kor_lock_guard guard(_kor_thread_list_lock);
    const kor_thread* const thread = _kor_thread_by_index(index);
    _kor_ioreporting_update_one(reporter.key, index, thread ? thread->rt_name : nullptr);
}

// Made once for each account, because a reporter's function pointer has no argument to choose one
// by. A slot without a capsule reports 0.
template <kor_account account>
std::uint64_t time_of(const kor_reporter& reporter, std::uint32_t index, void*) {
    name_slot(reporter, index);
    const SpecialSlot* const special = special_slot(index);
    const arch::IrqMask masked; // no switch may come between start and sum
    const kor_minicapsule* const capsule =
        _kor_tracekit_capsule(special ? special->capsule : index, account);
    return capsule ? microseconds(capsule->total()) : 0;
}

struct Stack {
    const std::byte* base = nullptr;
    std::size_t size = 0;
};
Stack stack_of(const kor_reporter& reporter, std::uint32_t index) {
    name_slot(reporter, index);
    // All special slots answer with the IRQ stack; add() names only the last of them in the stack
    // reports.
    if (special_slot(index)) return {_kor_irq_stack, KOR_image.layout.irq_stack_size};
    const kor_lock_guard guard(_kor_thread_list_lock);
    const kor_thread* const thread = _kor_thread_by_index(index);
    return thread ? Stack{thread->rt_stack_base, thread->rt_stack_size} : Stack{};
}

// --- the reports ------------------------------------------------------------------------------

using enum kor_reporter::Kind;
using Reporter = const kor_reporter&;

// What the host makes of the units: shares and counts, microseconds, bytes.
constexpr std::uint32_t simple = 2, compound = 8;
constexpr std::uint64_t times = 0x0100007900000000, counts = 0x6400000000000000,
                        bytes = 0x0900820000000000;

// Added after every loss of the reports' memory, whatever statistics the image asks for. Where the
// number of values is 0, add() puts in the number of slots.
constinit kor_reporter always[] = {
    {arch::tag("KODutyCl"), single, "Duty cycle", "Power", simple, 0, 1,
     [](Reporter, std::uint32_t, void*) { return duty_cycle(); }},
    {arch::tag("KOSlpCnt"), single, "Sleep count", "Power", simple, counts, 1,
     [](Reporter, std::uint32_t, void*) { return std::uint64_t{arm_hb_sleep_count}; }},
    {arch::tag("KOWakCnt"), single, "Wake count", "Power", simple, counts, 1,
     [](Reporter, std::uint32_t, void*) { return std::uint64_t{arm_hb_wake_count}; }},
    {arch::tag("KOOnOfft"), detailed, "Power state", "Power", simple, times, 2,
     [](Reporter reporter, std::uint32_t index, void*) {
         _kor_ioreporting_update_one(reporter.key, index, index == 0 ? "OFF" : "ON");
         // Both times cover whole periods only, so the stretch under way is missing.
         return microseconds(index == 0 ? periods.asleep : periods.awake);
     }},
    {arch::tag("KOHPFREE"), single, "Free heap", "Power", compound, bytes, 1,
     [](Reporter, std::uint32_t, void*) { return std::uint64_t{KOR_heap_free()}; }},
    {arch::tag("KOHPALL\0"), single, "Total heap", "Power", compound, bytes, 1,
     [](Reporter, std::uint32_t, void*) { return std::uint64_t{KOR_heap_size()}; }},
    {arch::tag("KOSTKU\0\0"), named, "Used stack", "Used stack", compound, bytes, 0,
     [](Reporter reporter, std::uint32_t index, void*) {
         const Stack stack = stack_of(reporter, index);
         return std::uint64_t{_kor_stack_used(stack.base, stack.size)};
     }},
    {arch::tag("KOSTKA\0\0"), named, "Total stack", "Total stack", compound, bytes, 0,
     [](Reporter reporter, std::uint32_t index, void*) {
         return std::uint64_t{stack_of(reporter, index).size};
     }},
};
/// Reports a time for each thread.
constexpr kor_reporter time_report(std::uint64_t key, const char* name,
                                   std::uint64_t (*value)(Reporter, std::uint32_t, void*)) {
    return {key, detailed, name, "Performance", compound, times, 0, value};
}
constinit kor_reporter thread_times =
    time_report(arch::tag("KOThExTt"), "Thread time", time_of<kor_account::execution>);
constinit kor_reporter interrupts_off_times =
    time_report(arch::tag("KOThPDTt"), "IRQ disabled time", time_of<kor_account::interrupts_off>);

void add(kor_reporter& reporter) {
    if (reporter.values == 0) reporter.values = slots();
    if (_kor_ioreporting_add(&reporter) != KOR_ST_OK) return;
    // Sorts out the reports without slots: they have 1 or 2 values, and slots() is at least 4.
    if (reporter.values != slots()) return;
    const bool has_stacks = reporter.kind == named;
    // FIQ has no name to give. Of 32 slots, the time reports name 30 and 31 here, the stack
    // reports only 31.
    for (std::uint32_t i = has_stacks ? slots() - 1 : slots() - 2; i < slots(); ++i)
        _kor_ioreporting_update_one(reporter.key, i, special_slot(i)->name);
}

std::size_t write_section(void*, std::byte* out, std::size_t room) {
    const std::uint64_t counters[] = {arm_hb_sleep_count, arm_hb_wake_count};
    const auto share = static_cast<std::uint8_t>(duty_cycle());
    // All or nothing: two counters of 8 bytes and the share make 17. The share fits into a byte,
    // being a percentage.
    if (room < sizeof counters + sizeof share) {
        _kor_crashlog_mark_truncated();
        return 0;
    }
    std::memcpy(out, counters, sizeof counters);
    std::memcpy(out + sizeof counters, &share, sizeof share);
    return sizeof counters + sizeof share;
}

/// The memory for reports is new whenever the coprocessor comes from a state that loses it.
void power_changed(void*, std::uint32_t previous, std::uint32_t next) {
    if (next != KOR_POWER_ON || !_kor_power_state_loses_buffers(previous)) return;
    for (kor_reporter& reporter : always)
        add(reporter);
    const std::uint32_t wanted = KOR_image.diagnostics.statistics;
    if (wanted & kor_diagnostics::thread_times) add(thread_times);
    if (wanted & kor_diagnostics::interrupts_off_times) add(interrupts_off_times);

    // The callback comes again after each loss of memory, but the handler is registered only once.
    static bool has_section = false;
    if (has_section) return;
    has_section = true;
    constexpr std::uint32_t flags = 256;
    KOR_crashlog_register_handler(arch::tag("Csta"), flags, write_section, nullptr);
}

} // namespace

void _kor_statistics_start() {
    periods = {0, 0, now()};
    constexpr std::uint32_t timed =
        kor_diagnostics::thread_times | kor_diagnostics::interrupts_off_times;
    const bool has_reader = std::ranges::find(KOR_image.endpoints, kor_endpoints::io_reporting,
                                              &kor_endpoint::number) != KOR_image.endpoints.end();
    // Stays off unless the image has an endpoint for reports and wants at least one of the two
    // times.
    _kor_scheduler.accounting = has_reader && (KOR_image.diagnostics.statistics & timed);
    {
        const arch::IrqMask masked; // nothing lies on this stack now
        _kor_stack_fill(_kor_irq_stack, KOR_image.layout.irq_stack_size);
    }
    KOR_power_register_callback(power_changed, nullptr);
}

// These two have to alternate. A start at tick 100, sleep at 400 and waking at 1300 leave 300
// awake and 900 asleep.
void _kor_statistics_sleep() { end_period(periods.awake); }
void _kor_statistics_wake() { end_period(periods.asleep); }
