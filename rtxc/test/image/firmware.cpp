// What only the real processor shows: switches by system call and by interrupt keep every register,
// and exceptions leave a frame that tells what happened.

#include "arch/mmio.h"
#include "arch/processor.h"
#include "rtxc/bare/tick.h"
#include "rtxc/exception.h"
#include "rtxc/kernel.h"

#include <cstdarg>
#include <cstdio>
#include <cstring>

namespace {

[[gnu::format(printf, 1, 2)]] void say(const char* format, ...) {
    // Longer texts are cut off after 199 characters.
    char text[200];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof(text), format, arguments);
    va_end(arguments);
    for (const char* c = text; *c != '\0'; ++c)
        arch::write32(rtxc::bare_device, static_cast<std::uint32_t>(*c));
}

alignas(16) std::byte stacks[4][6144];

TASK run(int priority, void (*entry)()) {
    // Needs a free number. They go from 1 to 4 here, so each task has a stack of its own, and a
    // later task with the same number uses it again.
    const TASK task = KS_alloc_task();
    KS_deftask(task, priority, stacks[task - 1], sizeof(stacks[0]), entry);
    KS_execute(task);
    return task;
}

int gone_wrong = 0;

/// Keeps values in registers of both kinds while others run, and finds them again.
void calculate() {
    const auto seed = static_cast<double>(KS_inqtask());
    for (int round = 0; round < 3000; ++round) {
        // Each round starts from the same values and must end with the same sums, whatever ran in
        // between. The task number as seed gives every task different register contents, so a
        // mix-up between two tasks shows as well.
        double a = seed, b = seed * 3;
        std::uint64_t x = static_cast<std::uint64_t>(seed), y = ~x;
        for (int i = 0; i < 200; ++i) {
            // These two steps keep a and b bounded, so they never reach infinity or a NaN that
            // would differ from itself. From 1 and 3 they go to 4 and 1, then to 5 and -1.5.
            a += b;
            b -= a / 2;
            x = x * 6364136223846793005 + 1;
            y ^= x >> 7;
        }
        static double results[8];
        static std::uint64_t whole[8];
        double& expected = results[KS_inqtask()];
        std::uint64_t& expected_whole = whole[KS_inqtask()];
        if (round == 0) expected = a + b, expected_whole = x + y;
        if (expected != a + b || expected_whole != x + y) ++gone_wrong;
        // Gives way by a service call 60 times in all; between these calls only interrupts can
        // switch.
        if (round % 50 == 0) KS_delay(0, 1);
    }
    KS_signal(KS_inqtask());
}

/// Moves bytes from every place to every other, as far as alignment goes, and looks at all around.
int moves_gone_wrong() {
    // The furthest byte written is 16 + 32 = 48 of 0 to 50, so there are always bytes behind the
    // range that must stay as they were.
    constexpr unsigned places = 17, longest = 2 * places, room = longest + places;
    // Reading through volatile makes the compiler fetch each byte instead of working out the
    // result itself.
    const auto is = [](const std::uint8_t* bytes, unsigned at) -> unsigned {
        return static_cast<const volatile std::uint8_t*>(bytes)[at];
    };
    int wrong = 0;
    for (unsigned size = 0; size < longest; ++size)
        for (unsigned from = 0; from < places; ++from)
            for (unsigned to = 0; to < places; ++to) {
                alignas(8) std::uint8_t bytes[room];
                for (unsigned i = 0; i < room; ++i)
                    static_cast<volatile std::uint8_t*>(bytes)[i] = static_cast<std::uint8_t>(i);
                std::memmove(bytes + to, bytes + from, size);
                // The subtraction is unsigned, so a place before the target wraps to a huge number
                // and one comparison covers both ends. With from 5, to 3 and size 2, bytes 3 and 4
                // must hold 5 and 6.
                for (unsigned i = 0; i < room; ++i)
                    wrong += is(bytes, i) != (i - to < size ? i - to + from : i);
                // The bytes hold values up to 50 before this, so 99 can only come from the fill.
                std::memset(bytes + to, 99, size);
                for (unsigned i = 0; i < room; ++i)
                    wrong += (is(bytes, i) == 99) != (i - to < size);
            }
    return wrong;
}

[[gnu::noinline]] void read_where_nothing_is() {
    // x3 gets a value that the report can show again. Naming x30 as overwritten forces the
    // function to save its return address.
    asm volatile("mov x3, #0x33\n\tmov x4, #0x8000000000\n\tldr x4, [x4, #8]" ::
                     : "x3", "x4", "x30");
}

[[gnu::noinline]] void stumble() {
    read_where_nothing_is();
    // With this call behind it, the one above can't become a jump, and its return address lies in
    // stumble. The text appears only if the load came back.
    say("went on\n");
}

int report(int type, rtxc::ExceptionFrame* frame) {
    say("%s, class %#x, far %#x, x3 %#x, %s at frame - %d\n", ARM_GetExceptionString(type),
        static_cast<unsigned>(frame->esr >> 26), static_cast<unsigned>(frame->far_),
        static_cast<unsigned>(frame->x[3]), ARM_GetContextString(3),
        static_cast<int>(reinterpret_cast<std::uintptr_t>(frame) - frame->sp));
    std::uint64_t calls[8];
    const std::size_t count = backtrace(calls, 8);
    const auto caller = reinterpret_cast<std::uintptr_t>(&stumble);
    // The return address has to lie within the first 64 bytes of stumble, which is 16
    // instructions.
    say("called by %s\n",
        count > 0 && calls[0] > caller && calls[0] < caller + 64 ? "who did it" : "nobody known");
    arch::stop();
}

} // namespace

void firmware_main(std::uint64_t) {
    rtxc_semaphore_create(4);
    rtxc_resource_create(2);
    rtxc_task_create(4);
    rtxc_timer_create(1);
    rtxcinit();
    rtxc::start_tick();

    // Three of equal urgency: they change at each delay, and the fourth interrupts all of them.
    for (int i = 0; i < 3; ++i)
        run(20, calculate);
    run(10, [] {
        for (int i = 0; i < 100; ++i)
            KS_delay(0, 1);
    });
    // Tasks 1 to 3 signal the semaphore of their own number. A signal is kept until it is taken,
    // so the order in which they finish doesn't matter.
    for (SEMA calculation = 1; calculation <= 3; ++calculation)
        KS_wait(calculation);
    say("calculations gone wrong: %d\n", gone_wrong);
    say("moves gone wrong: %d\n", moves_gone_wrong());
    say("thread context: %d, interrupts on: %d\n", arch::in_thread_context(), arch::irq_enabled());

    // Has to come first: the new task is more urgent than this context and runs at once.
    BSP_exception_register(report);
    run(10, stumble);
}
