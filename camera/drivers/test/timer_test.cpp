/*
 * Checks a periodic timer driver by the number and spacing of its callbacks. Each test runs inside
 * with_timer(), which builds the timer for the body and destroys it afterwards. note() gets the
 * fixture as its context and stores the machine's time, of which 24,000 counts make a millisecond.
 */
#include "arch/mmio.h"
#include "camera/drivers/Timer/CISPTimerFiske.h"
#include "camera/system/test/board.h"

namespace camera::test {
namespace {

struct Timer : PoweredBoard {
    static constexpr std::uintptr_t base = 0x22BAA4040, target = base + 0xC;

    void with_timer(const std::function<void(CISPTimer&)>& body) {
        run([&] {
            CISPTimerFiske timer("Timer", nullptr, reinterpret_cast<void*>(base), 10, 24'000'000);
            body(timer);
        });
    }
    static void note(unsigned long tick, void* context) {
        auto& self = *static_cast<Timer*>(context);
        self.times.push_back(self.machine.now());
        // The time is stored first, so the ticks are expected to count from 1.
        EXPECT_EQ(tick, self.times.size());
    }
    std::vector<std::uint64_t> times;
};

TEST_F(Timer, AThousandPeriodsDontDrift) {
    with_timer([&](CISPTimer& timer) {
        EXPECT_EQ(timer.Start(11'000'000, 1001, note, this), 0);
        EXPECT_EQ(timer.Start(1'000'000, 1, note, this), -1);
        EXPECT_THAT(info_of(timer), HasSubstr("started = YES [1001 to go]"));
        pellum::port::sleep(11'050);
        ASSERT_EQ(times.size(), 1001u);
        // 1001 ticks have 1000 periods of 11 ms between them, and 11 s at 24 MHz are 264,000,000
        // counts.
        EXPECT_NEAR(times.back() - times.front(), 264'000'000, 50) << "an interrupt's latency";
        EXPECT_THAT(info_of(timer), HasSubstr("started = NO"));
    });
}

TEST_F(Timer, AnEndlessOneRunsUntilItIsStopped) {
    with_timer([&](CISPTimer& timer) {
        EXPECT_EQ(timer.Start(1000, 0, note, this), -1);
        EXPECT_EQ(timer.Start(4'000'000, timer.endless, note, this), 0);
        pellum::port::sleep(10);
        timer.Stop();
        pellum::port::sleep(10);
        // At 4 and 8 ms; the one due at 12 must not follow.
        EXPECT_EQ(times.size(), 2u);
    });
}

TEST_F(Timer, APeriodIsClampedAndATriggerHasThisGenerationsFields) {
    with_timer([&](CISPTimer& timer) {
        // 10 ns is less than one count at 24 MHz, 41.7 ns, so the period becomes 42.
        timer.Start(10, 1, note, this, timer.TRIGGER_EXTERNAL, timer.TRIGGER_SOURCE_4,
                    timer.TRIGGER_EDGE_FALLING);
        EXPECT_EQ(arch::read32(base), 1u << 25 | 2 << 20 | 1 << 16 | 1 << 8);
        EXPECT_EQ(arch::read32(target), 1u);
        EXPECT_THAT(info_of(timer), HasSubstr("max period [ns] = 4294967295\n"
                                              "  min period [ns] = 42\n  cur period [ns] = 42"));
    });
}

} // namespace
} // namespace camera::test
