/*
 * Tests the clock conversions, the order of timers, waits with a time limit and the time across a
 * sleep of the core. In the timer tests the body becomes a thread, arms alarms that note their
 * ids, and sleeps to a chosen moment on a semaphore that nobody signals. The list then shows which
 * alarms fired and in what order. Times are in microseconds, but a timer's deadline is in ticks,
 * 24 to the microsecond.
 */
#include "kernel/time/timer.h"

#include "arch/processor.h"
#include "kernel/devices/decrementer.h"
#include "kernel/devices/timebase.h"
#include "kernel/devices/timesync.h"
#include "kernel/sync/semaphore.h"
#include "kernel/test/firmware.h"

#include <gmock/gmock.h>

namespace {

using kernel_test::become_thread;
using kernel_test::run;
using testing::ElementsAre;

std::vector<int> order;

std::uint64_t now() { return KOR_timebase_get_time(KOR_DEV_TIMEBASE); }
void sleep_until(std::uint64_t time) {
    static _kor_semaphore never;
    // A time already past makes the difference negative, which the wait refuses at once, so the
    // sleep just ends.
    KOR_semaphore_wait_timeout(&never, static_cast<std::int64_t>(time - now()));
}

/// Notes its id when it fires.
struct Alarm : kor_timer {
    explicit Alarm(int number) : kor_timer{}, id(number) {
        callback = [](void* self) { order.push_back(static_cast<Alarm*>(self)->id); };
        // The argument points to the alarm itself, so an alarm must stay where it was built; a
        // copy would note the id of the original.
        argument = this;
    }
    int id;
};

TEST(ClockRate, KeepsEveryTickOverYears) {
    constexpr kor_clock_rate mhz24(24'000'000), odd(32'768);
    EXPECT_EQ(mhz24.to_ticks(1), 24u);
    EXPECT_EQ(mhz24.to_us(25), 1u);
    // 25 / 24 is 1.04 microseconds: rounded down above, up here.
    EXPECT_EQ(mhz24.to_us_at_least(25), 2u);
    constexpr std::uint64_t ten_years = 10ull * 365 * 86400;
    // Ten years are about 1.03e13 ticks, so a rate rounded to one part in a trillion would be off
    // by ten.
    EXPECT_EQ(odd.to_us(ten_years * 32'768), ten_years * 1'000'000);
    EXPECT_EQ(odd.to_ticks(ten_years * 1'000'000), ten_years * 32'768);
    EXPECT_EQ(odd.to_ticks_at_least(1), 1u);
    EXPECT_EQ(kor_clock_rate().to_us(100), 0u);
}

TEST(Timer, EqualDeadlinesFireInTheOrderOfArming) {
    run([] {
        become_thread(10);
        Alarm early(0), a(1), b(2), c(3), cancelled(4), far(5);
        KOR_timer_call_after(&far, 2'000'000);
        // Arming it again below replaces this deadline, so it fires once, in the place of its
        // second arming.
        KOR_timer_call_after(&a, 5'000);
        for (Alarm* const alarm : {&c, &cancelled, &a, &b}) {
            // The same moment for each.
            KOR_DEV_CALL("test", kor_time::set_ticks, KOR_DEV_TIMEBASE, 24'000'000u);
            KOR_timer_call_after(alarm, 1000);
        }
        EXPECT_EQ(a.deadline, b.deadline);
        KOR_timer_call_after(&early, 500);
        KOR_timer_cancel(&cancelled);
        KOR_timer_cancel(&cancelled);
        sleep_until(1'001'100);
        // The early one is due after 500; the others share 1000 and keep the loop's order c, a, b,
        // which is 3, 1, 2.
        EXPECT_THAT(order, ElementsAre(0, 3, 1, 2));

        std::uint64_t value = 0;
        EXPECT_EQ(_kor_timer_next_deadline(&value), KOR_ST_OK);
        EXPECT_EQ(value, far.deadline / 24);
        const auto remaining = [&] {
            return KOR_DEV_CALL("test", kor_dec::remaining, KOR_DEV_DECREMENTER, &value);
        };
        EXPECT_EQ(remaining(), KOR_ST_OK);
        KOR_timer_cancel(&far); // the last one: the hardware's timer is off
        EXPECT_EQ(remaining(), KOR_ST_NOT_ACTIVE);
        EXPECT_EQ(_kor_timer_next_deadline(&value), KOR_ST_EMPTY);
    });
}

TEST(Timer, CountsLongerThanTheHardwareCan) {
    run([] {
        become_thread(10);
        Alarm alarm(1);
        // 2^32 / 24 is 178,956,970, so the delay is 178,957,970 microseconds or 4,294,991,280
        // ticks. Cut to 32 bits, that would be 23,984 ticks, and the alarm would fire after about
        // a millisecond.
        constexpr std::uint64_t delay = (std::uint64_t{1} << 32) / 24 + 1000;
        const std::uint64_t start = now();
        KOR_timer_call_after(&alarm, delay);
        sleep_until(start + delay - 10);
        EXPECT_THAT(order, ElementsAre());
        sleep_until(start + delay + 10);
        EXPECT_THAT(order, ElementsAre(1));
    });
}

TEST(Timer, PeriodicOnesKeepTheirBeat) {
    run([] {
        become_thread(10);
        Alarm alarm(1);
        const std::uint64_t start = now();
        KOR_timer_call_every(&alarm, 100);
        // It fires at 100, 200 and so on to 1000; the extra half period keeps the count clear of
        // the edge.
        sleep_until(start + 1050);
        // The alarm is a local, so it must be disarmed before the block ends.
        KOR_timer_cancel(&alarm);
        EXPECT_EQ(order.size(), 10u);
    });
}

TEST(Timer, LimitsAWaitForASemaphore) {
    run([] {
        become_thread(10);
        static _kor_semaphore semaphore;
        const auto wait = [](std::int64_t us) {
            return KOR_semaphore_wait_timeout(&semaphore, us);
        };
        EXPECT_EQ(wait(-1), 0x80000001u);
        EXPECT_EQ(wait(0), 0x8000000fu);
        const std::uint64_t start = now();
        EXPECT_EQ(wait(500), 0x8000000fu);
        EXPECT_GE(now(), start + 500);
        EXPECT_LT(now(), start + 520);

        KOR_semaphore_signal(&semaphore);
        EXPECT_EQ(wait(0), KOR_ST_OK);
        kor_timer timer{};
        timer.callback = [](void*) { KOR_semaphore_signal(&semaphore); };
        KOR_timer_call_after(&timer, 100);
        // The limit must not overflow to a deadline in the past: the timer's signal ends this wait
        // after 100.
        EXPECT_EQ(wait(INT64_MAX), KOR_ST_OK);
        std::uint64_t deadline;
        // No limit of the ended wait is left armed.
        EXPECT_EQ(_kor_timer_next_deadline(&deadline), KOR_ST_EMPTY);
    });
}

TEST(Timebase, ContinuesWhereItWentDown) {
    run([] {
        const auto operate = [](std::uint32_t operation) {
            KOR_DEV_CALL("test", kor_dispatch, KOR_DEV_TIMEBASE, operation, 0, nullptr);
        };
        const std::uint64_t down = now();
        operate(KOR_DEV_HIBERNATE);
        _kor_timebase_set_time(KOR_DEV_TIMEBASE, 5'000'000);
        EXPECT_NEAR(static_cast<double>(now()), 5e6, 3);
        operate(KOR_DEV_RESUME);
        EXPECT_NEAR(static_cast<double>(now()), static_cast<double>(down), 3);
    });
}

/// A timebase in microseconds that runs on while the core sleeps.
std::uint64_t outside_time;
// Methods go by their place, so the unused slots need fillers. Ticks come back unchanged as
// microseconds.
const kor_method outside_methods[] = {
    KOR_METHOD(*+[](kor_device*, std::uint32_t, std::uint64_t, void*) { return KOR_ST_OK; }),
    _kor_dev_bad_method,
    _kor_dev_bad_method,
    KOR_METHOD(*+[](kor_device*) { return outside_time; }),
    _kor_dev_bad_method,
    KOR_METHOD(*+[](kor_device*, std::uint64_t ticks) { return ticks; }),
};

TEST(TimeSync, TimeGoesOnWhileTheCoreSleeps) {
    run([] {
        become_thread(10);
        kor_device outside(outside_methods);
        kor_timesync& sync = KOR_dev_timesync_0;
        const auto operate = [&](std::uint32_t operation, std::uint64_t state = 0) {
            EXPECT_EQ(KOR_DEV_CALL("test", kor_dispatch, &sync, operation, state, nullptr),
                      KOR_ST_OK);
        };
        const auto expect_time = [](std::uint64_t time) {
            EXPECT_NEAR(static_cast<double>(now()), static_cast<double>(time), 5);
        };
        sync.source = &outside;
        outside_time = 7'000'000;
        operate(KOR_DEV_START);
        expect_time(7'000'000);

        // The timer that was armed before fires when its time has come.
        Alarm alarm(1);
        KOR_timer_call_after(&alarm, 3'000'000);
        operate(KOR_DEV_HIBERNATE, 8);
        // Turns the hardware's timer off, so resuming has to arm it again for the alarm.
        arch::timer_set_control(arch::Timer::virtual_, 0);
        outside_time += 2'999'000;
        operate(KOR_DEV_RESUME, 8);
        // 7,000,000 + 2,999,000, which leaves another 1000 until the alarm is due at 10,000,000.
        expect_time(9'999'000);
        EXPECT_THAT(order, ElementsAre());
        sleep_until(10'000'100);
        EXPECT_THAT(order, ElementsAre(1));

        // A source that is late doesn't turn the time back.
        operate(KOR_DEV_HIBERNATE, 8);
        outside_time = 5;
        operate(KOR_DEV_RESUME, 8);
        expect_time(10'000'100);

        // Beside a source that began at another time, the difference stays.
        sync.mode = kor_timesync::Mode::keep_difference;
        operate(KOR_DEV_START);
        operate(KOR_DEV_HIBERNATE, 9);
        outside_time += 1'000'000;
        operate(KOR_DEV_RESUME, 9);
        // The source went from 5 to 1,000,005; the clock adds that step to its own 10,000,100 and
        // doesn't take over the value.
        expect_time(11'000'100);
    });
}

} // namespace
