// What keeps a light within its limits.

#include "camera/devices/test/devices.h"
#include "camera/test/rig.h"

namespace {

using namespace camera::test;

namespace port = pellum::port;

struct Strobes : PoweredBoard {
    void with_strobe(const std::function<void(Strobe&)>& body) {
        powered([&](Configurator&) {
            NoBus bus;
            Strobe strobe(&bus);
            body(strobe);
        });
    }
};

TEST_F(Strobes, NothingEndsALockDown) {
    with_strobe([](Strobe& strobe) {
        // A new strobe may not shine until it is allowed to.
        EXPECT_FALSE(strobe.may_shine());
        strobe.AllowOn();
        EXPECT_TRUE(strobe.may_shine());
        strobe.DenyOn();
        EXPECT_FALSE(strobe.may_shine());
        strobe.AllowOn();
        strobe.LockDown();
        strobe.AllowOn();
        EXPECT_FALSE(strobe.may_shine());
        // A denial must not replace the lock by the ordinary denied state, or the next AllowOn
        // would lift it.
        strobe.DenyOn();
        strobe.AllowOn();
        EXPECT_FALSE(strobe.may_shine());
    });
}

TEST_F(Strobes, TheWatchdogExpiresUnlessItIsReset) {
    with_strobe([this](Strobe& strobe) {
        const auto expired_after = [&](int milliseconds) {
            port::sleep(milliseconds);
            return strobe.WDTExpired();
        };
        EXPECT_FALSE(expired_after(30)) << "there is none yet";
        strobe.SetWDTInterval(20);
        EXPECT_FALSE(expired_after(18));
        strobe.ResetWDTimer();
        // 36 ms have passed since the interval was set but 18 since the reset, and the reset is
        // what counts. Four more make 22, beyond the 20.
        EXPECT_FALSE(expired_after(18));
        EXPECT_TRUE(expired_after(4));
        strobe.ResetWDTimer();
        // The clock now stands before the timer's start. That must neither count as a huge elapsed
        // time nor stop the watchdog for good: after 18 + 22 ms it has expired.
        wrapper.isp_config().set_time_code(0); // as a sleep does
        EXPECT_FALSE(expired_after(18));
        EXPECT_TRUE(expired_after(22));
        // An interval of 0 switches the watchdog off.
        strobe.SetWDTInterval(0);
        EXPECT_FALSE(expired_after(30));
    });
}

TEST_F(Strobes, AnIntervalBeyond32BitsIsTheLongestAndNotNone) {
    with_strobe([](Strobe& strobe) {
        // At 6 MHz: the last that fits, the next, and one whose product wraps to 0.
        for (const auto& [milliseconds, ticks] :
             {std::pair(715'827u, 4'294'962'000u), {715'828, UINT32_MAX}, {1 << 28, UINT32_MAX}}) {
            // 715'827 ms are 4'294'962'000 ticks; 6000 more exceed 32 bits. 2^28 * 6000 is 375 *
            // 2^32, whose low 32 bits are 0, and 0 would mean no watchdog at all.
            strobe.SetWDTInterval(milliseconds);
            EXPECT_EQ(strobe.wdtInterval_, ticks);
        }
    });
}

TEST_F(Strobes, TheMainFlashTakesALimitOrAScale) {
    with_strobe([](Strobe& strobe) {
        // With select 1 the value is a scale in 1/256, kept with 16 fractional bits: 17 becomes
        // 0x1100 and 0x180 becomes 0x18000, while 16 is too small and leaves 0x10000. A load of
        // 0x10000 brings the scale back to that too. With select 0 the value is a limit, 3 << 8 =
        // 0x300.
        const struct {
            unsigned short select, value;
            unsigned load, limit, scale;
        } steps[] = {{1, 16, 0, 0x10000, 0x10000},
                     {1, 17, 0, 0x10000, 0x1100},
                     {1, 0x180, 0, 0x10000, 0x18000},
                     {1, 0x180, 0x10000, 0x10000, 0x10000},
                     {0, 3, 0, 0x300, 0x10000}};
        for (const auto& [select, value, load, limit, scale] : steps) {
            // The answer is the low byte alone, 0x80 for 0x180.
            EXPECT_EQ(strobe.LEDMainFlashCurrentLimitSet(select, value), value & 0xFF);
            strobe.MainFlashLoadSet(load);
            EXPECT_EQ(strobe.mainFlashCurrentLimit_, limit);
            EXPECT_EQ(strobe.LEDMainFlashLimitScaleGet(), scale);
        }
    });
}

TEST_F(Strobes, AnOverrideOfTheMainFlashHidesTheCurrents) {
    with_strobe([](Strobe& strobe) {
        const auto currents = [&](unsigned preFlash, unsigned mainFlash) {
            // Sets both overrides at once, so the 0 in the second call below also lifts the main
            // flash override of the first.
            strobe.LEDTotalStrobeOverrideSet(preFlash, mainFlash);
            unsigned short first, second;
            strobe.StrobeCurrentGet(&first, &second);
            return std::pair<int, int>(first, second);
        };
        strobe.StrobeCurrentSet(80, 40);
        EXPECT_EQ(currents(0, 0x00010002), std::pair(23, 11));
        EXPECT_EQ(currents(0x00010002, 0), std::pair(80, 40));
    });
}

TEST_F(Strobes, StartTheSameInAnyMemory) {
    struct Inspected : Strobe {
        using Strobe::Strobe;
        // Tells whether the constructor has set these members itself, as one it forgot would still
        // hold the fill pattern.
        bool is_blank() const {
            return !ledEnable_ && (strobeOverrideA_ | strobeOverrideB_ | strobeOverrideC_) == 0 &&
                   (wdtStart_ | wdtInterval_ | auxHandle_) == 0 &&
                   std::ranges::count(powerRailMap_.gpio, sPowerRailInfo::absent) == 10;
        }
    };
    run([] {
        NoBus bus;
        alignas(Inspected) unsigned char memory[sizeof(Inspected)];
        // No byte is zero, so a forgotten member shows, and a bool read from it is simply true.
        std::ranges::fill(memory, 0x01);
        auto* const strobe = new (memory) Inspected(&bus);
        EXPECT_TRUE(strobe->is_blank());
        EXPECT_FALSE(strobe->WDTExpired());
        // Placement new leaves the destruction to the caller, and it has to happen while the bus
        // and the memory still exist.
        std::destroy_at(strobe);
    });
}

} // namespace
