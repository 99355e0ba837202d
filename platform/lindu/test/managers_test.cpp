#include "arch/processor.h"
#include "chip/native/machine.h"
#include "platform/lindu/CPlatformISRManager.h"
#include "platform/lindu/CPlatformTimerManager.h"
#include "platform/lindu/registers.h"

#include <functional>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <map>

using testing::ElementsAre;

namespace {

/// Remembers what was written last, and answers reads from a script.
struct Block : chip::Device {
    std::uint64_t read(std::uint64_t offset, unsigned) override {
        if (offset == 0x81c && !events.empty()) {
            const std::uint32_t event = events.front();
            events.erase(events.begin());
            return event;
        }
        return registers[offset];
    }
    void write(std::uint64_t offset, unsigned, std::uint64_t value) override {
        registers[offset] = value;
    }
    std::map<std::uint64_t, std::uint64_t> registers;
    std::vector<std::uint32_t> events;
};

struct Platform : testing::Test {
    Platform() {
        machine.attach(lindu::interrupt_controller, 0x5000, controller);
        machine.attach(lindu::doorbells, 0x1000, wrapper);
    }
    void run(std::function<void()> body) {
        firmware = std::move(body);
        machine.run();
        EXPECT_EQ(machine.stop_text(), "");
    }

    std::function<void()> firmware;
    chip::Machine machine{[this](std::uint64_t) { firmware(); }, chip::Starts::again};
    Block controller, wrapper;
};

} // namespace

TEST_F(Platform, ServesEverythingThatStandsBehindAnEvent) {
    std::vector<unsigned> served;
    const auto serve = [](void* to, unsigned source) {
        static_cast<std::vector<unsigned>*>(to)->push_back(source);
        return 1;
    };
    controller.events = {1 << 16 | 6, 4 << 16 | 2, 7 << 16 | 9, 1 << 16 | 9, 1 << 16 | 70, 0};
    wrapper.registers[0xa04] = 0b0101; // two doorbells
    wrapper.registers[0x14] = 2;       // and the first timer
    run([&] {
        CPlatformISRManager manager("ISR", nullptr);
        for (const unsigned source : {4, 6, 8, 70, 106, 109})
            manager.Register(source, +serve, &served);
        manager.ServiceRoutine();
        EXPECT_EQ(manager.timercounts[0], 1u);
    });
    EXPECT_THAT(served, ElementsAre(4, 6, 109, 106, 8, 70));
}

TEST_F(Platform, InterruptMasksSurviveTheLossOfPower) {
    run([&] {
        CPlatformISRManager manager("ISR", nullptr);
        manager.Unmask(108);
        manager.Unmask(110);
        manager.Mask(110);
        controller.registers[0xa04] = 0xfffffff0; // four sources of the second bank are on
        manager.SaveIntMask();
        controller.registers.clear();
        manager.Init(true);
    });
    EXPECT_EQ(controller.registers[0x4100], 0x55551111u);
    EXPECT_EQ(controller.registers[0x4104], 0x1u);
    EXPECT_EQ(controller.registers[0xa84], 0xfu);
}

TEST_F(Platform, TimersTakeThePeriodThatTheyAreGiven) {
    run([] {
        const CPlatformISRManager interrupts("ISR", nullptr);
        CPlatformTimerManager timer("TIMER", nullptr, 1, 1'000'000'000, 106, false);
        const struct {
            std::uint32_t period;
            int ticks;
        } cases[] = {{300'000'000, 7'200'000}, {1'000'000'000, 24'000'000}, {1, 1}};
        for (const auto& it : cases) {
            timer.Start(
                it.period, 1, [](unsigned long, void*) {}, nullptr);
            EXPECT_NEAR(arch::timer_ticks(arch::Timer::virtual_), it.ticks, 50);
            timer.Stop();
        }
        EXPECT_EQ(timer.CountsToMs(94), 1u);
    });
}
