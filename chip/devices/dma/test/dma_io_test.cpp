/*
 * Tests a block through its register offsets, as firmware would use it, while the peripheral's
 * side is driven directly through the channels. Time stands still unless a test advances the
 * manual clock, so it can check the tick before an interrupt and the tick itself. start() sets up
 * a direction and leaves it running and unmasked; most expected values follow from its size and
 * threshold and from the pace.
 */
#include "chip/devices/dma/dma_shim_block.h"

#include "chip/devices/core/test/clock.h"
#include "chip/devices/core/test/line.h"

#include <gmock/gmock.h>

namespace {

using chip::DmaDirection;
using testing::ElementsAre;
using testing::IsEmpty;
namespace reg = dmaio::shim_register;
namespace irq = dmaio::shim_interrupt;

constexpr std::uint32_t pace = 10; // ticks for a byte

std::vector<std::byte> count_up(std::size_t size, unsigned first = 1) {
    std::vector<std::byte> bytes(size);
    for (std::byte& byte : bytes)
        byte = static_cast<std::byte>(first++);
    return bytes;
}

struct DmaShims : testing::Test {
    static constexpr auto& description = dmaio::shim_blocks[1];
    static constexpr std::uint32_t shim = 7; // the third of its block
    // The third shim has place 2, hence this bit in the block's registers.
    static constexpr std::uint32_t bit = 1 << 2;

    struct Side {
        std::uint32_t registers, data, pair;
    };
    // Two windows of 0x4000 bytes lie before the third shim's. The last number is the distance
    // from a pair's first register to the one for this direction.
    static constexpr Side to{2 * 0x4000 + 0x1000, 2 * 0x4000 + 0x2000, 0};
    static constexpr Side from{2 * 0x4000 + 0x1800, 2 * 0x4000 + 0x3000, 4};

    void write(std::uint64_t offset, std::uint32_t value) { block.write(offset, 4, value); }
    std::uint32_t read(std::uint64_t offset) {
        return static_cast<std::uint32_t>(block.read(offset, 4));
    }
    std::uint32_t level(const Side& side) { return read(side.registers + reg::status); }
    void start(const Side& side, std::uint32_t size, std::uint32_t threshold,
               std::uint32_t begin = 0) {
        // The channel must stand still before its FIFO register may be written; the stop also
        // drops old bytes.
        write(side.registers + reg::run, 0);
        // Size and begin are in words of 4 bytes: 64 bytes from 0 give 16 << 16.
        write(side.registers + reg::fifo, size / 4 << 16 | begin / 4);
        write(side.registers + reg::threshold, threshold);
        write(side.registers + reg::run, 1);
        write(side.registers + reg::interrupt_enable, 1);
        write(page + irq::unmask_service + side.pair, bit);
    }
    void send(std::span<const std::byte> bytes) {
        for (const std::byte byte : bytes)
            block.write(to.data, 1, std::to_integer<std::uint64_t>(byte));
    }

