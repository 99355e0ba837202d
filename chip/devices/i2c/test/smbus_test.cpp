#include "chip/devices/i2c/smbus.h"

#include "chip/devices/core/test/clock.h"
#include "chip/devices/core/test/line.h"

#include <gtest/gtest.h>

namespace {

enum : std::uint64_t {
    transmit = 0,
    receive = 4,
    fifo = 8,
    status = 0x14,
    mask = 0x18,
    control = 0x1c
};
constexpr std::uint32_t refused = 1 << 21, ended = 1 << 27;
constexpr std::uint64_t byte_time = 9 * 16 * 2;

struct Smbus : testing::Test {
    Smbus() {
        bus.connect(0x10, &device);
        bus.write(control, 4, 0x800 | 2);
        bus.write(mask, 4, ended | refused);
    }
    void send(std::initializer_list<std::uint32_t> words) {
        for (const std::uint32_t word : words)
            bus.write(transmit, 4, word);
    }
    ManualClock clock;
    Level interrupt;
    chip::Smbus bus{clock, interrupt};
    chip::SmbusRegisters device{1};
};

TEST_F(Smbus, TransfersInTheFifoFollowEachOtherInTheirTime) {
    send({0x120, 5, 0xAA, 0x2BB, /* and back: */ 0x120, 6, 0x121, 0x601});
    EXPECT_EQ(bus.read(fifo, 4), 8u << 8 | 2);
    clock.advance(4 * byte_time - 1);
    EXPECT_FALSE(interrupt.raised);
    clock.advance(1);
    EXPECT_TRUE(interrupt.raised);
    EXPECT_EQ(device[5], 0xAA);
    bus.write(status, 4, ended);
    EXPECT_FALSE(interrupt.raised);
    clock.advance(4 * byte_time);
    EXPECT_EQ(bus.read(receive, 4), 0xBBu);
    EXPECT_EQ(bus.read(receive, 4), 0x100u);
}

TEST_F(Smbus, AfterARefusalNothingMovesUntilFirmwareHasFlushed) {
    send({0x122, 5, 0x201, 0x120, 5, 0x202});
    clock.advance(100 * byte_time);
    EXPECT_EQ(bus.read(status, 4) & (ended | refused), ended | refused);
    bus.write(control, 4, 0xF00 | 2);
    bus.write(status, 4, ~0u);
    send({0x120, 6, 0x203});
    clock.advance(100 * byte_time);
    EXPECT_EQ(device[5], 0);
    EXPECT_EQ(device[6], 3);
}

TEST_F(Smbus, EveryEndGetsAnInterruptOfItsOwnHoweverLateFirmwareLooks) {
    send({0x120, 5, 0x201, 0x120, 6, 0x202});
    clock.advance(100 * byte_time);
    for (const bool more : {true, false}) {
        bus.write(status, 4, ended);
        EXPECT_EQ(interrupt.raised, more);
    }
    EXPECT_EQ(device[6], 2);
}

TEST_F(Smbus, ALowLineHoldsTheTransferUp) {
    bus.hold_low(true);
    send({0x120, 5, 0x201});
    clock.advance(100 * byte_time);
    EXPECT_EQ(bus.read(status, 4), 1u << 3) << "only SDA is high";
    bus.hold_low(false);
    EXPECT_TRUE(interrupt.raised);
    EXPECT_EQ(device[5], 1);
}

TEST_F(Smbus, TheGeneralCallEndsOnlyAPassingJam) {
    constexpr std::uint32_t jammed = 1 << 24, idle = 3 << 3;
    using enum chip::Smbus::Jam;
    for (const auto jam : {passing, lasting}) {
        bus.jam(jam);
        send({0x120, 5, 0x201});
        clock.advance(100 * byte_time);
        EXPECT_EQ(bus.read(status, 4) & (jammed | ended), jammed | ended);
        bus.write(status, 4, ~0u);
        send({0x100, 0x206});
        clock.advance(100 * byte_time);
        EXPECT_EQ(bus.read(status, 4) == idle, jam == passing);
    }
    EXPECT_EQ(device[5], 0);
}

TEST_F(Smbus, AReadCanBeShortLateOrUnannounced) {
    bus.shorten_next_read(1);
    bus.delay_next_end(1000);
    bus.lose_interrupts(1);
    send({0x120, 5, 0x121, 0x602});
    clock.advance(5 * byte_time + 999);
    EXPECT_EQ(bus.transfers(), 0u);
    clock.advance(1);
    EXPECT_FALSE(interrupt.raised);
    EXPECT_EQ(bus.read(receive, 4), 0u);
    EXPECT_EQ(bus.read(receive, 4), 0x100u);
}

} // namespace
