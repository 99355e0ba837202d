// The firmware of the boot test: one scenario for each start, by the number that the loader
// patches.

#include "arch/mmio.h"
#include "kernel/abort.h"
#include "kernel/boot/patchbay.h"
#include "kernel/devices/wrapper.h"
#include "kernel/diagnostics/backtrace.h"
#include "kernel/diagnostics/crashlog.h"
#include "kernel/image.h"
#include "kernel/interrupts/exception.h"
#include "kernel/interrupts/masking.h"
#include "kernel/memory/malloc.h"
#include "kernel/memory/mc.h"
#include "kernel/memory/vm.h"
#include "kernel/port.h"
#include "kernel/power/power_context.h"
#include "kernel/power/sleep.h"
#include "kernel/sync/semaphore.h"
#include "kernel/test/image/console.h"
#include "kernel/test/image/load.h"
#include "kernel/test/image/registers.h"
#include "kernel/threads/thread.h"
#include "kernel/time/timer.h"

#include <cstring>

namespace {

// --- what a start has to put right ------------------------------------------------------------

int initialised = 5;
int zeroed[1000];
int constructed;
// The constructor has to run before main and after the data are in place: 5 becomes 10. A right
// start therefore prints 5, 0 and 10.
struct Static {
    Static() : value(initialised * 2) { constructed = value; }
    int value;
} object;

void data_are_right() {
    say("data %d %d %d, ", initialised, zeroed[999], constructed);
    say("counters %u %u\n", arm_hb_sleep_count, arm_hb_wake_count);
    // The scenario runs twice in a row. If the second start did not restore the data, it would
    // print 77 instead of 5 and 0.
    initialised = zeroed[999] = 77; // for the next start to mend
}

// --- threads ----------------------------------------------------------------------------------

void become_thread(unsigned priority) {
    KOR_enable_all_interrupts();
    KOR_thread_create(
        "main", [](void*) {}, nullptr, nullptr, 0, priority);
}

/// With randomisation the heap must not be where it is linked, and that place must be gone.
void heap_is_where_the_image_wants_it() {
    // Allocated only to learn where the heap really is.
    const auto* const block = static_cast<std::byte*>(_kor_malloc(1));
    const auto* const page = _kor_heap + KOR_mmu_get_page_size();
    const bool moved = block < _kor_heap || block >= _kor_heap + KOR_image.layout.heap_size;
    const bool gone = !_kor_mmu_is_readable(reinterpret_cast<std::uintptr_t>(page));
    const bool wanted = KOR_image.layout.heap_randomisation != 0;
    // Prints only when something is wrong, so the scenario's line is the same with and without
    // randomisation.
    if (moved != wanted || gone != wanted) say("the heap is elsewhere, ");
}

void threads_run_by_priority() {
    heap_is_where_the_image_wants_it();
    become_thread(20);
    static _kor_semaphore go;
    KOR_semaphore_init(&go, 0);
    const auto wait = [](void* argument) {
        for (;;) {
            KOR_semaphore_wait(&go);
            say("%s ", static_cast<const char*>(argument));
        }
    };
    // Both threads are more urgent than main at 20. Each runs as soon as it is created and is
    // waiting before the first signal, and what a signal sets off is printed before "done".
    KOR_thread_create("a", wait, const_cast<char*>("ten"), nullptr, 2048, 30);
    KOR_thread_create("b", wait, const_cast<char*>("twenty"), nullptr, 2048, 40);
    for (int i = 0; i < 2; ++i)
        KOR_semaphore_signal(&go);
    say("done\n");
}

void a_thread_returns() {
    become_thread(20);
    KOR_thread_create(
        "short", [](void*) {}, nullptr, nullptr, 2048, 30);
}

/// Registers that a function call keeps, and the rounding mode, are each thread's own.
void floating_point_survives_switches() {
    become_thread(20);
    static double sums[2];
    const auto add = [](void* argument) {
        double& sum = *static_cast<double*>(argument);
        // Bits 22 and 23 of FPCR choose the rounding: 0 is to nearest, 3 is toward zero. The two
        // threads differ, so a mode that leaks across a switch is noticed.
        const std::uint64_t rounding = &sum == &sums[0] ? 0 : 3 << 22;
        asm volatile("msr fpcr, %0" ::"r"(rounding));
        // Called functions must preserve d8 to d15, so the compiler leaves this value in d9 across
        // the call, and only the switch can keep the two threads' values apart.
        register double kept asm("d9") = &sum == &sums[0] ? 1.5 : 2.25;
        for (int i = 0; i < 100; ++i) {
            // Tells the compiler that the value may have changed in the register, so it can't put
            // the constant in its place.
            asm volatile("" : "+w"(kept));
            // Moving itself between 30 and 31 makes the scheduler choose again, which mixes the
            // two threads.
            KOR_thread_set_attribute(nullptr, KOR_THREAD_BASE_PRIORITY, 30 + i % 2);
            asm volatile("" : "+w"(kept));
            // A hundred additions give exactly 150 and 225, whatever the rounding mode.
            sum += kept;
        }
        std::uint64_t now;
        asm volatile("mrs %0, fpcr" : "=r"(now));
        say("%g %s ", sum, now == rounding ? "kept" : "lost");
        // Suspends itself instead of returning, so the end of a thread plays no part here.
        KOR_thread_set_attribute(nullptr, KOR_THREAD_STATE, KOR_THRSTATE_SUSPENDED);
    };
    KOR_thread_create("first", add, &sums[0], nullptr, 4096, 30);
    KOR_thread_create("second", add, &sums[1], nullptr, 4096, 30);
    say("\n");
}

/// A timer interrupts the thread again and again, and a more urgent thread uses the same registers.
void all_registers_survive_interrupts() {
    become_thread(20);
    KOR_DEV_CALL("test", kor_dispatch, KOR_DEV_WISPWRAP, KOR_DEV_START, 0, nullptr);
    static _kor_semaphore tick;
    static int ticks;
    KOR_semaphore_init(&tick, 0);
    KOR_thread_create(
        "disturber",
        [](void*) {
            for (;; ++ticks) {
                KOR_semaphore_wait(&tick);
                // A new pattern for each tick, 0x3333 for the third, so that values left over from
                // this thread would show up in main.
                fill_registers(0x1111 * ticks);
            }
        },
        nullptr, nullptr, 2048, 30);
    static kor_timer timer{};
    // Wakes the disturber, which at 30 takes the processor from main at 20 in the middle of its
    // register check.
    timer.callback = [](void*) { KOR_semaphore_signal(&tick); };
    KOR_timer_call_every(&timer, 10);
    int lost = 0;
    // Goes on until the disturber has run 1000 times, adding up the changes found. Nothing lost
    // means 0.
    while (ticks < 1000)
        lost += registers_change_in(2000);
    KOR_timer_cancel(&timer);
    say("lost %d\n", lost);
}

// --- faults -----------------------------------------------------------------------------------

int faults;
// What the hook returns. 0 also makes the hook fault itself.
std::uint32_t answer;
kor_exception_hook hook{.callback = [](kor_frame* frame, kor_crash_type type) {
    ++faults;
    // A physical address of all ones stands for a fault on an address without a mapping.
    say("[%u, %s] ", static_cast<unsigned>(type),
        frame->fault_physical == ~0ull ? "not mapped" : "mapped");
    if (answer == 0) arch::write32(16, 0); // a fault of the hook's own
    return answer;
}};

void with_hook(std::uint32_t hook_answer) {
    _kor_exception_hook_add(&hook);
    answer = hook_answer;
}

void read_null() { arch::read32(8); }

void null_pointer() { read_null(); }
void hook_skips_the_instruction() {
    // The read faults once, is skipped, and the scenario goes on to print a count of 1.
    with_hook(KOR_EXCEPTION_SKIP);
    read_null();
    say("went on after %d\n", faults);
}
void hook_declines() {
    with_hook(KOR_EXCEPTION_DECLINED);
    read_null();
}
void hook_faults() {
    with_hook(0);
    read_null();
}

const int constant = 3;
void rights_are_real() {
    with_hook(KOR_EXCEPTION_SKIP);
    // Writes to a constant and to code. Both have to fault and be skipped, which makes the first
    // two of the four faults.
    arch::write32(reinterpret_cast<std::uintptr_t>(&constant), 4);
    arch::write32(reinterpret_cast<std::uintptr_t>(&rights_are_real), 0);

    // A page that loses its rights and gets them back, with its content.
    alignas(16384) static std::byte page[16384];
    // The array is aligned to 16384 and as long, so with pages up to that size no other data lose
    // their rights with it.
    const auto address = reinterpret_cast<std::uintptr_t>(page);
    const std::uintptr_t number = KOR_mmu_page_for_address(address);
    arch::write32(address, 5);
    const auto allow = [&](std::uint32_t rights) {
        // Keeps the physical page and changes only the rights, so the content stays.
        KOR_mmu_map(KOR_MMU_KEEP_PHYSICAL, number, 1, rights | kor_map::write_back);
    };
    allow(kor_map::read);
    // The third fault. The write is skipped, so the page still holds 5 at the end.
    arch::write32(address, 6);
    allow(kor_map::no_access);
    // The fourth fault: without access even a read is refused.
    arch::read32(address);
    allow(kor_map::read_write);
    say("constant %d, page %u, faults %d\n", constant, arch::read32(address), faults);
}

void data_can_not_run() {
    static std::uint32_t code[] = {0xd65f03c0}; // ret
    // If data could run, this would return at once and the scenario would end like a normal one.
    reinterpret_cast<void (*)()>(code)();
}

// --- memory -----------------------------------------------------------------------------------

void devices_are_mapped_once() {
    // Asking twice for the same device must give the same address, not a second mapping.
    const std::uintptr_t first = KOR_vm_map_device(0x2f0000000, 4);
    say("%s, ", first == KOR_vm_map_device(0x2f0000000, 4) ? "the same" : "another");
    std::uint64_t physical = 0;
    // The offset has to survive the translation: 4 bytes in leads to 0x2f0000004.
    KOR_vm_virt_to_phys(first + 4, &physical);
    say("leads to %#lx\n", physical);
}

// Kept out of line so that it has a stack frame of its own. The chars are volatile, so the
// compiler has to carry out all 32 stores, 24 of them past the buffer.
[[gnu::noinline]] void overrun() {
    volatile char buffer[8];
    volatile char* const beyond = buffer;
    for (int i = 0; i < 32; ++i)
        beyond[i] = 1;
}

// --- sleep ------------------------------------------------------------------------------------

KOR_PATCH(sleeps, "Slps", std::uint32_t, 0);

void sleeps_and_goes_on() {
    become_thread(20);
    arch::irq_disable();
    arch::fiq_disable();
    // d8 is a register that calls preserve, so its value has to come back from the sleep together
    // with the thread.
    register double kept asm("d8") = 4.5;
    asm volatile("" : "+w"(kept));
    // Set before the state is saved and cleared only after waking, so it reads 1 for as long as
    // the sleep lasts.
    sleeps.value = 1;
    // Comes back twice: with 1 once the state is saved, which leads to the power off, and with
    // another value after waking, when the code below goes on.
    if (_kor_arch_hibernate() == 1) _kor_arch_power_off_loop();
    sleeps.value = 0;
    asm volatile("" : "+w"(kept));
    arch::irq_enable();
    say("slept %u, woke %u, kept %g\n", arm_hb_sleep_count, arm_hb_wake_count, kept);
}

// --- backtraces -------------------------------------------------------------------------------

[[gnu::noinline]] void trace(int depth, std::size_t room) {
    if (depth > 0) {
        trace(depth - 1, room);
        // Keeps the call above from becoming a jump, so that each level leaves a frame to be
        // found.
        asm volatile("");
        return;
    }
    // The room passed in must not exceed these eight entries.
    std::uint64_t entries[8];
    const std::size_t count = _kor_arch_backtrace(nullptr, entries, room);
    // Values from 0xffffff00 to 0xffffffff are marks and not addresses, and 0xffffff01 says that
    // the room ran out. Any other entry should point into executable memory.
    for (std::size_t i = 0; i < count; ++i)
        say("%s ", entries[i] >> 8 == 0xffffff          ? entries[i] == 0xffffff01 ? "full" : "?"
                   : _kor_mmu_is_executable(entries[i]) ? "call"
                                                        : "?");
    say("\n");
}
void backtraces() {
    become_thread(20);
    // Six nested calls for a room of three, so the trace has to be cut short.
    trace(5, 3);
    KOR_thread_create(
        "traced",
        [](void*) {
            trace(1, 8);
            KOR_abort("end of %s", "test");
        },
        nullptr, nullptr, 4096, 30);
}

struct Scenario {
    const char* name;
    void (*run)();
};
// The patched number is an index into this table, so the order matters: "and again" has to follow
// "main returns" to see what that one left behind.
constexpr Scenario scenarios[] = {
    // The first ones run on every image and at every address.
    {"main returns", data_are_right},
    {"and again", data_are_right},
    {"sleeps and goes on", sleeps_and_goes_on},
    {"threads run by priority", threads_run_by_priority},
    {"a thread returns", a_thread_returns},
    {"floating point survives switches", floating_point_survives_switches},
    {"all registers survive interrupts", all_registers_survive_interrupts},
    {"everything holds under load",
     [] {
         become_thread(40);
         everything_holds_under_load();
     }},
    {"null pointer", null_pointer},
    {"hook skips the instruction", hook_skips_the_instruction},
    {"hook declines", hook_declines},
    {"hook faults", hook_faults},
    {"rights are real", rights_are_real},
    {"data can't run", data_can_not_run},
    {"devices are mapped once", devices_are_mapped_once},
    {"stack overrun", overrun},
    {"backtraces", backtraces},
};

KOR_PATCH(scenario, "Scn_", std::uint32_t, 0);
// Tells the loader how many scenarios there are, so the number needs no second place to be kept.
KOR_PATCH(scenario_count, "Scns", std::uint32_t, std::size(scenarios));
KOR_PATCH(crash, "Crsh", const kor_crash*, &_kor_first_crash);
KOR_PATCH(code, "Code", const std::uint32_t*, &_kor_abort_code);

} // namespace

int main() {
    // The patched number has to be below scenario_count.
    const Scenario& chosen = scenarios[scenario.get()];
    // Printed first, so that a scenario which never comes back is still named in the output.
    say("%s: ", chosen.name);
    chosen.run();
    return 0;
}