    static constexpr std::uint64_t page = description.interrupts;
    // The clock and the lines come before the block, which refers to them and whose channels still
    // call the clock when they are destroyed.
    ManualClock clock;
    Level error, timeout, service;
    chip::DmaShimBlock block{description, clock, {error, timeout, service}};
    chip::DmaChannel& output = block.channel(shim, DmaDirection::to_device);
    chip::DmaChannel& input = block.channel(shim, DmaDirection::from_device);
};

TEST_F(DmaShims, BytesLeaveTheFifoAtTheSpeedOfThePeripheral) {
    output.set_pace(pace);
    start(to, 64, 48);
    // An empty FIFO has 64 bytes of room, more than the threshold of 48, so it asks at once.
    EXPECT_TRUE(service.raised);
    EXPECT_EQ(read(page + irq::service_pending), bit);
    send(count_up(64));
    EXPECT_EQ(level(to), 0u);
    EXPECT_FALSE(service.raised);

    // The 48th byte leaves after 480 ticks; at 479 the line must still be low.
    clock.advance(48 * pace - 1);
    EXPECT_FALSE(service.raised);
    clock.advance(1);
    EXPECT_TRUE(service.raised);
    EXPECT_EQ(level(to), 48u);
    EXPECT_EQ(output.take(), count_up(48));

    output.set_pace(output.halted);
    // These 1000 ticks must not be made up for when the pace returns.
    clock.advance(100 * pace);
    EXPECT_EQ(level(to), 48u);
    output.set_pace(pace);
    clock.advance(100 * pace);
    EXPECT_EQ(level(to), 64u);
    EXPECT_EQ(output.take(), count_up(16, 49));
}

TEST_F(DmaShims, BytesFromThePeripheralWaitForRoomInTheFifo) {
    input.set_pace(pace);
    start(from, 16, 8);
    input.give(count_up(20));
    clock.advance(8 * pace - 1);
    EXPECT_FALSE(service.raised);
    clock.advance(1);
    EXPECT_TRUE(service.raised);
    EXPECT_EQ(read(page + irq::service_pending + 4), bit);
    clock.advance(100 * pace);
    EXPECT_EQ(level(from), 16u);
    // 16 of the 20 bytes fill the FIFO, and 4 have to wait.
    EXPECT_EQ(input.waiting(), 4u);

    EXPECT_EQ(block.read(from.data, 8), 0x0807060504030201u);
    EXPECT_EQ(block.read(from.data + 8, 4), 0x0c0b0a09u);
    EXPECT_EQ(level(from), 4u);
    EXPECT_FALSE(service.raised);
    // The reads took 12 bytes and left 4. The 4 that waited need 40 ticks and bring the level back
    // to the threshold of 8.
    clock.advance(4 * pace);
    EXPECT_TRUE(service.raised);
    EXPECT_EQ(block.read(from.data, 2), 0x0e0du);
}

TEST_F(DmaShims, EveryWidthKeepsTheOrderOfBytes) {
    start(to, 32, 32);
    block.write(to.data, 1, 1);
    block.write(to.data, 2, 0x0302);
    block.write(to.data + 4, 4, 0x07060504);
    // With 1, 2 and 4 bytes before it this makes 23, numbered so that the lowest byte goes first.
    // At the default pace of 24 they need 552 ticks, fewer than the 1000 below.
    block.write128(to.data, {0x0f0e0d0c0b0a0908, 0x1716151413121110});
    clock.advance(1000);
    EXPECT_EQ(output.take(), count_up(23));
}

TEST_F(DmaShims, AskOnlyWhileTheyRunAndNobodyKeepsThemQuiet) {
    start(to, 64, 64);
    const auto toggle = [this](std::uint64_t off, std::uint32_t off_value, std::uint64_t on,
                               std::uint32_t on_value) {
        // Also proves that the previous call's second write brought the wish back.
        EXPECT_TRUE(service.raised);
        write(off, off_value);
        EXPECT_FALSE(service.raised);
        EXPECT_EQ(read(page + irq::service_pending), 0u);
        write(on, on_value);
    };
    toggle(to.registers + reg::run, 0, to.registers + reg::run, 1);
    toggle(to.registers + reg::interrupt_enable, 0, to.registers + reg::interrupt_enable, 1);
    toggle(page + irq::mask_service, bit, page + irq::unmask_service, bit);
    toggle(page + irq::service_masks, ~0u, page + irq::service_masks, 0);
    // 65 is more than the FIFO's whole room of 64, so even an empty one doesn't ask.
    toggle(to.registers + reg::threshold, 65, to.registers + reg::threshold, 64);
    EXPECT_TRUE(service.raised);
}

TEST_F(DmaShims, AStopEmptiesTheFifoAndAResetForgetsTheRest) {
    output.set_pace(pace);
    start(to, 64, 64);
    send(count_up(10));
    clock.advance(3 * pace);
    // Three bytes have left after 30 ticks; the stop drops the other seven, which must not turn up
    // after the restart.
    write(to.registers + reg::run, 0);
    write(to.registers + reg::run, 1);
    clock.advance(100 * pace);
    EXPECT_EQ(output.take(), count_up(3));

    block.time_out(shim, DmaDirection::to_device);
    block.reset();
    EXPECT_FALSE(service.raised || timeout.raised);
    // The reset stopped the channel, and without a running FIFO there is no room to report.
    EXPECT_EQ(level(to), 0u);
}

TEST_F(DmaShims, FailuresHaveTheirOwnLinesAndRegisters) {
    block.time_out(shim, DmaDirection::to_device);
    EXPECT_TRUE(timeout.raised);
    EXPECT_EQ(read(page + irq::timeouts), bit);
    write(page + irq::clear_timeouts, ~0u);
    EXPECT_FALSE(timeout.raised);

    block.fail(shim, DmaDirection::from_device);
    EXPECT_FALSE(error.raised); // masked
    EXPECT_EQ(read(dmaio::raw_errors + 4), bit);
    EXPECT_EQ(read(page + irq::errors + 4), 0u);
    // The error was kept while masked, so lifting the mask raises the line without a new failure.
    write(page + irq::error_masks + 4, 0);
    EXPECT_TRUE(error.raised);
    EXPECT_EQ(read(page + irq::errors + 4), bit);
}

using DmaShimsDeath = DmaShims;
TEST_F(DmaShimsDeath, RefuseWhatWouldLoseBytes) {
    start(to, 8, 8);
    // The clock stands still, so no byte leaves and the ninth finds no room. The statement runs in
    // a child process, and the FIFO here stays empty.
    EXPECT_DEATH(send(count_up(9)), "more bytes are written");
    start(from, 8, 8);
    EXPECT_DEATH(block.read(from.data, 1), "more bytes are read");
    EXPECT_DEATH(block.write(to.data + 16, 4, 0), "no such register");
    // Two words from word 1 are bytes 4 to 11, which overlap bytes 0 to 7 of the shim started
    // above.
    write(0x1000 + reg::fifo, 2 << 16 | 1); // the block's first shim
    EXPECT_DEATH(write(0x1000 + reg::run, 1), "two FIFOs");
}

} // namespace
