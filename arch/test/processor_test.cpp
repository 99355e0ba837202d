/*
 * Runs small firmwares on a simulated machine and checks how contexts, interrupt masks, sleep,
 * timers and faults behave. The thread tests use a tiny kernel: switch_to leaves its choice in
 * next and makes a service call, whose handler makes that context current. Whatever runs appends
 * to trace, so one string shows the order of events. Firmware, handlers and tests share their
 * state through globals and statics.
 */
#include "arch/processor.h"

#include "arch/native/processor.h"
#include "arch/native/sleep.h"
#include "chip/native/machine.h"

#include <cfenv>
#include <gmock/gmock.h>
#include <string>
#include <vector>

namespace {

using chip::Machine;
using chip::Starts;
using namespace arch::native;

void run(std::function<void()> firmware) {
    Machine machine([&](std::uint64_t) { firmware(); }, Starts::again);
    machine.run();
}

/// A kernel of a few lines: a system call or an interrupt goes on with `next`.
Context threads[3];
// Stays set after a switch, so a later interrupt goes on with the same thread. Null leaves the
// interrupted one current.
Context* next = nullptr;
std::string trace;

void switch_to_next() {
    if (next != nullptr) set_current(next);
}
void switch_to(int thread) {
    next = &threads[thread];
    service_call();
}

struct Threads : testing::Test {
    void SetUp() override {
        for (Context& thread : threads)
            thread = {};
        next = nullptr;
        trace.clear();
    }
    // Must come before the first switch: set_current names the context that then takes the boot
    // code's state. So thread 0 needs no prepare.
    static void boot_becomes_thread() {
        install({.service = switch_to_next, .irq = switch_to_next});
        set_current(&threads[0]);
    }
};

// A minus is a quotient rounded down, a plus one rounded to nearest. 1/3 lies between two floats,
// and 0.33333334f is the upper one: nearest gives exactly that, so the comparison fails; downward
// gives the lower one.
TEST_F(Threads, EachKeepsItsPlaceAndItsFloatingPointState) {
    run([] {
        boot_becomes_thread();
        const auto ping = [](void* name) {
            // Set once, before the loop: later rounds get their minus only if the switch back
            // restores the rounding mode.
            std::fesetround(FE_DOWNWARD);
            const volatile float one = 1, three = 3;
            for (;;) {
                trace += static_cast<const char*>(name);
                trace += one / three < 0.33333334f ? '-' : '+';
                switch_to(0);
            }
        };
        char first[] = "a", second[] = "b";
        prepare(threads[1], ping, first);
        prepare(threads[2], ping, second);
        const volatile float one = 1, three = 3;
        for (const int thread : {1, 2, 1, 1, 2}) {
            switch_to(thread);
            trace += one / three < 0.33333334f ? '-' : '+';
        }
    });
    EXPECT_EQ(trace, "a-+b-+a-+a-+b-+");
}

TEST_F(Threads, MasksTravelWithTheThread) {
    run([] {
        boot_becomes_thread();
        arch::irq_enable();
        prepare(
            threads[1],
            [](void*) {
                trace += arch::irq_enabled() ? "open " : "masked ";
                arch::irq_disable();
                switch_to(0);
                trace += arch::irq_enabled() ? "open " : "masked ";
                switch_to(0);
            },
            nullptr);
        // If the mask stayed with the processor, thread 1 would report masked and then open,
        // instead of open and then masked.
        arch::irq_disable();
        switch_to(1);
        trace += arch::irq_enabled() ? "open " : "masked ";
        arch::irq_enable();
        switch_to(1);
        trace += arch::irq_enabled() ? "open " : "masked ";
    });
    EXPECT_EQ(trace, "open masked masked open ");
}

TEST_F(Threads, AnEndedThreadGivesItsStackToTheNext) {
    run([] {
        boot_becomes_thread();
        for (int round = 0; round < 1000; ++round) {
            prepare(
                threads[1],
                [](void*) {
                    volatile char used[1000];
                    used[500] = 1;
                    (void)used[500];
                    // The thread still runs on the stack that it gives up here, so that stack must
                    // last until the switch.
                    release(threads[1]);
                    switch_to(0);
                },
                nullptr);
            switch_to(1);
        }
        trace = "done";
    });
    EXPECT_EQ(trace, "done");
}

/// The firmware's memory: what it finds there at its start tells whether it slept.
Sleep sleep;
bool sleeps = false;

void sleeping_firmware(std::uint64_t) {
    // After a sleep this doesn't come back: execution goes on inside keep() in the loop below, so
    // thread 1 isn't prepared afresh.
    if (sleeps) sleep.wake();
    install({.service = switch_to_next});
    set_current(&threads[0]);
    prepare(
        threads[1],
        [](void*) {
            for (int round = 0;; ++round) {
                trace += std::to_string(round);
                switch_to(0);
            }
        },
        nullptr);
    arch::irq_enable();
    for (const std::string name : {"a", "b", "c"}) {
        switch_to(1);
        arch::irq_disable();
        // Comes back twice, like setjmp: true once the state is kept, false when the next start
        // has woken it. So each name is added on both sides of the stop.
        sleeps = sleep.keep();
        trace += name;
        if (sleeps) arch::stop();
        arch::irq_enable();
    }
}

// The four starts add 0a, a1b, b2c and c. The numbers go on rising because thread 1's round
// survives as well.
TEST_F(Threads, SurviveTheLossOfPower) {
    Machine machine(sleeping_firmware, Starts::again);
    for (int start = 0; start < 4; ++start)
        machine.run();
    EXPECT_EQ(trace, "0aa1bb2cc");
}

/// Interrupts that count themselves. The line stays up until the handler lowers it.
struct Interrupts : testing::Test {
    static inline int taken = 0;
    // Must lower the line, or the interrupt would be taken again once the handler returns.
    static void take() {
        EXPECT_FALSE(arch::irq_enabled());
        EXPECT_FALSE(arch::in_thread_context());
        set_irq(false);
        ++taken;
    }
    // Raises the line first, so an action gives 1 only if it lets a waiting interrupt in.
    static int taken_by(void (*action)()) {
        const int before = taken;
        set_irq(true);
        if (taken != before) return -1; // a level alone interrupts nobody
        action();
        return taken - before;
    }
    void SetUp() override { taken = 0; }
};

TEST_F(Interrupts, ArriveWhereTheFirmwareMeetsTheOutside) {
    run([] {
        install({.irq = take});
        arch::irq_enable();
        static std::uint32_t image_of_a_register = 0;
        const auto place = reinterpret_cast<std::uintptr_t>(&image_of_a_register);
        static std::uintptr_t address;
        address = place;
        EXPECT_EQ(taken_by([] { (void)arch::read32(address); }), 1);
        EXPECT_EQ(taken_by([] { arch::write32(address, 5); }), 1);
        EXPECT_EQ(taken_by([] { (void)arch::counter(); }), 1);
        EXPECT_EQ(taken_by(arch::relax), 1);
        EXPECT_EQ(taken_by(arch::wait_for_interrupt), 1);
        EXPECT_EQ(taken_by([] { arch::irq_restore(arch::irq_disable()); }), 1);
        EXPECT_EQ(image_of_a_register, 5u);

        const arch::IrqMask mask;
        EXPECT_EQ(taken_by([] {
                      arch::relax();
                      arch::wait_for_interrupt(); // a masked interrupt ends the sleep all the same
                  }),
                  0);
    });
}

// The first counter read takes only the fast interrupt, as the other is still masked: fast is 1.
// irq_enable then lets the irq handler in, which raises the fast line again. Its own counter read
// leaves fast at 1; the fast handler follows after it and makes 2.
TEST_F(Interrupts, FastOnesReachCodeThatMasksTheOthersButNoHandler) {
    static int fast;
    run([] {
        fast = 0;
        install({.irq =
                     [] {
                         set_irq(false);
                         set_fiq(true);
                         (void)arch::counter();
                         EXPECT_EQ(fast, 1);
                     },
                 .fiq =
                     [] {
                         set_fiq(false);
                         ++fast;
                     }});
        arch::fiq_enable();
        set_fiq(true);
        set_irq(true);
        (void)arch::counter();
        EXPECT_EQ(fast, 1);
        arch::irq_enable();
        EXPECT_EQ(fast, 2);
    });
}

TEST_F(Interrupts, AWaitThatBusilyReadsTheCounterEnds) {
    run([] {
        install({.irq = take});
        const std::uint64_t start = arch::counter();
        while (arch::counter() - start < arch::counter_frequency())
            ;
    });
}

// Gives the counter at the timer's interrupts relative to the first, so runs compare whatever
// their start. The statics serve the handler, which captures nothing.
std::vector<std::uint64_t> ticks_of_a_second(arch::Timer timer) {
    static std::vector<std::uint64_t> times;
    static arch::Timer used;
    times.clear();
    used = timer;
    Machine machine(
        [](std::uint64_t) {
            install({.irq = [] {
                times.push_back(arch::counter());
                // Moves the deadline ahead, which lowers the timer's line. It counts from now, so
                // lateness adds up from one interrupt to the next.
                arch::timer_set_ticks(used, arch::counter_frequency() / 4);
            }});
            arch::timer_set_ticks(used, 1000);
            arch::timer_set_control(used, 1);
            arch::irq_enable();
            while (times.size() < 4)
                arch::wait_for_interrupt();
            // Bit 1 masks the interrupt while the timer runs on. With 0 ticks the deadline is
            // reached at once, which bit 2 reports: 3 reads back as 7.
            arch::timer_set_control(used, 3);
            arch::timer_set_ticks(used, 0);
            EXPECT_EQ(arch::timer_control(used), 7u);
        },
        Starts::again);
    machine.connect_timer(static_cast<unsigned>(timer), machine.irq());
    machine.run();
    const std::uint64_t first = times.front();
    for (std::uint64_t& time : times)
        time -= first;
    return times;
}

TEST(GenericTimers, WakeTheSleeperInTimeAndTheSameWayEveryTime) {
    const auto times = ticks_of_a_second(arch::Timer::virtual_);
    ASSERT_EQ(times.size(), 4u);
    for (std::size_t i = 0; i < times.size(); ++i) {
        // A second has 24,000,000 ticks, a quarter 6,000,000: the last time must lie from
        // 18,000,000 to below 18,000,100.
        EXPECT_GE(times[i], i * 6'000'000);
        EXPECT_LT(times[i], i * 6'000'000 + 100);
    }
    EXPECT_EQ(ticks_of_a_second(arch::Timer::virtual_), times);
    EXPECT_EQ(ticks_of_a_second(arch::Timer::physical), times);
}

struct Faults : testing::Test {
    static inline Fault seen;
    // The last words become the machine's stop text, and stopping here means that the faulting
    // access is never resumed.
    static void report(const Fault& fault) {
        seen = fault;
        last_words("fault");
        arch::stop();
    }
    static std::string stop_text_of(void (*firmware)()) {
        Machine machine(
            [&](std::uint64_t) {
                install({.fault = report});
                firmware();
            },
            Starts::again);
        machine.run();
        return machine.stop_text();
    }
};

TEST_F(Faults, ReachTheKernelWithTheirAddress) {
    EXPECT_EQ(stop_text_of([] {
                  volatile std::uintptr_t null = 8;
                  *reinterpret_cast<volatile int*>(null) = 1;
              }),
              "fault");
    EXPECT_EQ(seen.address, 8u);
    EXPECT_TRUE(seen.write);

    // This machine has no device attached, so the read finds nothing at that address.
    EXPECT_EQ(stop_text_of([] { (void)arch::read32(0x236400010); }), "fault");
    EXPECT_EQ(seen.address, 0x236400010u);
    EXPECT_FALSE(seen.write);
}

} // namespace
