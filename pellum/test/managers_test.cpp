/*
 * Drives the interrupt and timer managers without hardware: the tests call HandleSource() where a
 * real interrupt would arrive, and the derived classes record what the managers ask of the
 * hardware. A timer is reached through the interrupt manager, by source 37, so an Interrupts
 * object has to exist before a timer is started. Misuse that stops the firmware is checked by the
 * text of the failed condition.
 */
#include "pellum/hardware/CISRManager.h"
#include "pellum/hardware/CTimerManager.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/test/firmware.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <vector>

using pellum::test::run;
using pellum::test::stop_of;
using testing::ElementsAre;

namespace {

struct Interrupts : CISRManager {
    Interrupts() : CISRManager("INTERRUPTS", nullptr, 2) {}
    void Mask(unsigned source) override { masked = source; }
    void Unmask(unsigned source) override { unmasked = source; }
    void ServiceRoutine() override {}
    using CISRManager::HandleSource;
    unsigned masked = 0, unmasked = 0;
};

// The counts stay at 0, so no test depends on real time. HWStart() and HWStop() just leave their
// mark in runs.
struct Timer : CTimerManager {
    explicit Timer(bool rtos = false)
        : CTimerManager("TIMER", nullptr, 100, 1'000'000'000, 37, rtos) {}
    std::uint64_t CountInISRGet() const override { return 0; }
    std::uint64_t CountGet() const override { return 0; }
    std::uint64_t CountsToMs(std::uint64_t) const override { return 0; }
    void HWReset() override {}
    void HWStart() override { runs = true; }
    void HWStop() override { runs = false; }
    void HWClearIRQ() override {}
    bool runs = false;
};

using Calls = std::vector<unsigned long>;
void note(void* calls, unsigned long what) { static_cast<Calls*>(calls)->push_back(what); }
void hear(unsigned long iteration, void* calls) { note(calls, iteration); }

} // namespace

TEST(Interrupts, CallWhoeverRegisteredNewestFirst) {
    run([] {
        Calls calls;
        Interrupts it;
        // The comma calls note() first and then returns the number after it. Callbacks come in two
        // shapes, with and without the source, and the later one's 0 doesn't keep the earlier one
        // from being called.
        const auto one = it.Register(
            37, [](void* to) { return note(to, 1), 1; }, &calls);
        const auto two = it.Register(
            37, [](void* to, unsigned source) { return note(to, source), 0; }, &calls);
        EXPECT_EQ(one, 65536u + 5 * 256 + 5);
        it.HandleSource(37);
        EXPECT_THAT(calls, ElementsAre(37u, 1u));
        it.Unregister(two);
        it.HandleSource(37);
        EXPECT_THAT(calls, ElementsAre(37u, 1u, 1u));
    });
}

TEST(Interrupts, TakeFiveCallbacksForASource) {
    run([] {
        Interrupts it;
        const auto callback = [](void*) { return 1; };
        std::uint32_t last = 0;
        for (int i = 0; i < 5; ++i)
            EXPECT_NE(last = it.Register(3, callback, nullptr), 0u);
        // A sixth callback gets the handle 0, which means refused. Once a place is free, the next
        // registration gets that place's handle again.
        EXPECT_EQ(it.Register(3, callback, nullptr), 0u);
        it.Unregister(last);
        EXPECT_EQ(it.Register(3, callback, nullptr), last);
    });
    EXPECT_EQ(stop_of([] { Interrupts().HandleSource(4); }), "entry != 0");
}

TEST(Timers, CallAsOftenAsTheyWereTold) {
    run([] {
        Calls heard;
        Interrupts interrupts;
        Timer timer;
        EXPECT_EQ(timer.Start(), -1);
        // Zero iterations are refused, and so is a start without any settings before it.
        EXPECT_EQ(timer.Start(1000, 0, hear, nullptr), -1);
        EXPECT_EQ(timer.Start(1000, 3, hear, &heard), 0);
        // While the timer runs, neither a second start nor a new period is taken, so the first
        // callback and its &heard stay in force.
        EXPECT_EQ(timer.Start(1000, 3, hear, nullptr), -1);
        EXPECT_EQ(timer.PeriodSet(2000), -1);
        interrupts.HandleSource(37);
        EXPECT_TRUE(timer.Pause()); // sleep keeps what is left
        EXPECT_FALSE(timer.runs);
        timer.Resume();
        interrupts.HandleSource(37);
        EXPECT_TRUE(timer.runs);
        interrupts.HandleSource(37);
        EXPECT_THAT(heard, ElementsAre(1u, 2u, 3u));
        // The third of three iterations stops the hardware and masks the source without a call
        // from outside. The pause in between cost no iteration.
        EXPECT_FALSE(timer.runs);
        EXPECT_EQ(interrupts.masked, 37u);
    });
}

TEST(Timers, OneIsTheKernels) {
    EXPECT_EQ(stop_of([] {
                  Interrupts interrupts;
                  Timer(true).Start(1000, 1, hear, nullptr);
              }),
              "this != rtosInstance");
    EXPECT_EQ(stop_of([] {
                  // In nanoseconds, 999'000 would make 1001 ticks a second, just over the limit in
                  // the message.
                  Interrupts interrupts;
                  Timer(true).PeriodSet(999'000);
              }),
              "clkrate <= 1000");
}
