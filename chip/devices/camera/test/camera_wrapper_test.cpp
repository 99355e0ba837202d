// The camera's registers at the addresses where its firmware finds them.

#include "chip/devices/camera/camera_wrapper.h"

#include "arch/processor.h"
#include "chip/native/machine.h"

#include <gtest/gtest.h>
#include <optional>

namespace {

using arch::read32;
using arch::write32;

constexpr std::uintptr_t scratch = 0x22baa4100, doorbells = 0x22baa4000;
constexpr std::uintptr_t controller = 0x22b400000, event = controller + 0x81c;
constexpr std::uintptr_t mask_set = controller + 0xa00, mask_clear = controller + 0xa80;
// An event has its kind from bit 16 up and its number below: source | 6 is interrupt 6.
constexpr std::uint32_t source = 1 << 16, timer = 7 << 16;

// The wrapper is optional because it can be built only once run() has a machine to attach it to.
// That happens before the machine runs, so the firmware finds the registers in place.
struct CameraWrapper : testing::Test {
    /// Runs a firmware that needs no host.
    void run(chip::Machine::Firmware firmware) {
        chip::Machine machine(std::move(firmware));
        wrapper.emplace(machine);
        machine.run();
    }
    std::optional<chip::CameraWrapper> wrapper;
};

TEST_F(CameraWrapper, DoorbellsOfTheHostAreSourcesFourToSeven) {
    run([this](std::uint64_t) {
        // Interrupt 5 stays masked, so bell 1 shows in the doorbell register but not as an event.
        write32(mask_clear, 1 << 4 | 1 << 6);
        for (const unsigned bell : {0, 1, 2})
            wrapper->doorbells().ring(bell);
        EXPECT_EQ(read32(doorbells + 0xa04), 7u);
        // Reading the event masks the interrupt it returns. That is why the second read gives 6
        // and the third nothing, although no bell has been cleared yet.
        EXPECT_EQ(read32(event), source | 4u);
        EXPECT_EQ(read32(event), source | 6u);
        EXPECT_EQ(read32(event), 0u) << "the other is masked";

        // Bells 0 and 1 are cleared and bell 2 isn't, so with all three unmasked only interrupt 6
        // comes back.
        write32(doorbells + 0xa04, 1 << 0 | 1 << 1);
        write32(mask_clear, 1 << 4 | 1 << 5 | 1 << 6);
        EXPECT_EQ(read32(event), source | 6u) << "not answered yet";
        write32(doorbells + 0xa04, 1 << 2);
        write32(mask_clear, 1 << 6);
        EXPECT_EQ(read32(event), 0u);
    });
}

TEST_F(CameraWrapper, DoorbellsOfTheFirmwareReachTheHostOnce) {
    run([this](std::uint64_t) {
        write32(doorbells + 0xa08, 1 << 1);
        write32(doorbells + 0xa08, 1 << 3);
        // The two writes add up, 1 << 1 | 1 << 3 = 0xa, and taking them empties the word.
        EXPECT_EQ(wrapper->doorbells().take(), 0xau);
        EXPECT_EQ(wrapper->doorbells().take(), 0u);
        // The firmware's own rings must not show among those that the host has sent it.
        EXPECT_EQ(read32(doorbells + 0xa04), 0u);
    });
}

TEST_F(CameraWrapper, GenericTimersAreEventsWhileTheirConditionHolds) {
    run([](std::uint64_t) {
        const struct {
            arch::Timer timer;
            std::uint32_t identifier;
            std::uintptr_t clear_mask;
        } timers[] = {{arch::Timer::physical, timer | 1, controller + 0xc18},
                      {arch::Timer::virtual_, timer | 9, controller + 0xc1c}};
        for (const auto& it : timers) {
            write32(it.clear_mask, 2);
            // Far enough ahead that the next read should still find no event.
            arch::timer_set_ticks(it.timer, 1000);
            arch::timer_set_control(it.timer, 1);
            EXPECT_EQ(read32(event), 0u);
            // Control reads 5 once the timer is enabled (1) and its condition is met (4).
            while (arch::timer_control(it.timer) != 5)
                arch::relax();
            EXPECT_EQ(read32(event), it.identifier);
            // Control 2 disables the timer and masks its output, which ends the condition.
            arch::timer_set_control(it.timer, 2);
            // Unmasked again, so that the empty event comes from the timer and not from the
            // controller's mask.
            write32(it.clear_mask, 2);
            EXPECT_EQ(read32(event), 0u);
        }
    });
}

TEST_F(CameraWrapper, ScratchRegistersOutliveTheLossOfPower) {
    run([this](std::uint64_t) {
        write32(scratch + 28, 0x12345678);
        // Opens a whole bank of masks and leaves a bell for the host, so that the checks below can
        // tell that the reset undid both.
        write32(mask_clear + 4, ~0u);
        write32(doorbells + 0xa08, 1);
        wrapper->reset();
        EXPECT_EQ(wrapper->scratch()[28], 0x12345678u);
        EXPECT_EQ(read32(scratch + 28), 0x12345678u);
        EXPECT_EQ(read32(mask_set + 4), ~0u);
        EXPECT_EQ(wrapper->doorbells().take(), 0u);
    });
}

TEST_F(CameraWrapper, HasClockAndPowerRegisters) {
    run([this](std::uint64_t) {
        EXPECT_EQ(read32(0x22b160020), 24u);
        arch::write64(0x22b140008, 1 << 9);
        EXPECT_EQ(arch::read64(0x22b140008), 1u << 9);
        write32(controller + 0x40, 1);
        EXPECT_EQ(read32(controller + 0x48), 0u);
        // The index is the register's byte offset, so this is what the firmware reads at
        // controller + 0x48. Its own write to 0x40 hasn't changed that.
        wrapper->core().configuration()[0x48] = 1;
        EXPECT_EQ(read32(controller + 0x48), 1u);
        EXPECT_EQ(read32(doorbells + 0x74), 0u);
        write32(0x22baa8024, 0x200);
        EXPECT_EQ(read32(0x22baa8024), 0x200u);
    });
}

} // namespace
