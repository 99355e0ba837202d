#include "platform/lindu/pmu.h"

#include "arch/mmio.h"
#include "chip/devices/core/register_memory.h"
#include "chip/native/machine.h"

#include <gtest/gtest.h>

namespace {

constexpr std::uintptr_t base = 0x210030000;

void with_plain_registers(void (*body)()) {
    chip::Machine machine([body](std::uint64_t) { body(); }, chip::Starts::again);
    chip::RegisterMemory registers("performance monitor", 0x150);
    machine.attach(base, 0x150, registers);
    machine.run();
}

} // namespace

TEST(Counters, HaveTwoBitsEach) {
    with_plain_registers([] {
        const std::pair<unsigned, std::uint64_t> cases[] = {
            {0, 0x10100}, {7, 0x808000}, {8, 0x1010000000000}, {9, 0x2020000000000}, {10, 0}};
        for (const auto& [counter, bits] : cases) {
            arch::write64(base + 0x18, 1);
            pmuCounterProgrammableStart(counter);
            EXPECT_EQ(arch::read64(base + 0x18), bits | 1) << counter;
            pmuCounterProgrammableStop(counter);
            EXPECT_EQ(arch::read64(base + 0x18), 1u) << counter;
        }
    });
}

TEST(Counters, CountTheEventThatTheyWereToldLast) {
    with_plain_registers([] {
        for (unsigned counter = 0; counter <= 10; ++counter)
            pmuCounterProgrammableConfig(counter, 0x28 + counter);
        pmuCounterProgrammableConfig(3, 0xff11); // no more than a byte of it
        EXPECT_EQ(arch::read32(base + 0x50), 0x2d2c112au);
        EXPECT_EQ(arch::read32(base + 0x60), 0x31302f2eu);
        EXPECT_STREQ(pmuCounterProgrammableString(0), "SW Increment");
        EXPECT_STREQ(pmuCounterProgrammableString(3), "Cycle");
        EXPECT_STREQ(pmuCounterProgrammableString(8),
                     "Attributable Level 2 instruction TLB access");
        EXPECT_STREQ(pmuCounterProgrammableString(9), "NOT AVAILABLE");
    });
}
