/*
 * Plays both sides of the interrupt controller: the tests raise input lines as devices would, and
 * read the event register and write masks as firmware would. The processor's line shows whether
 * anything is ready. Most cases turn on the rule that taking an interrupt masks its line.
 */
#include "chip/devices/core/interrupt_controller.h"

#include "chip/devices/core/test/line.h"

#include <gtest/gtest.h>
#include <vector>

namespace {

constexpr std::uint64_t event = 0x81c, mask_set = 0xa00, mask_clear = 0xa80;
constexpr std::uint64_t local_mask_set = 0xc10, local_mask_clear = 0xc18;

struct InterruptController : testing::Test {
    std::uint32_t read(std::uint64_t offset) {
        return static_cast<std::uint32_t>(controller.read(offset, 4));
    }
    void write(std::uint64_t offset, std::uint32_t value) { controller.write(offset, 4, value); }

    // Declared before the controller, which is built with a reference to it.
    Level processor;
    chip::InterruptController controller{processor};
};

TEST_F(InterruptController, ALineIsReportedOnceUntilItsMaskIsCleared) {
    controller.line(0x10065).set(true);
    EXPECT_FALSE(processor.raised) << "masked from the start";

    const std::uint32_t bit = 1u << (0x65 % 32);
    write(mask_clear + 12, bit);
    EXPECT_TRUE(processor.raised);
    EXPECT_EQ(read(event), 0x10065u);
    EXPECT_FALSE(processor.raised);
    EXPECT_EQ(read(event), 0u);
    // Taking the interrupt has set the mask bit again, so the whole bank reads as masked.
    EXPECT_EQ(read(mask_set + 12), ~0u);

    write(mask_clear + 12, bit);
    EXPECT_EQ(read(event), 0x10065u) << "the level hasn't changed";
    controller.line(0x10065).set(false);
    write(mask_clear + 12, bit);
    EXPECT_FALSE(processor.raised);
}

TEST_F(InterruptController, LocalSourcesAreMaskedByEights) {
    controller.line(0x70000).set(true);
    controller.line(0x70008).set(true);
    // Bit 0 isn't the one for source 0x70000; bit 1 is. The second eight, from 0x70008, have their
    // own word 4 bytes further on.
    write(local_mask_clear, 1);
    EXPECT_FALSE(processor.raised) << "another bit";
    write(local_mask_clear, 2);
    EXPECT_EQ(read(event), 0x70000u);
    EXPECT_EQ(read(local_mask_set), 2u);
    write(local_mask_clear + 4, 2);
    EXPECT_EQ(read(event), 0x70008u);
    EXPECT_EQ(read(event), 0u);
}

TEST_F(InterruptController, FirmwareTriggersAndClearsALineItself) {
    write(mask_clear, 1 << 7);
    write(0x900, 1 << 7);
    EXPECT_EQ(read(event), 0x10007u);
    // Takes the trigger back. Without this, clearing the mask below would raise the processor's
    // line again, as the trigger outlasts the read.
    write(0x980, 1 << 7);
    write(mask_clear, 1 << 7);
    EXPECT_FALSE(processor.raised);
}

TEST_F(InterruptController, NoLineStarvesAnother) {
    const std::vector<std::uint32_t> all = {0x10003, 0x10060, 0x40000, 0x40003, 0x70000};
    for (const auto identifier : all)
        controller.line(identifier).set(true);
    std::vector<std::uint32_t> taken;
    for (std::size_t i = 0; i < 2 * all.size(); ++i) {
        // Lifts the masks anew in each round, so all five inputs compete for each read. A fixed
        // priority would return 0x10003 every time; the expected result is two full turns in
        // order. The internal events need no unmasking here.
        write(mask_clear, 1 << 3);
        write(mask_clear + 12, 1);
        write(local_mask_clear, 2);
        taken.push_back(read(event));
    }
    std::vector<std::uint32_t> twice = all;
    twice.insert(twice.end(), all.begin(), all.end());
    EXPECT_EQ(taken, twice);
}

TEST_F(InterruptController, RefusesWhatTheHardwareLacks) {
    // The text must appear in what the dying process prints to stderr.
    EXPECT_DEATH(read(0x820), "no such register");
    EXPECT_DEATH(controller.read(event, 8), "32 bits");
}

} // namespace
